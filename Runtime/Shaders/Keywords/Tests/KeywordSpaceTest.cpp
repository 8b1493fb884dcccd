/*
 * Checks sets of shader keywords and the local and global spaces that number keywords by name. One
 * test drives two sets through random operations beside std::set models; the others fill small
 * spaces with known names and compare numbers, texts and scores. A name gets its number from a
 * space first, and sets then hold that number. Tests build their own spaces, but GlobalNames and
 * the test that creates "LATE" use the shared one behind GetGlobalKeywordSpace, where an added
 * name is seen by later callers.
 */
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

using testing::ElementsAre;

namespace
{
// Keeps the order of iteration, so a comparison with a std::set also proves that keywords come out
// ascending and without repeats.
std::vector<uint32_t> ListBits(const auto& keywords)
{
    std::vector<uint32_t> bits;
    for (const uint32_t keyword : keywords)
        bits.push_back(keyword);
    return bits;
}

dynamic_array<core::string> GlobalNames()
{
    return GetGlobalKeywordSpace().CopyNames();
}

TEST(ShaderKeywordSet, ActsLikeASetOfAnyWidth)
{
    // Apart from 0, 1, 70 and 300, the widths lie at or within two of a multiple of 64, where
    // storage in 64-bit words would have its edges.
    constexpr uint32_t kWidths[] = {0, 1, 63, 64, 65, 70, 127, 128, 129, 130, 192, 193, 300};
    // The fixed seed makes each run take the same steps, so a failure can be repeated.
    std::mt19937 random(7);
    const auto widthOf = [&] { return kWidths[random() % std::size(kWidths)]; };

    ShaderKeywordSet sets[2];
    std::set<uint32_t> models[2];
    for (int step = 0; step < 20000; ++step)
    {
        const int which = random() % 2;
        ShaderKeywordSet& set = sets[which];
        std::set<uint32_t>& model = models[which];
        const ShaderKeywordSet& other = sets[1 - which];
        const std::set<uint32_t>& otherModel = models[1 - which];
        const auto keep = [&](auto condition) { std::erase_if(model, [&](uint32_t bit) { return !condition(bit); }); };
        const auto isInOther = [&](uint32_t bit) { return otherModel.contains(bit); };
        // Read before the operation. Only Resize and assignment may change it, and neither of
        // those cases uses this copy.
        const uint32_t width = uint32_t(set.GetBitCount());
        switch (random() % 12)
        {
        case 0:
            // Narrowing must forget what is cut off: keyword 69 of a 70-wide set is gone after
            // Resize(65), and must stay off when the set grows again.
            set.Resize(widthOf());
            keep([&](uint32_t bit) { return bit < set.GetBitCount(); });
            break;
        case 1:
            set.EnableAll();
            for (uint32_t bit = 0; bit < width; ++bit)
                model.insert(bit);
            break;
        case 2:
            set.And(other);
            keep(isInOther);
            break;
        case 3:
            // The set keeps its own width, so keyword 128 of a wider set leaves a 64-wide one
            // unchanged.
            set.Or(other);
            model.insert(otherModel.begin(), otherModel.end());
            keep([&](uint32_t bit) { return bit < width; });
            break;
        case 4:
            set.AndNot(other);
            keep([&](uint32_t bit) { return !isInOther(bit); });
            break;
        case 5:
            set = other;
            model = otherModel;
            break;
        case 6:
            std::swap(sets[0], sets[1]);
            std::swap(models[0], models[1]);
            break;
        default:
            // A width of 0 has no keyword to set, and random() % 0 would be undefined.
            if (width)
            {
                const uint32_t bit = random() % width;
                const bool enable = random() % 2;
                set.Set(bit, enable);
                enable ? void(model.insert(bit)) : void(model.erase(bit));
            }
        }
        for (int i = 0; i < 2; ++i)
        {
            // Both sets are checked though a step may change just one, so storage shared after an
            // assignment would show up here.
            ASSERT_EQ(ListBits(sets[i]), std::vector<uint32_t>(models[i].begin(), models[i].end()));
            ASSERT_EQ(sets[i].Count(), models[i].size());
            ASSERT_EQ(sets[i].IsEmpty(), models[i].empty());
        }
        // Width is part of equality: keyword 3 alone in 64 bits differs from keyword 3 alone in
        // 65.
        ASSERT_EQ(sets[0] == sets[1], models[0] == models[1] && sets[0].GetBitCount() == sets[1].GetBitCount());
    }
}

TEST(ShaderKeywordSet, NamesAndScores)
{
    LocalKeywordSpace space(kMemShader);
    for (const char* name : {"b", "ab", "a", "c"})
        space.FindOrAdd(name);

    ShaderKeywordSet set;
    // Doubled and trailing spaces yield no names, and a name that the space lacks is skipped.
    set.FromString(space, "b  ab a unknown ");
    EXPECT_EQ(set.ToString(space, ShaderKeywordSet::kSorted), "a ab b");
    EXPECT_EQ(set.ToString(space, ShaderKeywordSet::kInSpaceOrder), "b ab a");
    // A tab does not separate names, so this is a single unknown one. The earlier keywords are
    // replaced, which leaves the set empty.
    set.FromString(space, "b\tab");
    EXPECT_TRUE(set.IsEmpty());

    ShaderKeywordSet asked;
    ShaderKeywordSet variant;
    asked.FromString(space, "a b");
    // These scores fit +1 for a shared keyword, -16 for one that only the variant has, and 0 for
    // one that only the request has: "a c" gives 1 - 16 = -15, and "a b ab c" gives 2 - 32 = -30.
    for (const auto& [names, score] :
         {std::pair("a c", -15), std::pair("a b", 2), std::pair("", 0), std::pair("a b ab c", -30)})
    {
        variant.FromString(space, names);
        EXPECT_EQ(ShaderKeywordSet::MatchScore(asked, variant), score) << names;
    }

    // Another shader has the same names in other places.
    LocalKeywordSpace other(kMemShader);
    for (const char* name : {"x", "c", "b"})
        other.FindOrAdd(name);
    ShaderKeywordSet mapped(other);
    // Keyword b goes from number 0 to 2, while a has no counterpart and is dropped.
    KeywordRemap(space, other).Apply(asked, mapped);
    EXPECT_EQ(mapped.ToString(other, ShaderKeywordSet::kSorted), "b");
    asked.FromString(space, "c");
    // Adds to the target without clearing it, so b is still on from the remapping above.
    ShaderKeywordSet::MapByName(space, other, asked, mapped);
    EXPECT_EQ(mapped.ToString(other, ShaderKeywordSet::kSorted), "b c");
}

TEST(GlobalKeywordSpace, NumbersNamesOnce)
{
    GlobalKeywordSpace space(kMemShader);
    // A new space already holds the built-in keywords, numbered 0 to 50, so the first name added
    // gets 51.
    EXPECT_EQ(space.GetKeywordCount(), 51U);
    EXPECT_EQ(space.Find("SPOT"), 0U);
    EXPECT_EQ(space.Find("INSTANCING_ON"), 25U);
    EXPECT_EQ(space.Find("BILLBOARD_FACE_CAMERA_POS"), 50U);

    GlobalKeywordState old;
    GlobalKeywordState state;
    for (uint32_t i = 51; i < 80; ++i)
        EXPECT_EQ(space.FindOrCreate("K" + std::to_string(i), &state), i);
    EXPECT_EQ(space.FindOrCreate("K60"), 60U);

    space.EnableKeyword(79, state);
    space.EnableKeyword(80, state); // nobody has it
    space.EnableKeyword(70, old);   // younger than the state
    EXPECT_THAT(ListBits(state), ElementsAre(79));
    EXPECT_THAT(ListBits(old), ElementsAre(70));
    EXPECT_TRUE(space.IsKeywordEnabled("K79", state));
    EXPECT_FALSE(space.IsKeywordEnabled(79, old));
    space.DisableKeyword("K79", state);
    // Turning off an unknown name must not create it, as the last check confirms.
    space.DisableKeyword("unknown", state);
    EXPECT_THAT(ListBits(state), ElementsAre());
    EXPECT_EQ(space.Find("unknown"), GlobalKeywordSpace::kNoKeyword);
}

TEST(LocalKeywordSpace, GlobalKeywordsDriveThoseOfTheSameName)
{
    LocalKeywordSpace space(kMemShader);
    // Called on an empty space, so that the stereo keywords take the numbers 0 to 3.
    space.AddStereoKeywords();
    space.FindOrAdd("FOG_LINEAR");
    space.FindOrAdd("FOG_EXP", false); // the material alone decides
    space.FindOrAdd("INSTANCING_ON");
    space.AddPluginKeyword("FOG_EXP2");
    space.SyncWithGlobal(GlobalNames());
    EXPECT_EQ(space.Find("STEREO_INSTANCING_ON"), 0);
    EXPECT_EQ(space.Find("STEREO_CUBEMAP_RENDER_ON"), 3);
    EXPECT_EQ(space.GetLocalIndex(kBuiltinKeywordInstancingOn), space.Find("INSTANCING_ON"));
    EXPECT_EQ(space.GetLocalIndex(kBuiltinKeywordFogExp), LocalKeywordSpace::kNoKeyword);
    EXPECT_EQ(space.GetInstancingKeywords().ToString(space, ShaderKeywordSet::kSorted), "INSTANCING_ON");

    GlobalKeywordState state;
    const uint32_t late = GetGlobalKeywordSpace().FindOrCreate("LATE", &state);
    for (const uint32_t keyword : {uint32_t(kBuiltinKeywordFogLinear), uint32_t(kBuiltinKeywordFogExp), late})
        state.Enable(keyword);

    ShaderKeywordSet material(space);
    space.Enable("FOG_EXP2", material);
    ShaderKeywordSet all;
    // FOG_LINEAR comes from the global state and FOG_EXP2 from the material. FOG_EXP is on
    // globally but was added with false, and LATE has no local keyword yet.
    space.CombineWithGlobalState(state, material, all);
    EXPECT_EQ(all.ToString(space, ShaderKeywordSet::kSorted), "FOG_EXP2 FOG_LINEAR");

    // A keyword that the shader gets later, and that is known to everybody already.
    const uint16_t local = space.FindOrAdd("LATE");
    // Adding a name does not connect it to the global keyword; the next SyncWithGlobal does.
    EXPECT_EQ(space.GetLocalIndex(late), LocalKeywordSpace::kNoKeyword);
    space.SyncWithGlobal(GlobalNames());
    EXPECT_EQ(space.GetLocalIndex(late), local);
    EXPECT_EQ(space.GetLocalIndex(kBuiltinKeywordFogLinear), space.Find("FOG_LINEAR"));
    space.CombineWithGlobalState(state, material, all);
    EXPECT_EQ(all.ToString(space, ShaderKeywordSet::kSorted), "FOG_EXP2 FOG_LINEAR LATE");

    EXPECT_FALSE(space.Enable(space.GetKeywordCount(), all));
    EXPECT_FALSE(space.IsEnabled(0xFFFF, all));
    EXPECT_TRUE(space.Enable(local, material)) << "the material's set was narrower";
    EXPECT_TRUE(material.IsEnabled(local));
}

TEST(LocalKeywordSpace, RefusesWhatHasNoNumber)
{
    LocalKeywordSpace space(kMemShader);
    // Gives out 0 to 0xFFFE. The next number would be 0xFFFF, so further names are refused and the
    // count stays.
    for (uint32_t i = 0; i < 0xFFFF; ++i)
        ASSERT_EQ(space.FindOrAdd(std::to_string(i)), i);
    EXPECT_EQ(space.FindOrAdd("one more"), LocalKeywordSpace::kNoKeyword);
    space.AddPluginKeyword("one more");
    EXPECT_EQ(space.GetKeywordCount(), 0xFFFFU);
}
} // namespace
