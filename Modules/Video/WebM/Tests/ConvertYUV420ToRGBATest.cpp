/*
 * Compares the converter's output with the same formula worked out in plain int arithmetic, pixel
 * by pixel. Random planes, with and without alpha, go through widths that leave different
 * remainders after the groups of 32, so on processors with AVX2 both ways of converting and the
 * change between them are covered.
 */
#include "Modules/Video/WebM/ConvertYUV420ToRGBA.h"

#include <gtest/gtest.h>
#include <random>

TEST(ConvertYUV420ToRGBATest, GivesTheSameColorsInEveryWidth)
{
    constexpr int kHeight = 3, kStride = 100;
    std::mt19937 random(1);
    std::vector<uint8_t> y(kStride * kHeight), u(kStride * 2), v(kStride * 2), a(kStride * kHeight);
    for (int round = 0; round < 200; ++round)
    {
        // Widths run from 1 to 80: no, one or two groups of 32, with differing rests.
        const int width = 1 + round % 80;
        for (std::vector<uint8_t>* const plane : {&y, &u, &v, &a})
            for (uint8_t& value : *plane)
                value = round < 100 ? uint8_t(random()) : uint8_t(random() % 2 * 255); // also what overflows
        const bool hasAlpha = round % 3 == 0;
        std::vector<uint8_t> out(size_t(width) * 4 * kHeight);
        ConvertYUV420ToRGBA(
            {y.data(), u.data(), v.data(), hasAlpha ? a.data() : nullptr, kStride, kStride, kStride, kStride},
            ImageReference(width, kHeight, width * 4, kFormatRGBA8_UNorm, out.data()));
        for (int row = 0; row < kHeight; ++row)
            for (int x = 0; x < width; ++x)
            {
                // An int holds what 16 bits can't: y = u = 255 makes 33815 for blue, expected as
                // 255.
                const int light = 74 * y[row * kStride + x];
                const int chroma = row / 2 * kStride + x / 2;
                const int expected[] = {(light + 102 * v[chroma] - 14240) >> 6,
                                        (light - 25 * u[chroma] - 52 * v[chroma] + 8672) >> 6,
                                        (light + 127 * u[chroma] - 17440) >> 6, hasAlpha ? a[row * kStride + x] : 255};
                for (int channel = 0; channel < 4; ++channel)
                    ASSERT_EQ(out[(row * width + x) * 4 + channel], std::clamp(expected[channel], 0, 255))
                        << width << " wide: " << x << ", " << row << " channel " << channel;
            }
    }
}
