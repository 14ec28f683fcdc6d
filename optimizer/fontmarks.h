// What the font pass notes down in the fonts of a document, for its own later steps.
#pragma once

#include "fonts/programs/fontprogram.h"

#include <cstdint>

namespace PDF {

// In CFont::marks.
enum FontMark : std::uint32_t {
    kUnembedded = 0x1,
    kMerged = 0x4,     // speaks for other fonts too
    kMergedAway = 0x8, // another font speaks for it
    kRenamed = 0x10,
    kSimplified = 0x20, // its encoding
    kReplaced = 0x40,   // by one that all readers have
    kProgramMergedAway = 0x80,
};

// In CFontFile::marks, beside the ways in which the program is used (FontUse).
enum FontFileMark : std::uint32_t {
    kAllUses = 0x1F,
    kWaysToSelect = kUsedByComposite | kUsedBySimple | kUsedBySymbolic,
    kMustStayWhole = 0x20, // nobody can tell which glyphs will be shown
    kSubset = 0x40,
    kMergedProgram = 0x80, // has glyphs that its stream lacks
    kUntouchable = 0x100,  // all fonts must keep the streams that they had
    kConverted = 0x200,    // to the Compact Font Format
    kUnwrapped = 0x400,    // its stream has it wrapped as OpenType until it is written
    kStaysType1 = 0x800,   // see ShowsMoreAsCFF
};

} // namespace PDF
