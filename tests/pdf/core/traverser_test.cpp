/*
 * Checks the copying of objects between files and the digests that find equal objects. The copier
 * tests open a spelled source, copy its root into a target, and compare the result after closing
 * and opening it again or directly in the target. A copier remembers what it has copied, which
 * keeps shared and circular references intact. By default it writes objects while copying; with
 * SetStore(false) they wait until they are stored later. The digest test compares keys of objects
 * that sit in one file.
 */
#include "pdf/core/traverser.h"

#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <map>

using namespace PDF;

TEST(Copier, CopiesEachObjectOnce) {
    CFile source;
    // The catalog refers to itself, to one array twice and to object 9, which doesn't exist.
    // Nothing refers to object 3, and the length of the stream is an object of its own.
    ASSERT_TRUE(source.Open(MakeMemory(SpellFile({
        "<</Type/Catalog/Self 1 0 R/A 2 0 R/B 2 0 R/Nothing 9 0 R/Stream 4 0 R>>",
        "[1 0 R(text)null 40.7127761 340282346638528859811704183484516925440.0]",
        "(never reached)",
        "<</Length 5 0 R>>\nstream\nabcde\nendstream",
        "5",
    }))));
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    CFile target;
    ASSERT_TRUE(target.Create(memory));
    CObjectCopier copier(source, target);
    const CObjectPtr root = copier.Copy(source.GetRoot());
    EXPECT_FALSE(root.GetIndirect()->IsDirty()) << "written as soon as it was complete";
    // A second request must give the object that is already there and not start another copy.
    EXPECT_EQ(root, copier.Copy(source.GetRoot()));
    target.SetRoot(root);
    ASSERT_TRUE(target.Close());

    CFile copy;
    ASSERT_TRUE(copy.Open(memory));
    // The count includes number 0, so 4 means three objects. The unreachable string is gone, and
    // so is the separate object for the stream's length.
    EXPECT_EQ(copy.GetObjectCount(), 4u) << "catalog, array, stream: no more";
    const CObjectPtr catalog = copy.GetRoot();
    EXPECT_EQ(catalog["Self"], catalog);
    EXPECT_EQ(catalog["A"], catalog["B"]);
    // The null in the array is kept, as dropping it would shift the elements after it.
    EXPECT_EQ(catalog["A"].GetSize(), 5);
    EXPECT_EQ(catalog["A"][3].GetReal(), 40.7127761);
    // Searches the raw bytes because PDF knows no exponents: the number must be written out with
    // all its digits.
    EXPECT_NE(ReadText(memory).find(" 340282346638528859811704183484516925440.0]"), std::string::npos);
    EXPECT_EQ(catalog["A"][1].GetString().GetBytes(), "text");
    EXPECT_EQ(ReadText(catalog["Stream"].GetStream()), "abcde");
}

TEST(Copier, DropsCryptFiltersWithTheEncryption) {
    // A Crypt filter that means Identity goes, together with its place in DecodeParms, and the
    // remaining filter still finds its parameters. One that names another filter stays, and the
    // data can't be decoded. In the last row the parameters refer back to the stream. Its data
    // starts with the 9-bit codes 104 and 196; the predictor adds them up, 300 - 256 = 44, so "h,"
    // appears only if the parameters were kept.
    const struct {
        std::string entries;
        const char* filter;
        const char* data;
    } cases[] = {{"/Filter/Crypt", "", "4142"},
                 {"/Filter[/Crypt]/DecodeParms[<</Name/Identity>>]", "", "4142"},
                 {"/Filter[/Crypt/AHx]/DecodeParms[<</Name/Identity>>null]", "AHx", "AB"},
                 {"/Filter[/Crypt/AHx]/DecodeParms<</Name/Identity>>", "AHx", "AB"},
                 {"/Filter[/Crypt/AHx]/DecodeParms[<</Name/Other>>null]", "Crypt", "(none)"},
                 // The copy of these parameters has no value before the stream is done.
                 {"/Filter[/Crypt/LZW]/DecodeParms 3 0 R", "LZW", "h,"}};
    for (const auto& c : cases) {
        CFile source;
        ASSERT_TRUE(source.Open(MakeMemory(SpellFile(
            {"<</Type/Catalog/P 3 0 R/S 2 0 R>>", "<<" + c.entries + "/Length 4>>\nstream\n4142\nendstream",
             "[null<</Predictor 2/Columns 2/For 2 0 R>>]"}))));
        CFile target;
        ASSERT_TRUE(target.Create(BSE::MakeObject<BSE::CMemoryStream>()));
        const CObjectPtr copy = CObjectCopier(source, target).Copy(source.GetRoot())["S"];
        // A single remaining filter may be written as a name or as an array of one.
        EXPECT_EQ(copy["Filter"].IsArray() ? copy["Filter"][0].GetName() : copy["Filter"].GetName(),
                  c.filter);
        // Without decoding, the data must be the same in each row: only the dictionary changes.
        EXPECT_EQ(ReadText(copy.GetStream()), "4142");
        EXPECT_EQ(ReadText(copy.GetDecodedStream()), c.data);
    }
}

