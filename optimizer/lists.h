// What a host learns of the fonts and images of its document: lists of them, and files.
#pragma once

#include "base/streams/textstream.h"
#include "optimizer/analysis.h"
#include "pdf/document/document.h"

namespace PDF {

// Comma-separated values, a line for each font or image that the analysis has met. The last column is the
// name of the file that extracting it makes.
void ListFonts(CDocument& document, BSE::CTextOutputStream& list);
void ListImages(CDocument& document, const CAnalysis& analysis, BSE::CTextOutputStream& list);

// Into the current folder. Return the code of the worst that went wrong with one of them, or 0; the others
// are written. Images whose only filter is that of JPEG give their data as they are, all others the picture.
[[nodiscard]] std::uint32_t WriteFontFiles(CDocument& document);
[[nodiscard]] std::uint32_t WriteImageFiles(CDocument& document, const CAnalysis& analysis);

} // namespace PDF
