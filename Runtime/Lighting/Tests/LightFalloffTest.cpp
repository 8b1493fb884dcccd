#include "Runtime/Lighting/LightFalloff.h"

#include <gtest/gtest.h>

TEST(LightFalloffTest, TablesAreTheSameForTheSameKey)
{
    struct Case
    {
        LightFalloffType type;
        float range;
        float first, second, last; // of what is computed
    };
    const float farthest = 13.0F / 28, nearest = 1.0F / 196; // squared, in parts of the range
    const auto window = [](float part) { return (1 - part * part) * (1 - part * part); };
    const Case cases[] = {
        {kFalloffInverseSquare, 2, window(farthest) / (4 * farthest), window(12.0F / 42) * 42 / 48,
         window(nearest) / (4 * nearest)},
        {kFalloffInverseSquareNoRange, 0, 10000, 10000, 10000},
        {kFalloffLinear, 13, 1, 2, 13},
        {kFalloffLegacy, 50, 1 / (1 + 25 * farthest), 1 / (1 + 25 * 12.0F / 42), 1 / (1 + 25 * nearest)},
        {LightFalloffType(7), 3, 0.0174545534F, 0.0370646007F, 0.750282705F}};
    for (const Case& expected : cases)
    {
        const auto* table = NewWithLabel<LightFalloffTable>(kMemGI, kMemGI, expected.type, expected.range);
        const auto& values = table->GetValues();
        EXPECT_EQ(values[0], 0);
        EXPECT_NEAR(values[2], expected.first, 1e-5F * expected.first) << expected.type;
        EXPECT_NEAR(values[3], expected.second, 1e-5F * expected.second) << expected.type;
        EXPECT_NEAR(values[14], expected.last, 1e-5F * expected.last) << expected.type;
        EXPECT_EQ(values[15], 1);
        EXPECT_EQ(table->GetKey(), LightFalloffTable::ComputeKey(expected.type, expected.range));
        EXPECT_EQ(table->GetKey() == LightFalloffTable::ComputeKey(expected.type, 99), expected.type == kFalloffLegacy);
        table->Release();
    }
    EXPECT_FALSE(LightFalloffTable::ComputeKey(kFalloffLegacy, 1) ==
                 LightFalloffTable::ComputeKey(kFalloffLegacyArea, 1));
    EXPECT_EQ(LegacyLightAttenuation(1), 0);
    EXPECT_EQ(LegacyLightAttenuation(2), 0);
    EXPECT_NEAR(LegacyLightAttenuation(0.82F), 0.5F / 21.5F, 1e-5F);
}
