/*
 * Finds the resolution in the TIFF structure of an Exif block by walking the entries of its first
 * directory. CTiffBytes takes the byte order from the first byte and checks the bounds of each
 * read, so ReadExifResolution can follow counts and offsets as they come. The result has both
 * values or neither.
 */
#include "base/filters/exif.h"

#include "common/byteorder.h"

#include <cstdint>

namespace BSE {
namespace {

constexpr std::uint32_t kXResolution = 282, kYResolution = 283, kResolutionUnit = 296;
constexpr std::uint32_t kShort = 3, kRational = 5;
constexpr std::uint64_t kEntrySize = 12;

// Reads behind the end give 0.
class CTiffBytes {
public:
    explicit CTiffBytes(std::span<const unsigned char> bytes) : m_bytes(bytes) {
        m_isBigEndian = !bytes.empty() && bytes[0] == 'M';
    }
    [[nodiscard]] std::uint32_t Short(std::uint64_t at) const { return Get<std::uint16_t>(at); }
    [[nodiscard]] std::uint32_t Long(std::uint64_t at) const { return Get<std::uint32_t>(at); }
    [[nodiscard]] double Rational(std::uint64_t at) const {
        const std::uint32_t denominator = Long(at + 4);
        return denominator ? static_cast<double>(Long(at)) / denominator : 0;
    }

private:
    template <typename T>
    [[nodiscard]] T Get(std::uint64_t at) const {
        // The sum can't wrap: `at` is made of 32-bit offsets and small additions, in 64 bits.
        if (at + sizeof(T) > m_bytes.size()) return 0;
        const unsigned char* from = m_bytes.data() + at;
        return m_isBigEndian ? common::LoadBigEndian<T>(from) : common::LoadLittleEndian<T>(from);
    }

    std::span<const unsigned char> m_bytes;
    bool m_isBigEndian;
};

} // namespace

CImageResolution ReadExifResolution(std::span<const unsigned char> tiff) {
    const CTiffBytes bytes(tiff);
    if (bytes.Short(2) != 42) return {};
    const std::uint64_t directory = bytes.Long(4);
    CImageResolution resolution;
    double perInch = 1;
    for (std::uint64_t i = 0, count = bytes.Short(directory); i < count; ++i) {
        const std::uint64_t entry = directory + 2 + i * kEntrySize;
        const std::uint32_t tag = bytes.Short(entry), type = bytes.Short(entry + 2);
        // A rational takes eight bytes, too many for the entry's last four, which hold its offset
        // instead.
        if (tag == kXResolution && type == kRational) resolution.x = bytes.Rational(bytes.Long(entry + 8));
        if (tag == kYResolution && type == kRational) resolution.y = bytes.Rational(bytes.Long(entry + 8));
        // A short stands in the first two value bytes in either byte order. Unit 3 is the
        // centimetre: 100 dots become 254 per inch. The entry may precede or follow the others, so
        // the factor is applied behind the loop.
        if (tag == kResolutionUnit && type == kShort && bytes.Short(entry + 8) == 3) perInch = 2.54;
    }
    if (resolution.x <= 0 || resolution.y <= 0) return {};
    return {resolution.x * perInch, resolution.y * perInch};
}

} // namespace BSE
