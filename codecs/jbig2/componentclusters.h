// Sorts the components of a group into sets, each of which becomes a class.
#pragma once

#include <cstdint>
#include <span>

#include "codecs/jbig2/componentgroup.h"

namespace jbig2 {

// Lossless coding: whatever hangs together through pairs. Every difference will be coded.
JB2_Vector<std::uint32_t> JB2_Linked_Sets(JB2_Memory& memory, std::size_t componentCount,
                                          std::span<const JB2_Scored_Pair> pairs);

// Lossy coding: only components that may stand for each other. A lower factor matches more strictly.
JB2_Vector<std::uint32_t> JB2_Lossy_Clusters(JB2_Memory& memory, std::span<const JB2_Component> components,
                                             std::span<const JB2_Scored_Pair> pairs, double factor);

} // namespace jbig2
