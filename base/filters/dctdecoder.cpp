/*
 * Decodes JPEG data row by row with the JPEG library, which reads through callbacks into a Codec.
 * The constructor creates the library's object, reads separate tables if there are any, then
 * starts on the image; Rewind starts anew with the same object and the tables it kept. The calls
 * that read or decode run within errors.Run, and Check turns a failure into a report and removes
 * the codec, so that later calls find none. The input's buffer is lent to the library without a
 * copy, and `lent` counts what is still to be consumed from it.
 */
#include "base/errorcodes.h"
#include "base/filters/dct.h"
#include "base/filters/exif.h"
#include "base/filters/jpegerrors.h"

#include <algorithm>
#include <cstring>
#include <jerror.h>

namespace BSE {
namespace {

// Frame headers may claim sizes beyond the library's own limit, 65500: the caller then knows the real ones.
constexpr std::uint32_t kUnknownSize = 65501;
constexpr int kExifMarker = JPEG_APP0 + 1;
constexpr unsigned kExifSize = 1000; // the resolution stands near the beginning
// Six characters: the literal's own terminator serves as the second of the two zero bytes after
// "Exif".
constexpr std::string_view kExifHeading("Exif\0", 6);

// Each scan goes through the whole image, however little it brings.
constexpr int kMostScans = 500;

} // namespace

// The library's object with the callbacks through which it reads.
struct CDCTDecodeFilter::Codec {
    explicit Codec(const CDCTParameters& wanted)
        : width(wanted.Width ? wanted.Width : kUnknownSize),
          height(wanted.Height ? wanted.Height : kUnknownSize) {}
    // Also fits a failed Create, since the library passes over an object without a memory manager.
    ~Codec() { jpeg_destroy_decompress(&jpeg); }

    [[nodiscard]] bool Create();
    [[nodiscard]] bool ReadHeader(CBufferedInputStream& from, bool hasImage);
    void ApplyTransform(int wantedTransform);
    [[nodiscard]] CImageResolution GetResolution() const;

    static Codec& Of(j_decompress_ptr jpeg) { return *static_cast<Codec*>(jpeg->client_data); }
    bool Fill();
    void Skip(long count);
    void GiveBack();

