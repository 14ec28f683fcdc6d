#include "fonts/formats/glyf.h"

#include "common/depthguard.h"
#include "fonts/formats/bytereader.h"

#include <algorithm>
#include <cmath>

namespace TTF {
namespace {

constexpr std::size_t kHeader = 10; // the number of contours and the box

// Flags of points.
constexpr std::uint8_t kOnCurve = 0x01;
constexpr std::uint8_t kShortX = 0x02;
constexpr std::uint8_t kShortY = 0x04;
constexpr std::uint8_t kRepeat = 0x08;
constexpr std::uint8_t kSameOrPositiveX = 0x10;
constexpr std::uint8_t kSameOrPositiveY = 0x20;

// Flags of components.
constexpr std::uint16_t kWords = 0x1;
constexpr std::uint16_t kScale = 0x8;
constexpr std::uint16_t kMoreComponents = 0x20;
constexpr std::uint16_t kTwoScales = 0x40;
constexpr std::uint16_t kTwoByTwo = 0x80;
constexpr std::uint16_t kInstructions = 0x100;

constexpr int kDeepestComponent = 32;
// Components that share components can ask for billions of points, or of glyphs without any.
constexpr std::size_t kMostPoints = 1 << 20;
constexpr int kMostComponents = 1 << 16;

int GetContourCount(TBytes glyph) {
    return glyph.size() < 2 ? 0
                            : static_cast<std::int16_t>(common::LoadBigEndian<std::uint16_t>(glyph.data()));
}

struct CPoint {
    BSE::CPoint point;
    bool isOnCurve = false;
};

struct CContours {
    std::vector<CPoint> points;
    std::vector<std::size_t> ends; // behind the last point of each
};

// Reads the flags, whose repetitions are counted, of as many points.
std::vector<std::uint8_t> ReadFlags(PS::CByteReader& in, std::size_t count) {
    std::vector<std::uint8_t> flags;
    flags.reserve(count);
    while (flags.size() < count && in.IsOk()) {
        const std::uint8_t flag = in.ReadByte();
        const std::size_t repetitions = 1u + (flag & kRepeat ? in.ReadByte() : 0u);
        if (repetitions > count - flags.size()) return {};
        flags.insert(flags.end(), repetitions, flag);
    }
    return flags;
}

// The ends of the contours, and the reader behind the instructions. Nothing when they are damaged.
std::optional<std::vector<std::size_t>> ReadContourEnds(PS::CByteReader& in, int contours) {
    std::vector<std::size_t> ends(static_cast<std::size_t>(contours));
    for (std::size_t& end : ends) end = in.ReadUInt16() + std::size_t{1};
    in.ReadBytes(in.ReadUInt16());
    if (!in.IsOk() || !std::ranges::is_sorted(ends)) return std::nullopt;
    return ends;
}

// The length of a glyph that draws itself; nothing when it is damaged.
std::optional<std::size_t> MeasureContours(TBytes data) {
    PS::CByteReader in(data, kHeader);
    const auto ends = ReadContourEnds(in, GetContourCount(data));
    if (!ends) return std::nullopt;
    std::size_t rest = ends->back();
    std::size_t coordinates = 0;
    const auto getSize = [](std::uint8_t flag, std::uint8_t isShort, std::uint8_t isSame) {
        return flag & isShort ? 1u : flag & isSame ? 0u : 2u;
    };
    while (rest > 0 && in.IsOk()) {
        const std::uint8_t flag = in.ReadByte();
        const std::size_t repetitions = 1u + (flag & kRepeat ? in.ReadByte() : 0u);
        if (repetitions > rest) return std::nullopt;
        rest -= repetitions;
        coordinates += repetitions *
                       (getSize(flag, kShortX, kSameOrPositiveX) + getSize(flag, kShortY, kSameOrPositiveY));
    }
    in.ReadBytes(coordinates);
    if (!in.IsOk()) return std::nullopt;
    return in.GetPosition();
}

// Reads components until one says that it is the last, and the instructions behind them.
std::optional<std::vector<CComponent>> ReadComponents(TBytes data, PS::CByteReader& in) {
    std::vector<CComponent> components;
    bool hasInstructions = false;
    for (bool isLast = false; !isLast;) {
        CComponent component;
        component.flags = in.ReadUInt16();
        component.glyphPosition = in.GetPosition();
        component.glyph = in.ReadUInt16();
        const bool isOffset = component.flags & CComponent::kArgumentsAreOffsets;
        for (int* argument : {&component.argument1, &component.argument2}) {
            if (component.flags & kWords) {
                const std::uint16_t value = in.ReadUInt16();
                *argument = isOffset ? static_cast<std::int16_t>(value) : value;
            } else {
                const std::uint8_t value = in.ReadByte();
                *argument = isOffset ? static_cast<std::int8_t>(value) : value;
            }
        }
        const auto readScale = [&in] { return static_cast<std::int16_t>(in.ReadUInt16()) / 16384.0; };
        BSE::CTransformMatrix& matrix = component.matrix;
        if (component.flags & kScale) {
            matrix.a = matrix.d = readScale();
        } else if (component.flags & kTwoScales) {
            matrix.a = readScale();
            matrix.d = readScale();
        } else if (component.flags & kTwoByTwo) {
            matrix.a = readScale();
            matrix.b = readScale();
            matrix.c = readScale();
            matrix.d = readScale();
        }
        if (!in.IsOk() || components.size() > data.size()) return std::nullopt;
        hasInstructions |= (component.flags & kInstructions) != 0;
        isLast = !(component.flags & kMoreComponents);
        components.push_back(component);
    }
    // Instructions that the data has no room for are ignored by readers.
    if (hasInstructions && in.GetRest() >= 2) {
        const std::size_t start = in.GetPosition();
        in.ReadBytes(in.ReadUInt16());
        if (!in.IsOk()) in = PS::CByteReader(data, start);
    }
    return components;
}

std::optional<std::size_t> MeasureGlyph(TBytes data) {
    if (data.size() < kHeader) return std::nullopt;
    const int contours = GetContourCount(data);
    if (contours == 0) return 0;
    if (contours > 0) return MeasureContours(data);
    PS::CByteReader in(data, kHeader);
    if (!ReadComponents(data, in)) return std::nullopt;
    return in.GetPosition();
}

std::optional<CContours> ReadContours(TBytes glyph) {
    PS::CByteReader in(glyph, kHeader);
    const auto ends = ReadContourEnds(in, GetContourCount(glyph));
    if (!ends) return std::nullopt;
    const std::vector<std::uint8_t> flags = ReadFlags(in, ends->back());
    CContours contours{std::vector<CPoint>(flags.size()), *ends};
    const auto readAxis = [&](double BSE::CPoint::*axis, std::uint8_t isShort, std::uint8_t isSame) {
        int value = 0;
        for (std::size_t i = 0; i < flags.size(); ++i) {
            if (flags[i] & isShort)
                value += flags[i] & isSame ? in.ReadByte() : -int{in.ReadByte()};
            else if (!(flags[i] & isSame))
                value += static_cast<std::int16_t>(in.ReadUInt16());
            contours.points[i].point.*axis = value;
            contours.points[i].isOnCurve = flags[i] & kOnCurve;
        }
    };
    readAxis(&BSE::CPoint::x, kShortX, kSameOrPositiveX);
    readAxis(&BSE::CPoint::y, kShortY, kSameOrPositiveY);
    if (!in.IsOk() || flags.size() != ends->back()) return std::nullopt;
    return contours;
}

// Puts together a glyph from its components.
class CGlyphBuilder {
public:
    explicit CGlyphBuilder(std::span<const TBytes> glyphs) : m_glyphs(glyphs) {}

