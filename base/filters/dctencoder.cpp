/*
 * Compresses rows of 8-bit samples with the JPEG library. The constructor sets up a Codec and
 * starts the compression, EncodeRow hands over one row at a time, and EndImage finishes the
 * stream; the library fills the Codec's buffer, whose contents go on to m_output. Calls that may
 * fail run inside errors.Run, and Check handles the outcome. A null m_codec marks a filter that
 * never started or has failed, and it takes no more rows.
 */
#include "base/filters/dct.h"
#include "base/filters/jpegerrors.h"

#include <algorithm>
#include <cmath>

namespace BSE {

// The library's object with the callbacks through which it writes. A target that refuses the data says so
// itself: the library goes on and its output is dropped.
struct CDCTEncodeFilter::Codec {
    explicit Codec(CBufferedOutputStream* to) : output(to) {}
    ~Codec() { jpeg_destroy_compress(&jpeg); }

    [[nodiscard]] bool Start(const CDCTParameters& parameters);
    void SetColors(const CDCTParameters& parameters);
    void WriteBuffer() noexcept;

    static Codec& Of(j_compress_ptr jpeg) { return *static_cast<Codec*>(jpeg->client_data); }

    // The library keeps pointers to these members, so the object has to stay at one address; Check
    // moves only the unique_ptr that owns it.
    jpeg_compress_struct jpeg{};
    jpeg_destination_mgr destination{};
    CJPEGErrors errors;
    CBufferedOutputStream* output;
    std::array<JOCTET, 8192> buffer;
};

void CDCTEncodeFilter::Codec::WriteBuffer() noexcept {
    try {
        output->Write(buffer.data(), buffer.size() - destination.free_in_buffer);
    } catch (...) {
        // The exception must not pass through the library's C frames. The buffer is emptied all
        // the same, so that the library can go on.
        errors.StoreException();
    }
    destination.next_output_byte = buffer.data();
    destination.free_in_buffer = buffer.size();
}

bool CDCTEncodeFilter::Codec::Start(const CDCTParameters& parameters) {
    jpeg.err = &errors;
    return errors.Run([this, &parameters] {
        jpeg_create_compress(&jpeg);
        jpeg.client_data = this;
        jpeg.dest = &destination;
        destination.next_output_byte = buffer.data();
        destination.free_in_buffer = buffer.size();
        destination.init_destination = [](j_compress_ptr) {};
        destination.empty_output_buffer = [](j_compress_ptr jpeg) -> boolean {
            Of(jpeg).destination.free_in_buffer = 0; // the library doesn't keep it up to date here
            Of(jpeg).WriteBuffer();
            // False would suspend the compression, and jpeg_write_scanlines could return without
            // having taken its row.
            return true;
        };
        destination.term_destination = [](j_compress_ptr jpeg) { Of(jpeg).WriteBuffer(); };

        jpeg.image_width = parameters.Width;
        jpeg.image_height = parameters.Height;
        jpeg.input_components = static_cast<int>(parameters.Components);
        jpeg.in_color_space = static_cast<J_COLOR_SPACE>(parameters.ColorSpace);
        // Chooses the file's colours by in_color_space and resets the tables, so the quality and
        // SetColors come after it. jpeg_start_compress writes the first markers and therefore
        // comes last.
        jpeg_set_defaults(&jpeg);
        // Capped while still unsigned, as a huge value could turn negative in the cast.
        jpeg_set_quality(&jpeg, static_cast<int>(std::min(parameters.Quality, 100u)), true);
        SetColors(parameters);
        jpeg_start_compress(&jpeg, true);
    });
}

void CDCTEncodeFilter::Codec::SetColors(const CDCTParameters& parameters) {
    const int transform = parameters.ColorTransform;
    jpeg.write_Adobe_marker = parameters.HasAdobeMarker;
    // With an Adobe marker, which tells readers that there is none.
    if (transform == 0 && jpeg.in_color_space == JCS_RGB) jpeg_set_colorspace(&jpeg, JCS_RGB);
    for (int i = 1; parameters.IsLab && i < jpeg.num_components; ++i) {
        jpeg_component_info& component = jpeg.comp_info[i];
        component.quant_tbl_no = component.dc_tbl_no = component.ac_tbl_no = 1; // made for chrominance
    }
    if (transform == 1 && jpeg.input_components == 3) jpeg_set_colorspace(&jpeg, JCS_YCbCr);
    if ((transform == 1 || transform == 2) && jpeg.input_components == 4) {
        jpeg_set_colorspace(&jpeg, JCS_YCCK);
        // The usual codes weren't made for black beside the rest. The library finds better ones when it has
        // seen the whole image, of which it keeps this much: two bytes for each luminance and black, and
        // half of that for both colours.
        constexpr std::uint64_t bytesPerPixel = 5, mostKept = std::uint64_t{1} << 26;
        // The limit is divided instead of the pixel count multiplied, so nothing overflows:
        // 13,421,772 pixels are allowed. 3000 x 4000 gets its own codes, 4000 x 4000 the usual
        // ones.
        jpeg.optimize_coding =
            std::uint64_t{jpeg.image_width} * jpeg.image_height <= mostKept / bytesPerPixel;
    }

    // Comes after the calls of jpeg_set_colorspace, which set this flag themselves. The header
    // carries the density, hence none without two positive values.
    jpeg.write_JFIF_header = parameters.XResolution > 0 && parameters.YResolution > 0;
    if (!jpeg.write_JFIF_header) return;
    const auto round = [](double density) {
        return static_cast<UINT16>(std::lround(std::clamp(density, 1.0, 65535.0)));
    };
    jpeg.density_unit = 1;
    jpeg.X_density = round(parameters.XResolution);
    jpeg.Y_density = round(parameters.YResolution);
}

CDCTEncodeFilter::CDCTEncodeFilter(CByteStreamPtr target, const CDCTParameters& parameters,
                                   IErrorContext* context)
    : CRowEncodeFilter(std::move(target), context) {
    if (!m_inner.IsValid()) return;
    m_codec = std::make_unique<Codec>(m_output);
    if (!Check(m_codec->Start(parameters))) return;
    m_rowSize = ComputeRowSize(parameters.Width, parameters.Components, 8);
    m_height = parameters.Height;
}

CDCTEncodeFilter::~CDCTEncodeFilter() {
    // Not left to the base class: in its destructor a virtual call would no longer reach this
    // EndImage, and m_codec would be gone.
    Close();
}

bool CDCTEncodeFilter::Check(bool succeeded) {
    if (succeeded) return true;
    // Later calls find m_codec null, while the library's object lives on until the report is done.
    const std::unique_ptr<Codec> failed = std::move(m_codec);
    failed->errors.Report(reinterpret_cast<jpeg_common_struct&>(failed->jpeg), m_context);
    return false;
}

bool CDCTEncodeFilter::EncodeRow(const unsigned char* row) {
    if (!m_codec || m_codec->jpeg.next_scanline >= m_codec->jpeg.image_height) return false;
    return Check(m_codec->errors.Run([codec = m_codec.get(), row] {
               auto samples = const_cast<JSAMPROW>(row);
               jpeg_write_scanlines(&codec->jpeg, &samples, 1);
           })) &&
           !m_output->HasFailed();
}

bool CDCTEncodeFilter::EndImage() {
    if (!m_codec) return false;
    // Read before Check, which drops m_codec on failure. With optimized codes it is
    // jpeg_finish_compress that writes the image data.
    const bool isWhole = m_codec->jpeg.next_scanline == m_codec->jpeg.image_height;
    return Check(m_codec->errors.Run([codec = m_codec.get()] { jpeg_finish_compress(&codec->jpeg); })) &&
           isWhole;
}

} // namespace BSE
