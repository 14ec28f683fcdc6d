/*
 * Reads the properties of form fields from their widgets. Type, flags and value may stand in the
 * widget, in one of its ancestors or in the form itself, so the methods that need them go through
 * one lookup that climbs the hierarchy up to a limit. The appearance state builds on this: if the
 * stored state of a check box or radio button names no appearance, it is derived from the field's
 * value.
 */
#include "pdf/annotations/widget.h"

#include "base/trace.h"
#include "pdf/annotations/shapebox.h"

#include <algorithm>

namespace PDF {
namespace {

// Damaged forms have fields that are their own ancestors.
constexpr int kDeepestField = 100;

// Gray, RGB or CMYK; any other count, or something that is no array, gives an empty color.
CColorValue ReadColor(const CObjectPtr& array) {
    const int components = array.IsArray() ? array.GetSize() : 0;
    return components == 1 || components == 3 || components == 4 ? CColorValue(array) : CColorValue();
}

} // namespace

int CAppearanceCharacts::GetRotation() const {
    // -90 becomes 270, and 45 becomes 0.
    return NormalizeRotation(GetObject()["R"].GetInteger());
}

CColorValue CAppearanceCharacts::GetBackgroundColor() const {
    return ReadColor(GetObject()["BG"]);
}

CColorValue CAppearanceCharacts::GetBorderColor() const {
    return ReadColor(GetObject()["BC"]);
}

// The nearest value wins: first the widget's own, then those of its ancestors, and last the form's
// default, which is also asked after a loop was found.
CObjectPtr CWidgetAnnotation::GetInheritableAttribute(std::string_view key) const {
    CObjectPtr field = GetObject();
    for (int depth = 0; field; ++depth) {
        if (const CObjectPtr value = field[key]) return value;
        // The field at this depth has been asked already, so 101 are asked in all.
        if (depth == kDeepestField) {
            BSE::Trace(BSE::TraceSeverity::Error, "PDF Annotation", "Loop in form field hierarchy detected.");
            break;
        }
        field = field["Parent"];
    }
    return GetDocument().GetAcroForm()[key];
}

// In a ring of ancestors all have been asked.
bool CWidgetAnnotation::HasAncestorsOutOfReach() const {
    std::vector<CObjectPtr> fields;
    for (CObjectPtr field = GetObject(); field; field = field["Parent"]) {
        if (std::ranges::find(fields, field) != fields.end()) return false;
        // Here 101 different fields are listed and one more exists, which GetInheritableAttribute
        // doesn't reach.
        if (std::ssize(fields) > kDeepestField) return true;
        fields.push_back(field);
    }
    return false;
}

FieldType CWidgetAnnotation::GetFieldType() const {
    const std::string_view name = GetInheritableAttribute("FT").GetName();
    if (name == "Btn") return FieldType::Button;
    if (name == "Tx") return FieldType::Text;
    if (name == "Ch") return FieldType::Choice;
    if (name == "Sig") return FieldType::Signature;
    return FieldType::None;
}

std::uint32_t CWidgetAnnotation::GetFieldFlags() const {
    return static_cast<std::uint32_t>(GetInheritableAttribute("Ff").GetInteger());
}

bool CWidgetAnnotation::HasVariableText() const {
    const FieldType type = GetFieldType();
    return type == FieldType::Text || type == FieldType::Choice;
}

CAppearanceCharacts CWidgetAnnotation::GetAppearanceCharacts() const {
    return CAppearanceCharacts(GetObject()["MK"]);
}

std::string_view CWidgetAnnotation::GetAppearanceState() const {
    const std::string_view state = CAnnotation::GetAppearanceState();
    const CObjectPtr appearances = GetObject()["AP"]["N"];
    // Off needs no appearance.
    if (state == "Off" || appearances.IsStream() || appearances[state].IsStream()) return state;
    // What follows is for check boxes and radio buttons; pushbuttons keep no value.
    if (GetFieldType() != FieldType::Button || (GetFieldFlags() & ePushbutton)) return state;

    const std::string_view value = GetInheritableAttribute("V").GetName();
    // Of several buttons only their appearances would tell which one the value stands for.
    const bool isAlone = GetObject()["V"] || GetObject()["Parent"]["Kids"].GetSize() <= 1;
    // Without appearances nothing can be checked, so a stored state is taken as it is.
    if (!appearances) return !state.empty() ? state : isAlone ? value : "Off";
    // With the value "Yes" and a state that has no appearance, the result is "Yes" if there is an
    // appearance of that name, else "Off".
    const bool isOn = !value.empty() && (state == value || appearances[value].IsStream());
    return isOn ? value : "Off";
}

CObjectPtr CWidgetAnnotation::GetDefaultResources() const {
    const CObjectPtr resources = GetObject()["DR"];
    return resources ? resources : CAnnotation::GetDefaultResources();
}

} // namespace PDF
