// Shows and copies documents from the command line, so that other programs can judge them:
//
//     doctool copy IN OUT [PASSWORD]
//     doctool pages IN [PASSWORD]    the page count; then the boxes and the rotation of each page
#include "base/unicode.h"
#include "pdf/document/documentcopier.h"
#include "tests/toolsupport.h"

#include <cstdio>
#include <string>

namespace {

using namespace PDF;

void PrintBox(const char* name, const CRect& box) {
    std::printf(" %s %.2f %.2f %.2f %.2f", name, box.x1, box.y1, box.x2, box.y2);
}

void PrintPages(CDocument& document) {
    std::printf("%d\n", document.GetPageCount());
    for (int i = 1; i <= document.GetPageCount(); ++i) {
        CPage page = document.GetPage(i);
        std::printf("%d", i);
        PrintBox("MediaBox", page.GetMediaBox());
        PrintBox("CropBox", page.GetCropBox());
        std::printf(" rot %d\n", page.GetRotate());
        page.Unload();
    }
}

} // namespace

int main(int argc, char** argv) {
    const std::string command = argc > 2 ? argv[1] : "";
    const int passwordAt = command == "copy" ? 4 : 3;
    if ((command != "copy" && command != "pages") || argc < passwordAt) {
        std::fprintf(stderr, "usage: doctool copy IN OUT [PASSWORD] | pages IN [PASSWORD]\n");
        return 2;
    }
    CErrorPrinter errors;
    CDocument document(&errors);
    const CTextString password(BSE::ToUtf16(argc > passwordAt ? argv[passwordAt] : ""));
    if (!document.Open(OpenFile(argv[2], BSE::FileMode::Read, &errors), password)) return 1;
    if (command == "pages") {
        PrintPages(document);
        return 0;
    }
    CDocument copy(&errors);
    const auto output = OpenFile(argv[3], BSE::FileMode::CreateReadWrite, &errors);
    return CDocumentCopier(document, copy).SaveAs(output) ? 0 : 1;
}
