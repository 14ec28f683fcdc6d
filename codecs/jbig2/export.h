// Writes a document: as a JBIG2 file, as the stream that PDF embeds, or as a PDF file (T.88 Annex D).
#pragma once

#include <cstdint>

#include "codecs/jbig2/file.h"
#include "codecs/jbig2/io.h"

namespace jbig2 {

[[nodiscard]] std::int32_t JB2_File_Export(const JB2_File& file, const JB2_Write_Data& target,
                                           std::uint32_t format);

// The segments of one page as PDF embeds them: without file header, end-of-page and end-of-file segments, and
// as page 1. Page number 0 stands for the global segments.
class JB2_Pdf_Stream {
public:
    JB2_Pdf_Stream(const JB2_File& file, std::uint32_t pageNumber) : m_file(file), m_pageNumber(pageNumber) {}

    [[nodiscard]] std::uint64_t Length() const;
    [[nodiscard]] std::int32_t Write(const JB2_Write_Data& target, std::uint64_t& position) const;

private:
    [[nodiscard]] bool Holds(const JB2_Segment& segment) const;

    const JB2_File& m_file;
    std::uint32_t m_pageNumber;
};

// A PDF file with one page for each page of the document.
[[nodiscard]] std::int32_t JB2_Pdf_Write_Document(const JB2_File& file, const JB2_Write_Data& target);

} // namespace jbig2