    bool Add(std::size_t glyph) {
        const common::DepthGuard level(m_depth, kDeepestComponent);
        if (!level.Ok() || ++m_components > kMostComponents || glyph >= m_glyphs.size()) return false;
        const TBytes data = m_glyphs[glyph];
        if (data.empty()) return true;
        if (data.size() < kHeader) return false;
        if (GetContourCount(data) > 0) return AddContours(data);
        const auto components = TTF::ReadComponents(data);
        if (!components) return false;
        const std::size_t first = m_result.points.size();
        return std::ranges::all_of(
            *components, [&](const CComponent& component) { return AddComponent(component, first); });
    }
    [[nodiscard]] const CContours& GetResult() const { return m_result; }

private:
    bool AddContours(TBytes data) {
        const auto contours = ReadContours(data);
        const std::size_t first = m_result.points.size();
        if (!contours || first + contours->points.size() > kMostPoints) return false;
        m_result.points.insert(m_result.points.end(), contours->points.begin(), contours->points.end());
        for (const std::size_t end : contours->ends) m_result.ends.push_back(first + end);
        return true;
    }

    // `first` is the first point of the composed glyph.
    bool AddComponent(const CComponent& component, std::size_t first) {
        const std::size_t start = m_result.points.size();
        if (!Add(component.glyph)) return false;
        const std::span<CPoint> points = std::span(m_result.points).subspan(start);
        BSE::CTransformMatrix matrix = component.matrix;
        for (CPoint& point : points) point.point.Transform(matrix);
        BSE::CPoint offset{static_cast<double>(component.argument1),
                           static_cast<double>(component.argument2)};
        if (!(component.flags & CComponent::kArgumentsAreOffsets)) {
            const std::size_t anchor = first + static_cast<std::size_t>(component.argument1);
            const auto own = static_cast<std::size_t>(component.argument2);
            if (anchor >= start || own >= points.size()) return false;
            offset = {m_result.points[anchor].point.x - points[own].point.x,
                      m_result.points[anchor].point.y - points[own].point.y};
        } else if (component.flags & CComponent::kScaledOffset) {
            offset.x *= std::hypot(matrix.a, matrix.c);
            offset.y *= std::hypot(matrix.b, matrix.d);
        }
        for (CPoint& point : points) {
            point.point.x += offset.x;
            point.point.y += offset.y;
        }
        return true;
    }

