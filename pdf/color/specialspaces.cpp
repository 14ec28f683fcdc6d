/*
 * Converts samples and colours of Indexed, Separation and DeviceN spaces by way of other spaces. A
 * derived space first expands its samples into those of its target, which then converts them to
 * the pixel format. With one component this happens once for the 256 possible samples, and rows
 * are read from the table that results. CNChannelColorSpace has no such target: it converts its
 * inks one by one and multiplies the light that they leave. Tables and known mixtures are filled
 * by const methods on first use, so calls on the same space share that state.
 */
#include "pdf/color/specialspaces.h"

#include "base/trace.h"
#include "common/checked.h"
#include "pdf/content/functions/functiontypes.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace PDF {
namespace {

// Pixels that are expanded at a time, so that their room needn't be allocated.
constexpr std::size_t kPart = 256;

std::vector<std::string> ReadNames(const CObjectPtr& array) {
    std::vector<std::string> names;
    for (const CObjectPtr& name : Elements(array)) names.emplace_back(name.GetName());
    return names;
}

// An index out of range gives an empty string. It is static because the result is a reference and
// has to outlive the call.
const std::string& GetAt(const std::vector<std::string>& names, int index) {
    static const std::string none;
    return index >= 0 && index < static_cast<int>(names.size()) ? names[static_cast<std::size_t>(index)]
                                                                : none;
}

bool IsBlackInk(const CColorSpace& space) {
    return space.GetNComponents() == 1 && space.GetComponentName(0) == "Black";
}

// All is no ink that could be mixed: it stands for black.
std::shared_ptr<CFunction> MakeBlackTint() {
    // The outputs run from no ink at tint 0 to full black at tint 1, in a straight line: 0.4 gives
    // 0, 0, 0, 0.4.
    return std::make_shared<CType2Function>(CInterval{0, 1}, std::vector<CInterval>(4, {0, 1}), 1,
                                            std::vector<double>(4), std::vector<double>{0, 0, 0, 1});
}

} // namespace

bool IsPaleBlackInk(const CColorSpace& space) {
    constexpr int mostRounding = 2;
    const std::array<unsigned char, 2> tints = {0, 255};
    std::array<unsigned char, 6> shown;
    // Converts no ink and full ink to two RGB pixels and compares their green bytes, at 1 and 4.
    // Full ink that shows as 35 on white at 255 is pale; at 2 or less it counts as black. Ink that
    // doesn't darken the paper isn't pale either. The test for one component comes first, as the
    // two tints are a row of two pixels only then.
    return IsBlackInk(space) &&
           space.ConvertRow(tints.data(), shown.data(), tints.size(), TPixelFormat::RGB) &&
           shown[4] > mostRounding && shown[4] < shown[1];
}

bool CDerivedColorSpace::ExpandSamples(const unsigned char* from, unsigned char* to,
                                       std::size_t count) const {
    // Without a target nothing is written, and the caller has to do without the expanded samples.
    if (!GetTarget()) return false;
    Expand(from, to, count);
    return true;
}

bool CDerivedColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                    TPixelFormat format) const {
    // With several components a table of their combinations would be too large, so those rows are
    // expanded part by part.
    if (GetNComponents() != 1) return ConvertExpanded(from, to, count, format);
    const CTable& table = GetTable(format);
    // Empty stands for a conversion that failed when the table was made.
    if (table.pixels.empty()) return false;
    const std::size_t size = GetPixelSize(format);
    // The sample picks a whole pixel: in RGB, sample 200 is at bytes 600 to 602.
    for (; count > 0; --count, ++from, to += size) std::copy_n(&table.pixels[*from * size], size, to);
    return true;
}

