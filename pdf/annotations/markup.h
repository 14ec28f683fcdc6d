// What all markup annotations have (ISO 32000-1, 12.5.6.2).
#pragma once

#include "pdf/annotations/annotation.h"

namespace PDF {

// Carets, sounds and others that nothing here draws are of this class itself.
class CMarkupAnnotation : public CAnnotation {
public:
    using CAnnotation::CAnnotation;

    enum class ReplyType : std::uint8_t { None, Reply, Group };
    [[nodiscard]] ReplyType GetReplyType() const;
    // The annotation that this one answers or is grouped with; null for none.
    [[nodiscard]] CAnnotationPtr GetInReplyTo() const;

    // Of a member of a group these five are empty: the group's first annotation speaks for all.
    [[nodiscard]] CTextString GetTitle() const { return CTextString(GetOwnEntry("T").GetString()); }
    [[nodiscard]] CTextString GetSubject() const { return CTextString(GetOwnEntry("Subj").GetString()); }
    [[nodiscard]] CTextString GetRichContents() const { return ReadText(GetOwnEntry("RC")); }
    [[nodiscard]] CDate GetCreationDate() const { return CDate(GetOwnEntry("CreationDate")); }
    [[nodiscard]] CObjectPtr GetPopup() const { return GetOwnEntry("Popup"); }

    // Words that readers show beside the page, or on demand: neither as a text on it nor as a caption.
    [[nodiscard]] bool HasComment() const;

    [[nodiscard]] double GetOpacity() const; // 0 to 1
    [[nodiscard]] std::string GetIntent() const { return std::string(GetObject()["IT"].GetName()); }

    void SetColor(const CColorValue& color) override;

protected:
    // An appearance of its own size, whose upper left corner is that of the rectangle.
    bool SetIcon(const CObjectPtr& form);
    // No colour when there is none.
    [[nodiscard]] CColorValue GetInteriorColor() const { return CColorValue(GetObject()["IC"]); }
    // The rectangle without the margins that RD leaves around the drawing.
    [[nodiscard]] CRect GetInnerRect() const;
    // Of a line's two ends; empty names when there are none.
    [[nodiscard]] std::array<std::string_view, 2> GetLineEndings() const;
    // A number without a partner is left out.
    [[nodiscard]] std::vector<CPoint> ReadPoints(const CObjectPtr& array) const;

private:
    [[nodiscard]] CObjectPtr GetOwnEntry(std::string_view key) const;
};

} // namespace PDF
