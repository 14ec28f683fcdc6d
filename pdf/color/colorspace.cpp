#include "pdf/color/colorspace.h"

#include "common/depthguard.h"

#include <vector>

namespace PDF {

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

CColorSpace::CColorSpace(TColorSpaceFamily family, int components, CObjectPtr object, const CColorSpace* base)
    : m_family(family), m_components(components), m_object(std::move(object)), m_base(base) {}

CColorValue CColorSpace::GetInitialColor() const {
    std::vector<double> color(std::min(m_components, CColorValue::kMost), 0);
    switch (m_family) {
    case TColorSpaceFamily::DeviceCMYK:
        color.back() = 1;
        break;
    case TColorSpaceFamily::Separation:
    case TColorSpaceFamily::DeviceN:
        std::ranges::fill(color, 1);
        break;
    case TColorSpaceFamily::Lab:
    case TColorSpaceFamily::ICCBased: {
        // 0, or the nearest value that the space allows.
        const bool isLab = m_family == TColorSpaceFamily::Lab;
        const CObjectPtr range = m_object[1]["Range"];
        const std::size_t first = isLab ? 1 : 0; // L* always runs from 0
        for (std::size_t i = first; i < color.size(); ++i) {
            const int entry = static_cast<int>(i - first) * 2;
            const double low = range[entry].GetReal(isLab ? -100 : 0);
            const double high = range[entry + 1].GetReal(isLab ? 100 : 1);
            if (low <= high) color[i] = std::clamp(0.0, low, high);
        }
        break;
    }
    default:
        break;
    }
    return CColorValue(color);
}

const CColorSpace* CColorSpaceCache::GetDevice(std::string_view name) {
    const auto family = FindColorSpaceFamily(name);
    return family ? GetDevice(*family) : nullptr;
}

const CColorSpace* CColorSpaceCache::GetDevice(TColorSpaceFamily family) {
    if (family > TColorSpaceFamily::DeviceCMYK && family != TColorSpaceFamily::Pattern) return nullptr;
    return &m_device.try_emplace(family, family, GetComponentCount(family), CObjectPtr(), nullptr)
                .first->second;
}

const CColorSpace* CColorSpaceCache::Get(const CObjectPtr& object) {
    if (const auto known = m_spaces.find(object.Get()); known != m_spaces.end())
        return known->second.space.get();
    if (object.IsName()) return GetDevice(object.GetName());
    if (!object.IsArray()) return nullptr;
    if (object.GetSize() == 1) return GetDevice(object[0].GetName());
    // A Pattern over an Indexed space over ICC is as deep as it gets.
    const common::DepthGuard level(m_depth, 8);
    if (!level.Ok()) return nullptr;
    std::unique_ptr<CColorSpace> space = Create(object);
    return m_spaces.emplace(object.Get(), Entry{object, std::move(space)}).first->second.space.get();
}

std::unique_ptr<CColorSpace> CColorSpaceCache::Create(const CObjectPtr& object) {
    const auto family = FindColorSpaceFamily(object[0].GetName());
    if (family == TColorSpaceFamily::Pattern || family == TColorSpaceFamily::Indexed)
        return std::make_unique<CColorSpace>(*family, GetComponentCount(*family), object, Get(object[1]));
    const CColorSpaceInfo info = ReadColorSpace(object);
    if (!info.family) return nullptr;
    return std::make_unique<CColorSpace>(*info.family, info.components, object, nullptr);
}

} // namespace PDF
