/*
 * Loads, changes and writes the font programs in a document, and finds them from font descriptors.
 * CFontFile decodes its stream when the program is first needed; SetProgram, Subset and a Merge
 * that changes the program raise its version. Merge empties the other file and makes this one its
 * successor, and CFontDescriptor follows such links when it is asked for its file.
 */
#include "pdf/fonts/fontdescriptor.h"

#include "base/trace.h"
#include "base/unicode.h"
#include "pdf/core/indirect.h"

namespace PDF {

namespace {

// In bytes. The largest fonts, for all of Chinese, Japanese and Korean, have some 40 MB.
constexpr std::uint64_t kLargestProgram = std::uint64_t{1} << 27;

} // namespace

CFontProgram* CFontFile::GetProgram() {
    if (m_isLoaded) return m_program.get();
    // Set before the attempt, so a broken stream is decoded once and later calls return null. It
    // also keeps a file that Merge has emptied from loading its old program again.
    m_isLoaded = true;
    std::vector<unsigned char> data;
    const BSE::CByteStreamPtr stream = m_object.GetDecodedStream();
    if (stream.IsValid() && stream->ReadToEnd(data, kLargestProgram))
        m_program = CFontProgram::Create(data, {}, m_steps);
    return m_program.get();
}

void CFontFile::SetProgram(std::unique_ptr<CFontProgram> program) {
    m_program = std::move(program);
    m_isLoaded = true;
    OnProgramChanged();
}

void CFontFile::OnProgramChanged() {
    ++m_version;
}

CFontFile::TGlyphMap CFontFile::ShareGlyphMap(std::vector<std::uint16_t> map) {
    // Equal maps in a row share one vector, as the last one is remembered.
    if (!m_lastGlyphMap || *m_lastGlyphMap != map)
        m_lastGlyphMap = std::make_shared<const std::vector<std::uint16_t>>(std::move(map));
    return m_lastGlyphMap;
}

bool CFontFile::Subset(unsigned use) {
    CFontProgram* program = GetProgram();
    // Components come first, since glyphs that are built from others would otherwise lose their
    // parts.
    if (!program || !program->AddComponentGlyphs() || !program->Subset(use)) return false;
    OnProgramChanged();
    return true;
}

MergeResult CFontFile::Merge(CFontFile& other, unsigned use) {
    CFontProgram* program = GetProgram();
    CFontProgram* otherProgram = other.GetProgram();
    // A file merged with itself would lose its program and become its own successor, an endless
    // chain for GetFontFile.
    if (!program || !otherProgram || &other == this) return MergeResult::Refused;
    const MergeResult result = program->Merge(*otherProgram, use);
    if (result == MergeResult::Refused) return result;
    if (result == MergeResult::Merged) OnProgramChanged();
    other.m_program.reset();
    other.m_successor = this;
    return result;
}

bool CFontFile::Write(std::string_view filter) {
    CFontProgram* program = GetProgram();
    std::optional<CEmbeddedProgram> embedded = program ? program->Write() : std::nullopt;
    if (!embedded) return false;
    const BSE::CByteStreamPtr encoder = m_object.GetEncodeFilter(filter);
    if (!encoder || !encoder->WriteAll(embedded->data.data(), embedded->data.size()) || !encoder->Finish())
        return false;

    // Entries of the old program must not outlive it, as the new one may have fewer lengths or no
    // subtype.
    for (const std::string_view key : {"Subtype", "Length1", "Length2", "Length3"}) m_object.DeleteEntry(key);
    if (!embedded->subtype.empty()) m_object.AddEntry("Subtype", Make<CNameObject>(embedded->subtype));
    for (std::size_t i = 0; i < embedded->lengths.size(); ++i)
        m_object.AddEntry("Length" + std::to_string(i + 1),
                          Make<CIntegerObject>(static_cast<std::int64_t>(embedded->lengths[i])));
    return true;
}

unsigned CFontDescriptor::GetFlags() const {
    return static_cast<unsigned>(m_object["Flags"].GetInteger());
}

std::string_view CFontDescriptor::GetFontFileKey() const {
    // Streams are always indirect objects in PDF, so a direct entry can't be a font program.
    for (const std::string_view key : {"FontFile", "FontFile2", "FontFile3"})
        if (m_object[key].IsIndirect()) return key;
    return {};
}

// Stores the end of the chain: after A went into B and B into C, the next call starts at C.
CFontFile* CFontDescriptor::GetFontFile() const {
    while (m_file && m_file->m_successor) m_file = m_file->m_successor;
    return m_file;
}

CFontProgram* CFontDescriptor::GetProgram() const {
    CFontFile* file = GetFontFile();
    CFontProgram* program = file ? file->GetProgram() : nullptr;
    if (file && !program)
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Font", "Couldn't read font program for font %s.",
                   m_object["FontName"].GetName());
    return program;
}

} // namespace PDF
