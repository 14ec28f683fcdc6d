#pragma once

#include "base/filters/filternames.h"

namespace PDF {

using BSE::Compression;
using enum BSE::Compression;

} // namespace PDF
