// The ICC profile of a CMYK printer, for machines that have none.
#pragma once

#include "pdf/color/cms.h"
#include "pdf/color/lcmsmemory.h"

#include <vector>

namespace PDF {

// From the colours that the inks print. Null when Little CMS fails.
[[nodiscard]] ClcmsProfilePtr CreatePrinterProfile(const SNeugebauerTable& inks);

// The data of a profile, in version 2, which every program reads; empty on failure. Throws where that was for
// want of memory.
[[nodiscard]] std::vector<unsigned char> SaveProfile(const ClcmsProfilePtr& profile);

} // namespace PDF
