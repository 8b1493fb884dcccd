/*
 * Checks the numbers that stand for names of shader properties: fixed ones for builtin names, new
 * ones for other names at first use, and the way back from a number or a hash to the name. The
 * suite runs the registered initializers once before its tests, while one name is set even earlier
 * by a static object. Names stay known for the rest of the process, so a test that needs an
 * unknown name must use one that nothing else sets.
 */
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/AnimatedPropertyName.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

namespace
{
// Constructed during static initialization, before InitializeAll has run, and must still give its
// name afterwards.
FastPropertyName s_SetEarly("_SetBeforeTheStart");

class FastPropertyNameTest : public testing::Test
{
protected:
    static void SetUpTestSuite() { InitializeCleanupRecord::InitializeAll(); }
};
} // namespace

TEST_F(FastPropertyNameTest, BuiltinNamesAndTheirAliasesHaveFixedNumbers)
{
    // The two highest bits of a builtin number choose a group and the rest counts within it, as in
    // 0x40000000 | 75. The last three rows are aliases: they share the number of another name, so
    // the way back from the number gives that other name.
    const struct
    {
        const char* name;
        uint32_t id;
        const char* canonicalName;
    } cases[] = {
        {"", 0, ""},
        {"<noninit>", FastPropertyName::kNone, "<noninit>"},
        {"_Time", 0x40000000 | 75, "_Time"},
        {"quarn_RendererBounds_Max", 0x40000000 | 122, "quarn_RendererBounds_Max"},
        {"quarn_MatrixV", 0x80000001, "quarn_MatrixV"},
        {"white", 0xC0000000, "white"},
        {"glstate_light0_diffuse", 0x40000000, "quarn_LightColor0"},
        {"quarn_LightAtten", 0x40000000 | 24, "quarn_LightAtten0"},
        {"_World2Shadow", 0x80000006, "quarn_WorldToShadow0"},
    };
    for (const auto& [name, id, canonicalName] : cases)
    {
        EXPECT_EQ(PropertyNameToID(name), id) << name;
        EXPECT_STREQ(FastPropertyName(id).GetName(), canonicalName);
    }
    // 122 is in the table above and 123 has no name. Numbers without a name give the placeholder
    // instead of failing.
    EXPECT_STREQ(FastPropertyName(0x40000000 | 123).GetName(), "<noninit>");
    EXPECT_STREQ(FastPropertyName(1000000).GetName(), "<noninit>");
}

TEST_F(FastPropertyNameTest, OtherNamesAreNumberedOnceAcrossThreads)
{
    EXPECT_STREQ(s_SetEarly.GetName(), "_SetBeforeTheStart");
    // Names that differ just in case are different properties.
    EXPECT_NE(PropertyNameToID("_Color"), PropertyNameToID("_color"));

    // The outer vector has its final size before the threads start, so their references stay
    // valid, and no two threads write to the same list.
    std::vector<std::vector<uint32_t>> ids(4);
    std::vector<std::thread> threads;
    for (auto& list : ids)
        threads.emplace_back(
            [&list]
            {
                for (int i = 0; i < 300; ++i)
                    list.push_back(PropertyNameToID(("_Property" + std::to_string(i)).c_str()));
            });
    for (std::thread& thread : threads)
        thread.join();
    // The threads race to add the same 300 names. Equal lists show that no name got two numbers.
    for (const auto& list : ids)
        EXPECT_EQ(list, ids[0]);
    for (int i = 0; i < 300; ++i)
        EXPECT_EQ(FastPropertyName(ids[0][i]).GetName(), "_Property" + std::to_string(i));
}

TEST_F(FastPropertyNameTest, HashesLeadBackToSetNames)
{
    FastPropertyName property("_Hashed"), found;
    // The second round asks again when the answer is already known, and must get the same one.
    for (int i = 0; i < 2; ++i)
    {
        found.InitFromNameHash(ComputePropertyNameHash("_Hashed"));
        EXPECT_EQ(found, property);
    }
    // An unknown hash replaces the earlier result with kNone and does not leave it in place.
    found.InitFromNameHash(ComputePropertyNameHash("_NobodySetThis"));
    EXPECT_EQ(found.index, FastPropertyName::kNone);

    // A hash can come before its name. It gets a number at once, which no other name may take, and
    // the name gets that number when it is set. Handles made before then show the name from that
    // moment on.
    const FastPropertyName awaited = GetAnimatedPropertyName(ComputePropertyNameHash("_ComesLater"));
    EXPECT_STREQ(awaited.GetName(), "<noninit>");
    EXPECT_NE(PropertyNameToID("_Other"), awaited.index);
    EXPECT_EQ(PropertyNameToID("_ComesLater"), awaited.index);
    EXPECT_STREQ(awaited.GetName(), "_ComesLater");
    EXPECT_EQ(GetAnimatedPropertyName(ComputePropertyNameHash("_ComesLater")), awaited);
}
