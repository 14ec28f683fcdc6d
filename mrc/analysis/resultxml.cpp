#include "mrc/analysis/resultxml.h"

#include "base/geometry.h"
#include "base/product.h"
#include "base/trace.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <map>
#include <numbers>
#include <span>

namespace TIFF {
namespace {

constexpr std::string_view kNamespace = KALVEX_WEB_ADDRESS "/ns/ocr/result#";
constexpr std::string_view kPrefix = "ocr";
constexpr int kVersion = 2;

constexpr std::array<std::string_view, 3> kFamilies = {"serif", "sans", "mono"};
constexpr std::array<std::string_view, 5> kStyles = {"barcode", "bold", "italic", "underline", "strikeout"};

std::string FormatNumbers(std::initializer_list<double> numbers) {
    std::string text;
    for (const double number : numbers) {
        char digits[32];
        const auto end = std::to_chars(digits, std::end(digits), number, std::chars_format::general, 6).ptr;
        if (!text.empty()) text += ' ';
        text.append(digits, end);
    }
    return text;
}

std::string FormatStyles(std::uint32_t styles) {
    std::string text;
    for (std::size_t i = 0; i < kStyles.size(); ++i)
        if (styles >> i & 1) text.append(text.empty() ? "" : " ").append(kStyles[i]);
    return text;
}

BSE::CRect ToRect(const CRegion& region) {
    return {double(region.left), double(region.top), double(region.right), double(region.bottom)};
}

BSE::CRect GetPageRect(const COCRPage& page) {
    const CPageDescription& content = page.deskewed ? *page.deskewed : page.description;
    return {0, 0, double(content.width), double(content.height)};
}

void AddAttribute(XML::CElement& to, std::string_view name, std::string_view value) {
    to.AppendAttribute({}, {}, name, value);
}

void AddBox(XML::CElement& to, const BSE::CRect& box) {
    AddAttribute(to, "bb", FormatNumbers({box.x1, box.y1, box.x2, box.y2}));
}

void AddMatrix(XML::CElement& to, const BSE::CTransformMatrix& m) {
    AddAttribute(to, "tf", FormatNumbers({m.a, m.b, m.c, m.d, m.e, m.f}));
}

void AddDescription(XML::CElement& to, const CPageDescription& page) {
    AddBox(to, {0, 0, double(page.width), double(page.height)});
    AddAttribute(to, "res", FormatNumbers({page.resolutionX, page.resolutionY}));
    if (!page.imageName.empty()) AddAttribute(to, "img", page.imageName);
}

// From the deskewed content to the page.
BSE::CTransformMatrix MakeContentMatrix(const CPageDescription& page, const CPageDescription& content) {
    BSE::CTransformMatrix matrix;
    BSE::CRect box{0, 0, double(page.width), double(page.height)};
    if (content.orientation != 0) {
        matrix.SetRotation(content.orientation, box);
        box.Transform(matrix);
        matrix.Invert();
    }
    matrix.Translate((box.x2 - box.x1) / 2, (box.y2 - box.y1) / 2);
    matrix.Rotate(-content.skew);
    matrix.Translate(-(content.width / 2.0), -(content.height / 2.0));
    return matrix;
}

struct CFont {
    std::string name;
    COCRText::Family family = COCRText::Family::Serif;
    std::uint32_t styles = 0;
    double size = 0;
};

// The first one of those that are met most often.
template <typename Get>
auto FindMostFrequent(const std::vector<COCRText>& texts, Get get) {
    std::map<std::decay_t<decltype(get(texts[0]))>, std::size_t> counts;
    for (const COCRText& text : texts)
        if (!text.IsBarcode()) ++counts[get(text)];
    std::decay_t<decltype(get(texts[0]))> found{};
    std::size_t most = 0;
    for (const COCRText& text : texts)
        if (!text.IsBarcode() && counts[get(text)] > most) most = counts[found = get(text)];
    return found;
}

CFont FindUsualFont(const std::vector<COCRText>& texts) {
    // Texts can add styles to inherited ones, but take none away.
    std::uint32_t styles = ~0u;
    for (const COCRText& text : texts)
        if (!text.IsBarcode()) styles &= text.fontStyles;
    return {FindMostFrequent(texts, [](const COCRText& text) { return text.fontName; }),
            FindMostFrequent(texts, [](const COCRText& text) { return text.fontFamily; }), styles,
            FindMostFrequent(texts, [](const COCRText& text) { return text.fontSize; })};
}

void AddUsualFont(XML::CElement& content, const CFont& font) {
    AddAttribute(content, "font-name", font.name);
    AddAttribute(content, "font-family", kFamilies[static_cast<std::size_t>(font.family)]);
    if (font.styles) AddAttribute(content, "font-styles", FormatStyles(font.styles));
    AddAttribute(content, "font-size", FormatNumbers({font.size}));
}

void AddBarcode(XML::CElement& content, const COCRText& text) {
    XML::CElement& barcode = content.AppendElement(kNamespace, kPrefix, "barcode");
    AddBox(barcode, ToRect(text.box));
    if (text.fontName.ends_with("Hex")) AddAttribute(barcode, "encoding", "hex");
    barcode.AppendText(text.text);
}

// From the text's own space, whose origin is the beginning of its baseline, to the page.
BSE::CTransformMatrix MakeTextMatrix(const COCRText& text, const BSE::CRect& page) {
    BSE::CTransformMatrix matrix;
    matrix.SetRotation(-text.orientation, page);
    BSE::CRect upright = ToRect(text.box);
    upright.Transform(matrix);
    matrix.Invert();
    matrix.Translate(upright.x1, text.baseline);
    return matrix;
}

void AddText(XML::CElement& content, const COCRText& text, const CFont& usual, const BSE::CRect& page) {
    XML::CElement& element = content.AppendElement(kNamespace, kPrefix, "text");
    BSE::CTransformMatrix matrix = MakeTextMatrix(text, page);
    AddMatrix(element, matrix);
    matrix.Invert();
    BSE::CRect box = ToRect(text.box);
    box.Transform(matrix);
    AddBox(element, box);
    if (text.fontName != usual.name) AddAttribute(element, "font-name", text.fontName);
    if (text.fontFamily != usual.family)
        AddAttribute(element, "font-family", kFamilies[static_cast<std::size_t>(text.fontFamily)]);
    if (text.fontStyles != usual.styles) AddAttribute(element, "font-styles", FormatStyles(text.fontStyles));
    if (text.fontSize != usual.size) AddAttribute(element, "font-size", FormatNumbers({text.fontSize}));
    element.AppendText(text.text);
}

XML::CElement& FillPage(XML::CElement& element, const COCRPage& page) {
    AddAttribute(element, "version", std::to_string(kVersion));
    AddDescription(element, page.description);
    XML::CElement& content = element.AppendElement(kNamespace, kPrefix, "page-content");
    if (page.deskewed) {
        AddMatrix(content, MakeContentMatrix(page.description, *page.deskewed));
        AddDescription(content, *page.deskewed);
    }
    if (!page.maskName.empty()) AddAttribute(content, "mask", page.maskName);
    const COCRResult& result = page.result;
    if (result.isBlank) AddAttribute(content, "blank-page", "true");

    const CFont usual = FindUsualFont(result.texts);
    if (!std::ranges::all_of(result.texts, &COCRText::IsBarcode)) AddUsualFont(content, usual);
    for (const COCRText& text : result.texts)
        text.IsBarcode() ? AddBarcode(content, text) : AddText(content, text, usual, GetPageRect(page));
    for (const CRegion& picture : result.pictures)
        AddBox(content.AppendElement(kNamespace, kPrefix, "image"), ToRect(picture));
    return element;
}

std::int32_t ToInt(double number) {
    constexpr double most = 1e9; // far beyond every page
    return std::isfinite(number) ? static_cast<std::int32_t>(std::lround(std::clamp(number, -most, most)))
                                 : 0;
}

CRegion ToRegion(const BSE::CRect& box) {
    return {ToInt(box.x1), ToInt(box.y1), ToInt(box.x2), ToInt(box.y2)};
}

class COcrXmlParser {
public:
    explicit COcrXmlParser(COCRPage& page) : m_page(page) {}

