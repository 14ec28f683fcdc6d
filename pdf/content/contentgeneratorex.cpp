/*
 * Delays what the base class would write at once: setters only note a wanted state in m_current,
 * and whatever paints or shows text first writes the differences from m_written, the state a
 * reader has by then. Text places wait in the same way in m_line, so that several moves become one
 * operator, the shortest that fits. Text passes from Encode through ShowGlyphs to ShowString or
 * ShowTextArray, which call StartText and then UpdateTextPosition, in this order. A change to
 * m_current has to set m_isChanged, or UpdateGraphicsState passes it by. q and Q save and restore
 * both states together, and text that was interrupted is taken up again where it stopped.
 */
#include "pdf/content/contentgeneratorex.h"

#include "base/trace.h"
#include "fonts/formats/codepage.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace PDF {
namespace {

// The operators that select a device space together with a colour.
struct CDeviceOperators {
    // Compared by name with the space wanted in UpdatePaint, which also asks for the matching
    // number of components before it uses the operators.
    TColorSpaceFamily space;
    std::string_view stroke;
    std::string_view fill;
};
constexpr CDeviceOperators kDevices[] = {{TColorSpaceFamily::DeviceGray, "G", "g"},
                                         {TColorSpaceFamily::DeviceRGB, "RG", "rg"},
                                         {TColorSpaceFamily::DeviceCMYK, "K", "k"}};

// Larger numbers than readers accept, or than PDF/A-1 allows, can come of two moves that go well.
constexpr double kLargestMove = 2147483647;
constexpr double kLargestMoveInPDFA1 = 32767;

} // namespace

// The document and the resources are used until the last call, since fonts, colour spaces and
// graphics states are added to them while content is written.
CContentGeneratorEx::CContentGeneratorEx(IContentDocument& document, const CObjectPtr& resources,
                                         BSE::CByteStreamPtr output)
    : CContentGenerator(std::move(output)), m_document(document), m_resources(resources) {}

// For places where the state of the reader isn't known. An empty value is equal on both sides, so
// nothing is written for it, but the first value set afterwards differs from it and is written
// even if it is the usual default.
void CContentGeneratorEx::ResetStates() {
    CState unknown;
    unknown.lineWidth.reset();
    unknown.lineCap.reset();
    unknown.lineJoin.reset();
    unknown.miterLimit.reset();
    unknown.dash.reset();
    unknown.renderingIntent.reset();
    unknown.stroke = unknown.fill = {};
    unknown.charSpacing.reset();
    unknown.wordSpacing.reset();
    unknown.horizontalScaling.reset();
    unknown.leading.reset();
    unknown.textRenderingMode.reset();
    unknown.textRise.reset();
    unknown.rare.reset();
    m_current = m_written = unknown;
}

// What was set before q is written before it, so that it needn't be written again after each Q.
void CContentGeneratorEx::SaveGraphicsState() {
    // Has to come before the state is pushed: what is saved must be what the reader has at q,
    // because Q brings back exactly that.
    UpdateGraphicsState();
    WriteTextPosition();
    // The leading is the one value that may still differ between the two states here, as
    // UpdateGraphicsState leaves it out. So the wanted one is saved beside the written one.
    m_savedStates.push_back({m_written, m_current.leading});
    m_line.written.reset(); // whether q and Q keep the place of the text is up to the reader
    CContentGenerator::SaveGraphicsState();
}

void CContentGeneratorEx::RestoreGraphicsState() {
    // Written before Q, so that a move made inside the pair isn't carried outside it.
    WriteTextPosition();
    CContentGenerator::RestoreGraphicsState();
    m_line.written.reset();
    // A Q without a saved state is still written, but the states stay as they are.
    if (m_savedStates.empty()) return;
    m_current = m_written = std::move(m_savedStates.back().written);
    m_current.leading = m_savedStates.back().leading;
    m_savedStates.pop_back();
    // Values that were set since the last painting are dropped with the rest of the inner state;
    // they never needed an operator.
    m_isChanged = false;
}

void CContentGeneratorEx::SetDash(std::span<const double> array, double phase) {
    Set(&CState::dash, CDash{{array.begin(), array.end()}, phase});
}

