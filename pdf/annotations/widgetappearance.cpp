// The appearances of form fields.
#include "base/trace.h"
#include "fonts/programs/standardfonts.h"
#include "pdf/annotations/defaultappearance.h"
#include "pdf/annotations/fieldtext.h"
#include "pdf/annotations/shapebox.h"
#include "pdf/annotations/widget.h"
#include "pdf/content/contentparser.h"

#include <algorithm>
#include <unordered_set>

namespace PDF {
namespace {

// In ZapfDingbats, in the middle of the box. Without a font size it takes up a share of that.
void DrawMark(CAPGenerator& content, CDocument& document, const CRect& box, char16_t mark, double fontSize,
              double share) {
    ITextFont& font = document.CreateStandardFont(*FindStandardFont(u"ZapfDingbats"));
    const double width = font.GetWidth(font.FindProgramCode(mark));
    // The smaller of a size by the height and one by the width of the mark. The box starts at the
    // origin, so x2 and y2 are its width and height. In a box of 20 by 10 with a share of 0.9, a
    // mark 0.5 wide gets min(9, 36) = 9. The floor of 0.1 keeps a mark without width from dividing
    // by zero.
    const double size =
        fontSize > 0 ? fontSize : std::min(share * box.y2, share * box.x2 / std::max(width, 0.1));
    content.SetFont(font, size);
    content.BeginText();
    content.SetTextPosition((box.x2 - width * size) / 2, (box.y2 - 0.65 * size) / 2);
    content.ShowText({&mark, 1}, {}, TTextInput::ProgramCodes);
    content.EndText();
}

// 0 and the control characters count as blanks too. The reader below and IsValueShownBy must drop
// the same characters, or equal texts would differ.
bool IsBlank(char16_t character) {
    return character <= u' ' || character == u'\xA0';
}

bool HasStreams(const CObjectPtr& dictionary) {
    for (const auto& [key, value] : Entries(dictionary))
        if (value.IsStream()) return true;
    return false;
}

// Collects the text of a field's appearance. Blanks may be gaps there, so they don't count.
class CAppearanceReader final : public CContentParser {
public:
    CAppearanceReader(CDocument& document, const CObjectPtr& form)
        : CContentParser(document, form.GetDecodedStream(), {}, 0) {}

    std::u16string text;

private:
    static constexpr std::size_t kMost = 100'000; // as good as never equal to a field's value

