// Pages (ISO 32000-1, 7.7.3.3).
#pragma once

#include "pdf/core/values.h"
#include "pdf/document/semanticobject.h"

#include <vector>

namespace PDF {

class CDocument;

// US Letter, for pages that don't say how large they are.
inline const CRect kDefaultPageBox{0, 0, 612, 792};

// A page dictionary with what it inherits from the page tree. Any of the questions may be put to no page.
class CPage : public CTypedObject {
public:
    // Without a document there are no annotation wrappers.
    explicit CPage(CObjectPtr page = {}, CDocument* document = nullptr)
        : CTypedObject(std::move(page)), m_document(document) {}

    // The page's own entry, else that of its nearest ancestor.
    [[nodiscard]] static CObjectPtr GetInheritedAttribute(const CObjectPtr& page, std::string_view key);
    [[nodiscard]] CObjectPtr GetAttribute(std::string_view key) const {
        return GetInheritedAttribute(GetObject(), key);
    }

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

    // Null when there is none, or when nothing makes wrappers for it (see CDocument::SetAnnotationFactory).
    [[nodiscard]] CSemanticObject* GetAnnotation(int index) const;
    // Drops the page and its annotation wrappers from memory, unless it was changed or is being written.
    void Unload();

private:
    CDocument* m_document;
};

// The annotation wrappers of one page. The document makes and keeps them, see CDocument::GetPage.
class CPage_new final : public CSemanticObject {
public:
    CPage_new(CDocument& document, int number) : m_document(document), m_number(number) {}
    ~CPage_new() override;

    bool Load(const CObjectPtr& page) override;
    // Takes an empty array of annotations out of the page.
    CObjectPtr Store() override;

    [[nodiscard]] CDocument& GetDocument() const { return m_document; }
    // From 1.
    [[nodiscard]] int GetNumber() const { return m_number; }
    [[nodiscard]] CObjectPtr GetAnnotations() const { return GetObject()["Annots"]; }
    [[nodiscard]] CSemanticObject* GetAnnotation(int index);
    [[nodiscard]] int GetRotate() const { return CPage(GetObject()).GetRotate(); }

private:
    CDocument& m_document;
    int m_number;
    std::vector<CSemanticObjectPtr> m_wrappers; // by the place in the array, made when asked for
};

} // namespace PDF