// The group of a soft mask begins with the state at this point, as a form does.
void CContentGeneratorEx::SetExtGState(std::string_view name, const CObjectPtr& entries) {
    // The dictionary sets these values itself, so both sides become unknown. A value still waiting
    // in m_current is dropped, since gs would have replaced it, and the next one set is written
    // whatever it is.
    const auto forget = [&]<typename T>(std::string_view key, std::optional<T> CState::*member) {
        if (entries[key]) (m_current.*member).reset(), (m_written.*member).reset();
    };
    forget("LW", &CState::lineWidth);
    forget("LC", &CState::lineCap);
    forget("LJ", &CState::lineJoin);
    forget("ML", &CState::miterLimit);
    forget("D", &CState::dash);
    forget("RI", &CState::renderingIntent);
    forget("FL", &CState::flatness);
    forget("Font", &CState::font);
    // With a mask, everything still waiting is written before gs, leading included; without one it
    // can wait for the next painting.
    if (entries["SMask"].IsDictionary()) {
        UpdateGraphicsState();
        UpdateLeading();
    }
    CContentGenerator::SetExtGState(name);
}

// Takes one entry of a graphics state dictionary. Those that have an operator of their own go
// through the ordinary setters; the others are collected in the rare state and become a dictionary
// again in UpdateExtGState.
void CContentGeneratorEx::SetGraphicsStateParameter(std::string_view key, const CObjectPtr& value) {
    if (key == "LW") return SetLineWidth(value.GetReal());
    if (key == "LC") return SetLineCap(value.GetInteger());
    if (key == "LJ") return SetLineJoin(value.GetInteger());
    if (key == "ML") return SetMiterLimit(value.GetReal());
    if (key == "FL") return SetFlatness(value.GetReal());
    if (key == "RI") return SetRenderingIntent(value.GetName());
    if (key == "D") {
        // The entry holds the array of lengths and then the phase, as in [[3 2] 0].
        std::vector<double> array;
        for (const CObjectPtr& length : Elements(value[0])) array.push_back(length.GetReal());
        return SetDash(array, value[1].GetReal());
    }
    if (key == "Font") {
        BSE::Trace(BSE::TraceSeverity::Detail, "CContentGeneratorEx::SetGraphicsStateParameter",
                   "The entry 'Font' (%s) is not implemented", value[0]["BaseFont"].GetName());
        // Only the size is taken over, and without a current font not even that.
        return SetFontSize(value[1].GetReal());
    }
    // Always a new object, never a change in place: m_written and the saved states may share the
    // old one, and UpdateExtGState takes equal pointers to mean that nothing has changed.
    const auto rare = std::make_shared<CRareState>(m_current.rare ? *m_current.rare : CRareState());
    rare->Apply(key, value);
    m_current.rare = rare;
    m_isChanged = true;
}

std::string CContentGeneratorEx::AddColorSpace(const CColorSpace& space) {
    // A space without an object is named directly in the content; any other needs a name in the
    // resources.
    if (!space.GetObject()) return std::string(space.GetFamilyName());
    return m_resources.AddColorSpace(&m_document, space.GetObject());
}

// Readers disagree about the initial colour of DeviceCMYK, so that no other operator stands for it.
void CContentGeneratorEx::SetColorSpace(CPaintState& paint, std::string_view name) {
    paint.space = name;
    // With the initial colour known, UpdatePaint can write the short operator, such as 0 g for
    // DeviceGray. For other spaces the colour stays empty, which makes it write the space alone
    // and leaves the initial colour to the reader.
    const bool isClear = name == "DeviceGray" || name == "DeviceRGB";
    const CColorSpace* device = isClear ? m_document.GetColorSpaces().GetDevice(name) : nullptr;
    paint.color = device ? device->GetInitialColor() : CColorValue();
    paint.pattern.clear();
    m_isChanged = true;
}

// Leaves the space as it is. SetColorSpace has to come first, as it replaces the colour and clears
// the pattern.
void CContentGeneratorEx::SetColor(CPaintState& paint, const CColorValue& color, std::string_view pattern) {
    paint.color = color;
    paint.pattern = pattern;
    m_isChanged = true;
}

void CContentGeneratorEx::MoveTo(double x, double y) {
    // Operators for the state may not stand between the parts of a path. What is set while one is
    // open waits here until a later call finds none open.
    if (!IsPathOpen()) UpdateGraphicsState();
    CContentGenerator::MoveTo(x, y);
}

void CContentGeneratorEx::Rectangle(double x, double y, double width, double height) {
    if (!IsPathOpen()) UpdateGraphicsState();
    CContentGenerator::Rectangle(x, y, width, height);
}

