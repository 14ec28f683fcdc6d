// XMP is written as RDF, of which it uses a part: one resource, the metadata, whose properties have texts,
// arrays and structures for values.
#pragma once

#include "metadata/rdf/graph.h"
#include "metadata/xml/document.h"
#include "metadata/xmp/tree.h"

#include <memory>

namespace XMP {

struct CReadResult {
    // Null when there was nothing to read at all.
    std::unique_ptr<CMeta> meta;
    // False when something that XMP doesn't allow was left out or bent into shape.
    bool isConforming = true;
    // There was more to read than the tree has.
    bool hasGaps = false;
};

// Always makes a tree, the best that can be had. What breaks the rules of XMP is reported to the context.
[[nodiscard]] CReadResult ReadRdf(const RDF::CGraph& graph, BSE::IErrorContext* context);

// Appends the tree as an rdf:RDF element: one rdf:Description for each namespace, arrays as rdf:Bag, rdf:Seq
// and rdf:Alt, the rest with rdf:parseType="Resource". Qualifiers of arrays and structures are left out.
void WriteRdf(const CMeta& meta, XML::CElement& parent);

} // namespace XMP