    std::span<const TBytes> m_glyphs;
    CContours m_result;
    int m_depth = 0;
    int m_components = 0;
};

BSE::CPoint GetPointBetween(BSE::CPoint from, BSE::CPoint to, double part) {
    return {from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part};
}

// Between two points off the curve lies one on it.
void DrawContour(std::span<const CPoint> points, PS::CGlyphSink& sink) {
    if (points.size() < 3) return;
    const CPoint& last = points.back();
    BSE::CPoint start = points.front().point;
    if (!points.front().isOnCurve)
        start = last.isOnCurve ? last.point : GetPointBetween(last.point, start, 0.5);
    CPoint pen{start, true}; // or the control point of the curve that begins at `from`
    BSE::CPoint from = start;
    const auto moveTo = [&](BSE::CPoint to) {
        // The cubic curve that equals the quadratic one.
        if (pen.isOnCurve)
            sink.LineTo(to);
        else
            sink.CurveTo(GetPointBetween(from, pen.point, 2.0 / 3), GetPointBetween(to, pen.point, 2.0 / 3),
                         to);
        pen = {to, true};
        from = to;
    };
    sink.MoveTo(start);
    for (const CPoint& point : points.subspan(points.front().isOnCurve ? 1 : 0)) {
        if (point.isOnCurve) {
            moveTo(point.point);
            continue;
        }
        if (!pen.isOnCurve) moveTo(GetPointBetween(pen.point, point.point, 0.5));
        pen = point;
    }
    if (!pen.isOnCurve) moveTo(start);
    sink.ClosePath();
}

} // namespace

std::vector<TBytes> SplitGlyphs(TBytes loca, TBytes glyf, bool isLong, std::size_t count) {
    const std::size_t entries = loca.size() / (isLong ? 4 : 2);
    const auto getOffset = [&](std::size_t i) {
        return isLong ? std::size_t{common::LoadBigEndian<std::uint32_t>(&loca[4 * i])}
                      : std::size_t{2} * common::LoadBigEndian<std::uint16_t>(&loca[2 * i]);
    };
    std::vector<TBytes> glyphs(count);
    std::size_t size = 0;
    for (std::size_t i = 0; i < count && i + 1 < entries; ++i) {
        const std::size_t offset = getOffset(i);
        const std::size_t end = getOffset(i + 1);
        if (end == offset || offset >= glyf.size()) continue;
        const TBytes rest = glyf.subspan(offset);
        const std::size_t stated = end > offset ? std::min(end - offset, rest.size()) : rest.size();
        glyphs[i] = rest.first(MeasureGlyph(rest).value_or(stated));
        size += glyphs[i].size();
        if (size > 4 * glyf.size()) return {};
    }
    return glyphs;
}

CGlyphTables JoinGlyphs(std::span<const TBytes> glyphs) {
    std::vector<std::uint32_t> offsets{0};
    std::size_t size = 0;
    // Short offsets count in pairs of bytes; long ones are spared odd places for the sake of readers.
    for (const TBytes glyph : glyphs)
        offsets.push_back(static_cast<std::uint32_t>(size += (glyph.size() + 1) & ~1u));
    CGlyphTables tables;
    tables.isLong = size > 2 * 0xFFFF;
    tables.glyf.reserve(size);
    for (const TBytes glyph : glyphs) {
        tables.glyf.insert(tables.glyf.end(), glyph.begin(), glyph.end());
        if (glyph.size() % 2 != 0) tables.glyf.push_back(0);
    }
    tables.loca.resize(offsets.size() * (tables.isLong ? 4 : 2));
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        if (tables.isLong)
            common::StoreBigEndian(&tables.loca[4 * i], offsets[i]);
        else
            common::StoreBigEndian(&tables.loca[2 * i], static_cast<std::uint16_t>(offsets[i] / 2));
    }
    return tables;
}

std::optional<std::vector<CComponent>> ReadComponents(TBytes glyph) {
    if (GetContourCount(glyph) >= 0) return std::vector<CComponent>();
    PS::CByteReader in(glyph, kHeader);
    return ReadComponents(glyph, in);
}

CGlyphSize GetGlyphSize(TBytes glyph) {
    const int contours = GetContourCount(glyph);
    if (contours <= 0) return {};
    PS::CByteReader in(glyph, kHeader + 2 * static_cast<std::size_t>(contours - 1));
    return {static_cast<std::size_t>(contours), in.ReadUInt16() + std::size_t{1}};
}

bool DrawGlyph(std::span<const TBytes> glyphs, std::size_t glyph, PS::CGlyphSink& sink) {
    CGlyphBuilder builder(glyphs);
    if (!builder.Add(glyph)) return false;
    const CContours& result = builder.GetResult();
    std::size_t first = 0;
    for (const std::size_t end : result.ends) {
        DrawContour(std::span(result.points).subspan(first, end - first), sink);
        first = end;
    }
    return true;
}

} // namespace TTF