// Four curves that leave the circle by less than 0.03 % of its radius.
void CContentGeneratorEx::Circle(double x, double y, double r) {
    // The distance of the control points from the ends of each quarter, about 0.5523 r: for a
    // radius of 100 they lie 55.23 away along the tangent. The path runs from the rightmost point
    // through the top and comes back to its start, but is left unclosed and unpainted.
    const double k = 4.0 / 3 * (std::numbers::sqrt2 - 1) * r;
    MoveTo(x + r, y);
    CurveTo(x + r, y + k, x + k, y + r, x, y + r);
    CurveTo(x - k, y + r, x - r, y + k, x - r, y);
    CurveTo(x - r, y - k, x - k, y - r, x, y - r);
    CurveTo(x + k, y - r, x + r, y - k, x + r, y);
}

void CContentGeneratorEx::PaintShading(std::string_view name) {
    UpdateGraphicsState();
    CContentGenerator::PaintShading(name);
}

// A form starts with all of the current state, leading included.
void CContentGeneratorEx::DrawXObject(std::string_view name) {
    UpdateGraphicsState();
    UpdateLeading();
    CContentGenerator::DrawXObject(name);
}

void CContentGeneratorEx::DrawInlineImage(const CObjectPtr& dictionary, const BSE::CByteStreamPtr& data) {
    UpdateGraphicsState();
    CContentGenerator::DrawInlineImage(dictionary, data);
}

void CContentGeneratorEx::BeginText() {
    CContentGenerator::BeginText();
    // A new text object starts at the identity matrix, so places and moves from before don't count
    // any more.
    m_line = {};
}

void CContentGeneratorEx::EndText() {
    CContentGenerator::EndText();
    // The matrix and the distance shown are kept, because StartText may go on from them. Being
    // left, the text has no place for WriteTextPosition to write until a new one is set.
    m_line.written.reset();
    m_line.isLeft = true;
}

void CContentGeneratorEx::SetFont(std::string_view name, double size) {
    // A font set by name brings no ITextFont, which encoding and measuring text need.
    Set(&CState::font, CFontState{std::string(name), size, nullptr});
}

// The address of the font is kept in the state, and in copies saved by q, so the font has to live
// as long as they are used.
void CContentGeneratorEx::SetFont(ITextFont& font, double size) {
    Set(&CState::font, CFontState{m_resources.AddFont(&m_document, font.GetObject()), size, &font});
}

void CContentGeneratorEx::SetFontSize(double size) {
    if (!m_current.font) return;
    m_current.font->size = size;
    m_isChanged = true;
}

void CContentGeneratorEx::SetTextMatrix(const BSE::CTransformMatrix& matrix) {
    // Nothing is written yet. UpdateTextPosition decides whether a move is enough to get there
    // from the written matrix. What has been shown no longer counts, since the matrix gives the
    // start of a line.
    m_line.matrix = matrix;
    m_line.isMoved = m_line.isMatrixSet = true;
    m_line.isLeft = false;
    m_line.shown = {};
}

void CContentGeneratorEx::MoveText(double x, double y) {
    // Moves count from the start of the line, not from the end of its text. They add up: two moves
    // by (0, -12) are written as one by (0, -24).
    m_line.matrix.Translate(x, y);
    m_line.distance.x += x;
    m_line.distance.y += y;
    m_line.isMoved = true;
    m_line.isLeft = false;
    // In a resumed text object the written matrix may lie at the end of earlier text instead of at
    // the start of the line. The sum of the moves is then wrong as a distance, and FindDistance
    // has to work it out.
    m_line.isMatrixSet |= m_line.isResumed;
    m_line.shown = {};
}

void CContentGeneratorEx::MoveToNextLine() {
    // With a known leading this is a move like any other and can be joined with the next ones.
    // Otherwise only the reader knows how far T* goes, so it is written at once and the written
    // place becomes unknown.
    if (m_current.leading) return MoveText(0, -*m_current.leading);
    StartText();
    if (UpdateTextPosition()) CContentGenerator::MoveToNextLine();
    CContentGenerator::MoveToNextLine();
    m_line.written.reset();
    m_line.shown = {};
}

void CContentGeneratorEx::SetTextPosition(double x, double y) {
    // Scale and slant of the current matrix are kept; only the origin is replaced.
    BSE::CTransformMatrix matrix = m_line.matrix;
    matrix.e = x;
    matrix.f = y;
    SetTextMatrix(matrix);
}

