// PDF files in memory for the tests of this folder.
#pragma once

#include "base/streams/memory.h"
#include "pdf/core/file.h"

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
    root->Store(true);
    file.Close();
    return memory;
}

// Numbers its objects from 1 in the order given; the first one is the catalog.
[[nodiscard]] inline std::string SpellFile(const std::vector<std::string>& objects) {
    std::string text = "%PDF-1.7\n";
    std::string rows = "0000000000 65535 f \n";
    for (std::size_t i = 0; i < objects.size(); ++i) {
        const std::string position = std::to_string(text.size());
        rows += std::string(10 - position.size(), '0') + position + " 00000 n \n";
        text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const std::string start = std::to_string(text.size());
    const std::string count = std::to_string(objects.size() + 1);
    return text + "xref\n0 " + count + "\n" + rows + "trailer\n<</Size " + count +
           "/Root 1 0 R>>\nstartxref\n" + start + "\n%%EOF\n";
}

} // namespace PDF
