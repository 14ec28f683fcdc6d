#pragma once

#include "metadata/rdf/graph.h"
#include "metadata/xml/document.h"

namespace RDF {

// Reads an rdf:RDF element into a graph. What this reader doesn't know (literals of XML, collections, named
// blank nodes) and what is wrong is reported on its XML node and left out; the rest is read.
//
// Some writers give rdf:RDF a namespace that isn't RDF's. Whatever namespace `rdf` has counts as RDF's, and
// comes out as the right one.
[[nodiscard]] CGraph ParseXml(const XML::CElement& rdf);

} // namespace RDF
