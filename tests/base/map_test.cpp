#include "base/map.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

using namespace BSE;

namespace {

template <typename K, typename V>
std::vector<K> KeysOf(const CBasicMap<K, V>& map) {
    std::vector<K> keys;
    for (const auto& [key, value] : map) keys.push_back(key);
    return keys;
}

} // namespace

TEST(BasicMap, KeepsTheOrderOfInsertion) {
    CBasicMap<std::string, int> map;
    EXPECT_EQ(map.Find("a"), nullptr);
    EXPECT_EQ(map.RemoveKey("a"), 0);
    for (const char* key : {"d", "a", "c", "b"}) map.SetAt(key, key[0]);
    map.SetAt("a", 1);
    EXPECT_EQ(map.RemoveKey("d"), 'd');
    map.SetAt("d", 2);
    map.RemoveKey("c");
    EXPECT_EQ(KeysOf(map), (std::vector<std::string>{"a", "b", "d"}));
    EXPECT_EQ(map.GetCount(), 3u);
    EXPECT_EQ(map.Lookup("a"), 1);
    EXPECT_EQ(map.Lookup("c"), 0);
    map.RemoveAll();
    EXPECT_EQ(map.GetCount(), 0u);
    EXPECT_EQ(map.Find("a"), nullptr);
}

TEST(BasicMap, EntriesMayGoWhileTheyAreVisited) {
    CBasicMap<std::uint32_t, int> map;
    for (std::uint32_t key = 0; key < 40; ++key) map.SetAt(key, 1);
    for (auto at = map.GetStartPosition(); at != map.GetEndPosition(); at = map.GetNextPosition(at))
        if (map.GetKey(at) % 2) map.RemoveKey(map.GetKey(at));
    EXPECT_EQ(map.GetCount(), 20u);
}

TEST(BasicMap, AgreesWithTheStandardMapThroughRandomChanges) {
    std::mt19937 random(1);
    CBasicMap<std::string, std::uint32_t> map;
    std::map<std::string, std::uint32_t> expected;
    for (int step = 0; step < 20000; ++step) {
        const std::string key = std::to_string(random() % 500);
        if (random() % 3) {
            expected[key] = random() | 1;
            map.SetAt(key, expected[key]);
        } else {
            const auto found = expected.find(key);
            ASSERT_EQ(map.RemoveKey(key), found == expected.end() ? 0 : found->second);
            expected.erase(key);
        }
        ASSERT_EQ(map.GetCount(), expected.size());
    }
    for (const auto& [key, value] : expected) EXPECT_EQ(map.Lookup(key), value);
    EXPECT_EQ(KeysOf(map).size(), expected.size());
}

TEST(BasicMap, KeysOfTextAreTheWholeText) {
    using namespace std::string_literals;
    CStringMap map;
    map.SetAt(u"a\0b"s, u"1");
    map.SetAt(u"a", u"2");
    EXPECT_EQ(map.Lookup(u"a\0b"s), u"1");
    EXPECT_EQ(map.Lookup(u"a"), u"2");
}