// Goes on where the text was when something that can't stand in a text object ended it.
void CContentGeneratorEx::StartText() {
    // Done even when a text object is open, because this is where changes of font or colour
    // between two strings are written.
    UpdateGraphicsState();
    if (IsTextOpen() || KeepsTextObjects()) return;
    CContentGenerator::BeginText();
    m_line.hasText = false;
    m_line.isResumed = true;
    // BT sets the matrix of the reader to the identity, and distances count from there.
    m_line.written = BSE::CTransformMatrix();
    // A new place is waiting, so UpdateTextPosition writes it; going to the end of the old text
    // first would be wasted.
    if (m_line.isMoved) {
        m_line.isMatrixSet = true;
        return;
    }
    // With a line that starts at (72, 700) and 30 units of text shown, the new object starts at
    // (102, 700). A later MoveText(0, -12) still means (72, 688), which FindDistance turns into a
    // move by (-30, -12).
    BSE::CTransformMatrix place = m_line.matrix;
    place.Translate(m_line.shown.x, m_line.shown.y);
    if (place.IsIdentity()) return;
    CContentGenerator::SetTextMatrix(place);
    m_line.written = place;
}

void CContentGeneratorEx::ShowString(std::string_view text) {
    StartText();
    // True means that a move to the next line is still owed. A string has an operator that does
    // both; an array doesn't, so ShowTextArray writes T* first.
    if (UpdateTextPosition())
        ShowStringOnNextLine(text);
    else
        CContentGenerator::ShowString(text);
}

void CContentGeneratorEx::ShowTextArray(COperands elements) {
    StartText();
    if (UpdateTextPosition()) CContentGenerator::MoveToNextLine();
    CContentGenerator::ShowTextArray(elements);
}

CEncodedText CContentGeneratorEx::Encode(std::u16string_view text, TTextInput input) const {
    // Without a font nothing can be encoded, and only empty text counts as complete.
    if (!GetFont()) return {{}, text.empty()};
    // Values that are unknown count as the defaults of PDF: no extra spacing and a scaling of 1.
    const CTextStyle style{GetFontSize(), m_current.charSpacing.value_or(0),
                           m_current.wordSpacing.value_or(0), m_current.horizontalScaling.value_or(1)};
    return EncodeText(*GetFont(), style, text, input, m_document.GetVersion().GetPart() < 2);
}

bool CContentGeneratorEx::GetTextWidth(std::u16string_view text, std::vector<double>& advances,
                                       TTextInput input) const {
    // Encoded just as ShowText does it, so the advances are those of the glyphs it would show.
    // There is one for each glyph, not a sum, and earlier contents of the vector are dropped.
    const CEncodedText encoded = Encode(text, input);
    advances.clear();
    for (const CEncodedText::CGlyph& glyph : encoded.glyphs) advances.push_back(glyph.advance);
    return encoded.isComplete;
}

bool CContentGeneratorEx::ShowText(std::u16string_view text, std::span<const double> advances,
                                   TTextInput input) {
    const CEncodedText encoded = Encode(text, input);
    // What could be encoded is shown even if the result is false. Without a font there are no
    // glyphs either, and ShowGlyphs relies on having one.
    if (!encoded.glyphs.empty()) ShowGlyphs(encoded.glyphs, advances);
    return encoded.isComplete;
}