    bool ReadRoot(const XML::CElement& root);

private:
    // What elements hand down to those inside them.
    struct CState {
        BSE::CTransformMatrix matrix;
        CFont font;
    };

    bool ReadPage(const XML::CElement& element);
    bool ReadContent(const XML::CElement& element);
    bool ReadChildren(const XML::CElement& element, const CState& state);
    bool ReadObject(const XML::CElement& element, CState state);
    bool ReadText(const XML::CElement& element, const CState& state);
    bool ReadBarcode(const XML::CElement& element, const CState& state);

    COCRPage& m_page;
};

bool Fail(const char* message, std::string_view value = {}) {
    BSE::Trace(BSE::TraceSeverity::Error, "OCR XML", message, value);
    return false;
}

const std::string* FindValue(const XML::CElement& element, std::string_view name) {
    const XML::CAttr* attribute = element.GetAttributeNode({}, name);
    return attribute ? &attribute->GetValue() : nullptr;
}

// How many there are.
std::size_t ReadNumbers(std::string_view text, std::span<double> to) {
    for (std::size_t i = 0; i < to.size(); ++i) {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), to[i]);
        if (error != std::errc() || !std::isfinite(to[i])) return i;
        text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    }
    return to.size();
}

BSE::CRect ReadBox(const XML::CElement& element, const BSE::CTransformMatrix& matrix) {
    std::array<double, 4> numbers{};
    if (const std::string* value = FindValue(element, "bb")) ReadNumbers(*value, numbers);
    BSE::CRect box{numbers[0], numbers[1], numbers[2], numbers[3]};
    box.Transform(matrix);
    box.Normalize();
    return box;
}

