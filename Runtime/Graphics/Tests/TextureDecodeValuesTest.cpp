/*
 * Checks the four decode values given for a texture encoding, first by mode and colour space
 * alone, then with an intensity worked in.
 */
#include "Runtime/Graphics/TextureDecodeValues.h"

#include <gtest/gtest.h>

TEST(TextureDecodeValuesTest, TellHowEachEncodingIsUndone)
{
    // 34.493244 is 5 to the power 2.2.
    EXPECT_EQ(GetTextureDecodeValues(5, 1), Vector4f(34.493244F, 2.2F, 0, 1));
    EXPECT_EQ(GetTextureDecodeValues(5, 0), Vector4f(5, 1, 0, 1));
    EXPECT_EQ(GetTextureDecodeValues(12, 1), Vector4f(1, 1, 0, 0));

    // In mode 2 the intensity 0.02 is small enough for the straight part of the sRGB curve, hence
    // the division by 12.92.
    const struct
    {
        int32_t mode, textureSpace, activeSpace;
        float intensity;
        Vector4f expected;
    } cases[] = {{0, 0, 1, 0.5F, {0.21404114F, 1, 0, 0}},
                 {0, 0, 0, 0.5F, {0.5F, 1, 0, 0}},
                 {1, 1, 1, 0.5F, {1, 1, 0, 0}},
                 {7, 1, 1, 1, {4.5947938F, 1, 0, 0}},
                 {2, 0, 0, 0.02F, {0.1F, 1, 0, 1}},
                 {2, 1, 0, 0.02F, {0.02F / 12.92F * 34.493244F, 2.2F, 0, 1}},
                 {3, 1, 1, 7, {1, 1, 0, 0}},
                 {4, 1, 1, 7, {2, 1, -1, 0}}};
    for (const auto& each : cases)
    {
        const Vector4f values =
            GetTextureDecodeValuesWithIntensity(each.mode, each.textureSpace, each.activeSpace, each.intensity);
        // The intensity goes into x alone, so x alone gets a tolerance.
        EXPECT_NEAR(values.x, each.expected.x, 1e-5F) << each.mode;
        EXPECT_EQ(Vector4f(0, values.y, values.z, values.w),
                  Vector4f(0, each.expected.y, each.expected.z, each.expected.w));
    }
}
