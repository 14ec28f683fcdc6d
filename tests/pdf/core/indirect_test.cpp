#include "pdf/core/indirect.h"

#include "base/errorcodes.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

CIndirectObject& Get(const CObjectPtr& object) {
    return static_cast<CIndirectObject&>(*object);
}

} // namespace

TEST(IndirectObjects, LoadOnDemandAndGoWhenOthersNeedTheRoom) {
    std::vector<std::string> objects = {"<</Type/Catalog>>"};
    for (int i = 0; i < 2000; ++i) objects.push_back(std::to_string(i));
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile(objects))));

    CObjectPtr second = file.GetObject(2);
    EXPECT_FALSE(Get(second).IsLoaded());
    EXPECT_TRUE(second->IsInteger());
    EXPECT_TRUE(Get(second).IsLoaded());
    CIndirectObject& object = Get(second);
    second.Reset();
    EXPECT_TRUE(object.IsLoaded()) << "kept for a while";
    for (std::uint32_t i = 3; i <= 2001; ++i)
        EXPECT_EQ(file.GetObject(i).GetInteger(), static_cast<int>(i) - 2);
    EXPECT_FALSE(object.IsLoaded());
    EXPECT_EQ(file.GetObject(2).GetInteger(), 0);
}

TEST(IndirectObjects, BecomeWhatIsPutIntoThem) {
    CFile file;
    ASSERT_TRUE(file.Create(BSE::MakeObject<BSE::CMemoryStream>()));
    const CObjectPtr dictionary = file.GetObject(0);
    const CObjectPtr array = file.GetObject(0);
    EXPECT_EQ(array.GetObjNumber(), 2u);
    dictionary->AddEntry("Items", array);
    array->Add(Make<CIntegerObject>(5));
    EXPECT_EQ(dictionary["Items"][0].GetInteger(), 5);

    EXPECT_TRUE(array->IsDirty());
    array->Lock();
    EXPECT_FALSE(array->Store(false));
    array->Unlock();
    EXPECT_TRUE(array->Store(false));
    EXPECT_FALSE(array->IsDirty());
    EXPECT_FALSE(Get(array).IsLoaded());
    EXPECT_EQ(array[0].GetInteger(), 5) << "read back from the output";

    EXPECT_TRUE(array->IsSameObject(file.GetObject(2)));
    EXPECT_FALSE(array->IsSameObject(dictionary));
}

TEST(IndirectObjects, KeepWhatIsStoredWhenTheyAreEdited) {
    const std::string text =
        SpellFile({"<</Type/Catalog/A 1>>", "<</Length 3/A 1>>\nstream\nabc\nendstream"});
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    const CObjectPtr root = file.GetObject(1);
    root->SetDirty(true);
    EXPECT_EQ(root["A"].GetInteger(), 1);
    const CObjectPtr stream = file.GetObject(2);
    stream->SetValueObject(Make<CDictionaryObject>());
    EXPECT_EQ(ReadText(stream->GetStream()), "abc");
}

TEST(IndirectObjects, SurviveReferencesToThemselves) {
    const std::string text = SpellFile(
        {"<</Type/Catalog/A 2 0 R>>", "2 0 R", "<</Length 3 0 R>>\nstream\nabc\nendstream", "[4 0 R]"});
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    EXPECT_FALSE(file.GetObject(2).IsDictionary());
    EXPECT_EQ(ReadText(file.GetObject(3)->GetStream()), "abc");
    EXPECT_TRUE(file.GetObject(4)[0][0][0].IsArray());
}

TEST(IndirectObjects, NameThemselvesInErrors) {
    class CRecorder final : public BSE::CErrorHandler {
    public:
        std::vector<std::int32_t> numbers;

    private:
        void Handle(BSE::CErrorPtr error) override {
            const auto* property = error->GetProperties().Find("Object No.");
            numbers.push_back(property ? property->GetInt() : 0);
        }
    };
    CRecorder errors;
    CFile file(&errors);
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile({"<</Type/Catalog>>", "7"}))));
    Get(file.GetObject(2)).Report(std::make_unique<BSE::CError>(PDF_E_FILTER));
    EXPECT_EQ(errors.numbers, std::vector<std::int32_t>{2});
}
