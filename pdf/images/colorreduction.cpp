// Images that use fewer colours than they could.
#include "base/streams/memory.h"
#include "pdf/images/bitonal.h"
#include "pdf/images/image.h"
#include "pdf/images/palette.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace PDF {
namespace {

// CColorCounter copies as many bytes as the space has components into buffers of this size,
// unchecked. Spaces with more must be turned away first, as FindTwoColors() does.
constexpr int kMostComponents = 4;

// Other spaces may give any colour to equal samples.
bool IsDevice(const CColorSpace* space) {
    return space && space->IsDevice();
}

// Takes pixels until the answer is known.
class CColorCounter {
public:
    CColorCounter(const CColorSpace& space, bool isBitonal)
        : m_size(static_cast<std::size_t>(space.GetNComponents())), m_family(space.GetFamily()),
          m_isBitonal(isBitonal) {}

    // False when further pixels change nothing.
    bool Add(const unsigned char* pixel) {
        // The count moves from Unknown to One to Two, and from there to Grays or Many. In RGB,
        // black, white and a middle gray make Grays; a red pixel after that makes Many.
        if (m_count == TColorCount::Unknown) {
            std::copy_n(pixel, m_size, m_first);
            m_count = TColorCount::One;
        } else if (m_count == TColorCount::Grays) {
            // From here on the two stored colours no longer matter, only whether a pixel breaks
            // the gray.
            if (!IsGray(pixel)) m_count = TColorCount::Many;
        } else if (std::equal(m_first, m_first + m_size, pixel)) {
            return true;
        } else if (m_count == TColorCount::One) {
            std::copy_n(pixel, m_size, m_second);
            m_count = TColorCount::Two;
        } else if (!std::equal(m_second, m_second + m_size, pixel)) {
            const bool areGray = IsGray(m_first) && IsGray(m_second) && IsGray(pixel);
            m_count = areGray ? TColorCount::Grays : TColorCount::Many;
        }
        // One bit a pixel has no third colour, so such an image is settled at two, while others
        // may still bring one.
        if (m_count == TColorCount::Two) return !m_isBitonal;
        // With a single component, Grays is final, since only DeviceGray gets there and all its
        // pixels are gray. With more components a coloured pixel may still follow.
        return m_count != TColorCount::Many && (m_count != TColorCount::Grays || m_size > 1);
    }

    [[nodiscard]] TColorCount GetCount() const { return m_count; }
    [[nodiscard]] const unsigned char* GetFirst() const { return m_first; }
    [[nodiscard]] const unsigned char* GetSecond() const { return m_second; }

private:
    [[nodiscard]] bool IsGray(const unsigned char* pixel) const {
        switch (m_family) {
        case TColorSpaceFamily::DeviceGray:
            return true;
        case TColorSpaceFamily::DeviceRGB:
            return pixel[0] == pixel[1] && pixel[0] == pixel[2];
        // Equal amounts of the three colours print brownish.
        case TColorSpaceFamily::DeviceCMYK:
            return pixel[0] == 0 && pixel[1] == 0 && pixel[2] == 0;
        // Indexed ends here as well: its samples are palette indices and say nothing about gray,
        // so a third index makes Many.
        default:
            return false;
        }
    }

