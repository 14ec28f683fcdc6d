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

// Into the current folder. False when one of them couldn't be written; the others are.
bool WriteFontFiles(CDocument& document);
// The same for images, each of which is reported if it can't be read or written. Those whose only filter is
// that of JPEG give their data as they are, all others the picture.
void WriteImageFiles(CDocument& document, const CAnalysis& analysis, BSE::IErrorContext* errors);

} // namespace PDF