// Where the text isn't where it should be, a number in front of the next glyph moves it there.
void CContentGeneratorEx::ShowGlyphs(const std::vector<CEncodedText::CGlyph>& glyphs,
                                     std::span<const double> advances) {
    ITextFont& font = *GetFont();
    const bool isVertical = font.IsVertical();
    // One thousandth of the font size, the unit of the numbers in a text array. The horizontal
    // scaling applies only to horizontal text.
    const double unit = GetFontSize() * (isVertical ? 1 : m_current.horizontalScaling.value_or(1)) / 1000;
    std::vector<std::string> strings(1);
    std::vector<double> moves;
    // Where the reader is, while wanted is where the caller wants it. The sum is added to
    // m_line.shown only after the text is written: StartText may resume from that value, and would
    // otherwise start behind this very text.
    double position = 0;
    double wanted = 0;
    for (std::size_t i = 0; i < glyphs.size(); ++i) {
        const CEncodedText::CGlyph& glyph = glyphs[i];
        // A glyph without bytes shows nothing, but its advance still counts and becomes part of
        // the next move.
        if (!glyph.bytes.empty()) {
            // Numbers in the array are subtracted, so a negative one widens the gap. At size 10
            // the unit is 0.01; if a glyph is 5 wide and 5.2 is wanted, the move is round(-0.2 /
            // 0.01) = -20, and position becomes 5.2.
            const double move = unit != 0 ? std::round((position - wanted) / unit) : 0;
            if (move != 0) {
                moves.push_back(move);
                strings.emplace_back();
                // Follows the rounded move, not the wanted place, so that the error of one
                // rounding is made up by the next move instead of adding up.
                position -= move * unit;
            }
            strings.back() += glyph.bytes;
            position += glyph.advance;
            font.MarkUsed(glyph.code);
        }
        // Missing advances are replaced by those of the font. The advance given for the last glyph
        // has no effect, because moves are only written in front of a glyph.
        wanted += i < advances.size() ? advances[i] : glyph.advance;
    }

    if (moves.empty()) {
        ShowString(strings.front());
    } else {
        std::vector<COperand> elements;
        for (std::size_t i = 0; i < strings.size(); ++i) {
            // Each move stands between two strings: moves[i - 1] comes before strings[i]. The
            // first string is empty when the text begins with a move.
            if (i > 0) elements.push_back({TTokenType::Real, 0, moves[i - 1], 0, {}});
            if (!strings[i].empty()) elements.push_back({TTokenType::String, 0, 0, 0, strings[i]});
        }
        ShowTextArray(elements);
    }
    (isVertical ? m_line.shown.y : m_line.shown.x) += position;
}

// Splits the text into runs of one code page and takes the font for each from the family. The font
// of the last run stays set afterwards. Without a family the text is shown with the current font
// alone.
bool CContentGeneratorEx::ShowTextWithFont(std::u16string_view text, std::span<const double> advances) {
    ITextFont* font = GetFont();
    ITextFontFamily* family = font ? font->GetFamily() : nullptr;
    if (!family) return ShowText(text, advances);

    const bool withEastAsian = m_document.GetVersion().GetPart() != 1;
    bool isComplete = true;
    std::optional<int> running = family->GetCodePage(*font);
    while (!text.empty()) {
        const std::optional<int> codePage = FindCodePage(text.front(), running, withEastAsian);
        // If the family has no font for the code page, the font and the running code page stay,
        // and the character is tried with them.
        ITextFont* next = codePage && codePage != running ? family->GetFont(*codePage) : nullptr;
        if (next) {
            SetFont(*next, GetFontSize());
            running = codePage;
        }
        // The first character is taken in any case, so the loop always ends. Characters without a
        // code page stay in the run: if 1252 is running and the characters give 1252, none and
        // 1253, the first run has two, and the third starts a new one.
        std::size_t count = 1;
        while (count < text.size()) {
            const std::optional<int> following = FindCodePage(text[count], running, withEastAsian);
            if (following && following != running) break;
            ++count;
        }
        // ShowText stands in front of &&, so that later runs are shown even after an incomplete
        // one. There may be fewer advances than characters; the minimum keeps the spans in range.
        isComplete =
            ShowText(text.substr(0, count), advances.first(std::min(count, advances.size()))) && isComplete;
        text.remove_prefix(count);
        advances = advances.subspan(std::min(count, advances.size()));
    }
    return isComplete;
}

template <typename T, typename Operation>
void CContentGeneratorEx::Update(std::optional<T> CState::*member, Operation write) {
    const std::optional<T>& wanted = m_current.*member;
    // An empty value is unknown, and there is nothing that could be written for it.
    if (!wanted || wanted == m_written.*member) return;
    write(*wanted);
    m_written.*member = wanted;
}

