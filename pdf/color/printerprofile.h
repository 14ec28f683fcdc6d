// The ICC profile of a CMYK printer, for machines that have none.
#pragma once

#include "pdf/color/cms.h"
#include "pdf/color/lcmsmemory.h"

#include <vector>

namespace PDF {

// From the colours that the inks print. Null when Little CMS fails, as below.
[[nodiscard]] ClcmsProfilePtr CreatePrinterProfile(const SNeugebauerTable& inks);

// Of offset printing on coated paper. Colours become the inks by which measured prints come closest to them.
// What inks look like is left to the model, which is nearer to what readers show.
[[nodiscard]] ClcmsProfilePtr CreateOffsetProfile();

// The data of a profile, in version 2, which every program reads. Throws when there was no memory, the one
// thing that can go wrong: what is kept for the whole process must not be empty.
[[nodiscard]] std::vector<unsigned char> SaveProfile(const ClcmsProfilePtr& profile);

} // namespace PDF
