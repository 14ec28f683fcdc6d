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
// The same for images; one that can't be read is reported. Those whose only filter is that of JPEG give their
// data as they are, all others the picture.
bool WriteImageFiles(CDocument& document, const CAnalysis& analysis, BSE::IErrorContext* errors);

} // namespace PDF
