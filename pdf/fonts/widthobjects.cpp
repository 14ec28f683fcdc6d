/*
 * Builds the number objects for glyph widths and groups the widths of consecutive CIDs into one
 * array.
 */
#include "pdf/fonts/widthobjects.h"

#include <cmath>

namespace PDF {

CObjectPtr MakeWidth(double width) {
    if (width == std::floor(width)) return Make<CIntegerObject>(static_cast<std::int64_t>(width));
    return Make<CRealObject>(width);
}

CObjectPtr MakeCIDWidths(std::span<const std::optional<double>> widths) {
    CObjectPtr array = Make<CArrayObject>();
    CObjectPtr run;
    for (std::size_t cid = 0; cid < widths.size(); ++cid) {
        if (!widths[cid]) {
            run.Reset();
            continue;
        }
        if (!run) {
            // The run is added while empty and filled afterwards, so the array must share it.
            // Widths 500, none, 600.5, 700 give [0 [500] 2 [600.5 700]].
            run = Make<CArrayObject>();
            array.Add(Make<CIntegerObject>(static_cast<std::int64_t>(cid)));
            array.Add(run);
        }
        run.Add(MakeWidth(*widths[cid]));
    }
    return array;
}

} // namespace PDF
