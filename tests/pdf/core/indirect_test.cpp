/*
 * Puts PDF files built in memory through the loading and unloading of indirect objects. A value is
 * read at first use, leaves memory once many others are loaded, and is read again when asked for.
 * Two tests spell a file of about two thousand objects for this and edit or release object 2 in
 * between. The others cover new objects, edits that must keep stored data, and references that
 * lead back to their own object.
 */
#include "pdf/core/indirect.h"

#include "base/errorcodes.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// The place in the list gives the object number, counted from 1: the argument becomes object 2 and
// the integer i object i + 3, so 1999 is in object 2002.
std::vector<std::string> SpellManyObjects(const std::string& second) {
    std::vector<std::string> objects = {"<</Type/Catalog>>", second};
    for (int i = 0; i < 2000; ++i) objects.push_back(std::to_string(i));
    return objects;
}

// Enough for others to be dropped from memory.
void LoadManyObjects(CFile& file) {
    for (std::uint32_t i = 3; i <= 2002; ++i)
        ASSERT_EQ(file.GetInputObject(i).GetInteger(), static_cast<int>(i) - 3);
}

} // namespace

TEST(IndirectObjects, LoadOnDemandAndGoWhenOthersNeedTheRoom) {
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile(SpellManyObjects("7")))));
    CIndirectPtr second = file.GetInputObject(2);
    // A plain reference lets the state be asked after the pointer is reset, without holding the
    // value itself.
    CIndirectObject& object = *second;
    EXPECT_FALSE(object.IsLoaded());
    EXPECT_TRUE(second.IsInteger());
    EXPECT_TRUE(object.IsLoaded());
    second.Reset();
    EXPECT_TRUE(object.IsLoaded()) << "kept for a while";
    LoadManyObjects(file);
    EXPECT_FALSE(object.IsLoaded());
    EXPECT_EQ(file.GetInputObject(2).GetInteger(), 7);
}

TEST(IndirectObjects, KeepWhatIsEditedInsideThem) {
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile(SpellManyObjects("<</A<</B[<</C 1>>]>>/D[1]>>")))));
    // Just the innermost dictionary is held while the others load; an edit through it must still
    // mark object 2 as dirty.
    const CObjectPtr innermost = file.GetInputObject(2)["A"]["B"][0];
    LoadManyObjects(file);
    innermost.AddEntry("C", Make<CIntegerObject>(2));
    for (const auto& [key, value] : Entries(file.GetInputObject(2)))
        if (key == "D") value.Add(Make<CIntegerObject>(3));
    LoadManyObjects(file);
    EXPECT_EQ(file.GetInputObject(2)["A"]["B"][0]["C"].GetInteger(), 2);
    EXPECT_EQ(file.GetInputObject(2)["D"][1].GetInteger(), 3);
    EXPECT_TRUE(file.GetInputObject(2)->IsDirty());
}

TEST(IndirectObjects, BecomeWhatIsPutIntoThem) {
    CFile file;
    ASSERT_TRUE(file.Create(BSE::MakeObject<BSE::CMemoryStream>()));
    const CIndirectPtr dictionary = file.NewObject();
    const CIndirectPtr array = file.NewObject();
    EXPECT_EQ(array.GetObjNumber(), 2u);
    dictionary.AddEntry("Items", array);
    // A new object has no type yet; the first Add makes it an array, as AddEntry made the other a
    // dictionary.
    array.Add(Make<CIntegerObject>(5));
    EXPECT_EQ(dictionary["Items"][0].GetInteger(), 5);

    EXPECT_TRUE(array->IsDirty());
    {
        // A locked object refuses to be stored, since storing also unloads its value.
        const CObjectLock lock(array);
        EXPECT_FALSE(array->Store());
    }
    EXPECT_TRUE(array->Store());
    EXPECT_FALSE(array->IsDirty());
    EXPECT_FALSE(array->IsLoaded());
    EXPECT_EQ(array[0].GetInteger(), 5) << "read back from the output";

    EXPECT_EQ(array, file.GetInputObject(2));
    EXPECT_NE(array, dictionary);
}

TEST(IndirectObjects, KeepWhatIsStoredWhenTheyAreEdited) {
    const std::string text =
        SpellFile({"<</Type/Catalog/A 1>>", "<</Length 3/A 1>>\nstream\nabc\nendstream"});
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    const CIndirectPtr root = file.GetInputObject(1);
    // Marked dirty before its value was read, the object must still load it instead of counting as
    // empty.
    root->SetDirty();
    EXPECT_EQ(root["A"].GetInteger(), 1);
    const CIndirectPtr stream = file.GetInputObject(2);
    stream->SetValueObject(Make<CDictionaryObject>());
    EXPECT_EQ(ReadText(stream.GetStream()), "abc");
}

TEST(IndirectObjects, SurviveReferencesToThemselves) {
    // Object 2 is nothing but a reference to itself, stream 3 names itself as its length, and
    // array 4 contains itself, so each index [0] leads back to it.
    const std::string text = SpellFile(
        {"<</Type/Catalog/A 2 0 R>>", "2 0 R", "<</Length 3 0 R>>\nstream\nabc\nendstream", "[4 0 R]"});
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    EXPECT_FALSE(file.GetObject(2).IsDictionary());
    EXPECT_EQ(ReadText(file.GetObject(3).GetStream()), "abc");
    EXPECT_TRUE(file.GetObject(4)[0][0][0].IsArray());
}

TEST(IndirectObjects, NameThemselvesInErrors) {
    CErrorRecorder errors;
    CFile file(&errors);
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile({"<</Type/Catalog>>", "7"}))));
    file.GetInputObject(2)->Report(std::make_unique<BSE::CError>(PDF_E_FILTER));
    ASSERT_EQ(errors.errors.size(), 1u);
    const auto* number = errors.errors[0]->GetProperties().Find("Object No.");
    ASSERT_TRUE(number);
    EXPECT_EQ(number->GetInt(), 2);
}
