// Widgets: the visible parts of form fields (ISO 32000-1, 12.5.6.19 and 12.7).
#pragma once

#include "pdf/annotations/annotation.h"
#include "pdf/annotations/numberformat.h"

namespace PDF {

class CAPGenerator;
enum class Quadding : int;

enum class FieldType : std::uint8_t { None, Button, Text, Choice, Signature };

// What the dictionary under MK says about the look of a widget (ISO 32000-1, table 189).
class CAppearanceCharacts : public CTypedObject {
public:
    using CTypedObject::CTypedObject;

    [[nodiscard]] int GetRotation() const; // 0, 90, 180 or 270
    [[nodiscard]] CObjectPtr GetCaption() const { return GetObject()["CA"]; }
    [[nodiscard]] CObjectPtr GetIcon() const { return GetObject()["I"]; }
    // How the caption stands to the icon; 0 for a caption alone.
    [[nodiscard]] int GetTextPosition() const { return GetObject()["TP"].GetInteger(); }
    // No colour when there is none.
    [[nodiscard]] CColorValue GetBackgroundColor() const;
    [[nodiscard]] CColorValue GetBorderColor() const;
};

class CWidgetAnnotation final : public CAnnotation {
public:
    using CAnnotation::CAnnotation;

    enum FieldFlags : std::uint32_t {
        eMultiline = 1 << 12,
        ePassword = 1 << 13,
        eRadio = 1 << 15,
        ePushbutton = 1 << 16,
        eCombo = 1 << 17,
        eFileSelect = 1 << 20,
        eComb = 1 << 24,
        eRichText = 1 << 25,
    };

    [[nodiscard]] FieldType GetFieldType() const;
    [[nodiscard]] std::uint32_t GetFieldFlags() const;
    [[nodiscard]] bool HasVariableText() const;
    // The widget's own entry, else that of its nearest ancestor among the fields, else that of the form.
    [[nodiscard]] CObjectPtr GetInheritableAttribute(std::string_view key) const;
    [[nodiscard]] CAppearanceCharacts GetAppearanceCharacts() const;

    // A button whose state names no appearance shows the one for its value.
    [[nodiscard]] std::string_view GetAppearanceState() const override;
    [[nodiscard]] CObjectPtr GetDefaultResources() const override;
    bool CreateAppearance() override;

    // The text of the appearance, without blanks.
    [[nodiscard]] std::u16string ReadAppearance() const;
    // An appearance with this text shows the value that the field has now. False when nobody can tell.
    [[nodiscard]] bool IsValueShownBy(std::u16string_view text) const;

private:
    struct CListItem {
        std::u16string text;
        bool isSelected;
    };

    // What they hand down isn't known then.
    [[nodiscard]] bool HasAncestorsOutOfReach() const;
    [[nodiscard]] CObjectPtr GetDefaultAppearance() const;
    // 0 unless the text has a cell for each character.
    [[nodiscard]] int GetCellCount() const;
    [[nodiscard]] bool HasList() const;
    [[nodiscard]] std::vector<CListItem> ReadList() const;
    // Nothing for what can't be shown on its own.
    [[nodiscard]] std::optional<std::u16string> ReadValue() const;
    [[nodiscard]] std::optional<std::u16string> ReadChoice() const;
    [[nodiscard]] CFormattedNumber FormatValue(const std::u16string& value) const;
    [[nodiscard]] std::size_t FindTopItem(const std::vector<CListItem>& items, double visibleItems) const;

    // The steps of CreateAppearance, in widgetappearance.cpp.
    bool CreateValueAppearance();
    bool CreateListAppearance();
    bool CreatePushbuttonAppearance();
    bool CreateCheckBoxAppearance();
    bool ShowText(const std::u16string& value, Quadding quadding,
                  const std::optional<CColorValue>& color = {});
    void DrawFrame(CAPGenerator& content, const CRect& box) const;
};

} // namespace PDF