TEST(Copier, KeepsStreamsReadableWhenTheirFileIsClosed) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    CFile target;
    ASSERT_TRUE(target.Create(memory));
    {
        CFile source;
        ASSERT_TRUE(source.Open(
            MakeMemory(SpellFile({"<</Type/Catalog/S 2 0 R>>", "<</Length 5>>\nstream\nabcde\nendstream"}))));
        CObjectCopier copier(source, target);
        // Nothing is written during the copy, so the stream's data is still needed when the source
        // is closed, and the target must be able to get at it then.
        copier.SetStore(false);
        target.SetRoot(copier.Copy(source.GetRoot()));
        source.Close();
    }
    // Runs after the source is gone, which is the point of the test.
    EXPECT_TRUE(target.GetRoot().GetIndirect()->Store());
    ASSERT_TRUE(target.Close());
    CFile copy;
    ASSERT_TRUE(copy.Open(memory));
    EXPECT_EQ(ReadText(copy.GetRoot()["S"].GetStream()), "abcde");
}

// Outlines and article threads chain as many objects as a document has.
TEST(Copier, FollowsChainsOfAnyLength) {
    // Following each Next with a nested call would need 100,000 levels of the stack. The chain is
    // the catalog, 99,998 dictionaries that also point back, and a string at its end.
    const int count = 100'000;
    std::vector<std::string> objects = {"<</Type/Catalog/Next 2 0 R>>"};
    for (int i = 2; i < count; ++i)
        objects.push_back("<</Next " + std::to_string(i + 1) + " 0 R/Prev " + std::to_string(i - 1) +
                          " 0 R>>");
    objects.push_back("(end)");
    CFile source;
    ASSERT_TRUE(source.Open(MakeMemory(SpellFile(objects))));
    // Both ways have to manage the chain: writing objects during the copy and keeping them all
    // until later.
    for (const bool store : {true, false}) {
        const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
        CFile target;
        ASSERT_TRUE(target.Create(memory));
        CObjectCopier copier(source, target);
        copier.SetStore(store);
        const CObjectPtr root = copier.Copy(source.GetRoot());
        target.SetRoot(root);
        EXPECT_TRUE(root.GetIndirect()->Store());
        ASSERT_TRUE(target.Close());

        CFile copy;
        ASSERT_TRUE(copy.Open(memory));
        CObjectPtr last = copy.GetRoot();
        int length = 1;
        // The string at the end has no entries, so the lookup gives nothing and the loop stops
        // there.
        while (const CObjectPtr next = last["Next"]) {
            last = next;
            ++length;
        }
        EXPECT_EQ(length, count);
        EXPECT_EQ(last.GetString().GetBytes(), "end");
    }
}

TEST(Digests, IgnoreOrderNamesAndNumbers) {
    class CDigests final : public CObjectDigestComputer {
    public:
        std::uint32_t GetKey(CFile& file, std::uint32_t number) {
            // Traversing fills the record that LookupObject hands out for the number, so the key
            // may be read only afterwards.
            Traverse(file.GetObject(number));
            return m_records[number].key;
        }

    private:
        // Hands out pointers into the map. A std::map doesn't move its elements when others are
        // added, which a vector would do while objects are still being traversed.
        Record* LookupObject(std::uint32_t number) override { return &m_records[number]; }
        std::map<std::uint32_t, Record> m_records;
    };
    struct Case {
        std::string first;
        std::string second;
        bool areEqual;
    };
    // The order of keys, the Name of a font and the spelling of a number make no difference. The
    // order in an array, the type, additional keys and the data of a stream do.
    const Case cases[] = {
        {"<</Type/Font/Name/F1/BaseFont/A>>", "<</BaseFont/A/Type/Font/Name/F2>>", true},
        {"1", "1.0", true},
        {"[1 2]", "[2 1]", false},
        {"(a)", "/a", false},
        {"<</A 1>>", "<</A 1/B 1>>", false},
        {"<</Length 1>>\nstream\na\nendstream", "<</Length 1>>\nstream\nb\nendstream", false},
    };
    std::vector<std::string> objects = {"<</Type/Catalog>>"};
    for (const Case& c : cases) {
        // Each case adds four objects: the two values and an array around a reference to each. In
        // the first case the values are 2 and 3, and the arrays 4 and 5. When the last array is
        // made, four objects exist, so size() - 1 is 3, the second value.
        const std::string number = std::to_string(objects.size() + 1);
        objects.push_back(c.first);
        objects.push_back(c.second);
        objects.push_back("[" + number + " 0 R]");
        objects.push_back("[" + std::to_string(objects.size() - 1) + " 0 R]");
    }
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile(objects))));
    CDigests digests;
    std::uint32_t number = 2;
    for (const Case& c : cases) {
        EXPECT_EQ(digests.GetKey(file, number) == digests.GetKey(file, number + 1), c.areEqual) << c.first;
        // The arrays differ only in the number they refer to. They must be equal just when the
        // values behind the references are.
        EXPECT_EQ(digests.GetKey(file, number + 2) == digests.GetKey(file, number + 3), c.areEqual)
            << c.first;
        number += 4;
    }
}
