/*
 * Checks the two ways of turning a gray picture into a distance field, where 127.5 stands for the
 * outline, higher values lie inside and lower ones outside. The sampled kind is held against a
 * search through all nearby samples, the smooth kind against formulas for the true distance to a
 * shape. MakeShape draws the input for both. In either kind the field is wider than the shape by
 * the spread on each side, and its values run out at spread + 1 pixels.
 */
#include "Modules/FontEngine/Atlas/DistanceFields.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <random>

/// Makes a picture from the coverage of each pixel, between 0 and 1.
static GrayPicture MakeShape(int32_t width, int32_t height, const std::function<float(int, int)>& cover)
{
    GrayPicture shape;
    shape.width = width;
    shape.height = height;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            shape.pixels.push_back(uint8_t(std::lround(255 * cover(x, y))));
    return shape;
}

TEST(DistanceFieldsTest, OnePixel)
{
    const GrayPicture field = ComputeSampledDistanceField(MakeShape(1, 1, [](int, int) { return 1.0F; }), 1, 2);
    ASSERT_EQ(field.width, 5);
    ASSERT_EQ(field.height, 5);
    // The full range is 2 + 1 = 3 pixels, so one pixel is worth 127.5 / 3 = 42.5. The center is 1
    // away from the outside: 127.5 + 42.5, rounded, gives 170. Its neighbors are 1 away from the
    // inside and get 85.
    EXPECT_EQ(field.pixels[12], 170);
    for (const int neighbor : {7, 11, 13, 17})
        EXPECT_EQ(field.pixels[neighbor], 85);
    // The corner is 2 pixels off on both axes.
    EXPECT_EQ(field.pixels[0], uint8_t(128 - 42.5F * std::sqrt(8.0F)));
}

/// Against the nearest of all pixels.
TEST(DistanceFieldsTest, SampledFieldsAreExact)
{
    std::mt19937 random(2);
    for (const auto& [factor, spread] : {std::pair(1, 0), {1, 3}, {8, 2}, {3, 2}, {16, 1}})
        for (int density = 0; density < 3; ++density)
        {
            // Larger factors get blocks of 5 by 5 samples, so that shapes have some extent beside
            // the field's pixels.
            const int cell = factor == 1 ? 1 : 5;
            std::vector<int> noise(4096);
            // Density 0 leaves the picture empty, 1 fills about a third of it and 2 about two
            // thirds.
            for (int& value : noise)
                value = random() % 3 < unsigned(density);
            // Sizes that the factor doesn't divide: for 8 the width is 56 - 4 = 52, and the field
            // must round up to 7 pixels.
            const GrayPicture shape = MakeShape(7 * factor - factor / 2, 6 * factor + factor / 3,
                                                [&](int x, int y) { return float(noise[x / cell + y / cell * 64]); });
            const GrayPicture field = ComputeSampledDistanceField(shape, factor, spread);
            ASSERT_EQ(field.width, 7 + 2 * spread);
            const int reach = (spread + 1) * factor;
            for (int y = 0; y < field.height; ++y)
                for (int x = 0; x < field.width; ++x)
                {
                    // The middle of the field's pixel, measured in samples of the shape.
                    const float centerX = (x - spread + 0.5F) * factor, centerY = (y - spread + 0.5F) * factor;
                    float toInside = 1e9F, toOutside = 1e9F;
                    // Samples farther off than reach can't change the result, which is clamped
                    // there. The extra 1 makes up for int() cutting towards zero: a center of -1.5
                    // becomes -1.
                    for (int sy = int(centerY) - reach - 1; sy <= centerY + reach; ++sy)
                        for (int sx = int(centerX) - reach - 1; sx <= centerX + reach; ++sx)
                        {
                            // Samples beyond the picture count as outside.
                            const bool isInside = sx >= 0 && sy >= 0 && sx < shape.width && sy < shape.height &&
                                                  shape.pixels[sy * shape.width + sx];
                            float& least = isInside ? toInside : toOutside;
                            least = std::min(least, std::hypot(centerX - sx - 0.5F, centerY - sy - 0.5F));
                        }
                    // The nearer kind tells the side, and the distance to the other kind is the
                    // depth. With an even factor the center lies between samples, and a tie counts
                    // as inside. In an empty picture toInside stays at 1e9, which clamps to the
                    // lowest value.
                    const float depth = toInside > toOutside ? -toInside : toOutside;
                    const int expected = int(127.5F + std::clamp(depth / reach, -1.0F, 1.0F) * 127.5F + 0.5F);
                    ASSERT_NEAR(field.pixels[y * field.width + x], expected, 1) << factor << " at " << x << ", " << y;
                }
        }
}

