// Saves small documents for the tests of this folder.
#pragma once

#include "base/errorhandlers.h"
#include "optimizer/optimizer.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace PDF {

[[nodiscard]] inline std::string Form(const std::string& entries, const std::string& data) {
    return SpellStream("/Subtype/Form/BBox[0 0 9 9]" + entries, data);
}

// Longer than what is written for it, so that the new content is taken.
[[nodiscard]] inline std::string Wordy(const std::string& content) {
    // Line breaks are white space between operators, so these add length and draw nothing.
    return std::string(400, '\n') + content;
}

// Objects 1 and 2 are the catalog and the root of the pages; the pages follow, then everything else.
class CSaved {
public:
    // Everything happens here: the file is written, optimized, saved and opened again, so the
    // getters for pages show the saved result and not the input.
    CSaved(const std::vector<std::string>& pages, const std::vector<std::string>& others,
           const std::function<void(COptions&)>& setOptions, const std::string& catalog = {}) {
        // Object 2 stays empty until the pages have their numbers, because its Kids must list
        // them.
        std::vector<std::string> objects{"<</Pages 2 0 R" + catalog + ">>", ""};
        std::string kids;
        for (const std::string& page : pages) {
            objects.push_back("<</Type/Page/Parent 2 0 R" + page + ">>");
            // After the push, the size is the number of the page just added: 3 for the first one.
            kids += std::to_string(objects.size()) + " 0 R ";
        }
        objects[1] = "<</Type/Pages/MediaBox[0 0 99 99]/Kids[" + kids + "]>>";
        // The first of the others has the number 3 plus the count of pages, for example 5 after
        // two pages.
        objects.insert(objects.end(), others.begin(), others.end());

        m_errors.SetReportLevel(BSE::ReportLevel::RecordOnly);
        COptimizer optimizer(&m_errors);
        // Options are set before anything is opened or saved, so they hold for the whole run.
        setOptions(optimizer.GetOptions());
        EXPECT_TRUE(optimizer.Open(MakeMemory(SpellFile(objects))));
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        EXPECT_TRUE(optimizer.SaveAs(output));
        m_size = output->GetLength();
        EXPECT_TRUE(m_document.Open(output));
    }

    [[nodiscard]] CDocument& GetDocument() { return m_document; }
    [[nodiscard]] CObjectPtr GetPage(int number) { return m_document.GetPage(number).GetObject(); }
    [[nodiscard]] std::string GetContent(int number) {
        return ReadText(m_document.GetPage(number).GetContentStream());
    }
    // The handler is given to the optimizer, so this is the code of its run.
    [[nodiscard]] std::uint32_t GetLastCode() { return m_errors.GetLastCode(); }
    [[nodiscard]] std::int64_t GetSize() const { return m_size; }

private:
    BSE::CAPIErrorHandler m_errors;
    CDocument m_document;
    std::int64_t m_size = 0;
};

// Sorting makes the result independent of the order in the dictionary. A space follows each name,
// the last one too: B and A give "A B ".
[[nodiscard]] inline std::string ListNames(const CObjectPtr& dictionary) {
    std::vector<std::string> names;
    for (const auto& [name, value] : Entries(dictionary)) names.push_back(name);
    std::ranges::sort(names);
    std::string list;
    for (const std::string& name : names) list += name + " ";
    return list;
}

} // namespace PDF
