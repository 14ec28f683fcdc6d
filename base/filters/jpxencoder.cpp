/*
 * Codes rows as JPEG 2000 and holds the result in memory until the image is complete. EncodeRow
 * hands each row to CCompression::Add, which starts the codec at the first row and tells it how
 * many rows there are by now; the codec then fetches the samples through GetSamples and delivers
 * coded bytes through Write. EndImage finishes the codec and passes the bytes on to the output. A
 * failure of the codec on the way is remembered and reported only there.
 */
#include "base/filters/jpx.h"
#include "base/memorywatch.h"
#include "codecs/jpeg2000/jp2.h"
#include "common/widevectors.h"

#include <algorithm>
#include <cmath>

namespace BSE {
namespace {

constexpr std::uint32_t kD65 = 0x00443635;

std::uint32_t ToCodec(JPXColorSpace colorSpace) {
    switch (colorSpace) {
    case JPXColorSpace::RGB:
        return JP2_COLOR_SRGB;
    case JPXColorSpace::CMYK:
        return JP2_COLOR_CMYK;
    case JPXColorSpace::YCC:
        return JP2_COLOR_SYCC;
    case JPXColorSpace::Lab:
        return JP2_COLOR_LAB;
    case JPXColorSpace::ICC:
        return JP2_COLOR_ICC;
    default:
        return JP2_COLOR_GRAY;
    }
}

// One of three colours. Only a fixed distance makes vector code.
KALVEX_WIDE_VECTORS
void TakeThirds(const unsigned char* from, std::size_t count, std::uint8_t* __restrict to) {
    // The caller has already moved `from` to the wanted colour, so this takes bytes 0, 3, 6 and so
    // on from there.
    for (std::size_t i = 0; i < count; ++i) to[i] = from[3 * i];
}

} // namespace

class CJPXEncodeFilter::CCompression {
public:
    // Keeps a reference: the parameters must outlive this object. The filter ensures that by
    // declaring its m_parameters before m_compression.
    explicit CCompression(const CJPXParameters& parameters) : m_parameters(parameters) {}
    ~CCompression() {
        if (m_codec) JP2_Compress_End(m_codec);
    }
    // The codec has the address of this object as the context of its callbacks, and a copy would
    // end the same codec twice.
    CCompression(const CCompression&) = delete;
    CCompression& operator=(const CCompression&) = delete;

    // A row more than the image has is not taken.
    bool Add(const unsigned char* row);
    [[nodiscard]] bool HasAllRows() const { return m_rows == m_parameters.Height; }
    // A result of the codec; the first failure stays.
    std::int32_t Finish();
    [[nodiscard]] const std::vector<unsigned char>& GetCoded() const { return m_coded; }

private:
    std::int32_t Start();
    std::int32_t Set(std::int32_t key, std::uintptr_t value) {
        return JP2_Compress_Set_Property(m_codec, key, value, -1, -1);
    }
    std::int32_t SetImage();
    std::int32_t SetLab();
    std::int32_t SetPalette();
    std::int32_t SetResolution();

    static std::int32_t GetSamples(void* samples, std::uint16_t component, std::uint32_t row,
                                   std::uint32_t column, std::uint32_t count, void* context);
    static std::int32_t Write(const std::uint8_t* bytes, std::uint32_t offset, std::uint32_t size,
                              void* context) noexcept;

