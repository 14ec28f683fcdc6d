/*
 * Turns the names, arrays and ICC streams by which a PDF gives its colour spaces into shared
 * objects, and supplies what those objects have in common, such as initial colours and sample
 * decoding. Get hands arrays to Find, which looks for the same object first, then for an array
 * with an equal description, and only then goes through Make to Create. A Pattern comes back to
 * Get for its base, so a null entry and a depth guard end loops. The cache owns the spaces and
 * gives out plain pointers, which last until Clear.
 */
#include "pdf/color/colorspace.h"

#include "base/errorcodes.h"
#include "common/depthguard.h"
#include "pdf/color/managedspaces.h"
#include "pdf/color/specialspaces.h"
#include "pdf/core/error.h"
#include "pdf/core/library.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>

namespace PDF {
namespace {

// A text that is the same for arrays which mean the same space. Producers write one for every image, and a
// large profile may be behind each.
class CDescription {
public:
    // Empty when the array can't be described so shortly.
    static std::string Describe(const CObjectPtr& array) {
        CDescription description;
        return description.AddArray(array) ? std::move(description.m_text) : std::string();
    }

private:
    bool Add(const CObjectPtr& object) {
        // An indirect object is told by its number alone and isn't opened, which keeps the text
        // short. Equal copies under different numbers therefore count as different.
        if (object.IsIndirect()) return AddReference(object);
        return object.IsName() ? AddName(object.GetName()) : AddArray(object);
    }

    bool AddArray(const CObjectPtr& object) {
        const std::string_view family = object[0].GetName();
        m_text += std::string(family) + ' ';
        if (family == "ICCBased") return AddReference(object[1]);
        if (family == "CalGray") return AddCalibration(object[1]);
        if (family == "CalRGB") return AddCalibration(object[1]);
        // Only families that can hold another space come this far; the ones above are leaves.
        // Arrays nested directly in each other deeper than this have no description.
        const common::DepthGuard level(m_depth, 4);
        if (!level.Ok()) return false;
        if (family == "Indexed" || family == "I") {
            m_text += std::to_string(object[2].GetInteger()) + ' ';
            // A lookup table written directly in the array has no object number, so AddReference
            // fails and the space is known by its object only.
            return AddReference(object[3]) && Add(object[1]);
        }
        if (family == "DeviceN") {
            for (const CObjectPtr& ink : Elements(object[1])) AddName(ink.GetName());
            // The attributes belong to the description because Create chooses between NChannel and
            // plain DeviceN by them.
            if (object[4] && !AddReference(object[4])) return false;
        } else if (family != "Separation" || !AddName(object[1].GetName())) {
            // AddName returns true, so a Separation goes on with its ink written. Lab and the
            // other families end here without a description.
            return false;
        }
        return AddReference(object[3]) && Add(object[2]);
    }

    bool AddName(std::string_view name) {
        // The length in front keeps names from running together: the inks "ab" and "c" give
        // 2/ab1/c, but "a" and "bc" give 1/a2/bc.
        m_text += std::to_string(name.size()) + '/' + std::string(name);
        return true;
    }
    bool AddReference(const CObjectPtr& object) {
        m_text += std::to_string(object.GetObjNumber()) + "R ";
        return object.GetObjNumber() > 0;
    }
    // Three decimals tell calibrations apart.
    bool AddCalibration(const CObjectPtr& dictionary) {
        for (const std::string_view key : {"WhitePoint", "Gamma", "Matrix"}) {
            const CObjectPtr value = dictionary[key];
            // The letter is written even where the entry is missing, so numbers of Gamma can't
            // pass for those of Matrix.
            m_text += key[0];
            if (value.IsNumber()) AddNumber(value.GetReal());
            for (int i = 0; value.IsArray() && i < 9; ++i) AddNumber(value[i].GetReal());
        }
        return true;
    }
    void AddNumber(double number) {
        // The largest double has 309 digits before the point; with sign, point and three decimals
        // that is 314 characters, so the conversion can't run out of room.
        char text[400];
        const auto [end, error] = std::to_chars(text, std::end(text), number, std::chars_format::fixed, 3);
        m_text.append(text, end) += ' ';
    }

