// Copies metadata from one tree into another, with the prefixes of their namespaces.
//
// Of qualifiers only those of texts come along: packets can't hold the others.
#pragma once

#include "metadata/xmp/tree.h"

namespace XMP {

// A tree of its own, which reports to `context`.
[[nodiscard]] std::unique_ptr<CMeta> Copy(const CMeta& source, BSE::IErrorContext* context);

// One node with all that it holds, for a place in the tree of `target`.
[[nodiscard]] CNodePtr Copy(const CNode& source, CMeta& target);

void CopyQualifiers(const CNode& source, CNode& copy);

// Lets the target write a namespace as the source does, unless it has a prefix for it already.
void CopyPrefix(const CMeta& source, std::string_view ns, CMeta& target);

} // namespace XMP