/// Against the true distance to the outline.
TEST(DistanceFieldsTest, SmoothFieldsTellTheDistanceToTheOutline)
{
    using Depth = std::function<float(float, float)>; // positive inside
    const auto box = [](float left, float top, float right, float bottom) -> Depth
    {
        return [=](float x, float y)
        {
            // Distances beyond the nearest side, negative within. If both are positive, a corner
            // is nearest; otherwise the larger one decides: -3 and -5 mean a depth of 3.
            const float dx = std::max(left - x, x - right), dy = std::max(top - y, y - bottom);
            return dx > 0 && dy > 0 ? -std::hypot(dx, dy) : -std::max(dx, dy);
        };
    };
    // The edges lie at fractions of a pixel, so that many pixels are partly covered.
    const std::pair<const char*, Depth> shapes[] = {
        {"disc", [](float x, float y) { return 8.3F - std::hypot(x - 10.2F, y - 9.7F); }},
        {"box", box(2.3F, 3.6F, 16.75F, 15.1F)},
        {"stem", box(8.25F, 1.4F, 11.7F, 18.6F)},
        {"turned", [stem = box(-3.2F, -7.1F, 3.2F, 7.3F)](float x, float y)
         { return stem(0.8F * (x - 10) + 0.6F * (y - 10), 0.8F * (y - 10) - 0.6F * (x - 10)); }},
    };
    for (const auto& [name, depth] : shapes)
    {
        const GrayPicture shape = MakeShape(20, 20,
                                            [&](int x, int y)
                                            {
                                                int covered = 0;
                                                // Coverage is counted at 16 by 16 points in each
                                                // pixel, i % 16 being the column and i / 16 the row.
                                                for (int i = 0; i < 256; ++i)
                                                    covered +=
                                                        depth(x + (i % 16 + 0.5F) / 16, y + (i / 16 + 0.5F) / 16) > 0;
                                                return covered / 256.0F;
                                            });
        constexpr int kSpread = 5;
        const GrayPicture field = ComputeAntiAliasedDistanceField(shape, kSpread);
        float worst = 0, sum = 0;
        int count = 0;
        // Only pixels over the picture itself are compared, not the border that the spread adds.
        for (int y = kSpread; y < 20 + kSpread; ++y)
            for (int x = kSpread; x < 20 + kSpread; ++x)
            {
                // The field can't tell distances beyond 5 + 1 = 6 pixels, so the true one is cut
                // there as well.
                const float expected = std::clamp(depth(x - kSpread + 0.5F, y - kSpread + 0.5F), -6.0F, 6.0F);
                // Turns a value back into pixels: 170 gives 42.5 / 127.5 * 6 = 2, inside.
                const float found = (field.pixels[y * field.width + x] - 127.5F) / 127.5F * 6;
                worst = std::max(worst, std::abs(found - expected));
                sum += std::abs(found - expected);
                ++count;
            }
        // Coverage alone doesn't tell where a corner lies.
        EXPECT_LT(worst, 0.65F) << name;
        EXPECT_LT(sum / count, 0.06F) << name;
    }
}
