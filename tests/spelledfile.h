// PDF files spelt out in tests.
#pragma once

#include <string>
#include <string_view>
#include <vector>

[[nodiscard]] inline std::string SpellStream(std::string_view entries, std::string_view data) {
    return "<<" + std::string(entries) + "/Length " + std::to_string(data.size()) + ">>\nstream\n" +
           std::string(data) + "\nendstream";
}

// Numbers the objects from 1 in the order given; the first one is the catalog. The trailer may have further
// entries.
[[nodiscard]] inline std::string SpellFile(const std::vector<std::string>& objects,
                                           const std::string& trailer = {}) {
    std::string text = "%PDF-1.7\n";
    std::string rows = "0000000000 65535 f \n";
    for (std::size_t i = 0; i < objects.size(); ++i) {
        const std::string position = std::to_string(text.size());
        rows += std::string(10 - position.size(), '0') + position + " 00000 n \n";
        text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const std::string start = std::to_string(text.size());
    const std::string count = std::to_string(objects.size() + 1);
    return text + "xref\n0 " + count + "\n" + rows + "trailer\n<</Size " + count + "/Root 1 0 R" + trailer +
           ">>\nstartxref\n" + start + "\n%%EOF\n";
}
