// The ICC profile of a CMYK printer, for machines that have none.
#pragma once

#include "pdf/color/cms.h"

#include <lcms2.h>

#include <vector>

namespace PDF {

// From the colours that the inks print. Null when Little CMS fails; the caller closes it.
[[nodiscard]] cmsHPROFILE CreatePrinterProfile(const SNeugebauerTable& inks);

// The data of a profile, in version 2, which every program reads; empty on failure. Closes the profile.
[[nodiscard]] std::vector<unsigned char> SaveProfile(cmsHPROFILE profile);

} // namespace PDF
