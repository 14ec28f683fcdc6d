// One colour: the operands of a colour operator, or an array of components.
#pragma once

#include "pdf/core/object.h"

#include <algorithm>
#include <array>
#include <span>

namespace PDF {

// Copies cost as much as the components in use; states of content streams are saved and restored all the
// time.
class CColorValue {
public:
    static constexpr int kMost = 32; // ISO 32000-1, annex C

    CColorValue() {} // no colour
    CColorValue(std::initializer_list<double> components) : CColorValue(std::span(components)) {}
    explicit CColorValue(std::span<const double> components) { Assign(components); }
    explicit CColorValue(const CObjectPtr& array);
    CColorValue(const CColorValue& other) { Assign(other.GetComponents()); }
    CColorValue& operator=(const CColorValue& other) {
        Assign(other.GetComponents());
        return *this;
    }

    // A component too many is dropped.
    void Add(double component) {
        if (m_count < kMost) m_components[m_count++] = component;
    }
    [[nodiscard]] int GetCount() const { return m_count; }
    [[nodiscard]] std::span<const double> GetComponents() const {
        return {m_components.data(), static_cast<std::size_t>(m_count)};
    }
    // It has components, and all are this one.
    [[nodiscard]] bool IsAll(double component) const {
        return m_count > 0 && std::ranges::count(GetComponents(), component) == m_count;
    }
    // 0 behind the last one.
    [[nodiscard]] double operator[](int index) const { return index < m_count ? m_components[index] : 0; }
    [[nodiscard]] CObjectPtr ToArray() const;

    // As 0x00BBGGRR. Black for what is neither gray nor RGB; 0xFFFFFFFF stands for no colour.
    [[nodiscard]] std::uint32_t ToPackedRGB() const;
    [[nodiscard]] static CColorValue FromPackedRGB(std::uint32_t packed);
    [[nodiscard]] static CColorValue GrayFromPackedRGB(std::uint32_t packed);

    friend bool operator==(const CColorValue& a, const CColorValue& b) {
        return std::ranges::equal(a.GetComponents(), b.GetComponents());
    }

private:
    void Assign(std::span<const double> components) {
        m_count = static_cast<int>(std::min<std::size_t>(components.size(), kMost));
        std::copy_n(components.data(), m_count, m_components.data());
    }

    int m_count = 0;
    std::array<double, kMost> m_components; // those behind the count were never set
};

} // namespace PDF