    std::string m_text;
    int m_depth = 0;
};

// All that these say about themselves has a default.
bool IsCalibrated(const CObjectPtr& array) {
    using enum TColorSpaceFamily;
    const auto family = FindColorSpaceFamily(array[0].GetName());
    // An unknown name gives an empty optional, which equals none of the three.
    return family == CalGray || family == CalRGB || family == Lab;
}

} // namespace

CColorSpace::CColorSpace(TColorSpaceFamily family, int components, CObjectPtr object)
    : m_family(family), m_components(components), m_object(std::move(object)) {}

std::string CColorSpace::GetComponentName(int) const {
    return {};
}

std::span<const CInterval> CColorSpace::GetDefaultDecode() const {
    // There are as many intervals as a colour can have components, whatever this space has.
    // Callers must go by the component count, not by the length of the span.
    static const std::vector<CInterval> units(CColorValue::kMost, {0, 1});
    return units;
}

CColorValue CColorSpace::SamplesToColor(const unsigned char* pixel) const {
    const std::span<const CInterval> decode = GetDefaultDecode();
    CColorValue color;
    // Byte 0 gives the lowest value and 255 the highest. In an interval from -100 to 100, byte 51
    // becomes -100 + 200 * 51 / 255 = -60.
    for (std::size_t i = 0; i < static_cast<std::size_t>(m_components); ++i)
        color.Add(decode[i].lowest + (decode[i].highest - decode[i].lowest) * pixel[i] / 255);
    return color;
}

bool CColorSpace::ExpandSamples(const unsigned char* from, unsigned char* to, std::size_t count) const {
    // The two buffers may overlap, which memcpy wouldn't allow.
    std::memmove(to, from, count * static_cast<std::size_t>(m_components));
    return true;
}

CColorValue CColorSpace::GetInitialColor() const {
    std::vector<double> color(static_cast<std::size_t>(m_components), 0);
    switch (m_family) {
    case TColorSpaceFamily::DeviceCMYK:
        // Black is the last ink; full black alone is the initial colour, where zeros would mean
        // bare paper.
        color.back() = 1;
        break;
    case TColorSpaceFamily::Separation:
    case TColorSpaceFamily::DeviceN:
        // For inks 1 is the full tint, so these start at their darkest.
        std::ranges::fill(color, 1);
        break;
    case TColorSpaceFamily::Lab:
    case TColorSpaceFamily::ICCBased: {
        // 0, or the nearest value that the space allows.
        const bool isLab = m_family == TColorSpaceFamily::Lab;
        const CObjectPtr range = m_object[1]["Range"];
        const std::size_t first = isLab ? 1 : 0; // L* always runs from 0
        for (std::size_t i = first; i < color.size(); ++i) {
            // Range holds pairs of lowest and highest. For Lab it leaves out L*, so a* (i = 1)
            // reads entries 0 and 1, and b* reads 2 and 3.
            const int entry = static_cast<int>(i - first) * 2;
            const double low = range[entry].GetReal(isLab ? -100 : 0);
            const double high = range[entry + 1].GetReal(isLab ? 100 : 1);
            // std::clamp is undefined when the bounds are reversed; such a range is ignored and
            // the component stays 0. A range from 20 to 100 gives 20.
            if (low <= high) color[i] = std::clamp(0.0, low, high);
        }
        break;
    }
    default:
        break;
    }
    return CColorValue(color);
}

CColorSpaceCache::CColorSpaceCache(BSE::IErrorContext* errors) : m_errors(errors) {}

CColorSpaceCache::~CColorSpaceCache() = default;

void CColorSpaceCache::Clear() {
    // The maps hold plain pointers into m_owned, so they go before it. The colour management goes
    // last, because the profiles that the spaces hold come from it.
    m_equals.clear();
    m_spaces.clear();
    m_colorants = {};
    m_device.clear();
    m_owned.clear();
    m_functions = {};
    m_cms.reset();
}

void CColorSpaceCache::LimitCost(std::uint64_t fileLength) {
    // Most profiles take more in their file, as do the images that have one each.
    constexpr std::uint64_t usualTransforms = 200, bytesForTransform = 400;
    // A file of 1,000,000 bytes may have 200 + 2,500 transforms.
    m_transforms = common::Budget(usualTransforms + fileLength / bytesForTransform);
    // Personalised prints repeat those of all their inks for each of thousands of pages.
    constexpr std::uint64_t bytesForFunction = 20;
    m_functions.functions = common::Budget(CSharedFunctions::kUsual + fileLength / bytesForFunction);
}

CCMS& CColorSpaceCache::GetCMS() {
    CLibrary& library = CLibrary::GetLibrary();
    // The library is asked first; an engine with its RGB and CMYK profiles is made here only if it
    // gives none. The reference returned is good until Clear.
    if (!m_cms) m_cms = library.GetCMS(nullptr, false);
    if (!m_cms) m_cms = CCMS::Create({}, library.GetRGBProfile(), library.GetCMYKProfile(), false);
    return *m_cms;
}

const CColorSpace* CColorSpaceCache::GetDevice(std::string_view name) {
    const auto family = FindColorSpaceFamily(name);
    return family ? GetDevice(*family) : nullptr;
}

const CColorSpace* CColorSpaceCache::GetDevice(TColorSpaceFamily family) {
    if (family > TColorSpaceFamily::DeviceCMYK && family != TColorSpaceFamily::Pattern) return nullptr;
    // The first request puts a null pointer into the map, and the lines below fill it through this
    // reference. Later requests return at once.
    CColorSpacePtr& space = m_device[family];
    if (space) return space.get();
    if (family == TColorSpaceFamily::DeviceGray) space = std::make_unique<CDeviceGrayColorSpace>(*this);
    if (family == TColorSpaceFamily::DeviceRGB) space = std::make_unique<CDeviceRGBColorSpace>(*this);
    if (family == TColorSpaceFamily::DeviceCMYK) space = std::make_unique<CDeviceCMYKColorSpace>(*this);
    if (family == TColorSpaceFamily::Pattern)
        space = std::make_unique<CPatternColorSpace>(CObjectPtr(), nullptr);
    return space.get();
}

const CColorSpace* CColorSpaceCache::GetProcessColorant(std::string_view name) {
    constexpr std::string_view inks[] = {"Cyan", "Magenta", "Yellow", "Black"};
    // A name that isn't found gives the index behind the last ink, 4, which is also the size of
    // m_colorants. The two arrays must stay equally long.
    const auto ink = static_cast<std::size_t>(std::ranges::find(inks, name) - inks);
    if (ink == m_colorants.size()) return nullptr;
    if (!m_colorants[ink]) m_colorants[ink] = std::make_unique<CCMYKColorant>(static_cast<int>(ink), *this);
    return m_colorants[ink].get();
}

const CColorSpace* CColorSpaceCache::Get(const CObjectPtr& object) {
    if (object.IsName()) return GetDevice(object.GetName());
    if (object.IsArray()) return Find(object, object);
    if (!object.IsStream()) return nullptr;
    // A bare profile stream is wrapped in the array that it should have been in. Find still files
    // it under the stream, since this array is new on each call and would not be found again.
    const CObjectPtr array = PDF::Make<CArrayObject>();
    array.Add(PDF::Make<CNameObject>("ICCBased"));
    array.Add(object);
    return Find(object, array);
}

const CColorSpace* CColorSpaceCache::Find(const CObjectPtr& object, const CObjectPtr& array) {
    // A null found here is an answer too: the object is no colour space, or it is being made
    // further up the call stack.
    if (const auto known = m_spaces.find(object.Get()); known != m_spaces.end()) return known->second.space;
    // An array of one name, such as [/DeviceRGB], means the same as the name. Calibrated families
    // go on, as they can be made without their dictionary.
    if (array.GetSize() == 1 && !IsCalibrated(array)) return GetDevice(array[0].GetName());
    if (array[0].IsName("DeviceN") && array[1].GetSize() > CColorValue::kMost) return nullptr;
    // A Pattern over an Indexed space over ICC is as deep as it gets.
    const common::DepthGuard level(m_depth, 8);
    // Nothing is filed for this object, so a request from a lesser depth can still succeed.
    if (!level.Ok()) return nullptr;

    // Spaces that lead back to this one find none here.
    m_spaces[object.Get()] = {object, nullptr};
    const std::string description = CDescription::Describe(array);
    // An empty description finds nothing, because the line below that files spaces leaves it out.
    // A filed null counts as a match, so an array that failed isn't tried again for its copies.
    const auto equal = m_equals.find(description);
    const CColorSpace* space = equal != m_equals.end() ? equal->second : Make(array);
    // The two differ only for a bare profile stream, which is reported once it has proved usable.
    if (space && object != array) BSE::ReportError(m_errors, std::make_unique<CError>(PDF_E_INVCS));
    if (!description.empty()) m_equals[description] = space;
    // Replaces the placeholder. If no space came out, the null stays and now means that there is
    // none.
    m_spaces[object.Get()].space = space;
    return space;
}

const CColorSpace* CColorSpaceCache::Make(const CObjectPtr& array) {
    const auto family = FindColorSpaceFamily(array[0].GetName());
    if (!family) return nullptr;
    if (*family <= TColorSpaceFamily::DeviceCMYK) {
        if (!array[0].IsName("CalCMYK")) BSE::ReportError(m_errors, std::make_unique<CError>(PDF_E_INVCS));
        // Whatever else the array holds is ignored, and the shared device space is returned. It
        // belongs to m_device, not to m_owned.
        return GetDevice(*family);
    }
    CColorSpacePtr space = Create(*family, array);
    // Checked only after construction, since a space may set its count while it reads its array. A
    // space that is turned down is destroyed here. Pattern is exempt, as its count is 0.
    const int components = space->GetNComponents();
    if (*family != TColorSpaceFamily::Pattern && (components < 1 || components > CColorValue::kMost))
        return nullptr;
    // The vector moves only its smart pointers when it grows, so the plain pointers given out stay
    // valid.
    return m_owned.emplace_back(std::move(space)).get();
}

CColorSpaceCache::CColorSpacePtr CColorSpaceCache::Create(TColorSpaceFamily family, const CObjectPtr& array) {
    switch (family) {
    case TColorSpaceFamily::CalGray:
        return std::make_unique<CCalGrayColorSpace>(array, *this);
    case TColorSpaceFamily::CalRGB:
        return std::make_unique<CCalRGBColorSpace>(array, *this);
    case TColorSpaceFamily::Lab:
        return std::make_unique<CLabColorSpace>(array, *this);
    case TColorSpaceFamily::ICCBased:
        return std::make_unique<CICCBasedColorSpace>(array, *this);
    case TColorSpaceFamily::Indexed:
        return std::make_unique<CIndexedColorSpace>(array, *this);
    case TColorSpaceFamily::Separation:
        return std::make_unique<CSeparationColorSpace>(array, *this);
    case TColorSpaceFamily::Pattern:
        // The base goes through the cache again, which may be null when there is none; the Pattern
        // is made all the same.
        return std::make_unique<CPatternColorSpace>(array, Get(array[1]));
    default:
        break;
    }
    if (array[4]["Subtype"].IsName("NChannel") && array[1].GetSize() <= CColorValue::kMost) {
        auto space = std::make_unique<CNChannelColorSpace>(array, *this);
        // An NChannel space that isn't complete is dropped, and the same array is read as plain
        // DeviceN.
        if (space->IsComplete()) return space;
    }
    return std::make_unique<CDeviceNColorSpace>(array, *this);
}

} // namespace PDF
