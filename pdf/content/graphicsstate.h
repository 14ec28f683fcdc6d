// Everything that graphics operators set (ISO 32000-1, tables 52, 53 and 104).
#pragma once

#include "base/geometry.h"
#include "base/object.h"
#include "pdf/color/colorspace.h"
#include "pdf/fonts/font.h"

#include <string>
#include <string_view>
#include <vector>

namespace PDF {

enum class TRenderingIntent { AbsoluteColorimetric, RelativeColorimetric, Saturation, Perceptual };
enum class TBlendMode {
    Normal,
    Multiply,
    Screen,
    Overlay,
    Darken,
    Lighten,
    ColorDodge,
    ColorBurn,
    HardLight,
    SoftLight,
    Difference,
    Exclusion,
    Hue,
    Saturation,
    Color,
    Luminosity,
};

// An unknown intent is RelativeColorimetric, an unknown blend mode Normal.
[[nodiscard]] TRenderingIntent FindRenderingIntent(std::string_view name);
[[nodiscard]] std::string_view GetName(TRenderingIntent intent);
[[nodiscard]] TBlendMode FindBlendMode(std::string_view name);
[[nodiscard]] std::string_view GetName(TBlendMode mode);

struct CDash {
    std::vector<double> array;
    double phase = 0;
    friend bool operator==(const CDash&, const CDash&) = default;
};

// What most pages never touch. Copies of a graphics state share it until one of them changes it.
struct CRareState {
    CDash dash;
    double smoothness = 1;
    bool strokeOverprint = false;
    bool fillOverprint = false;
    int overprintMode = 0;
    bool strokeAdjustment = false;
    bool textKnockout = true;
    bool alphaIsShape = false;
    TBlendMode blendMode = TBlendMode::Normal;
    double strokeAlpha = 1;
    double fillAlpha = 1;
    CObjectPtr softMask; // empty for None
    CObjectPtr blackGeneration;
    CObjectPtr blackGeneration2;
    CObjectPtr undercolorRemoval;
    CObjectPtr undercolorRemoval2;
    CObjectPtr transfer;
    CObjectPtr transfer2;
    CObjectPtr halftone;

    // Colours in DeviceCMYK leave alone what lies below them of the inks that they have none of (ISO 32000-1,
    // 8.6.7). Those of other spaces replace all four.
    [[nodiscard]] bool LetsInksThrough() const {
        return overprintMode == 1 && (strokeOverprint || fillOverprint);
    }
    // An entry of an extended graphics state; others than these are ignored.
    void Apply(std::string_view key, const CObjectPtr& value);
};

struct CPaint {
    const CColorSpace* space = nullptr; // the document's; null when the content named none that exists
    CColorValue color;
    CObjectPtr pattern;
    // What the content calls the space; empty when whoever draws the content has chosen it.
    std::string spaceName;
    [[nodiscard]] bool IsInherited() const { return spaceName.empty(); }
    friend bool operator==(const CPaint&, const CPaint&) = default;
};

// A plain record, cheap to copy: q does it all the time.
class CGraphicsState {
public:
    explicit CGraphicsState(const CColorSpace* gray = nullptr);

    BSE::CTransformMatrix ctm;

    CPaint stroke;
    CPaint fill;

    double lineWidth = 1;
    int lineCap = 0;
    int lineJoin = 0;
    double miterLimit = 10;
    double flatness = 1;
    TRenderingIntent renderingIntent = TRenderingIntent::RelativeColorimetric;

    CFont* font = nullptr; // the document's
    double fontSize = 1;
    double charSpacing = 0;
    double wordSpacing = 0;
    double horizontalScaling = 1; // a fraction
    double leading = 0;           // the operand of TL: T* moves down by it
    int textRenderingMode = 0;
    double textRise = 0;
    BSE::CTransformMatrix textMatrix;
    BSE::CTransformMatrix textLineMatrix;

    [[nodiscard]] const CRareState& GetRare() const { return *m_rare; }
    [[nodiscard]] CRareState& EditRare();

    // Td: the next line starts at (x, y) from the start of this one.
    void MoveTextLine(double x, double y);
    // Moves the text matrix over shown text, or over a number in TJ.
    void AdvanceText(std::string_view text);
    void AdjustText(double thousandths);

private:
    struct CSharedRareState final : BSE::CObject, CRareState {
        CSharedRareState() = default;
        explicit CSharedRareState(const CRareState& state) : CRareState(state) {}
        [[nodiscard]] bool IsValid() const override { return true; }
        [[nodiscard]] bool IsShared() const { return GetRefCount() > 1; }
    };

    void MoveText(double distance);

    BSE::CObjectPtr<CSharedRareState> m_rare;
};

// What q has saved. Grows as long as the content likes, and keeps its states for the next q.
class CGraphicsStateStack {
public:
    // ISO 32000-1, annex C; deeper nesting works here but not in every reader.
    static constexpr std::size_t kUsualDepth = 100;

    void Push(const CGraphicsState& state);
    // False, with the state as it was, when nothing is saved. The text position stays in any case: it belongs
    // to the text object, and content that restores within one goes on writing where it was.
    bool Pop(CGraphicsState& state);
    [[nodiscard]] std::size_t GetDepth() const { return m_depth; }

private:
    std::vector<CGraphicsState> m_states;
    std::size_t m_depth = 0;
};

} // namespace PDF
