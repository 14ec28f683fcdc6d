// Reads the content of all pages, and writes it again:
//
//     contenttool parse IN [PASSWORD]
//     contenttool copy IN OUT [PASSWORD]       the document with all of its content generated anew
//     contenttool compare IN OUT [PASSWORD]    the same; prints how large the content was and is, both
//                                              compressed by this library
#include "base/unicode.h"
#include "pdf/content/contentcopier.h"
#include "pdf/core/filterfactory.h"
#include "pdf/document/documentcopier.h"
#include "tests/toolsupport.h"

#include <cstdio>
#include <string>
#include <vector>

namespace {

using namespace PDF;

// Reads the content of a document's pages and, for copy and compare, generates it anew in a second
// document. main either runs Parse over the pages or starts CContentRewriter through SaveAs.
// CopyPage rewrites a page's content into m_content before the base class copies the page,
// DictEntry then puts the result in place of the old entries, and Indirect does the same for
// forms. Content that can't be rewritten passes through as it was. For compare, old and new
// content go through the same Flate encoder, so that the two sums differ only by the content.
std::int64_t GetCompressedSize(const BSE::CByteStreamPtr& data) {
    const auto target = BSE::MakeObject<BSE::CMemoryStream>();
    CObjectPtr parameters;
    const BSE::CByteStreamPtr encoder = CreateEncodeFilter(target, "FlateDecode", {}, parameters);
    data->Rewind();
    encoder->CopyFrom(data.Get(), BSE::kToEnd);
    encoder->Finish();
    return target->GetLength();
}

// What is written again, with the resources that it uses.
struct CContent {
    CObjectPtr resources;
    BSE::CByteStreamPtr data; // null when the content can't be read: it's left as it is
};

// Forms, patterns and glyphs of Type 3 fonts without resources of their own use those of the page.
bool IsShared(const CObjectPtr& resources) {
    // One entry without resources is enough to keep the whole dictionary, as the names that its
    // content uses aren't known here. Only tiling patterns (PatternType 1) and Type 3 fonts have
    // content that could use such names.
    for (const std::string_view category : {"XObject", "Pattern", "Font"}) {
        const CObjectPtr entries = resources[category];
        for (const auto& [name, object] : Entries(entries)) {
            const bool hasContent = object["Subtype"].IsName("Form") || object["Subtype"].IsName("Type3") ||
                                    object["PatternType"].GetInteger() == 1;
            if (hasContent && !object["Resources"]) return true;
        }
    }
    return false;
}

class CContentRewriter final : public CDocumentCopier {
public:
    CContentRewriter(CDocument& input, CDocument& output, bool measures)
        : CDocumentCopier(input, output), m_measures(measures) {}
    [[nodiscard]] std::int64_t GetOldSize() const { return m_oldSize; }
    [[nodiscard]] std::int64_t GetNewSize() const { return m_newSize; }

protected:
    bool CopyPage(int number) override {
        const CPage page = GetInput().GetPage(number);
        // Must be set before the base class copies the page: DictEntry recognizes the page's own
        // dictionary by it.
        m_page = page.GetObject();
        m_content = Rewrite(page.GetContentStream(), page.GetResources(), page.GetMediaBox(), false);
        return CDocumentCopier::CopyPage(number);
    }

    // Replaces entries of the current page's dictionary only; the same keys elsewhere, and those
    // of a page whose content couldn't be rewritten, go to the base class.
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override {
        if (dictionary == m_page && m_content.data && key == "Resources") return m_content.resources;
        if (dictionary != m_page || !m_content.data || key != "Contents")
            return CDocumentCopier::DictEntry(dictionary, key, value);
        // Whether the page had one content stream or an array of them, a single new stream takes
        // their place.
        const CIndirectPtr stream = GetTarget().NewObject();
        stream->SetValueObject(Make<CDictionaryObject>());
        stream->Encode(m_content.data, "FlateDecode", {});
        return stream;
    }

