#include "base/streams/filestream.h"
#include "fonts/programs/installedfontcollection.h"
#include "pdf/core/library.h"
#include "pdf/document/document.h"
#include "pdf/fonts/fontbuilder.h"

namespace PDF {
namespace {

std::unique_ptr<CFontProgram> ReadFontProgram(const CInstalledFont& font, BSE::IErrorContext& errors) {
    const auto file = BSE::MakeObject<BSE::CFileStream>(font.path, BSE::FileMode::Read, &errors);
    std::vector<std::uint8_t> data;
    if (!file->IsValid() || !file->ReadToEnd(data)) return nullptr;
    return CFontProgram::Create(data, font.postScriptName);
}

} // namespace

ITextFont& CDocument::CreateStandardFont(const CStandardFont& font, std::string_view encoding) {
    auto& made = m_textFonts[{&font, std::string(encoding)}];
    if (!made) made = MakeStandardFont(*m_file, font, encoding);
    return *made;
}

ITextFont* CDocument::CreateFont(std::u16string_view name, std::string_view encoding) {
    const auto collection = CLibrary::GetLibrary().GetInstalledFontCollection();
    const CInstalledFont* font = collection ? collection->FindFont(name) : nullptr;
    if (!font) return nullptr;
    auto& made = m_textFonts[{font, std::string(encoding)}];
    if (made) return made.get();
    if (const auto program = ReadFontProgram(*font, *m_file))
        made = MakeInstalledFont(*m_file, *program, encoding);
    return made.get();
}

} // namespace PDF
