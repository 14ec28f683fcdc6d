/*
 * Makes the document's text fonts on request and keeps them in m_textFonts, so that the same
 * source and encoding give the same font again. Standard and installed fonts share that list and
 * differ only in how they are made. FinishFonts takes the whole list and finishes its fonts, so it
 * belongs after the last use of them.
 */
#include "base/streams/filestream.h"
#include "fonts/programs/installedfontcollection.h"
#include "pdf/core/library.h"
#include "pdf/document/document.h"
#include "pdf/fonts/fontbuilder.h"

#include <algorithm>
#include <utility>

namespace PDF {
namespace {

constexpr std::int64_t kLargestFile = 256 << 20;

// Nobody is told of a file that can't be read: there may be others.
std::unique_ptr<CFontProgram> ReadFontProgram(const CInstalledFont& font, common::Budget& budget) {
    constexpr int kBytesAtOnce = 32; // which take as long as one that is drawn
    const auto file = BSE::MakeObject<BSE::CFileStream>(font.path, BSE::FileMode::ReadRegular, nullptr);
    if (!file->IsValid() || file->GetLength() <= 0 || file->GetLength() > kLargestFile) return nullptr;
    const auto size = static_cast<std::uint64_t>(file->GetLength());
    // Paid before the buffer is allocated, so a file that the budget can't cover costs no memory.
    // A file of 3,200,000 bytes takes 100,000.
    if (!budget.Take(size / kBytesAtOnce)) return nullptr;
    std::vector<std::uint8_t> data(size);
    if (file->ReadAll(data.data(), size) != size) return nullptr;
    return CFontProgram::Create(data, font.postScriptName);
}

} // namespace

// The source is compared by address, so a description must stay where it is between calls. A null
// from `make` is kept as well: a font file that couldn't be read isn't tried again for that
// encoding.
template <typename TMake>
ITextFont* CDocument::GetTextFont(const void* source, std::string_view encoding, TMake make) {
    for (const CTextFont& made : m_textFonts)
        if (made.source == source && made.encoding == encoding) return made.font.get();
    m_textFonts.push_back({source, std::string(encoding), make()});
    return m_textFonts.back().font.get();
}

ITextFont& CDocument::CreateStandardFont(const CStandardFont& font, std::string_view encoding) {
    return *GetTextFont(&font, encoding, [&] { return MakeStandardFont(*m_file, font, encoding); });
}

ITextFont* CDocument::CreateFont(std::u16string_view name, std::string_view encoding) {
    const auto collection = CLibrary::GetLibrary().GetInstalledFontCollection();
    const CInstalledFont* font = collection ? collection->FindFont(name) : nullptr;
    return font ? CreateFont(*font, encoding) : nullptr;
}

ITextFont* CDocument::CreateFont(const CInstalledFont& font, std::string_view encoding) {
    if (!font.mayBeEmbedded) return nullptr;
    return GetTextFont(&font, encoding, [&]() -> std::unique_ptr<ITextFont> {
        std::unique_ptr<CFontProgram> program = ReadFontProgram(font, m_drawingBudget);
        return program ? MakeInstalledFont(*m_file, std::move(program), encoding) : nullptr;
    });
}

bool CDocument::FinishFonts() {
    const std::vector<CTextFont> fonts = std::exchange(m_textFonts, {});
    // Entries without a font count as finished. The first font that fails ends the pass.
    return std::ranges::all_of(fonts,
                               [](const CTextFont& made) { return !made.font || made.font->Finish(); });
}

} // namespace PDF
