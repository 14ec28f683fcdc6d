#include "pdf/color/colorspace.h"

#include "common/depthguard.h"
#include "pdf/core/imageinfo.h"

#include <vector>

namespace PDF {
namespace {

// By family code.
constexpr std::string_view kFamilyNames[] = {"DeviceGray", "DeviceRGB",  "DeviceCMYK", "CalGray",
                                             "CalRGB",     "Lab",        "ICCBased",   "Indexed",
                                             "Pattern",    "Separation", "DeviceN"};

struct DeviceSpace {
    std::string_view name;
    std::string_view abbreviation;
    TColorSpaceFamily family;
    int components;
};
constexpr DeviceSpace kDeviceSpaces[] = {
    {"DeviceGray", "G", TColorSpaceFamily::DeviceGray, 1},
    {"DeviceRGB", "RGB", TColorSpaceFamily::DeviceRGB, 3},
    {"DeviceCMYK", "CMYK", TColorSpaceFamily::DeviceCMYK, 4},
    {"Pattern", "", TColorSpaceFamily::Pattern, 0},
};

} // namespace

CColorValue::CColorValue(const CObjectPtr& array) {
    std::vector<double> components;
    for (int i = 0; i < std::min(array.GetSize(), kMost); ++i) components.push_back(array[i].GetReal());
    Assign(components);
}

CObjectPtr CColorValue::ToArray() const {
    const CObjectPtr array = Make<CArrayObject>();
    for (const double component : GetComponents()) array->Add(Make<CRealObject>(component));
    return array;
}

CColorSpace::CColorSpace(TColorSpaceFamily family, int components, CObjectPtr object, const CColorSpace* base)
    : m_family(family), m_components(components), m_object(std::move(object)), m_base(base) {}

std::string_view CColorSpace::GetFamilyName() const {
    return kFamilyNames[static_cast<int>(m_family)];
}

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
    for (const DeviceSpace& device : kDeviceSpaces)
        if (!name.empty() && (name == device.name || name == device.abbreviation))
            return GetDevice(device.family);
    return nullptr;
}

const CColorSpace* CColorSpaceCache::GetDevice(TColorSpaceFamily family) {
    for (std::size_t i = 0; i < std::size(kDeviceSpaces); ++i) {
        if (kDeviceSpaces[i].family != family) continue;
        if (!m_device[i])
            m_device[i] =
                std::make_unique<CColorSpace>(family, kDeviceSpaces[i].components, CObjectPtr(), nullptr);
        return m_device[i].get();
    }
    return nullptr;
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
    const std::string_view name = object[0].GetName();
    if (name == "Pattern")
        return std::make_unique<CColorSpace>(TColorSpaceFamily::Pattern, 0, object, Get(object[1]));
    if (name == "Indexed" || name == "I")
        return std::make_unique<CColorSpace>(TColorSpaceFamily::Indexed, 1, object, Get(object[1]));
    const CColorSpaceInfo info = ReadColorSpace(object);
    const auto* family = std::ranges::find(kFamilyNames, info.family);
    if (family == std::end(kFamilyNames) || info.components <= 0) return nullptr;
    return std::make_unique<CColorSpace>(static_cast<TColorSpaceFamily>(family - kFamilyNames),
                                         info.components, object, nullptr);
}

} // namespace PDF