void CContentGeneratorEx::UpdateGraphicsState() {
    // Spares the comparisons when nothing was set since the last call.
    if (!std::exchange(m_isChanged, false)) return;
    using Base = CContentGenerator;
    UpdateExtGState();
    // The setters of the base write at once. Those of this class only note the value, so calling
    // them here would write nothing.
    Update(&CState::lineWidth, [&](double width) { Base::SetLineWidth(width); });
    Update(&CState::lineCap, [&](int cap) { Base::SetLineCap(cap); });
    Update(&CState::lineJoin, [&](int join) { Base::SetLineJoin(join); });
    Update(&CState::miterLimit, [&](double limit) { Base::SetMiterLimit(limit); });
    Update(&CState::dash, [&](const CDash& dash) { Base::SetDash(dash.array, dash.phase); });
    Update(&CState::renderingIntent,
           [&](TRenderingIntent intent) { Base::SetRenderingIntent(GetName(intent)); });
    Update(&CState::flatness, [&](double flatness) { Base::SetFlatness(flatness); });
    UpdatePaint(&CState::stroke, true);
    UpdatePaint(&CState::fill, false);
    Update(&CState::font, [&](const CFontState& font) { Base::SetFont(font.name, font.size); });
    Update(&CState::charSpacing, [&](double spacing) { Base::SetCharSpacing(spacing); });
    Update(&CState::wordSpacing, [&](double spacing) { Base::SetWordSpacing(spacing); });
    Update(&CState::horizontalScaling, [&](double fraction) { Base::SetHorizontalScaling(fraction); });
    Update(&CState::textRenderingMode, [&](int mode) { Base::SetTextRenderingMode(mode); });
    Update(&CState::textRise, [&](double rise) { Base::SetTextRise(rise); });
}

void CContentGeneratorEx::UpdateExtGState() {
    // ResetStates and RestoreGraphicsState make both pointers the same, so where they differ,
    // m_current has an object and can be dereferenced.
    if (m_current.rare == m_written.rare) return;
    const CRareState& wanted = *m_current.rare;
    const CRareState* written = m_written.rare.get();
    const auto differs = [&](auto CRareState::*... members) {
        // With nothing known to be written, every group counts as different and is written in
        // full.
        return !written || ((wanted.*members != written->*members) || ...);
    };
    // Overprinting and transparency get separate dictionaries, so that changing one doesn't repeat
    // the other. Within a group everything is written together: a new fill alpha brings the blend
    // mode and the mask along.
    if (differs(&CRareState::strokeOverprint, &CRareState::fillOverprint)) {
        const CObjectPtr entries = Make<CDictionaryObject>();
        entries.AddEntry("OP", Make<CBooleanObject>(wanted.strokeOverprint));
        // OP alone sets both values, so op is only needed where filling differs from stroking.
        if (wanted.fillOverprint != wanted.strokeOverprint)
            entries.AddEntry("op", Make<CBooleanObject>(wanted.fillOverprint));
        AddExtGState(entries);
    }
    if (differs(&CRareState::fillAlpha, &CRareState::strokeAlpha, &CRareState::alphaIsShape,
                &CRareState::blendMode, &CRareState::softMask)) {
        const CObjectPtr entries = Make<CDictionaryObject>();
        entries.AddEntry("ca", Make<CRealObject>(wanted.fillAlpha));
        entries.AddEntry("CA", Make<CRealObject>(wanted.strokeAlpha));
        entries.AddEntry("BM", Make<CNameObject>(GetName(wanted.blendMode)));
        entries.AddEntry("AIS", Make<CBooleanObject>(wanted.alphaIsShape));
        // None has to be written out, as a missing entry would leave an earlier mask in force.
        entries.AddEntry("SMask", wanted.softMask ? wanted.softMask : Make<CNameObject>("None"));
        AddExtGState(entries);
    }
    m_written.rare = m_current.rare;
}

void CContentGeneratorEx::AddExtGState(const CObjectPtr& entries) {
    CContentGenerator::SetExtGState(m_resources.AddExtGState(&m_document, entries));
}

void CContentGeneratorEx::UpdatePaint(CPaintState CState::*member, bool isStroke) {
    const CPaintState& wanted = m_current.*member;
    CPaintState& written = m_written.*member;
    if (wanted == written) return;

    // The short operators select the space along with the colour, so it doesn't matter which space
    // was written before.
    for (const CDeviceOperators& device : kDevices) {
        if (wanted.space != GetName(device.space) ||
            wanted.color.GetCount() != GetComponentCount(device.space) || !wanted.pattern.empty())
            continue;
        WriteColor(wanted.color, {}, isStroke ? device.stroke : device.fill);
        written = wanted;
        return;
    }
    // Selecting a space also resets its colour. That is how the initial colour is written, and why
    // the space is repeated for it even when it is already the current one.
    const bool isInitial = wanted.color.GetCount() == 0 && wanted.pattern.empty();
    if (wanted.space != written.space || isInitial)
        isStroke ? CContentGenerator::SetStrokeColorSpace(wanted.space)
                 : CContentGenerator::SetFillColorSpace(wanted.space);
    if (!isInitial) WriteColor(wanted.color, wanted.pattern, isStroke ? "SCN" : "scn");
    written = wanted;
}