CPageDescription ReadDescription(const XML::CElement& element) {
    CPageDescription page;
    const CRegion box = ToRegion(ReadBox(element, {}));
    page.width = static_cast<std::uint32_t>(box.GetWidth());
    page.height = static_cast<std::uint32_t>(box.GetHeight());
    std::array<double, 2> resolution{};
    if (const std::string* value = FindValue(element, "res")) ReadNumbers(*value, resolution);
    page.resolutionX = resolution[0];
    page.resolutionY = resolution[1];
    if (const std::string* value = FindValue(element, "img")) page.imageName = *value;
    return page;
}

bool CheckVersion(const XML::CElement& element) {
    const std::string* value = FindValue(element, "version");
    if (!value) return true;
    int version = 0;
    const auto [end, error] = std::from_chars(value->data(), value->data() + value->size(), version);
    if (error == std::errc() && end == value->data() + value->size() && version <= kVersion) return true;
    return Fail("Error parsing version: Invalid value '%s'.", *value);
}

// Further ones don't count.
const XML::CElement* FindOnlyChild(const XML::CElement& element, std::string_view name,
                                   const char* complaint) {
    const XML::CElement* found = nullptr;
    for (const XML::CElement* child : element.GetChildElements()) {
        if (!child->Is(element.GetNamespace(), name)) continue;
        if (found) {
            Fail(complaint);
            break;
        }
        found = child;
    }
    return found;
}

bool ReadMatrix(const XML::CElement& element, BSE::CTransformMatrix& matrix) {
    const std::string* value = FindValue(element, "tf");
    if (!value) return true;
    std::array<double, 6> n{};
    if (ReadNumbers(*value, n) < n.size())
        return Fail("Error parsing transform: 'tf' attribute has invalid format '%s'.", *value);
    matrix = {n[0], n[1], n[2], n[3], n[4], n[5]};
    return true;
}

bool ReadStyles(std::string_view value, std::uint32_t& styles) {
    while (!value.empty()) {
        const std::string_view word = value.substr(0, value.find(' '));
        const auto style = std::ranges::find(kStyles, word);
        if (style == kStyles.end() && !word.empty())
            return Fail("Error parsing font family: Invalid value '%s'.", word);
        if (!word.empty()) styles |= 1u << (style - kStyles.begin());
        value.remove_prefix(std::min(word.size() + 1, value.size()));
    }
    return true;
}

bool ReadFont(const XML::CElement& element, CFont& font) {
    if (const std::string* value = FindValue(element, "font-name")) font.name = *value;
    if (const std::string* value = FindValue(element, "font-size"))
        if (ReadNumbers(*value, {&font.size, 1}) == 0) return Fail("Error parsing font size '%s'.", *value);
    if (const std::string* value = FindValue(element, "font-family")) {
        const auto family = std::ranges::find(kFamilies, *value);
        if (family == kFamilies.end()) return Fail("Error parsing font family: Invalid value '%s'.", *value);
        font.family = static_cast<COCRText::Family>(family - kFamilies.begin());
    }
    const std::string* value = FindValue(element, "font-styles");
    return !value || ReadStyles(*value, font.styles);
}

bool ReadSkew(const XML::CElement& element, CPageDescription& content) {
    BSE::CTransformMatrix matrix;
    if (!ReadMatrix(element, matrix)) return false;
    switch (matrix.GetOrientation()) {
    case 1:
        content.orientation = 0;
        break;
    case 8:
        content.orientation = 90;
        break;
    case 3:
        content.orientation = 180;
        break;
    case 6:
        content.orientation = 270;
        break;
    default:
        return Fail("Error parsing transform: invalid orientation '%s'.",
                    std::to_string(matrix.GetOrientation()));
    }
    const double turned = matrix.GetRotationAngle() - content.orientation * std::numbers::pi / 180;
    content.skew = -std::remainder(turned, 2 * std::numbers::pi);
    return true;
}

