// Copies a PDF file with all ToUnicode maps read and written again, so that other programs can judge whether
// its text is still the same:
//
//     tounicodetool IN OUT
//
// Prints how many maps were written, and how many had to stay because their codes aren't CIDs.
#include "base/unicode.h"
#include "fonts/programs/fontprogram.h"
#include "pdf/core/traverser.h"
#include "pdf/fonts/tounicode.h"
#include "tests/pdf/fonts/testobjects.h"
#include "tests/toolsupport.h"

#include <cstdio>

namespace {

using namespace PDF;

// Finds the encoding that turns the codes of a map into its keys. The result can be null, and
// RewriteMaps then leaves the map alone.
std::shared_ptr<const CEncoding> CreateEncoding(const CObjectPtr& font) {
    CSharedParts shared;
    if (font["Subtype"].IsName("Type0")) {
        auto encoding = CEncoding::CreateCMap(font["Encoding"], shared);
        // An Identity CMap doesn't tell which character collection its CIDs belong to, so the
        // ordering is taken from the descendant font.
        if (encoding && encoding->GetOrdering() == "Identity")
            encoding->SetOrdering(
                font["DescendantFonts"][0]["CIDSystemInfo"]["Ordering"].GetString().GetBytes());
        return encoding;
    }
    const CEncodingFont traits{.name = BSE::ToUtf16(font["BaseFont"].GetName()),
                               .isTrueType = font["Subtype"].IsName("TrueType"),
                               .isSymbolic = (font["FontDescriptor"]["Flags"].GetInteger() & kSymbolic) != 0};
    // Without a usable Encoding entry a simple font falls back on its built-in encoding, chosen by
    // the same traits.
    auto encoding = CEncoding::CreateFromObject(font["Encoding"], traits);
    return encoding ? encoding : CEncoding::CreateBuiltIn(traits);
}

void RewriteMaps(CFile& file) {
    int written = 0;
    int kept = 0;
    // The count is taken before the loop, which adds a new stream object for each map written;
    // these aren't visited.
    const std::uint32_t count = file.GetObjectCount();
    for (std::uint32_t number = 1; number < count; ++number) {
        const CObjectPtr font = file.GetInputObject(number);
        // A ToUnicode entry that is a name, such as Identity-H, is passed over and appears in
        // neither count.
        if (!font.IsDictionary() || !font["ToUnicode"].IsStream()) continue;
        const auto encoding = CreateEncoding(font);
        const auto map = encoding ? CToUnicode::Read(font["ToUnicode"], *encoding) : nullptr;
        const std::string text =
            map ? WriteToUnicode(*map, *encoding, BSE::ToUtf16(font["BaseFont"].GetName())) : std::string();
        // The text is empty if there is no encoding, if the map can't be read or if it can't be
        // written. In each case the font keeps its old entry.
        ++(text.empty() ? kept : written);
        if (!text.empty()) font.AddEntry("ToUnicode", MakeStreamObject(file, text));
    }
    std::printf("%d written, %d kept\n", written, kept);
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 3) {
        std::fprintf(stderr, "usage: tounicodetool IN OUT\n");
        return 2;
    }
    CErrorPrinter errors;
    CFile source(&errors);
    if (!source.Open(OpenFile(argv[1], BSE::FileMode::Read, &source)) || !source.Authenticate(CTextString()))
        return 1;
    // The maps are replaced in the source in memory, so this has to come before the copying.
    RewriteMaps(source);

    CFile target(&errors);
    if (!target.Create(OpenFile(argv[2], BSE::FileMode::CreateReadWrite, &target))) return 1;
    CObjectCopier copier(source, target);
    target.SetRoot(copier.Copy(source.GetRoot()));
    // Closing can still fail, and the exit code reports that as well.
    return target.Close() ? 0 : 1;
}
