/*
 * Appends objects to an output and closes each round of changes with a cross-reference section and
 * a trailer. Create or Continue sets the target, WriteObject appends, and Save first stores what
 * is still changed in memory, then writes the section over the positions that the table has by
 * then. The table and the trailer's objects are shared with the rest of the file through its
 * parts.
 */
#include "pdf/core/filewriter.h"

#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"

#include <utility>

namespace PDF {
namespace {

// What ten digits of a classic cross-reference table can't hold.
constexpr std::int64_t kFirstLargePosition = 10'000'000'000;

} // namespace

void CFileWriter::Create(CFileTarget target, FileMarker marker) {
    m_marker = marker;
    m_target = std::move(target);
}

void CFileWriter::Continue(CFileTarget target, const Revision& revision) {
    m_target = std::move(target);
    m_last = revision;
    m_isHeaderWritten = true;
    // An opened file may end without a line break, so the first write behind it begins with one.
    // Without an output there is nothing to separate.
    m_isAtLineStart = !m_target.GetOutput();
}

bool CFileWriter::Prepare() {
    if (!m_target.GetOutput()) return false;
    if (!m_generator) {
        // Made at the first write, not when the target is set: HasOutput takes the generator as
        // the sign that something was written.
        m_generator = std::make_unique<CFileGenerator>(m_file, m_target.GetOutput());
        m_file.GetParts().source->output =
            BSE::CObjectPtr<BSE::CBufferedOutputStream>(&m_generator->GetOutput());
    }
    if (!std::exchange(m_isHeaderWritten, true))
        m_generator->WriteHeader(m_marker);
    else if (!m_isAtLineStart)
        m_generator->WriteNewLine();
    m_isAtLineStart = true;
    return true;
}

bool CFileWriter::WriteObject(CIndirectObject& object) {
    if (!Prepare()) return false;
    m_isModified = true;
    return m_generator->WriteIndirectObject(CObjectPtr(&object));
}

bool CFileWriter::Save() {
    if (!m_isModified) return true;
    if (!Prepare()) return false;
    // Both are needed. With an end of 5000 but no reliable section, newFrom becomes 0 and the new
    // section covers the whole table.
    const bool isUpdate = m_last.end > 0 && m_last.section > 0;
    StoreChangedObjects();
    WriteSection(isUpdate ? m_last.end : 0);
    m_isModified = false;
    return m_generator->Flush() && !m_generator->GetOutput().HasFailed();
}

// What the output has in an older state. New objects that nobody stored are part of an update only: a new
// file holds what was stored in it.
void CFileWriter::StoreChangedObjects() {
    CXRefTable& table = m_file.GetParts().table;
    // Number 0 heads the list of free entries and holds no object. The count is read anew in each
    // round, since storing a stream can make another object for its length.
    for (std::uint32_t number = 1; number < table.GetCount(); ++number) {
        const CXRefTable::Entry& entry = table.GetEntry(number);
        const BSE::CObjectPtr<CIndirectObject> object = entry.object;
        if (!object || !object->IsDirty() || !object->GetValueObject()) continue;
        if (m_last.end > 0 || entry.position >= 0) object->Store();
    }
}

// A file whose own sections are sound gets an update behind them, any other one a complete section.
void CFileWriter::WriteSection(std::int64_t newFrom) {
    CFileParts& parts = m_file.GetParts();
    const CFileParts::Trailer& ours = parts.trailer;
    const CObjectPtr trailer = Make<CDictionaryObject>();
    // An FDF file gets a trailer with nothing but its root, and no cross-reference section.
    if (m_marker == FileMarker::FDF) {
        if (ours.root) trailer.AddEntry("Root", ours.root);
        return m_generator->WriteTrailer(trailer, 0);
    }
    trailer.AddEntry("Size", Make<CIntegerObject>(parts.table.GetCount()));
    if (m_last.section > 0) trailer.AddEntry("Prev", Make<CIntegerObject>(m_last.section));
    if (ours.root) trailer.AddEntry("Root", ours.root);
    if (ours.encrypt) trailer.AddEntry("Encrypt", ours.encrypt);
    if (ours.info) trailer.AddEntry("Info", ours.info);
    const CObjectPtr id = Make<CArrayObject>();
    for (const CString& part : ours.id) id.Add(Make<CStringObject>(part));
    trailer.AddEntry("ID", id);

    // Compressed objects have no place in a classic table. They matter only when the section
    // covers old objects too; an update lists just what was written behind the old end, and may
    // stay classic.
    const bool needsStream = m_last.hasXRefStreams || m_generator->Tell() >= kFirstLargePosition ||
                             (newFrom == 0 && parts.table.HasCompressedObjects());
    if (needsStream) {
        m_last.section = m_generator->WriteXRefStream(parts.table, newFrom, trailer);
        // The stream's own dictionary has taken the trailer's entries, so only the position is
        // left to write. It also becomes the Prev of the next save.
        m_generator->WriteTrailer({}, m_last.section);
    } else {
        m_last.section = m_generator->WriteXRefTable(parts.table, newFrom);
        m_generator->WriteTrailer(trailer, m_last.section);
    }
}

} // namespace PDF