const CDerivedColorSpace::CTable& CDerivedColorSpace::GetTable(TPixelFormat format) const {
    CTable& table = m_tables[static_cast<std::size_t>(format)];
    if (!table.isKnown) {
        // Set before the attempt, so that a failure is remembered too and isn't repeated for each
        // row.
        table.isKnown = true;
        std::array<unsigned char, 256> all;
        std::iota(all.begin(), all.end(), static_cast<unsigned char>(0));
        table.pixels.resize(256 * GetPixelSize(format));
        // Has to be ConvertExpanded: ConvertRow would ask for this very table again.
        if (!ConvertExpanded(all.data(), table.pixels.data(), all.size(), format)) table.pixels.clear();
    }
    return table;
}

bool CDerivedColorSpace::ConvertExpanded(const unsigned char* from, unsigned char* to, std::size_t count,
                                         TPixelFormat format) const {
    const CColorSpace* target = GetTarget();
    if (!target) return false;
    // Room for a full part even if the target has the greatest number of components that a colour
    // can hold.
    std::array<unsigned char, kPart * CColorValue::kMost> expanded;
    while (count > 0) {
        // A row of 600 pixels goes in parts of 256, 256 and 88. If a later part fails, the earlier
        // ones are already in the output, so the caller must drop the row.
        const std::size_t part = std::min(count, kPart);
        Expand(from, expanded.data(), part);
        if (!target->ConvertRow(expanded.data(), to, part, format)) return false;
        from += part * static_cast<std::size_t>(GetNComponents());
        to += part * GetPixelSize(format);
        count -= part;
    }
    return true;
}

CColorValue CDerivedColorSpace::ConvertColor(const CColorValue& color, TPixelFormat format) const {
    const CColorSpace* target = GetTarget();
    // Without a target the answer is a colour without a value, as there is no other sign of
    // failure here.
    return target ? target->ConvertColor(Expand(color), format) : CColorValue();
}

// The array holds the base space at 1, the highest index at 2 and the lookup table at 3. The index
// is held to 0 to 255, the range of a sample of one byte.
CIndexedColorSpace::CIndexedColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CDerivedColorSpace(TColorSpaceFamily::Indexed, 1, std::move(array)), m_base(cache.Get(GetObject()[1])),
      m_hival(std::clamp(GetObject()[2].GetInteger(), 0, 255)) {
    if (m_base && m_base->GetNComponents() == 0) m_base = nullptr; // a pattern
    // There are 256 entries whatever m_hival is. Three bytes stand in where there is no base, so
    // that the entry size, by which ReadTable divides, isn't zero.
    m_table.resize(256 * static_cast<std::size_t>(m_base ? m_base->GetNComponents() : 3));
    ReadTable(GetObject()[3]);
}

// Entries that the file doesn't give stay 0.
void CIndexedColorSpace::ReadTable(const CObjectPtr& lookup) {
    const std::size_t entrySize = m_table.size() / 256;
    // Just the entries up to m_hival are read: 16 RGB entries, with m_hival 15, take 48 of the 768
    // bytes.
    const std::size_t size = entrySize * static_cast<std::size_t>(m_hival + 1);
    if (lookup.IsString()) {
        const std::string_view bytes = lookup.GetString().GetBytes();
        // A string that is too short fills the front of the table, and one that is too long is cut
        // off.
        std::copy_n(bytes.begin(), std::min(bytes.size(), size), m_table.begin());
    } else if (lookup.IsStream()) {
        const BSE::CByteStreamPtr data = lookup.GetDecodedStream();
        if (data.IsValid()) {
            data->ReadAll(m_table.data(), size);
            return;
        }
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Color", "Invalid lookup table");
        // A ramp takes the place of a stream that can't be decoded: each byte of entry n becomes
        // n, so in RGB bytes 3 to 5 are 1.
        for (std::size_t i = 0; i < size; ++i) m_table[i] = static_cast<unsigned char>(i / entrySize);
    }
}

std::string CIndexedColorSpace::GetComponentName(int index) const {
    return index == 0 ? "Index" : "";
}

