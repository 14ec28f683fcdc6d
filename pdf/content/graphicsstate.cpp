/*
 * Keeps the graphics state while content is read: it translates names of intents and blend modes,
 * applies entries of extended graphics states, moves the text position and saves and restores
 * whole states. Rarely used settings sit in a block that copies of a state share, and EditRare
 * splits it off before a change. Showing text and TJ numbers both end in MoveText, which alone
 * knows the writing direction. The stack copies states in and out but leaves the current text
 * matrices alone.
 */
#include "pdf/content/graphicsstate.h"

#include "base/trace.h"

#include <algorithm>
#include <iterator>

namespace PDF {
namespace {

// Same order as TRenderingIntent: positions are cast to enumerators and back.
constexpr std::string_view kRenderingIntents[] = {"AbsoluteColorimetric", "RelativeColorimetric",
                                                  "Saturation", "Perceptual"};
// Same order as TBlendMode, for the same reason.
constexpr std::string_view kBlendModes[] = {
    "Normal",    "Multiply",  "Screen",     "Overlay",   "Darken", "Lighten",    "ColorDodge", "ColorBurn",
    "HardLight", "SoftLight", "Difference", "Exclusion", "Hue",    "Saturation", "Color",      "Luminosity"};

// Of an array, readers take the first mode that they know.
TBlendMode ReadBlendMode(const CObjectPtr& value) {
    // The table is searched first because FindBlendMode answers Normal for unknown names as well.
    // An unknown name followed by Multiply thus gives Multiply.
    for (const CObjectPtr& mode : Elements(value))
        if (std::ranges::find(kBlendModes, mode.GetName()) != std::end(kBlendModes))
            return FindBlendMode(mode.GetName());
    return FindBlendMode(value.GetName());
}

} // namespace

TRenderingIntent FindRenderingIntent(std::string_view name) {
    const auto* found = std::ranges::find(kRenderingIntents, name);
    return found != std::end(kRenderingIntents) ? static_cast<TRenderingIntent>(found - kRenderingIntents)
                                                : TRenderingIntent::RelativeColorimetric;
}

std::string_view GetName(TRenderingIntent intent) {
    return kRenderingIntents[static_cast<int>(intent)];
}

// The position in the table is the enumerator's value: "Saturation" is 13 here, but 2 among the
// intents.
TBlendMode FindBlendMode(std::string_view name) {
    const auto* found = std::ranges::find(kBlendModes, name);
    return found != std::end(kBlendModes) ? static_cast<TBlendMode>(found - kBlendModes) : TBlendMode::Normal;
}

std::string_view GetName(TBlendMode mode) {
    return kBlendModes[static_cast<int>(mode)];
}

// Keys are matched with their case: CA and OP are for strokes, ca and op for fills. Objects are
// stored as they come; flags and numbers are converted at once.
void CRareState::Apply(std::string_view key, const CObjectPtr& value) {
    constexpr std::pair<std::string_view, CObjectPtr CRareState::*> objects[] = {
        {"BG", &CRareState::blackGeneration},    {"BG2", &CRareState::blackGeneration2},
        {"UCR", &CRareState::undercolorRemoval}, {"UCR2", &CRareState::undercolorRemoval2},
        {"TR", &CRareState::transfer},           {"TR2", &CRareState::transfer2},
        {"HT", &CRareState::halftone},
    };
    constexpr std::pair<std::string_view, bool CRareState::*> flags[] = {
        {"OP", &CRareState::strokeOverprint},  {"op", &CRareState::fillOverprint},
        {"SA", &CRareState::strokeAdjustment}, {"AIS", &CRareState::alphaIsShape},
        {"TK", &CRareState::textKnockout},
    };
    constexpr std::pair<std::string_view, double CRareState::*> numbers[] = {
        {"SM", &CRareState::smoothness}, {"CA", &CRareState::strokeAlpha}, {"ca", &CRareState::fillAlpha}};
    for (const auto& [name, member] : objects)
        if (key == name) this->*member = value;
    for (const auto& [name, member] : flags)
        if (key == name) this->*member = value.GetBoolean();
    for (const auto& [name, member] : numbers)
        if (key == name) this->*member = value.GetReal();
    if (key == "OPM") overprintMode = value.GetInteger();
    if (key == "BM") blendMode = ReadBlendMode(value);
    if (key == "SMask") {
        // Whatever isn't a dictionary removes the mask, so None and unknown names have the same
        // effect; only the latter are traced.
        softMask = value.IsDictionary() ? value : CObjectPtr();
        if (value.IsName() && !value.IsName("None"))
            BSE::Trace(BSE::TraceSeverity::Error, "PDF Content Parser", "GS: Soft mask %s.", value.GetName());
    }
}

// Both paints start as 0 in DeviceGray. The fill copies the stroke, which must therefore stay
// declared before it.
CGraphicsState::CGraphicsState(const CColorSpace* gray)
    : stroke{gray, {0}, {}, "DeviceGray"}, fill(stroke), m_rare(BSE::MakeObject<CSharedRareState>()) {}

// Don't hold the reference while the state is copied: the block is shared from then on, and a
// write through it would show in the copy too.
CRareState& CGraphicsState::EditRare() {
    if (m_rare->IsShared()) m_rare = BSE::MakeObject<CSharedRareState>(*m_rare);
    return *m_rare;
}

// The line matrix moves first and the text matrix restarts from it, which drops the advance of
// text already shown on the line.
void CGraphicsState::MoveTextLine(double x, double y) {
    textLineMatrix.Translate(x, y);
    textMatrix = textLineMatrix;
}

// ISO 32000-1, 9.4.4.
void CGraphicsState::AdvanceText(std::string_view text) {
    if (!font) return;
    const double scale = font->GetGlyphScale() * fontSize;
    const bool isVertical = font->IsVertical();
    double distance = 0;
    while (!text.empty()) {
        const CCharacterCode code = font->ReadCode(text);
        // The loop ends only if each code has a length of at least 1, and no more than what is
        // left.
        text.remove_prefix(static_cast<std::size_t>(code.length));
        const std::uint32_t glyph = font->GetCode(code);
        distance += scale * (isVertical ? font->GetVerticalWidth(glyph) : font->GetWidth(glyph));
        // Spacing is not multiplied by the font size: a width of 500 at scale 0.001 and size 12,
        // with spacing 0.5, advances 6.5.
        distance += charSpacing;
        // A longer code of the same value gets no word spacing.
        if (code.value == ' ' && code.length == 1) distance += wordSpacing;
    }
    MoveText(distance);
}

// Positive numbers move back: 200 at size 10 gives -2, before horizontal scaling.
void CGraphicsState::AdjustText(double thousandths) {
    MoveText(-thousandths * 0.001 * fontSize);
}

// Horizontal scaling leaves vertical writing alone. Without a font the text counts as horizontal.
void CGraphicsState::MoveText(double distance) {
    if (font && font->IsVertical())
        textMatrix.Translate(0, distance);
    else
        textMatrix.Translate(distance * horizontalScaling, 0);
}

void CGraphicsStateStack::Push(const CGraphicsState& state) {
    // Entries from m_depth on are left over from earlier pops and get overwritten, so the vector
    // grows only when the nesting is deeper than before.
    if (m_depth == m_states.size())
        m_states.push_back(state);
    else
        m_states[m_depth] = state;
    ++m_depth;
}

bool CGraphicsStateStack::Pop(CGraphicsState& state) {
    if (m_depth == 0) return false;
    const BSE::CTransformMatrix textMatrix = state.textMatrix;
    const BSE::CTransformMatrix textLineMatrix = state.textLineMatrix;
    // A copy, not a move: the entry goes on sharing the rare block until it is overwritten, so the
    // next EditRare makes a new one.
    state = m_states[--m_depth];
    state.textMatrix = textMatrix;
    state.textLineMatrix = textLineMatrix;
    return true;
}

} // namespace PDF
