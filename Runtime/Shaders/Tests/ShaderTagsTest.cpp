/*
 * Checks the numbering of shader tag names, which ignores case and keeps the first spelling, and
 * the map from tag numbers to values.
 */
#include "Runtime/Shaders/ShaderTags.h"

#include <gtest/gtest.h>

TEST(ShaderTags, NamesHaveOneNumberInAnyCase)
{
    EXPECT_EQ(GetShaderTagID("vertex"), kShaderTagVertex);
    EXPECT_EQ(GetShaderTagID("GrabPass"), kShaderTagGrabPass);
    EXPECT_EQ(GetShaderTagID(""), 0);
    EXPECT_EQ(GetShaderTagName(0), "");
    const int32_t outline = GetShaderTagID("Outline");
    EXPECT_EQ(GetShaderTagID("OUTLINE"), outline);
    EXPECT_EQ(GetShaderTagName(outline), "Outline");
    EXPECT_EQ(GetShaderTagName(outline + 1000), "<unknown tag>");
    EXPECT_EQ(GetShaderTagName(-1), "<unknown tag>");
    // 0 is the number of the empty name, so each light mode needs a tag above it.
    for (int mode = 0; mode < kLightModeCount; ++mode)
        EXPECT_GT(kLightModeTags[mode], 0);

    ShaderTagMap tags;
    tags.Set(outline, 1);
    tags.Set(kShaderTagQueue, 2);
    // Setting a tag again replaces its value, so two entries remain.
    tags.Set(outline, 3);
    EXPECT_EQ(tags.size(), 2U);
    EXPECT_EQ(tags.Get(outline), 3);
    EXPECT_EQ(tags.Get(kShaderTagQueue), 2);
    EXPECT_EQ(tags.Get(kShaderTagMeta, -1), -1);
}