std::span<const CInterval> CIndexedColorSpace::GetDefaultDecode() const {
    // A sample is the index itself and isn't scaled to 0 to 1. The interval is static because the
    // span only points to it.
    static constexpr CInterval range{0, 255};
    return {&range, 1};
}

const unsigned char* CIndexedColorSpace::GetEntry(int index) const {
    // An index above m_hival takes the last entry. In RGB, index 2 starts at byte 2 * 768 / 256 =
    // 6.
    return &m_table[static_cast<std::size_t>(std::clamp(index, 0, m_hival)) * m_table.size() / 256];
}

void CIndexedColorSpace::Expand(const unsigned char* from, unsigned char* to, std::size_t count) const {
    const std::size_t entrySize = m_table.size() / 256;
    for (; count > 0; --count, ++from, to += entrySize) std::copy_n(GetEntry(*from), entrySize, to);
}

CColorValue CIndexedColorSpace::Expand(const CColorValue& color) const {
    // Needs a base; ConvertColor asks for the target before it comes here. The value is clamped
    // while it is still a double, and GetEntry then holds it to m_hival.
    return m_base->SamplesToColor(GetEntry(common::ToInt32(std::clamp(color[0], 0.0, 255.0) + 0.5)));
}

// Compares the first three bytes of the entries in use, which makes sense for RGB alone; both
// callers check the family first. A difference of 1 is already colour.
bool CIndexedColorSpace::HasColoredEntry() const {
    for (int i = 0; i <= m_hival; ++i) {
        const unsigned char* entry = GetEntry(i);
        if (entry[0] != entry[1] || entry[0] != entry[2]) return true;
    }
    return false;
}

// Two colours make a bitonal image, whatever they are.
bool CIndexedColorSpace::IsGray() const {
    // Without a base the answer is no, even with two entries.
    if (!m_base || m_hival == 1) return m_base != nullptr;
    return m_base->GetFamily() == TColorSpaceFamily::DeviceRGB ? !HasColoredEntry() : m_base->IsGray();
}

bool CIndexedColorSpace::HasColor() const {
    if (!m_base) return false;
    // The RGB case comes before the test for two entries, so this isn't the opposite of IsGray: a
    // palette of red and white answers yes to both. Two entries in another base have no colour.
    if (m_base->GetFamily() == TColorSpaceFamily::DeviceRGB) return HasColoredEntry();
    return m_hival != 1 && m_base->HasColor();
}

// The names are counted for the base class before they are moved. IsBlackInk then calls
// GetComponentName on the half-built object, which reads m_inks, so that member has to be set
// before m_black.
CTintColorSpace::CTintColorSpace(TColorSpaceFamily family, std::vector<std::string> inks, CObjectPtr array,
                                 CColorSpaceCache& cache)
    : CDerivedColorSpace(family, static_cast<int>(inks.size()), std::move(array)), m_inks(std::move(inks)),
      m_black(IsBlackInk(*this) ? cache.GetProcessColorant("Black") : nullptr) {}

void CTintColorSpace::SetTint(const CColorSpace* alternate, std::shared_ptr<CFunction> tint) {
    m_alternate = alternate;
    // The function is kept only if it takes one input an ink and gives one output a component of
    // the alternate space. Two inks over CMYK need 2 and 4. Expand relies on this, since it checks
    // no sizes itself.
    if (alternate && alternate->GetNComponents() > 0 && tint &&
        static_cast<int>(tint->GetInputCount()) == GetNComponents() &&
        static_cast<int>(tint->GetOutputCount()) == alternate->GetNComponents())
        m_tint = std::move(tint);
}

std::string CTintColorSpace::GetComponentName(int index) const {
    return GetAt(m_inks, index);
}

bool CTintColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                 TPixelFormat format) const {
    // The black colorant takes the tints as they are, so neither the tint function nor the table
    // of this space is used. IsPrintedAsBlack may say yes only while m_black is set.
    return IsPrintedAsBlack(format) ? m_black->ConvertRow(from, to, count, format)
                                    : CDerivedColorSpace::ConvertRow(from, to, count, format);
}