    const std::size_t m_size;
    const TColorSpaceFamily m_family;
    const bool m_isBitonal;
    TColorCount m_count = TColorCount::Unknown;
    // Both are in order of appearance. They describe the whole image only while the count is One
    // or Two.
    unsigned char m_first[kMostComponents] = {};
    unsigned char m_second[kMostComponents] = {};
};

// False when rows are missing, or made up by a decoder, among those that it takes to tell.
bool CountColors(BSE::IByteStream& samples, const CImageFormat& format, CColorCounter& counter) {
    const auto pixelSize = static_cast<std::size_t>(format.GetNComponents());
    std::vector<unsigned char> row(pixelSize * static_cast<std::size_t>(format.width));
    std::vector<unsigned char> last;
    for (int y = 0; y < format.height; ++y) {
        if (samples.ReadAll(row.data(), row.size()) != row.size()) return false;
        // A row equal to the one before cannot add a colour, which saves going through the pixels
        // of blank areas.
        if (row == last) continue;
        for (std::size_t i = 0; i < row.size(); i += pixelSize)
            if (!counter.Add(&row[i])) return true;
        // Swapping spares a copy. After the first row this leaves an empty vector, so it needs its
        // size back before the next read.
        last.swap(row);
        row.resize(last.size());
    }
    // Rows may arrive in full although the stream has failed. This matters only when all of them
    // were needed; an answer found earlier has already been returned.
    return !samples.HasFailed();
}

// The samples of one, then of the other, scaled to 8 bits. Empty unless there are just two.
std::string FindTwoColors(CImage& image) {
    const CImageFormat format = image.GetFormat();
    const int size = format.GetNComponents();
    const auto samples = BSE::MakeObject<CConvertTo8BPCFilter>(image.GetSampleStream(), format);
    if (size > kMostComponents || !samples->IsValid() || !samples->Rewind()) return {};
    // Not marked as bitonal even for one bit a component, so that the scan goes on past the second
    // colour and finds a third.
    CColorCounter counter(*format.colorSpace, false);
    if (!CountColors(*samples, format, counter) || counter.GetCount() != TColorCount::Two) return {};
    // Red on white in RGB, with white met first, gives FF FF FF FF 00 00.
    // ConvertToTwoColorPalette() uses this both as the palette and, by its first half, as the
    // colour for bit 0.
    return std::string(counter.GetFirst(), counter.GetFirst() + size)
        .append(counter.GetSecond(), counter.GetSecond() + size);
}

// From 8 bits a component to one bit a pixel, which is 0 for the given colour.
class CTwoColorFilter final : public CPixelFilter {
public:
    CTwoColorFilter(BSE::CByteStreamPtr source, const CImageFormat& format, std::string color)
        : CPixelFilter(std::move(source), format, 1, 1), m_color(std::move(color)) {}

private:
    bool ReadRow(unsigned char* to) override {
        const unsigned char* pixel = ReadPackedRow();
        if (!pixel) return false;
        // Clears the bits behind the last pixel too: a width of 10 leaves six of them in the
        // second byte.
        std::fill_n(to, m_rowSize, 0);
        // The length of the colour is also the step from pixel to pixel. Any other colour becomes
        // 1, so the source must have just the two.
        for (std::uint64_t x = 0; x < static_cast<std::uint64_t>(m_format.width);
             ++x, pixel += m_color.size())
            BSE::WriteSample(to, x, 1, std::memcmp(pixel, m_color.data(), m_color.size()) != 0);
        return true;
    }

    const std::string m_color;
};

} // namespace

CDistinctColors CImage::GetDistinctColors() {
    CImageFormat format = GetFormat();
    // A Decode array would change what the samples mean, so the colours found in them would not be
    // those shown.
    if (!format.colorSpace || HasDecode()) return {};
    const CColorSpace& space = *format.colorSpace;
    const bool isIndexed = space.GetFamily() == TColorSpaceFamily::Indexed;
    const bool isBitonal = IsBitonal() && !isIndexed;
    const bool isKnown =
        format.bitsPerComponent == 8 && IsDevice(isIndexed ? space.GetBaseColorSpace() : &space);
    if (!isBitonal && !isKnown) return {};

    BSE::CByteStreamPtr samples = GetSampleStream();
    // CountColors() expects a byte for each component, so packed bits are spread out first.
    if (isBitonal) samples = BSE::MakeObject<CConvertTo8BPCFilter>(samples, format);
    if (!samples.IsValid() || !samples->Rewind()) return {};
    CColorCounter counter(space, isBitonal);
    if (!CountColors(*samples, format, counter)) return {};

    const auto toColor = [&](const unsigned char* pixel) {
        // For a palette the counter has compared indices; the colour itself is the entry, read in
        // the base space.
        return isIndexed ? space.GetBaseColorSpace()->SamplesToColor(GetPaletteEntry(space, *pixel))
                         : space.SamplesToColor(pixel);
    };
    CDistinctColors colors{counter.GetCount()};
    // With Grays or Many there is no colour to tell, and both stay as they were initialised.
    if (colors.count == TColorCount::One || colors.count == TColorCount::Two)
        colors.first = toColor(counter.GetFirst());
    if (colors.count == TColorCount::Two) colors.second = toColor(counter.GetSecond());
    return colors;
}

