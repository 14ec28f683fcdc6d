// Little CMS answers with nothing when it runs out of memory, just as when a profile is damaged. Only the
// second is an answer to rely on.
#pragma once

#include <lcms2.h>

#include <memory>

namespace PDF {

struct ClcmsProfileDeleter {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using ClcmsProfilePtr = std::unique_ptr<void, ClcmsProfileDeleter>;

// For all objects of Little CMS that are made here. Throws when there is no memory for it.
[[nodiscard]] cmsContext GetLcmsContext();

// Throws when Little CMS has lacked memory on this thread since the last call. Comes before anything else
// that may throw.
void CheckLcmsMemory();

} // namespace PDF
