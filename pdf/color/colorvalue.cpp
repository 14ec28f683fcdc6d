/*
 * Converts colours from and to PDF arrays and packed integers with red in the lowest byte. Arrays
 * are cut to the 32 components that a colour can hold, and an empty colour stands for none.
 */
#include "pdf/color/colorvalue.h"

#include "common/checked.h"

#include <vector>

namespace PDF {
namespace {

// ToPackedRGB can't return this, as it leaves the top byte 0; white is 0x00FFFFFF.
constexpr std::uint32_t kNoColor = 0xFFFFFFFF;

std::uint32_t ToByte(double component) {
    return static_cast<std::uint32_t>(common::ToInt32(component * 255)) & 0xFF;
}

double GetByte(std::uint32_t packed, int index) {
    return packed >> 8 * index & 0xFF;
}

} // namespace

CColorValue::CColorValue(const CObjectPtr& array) {
    std::vector<double> components;
    for (int i = 0; i < std::min(array.GetSize(), kMost); ++i) components.push_back(array[i].GetReal());
    Assign(components);
}

CObjectPtr CColorValue::ToArray() const {
    const CObjectPtr array = Make<CArrayObject>();
    for (const double component : GetComponents()) array.Add(Make<CRealObject>(component));
    return array;
}

std::uint32_t CColorValue::ToPackedRGB() const {
    // The product repeats the byte in all three places: 0x80 becomes 0x808080.
    if (m_count == 1) return ToByte(m_components[0]) * 0x010101;
    if (m_count != 3) return 0;
    return ToByte(m_components[0]) | ToByte(m_components[1]) << 8 | ToByte(m_components[2]) << 16;
}

CColorValue CColorValue::FromPackedRGB(std::uint32_t packed) {
    if (packed == kNoColor) return {};
    return {GetByte(packed, 0) / 255, GetByte(packed, 1) / 255, GetByte(packed, 2) / 255};
}

CColorValue CColorValue::GrayFromPackedRGB(std::uint32_t packed) {
    if (packed == kNoColor) return {};
    // The weights add up to 1, so white gives 1.
    return {(0.587 * GetByte(packed, 1) + 0.299 * GetByte(packed, 0) + 0.114 * GetByte(packed, 2)) / 255};
}

} // namespace PDF
