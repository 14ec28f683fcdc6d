// PDF files in memory for the tests of this folder.
#pragma once

#include "base/streams/memory.h"
#include "pdf/core/file.h"
#include "tests/spelledfile.h"

#include <functional>
#include <string>
#include <vector>

namespace PDF {

using CMemory = BSE::CObjectPtr<BSE::CMemoryStream>;

[[nodiscard]] inline std::string ReadText(const BSE::CByteStreamPtr& stream) {
    std::vector<unsigned char> bytes;
    if (!stream.IsValid()) return "(none)";
    stream->Rewind();
    stream->ReadToEnd(bytes);
    return std::string(bytes.begin(), bytes.end());
}

[[nodiscard]] inline CMemory MakeMemory(std::string_view text) {
    return BSE::MakeObject<BSE::CMemoryStream>(
        std::span(reinterpret_cast<const unsigned char*>(text.data()), text.size()));
}

// A finished file with what `build` puts into it; its result becomes the catalog.
[[nodiscard]] inline CMemory MakeFile(const std::function<CObjectPtr(CFile&)>& build) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    CFile file;
    file.Create(memory);
    const CObjectPtr root = build(file);
    file.SetRoot(root);
    root.GetIndirect()->Store();
    file.Close();
    return memory;
}

// A stream of XMP with one description.
[[nodiscard]] inline std::string SpellPacket(const std::string& attributes,
                                             const std::string& elements = {}) {
    return SpellStream("",
                       "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description " +
                           attributes + ">" + elements + "</rdf:Description></rdf:RDF>");
}

// One that claims PDF/A.
[[nodiscard]] inline std::string SpellClaim(const std::string& part) {
    return SpellPacket("xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='" + part +
                       "' pdfaid:conformance='B'");
}

// The head of an ICC profile, which tells whose colours it describes, such as "RGB "; blanks without any.
[[nodiscard]] inline std::string SpellProfileHead(std::string_view colors) {
    std::string head(128, ' ');
    return colors.empty() ? head : head.replace(16, 4, colors).replace(36, 4, "acsp");
}

// A cross-reference stream whose rows are written out plainly.
[[nodiscard]] inline std::string SpellXRefStream(std::uint32_t number, std::string_view entries,
                                                 const std::string& rows) {
    return std::to_string(number) + " 0 obj\n<</Type/XRef/W[1 2 1]" + std::string(entries) + "/Length " +
           std::to_string(rows.size()) + ">>\nstream\n" + rows + "\nendstream\nendobj\n";
}

[[nodiscard]] inline std::string SpellRow(int type, std::size_t second, int third) {
    return {static_cast<char>(type), static_cast<char>(second >> 8), static_cast<char>(second),
            static_cast<char>(third)};
}

// Catalog and a string in an object stream, found through a cross-reference stream.
[[nodiscard]] inline std::string SpellCompressedFile() {
    std::string text = "%PDF-1.5\n";
    const std::size_t objects = text.size();
    const std::string data = "1 0 2 33 <</Type/Catalog/Pages 2 0 R>>     (compressed)";
    text += "3 0 obj\n<</Type/ObjStm/N 2/First 9/Length " + std::to_string(data.size()) + ">>\nstream\n" +
            data + "\nendstream\nendobj\n";
    const std::size_t section = text.size();
    text += SpellXRefStream(4, "/Size 5/Root 1 0 R",
                            SpellRow(0, 0, 0) + SpellRow(2, 3, 0) + SpellRow(2, 3, 1) +
                                SpellRow(1, objects, 0) + SpellRow(1, section, 0));
    return text + "startxref\n" + std::to_string(section) + "\n%%EOF\n";
}

} // namespace PDF
