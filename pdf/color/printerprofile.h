// The ICC profile of a CMYK printer, for machines that have none.
#pragma once

#include "pdf/color/cms.h"
#include "pdf/color/lcmsmemory.h"

#include <vector>

namespace PDF {

// From the colours that the inks print. Null when Little CMS fails.
[[nodiscard]] ClcmsProfilePtr CreatePrinterProfile(const SNeugebauerTable& inks);

// The data of a profile, in version 2, which every program reads. Throws when there was no memory, the one
// thing that can go wrong: what is kept for the whole process must not be empty.
[[nodiscard]] std::vector<unsigned char> SaveProfile(const ClcmsProfilePtr& profile);

} // namespace PDF
