// Any bytes may stand where a font should be: reading, subsetting, merging and writing must end well.
#include "fonts/programs/fontprogram.h"

#include <cstddef>
#include <cstdint>

using namespace PDF;

// Takes a font through the steps in the order an editor needs them: query, mark glyphs, add the
// parts of composed ones, optimize, subset, merge, rename and write. Input that is refused on the
// way returns 0, as that is a proper end.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::span<const std::uint8_t> bytes(data, size);
    const auto program = CFontProgram::Create(bytes);
    if (!program) return 0;
    static_cast<void>(program->GetMetrics());
    static_cast<void>(program->GetGlyphNames());
    static_cast<void>(program->GetUnicodes());
    static_cast<void>(program->GetCharacterRanges());
    static_cast<void>(program->GetEncoding());
    const std::string_view names[] = {"A", "space", "uni0042"};
    static_cast<void>(program->GetCodeGlyphMap(256, true, names));
    // The limit of 64 glyphs keeps a run short.
    for (std::uint16_t glyph = 0; glyph < program->GetGlyphCount() && glyph < 64; ++glyph)
        static_cast<void>(program->HasOutline(glyph));
    std::vector<bool>& used = program->GetUsedGlyphs();
    for (std::size_t glyph = 0; glyph < used.size(); glyph += 2) used[glyph] = true;
    if (!program->AddComponentGlyphs()) return 0;
    program->Optimize(kUsedBySimple);
    if (!program->Subset(kUsedBySimple)) return 0;
    // The same bytes gave a program above, so the second one is used without a check.
    static_cast<void>(program->Merge(*CFontProgram::Create(bytes), kUsedBySimple));
    program->SetFontName(u"ABCDEF+Name");
    // What we write we must be able to read.
    const auto written = program->Write();
    // The trap is what makes the fuzzer report the input.
    if (written && !CFontProgram::Create(written->data)) __builtin_trap();
    return 0;
}
