/*
 * Reads and writes PNG files with libpng. CPNG owns the library's two objects and connects them to
 * the buffered streams. libpng reports errors by a long jump, so reading and writing happen inside
 * CPNG::Run, which sets the target of the jump and turns it into a result of false. Reading
 * decodes the whole image into memory in one call of OnReadImage, while writing keeps one CPNG
 * from OnStartImage through the rows to OnEndImage.
 */
#include "base/filters/rows.h"
#include "base/product.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "imaging/codecs/formats.h"
#include "imaging/codecs/radiograph.h"

#include <algorithm>
#include <csetjmp>
#include <png.h>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PNG Codec";
constexpr double kInchesPerMetre = 39.37007874015748;

// The library's objects for one file. After an error they are of no more use.
class CPNG {
public:
    explicit CPNG(BSE::CBufferedInputStream& input);
    explicit CPNG(BSE::CBufferedOutputStream& output);
    ~CPNG();
    CPNG(const CPNG&) = delete;
    CPNG& operator=(const CPNG&) = delete;

    // False when the library gave up. It jumps out of `work`, which therefore must own nothing.
    template <typename Work>
    bool Run(Work work) {
        // setjmp gives 0 when it sets the target, and a second time 1 when png_longjmp comes back
        // here out of `work`. The target holds only as long as this call of Run, so each call has
        // to set it again.
        if (!png || !info || setjmp(png_jmpbuf(png)) != 0) return false;
        work();
        return true;
    }

    // Must stay in front of `info`, which is made from it: members are initialised in the order of
    // their declaration.
    png_structp png;
    png_infop info;

private:
    static void OnError(png_structp png, png_const_charp text);
    static void OnWarning(png_structp, png_const_charp text);
    static void Read(png_structp png, png_bytep to, std::size_t count);
    static void Write(png_structp png, png_bytep from, std::size_t count);

    // Tells the destructor which of the library's two functions fits.
    bool m_isReading;
};

CPNG::CPNG(BSE::CBufferedInputStream& input)
    : png(png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, OnError, OnWarning)),
      info(png ? png_create_info_struct(png) : nullptr), m_isReading(true) {
    // libpng keeps just the address of the stream, which therefore must outlive this object.
    if (png) png_set_read_fn(png, &input, Read);
}

CPNG::CPNG(BSE::CBufferedOutputStream& output)
    : png(png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, OnError, OnWarning)),
      info(png ? png_create_info_struct(png) : nullptr), m_isReading(false) {
    // The empty flush function is needed: in place of a null one libpng would use its own, which
    // takes the stream for a C FILE.
    if (png) png_set_write_fn(png, &output, Write, [](png_structp) {});
}

// Both functions accept null objects, so this also works when a constructor got nothing from the
// library.
CPNG::~CPNG() {
    if (m_isReading)
        png_destroy_read_struct(&png, &info, nullptr);
    else
        png_destroy_write_struct(&png, &info);
}

void CPNG::OnError(png_structp png, png_const_charp text) {
    BSE::Trace(BSE::TraceSeverity::Error, kComponent, "PNG error: %s", text);
    // libpng requires that its error function doesn't return. The 1 is what setjmp then gives in
    // Run.
    png_longjmp(png, 1);
}

void CPNG::OnWarning(png_structp, png_const_charp text) {
    BSE::Trace(BSE::TraceSeverity::Information, kComponent, "PNG warning: %s", text);
}

void CPNG::Read(png_structp png, png_bytep to, std::size_t count) {
    auto* input = static_cast<BSE::CBufferedInputStream*>(png_get_io_ptr(png));
    // png_error ends in OnError and jumps back to Run, so libpng doesn't go on with a buffer that
    // is only partly filled.
    if (input->ReadAll(to, count) < count) png_error(png, "The data end too early.");
}

void CPNG::Write(png_structp png, png_bytep from, std::size_t count) {
    auto* output = static_cast<BSE::CBufferedOutputStream*>(png_get_io_ptr(png));
    if (!output->WriteAll(from, count)) png_error(png, "The data can't be written.");
}

class CCodecPNG final : public CCodec {
public:
    using CCodec::CCodec;

    [[nodiscard]] std::string_view GetName() const override { return "PNG"; }

private:
    bool OnOpenRead() override;
    BSE::CByteStreamPtr OnReadImage(std::uint32_t) override;
    bool OnTestXRay() override { return IsLikeRadiograph(*this); }
    void Describe(CPNG& file);

