// Reads the content of all pages, to see what it costs:
//
//     contenttool parse IN [PASSWORD]
#include "base/streams/filestream.h"
#include "base/unicode.h"
#include "pdf/content/contentparser.h"
#include "pdf/document/documentcopier.h"

#include <cstdio>
#include <string>

namespace {

using namespace PDF;

class CPrinter final : public BSE::CErrorHandler {
    void Handle(BSE::CErrorPtr error) override {
        std::fprintf(stderr, "%08x %s\n", error->GetCode(), BSE::ToUtf8(error->GetMessage()).c_str());
    }
};

int Parse(CDocument& document) {
    bool isComplete = true;
    for (int number = 1; number <= document.GetPageCount(); ++number) {
        const CPage page = document.GetPage(number);
        const BSE::CByteStreamPtr content = page.GetContentStream();
        if (!content) continue;
        CContentParser parser(document, content, page.GetMediaBox(), page.GetRotate());
        CParserContext context(document, page.GetResources());
        isComplete = parser.Parse(context) && isComplete;
    }
    return isComplete ? 0 : 1;
}

} // namespace

int main(int count, char** arguments) {
    if (count < 3) return 2;
    CPrinter errors;
    errors.SetReportLevel(BSE::ReportLevel::Errors);
    const std::string password = count > 3 ? arguments[3] : "";
    CDocument document(&errors);
    const auto input =
        BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16(arguments[2]), BSE::FileMode::Read, &errors);
    if (!document.Open(input, CTextString(BSE::ToUtf16(password)))) return 1;
    return Parse(document);
}
