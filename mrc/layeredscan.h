// A scan in layers: letters with sharp edges over coarse colours, and pictures over all that these would
// harm.
#pragma once

#include "mrc/scan.h"

namespace TIFF {

struct CLayeredScan {
    std::optional<CCodedPage> page{}; // none where there would be hardly anything but pictures
    Content content{};
    bool isDoubled = false;  // its mask has twice as many pixels each way as the page
    double shareOfEdges = 0; // of the pixels behind the letters: the edges of dark fields, which are blurred
    bool hasDamage = false;  // tinted fields or drawings were spoilt; pictures hide only the worst places
};

// Nothing if it fails.
[[nodiscard]] std::optional<CLayeredScan> CodeInLayers(const CScan& scan);

} // namespace TIFF
