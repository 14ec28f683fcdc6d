// Sets of things that hang together, in the caller's memory.
#pragma once

#include <cstdint>

#include "codecs/jbig2/host.h"
#include "common/disjointsets.h"

namespace jbig2 {

using JB2_Disjoint_Sets = common::CDisjointSets<JB2_Allocator<std::uint32_t>>;

} // namespace jbig2
