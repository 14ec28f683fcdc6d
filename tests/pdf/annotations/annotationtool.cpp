// Copies documents after a look at their annotations, so that other programs can judge both:
//
//     annotationtool load IN OUT [PASSWORD]    asks every annotation everything; the copy is a plain one
//     annotationtool draw IN OUT [PASSWORD]    gives all annotations new appearances, as far as it can
#include "base/unicode.h"
#include "pdf/annotations/annotation.h"
#include "pdf/document/documentcopier.h"
#include "tests/toolsupport.h"

#include <cstdio>
#include <string>

namespace {

using namespace PDF;

void Print(const CAnnotation& annotation) {
    const CRect rect = annotation.GetRect();
    std::printf("%s [%g %g %g %g]%s%s%s %s", std::string(annotation.GetObject()["Subtype"].GetName()).c_str(),
                rect.x1, rect.y1, rect.x2, rect.y2, annotation.IsVisible() ? " visible" : "",
                annotation.IsPrinted() ? " printed" : "", annotation.GetAppearanceStream() ? " drawn" : "",
                std::string(annotation.GetAppearanceState()).c_str());
    if (const std::optional<CMatrix> m = annotation.GetAppearanceMatrix())
        std::printf(" at [%g %g %g %g %g %g]", m->a, m->b, m->c, m->d, m->e, m->f);
    std::printf(" %d colours, border %g\n", annotation.GetColor().GetCount(),
                annotation.GetBorderStyle().width);
}

void Draw(CAnnotation& annotation) {
    if (annotation.CreateAppearance()) return;
    std::printf("%s stays as it is\n", std::string(annotation.GetObject()["Subtype"].GetName()).c_str());
}

} // namespace

int main(int argc, char** argv) {
    const std::string command = argc > 3 ? argv[1] : "";
    if (command != "load" && command != "draw") {
        std::fprintf(stderr, "usage: annotationtool load|draw IN OUT [PASSWORD]\n");
        return 2;
    }
    CErrorPrinter errors;
    CDocument document(&errors);
    const CTextString password(BSE::ToUtf16(argc > 4 ? argv[4] : ""));
    if (!document.Open(OpenFile(argv[2], BSE::FileMode::Read, &errors), password)) return 1;
    for (int i = 1; i <= document.GetPageCount(); ++i) {
        const CPage page = document.GetPage(i);
        for (const CObjectPtr& entry : Elements(page.GetObject()["Annots"])) {
            const CAnnotationPtr annotation = CAnnotation::Create(document, page, entry);
            if (!annotation) continue;
            command == "draw" ? Draw(*annotation) : Print(*annotation);
        }
    }
    CDocument copy(&errors);
    const auto output = OpenFile(argv[3], BSE::FileMode::CreateReadWrite, &errors);
    return CDocumentCopier(document, copy).SaveAs(output) ? 0 : 1;
}
