#pragma once

#include "metadata/xmp/tree.h"

namespace XMP {

// Whether two nodes of the same or of different trees hold the same. Prefixes count, and so does the order in
// bags.
[[nodiscard]] bool AreEqual(const CNode& left, const CNode& right);

// The same, and reports every difference on the node where it is met. Messages number the nodes 1 and 2.
bool ReportDifferences(CNode& left, CNode& right);

} // namespace XMP
