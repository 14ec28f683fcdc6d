// The arrowheads and other ends of lines (ISO 32000-1, table 176).
#pragma once

#include "pdf/annotations/apgenerator.h"

namespace PDF {

// How far an ending reaches from the end of a line, at most.
[[nodiscard]] double GetLineEndingSize(std::string_view name, double lineWidth);
// The line itself is drawn shorter by its width, so as not to show through.
[[nodiscard]] bool CoversLineEnd(std::string_view name);
// `from` is any other point of the line's last segment. Uses the generator's colours.
void DrawLineEnding(CAPGenerator& content, std::string_view name, CPoint end, CPoint from, double lineWidth);

} // namespace PDF
