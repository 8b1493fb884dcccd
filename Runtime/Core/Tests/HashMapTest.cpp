/*
 * Checks the hash containers mainly by comparison with a standard container. A template makes
 * random changes to a map and to a std::unordered_map side by side, and compares results, sizes
 * and contents as it goes. It runs for integer keys, for integer keys with a deliberately bad
 * hash, and for string keys. Smaller tests pin the table sizes, a failed reservation, lookup by
 * text, the set and one hash value.
 */
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/String.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <unordered_map>

namespace
{
template <class T>
T MakeKey(int number)
{
    if constexpr (std::is_integral_v<T>)
        return number;
    else
        return T(("A key that is not kept inline: " + std::to_string(number)).c_str());
}

/// Puts many keys on one path.
struct PoorHash
{
    // The hashes are 0, 64 and 128, so about a third of the keys share each one, and the low six
    // bits are zero in all three.
    uint32_t operator()(int key) const { return key % 3 * 64; }
};

// Additions and removals in waves, so that the table grows, sweeps and shrinks, against std::unordered_map.
template <class Key, class Map>
void CompareWithUnorderedMap()
{
    // The fixed seed gives the same steps on each run, so a failure can be repeated.
    std::mt19937 random(3);
    Map map;
    std::unordered_map<std::string, std::string> model;
    // The model is keyed by the printed key, which lets one model type serve integer and string
    // keys.
    const auto text = [](const Key& key) { return testing::PrintToString(key); };
    for (int step = 0; step < 18000; ++step)
    {
        const Key key = MakeKey<Key>(random() % 400);
        // The direction changes every 3000 steps: up for 0 to 2999, down for 3000 to 5999, three
        // times each in all.
        const bool growing = step / 3000 % 2 == 0;
        const int operation = random() % 8;
        if (operation == 0)
        {
            // Removing during iteration must go on from the iterator that erase returns, since the
            // erased one is no longer usable.
            for (auto entry = map.begin(); entry != map.end();)
                entry = entry->second.size() % 7 == 1 ? map.erase(entry) : ++entry;
            std::erase_if(model, [](const auto& entry) { return entry.second.size() % 7 == 1; });
        }
        else if (operation == 1)
        {
            // The copy is made under another memory label and then moved into the old map.
            map = Map(map, kMemTexture);
        }
        else if (operation < (growing ? 7 : 3))
        {
            const std::string value(random() % 40, 'v');
            // The value may come from an entry that moves.
            const bool own = !map.empty() && operation == 2;
            // Copied before the insertion, because the call below gets a reference into the map
            // itself and may relocate that entry.
            const std::string expected = own ? map.begin()->second : value;
            const bool added = map.try_emplace(key, own ? map.begin()->second : value).second;
            // Neither container overwrites an existing key, so both must agree on whether the
            // entry is new.
            ASSERT_EQ(added, model.emplace(text(key), expected).second);
        }
        else
        {
            ASSERT_EQ(map.erase(key), model.erase(text(key)));
        }

        ASSERT_EQ(map.size(), model.size());
        ASSERT_EQ(map.contains(key), model.contains(text(key)));
        if (step % 100 == 0)
        {
            size_t met = 0;
            for (const auto& [entryKey, value] : map)
            {
                ASSERT_EQ(model.at(text(entryKey)), value);
                ++met;
            }
            // With each visited entry found in the model, an equal count shows that iteration
            // skipped none.
            ASSERT_EQ(met, model.size());
        }
    }
}
} // namespace

TEST(HashMap, BehavesAsTheStandardOne)
{
    CompareWithUnorderedMap<int, core::hash_map<int, std::string>>();
    CompareWithUnorderedMap<int, core::hash_map<int, std::string, PoorHash>>();
    CompareWithUnorderedMap<core::string, core::hash_map<core::string, std::string>>();
}

TEST(HashMap, SizesItsTable)
{
    core::hash_map<int, int> map;
    EXPECT_EQ(map.bucket_count(), 0u);
    EXPECT_FALSE(map.contains(0));
    for (int i = 0; i < 42; ++i)
        map[i] = i;
    EXPECT_EQ(map.bucket_count(), 64u);
    // Writing to a key that is present must not grow a table that is already at its limit of 42
    // entries.
    map[0] = 7;
    EXPECT_EQ(map.bucket_count(), 64u);
    map[42] = 42;
    EXPECT_EQ(map.bucket_count(), 128u);
    for (int i = 0; i < 22; ++i)
        map.erase(i);
    // Of 43 entries 22 are gone, and with 21 left the table is back from 128 to 64 buckets.
    EXPECT_EQ(map.bucket_count(), 64u);
    EXPECT_EQ(map.size(), 21u);
}

// Counts come out of files, and scripts catch the exception.
TEST(HashMap, StaysWholeWhenThereIsNoMemory)
{
    core::hash_map<int, core::string> map;
    map[1] = "A text that is longer than the inline storage";
    // The count does not fit in 32 bits: narrowed, it would become 0 and the call would wrongly
    // succeed.
    EXPECT_THROW(map.reserve(size_t(1) << 33), std::bad_alloc);
    EXPECT_EQ(map.size(), 1u);
    EXPECT_EQ(map[1], "A text that is longer than the inline storage");
}

TEST(HashMap, FindsStringsByAnyText)
{
    core::hash_map<core::string, int> map;
    map["start"] = 1;
    // The view covers five characters and has no terminator after them, so the lookup must go by
    // length.
    EXPECT_EQ(map.find(core::string_ref("start page", 5))->second, 1);
    core::hash_map<const char*, int> names;
    names["start"] = 2;
    // The two pointers differ, so this finds the entry only if the keys are hashed and compared by
    // their characters.
    EXPECT_EQ(names[core::string("start").c_str()], 2);
}

TEST(HashSet, HoldsEachKeyOnce)
{
    core::hash_set<core::string> set = {"a", "b", "a"};
    EXPECT_EQ(set.size(), 2u);
    EXPECT_FALSE(set.insert("b").second);
    core::hash_set<core::string> moved = std::move(set);
    EXPECT_TRUE(set.empty());
    EXPECT_TRUE(moved.contains("a"));
}

TEST(Hash, Fnv1a)
{
    EXPECT_EQ(core::HashFnv1a("foobar"), 0xBF9CF968u);
}