    // Text in forms that the content draws in turn isn't collected.
    void DoForm(std::string_view, const CObjectPtr&) override {}
    void ShowString(std::string_view codes) override {
        const CFont* const font = GetState().font;
        while (font && !codes.empty() && text.size() < kMost) {
            const CCharacterCode code = font->ReadCode(codes);
            codes.remove_prefix(static_cast<std::size_t>(code.length));
            const char16_t character = font->GetUnicode(font->GetCode(code));
            // A 0 is kept although IsBlank would drop it. IsValueShownBy takes each 0 out of the
            // expected text, so an appearance with such a code matches no value.
            if (character == 0 || !IsBlank(character)) text += character;
        }
    }
};

} // namespace

bool CWidgetAnnotation::CreateAppearance() {
    // Must come first: the steps below draw from entries such as V, DA and MaxLen, which the field
    // may inherit.
    if (HasAncestorsOutOfReach()) return false;
    switch (GetFieldType()) {
    case FieldType::Text:
    case FieldType::Choice:
        // A combo box, or a list without Opt, shows its value the way a text field does.
        return HasList() ? CreateListAppearance() : CreateValueAppearance();
    case FieldType::Button:
        return GetFieldFlags() & ePushbutton ? CreatePushbuttonAppearance() : CreateCheckBoxAppearance();
    default:
        return true;
    }
}

// Styled text has an appearance that nothing here can draw.
bool CWidgetAnnotation::CreateValueAppearance() {
    const std::optional<std::u16string> value = ReadValue();
    const bool hasStyles = GetFieldType() == FieldType::Text && (GetFieldFlags() & eRichText) &&
                           !GetInheritableAttribute("DS").GetString().IsEmpty();
    // An empty value passes even with styles, since only the frame is left to draw. No value means
    // that ReadValue couldn't tell, which isn't the same as empty.
    if (!value || (hasStyles && !value->empty())) return false;
    const CFormattedNumber shown = FormatValue(*value);
    return ShowText(shown.text, static_cast<Quadding>(GetInheritableAttribute("Q").GetInteger()),
                    shown.color);
}

std::optional<std::u16string> CWidgetAnnotation::ReadValue() const {
    if (GetFieldType() == FieldType::Choice) return ReadChoice();
    const CObjectPtr value = GetInheritableAttribute("V");
    if (value && !value.IsString() && !value.IsStream()) return std::nullopt;
    std::u16string text = ReadText(value).GetUnicode();
    // One asterisk for each UTF-16 unit. IsValueShownBy gets its value from here too, so it
    // compares with asterisks as well.
    if (GetFieldFlags() & ePassword) text.assign(text.size(), u'*');
    return text;
}

bool CWidgetAnnotation::CreateListAppearance() {
    constexpr double kUsualSize = 12;
    constexpr double kLineHeight = 1.15; // in font sizes
    const CColorValue kSelected{0.6, 0.75686, 0.8549};
    const int rotation = GetAppearanceCharacts().GetRotation();
    const CRect box = GetUprightBox(GetRect(), rotation);
    CDefaultAppearance look(GetDocument(), GetDefaultAppearance());
    const double fontSize = look.GetFontSize() > 0 ? look.GetFontSize() : kUsualSize;
    const double height = kLineHeight * fontSize;

    CAPGenerator content(GetDocument(), box, GetTurn(rotation));
    DrawFrame(content, box);
    CRect line = GetTextBox(box, GetBorderStyle());
    // Kept apart because the loop overwrites line.y1 with the lower edge of each item.
    const double bottom = line.y1;
    const std::vector<CListItem> items = ReadList();
    for (std::size_t i = FindTopItem(items, (line.y2 - bottom) / height); i < items.size(); ++i) {
        line.y1 = line.y2 - height;
        const std::u16string text = CFieldText::CleanUp(items[i].text);
        ITextFont* const font = look.FindFont(text);
        // SetAppearanceStream hasn't run yet, so a text without a font leaves the widget's
        // appearance as it was.
        if (!font) return false;
        // The bar goes first so that the text lies on it. It changes the fill colour, so that of
        // the text must be set again for each item.
        if (items[i].isSelected) {
            content.SetFillColor(kSelected);
            content.Rectangle(line.x1, line.y1, line.x2 - line.x1, height);
            content.Fill();
        }
        content.SetFillColor(look.GetColor());
        CFieldText(*font, text).DrawLine(content, line, fontSize, Quadding::Left);
        line.y2 = line.y1;
        // Checked after drawing, so the last item may reach below the box. With 50 of room and
        // lines of 13.8, four items are drawn, the last one 5.2 too low.
        if (line.y2 <= bottom) break;
    }
    return SetAppearanceStream(content.FinishForm());
}

std::vector<CWidgetAnnotation::CListItem> CWidgetAnnotation::ReadList() const {
    const CObjectPtr value = GetInheritableAttribute("V");
    std::unordered_set<std::u16string> selected;
    if (value.IsString() || value.IsStream()) selected.insert(ReadText(value).GetUnicode());
    for (const CObjectPtr& text : Elements(value)) selected.insert(ReadText(text).GetUnicode());
    std::vector<CListItem> items;
    for (const CObjectPtr& option : Elements(GetInheritableAttribute("Opt"))) {
        const bool isPair = option.IsArray(); // of the field's value and what people see
        // The text comes from the second entry of a pair, but the first decides about the
        // selection: with V (DE), the option [(DE) (Germany)] gives a selected "Germany". Options
        // with equal values are selected together.
        items.push_back({ReadText(isPair ? option[1] : option).GetUnicode(),
                         selected.contains(ReadText(isPair ? option[0] : option).GetUnicode())});
    }
    return items;
}

// The one that was at the top; or the first selected one, if that wouldn't be seen.
std::size_t CWidgetAnnotation::FindTopItem(const std::vector<CListItem>& items, double visibleItems) const {
    const auto count = static_cast<double>(items.size());
    // Clamping keeps the iterators inside the items when TI is negative or too large, and also
    // when there are no items.
    const double top = std::clamp<double>(GetInheritableAttribute("TI").GetInteger(), 0, count);
    const auto first = items.begin() + static_cast<std::ptrdiff_t>(top);
    // The fraction is dropped, so an item that is only partly visible counts as unseen. With TI 5
    // and 7.1 visible items, a selected item 6 leaves the top at 5; item 15, if it alone is
    // selected, becomes the top itself.
    const auto last = first + static_cast<std::ptrdiff_t>(std::clamp(visibleItems, 0.0, count - top));
    if (std::ranges::any_of(first, last, &CListItem::isSelected)) return static_cast<std::size_t>(top);
    const auto selected = std::ranges::find(items, true, &CListItem::isSelected);
    return static_cast<std::size_t>((selected == items.end() ? first : selected) - items.begin());
}

std::optional<std::u16string> CWidgetAnnotation::ReadChoice() const {
    CObjectPtr value = GetInheritableAttribute("V");
    if (value.IsArray()) {
        if (value.GetSize() > 1) return std::nullopt;
        value = value[0];
    }
    // The field's value may be another one than people see.
    for (const CObjectPtr& option : Elements(GetInheritableAttribute("Opt"))) {
        constexpr std::size_t kComparedAtOnce = 64; // bytes
        // Bounds the work for long values and many options: a value of 200 bytes costs 200 / 64 +
        // 1 = 4 for each option. Once the charge is refused, the value counts as unknown.
        if (!Charge(value.GetString().GetLength() / kComparedAtOnce + 1)) return std::nullopt;
        // Only pairs can translate a value. When none matches, the value itself is shown.
        if (option.GetSize() != 2 || !value || option[0].GetString() != value.GetString()) continue;
        value = option[1];
        break;
    }
    return ReadText(value).GetUnicode();
}

// Any other script leaves the value as it is.
CFormattedNumber CWidgetAnnotation::FormatValue(const std::u16string& value) const {
    const CObjectPtr format = GetInheritableAttribute("AA")["F"];
    if (value.empty() || !format["S"].IsName("JavaScript")) return {value, {}};

    const std::u16string script = ReadText(format["JS"]).GetUnicode();
    // Only the first line of the script is read; without a line break find_first_of gives npos and
    // substr takes it whole. For a script that FormatNumber can't follow, the value is shown
    // unformatted.
    if (const auto number = FormatNumber(value, script.substr(0, script.find_first_of(u"\r\n"))))
        return *number;
    BSE::Trace(BSE::TraceSeverity::Information, "PDF Annotation",
               "Unable to perform JavaScript formatting action for Widget annotation.");
    return {value, {}};
}

bool CWidgetAnnotation::HasList() const {
    return GetFieldType() == FieldType::Choice && !(GetFieldFlags() & eCombo) &&
           GetInheritableAttribute("Opt");
}

std::u16string CWidgetAnnotation::ReadAppearance() const {
    CAppearanceReader reader(GetDocument(), GetAppearanceStream());
    const CObjectPtr resources = GetAppearanceStream()["Resources"];
    // The fonts that turn codes into characters come from the resources, so a form without its own
    // needs the defaults.
    CParserContext context(GetDocument(), resources ? resources : GetDefaultResources());
    (void)reader.Parse(context);
    return std::move(reader.text);
}

// Most programs store values as they have formatted them. Text from right to left is shown in the order in
// which it is seen.
bool CWidgetAnnotation::IsValueShownBy(std::u16string_view text) const {
    // The appearance of a list holds many options, so its text can't tell which one is selected.
    const std::optional<std::u16string> value = HasList() ? std::nullopt : ReadValue();
    if (!value) return false;
    std::u16string expected = FormatValue(*value).text;
    std::erase_if(expected, IsBlank);
    // The reversed order counts only where CanLayOut refuses the text: "cba" then also shows
    // "abc". Both comparisons need equal lengths.
    return text == expected || (!CFieldText::CanLayOut(expected) &&
                                std::equal(text.begin(), text.end(), expected.rbegin(), expected.rend()));
}

bool CWidgetAnnotation::CreatePushbuttonAppearance() {
    const CAppearanceCharacts characts = GetAppearanceCharacts();
    const CTextString caption = ReadText(characts.GetCaption());
    // An icon can't be drawn here, so the method fails when one would be seen. With TP 0 the
    // caption stands alone and the icon doesn't matter, unless the caption is empty.
    const bool showsIcon = characts.GetIcon() && (characts.GetTextPosition() != 0 || caption.IsEmpty());
    return !showsIcon && ShowText(caption.GetUnicode(), Quadding::Center);
}

bool CWidgetAnnotation::CreateCheckBoxAppearance() {
    const std::string_view state = GetAppearanceState();
    const bool isOn = !state.empty() && state != "Off";
    if (!ChargeAppearances()) return false;
    // Most check boxes have an appearance for being on alone, and show nothing when they are off.
    if (!isOn && HasStreams(GetObject()["AP"]["N"])) return true;

    const CAppearanceCharacts characts = GetAppearanceCharacts();
    const CRect box = GetUprightBox(GetRect(), characts.GetRotation());
    CAPGenerator content(GetDocument(), box, GetTurn(characts.GetRotation()));
    DrawFrame(content, box);
    if (isOn) {
        const bool isRadio = (GetFieldFlags() & eRadio) != 0;
        const CTextString caption = ReadText(characts.GetCaption());
        // The first character of the caption is a code in ZapfDingbats, not a letter to be read.
        // There l is a filled circle and 4 a check mark.
        const char16_t mark = !caption.IsEmpty() ? caption[0] : isRadio ? u'l' : u'4';
        const CDefaultAppearance look(GetDocument(), GetDefaultAppearance());
        content.SetFillColor(look.GetColor());
        DrawMark(content, GetDocument(), box, mark, look.GetFontSize(), isRadio ? 0.5 : 0.9);
    }
    return SetAppearanceStream(content.FinishForm());
}

CObjectPtr CWidgetAnnotation::GetDefaultAppearance() const {
    const CObjectPtr operators = GetInheritableAttribute("DA");
    // The size of 0 leaves the choice to the code that draws: 12 for lists, a share of the box for
    // marks.
    return operators.IsString() ? operators : Make<CStringObject>("/Helv 0 Tf 0 g");
}

bool CWidgetAnnotation::ShowText(const std::u16string& value, Quadding quadding,
                                 const std::optional<CColorValue>& color) {
    const std::u16string text = CFieldText::CleanUp(value);
    CDefaultAppearance look(GetDocument(), GetDefaultAppearance());
    ITextFont* const font = look.FindFont(text);
    if (!font) return false;

    const int rotation = GetAppearanceCharacts().GetRotation();
    const CRect box = GetUprightBox(GetRect(), rotation);
    CAPGenerator content(GetDocument(), box, GetTurn(rotation));
    DrawFrame(content, box);
    // An empty value still stores a stream with the frame alone, which takes the place of one that
    // shows an older value.
    if (!text.empty()) {
        const std::uint32_t flags = GetFieldFlags();
        const int cells = GetCellCount();
        const CFieldText layout(*font, text);
        const CRect inner = GetTextBox(box, GetBorderStyle());
        content.SetFillColor(color.value_or(look.GetColor()));
        content.BeginMarkedContent("Tx", {});
        // Comb text is laid out in the whole box, not the inner one, because DrawFrame divides the
        // whole box into cells too.
        if (flags & eMultiline)
            layout.DrawParagraphs(content, inner, look.GetFontSize(), quadding);
        else if (cells > 0)
            layout.DrawComb(content, box, look.GetFontSize(), cells);
        else
            layout.DrawLine(content, inner, look.GetFontSize(), quadding);
        content.EndMarkedContent();
    }
    return SetAppearanceStream(content.FinishForm());
}

void CWidgetAnnotation::DrawFrame(CAPGenerator& content, const CRect& box) const {
    const CAppearanceCharacts characts = GetAppearanceCharacts();
    const CColorValue borderColor = characts.GetBorderColor();
    const CColorValue background = characts.GetBackgroundColor();
    if (borderColor.GetCount() == 0 && background.GetCount() == 0) return;

    const CBorderStyle border = GetBorderStyle();
    // A stroke lies half on each side of its path, so the path moves in by half the width. In a
    // box 100 wide, a border of 2 runs from 1 to 99 and covers 0 to 100.
    const CRect frame = borderColor.GetCount() > 0 ? Grow(box, -border.width / 2) : box;
    content.SetFillColor(background);
    content.SetStrokeColor(borderColor);
    content.SetBorder(border);
    const std::uint32_t flags = GetFieldType() == FieldType::Button ? GetFieldFlags() : 0;
    if ((flags & eRadio) && !(flags & ePushbutton)) {
        content.Circle(box.x2 / 2, box.y2 / 2, std::min(frame.x2 - frame.x1, frame.y2 - frame.y1) / 2);
        content.ClosePath();
    } else {
        content.Rectangle(frame.x1, frame.y1, frame.x2 - frame.x1, frame.y2 - frame.y1);
    }
    content.Paint();

    // Dividers between the cells of a comb need a visible border. With 4 cells in a box 100 wide
    // they stand at 25, 50 and 75; the edges belong to the frame.
    const int cells = borderColor.GetCount() > 0 && border.width > 0 ? GetCellCount() : 0;
    for (int i = 1; i < cells; ++i) {
        content.MoveTo(box.x2 * i / cells, box.y1);
        content.LineTo(box.x2 * i / cells, box.y2);
    }
    if (cells > 1) content.Stroke();
}

// ISO 32000-1, table 228.
int CWidgetAnnotation::GetCellCount() const {
    constexpr int kMost = 10000;
    // The comb flag counts only while the other three are clear. The cap bounds the loop over the
    // dividers in DrawFrame; with a MaxLen of 0 or less, ShowText draws an ordinary line.
    const bool isComb = GetFieldType() == FieldType::Text &&
                        (GetFieldFlags() & (eComb | eMultiline | ePassword | eFileSelect)) == eComb;
    return isComb ? std::min(GetInheritableAttribute("MaxLen").GetInteger(), kMost) : 0;
}

} // namespace PDF