bool CImage::HasTwoColors() {
    // One bit a pixel answers without reading samples, even if only one of the two colours occurs.
    return IsBitonal() || !FindTwoColors(*this).empty();
}

bool CImage::ConvertBlackAndWhitePalette() {
    const CColorSpace* space = GetColorSpace();
    const CColorSpace* base = space ? space->GetBaseColorSpace() : nullptr;
    // A spot colour may look black, too, and PDF/A may know of no gray but that of a profile.
    if (!base || (base->GetFamily() != TColorSpaceFamily::DeviceGray &&
                  base->GetFamily() != TColorSpaceFamily::DeviceRGB))
        return false;
    // With more bits a Decode array may lead between the two, where readers disagree.
    const bool areAll = GetBitsPerComponent() == 1 || (space->GetHival() == 1 && !HasDecode());
    // The conversion stands last, so an image that fails a test before it is left as it was.
    return areAll && AreBlackAndWhite(*space) && ConvertToBaseColorSpace();
}

bool CImage::ConvertToTwoColorPalette() {
    const CImageFormat format = GetFormat();
    if (format.bitsPerComponent != 8 || HasDecode() || IsTiedToSamples()) return false;
    const std::string colors = FindTwoColors(*this);
    if (colors.empty() || format.colorSpace->GetBaseColorSpace()) return false;
    // A device space can be given by name. Any other is taken as the image's own dictionary has
    // it, since a name alone would lose its parameters.
    const CObjectPtr base = format.colorSpace->IsDevice()
                                ? Make<CNameObject>(format.colorSpace->GetFamilyName())
                                : CImageInfo(m_object).Get("ColorSpace", "CS");
    const CObjectPtr palette = MakePalette(base, 1, colors);
    // Checked before anything is replaced, so that a palette which cannot be read back leaves the
    // image unchanged.
    if (!m_colorSpaces->Get(palette)) return false;
    // The first half of the colours is entry 0, and the filter writes 0 for it. Both must use the
    // same half, or the colours would be swapped.
    SetConverted(
        BSE::MakeObject<CTwoColorFilter>(GetSampleStream(), format, colors.substr(0, colors.size() / 2)),
        palette, 1);
    return true;
}

bool CImage::ReduceColors(TColorCount& found) {
    const CDistinctColors colors = GetDistinctColors();
    // Set before any return, so the caller learns the count even when nothing is converted.
    found = colors.count;
    if (IsTiedToSamples()) return false;
    switch (found) {
    case TColorCount::One: {
        std::vector<unsigned char> pixel;
        for (const double component : colors.first.GetComponents())
            pixel.push_back(static_cast<unsigned char>(component * 255));
        const auto samples = BSE::MakeObject<BSE::CMemoryStream>(std::span<const unsigned char>(pixel));
        // PDF stretches an image over the unit square whatever its size, so one pixel covers the
        // same area.
        SetWidth(1);
        SetHeight(1);
        // The colour of a palette image came from the base space, so its components are samples of
        // that space and no longer an index.
        if (const CColorSpace* base = GetColorSpace()->GetBaseColorSpace())
            SetConverted(samples, Make<CNameObject>(base->GetFamilyName()), 8);
        else
            SetData(samples);
        return true;
    }
    case TColorCount::Two: {
        // Either may come first in the image. Their grays lie at the two ends, so the cut at 128
        // loses nothing; other pairs would lose their colours and are left alone.
        const bool isBlackAndWhite = (colors.first.IsAll(0) && colors.second.IsAll(1)) ||
                                     (colors.first.IsAll(1) && colors.second.IsAll(0));
        return isBlackAndWhite && !IsBitonal() && ConvertToBitonal(TDitheringMode::None);
    }
    // Leaves DeviceGray alone too, which has nothing to gain from becoming gray.
    case TColorCount::Grays:
        // Black ink alone is lighter on a screen than the black of a gray image, and than the text around it.
        return GetColorSpace()->GetFamily() == TColorSpaceFamily::DeviceRGB && ConvertToGray();
    default:
        return false;
    }
}

} // namespace PDF
