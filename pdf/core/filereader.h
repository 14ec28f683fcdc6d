// Finds the objects of an existing file and reads them.
#pragma once

#include "pdf/core/fileparser.h"
#include "pdf/core/filewriter.h"
#include "pdf/core/objectstream.h"
#include "pdf/core/tablerecovery.h"

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace PDF {

struct CFileParts;

// Fills the file's table from its cross-reference sections, the newest rows last, and its trailer. What the
// sections get wrong is mended by a scan of the whole file: all at once when they can't be relied on, object
// by object when single rows are wrong.
class CFileReader {
public:
    explicit CFileReader(CFile& file) : m_file(file), m_recovery(file) {}

    // For a file that is being written: its objects are read back.
    void Create();
    // The whole structure, recovered where that is needed.
    bool Open();
    // For files that have no cross-reference sections: the objects are found by a scan.
    bool OpenByScan(FileMarker marker);
    // After the password was found: what was read until now holds encrypted strings, or couldn't be read.
    bool ReadAgain();

    // Reads the value that belongs to the object, which may be a recovered one.
    bool LoadObject(CIndirectObject& object);
    // Of what was read before anybody knew of a claim to PDF/A, reports the breaches of its rules.
    void CheckClaim();
    // For an object that isn't where the table has it, or not in the table.
    bool RecoverObject(std::uint32_t number);
    // False while the file is still being opened: references then make entries that a section may fill later.
    [[nodiscard]] bool IsTableComplete() const { return m_isTableComplete; }
    // For an update behind what was read.
    [[nodiscard]] const CFileWriter::Revision& GetRevision() const { return m_revision; }

private:
    enum class XRefKind { Unknown, Table, Stream, Hybrid };
    struct Section {
        std::int64_t position = 0;
        CObjectPtr stream;       // none for a classic table
        CObjectPtr hiddenStream; // what a hybrid file shows only to readers that know such streams
        std::int64_t hiddenPosition = 0;
    };

    bool ReadHeader(FileMarker marker);
    bool ReadSections(std::int64_t newest, std::vector<Section>& sections);
    void ReadHiddenStream(Section& section, std::int64_t position);
    bool ApplySections(const std::vector<Section>& sections);
    [[nodiscard]] bool IsLinearized();
    void TakeTrailer(const CObjectPtr& trailer, bool isLinearized);
    void TakeLateId();
    void CheckId();
    void DropUndefinedObjects();
    [[nodiscard]] bool CanReadRoot();
    bool FindRoot();
    bool RebuildTable();
    bool ReadCompressedObject(CIndirectObject& object);
    [[nodiscard]] CObjectPtr GetObjectStream(std::uint32_t number);

    CFile& m_file;
    std::unique_ptr<CFileParser> m_parser;
    CObjectStreamCache m_objectStreams;
    CTableRecovery m_recovery;
    CFileWriter::Revision m_revision;
    // What matters to a claim to PDF/A.
    std::vector<std::int64_t> m_tables; // the classic sections
    bool m_hasXRefStreams = false;
    bool m_hasOtherId = false; // in the first trailer of a linearized file

    CObjectPtr m_id; // of the trailer, until the table is complete
    XRefKind m_kind = XRefKind::Unknown;
    int m_loadDepth = 0;
    std::int64_t m_overlap = 0; // of all compressed objects read so far
    bool m_isTableComplete = false;
};

} // namespace PDF