    const CJPXParameters& m_parameters;
    // Borrowed from the caller of Add and not copied.
    const unsigned char* m_row = nullptr; // the last one of m_rows
    std::uint32_t m_rows = 0;
    std::int32_t m_result = JP2_Success;
    std::vector<unsigned char> m_coded; // in memory, since the codec goes back to fill in lengths
    JP2_Compress_Handle* m_codec = nullptr;
};

bool CJPXEncodeFilter::CCompression::Add(const unsigned char* row) {
    if (HasAllRows()) return false;
    m_row = row;
    const CMemoryWatch memory;
    // The row is counted, and m_row set, before the codec gets to work, because GetSamples accepts
    // just the row numbered m_rows - 1.
    if (m_rows++ == 0) m_result = Start();
    if (m_result == JP2_Success) m_result = JP2_Compress_Rows(m_codec, m_rows);
    if (m_result != JP2_Success) memory.Check();
    // True even after a failure of the codec. Later rows are still counted but no longer coded, so
    // that EndImage finds all rows there and gets the failure from Finish.
    return true;
}

std::int32_t CJPXEncodeFilter::CCompression::Finish() {
    // After a failed start there may be no codec, so the stored result has to be looked at first.
    return m_result == JP2_Success ? JP2_Compress_Image(m_codec) : m_result;
}

std::int32_t CJPXEncodeFilter::CCompression::Start() {
    // The codec takes the number in 16 bits, and the cast below would cut off the rest without a
    // word.
    if (m_parameters.Components > UINT16_MAX) return JP2_Invalid_Number_Of_Components;
    std::int32_t result = JP2_Compress_Start(&m_codec, nullptr, nullptr, nullptr, nullptr,
                                             static_cast<std::uint16_t>(m_parameters.Components));
    if (result == JP2_Success) result = SetImage();
    if (result == JP2_Success && m_parameters.ColorSpace == JPXColorSpace::Lab) result = SetLab();
    if (result == JP2_Success && m_parameters.PaletteEntries > 0) result = SetPalette();
    if (result == JP2_Success && m_parameters.XResolution > 0) result = SetResolution();
    return result;
}

std::int32_t CJPXEncodeFilter::CCompression::SetImage() {
    struct Property {
        std::int32_t key;
        std::uintptr_t value;
    };
    std::vector<Property> properties = {
        {JP2_PROP_INPUT_CALLBACK, reinterpret_cast<std::uintptr_t>(&GetSamples)},
        {JP2_PROP_INPUT_CONTEXT, reinterpret_cast<std::uintptr_t>(this)},
        {JP2_PROP_WRITE_CALLBACK, reinterpret_cast<std::uintptr_t>(&Write)},
        {JP2_PROP_WRITE_CONTEXT, reinterpret_cast<std::uintptr_t>(this)},
        {JP2_PROP_WIDTH, m_parameters.Width},
        {JP2_PROP_HEIGHT, m_parameters.Height},
        {JP2_PROP_BITS_PER_SAMPLE, m_parameters.BitsPerComponent},
        {JP2_PROP_FILE_FORMAT, m_parameters.IsPlainJP2 ? JP2_FORMAT_JP2 : JP2_FORMAT_JPX},
    };
    // Lab is left to SetLab, which hands over the colour space together with its ranges.
    if (m_parameters.ColorSpace != JPXColorSpace::Lab)
        properties.push_back({JP2_PROP_COLOR_SPACE, ToCodec(m_parameters.ColorSpace)});
    // At 100 neither property is touched, and the codec keeps its own settings.
    if (m_parameters.Quality < 100) {
        properties.push_back({JP2_PROP_REVERSIBLE, 0});
        properties.push_back({JP2_PROP_QUALITY, m_parameters.Quality});
    }
    for (const auto [key, value] : properties)
        if (const std::int32_t result = Set(key, value)) return result;
    return JP2_Success;
}

std::int32_t CJPXEncodeFilter::CCompression::SetLab() {
    // Computed in 64 bits, as are the ranges, so that neither the differences nor the products
    // below overflow with 32-bit limits.
    const std::int64_t largest = (std::int64_t{1} << std::min(m_parameters.BitsPerComponent, 31u)) - 1;
    std::array<std::uint32_t, 6> values;
    for (std::size_t i = 0; i < values.size(); i += 2) {
        const std::int64_t maximum = m_parameters.LabRange[i + 1];
        const std::int64_t range = maximum - m_parameters.LabRange[i];
        // An empty or reversed range has no scale, and 0 would be a divisor below.
        if (range <= 0) return JP2_Invalid_Colorspace;
        values[i] = static_cast<std::uint32_t>(range);
        // The offset is the sample value that stands for 0. With 8 bits, L from 0 to 100 gives 255
        // - 255 = 0, and a from -100 to 100 gives 255 - 127 = 128.
        values[i + 1] = static_cast<std::uint32_t>(largest - maximum * largest / range);
    }
    const JP2_Lab_Parameters lab{values[0], values[1], values[2], values[3], values[4], values[5], kD65};
    return JP2_Compress_Set_Lab_Parameters(m_codec, &lab);
}

std::int32_t CJPXEncodeFilter::CCompression::SetPalette() {
    const std::size_t entries = m_parameters.PaletteEntries, channels = m_parameters.PaletteChannels;
    // Dividing the size instead of multiplying the counts avoids an overflow; the test for zero
    // channels must come first.
    if (channels == 0 || m_parameters.Palette.size() / channels < entries) return JP2_Invalid_Palette;
    // Reorders from entries to columns: two RGB entries r0 g0 b0 r1 g1 b1 become r0 r1 g0 g1 b0
    // b1.
    std::vector<std::uint32_t> values;
    for (std::size_t channel = 0; channel < channels; ++channel)
        for (std::size_t entry = 0; entry < entries; ++entry)
            values.push_back(m_parameters.Palette[entry * channels + channel]);
    // The pointers are taken only now that the values are complete, because a growing vector moves
    // its elements.
    std::vector<const std::uint32_t*> columns;
    for (std::size_t channel = 0; channel < channels; ++channel)
        columns.push_back(&values[channel * entries]);
    const std::vector<std::uint8_t> depths(channels, 8), signedFlags(channels, 0);
    const JP2_Palette palette{m_parameters.PaletteEntries, m_parameters.PaletteChannels, depths.data(),
                              signedFlags.data(), columns.data()};
    return JP2_Compress_Set_Palette(m_codec, &palette);
}

std::int32_t CJPXEncodeFilter::CCompression::SetResolution() {
    // Casting a double that doesn't fit the integer is undefined, hence the clamp. Fractions are
    // dropped: 72.9 becomes 72.
    const auto whole = [](double value) { return static_cast<std::uint32_t>(std::clamp(value, 0.0, 1e9)); };
    return JP2_Compress_Set_Resolution(m_codec, whole(m_parameters.YResolution),
                                       whole(m_parameters.XResolution), nullptr, 0, 0);
}

std::int32_t CJPXEncodeFilter::CCompression::GetSamples(void* samples, std::uint16_t component,
                                                        std::uint32_t row, std::uint32_t column,
                                                        std::uint32_t count, void* context) {
    const auto& self = *static_cast<CCompression*>(context);
    // No other row is at hand. Rows count from 0, so row 4 can be had only while m_rows is 5.
    if (row + 1 != self.m_rows) return JP2_Fatal;
    const unsigned char* from = self.m_row;
    const std::uint32_t bits = self.m_parameters.BitsPerComponent;
    const std::uint64_t step = self.m_parameters.Components;
    if (bits == 8) {
        from += column * step + component;
        if (step == 3)
            TakeThirds(from, count, static_cast<std::uint8_t*>(samples));
        else
            for (std::uint64_t i = 0; i < count; ++i) static_cast<std::uint8_t*>(samples)[i] = from[i * step];
        return JP2_Success;
    }
    const auto fill = [&](auto* to) {
        for (std::uint64_t i = 0; i < count; ++i)
            to[i] = static_cast<std::remove_reference_t<decltype(*to)>>(
                ReadSample(from, (column + i) * step + component, bits));
    };
    // The type that the codec's buffer has depends on the depth, as it does in the decoder's
    // LoadSample.
    if (bits <= 8)
        fill(static_cast<std::uint8_t*>(samples));
    else if (bits <= 16)
        fill(static_cast<std::uint16_t*>(samples));
    else
        fill(static_cast<std::uint32_t*>(samples));
    return JP2_Success;
}

std::int32_t CJPXEncodeFilter::CCompression::Write(const std::uint8_t* bytes, std::uint32_t offset,
                                                   std::uint32_t size, void* context) noexcept try {
    std::vector<unsigned char>& coded = static_cast<CCompression*>(context)->m_coded;
    // Grows only as far as needed and never shrinks. With 100 bytes there, 4 bytes at offset 20
    // overwrite old ones, while 10 bytes at offset 100 make it 110.
    coded.resize(std::max<std::size_t>(coded.size(), std::size_t{offset} + size));
    std::copy_n(bytes, size, coded.begin() + offset);
    return JP2_Success;
} catch (...) {
    return JP2_Failure_Write;
}

CJPXEncodeFilter::CJPXEncodeFilter(CByteStreamPtr target, CJPXParameters parameters, IErrorContext* context)
    : CRowEncodeFilter(std::move(target), context), m_parameters(std::move(parameters)) {
    if (m_parameters.Height == 0) return;
    m_rowSize = ComputeRowSize(m_parameters.Width, m_parameters.Components, m_parameters.BitsPerComponent);
    m_height = m_parameters.Height;
}

CJPXEncodeFilter::~CJPXEncodeFilter() {
    // Must happen here: in the destructor of the base class, virtual calls no longer reach this
    // class, and m_compression is already gone.
    Close();
}

bool CJPXEncodeFilter::EncodeRow(const unsigned char* row) {
    if (!m_compression) m_compression = std::make_unique<CCompression>(m_parameters);
    return m_compression->Add(row);
}

bool CJPXEncodeFilter::EndImage() {
    // Too few rows, or none, make no image: this returns false without reporting an error and
    // writes nothing.
    if (!m_compression || !m_compression->HasAllRows()) return false;
    const CMemoryWatch memory;
    if (const std::int32_t result = m_compression->Finish()) {
        // A lack of memory caught in Write comes back as a mere result of the codec; this check
        // makes it an exception again.
        memory.Check();
        ReportError(m_context, std::make_unique<CJPXError>(result));
        return false;
    }
    const std::vector<unsigned char>& coded = m_compression->GetCoded();
    return !coded.empty() && m_output->WriteAll(coded.data(), coded.size());
}

} // namespace BSE