    bool OnStartImage() override;
    void WriteHeader(int colorType);
    bool OnWriteRow(const unsigned char* row) override;
    bool OnEndImage() override;
    void OnClose() override { m_file.reset(); }

    std::unique_ptr<CPNG> m_file; // that is written
};

bool CCodecPNG::OnOpenRead() {
    std::array<unsigned char, 8> signature;
    return m_input->ReadAll(signature.data(), signature.size()) == signature.size() &&
           png_sig_cmp(signature.data(), 0, signature.size()) == 0;
}

BSE::CByteStreamPtr CCodecPNG::OnReadImage(std::uint32_t) {
    // png_read_info checks the signature itself, so the eight bytes read by OnOpenRead have to
    // come again.
    if (!m_input->Rewind()) return nullptr;
    CPNG file(*m_input);
    if (!file.Run([&] {
            // By default libpng refuses sides of more than a million pixels. Here the memory limit
            // below decides instead.
            png_set_user_limits(file.png, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
            png_read_info(file.png, file.info);
            Describe(file);
            // This and the transformations chosen in Describe have to be set before
            // png_read_update_info, which works them into the row size that is asked for below.
            png_set_interlace_handling(file.png);
            png_read_update_info(file.png, file.info);
        }))
        return nullptr;
    const std::uint64_t rowSize = GetRowSize();
    const std::uint64_t limit = BSE::ComputeMemoryLimit(m_input->GetLength());
    // libpng fills rows of its own size, so the two sizes must agree or it would write past the
    // rows laid out here. The limit is divided by the height because multiplying the row size
    // could overflow; the height isn't 0, as libpng rejects such files.
    if (rowSize != png_get_rowbytes(file.png, file.info) || rowSize > limit / image.height) return nullptr;

    const auto rows = BSE::MakeObject<BSE::CBufferStream>();
    rows->GetBuffer().resize(rowSize * image.height);
    // The buffers are made outside of the work given to Run, so that a jump out of png_read_image
    // passes over no destructor.
    std::vector<png_bytep> pointers(image.height);
    for (std::uint64_t y = 0; y < image.height; ++y) pointers[y] = &rows->GetBuffer()[y * rowSize];
    if (!file.Run([&] { png_read_image(file.png, pointers.data()); })) return nullptr;
    return rows;
}

// Transparency becomes alpha, and 16 bits become 8.
void CCodecPNG::Describe(CPNG& file) {
    int bits = 0, colorType = 0;
    png_get_IHDR(file.png, file.info, &image.width, &image.height, &bits, &colorType, nullptr, nullptr,
                 nullptr);
    if (bits == 16) png_set_strip_16(file.png);
    if (png_get_valid(file.png, file.info, PNG_INFO_tRNS)) {
        // This turns palette indexes into RGB, widens small samples to 8 bits and adds alpha, and
        // the lines below follow suit: gray of 2 bits with a transparent value becomes gray with
        // alpha at 8 bits.
        png_set_expand(file.png);
        colorType =
            (colorType == PNG_COLOR_TYPE_PALETTE ? PNG_COLOR_TYPE_RGB : colorType) | PNG_COLOR_MASK_ALPHA;
        bits = 8;
    }
    image.bitsPerComponent = static_cast<std::uint32_t>(std::min(bits, 8));
    switch (colorType) {
    case PNG_COLOR_TYPE_GRAY:
        image.colorModel = eCodecGray;
        image.components = 1;
        break;
    case PNG_COLOR_TYPE_GRAY_ALPHA:
        image.colorModel = eCodecGrayAlpha;
        image.components = 2;
        break;
    case PNG_COLOR_TYPE_PALETTE: {
        png_colorp colors = nullptr;
        int count = 0;
        png_get_PLTE(file.png, file.info, &colors, &count);
        image.colorModel = eCodecPalette;
        image.components = 1;
        image.palette.clear();
        // A file may hold fewer colours than its indexes could name; just those present are
        // copied.
        for (int i = 0; i < count; ++i)
            image.palette.insert(image.palette.end(), {colors[i].red, colors[i].green, colors[i].blue});
        break;
    }
    case PNG_COLOR_TYPE_RGB:
        image.colorModel = eCodecRGB;
        image.components = 3;
        break;
    default:
        image.colorModel = eCodecRGBAlpha;
        image.components = 4;
    }
    // libpng gives 0 when the file states no resolution in metres, and 0 it remains. 11811 pixels
    // per metre become about 299.9994 per inch.
    image.resolutionX = png_get_x_pixels_per_meter(file.png, file.info) / kInchesPerMetre;
    image.resolutionY = png_get_y_pixels_per_meter(file.png, file.info) / kInchesPerMetre;
}

bool CCodecPNG::OnStartImage() {
    int colorType = 0;
    switch (image.colorModel) {
    case eCodecGray:
        colorType = PNG_COLOR_TYPE_GRAY;
        break;
    case eCodecGrayAlpha:
        colorType = PNG_COLOR_TYPE_GRAY_ALPHA;
        break;
    case eCodecRGB:
        colorType = PNG_COLOR_TYPE_RGB;
        break;
    case eCodecRGBAlpha:
        colorType = PNG_COLOR_TYPE_RGB_ALPHA;
        break;
    case eCodecPalette:
        colorType = PNG_COLOR_TYPE_PALETTE;
        break;
    default:
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Invalid colorspace.");
        return false;
    }
    if (image.isAlphaAssociated) return false; // PNG keeps colours and alpha apart
    m_file = std::make_unique<CPNG>(*m_output);
    return m_file->Run([&] { WriteHeader(colorType); });
}

// The library may jump out of here: there is nothing to destroy.
void CCodecPNG::WriteHeader(int colorType) {
    png_structp png = m_file->png;
    png_infop info = m_file->info;
    png_set_user_limits(png, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
    // Comes before the palette, since libpng needs the colour type and the depth to judge the
    // other chunks.
    png_set_IHDR(png, info, image.width, image.height, static_cast<int>(image.bitsPerComponent), colorType,
                 PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    if (colorType == PNG_COLOR_TYPE_PALETTE) {
        png_color colors[256];
        png_byte alpha[256];
        // At most 256, the size of the arrays: png_set_IHDR has already given up on palettes
        // deeper than 8 bits.
        const int count = 1 << image.bitsPerComponent;
        for (int i = 0; i < count; ++i) {
            const auto color = image.GetPaletteColor(static_cast<std::uint32_t>(i));
            colors[i] = {color[0], color[1], color[2]};
            alpha[i] = i == image.transparentIndex ? 0 : 255;
        }
        png_set_PLTE(png, info, colors, count);
        // Entries missing at the end of this list count as opaque, so it may stop at the
        // transparent one: index 5 takes six values, five of 255 and a 0. A negative index means
        // that no colour is transparent.
        if (image.transparentIndex >= 0 && image.transparentIndex < count)
            png_set_tRNS(png, info, alpha, image.transparentIndex + 1, nullptr);
    }
    char keys[][12] = {"Title", "Author", "Description"};
    std::string values[] = {BSE::kImageTitle, BSE::kMakerName, KALVEX_WEB_ADDRESS};
    png_text texts[3]{};
    for (int i = 0; i < 3; ++i) {
        texts[i].compression = PNG_TEXT_COMPRESSION_NONE;
        texts[i].key = keys[i];
        texts[i].text = values[i].data();
    }
    png_set_text(png, info, texts, 3);
    // Rounds to the nearest whole number: 300 per inch give 11811.02, and with 0.5 added and the
    // fraction cut off 11811. The cap stays below 2^31 - 1, the largest number PNG allows.
    const auto perMetre = [](double resolution) {
        return static_cast<png_uint_32>(std::min(resolution * kInchesPerMetre + 0.5, 2e9));
    };
    // The chunk holds both directions, so it is left out unless both are known.
    if (image.resolutionX > 0 && image.resolutionY > 0)
        png_set_pHYs(png, info, perMetre(image.resolutionX), perMetre(image.resolutionY),
                     PNG_RESOLUTION_METER);
    // Writes the chunks that go before the pixels, so everything above has to be set by now.
    png_write_info(png, info);
}

// Rows are taken from top to bottom, one for each call, which suffices because the header asks for
// no interlacing.
bool CCodecPNG::OnWriteRow(const unsigned char* row) {
    return m_file->Run([&] { png_write_row(m_file->png, row); });
}

// Writes out the rest of the compressed data and the closing chunk; without it the file would be
// incomplete.
bool CCodecPNG::OnEndImage() {
    return m_file->Run([&] { png_write_end(m_file->png, m_file->info); });
}

} // namespace

CCodecPtr CreatePNGCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecPNG>(context);
}

} // namespace PDF
