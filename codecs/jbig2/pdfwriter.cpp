/*
 * Packs the JBIG2 streams of a file into a PDF 1.4 document, one image per page, and leaves the
 * decoding to the viewer. Any globals go first, then four objects for each page, and last the
 * catalog, the page tree and the cross-reference table, which need the numbers and offsets
 * gathered on the way. Text output goes through Print to Write; both share m_position, from which
 * the table's offsets come, and m_result.
 */
#include <charconv>
#include <cstdarg>
#include <cstdio>

#include "codecs/jbig2/export.h"
#include "codecs/jbig2/page.h"

namespace jbig2 {

namespace {

// Writes the objects in one pass and remembers where they start. Once a step fails, the rest does nothing.
class PdfWriter {
public:
    // The three entries are object 0, the head of the free list, and the catalog and page tree,
    // whose fixed numbers let a page name its parent before that is written.
    PdfWriter(const JB2_File& file, const JB2_Write_Data& target)
        : m_file(file), m_target(target), m_offsets(3, 0, file.Host().memory), m_pages(file.Host().memory) {}

    std::int32_t Write_Document();

private:
    static constexpr std::uint32_t catalog = 1, pageTree = 2;

    void Write_Page(std::uint32_t index);
    void Write_Trailer();

    // Only reserves a number, from 3 upwards. The offset stays 0 until Begin_Object, which must
    // run just before the object's first byte.
    std::uint32_t New_Object() {
        m_offsets.push_back(0);
        return static_cast<std::uint32_t>(m_offsets.size() - 1);
    }
    void Begin_Object(std::uint32_t number) {
        m_offsets[number] = m_position;
        Print("%d 0 obj\n", static_cast<int>(number));
    }
    void End_Object() { Print("endobj\n"); }
    void Print(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void Write(const void* bytes, std::uint32_t count);
    void Write_Stream(const JB2_Pdf_Stream& stream) {
        if (m_result == JB2_SUCCESS) m_result = stream.Write(m_target, m_position);
    }

    const JB2_File& m_file;
    const JB2_Write_Data& m_target;
    JB2_Vector<std::uint64_t> m_offsets; // by object number
    JB2_Vector<std::uint32_t> m_pages;
    // 0 means there are no globals, since New_Object can't return that number.
    std::uint32_t m_globals = 0;
    std::uint64_t m_position = 0;
    std::int32_t m_result = JB2_SUCCESS;
};

// Two decimals and a point, whatever the locale says.
struct Decimal {
    explicit Decimal(float value) {
        // to_chars adds no terminator, so one byte is held back for it. Even the largest float
        // takes just 39 digits, the point and two decimals.
        const auto end = std::to_chars(text, text + sizeof text - 1, static_cast<double>(value),
                                       std::chars_format::fixed, 2);
        *end.ptr = 0;
    }
    char text[64];
};

void PdfWriter::Write(const void* bytes, std::uint32_t count) {
    if (m_result != JB2_SUCCESS) return;
    if (m_target.Write(bytes, m_position, count) != count) m_result = JB2_ERROR_WRITE;
    m_position += count;
}

void PdfWriter::Print(const char* format, ...) {
    char text[1025];
    std::va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // vsnprintf returns the length of the uncut text, so a value of 1025 or more means that the
    // end was lost. An earlier error code is kept.
    if (length < 0 || length >= static_cast<int>(sizeof text)) {
        if (m_result == JB2_SUCCESS) m_result = JB2_ERROR_WRITE;
        return;
    }
    Write(text, static_cast<std::uint32_t>(length));
}

std::int32_t PdfWriter::Write_Document() {
    // Checked before the first byte goes out. Write_Trailer relies on it too, as it takes
    // m_pages.front().
    if (m_file.Page_Count() == 0) return JB2_ERROR_INTERNAL;
    Print("%%PDF-1.4\n");
    // Bytes above 127 in the second line tell file transfer programs that the file is binary.
    Print("%%\xE2\xE3\xCF\xD3\xE2\xE3\xCF\xD3\xE2\xE3\n");
    if (m_file.Has_Globals()) {
        const JB2_Pdf_Stream globals(m_file, 0);
        m_globals = New_Object();
        Begin_Object(m_globals);
        Print("  << /Length %d >>\nstream\n", static_cast<int>(globals.Length()));
        Write_Stream(globals);
        Print("endstream\n");
        End_Object();
    }
    for (std::uint32_t i = 0; i < m_file.Page_Count() && m_result == JB2_SUCCESS; ++i) Write_Page(i);
    if (m_result == JB2_SUCCESS) Write_Trailer();
    return m_result;
}

void PdfWriter::Write_Page(std::uint32_t index) {
    JB2_Page_Info info;
    const JB2_Pdf_Stream stream(m_file, index + 1);
    const std::uint64_t length = stream.Length();
    // Write_Document calls this only while m_result is JB2_SUCCESS, so the assignment can't hide
    // an earlier error.
    m_result = JB2_File_Get_Page_Info(m_file, index, info);
    if (m_result != JB2_SUCCESS) return;
    if (info.width == 0 || info.height == 0 || length == 0) {
        m_result = JB2_ERROR_INTERNAL;
        return;
    }

    const std::uint32_t image = New_Object();
    Begin_Object(image);
    Print("  << /Type             /XObject\n"
          "     /Subtype          /Image\n"
          "     /Width            %d\n"
          "     /Height           %d\n"
          "     /BitsPerComponent 1\n"
          "     /ColorSpace       /DeviceGray\n"
          "     /Length           %d\n"
          "     /Filter           [/JBIG2Decode]\n",
          static_cast<int>(info.width), static_cast<int>(info.height), static_cast<int>(length));
    if (m_globals != 0) {
        Print("     /DecodeParms      [ << /JBIG2Globals %d 0 R >>]\n", static_cast<int>(m_globals));
    }
    Print("  >>\nstream\n");
    Write_Stream(stream);
    Print("endstream\n");
    End_Object();

    const std::uint32_t resources = New_Object();
    Begin_Object(resources);
    Print("  << /XObject << /ImM %d 0 R >> >>\n", static_cast<int>(image));
    End_Object();

    // Resolutions are in pixels per metre: 11811 * 0.0254 is about 300 dpi, which turns 2480
    // pixels into 595.20 points. If either one is 0, both axes use 72 dpi, or one point per pixel.
    float xDpi = 72, yDpi = 72;
    if (info.xResolution != 0 && info.yResolution != 0) {
        xDpi = static_cast<float>(info.xResolution) * 0.0254f;
        yDpi = static_cast<float>(info.yResolution) * 0.0254f;
    }
    const Decimal width(static_cast<float>(info.width) * 72.0f / xDpi);
    const Decimal height(static_cast<float>(info.height) * 72.0f / yDpi);
    // Built before it is printed because /Length comes ahead of it. PDF draws an image in a unit
    // square, and the matrix stretches that to the size of the MediaBox.
    char text[1024];
    const int textLength = std::snprintf(text, sizeof text, "  q\n    %s 0 0 %s 0 0 cm\n    /ImM Do\n  Q\n",
                                         width.text, height.text);
    const std::uint32_t contents = New_Object();
    Begin_Object(contents);
    Print("  << /Length %d >>\nstream\n%sendstream\n", textLength, text);
    End_Object();

    m_pages.push_back(New_Object());
    Begin_Object(m_pages.back());
    Print("  << /Type       /Page\n"
          "     /Parent     %d 0 R \n"
          "     /MediaBox   [0 0 %s %s]\n"
          "     /Resources  %d 0 R\n"
          "     /Contents   %d 0 R\n"
          "  >>\n",
          static_cast<int>(pageTree), width.text, height.text, static_cast<int>(resources),
          static_cast<int>(contents));
    End_Object();
}

void PdfWriter::Write_Trailer() {
    Begin_Object(catalog);
    Print("  << /Type       /Catalog\n     /Pages      %d 0 R \n  >>\n", static_cast<int>(pageTree));
    End_Object();

    Begin_Object(pageTree);
    Print("  << /Type       /Pages\n     /Kids     [ %d 0 R\n", static_cast<int>(m_pages.front()));
    for (std::size_t i = 1; i < m_pages.size(); ++i)
        Print("                 %d 0 R\n", static_cast<int>(m_pages[i]));
    Print("               ]\n     /Count      %d\n  >>\n", static_cast<int>(m_pages.size()));
    End_Object();

    const std::uint64_t table = m_position;
    // Counts object 0 as well: one page without globals uses the numbers 1 to 6, so the size is 7.
    const int count = static_cast<int>(m_offsets.size());
    Print("xref\n0 %d\n%010d %05d %c \n", count, 0, 65535, 'f');
    for (int i = 1; i < count; ++i) {
        // An entry has to be exactly 20 bytes, including the space before the line feed, because
        // readers compute its place from the object number.
        Print("%010lu %05d %c \n", static_cast<unsigned long>(m_offsets[static_cast<std::size_t>(i)]), 0,
              'n');
    }
    Print("trailer\n  << /Size       %d\n     /Root       %d 0 R\n  >>\nstartxref\n%lu\n%%%%EOF\n", count,
          static_cast<int>(catalog), static_cast<unsigned long>(table));
}

} // namespace

std::int32_t JB2_Pdf_Write_Document(const JB2_File& file, const JB2_Write_Data& target) {
    return PdfWriter(file, target).Write_Document();
}

} // namespace jbig2
