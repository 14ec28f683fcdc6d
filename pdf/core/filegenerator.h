// Writes what ends a file: the cross-reference section and the trailer.
#pragma once

#include "pdf/core/generator.h"
#include "pdf/core/xref.h"

#include <vector>

namespace PDF {

// A section is complete, or lists only free entries and the objects at or behind `newFrom`, to be appended to
// a file whose older sections stay valid. 0 asks for a complete one.
class CFileGenerator : public CGenerator {
public:
    CFileGenerator(CFile& file, BSE::CByteStreamPtr output)
        : CGenerator(file, std::move(output)), m_file(file) {}

    // Both return the position of the section.
    std::int64_t WriteXRefTable(const CXRefTable& table, std::int64_t newFrom);
    // The stream's dictionary takes over the trailer's entries.
    std::int64_t WriteXRefStream(CXRefTable& table, std::int64_t newFrom, const CObjectPtr& trailer);
    // Without a dictionary, and without a position, only the lines that remain.
    void WriteTrailer(const CObjectPtr& dictionary, std::int64_t startXRef);

private:
    struct Row {
        std::uint32_t number = 0;
        std::uint8_t type = 0; // as in cross-reference streams
        std::uint64_t second = 0;
        std::uint32_t third = 0;
    };
    [[nodiscard]] static std::vector<Row> GetRows(const CXRefTable& table, std::int64_t newFrom);

    CFile& m_file;
};

} // namespace PDF
