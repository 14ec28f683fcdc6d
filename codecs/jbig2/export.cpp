/*
 * Turns a document's segments into bytes at explicit offsets of the target, in the format that the
 * caller asks for. The file format starts with a file header and arranges segment headers and data
 * by the file's organisation, while the PDF stream picks the segments of one page and presents
 * them as page 1. A position runs through the calls and grows by the lengths that the segments
 * report. The first failure becomes the result.
 */
#include "codecs/jbig2/export.h"

namespace jbig2 {

namespace {

std::int32_t WriteFileHeader(const JB2_File& file, const JB2_Write_Data& target, std::uint64_t& position) {
    JB2_Message& message = file.Host().message;
    if (target.Write(JB2_File_ID, 0, sizeof JB2_File_ID) != sizeof JB2_File_ID) {
        return message.Fail(JB2_ERROR_WRITE, "Failure writing file header id!");
    }
    // A page count of 0 is written as unknown. A sequential file then has flags 3 and a header of
    // 9 bytes; with 5 pages it has flags 1, the count in bytes 9 to 12, and 13 bytes in all.
    const bool countGiven = file.Page_Count() != 0;
    const std::uint8_t flags = static_cast<std::uint8_t>(
        (file.Organisation() == JB2_Organisation::Sequential ? 1 : 0) | (countGiven ? 0 : 2));
    if (target.Write(&flags, 8, 1) != 1)
        return message.Fail(JB2_ERROR_WRITE, "Failure writing file header flag!");
    position = 9;
    if (!countGiven) return JB2_SUCCESS;
    std::uint8_t count[4];
    common::StoreBigEndian<std::uint32_t>(count, file.Page_Count());
    if (target.Write(count, 9, sizeof count) != sizeof count) {
        return message.Fail(JB2_ERROR_WRITE, "Failure writing file header number of pages field!");
    }
    position = 13;
    return JB2_SUCCESS;
}

std::int32_t WriteFile(const JB2_File& file, const JB2_Write_Data& target) {
    std::uint64_t position = 0;
    std::int32_t result = WriteFileHeader(file, target, position);
    // Once `result` holds an error, be it from the file header or from a segment, both lambdas
    // stop writing and only move the position, so the loops below need no exit of their own.
    const auto writeHeader = [&](const JB2_Segment& segment) {
        if (result == JB2_SUCCESS) result = segment.Write_Header(target, position);
        position += segment.Header_Length();
    };
    const auto writeData = [&](JB2_Segment& segment) {
        if (result == JB2_SUCCESS) result = segment.Write_Data(target, position);
        position += segment.Data_Length();
    };
    if (file.Organisation() == JB2_Organisation::Sequential) {
        for (const auto& segment : file.Segments()) writeHeader(*segment), writeData(*segment);
    } else {
        // The data must follow in the same order as the headers, since a reader finds their places
        // by adding up the lengths.
        for (const auto& segment : file.Segments()) writeHeader(*segment);
        for (const auto& segment : file.Segments()) writeData(*segment);
    }
    return result;
}

} // namespace

std::int32_t JB2_File_Export(const JB2_File& file, const JB2_Write_Data& target, std::uint32_t format) {
    JB2_Message& message = file.Host().message;
    switch (format) {
    case cJB2_Export_Format_File:
        return WriteFile(file, target);
    case cJB2_Export_Format_PDF:
        return JB2_Pdf_Write_Document(file, target);
    case cJB2_Export_Format_Stream_For_PDF: {
        if (file.Page_Count() > 1) {
            message.Send(JB2_SEVERITY_ERROR, "Invalid export format!");
            return message.Fail(
                JB2_ERROR_EXPORT_FORMAT,
                "cJB2_Export_Format_Stream_For_PDF can only be used for single page documents!");
        }
        if (file.Page_Count() == 0) return JB2_ERROR_INTERNAL;
        std::uint64_t position = 0;
        return JB2_Pdf_Stream(file, 1).Write(target, position);
    }
    default:
        return message.Fail(JB2_ERROR_EXPORT_FORMAT, "Invalid export format!");
    }
}

bool JB2_Pdf_Stream::Holds(const JB2_Segment& segment) const {
    return segment.Page_Association() == m_pageNumber && segment.Type() != JB2_SEGMENT_END_OF_PAGE &&
           segment.Type() != JB2_SEGMENT_END_OF_FILE;
}

std::uint64_t JB2_Pdf_Stream::Length() const {
    // Summed in 64 bits, as many segments together can pass the 32-bit range.
    std::uint64_t length = 0;
    for (const auto& segment : m_file.Segments()) {
        if (Holds(*segment)) length += std::uint64_t{segment->Header_Length()} + segment->Data_Length();
    }
    return length;
}

std::int32_t JB2_Pdf_Stream::Write(const JB2_Write_Data& target, std::uint64_t& position) const {
    for (const auto& segment : m_file.Segments()) {
        if (!Holds(*segment)) continue;
        // The stream holds a single page, so its segments must name page 1 wherever they come
        // from; global segments keep 0. This changes the document's own segment, so the old number
        // is put back before the result is looked at. Returning first would leave a segment of
        // page 3 assigned to page 1.
        if (m_pageNumber != 0) segment->Set_Page_Association(1);
        const std::int32_t result = segment->Write_Header(target, position);
        segment->Set_Page_Association(m_pageNumber);
        if (result != JB2_SUCCESS) return result;
        position += segment->Header_Length();
        if (const std::int32_t written = segment->Write_Data(target, position); written != JB2_SUCCESS)
            return written;
        position += segment->Data_Length();
    }
    return JB2_SUCCESS;
}

} // namespace jbig2