bool COcrXmlParser::ReadRoot(const XML::CElement& root) {
    if (root.GetLocalName() == "page") return ReadPage(root);
    if (root.GetLocalName() != "document") return false;
    const XML::CElement* page =
        FindOnlyChild(root, "page", "More than one <page> found in <document> element.");
    if (!page) return Fail("Error parsing document: No <page> element found in <document> element.");
    return CheckVersion(root) && ReadPage(*page);
}

bool COcrXmlParser::ReadPage(const XML::CElement& element) {
    if (!CheckVersion(element)) return false;
    m_page.description = ReadDescription(element);
    const XML::CElement* content = FindOnlyChild(
        element, "page-content", "More than one <page-content> element found in <page> element.");
    return content ? ReadContent(*content)
                   : Fail("Error parsing page: No <page-content> element found in <page> element.");
}

bool COcrXmlParser::ReadContent(const XML::CElement& element) {
    if (element.GetAttributeNode({}, "bb")) {
        m_page.deskewed = ReadDescription(element);
        if (!ReadSkew(element, *m_page.deskewed)) return false;
    }
    if (const std::string* value = FindValue(element, "mask")) m_page.maskName = *value;
    if (const std::string* value = FindValue(element, "blank-page")) {
        if (*value != "true" && *value != "false")
            return Fail("Error parsing content: Cannot get content of 'blank-page' attribute.");
        m_page.result.isBlank = *value == "true";
    }
    CState state;
    return ReadFont(element, state.font) && ReadChildren(element, state);
}

bool COcrXmlParser::ReadChildren(const XML::CElement& element, const CState& state) {
    return std::ranges::all_of(element.GetChildElements(),
                               [&](const XML::CElement* child) { return ReadObject(*child, state); });
}

bool COcrXmlParser::ReadObject(const XML::CElement& element, CState state) {
    BSE::CTransformMatrix matrix;
    if (!ReadMatrix(element, matrix) || !ReadFont(element, state.font)) return false;
    state.matrix.Concat(matrix);
    if (element.GetLocalName() == "image") {
        m_page.result.pictures.push_back(ToRegion(ReadBox(element, state.matrix)));
        return true;
    }
    if (element.GetLocalName() == "group") return ReadChildren(element, state);
    if (element.GetLocalName() == "text") return ReadText(element, state);
    return element.GetLocalName() == "barcode" && ReadBarcode(element, state);
}

bool COcrXmlParser::ReadText(const XML::CElement& element, const CState& state) {
    COCRText text;
    text.text = element.GetTextContent();
    if (text.text.empty()) return true;
    text.fontName = state.font.name;
    text.fontFamily = state.font.family;
    text.fontStyles = state.font.styles;
    text.fontSize = state.font.size;
    text.orientation = ToInt(-state.matrix.GetRotationAngle() * 180 / std::numbers::pi);
    if (text.orientation < 0) text.orientation += 360;
    BSE::CTransformMatrix upright;
    upright.SetRotation(-text.orientation, GetPageRect(m_page));
    upright.Concat(state.matrix);
    text.baseline = ToInt(upright.f);
    text.box = ToRegion(ReadBox(element, state.matrix));
    m_page.result.texts.push_back(std::move(text));
    return true;
}

bool COcrXmlParser::ReadBarcode(const XML::CElement& element, const CState& state) {
    COCRText text;
    text.text = element.GetTextContent();
    text.fontName = "Barcode";
    if (const std::string* value = FindValue(element, "encoding")) {
        if (*value != "hex") return Fail("Error parsing barcode encoding: Invalid value '%s'.", *value);
        text.fontName += "Hex";
    }
    if (text.text.empty()) return true;
    text.fontSize = 11;
    text.fontFamily = COCRText::Family::Mono;
    text.fontStyles = COCRText::Barcode;
    text.box = ToRegion(ReadBox(element, state.matrix));
    text.baseline = text.box.bottom;
    m_page.result.texts.push_back(std::move(text));
    return true;
}

} // namespace

XML::CElement& WriteXml(XML::CDocument& document, const COCRPage& page) {
    return FillPage(document.AppendElement(kNamespace, kPrefix, "page"), page);
}

XML::CElement& WriteXml(XML::CElement& parent, const COCRPage& page) {
    return FillPage(parent.AppendElement(kNamespace, kPrefix, "page"), page);
}

bool LoadXml(BSE::IByteStream& input, COCRPage& page) {
    XML::CDocument document;
    if (!document.Parse(input) || !document.GetDocumentElement())
        return Fail("Error loading XML: XML parsing error.");
    return COcrXmlParser(page).ReadRoot(*document.GetDocumentElement());
}

} // namespace TIFF