    jpeg_decompress_struct jpeg{};
    jpeg_source_mgr source{};
    jpeg_progress_mgr progress{};
    CJPEGErrors errors;
    CBufferedInputStream* input = nullptr;
    std::size_t lent = 0; // bytes of the input's buffer that the library got last
    std::uint32_t width;
    std::uint32_t height;
    std::int64_t memory = 0; // for images in several scans, which are kept whole
    int transform = -1;      // forced on data without an Adobe marker
    bool isInHeader = false;
    bool isStarting = false;
    bool isFinished = false;
};

bool CDCTDecodeFilter::Codec::Create() {
    // Creation can already raise an error, so the error manager comes first. It clears the source
    // and progress pointers, so these come after it.
    jpeg.err = &errors;
    if (!errors.Run([this] { jpeg_create_decompress(&jpeg); })) return false;
    jpeg.client_data = this;
    jpeg.src = &source;
    jpeg.progress = &progress;
    source.init_source = [](j_decompress_ptr) {};
    source.fill_input_buffer = [](j_decompress_ptr jpeg) -> boolean { return Of(jpeg).Fill(); };
    source.skip_input_data = [](j_decompress_ptr jpeg, long count) { Of(jpeg).Skip(count); };
    source.resync_to_restart = jpeg_resync_to_restart;
    source.term_source = [](j_decompress_ptr jpeg) { Of(jpeg).GiveBack(); };
    // The library calls this while it works through the scans, so the limit takes effect during
    // reading and not after it.
    progress.progress_monitor = [](j_common_ptr common) {
        const auto jpeg = reinterpret_cast<j_decompress_ptr>(common);
        if (jpeg->input_scan_number > kMostScans)
            ERREXIT1(jpeg, JERR_BAD_PROG_SCRIPT, jpeg->input_scan_number);
    };
    return errors.Run([this] { jpeg_save_markers(&jpeg, kExifMarker, kExifSize); });
}

// Without more data the library stops where it is, and so does the image. Only an image in several scans, all
// of which are read before the first row comes, gets an end to work with: here, or within a marker segment,
// which must not be taken for its content, by the caller.
bool CDCTDecodeFilter::Codec::Fill() {
    std::basic_string_view<unsigned char> bytes;
    try {
        // The library asks again only when it has used up what it was lent, so all of that can go
        // now. `lent` is cleared before PeekBuffer so that, if that throws, the same bytes aren't
        // consumed twice.
        input->Consume(lent);
        lent = 0;
        bytes = input->PeekBuffer();
    } catch (...) {
        errors.StoreException();
        return false;
    }
    if (bytes.empty()) {
        static constexpr JOCTET end[] = {0xFF, JPEG_EOI};
        // These two bytes aren't the input's. `lent` stays 0, so GiveBack consumes nothing for
        // them.
        source.next_input_byte = end;
        source.bytes_in_buffer = isStarting && jpeg.unread_marker == 0 ? sizeof end : 0;
        return source.bytes_in_buffer > 0;
    }
    // The header goes in byte by byte, so that its sizes can be replaced before they are used.
    if (isInHeader) {
        // A claimed width of 65535 becomes the caller's 1200, say. If the caller gave none it
        // becomes 65501, which the library still refuses.
        if (jpeg.image_width >= kUnknownSize) jpeg.image_width = width;
        if (jpeg.image_height >= kUnknownSize) jpeg.image_height = height;
    }
    lent = isInHeader ? 1 : bytes.size();
    source.next_input_byte = bytes.data();
    source.bytes_in_buffer = lent;
    return true;
}

void CDCTDecodeFilter::Codec::Skip(long count) {
    if (count <= 0) return;
    const auto size = static_cast<std::size_t>(count);
    if (size <= source.bytes_in_buffer) {
        source.next_input_byte += size;
        source.bytes_in_buffer -= size;
        return;
    }
    // With 512 bytes lent, 40 of them unread, a skip of 100 leaves a rest of 60: GiveBack consumes
    // all 512, as none count as unread any more, and the input skips the 60.
    const std::size_t rest = size - source.bytes_in_buffer;
    source.bytes_in_buffer = 0;
    GiveBack();
    try {
        input->Skip(rest);
    } catch (...) {
        errors.StoreException();
    }
}

void CDCTDecodeFilter::Codec::GiveBack() {
    // Consumes only what the library used: 512 lent and 40 unread make 472, and the 40 stay for
    // whoever reads the input next. The minimum keeps the difference from going below zero when
    // the unread bytes are the made-up end.
    input->Consume(lent - std::min(lent, source.bytes_in_buffer));
    lent = 0;
    source.bytes_in_buffer = 0;
}

bool CDCTDecodeFilter::Codec::ReadHeader(CBufferedInputStream& from, bool hasImage) {
    // Tables and image come from different streams, so nothing lent from the one may be counted
    // against the other.
    input = &from;
    lent = 0;
    source.bytes_in_buffer = 0;
    while (from.PeekByte() >= 0 && from.PeekByte() != 0xFF) from.ReadByte();
    isInHeader = true;
    const bool succeeded = errors.Run([this, hasImage] {
        // Data that end within the header are an error, unlike data that end among the rows, where
        // the library's stop only ends the image.
        if (jpeg_read_header(&jpeg, hasImage) == JPEG_SUSPENDED) ERREXIT(&jpeg, JERR_INPUT_EOF);
    });
    isInHeader = false;
    return succeeded;
}

void CDCTDecodeFilter::Codec::ApplyTransform(int wantedTransform) {
    // The marker in the data outranks the caller's wish, and values other than 0 and 1 change
    // nothing.
    if (jpeg.saw_Adobe_marker || wantedTransform < 0 || wantedTransform > 1) return;
    if (jpeg.num_components == 3) {
        jpeg.jpeg_color_space = wantedTransform ? JCS_YCbCr : JCS_RGB;
        transform = wantedTransform;
    } else if (jpeg.num_components == 4) {
        jpeg.jpeg_color_space = wantedTransform ? JCS_YCCK : JCS_CMYK;
        // Counted as in the Adobe marker, where YCCK is 2: a wish of 1 is kept as 2 for four
        // components.
        transform = 2 * wantedTransform;
    }
}

CImageResolution CDCTDecodeFilter::Codec::GetResolution() const {
    // Without a unit the densities only tell the shape of the pixels.
    if (jpeg.saw_JFIF_marker && jpeg.density_unit != 0 && jpeg.X_density > 0 && jpeg.Y_density > 0) {
        // Unit 2 means dots per centimetre: 118 become 299.72 per inch.
        const double perInch = jpeg.density_unit == 2 ? 2.54 : 1;
        return {jpeg.X_density * perInch, jpeg.Y_density * perInch};
    }
    for (const jpeg_marker_struct* marker = jpeg.marker_list; marker; marker = marker->next) {
        // Other data may use the same marker, so the heading decides. The length is tested first,
        // as memcmp must not read past the data.
        if (marker->marker != kExifMarker || marker->data_length <= kExifHeading.size()) continue;
        if (std::memcmp(marker->data, kExifHeading.data(), kExifHeading.size()) != 0) continue;
        return ReadExifResolution(std::span(marker->data, marker->data_length).subspan(kExifHeading.size()));
    }
    return {};
}

CDCTDecodeFilter::CDCTDecodeFilter(CByteStreamPtr source, CDCTParameters* parameters, IErrorContext* context,
                                   CByteStreamPtr tables)
    : CRowDecodeFilter(std::move(source), context) {
    if (!m_input) return;
    // A copy, because Describe overwrites the caller's record while each Rewind needs the original
    // wishes again.
    if (parameters) m_wanted = *parameters;
    m_codec = std::make_unique<Codec>(m_wanted);
    m_codec->memory = static_cast<std::int64_t>(ComputeMemoryLimit(m_inner->GetLength()));
    if (!Check(m_codec->Create()) || !ReadTables(tables) || !Start()) return;
    if (parameters) Describe(*parameters);
}

// Stands here because Codec is an incomplete type in the header, and unique_ptr needs the whole
// type to delete it.
CDCTDecodeFilter::~CDCTDecodeFilter() = default;

bool CDCTDecodeFilter::Check(bool succeeded) {
    if (succeeded) return true;
    m_atEnd = true;
    SetFailed();
    // m_codec is null from here on, while the local pointer keeps the library's object alive until
    // its error is reported. Row size and height stay, so GetLength still answers.
    const std::unique_ptr<Codec> failed = std::move(m_codec);
    failed->errors.Report(reinterpret_cast<jpeg_common_struct&>(failed->jpeg), m_context);
    return false;
}

bool CDCTDecodeFilter::ReadTables(const CByteStreamPtr& tables) {
    if (!tables.IsValid()) return true;
    const auto input = MakeObject<CBufferedInputStream>(tables);
    if (!Check(m_codec->ReadHeader(*input, false))) return false;
    jpeg_abort_decompress(&m_codec->jpeg); // keeps the tables
    return true;
}

bool CDCTDecodeFilter::Start() {
    if (!Check(m_codec->ReadHeader(*m_input, true))) return false;
    // Has to come after the header, from which the library picks a colour space itself, and before
    // the start, which sets up the conversion.
    m_codec->ApplyTransform(m_wanted.ColorTransform);
    m_rowSize =
        std::uint64_t{m_codec->jpeg.image_width} * static_cast<std::uint64_t>(m_codec->jpeg.num_components);
    m_height = m_codec->jpeg.image_height;
    // Must be set before the start, which allocates the buffers for images in several scans.
    m_codec->jpeg.mem->max_memory_to_use = m_codec->memory;
    m_codec->isStarting = jpeg_has_multiple_scans(&m_codec->jpeg);
    // The start comes back unfinished when Fill had nothing to give within a marker segment.
    // Setting the end marker as the one read last makes the next try close the image with the
    // scans it has.
    const bool succeeded = m_codec->errors.Run([codec = m_codec.get()] {
        while (!jpeg_start_decompress(&codec->jpeg)) codec->jpeg.unread_marker = JPEG_EOI;
    });
    if (!Check(succeeded)) return false;
    m_codec->isStarting = false;
    m_codec->isFinished = false;
    return true;
}

void CDCTDecodeFilter::Describe(CDCTParameters& parameters) const {
    const jpeg_decompress_struct& jpeg = m_codec->jpeg;
    parameters.Width = jpeg.output_width;
    parameters.Height = jpeg.output_height;
    parameters.Components = static_cast<std::uint32_t>(jpeg.output_components);
    // The cast relies on DCTColorSpace having the order of the library's J_COLOR_SPACE, from 0 for
    // unknown to 5 for YCCK. Later values become Other.
    parameters.ColorSpace = jpeg.out_color_space <= JCS_YCCK
                                ? static_cast<DCTColorSpace>(jpeg.out_color_space)
                                : DCTColorSpace::Other;
    // Without a marker or a forced transform, three components count as 1 and other numbers as 0.
    if (jpeg.saw_Adobe_marker)
        parameters.ColorTransform = jpeg.Adobe_transform;
    else
        parameters.ColorTransform = m_codec->transform >= 0 ? m_codec->transform : jpeg.num_components == 3;
    parameters.HasAdobeMarker = jpeg.saw_Adobe_marker;
    parameters.Quality = CDCTParameters().Quality;
    const CImageResolution resolution = m_codec->GetResolution();
    parameters.XResolution = resolution.x;
    parameters.YResolution = resolution.y;
}

std::int64_t CDCTDecodeFilter::GetLength() {
    return static_cast<std::int64_t>(m_rowSize) * m_height;
}

bool CDCTDecodeFilter::DecodeRow(unsigned char* to) {
    if (!m_codec) return false;
    jpeg_decompress_struct& jpeg = m_codec->jpeg;
    if (jpeg.output_scanline < jpeg.output_height) {
        // If the data end after 60 of 100 rows, the next call succeeds but leaves the count at 60.
        // Only this comparison shows that no row came.
        const JDIMENSION before = jpeg.output_scanline;
        if (!Check(m_codec->errors.Run([&jpeg, to] {
                JSAMPROW row = to;
                jpeg_read_scanlines(&jpeg, &row, 1);
            })))
            return false;
        if (jpeg.output_scanline > before) {
            if (m_codec->errors.HasMadeUpSamples())
                SetFailed(); // also for those who don't read on to the end
            return true;
        }
        SetFailed(); // rows are missing
    }
    m_atEnd = true;
    return false;
}

bool CDCTDecodeFilter::Rewind() {
    if (!m_codec) return false;
    // Right after a start no row has been taken, so the header needn't be read again.
    if (m_codec->jpeg.output_scanline == 0 && !m_atEnd) return true;
    // The library accepts a new header only in its initial state, so this comes before Start.
    jpeg_abort_decompress(&m_codec->jpeg);
    return CRowDecodeFilter::Rewind() && Start();
}

bool CDCTDecodeFilter::SkipToEnd() {
    if (!DecodeToEnd() || !m_codec) return false;
    // With rows missing, jpeg_finish_decompress would raise an error, and a second call would find
    // the library in the wrong state. When it completes, it calls GiveBack, which leaves the input
    // just behind the image.
    if (m_codec->isFinished || m_codec->jpeg.output_scanline < m_codec->jpeg.output_height) return true;
    m_codec->isFinished = true;
    return Check(m_codec->errors.Run([codec = m_codec.get()] { jpeg_finish_decompress(&codec->jpeg); }));
}

} // namespace BSE
