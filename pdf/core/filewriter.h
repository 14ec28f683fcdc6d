// Writes a file object by object; saving adds what makes them a file.
#pragma once

#include "pdf/core/filegenerator.h"
#include "pdf/core/filetarget.h"

#include <cstdint>
#include <memory>

namespace PDF {

struct CFileParts;

// Every stored object is appended at once and dropped from memory; who needs it again reads it back from the
// output. What an opened file has stays as it is: changes are an update behind it.
class CFileWriter {
public:
    // What an update must know of the file that it is appended to.
    struct Revision {
        std::int64_t end = 0;
        std::int64_t section = 0; // the newest one; 0 when there is none to rely on
        bool hasXRefStreams = false;
    };

    explicit CFileWriter(CFile& file) : m_file(file) {}

    void Create(CFileTarget target, FileMarker marker);
    void Continue(CFileTarget target, const Revision& revision);

    bool WriteObject(CIndirectObject& object);
    // Appends the changed objects, the cross-reference section and the trailer, if anything was written.
    bool Save();

    // Something was written, maybe saved already.
    [[nodiscard]] bool HasOutput() const { return m_generator != nullptr; }
    [[nodiscard]] CFileTarget& GetTarget() { return m_target; }
    // What has been written lately may still wait in the generator's buffer.
    void FlushBefore(std::int64_t position) {
        if (m_generator && position >= m_last.end) m_generator->Flush();
    }
    [[nodiscard]] bool HasHeader() const { return m_isHeaderWritten; }

private:
    bool Prepare();
    void StoreChangedObjects();
    void WriteSection(std::int64_t newFrom);

    CFile& m_file;
    CFileTarget m_target;
    std::unique_ptr<CFileGenerator> m_generator;
    FileMarker m_marker{};
    Revision m_last; // `end` stays that of the file as it was opened
    bool m_isHeaderWritten = false;
    bool m_isAtLineStart = true;
    bool m_isModified = false;
};

} // namespace PDF
