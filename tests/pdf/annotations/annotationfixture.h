// One annotation on the only page of a document.
#pragma once

#include "pdf/annotations/widget.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace PDF {

// The annotation is object 4; `more` begins with object 5.
class CFixture {
public:
    explicit CFixture(const std::string& annotation, const std::string& page = {},
                      std::vector<std::string> more = {}, const std::string& resources = "<</Form 1>>") {
        std::vector<std::string> objects{
            "<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(form)/DR " + resources + ">>>>", "<</Kids[3 0 R]>>",
            "<</Parent 2 0 R/Annots[4 0 R]" + page + ">>", "<<" + annotation + ">>"};
        objects.insert(objects.end(), more.begin(), more.end());
        EXPECT_TRUE(m_document.Open(MakeMemory(SpellFile(objects))));
        const CPage first = m_document.GetPage(1);
        m_annotation = CAnnotation::Create(m_document, first, first.GetObject()["Annots"][0]);
    }
    [[nodiscard]] CAnnotation& Get() { return *m_annotation; }
    [[nodiscard]] CWidgetAnnotation& GetWidget() { return dynamic_cast<CWidgetAnnotation&>(*m_annotation); }

private:
    CDocument m_document;
    CAnnotationPtr m_annotation;
};

inline const std::string kForm = "<</Length 0/Subtype/Form>>\nstream\n\nendstream";

// The content of a new appearance, without the white space at its end.
[[nodiscard]] inline std::string Draw(CAnnotation& annotation) {
    if (!annotation.CreateAppearance()) return "(can't be drawn)";
    std::string content = ReadText(annotation.GetAppearanceStream().GetDecodedStream());
    while (!content.empty() && std::isspace(static_cast<unsigned char>(content.back()))) content.pop_back();
    return content;
}

} // namespace PDF
