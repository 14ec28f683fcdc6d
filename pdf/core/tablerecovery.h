// Mends a cross-reference table from what a scan of the whole file finds.
#pragma once

#include "pdf/core/fileparser.h"
#include "pdf/core/recoveryscan.h"

#include <cstdint>
#include <vector>

namespace PDF {

// Of two words on an object the one that stands later in the file holds, be it that of a section or the
// object itself.
class CTableRecovery {
public:
    // What the sections said of the file's history.
    struct History {
        std::vector<std::int64_t> sections;
        std::int64_t lastUpdate = 0; // objects from here on belong to the newest revision; 0 for the only one
        bool hasWrongNumbers = false; // rows were entered under other objects' numbers
    };

    explicit CTableRecovery(CFile& file) : m_file(file), m_found(file) {}

    void SetHistory(History history) { m_history = std::move(history); }

    // Looks for the object once more. False when it isn't elsewhere, or was deleted or replaced.
    bool RecoverObject(std::uint32_t number, CFileParser& parser);

    // For a table that can't be relied on as a whole.
    void TakeObjects();
    // Object streams can't be looked into before it is known whether they are encrypted, and how.
    void TakeCompressedObjects(CFileParser& parser);
    // What all trailers together say of Root, Encrypt and ID, and the last Info there is. Either may be
    // missing.
    struct Trailer {
        CObjectPtr dictionary;
        CObjectPtr info;
    };
    [[nodiscard]] Trailer FindTrailer();
    // The last resort when no trailer is left.
    [[nodiscard]] CObjectPtr FindCatalog();
    [[nodiscard]] bool HasTrailers() const { return !m_trailers.empty(); }
    [[nodiscard]] bool HasScanned() const { return m_hasScanned; }
    // The whole table was mended.
    [[nodiscard]] bool IsRebuilt() const { return m_isRebuilt; }

private:
    void Scan();
    void EnterObjectStreams(CFileParser& parser);
    [[nodiscard]] bool WasDeleted(std::uint32_t number) const;

    CFile& m_file;
    History m_history;
    CXRefTable m_found;
    std::vector<CRecoveryScan::Place> m_objectStreams; // not yet looked into
    std::vector<CRecoveryScan::Range> m_trailers;
    std::vector<std::int64_t> m_newestTables;
    bool m_hasScanned = false;
    bool m_isRebuilt = false;
};

} // namespace PDF