CColorValue CTintColorSpace::ConvertColor(const CColorValue& color, TPixelFormat format) const {
    return IsPrintedAsBlack(format) ? m_black->ConvertColor(color, format)
                                    : CDerivedColorSpace::ConvertColor(color, format);
}

// A function can take long, and images have fewer colours than pixels. Those that came last are kept, each as
// a mark, its tints and their mixture.
void CTintColorSpace::Expand(const unsigned char* from, unsigned char* to, std::size_t count) const {
    constexpr std::size_t places = 1 << 10;
    // The function's results are written on the scale of the alternate space, the one on which
    // that space reads its samples.
    const std::span<const CInterval> decode = m_alternate->GetDefaultDecode();
    const std::size_t inks = m_inks.size();
    // Converted once for all images.
    if (inks == 1) return m_tint->Evaluate8(from, GetDefaultDecode(), to, decode, count);
    const auto mixed = static_cast<std::size_t>(m_alternate->GetNComponents());
    const std::size_t size = 1 + inks + mixed;
    // Clears the places on the first call and leaves them as they are on later ones. Two inks over
    // CMYK take 1 + 2 + 4 = 7 bytes a place, 7168 in all.
    m_known.resize(places * size);
    for (; count > 0; --count, from += inks) {
        const std::string_view tints(reinterpret_cast<const char*>(from), inks);
        unsigned char* known = &m_known[std::hash<std::string_view>()(tints) % places * size];
        // The mark tells an unused place from tints that are all 0. Tints that share a place
        // overwrite each other, and as they are compared, that costs another evaluation and no
        // wrong colour.
        if (known[0] == 0 || !std::equal(from, from + inks, known + 1)) {
            known[0] = 1;
            std::copy_n(from, inks, known + 1);
            m_tint->Evaluate8(from, GetDefaultDecode(), known + 1 + inks, decode, 1);
        }
        to = std::copy_n(known + 1 + inks, mixed, to);
    }
}

CColorValue CTintColorSpace::Expand(const CColorValue& color) const {
    // Cleared, so that inputs for which the colour has no component are 0.
    std::array<double, CColorValue::kMost> tints{};
    std::array<double, CColorValue::kMost> mixed{};
    std::ranges::copy(color.GetComponents(), tints.begin());
    m_tint->Evaluate(tints.data(), mixed.data());
    return CColorValue(std::span(mixed).first(static_cast<std::size_t>(m_alternate->GetNComponents())));
}

// The array is passed on as a copy, because its name is read in the same list and its other
// elements in the body.
CSeparationColorSpace::CSeparationColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CTintColorSpace(TColorSpaceFamily::Separation, {std::string(array[1].GetName())}, array, cache) {
    const std::string name = GetComponentName(0);
    // None leaves no marks. White, or any other colour, would hide what is below.
    if (name == "None") return;
    // The alternate space and the function in the file aren't looked at for this name.
    if (name == "All")
        SetTint(cache.GetDevice(TColorSpaceFamily::DeviceCMYK), MakeBlackTint());
    else
        SetTint(cache.Get(array[2]), CFunction::Create(array[3], cache.GetFunctions()));
}

CDeviceNColorSpace::CDeviceNColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CTintColorSpace(TColorSpaceFamily::DeviceN, ReadNames(array[1]), array, cache) {
    SetTint(cache.Get(array[2]), CFunction::Create(array[3], cache.GetFunctions()));
}

void CCMYKColorant::Expand(const unsigned char* from, unsigned char* to, std::size_t count) const {
    // The other three inks stay 0: with m_ink 3, a tint of 200 becomes 0, 0, 0, 200.
    std::memset(to, 0, 4 * count);
    for (std::size_t i = 0; i < count; ++i) to[4 * i + static_cast<std::size_t>(m_ink)] = from[i];
}

