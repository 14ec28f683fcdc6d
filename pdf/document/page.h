// Pages (ISO 32000-1, 7.7.3.3).
#pragma once

#include "pdf/core/values.h"
#include "pdf/document/typedobject.h"

namespace PDF {

// US Letter, for pages that don't say how large they are.
inline const CRect kDefaultPageBox{0, 0, 612, 792};

// A page dictionary with what it inherits from the page tree. Any of the questions may be put to no page.
class CPage : public CTypedObject {
public:
    using CTypedObject::CTypedObject;

    // The page's own entry, else that of its nearest ancestor.
    [[nodiscard]] static CObjectPtr GetInheritedAttribute(const CObjectPtr& page, std::string_view key);
    [[nodiscard]] CObjectPtr GetAttribute(std::string_view key) const {
        return GetInheritedAttribute(GetObject(), key);
    }

    // Never without an area: readers show such a page as large as one without a box.
    [[nodiscard]] CRect GetMediaBox() const;
    // The part of it inside the media box; upside down when there is none.
    [[nodiscard]] CRect GetCropBox() const;
    // As it stands there, not reduced.
    [[nodiscard]] int GetRotate() const { return GetAttribute("Rotate").GetInteger(); }

    [[nodiscard]] CObjectPtr GetResources() const { return GetAttribute("Resources"); }
    bool SetResources(const CObjectPtr& resources);
    [[nodiscard]] CObjectPtr GetOrCreateResources();

    // All content streams as one, decoded; null when there is none.
    [[nodiscard]] BSE::CByteStreamPtr GetContentStream() const {
        return GetContentStream(GetAttribute("Contents"));
    }
    [[nodiscard]] static BSE::CByteStreamPtr GetContentStream(const CObjectPtr& contents);

    // Drops the page from memory, unless it was changed or is being written.
    void Unload();
};

} // namespace PDF
