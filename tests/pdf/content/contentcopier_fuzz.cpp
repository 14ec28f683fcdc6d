// Writes damaged content again: the copy must paint what the original paints.
#include "pdf/content/contentcopier.h"
#include "tests/pdf/content/paintings.h"

#include <cstdio>
#include <cstdlib>

namespace {

// Parses the content with a recorder and hands over the paintings it gathered. Parsing has to
// succeed however damaged the content is, so a failure aborts and counts as a finding.
std::vector<CPainting> ListPaintings(CTestDocument& document, const PDF::CObjectPtr& resources,
                                     std::string_view content) {
    CPaintingRecorder recorder(document, content);
    PDF::CParserContext context(document, resources);
    if (!recorder.Parse(context)) std::abort();
    return std::move(recorder.paintings);
}

// Only the text of the copy is returned. The dictionary that receives the copied resources is
// dropped, so the copy is later read with the original resources and its names have to be the same
// as before.
std::string Copy(CTestDocument& source, const PDF::CObjectPtr& resources, std::string_view content) {
    CTestDocument target;
    PDF::CObjectCopier objects(source.GetFile(), target.GetFile());
    const auto output = BSE::MakeObject<BSE::CBufferStream>();
    PDF::CContentCopier copier(source, CRecorder::MakeStream(content), {}, 0, target, objects);
    copier.SetTarget(PDF::Make<PDF::CDictionaryObject>(), output);
    PDF::CParserContext context(source, resources);
    if (!copier.Parse(context) || !copier.Finish()) std::abort();
    return {output->GetBuffer().begin(), output->GetBuffer().end()};
}

void Print(const char* what, const CPainting& painting) {
    std::fprintf(stderr, "%s: %s", what, painting.text.c_str());
    for (const double number : painting.numbers) std::fprintf(stderr, " %g", number);
    std::fputs("\n", stderr);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Parsed once and shared by all runs.
    static const PDF::CObjectPtr resources = ParseResources(
        "<< /ExtGState << /G << /LW 3 /D [[1 2] 0] /ca 0.5 /Font [<< /Type /Font /BaseFont /Other >> 5] >> >>"
        "   /ColorSpace << /C [/Separation /Gold /DeviceCMYK null] >>"
        "   /Font << /F << /Subtype /Type1 /BaseFont /Some >> >>"
        "   /Pattern << /P << /PatternType 1 >> >> /Properties << /M << >> >> >>");
    const std::string_view content(reinterpret_cast<const char*>(data), size);
    // Where damaged image data end depends on what stands behind them.
    for (const std::string_view filter : {"CCF", "CCITT", "DCT"})
        if (content.find(filter) != content.npos) return 0;
    CTestDocument document;
    const std::string copy = Copy(document, resources, content);
    const std::vector<CPainting> before = ListPaintings(document, resources, content);
    const std::vector<CPainting> after = ListPaintings(document, resources, copy);
    // Stops at the first pair that differs. When one list is merely longer, the other iterator is
    // at its end, so a painting that was lost or added counts as a difference too, and each
    // iterator is checked before it is printed.
    const auto [a, b] = std::ranges::mismatch(before, after, &CPainting::IsLike);
    if (a == before.end() && b == after.end()) return 0;
    if (a != before.end()) Print("before", *a);
    if (b != after.end()) Print("after", *b);
    std::fputs("copy: ", stderr);
    // Written by length, as the copy may contain zero bytes.
    std::fwrite(copy.data(), 1, copy.size(), stderr);
    std::fputs("\n", stderr);
    std::abort();
}