    CObjectPtr Indirect(const CObjectPtr& object) override {
        // A form without resources is copied unchanged: its names refer to the page's resources,
        // which IsShared makes Rewrite keep whole.
        if (!object["Subtype"].IsName("Form") || !object["Resources"])
            return CDocumentCopier::Indirect(object);
        // The form is entered into the map before its content is read. A form that is met again,
        // even from within itself, thus gets the object made the first time and isn't rewritten
        // twice.
        const auto [mapped, isNew] = GetTarget().GetCopyMap().MapObject(&GetSource(), object.GetObjNumber());
        if (!isNew) return mapped;
        const CContent content =
            Rewrite(object.GetDecodedStream(), object["Resources"], CRect(object["BBox"]), true);
        const CIndirectPtr form = mapped.GetIndirect();
        CObjectLock lock(form);
        // Sets the whole dictionary, so the new resources and data have to come after it.
        form->SetValueObject(Copy(object.GetDirect()));
        if (content.data) {
            form.AddEntry("Resources", content.resources);
            form->Encode(content.data, "FlateDecode", {});
        } else {
            // The old stream is taken over still encoded, which fits the filter entries copied
            // with the dictionary.
            form->SetStreamObject(object.GetIndirect()->GetStreamObject());
        }
        lock.Release();
        form->Store();
        return form;
    }

private:
    // Returns a CContent with null data if there is nothing to read or if parsing or finishing
    // fails; the callers then keep the old content.
    CContent Rewrite(const BSE::CByteStreamPtr& data, const CObjectPtr& resources, const CRect& box,
                     bool isForm) {
        if (!data.IsValid()) return {};
        CContent content{Make<CDictionaryObject>(), BSE::MakeObject<BSE::CMemoryStream>()};
        if (IsShared(resources)) {
            content.resources = CObjectCopier::Dictionary(resources);
        } else {
            if (const CObjectPtr objects = resources["XObject"])
                content.resources.AddEntry("XObject", Copy(objects));
            // Operators never name these three spaces. They silently replace the device spaces, so
            // colours could change if they were left behind.
            const CObjectPtr spaces = Make<CDictionaryObject>();
            for (const std::string_view name : {"DefaultGray", "DefaultRGB", "DefaultCMYK"})
                if (const CObjectPtr space = resources["ColorSpace"][name])
                    spaces.AddEntry(name, Copy(space));
            if (spaces.GetSize() > 0) content.resources.AddEntry("ColorSpace", spaces);
        }
        CContentCopier copier(GetInput(), data, box, 0, GetOutput(), *this);
        if (isForm) copier.SetForm();
        copier.SetTarget(content.resources, content.data);
        CParserContext context(GetInput(), resources);
        // Finish runs only after a complete parse, and the half-written target of a failed one is
        // dropped.
        if (!copier.Parse(context) || !copier.Finish()) return {};
        // Counted only after success, so content that is left as it is adds to neither sum.
        if (m_measures) {
            m_oldSize += GetCompressedSize(data);
            m_newSize += GetCompressedSize(content.data);
        }
        // Writing, and measuring too, leave the stream at its end, while the callers encode it
        // from the start.
        content.data->Rewind();
        return content;
    }

    CObjectPtr m_page;
    CContent m_content; // of m_page
    bool m_measures;
    std::int64_t m_oldSize = 0;
    std::int64_t m_newSize = 0;
};

int Parse(CDocument& document) {
    bool isComplete = true;
    for (int number = 1; number <= document.GetPageCount(); ++number) {
        const CPage page = document.GetPage(number);
        const BSE::CByteStreamPtr content = page.GetContentStream();
        if (!content) continue;
        CContentParser parser(document, content, page.GetMediaBox(), page.GetRotate());
        CParserContext context(document, page.GetResources());
        // Parse stands on the left of && so that the pages after a faulty one are still read and
        // their errors printed. Once false, the result stays false, and the exit code is 1.
        isComplete = parser.Parse(context) && isComplete;
    }
    return isComplete ? 0 : 1;
}

} // namespace

int main(int count, char** arguments) {
    const std::string_view command = count > 2 ? arguments[1] : "";
    // The password's index is also the least argument count: parse needs the program, the command
    // and IN, which makes 3; the other two also need OUT, which makes 4.
    const int passwordAt = command == "parse" ? 3 : 4;
    if ((command != "parse" && command != "copy" && command != "compare") || count < passwordAt) {
        std::fputs("usage: contenttool parse IN [PASSWORD] | copy|compare IN OUT [PASSWORD]\n", stderr);
        return 2;
    }
    CErrorPrinter errors;
    errors.SetReportLevel(BSE::ReportLevel::Errors);
    const BSE::CByteStreamPtr input = OpenFile(arguments[2], BSE::FileMode::Read, &errors);
    const CTextString password(BSE::ToUtf16(count > passwordAt ? arguments[passwordAt] : ""));
    CDocument document(&errors);
    if (!document.Open(input, password)) return 1;
    if (command == "parse") return Parse(document);
    CDocument copy(&errors);
    CContentRewriter rewriter(document, copy, command == "compare");
    if (!rewriter.SaveAs(OpenFile(arguments[3], BSE::FileMode::CreateReadWrite, &errors))) return 1;
    // The sums grow while SaveAs copies pages and forms, so they are complete only here.
    if (command == "compare")
        std::printf("%lld %lld\n", static_cast<long long>(rewriter.GetOldSize()),
                    static_cast<long long>(rewriter.GetNewSize()));
    return 0;
}