CColorValue CCMYKColorant::Expand(const CColorValue& color) const {
    std::array<double, 4> inks{};
    inks[static_cast<std::size_t>(m_ink)] = color[0];
    return CColorValue(inks);
}

CNChannelColorSpace::CNChannelColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CColorSpace(TColorSpaceFamily::DeviceN, array[1].GetSize(), array), m_names(ReadNames(array[1])),
      m_alternate(cache.Get(array[2])), m_cmyk(cache.GetDevice(TColorSpaceFamily::DeviceCMYK)) {
    for (const std::string& name : m_names) {
        const CColorSpace* ink = cache.GetProcessColorant(name);
        // A process colorant wins over an entry of the same name in the Colorants dictionary.
        if (!ink) ink = cache.Get(array[4]["Colorants"][name]);
        // One tint in, and no further special space behind it (ISO 32000-1, 8.6.6.4): such spaces could be
        // nested so that a small file takes for ever.
        const CColorSpace* below = ink ? ink->GetAlternateColorSpace() : nullptr;
        // The comparison relies on the order of the enumeration, so a family put before Indexed
        // would be let through.
        const bool isInk =
            ink && ink->GetNComponents() == 1 && below && below->GetFamily() < TColorSpaceFamily::Indexed;
        // Every name gets an entry, if only a null one, so that indexes match the components of a
        // sample. None is null by intent and leaves m_isComplete alone; an unusable ink clears it.
        m_inks.push_back(isInk && name != "None" ? ink : nullptr);
        if (!isInk && name != "None") m_isComplete = false;
    }
}

std::string CNChannelColorSpace::GetComponentName(int index) const {
    return GetAt(m_names, index);
}

bool CNChannelColorSpace::FillTables() const {
    if (!m_tables.empty()) return true;
    // Filled apart and moved at the end, so a failure leaves m_tables empty and the next call
    // tries again.
    std::vector<CInkTable> tables(m_inks.size());
    for (std::size_t i = 0; i < m_inks.size(); ++i) {
        for (std::size_t tint = 0; tint < 256; ++tint) {
            // A missing ink leaves all the light, and a factor of 1 changes nothing in the
            // product.
            tables[i][tint].fill(1);
            if (!m_inks[i]) continue;
            const CColorValue cmyk =
                m_inks[i]->ConvertColor({static_cast<double>(tint) / 255}, TPixelFormat::CMYK);
            if (cmyk.GetCount() != 4) return false;
            // Keeps the paper left free, not the ink: a tint that prints as 0, 0, 0, 1 is stored
            // as 1, 1, 1, 0.
            for (int ink = 0; ink < 4; ++ink) tables[i][tint][static_cast<std::size_t>(ink)] = 1 - cmyk[ink];
        }
    }
    m_tables = std::move(tables);
    return true;
}

bool CNChannelColorSpace::ConvertToCMYK(const unsigned char* from, unsigned char* to,
                                        std::size_t count) const {
    if (!FillTables()) return false;
    for (; count > 0; --count, to += 4) {
        std::array<double, 4> paper{1, 1, 1, 1};
        for (const CInkTable& table : m_tables) {
            // Reads one byte an ink, also for those that are null, so the next pixel starts at the
            // right place.
            const std::array<double, 4>& left = table[*from++];
            for (std::size_t i = 0; i < 4; ++i) paper[i] *= left[i];
        }
        // Rounded once, after the last ink. Two inks that each leave half give 0.25 * 255 = 63.75,
        // cut to 63, and so 255 - 63 = 192. Bare paper gives exactly 0.
        for (std::size_t i = 0; i < 4; ++i)
            to[i] = static_cast<unsigned char>(255 - static_cast<int>(std::clamp(paper[i], 0.0, 1.0) * 255));
    }
    return true;
}

