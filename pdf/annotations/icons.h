// Notes and attached files, which show an icon (ISO 32000-1, 12.5.6.4 and 12.5.6.15).
#pragma once

#include "pdf/annotations/markup.h"

namespace PDF {

// Shows a speech bubble if its name is Comment, and a sheet of paper for any other name or none.
class CTextAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;

    [[nodiscard]] bool IsOpen() const { return GetObject()["Open"].GetBoolean(); }
    [[nodiscard]] CTextString GetState() const { return CTextString(GetObject()["State"].GetString()); }
    // A note that has this entry is a state, which HasComment does not count as a comment.
    [[nodiscard]] CTextString GetStateModel() const {
        return CTextString(GetObject()["StateModel"].GetString());
    }
    bool CreateAppearance() override;
};

class CFileAttachmentAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;

    // Handed on as it stands: a file specification may be a plain string or a dictionary.
    [[nodiscard]] CObjectPtr GetFileSpecification() const { return GetObject()["FS"]; }
    bool CreateAppearance() override;
};

} // namespace PDF