// Most text says itself where each line goes. The leading only matters to who reads it.
void CContentGeneratorEx::UpdateLeading() {
    Update(&CState::leading, [&](double leading) { CContentGenerator::SetTextLeading(leading); });
}

// Most readers take the text back with Q to where it was at q. So each move stays on its side of either.
void CContentGeneratorEx::WriteTextPosition() {
    // Only needed where text objects may stay open across q and Q, and only while the text has a
    // place.
    if (!KeepsTextObjects() || m_line.isLeft) return;
    // UpdateTextPosition notes that text follows, but here none does. A wrong note would make a
    // later move by nothing look necessary.
    const bool hadText = m_line.hasText;
    if (UpdateTextPosition()) CContentGenerator::MoveToNextLine();
    m_line.hasText = hadText;
}

// Writes the waiting place with Td, TD or Tm. When it returns true, the caller has to write a move
// to the next line at once, as m_line.written already counts it.
bool CContentGeneratorEx::UpdateTextPosition() {
    const bool hadText = std::exchange(m_line.hasText, true);
    if (!m_line.isMoved) return false;
    // Plain moves can use their sum; a matrix that was set has to be compared with the written one
    // first. FindDistance stores what it finds, so the distance is read only after this.
    bool isRelative = !m_line.isMatrixSet || FindDistance();
    const auto [x, y] = m_line.distance;
    const double largest = m_document.GetVersion().GetPart() == 1 ? kLargestMoveInPDFA1 : kLargestMove;
    // Joined moves can exceed the limit: two of 20000 make 40000, which is more than 32767. The
    // matrix is written in their place.
    if (std::max(std::fabs(x), std::fabs(y)) > largest) isRelative = false;
    m_line.distance = {};
    m_line.isMoved = m_line.isMatrixSet = false;
    if (!isRelative) {
        CContentGenerator::SetTextMatrix(m_line.matrix);
        m_line.written = m_line.matrix;
        return false;
    }
    // After text, even a move by nothing matters, because it goes back to the start of the line.
    if (x == 0 && y == 0 && !hadText) return false;
    // Follows the rounded numbers that a reader gets, so that later distances make up for the
    // rounding.
    if (m_line.written) m_line.written->Translate(ReadBack(x), ReadBack(y));
    // TD would replace a leading that a later T* or form relies on.
    if (x != 0 || !m_current.leading) {
        CContentGenerator::MoveText(x, y);
        return false;
    }
    // The first line down by 12 is written as 0 -12 TD, which also makes 12 the leading. The next
    // one by 12 then finds it here and needs only T* or the operator that shows a string on the
    // next line.
    if (m_written.leading == -y) return true;
    MoveTextSettingLeading(x, y);
    m_written.leading = -y;
    return false;
}

// Whether the new matrix is the written one but for a move, and the move can be written without loss.
bool CContentGeneratorEx::FindDistance() {
    const BSE::CTransformMatrix& to = m_line.matrix;
    if (!m_line.written) return false;
    const BSE::CTransformMatrix& from = *m_line.written;
    // Compared exactly, since a move can't make up for even a small difference in scale or slant.
    if (to.a != from.a || to.b != from.b || to.c != from.c || to.d != from.d) return false;
    // Moves are measured in the units of the text, so the difference of the origins goes back
    // through the matrix without its origin. With a scale of 2 and origins at 700 and 676, the
    // difference of -24 becomes a move by -12. A matrix that can't be inverted allows no move.
    BSE::CTransformMatrix inverse{from.a, from.b, from.c, from.d, 0, 0};
    if (!inverse.Invert()) return false;
    double x = to.e - from.e;
    double y = to.f - from.f;
    inverse.TransformPoint(x, y);
    const BSE::CPoint written{ReadBack(x), ReadBack(y)};
    // A distance that loses digits when written would put the text beside its place, so the full
    // matrix is used for it.
    if (std::fabs(written.x - x) > 1e-9 || std::fabs(written.y - y) > 1e-9) return false;
    m_line.distance = written;
    return true;
}

} // namespace PDF