bool CNChannelColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                     TPixelFormat format) const {
    if (format == TPixelFormat::CMYK) return ConvertToCMYK(from, to, count);
    std::array<unsigned char, 4 * kPart> cmyk;
    while (count > 0) {
        const std::size_t part = std::min(count, kPart);
        // The other formats are reached through CMYK, so the inks are mixed the same way for each
        // of them.
        if (!ConvertToCMYK(from, cmyk.data(), part) || !m_cmyk->ConvertRow(cmyk.data(), to, part, format))
            return false;
        from += part * m_inks.size();
        to += part * GetPixelSize(format);
        count -= part;
    }
    return true;
}

CColorValue CNChannelColorSpace::ConvertColor(const CColorValue& color, TPixelFormat format) const {
    // Until the loop at the end this holds the free paper, as in the tables but without their
    // steps of 1/255. Two halves of one ink leave 0.25 and so come to 0.75.
    std::array<double, 4> inks{1, 1, 1, 1};
    for (std::size_t i = 0; i < m_inks.size(); ++i) {
        if (!m_inks[i]) continue;
        const CColorValue cmyk = m_inks[i]->ConvertColor({color[static_cast<int>(i)]}, TPixelFormat::CMYK);
        if (cmyk.GetCount() != 4) return {};
        for (int ink = 0; ink < 4; ++ink) inks[static_cast<std::size_t>(ink)] *= 1 - cmyk[ink];
    }
    for (double& ink : inks) ink = 1 - ink;
    return format == TPixelFormat::CMYK ? CColorValue(inks) : m_cmyk->ConvertColor(CColorValue(inks), format);
}

bool CNChannelColorSpace::ExpandSamples(const unsigned char* from, unsigned char* to,
                                        std::size_t count) const {
    // Lab has three components as well and would be taken for RGB below.
    if (!m_alternate || m_alternate->GetFamily() == TColorSpaceFamily::Lab) return false;
    // The count picks a device format as wide as the alternate space, so that the pixels fit where
    // its samples are expected.
    switch (m_alternate->GetNComponents()) {
    case 1:
        return ConvertRow(from, to, count, TPixelFormat::Gray);
    case 3:
        return Overlay(from, to, count, TPixelFormat::RGB);
    case 4:
        return Overlay(from, to, count, TPixelFormat::CMYK);
    default:
        return false;
    }
}

// Each ink takes its part of the light that the ones before it left.
bool CNChannelColorSpace::Overlay(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const {
    const std::size_t size = GetPixelSize(format);
    // Ink bytes are turned into light by the exclusive or with 255, which is 255 minus the byte;
    // RGB is light already. The start is white in both: 255 in RGB, 0 in CMYK.
    const int inverted = format == TPixelFormat::CMYK ? 255 : 0;
    std::array<unsigned char, kPart> tints;
    std::array<unsigned char, 4 * kPart> colors;
    for (std::size_t done = 0; done < count; done += kPart) {
        const std::size_t part = std::min(count - done, kPart);
        unsigned char* pixels = to + done * size;
        std::fill_n(pixels, part * size, static_cast<unsigned char>(255 - inverted));
        for (std::size_t ink = 0; ink < m_inks.size(); ++ink) {
            if (!m_inks[ink]) continue;
            // Gathers one ink from the interleaved samples: of three inks, ink 1 of pixel 2 is at
            // byte 7.
            for (std::size_t i = 0; i < part; ++i) tints[i] = from[(done + i) * m_inks.size() + ink];
            if (!m_inks[ink]->ConvertRow(tints.data(), colors.data(), part, format)) return false;
            // In RGB, 200 under 100 gives 200 * 100 / 255 = 78. In CMYK, two inks of 100 leave 155
            // * 155 / 255 = 94, which is turned back into 161.
            for (std::size_t i = 0; i < part * size; ++i)
                pixels[i] = static_cast<unsigned char>((pixels[i] ^ inverted) * (colors[i] ^ inverted) / 255 ^
                                                       inverted);
        }
    }
    return true;
}

} // namespace PDF
