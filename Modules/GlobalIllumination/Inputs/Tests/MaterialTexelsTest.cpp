/*
 * Checks against numbers worked out by hand how material pictures are dilated and then halved in
 * size. Each case reduces a 4x4 picture to 2x2, so result[0] covers texels 0, 1, 4 and 5, and
 * result[3] covers 10, 11, 14 and 15.
 */
#include "Modules/GlobalIllumination/Inputs/MaterialTexels.h"

#include "Modules/GlobalIllumination/Data/GIFiles.h"
#include "Runtime/Math/HalfFloat.h"

#include <array>
#include <gtest/gtest.h>
#include <vector>

namespace
{
using Bytes = std::array<uint8_t, 4>;
using Halves = std::array<uint16_t, 4>;

Halves ToHalves(float red, float green, float blue, float alpha)
{
    return {FloatToHalf(red), FloatToHalf(green), FloatToHalf(blue), FloatToHalf(alpha)};
}
} // namespace

TEST(MaterialTexelsTest, ColorsSpreadWithinTheirGroup)
{
    // The upper left of these four is clear; between others, it would become {169, 0, 85, 191}.
    std::vector<Bytes> picture(4 * 4);
    picture[1] = {255, 0, 0, 255};
    picture[4] = {0, 0, 255, 128};
    std::vector<uint32_t> values(4 * 4, 1);
    const TexelGroupMap groups{values.data(), 4, 4};
    const auto run = [&](const TexelGroupMap* map)
    {
        std::vector<Bytes> result(2 * 2);
        DilateAndDownsampleAlbedo(picture.data(), 4, 4, result.data(), map);
        return result;
    };
    // Texels 0 and 5 are both clear and take the same blend, so red is 593 / 4 = 148.
    const Bytes spread = {(169 + 255 + 0 + 169) / 4, 0, (85 + 0 + 255 + 85) / 4, (191 + 255 + 128 + 191) / 4};
    EXPECT_EQ(run(nullptr)[0], spread);
    EXPECT_EQ(run(&groups)[0], spread);
    EXPECT_EQ(run(nullptr)[3], Bytes()) << "nothing near";

    // Both clear texels now form a group without any colour to take, so they count as zero.
    values[0] = values[5] = 2;
    EXPECT_EQ(run(&groups)[0], (Bytes{255 / 4, 0, 255 / 4, (255 + 128) / 4}));
    const TexelGroupMap tooSmall{values.data(), 2, 2};
    EXPECT_EQ(run(&tooSmall)[0], spread);

    // Alpha must not weight the mean: red is (13 + 3 * 10) / 4 = 10.75, while weighting would give
    // 12.
    picture.assign(4 * 4, {10, 20, 30, 1});
    picture[0] = {13, 20, 30, 255};
    EXPECT_EQ(run(nullptr)[0], (Bytes{10, 20, 30, 64})) << "the mean, rounded down";
}

TEST(MaterialTexelsTest, GlowSpreadsAsNumbers)
{
    std::vector<Halves> picture(4 * 4), result(2 * 2);
    picture[10] = ToHalves(0.5F, 0.25F, 100, 1); // all others take it over, but the outermost
    DilateAndDownsampleEmission(picture.data(), 4, 4, result.data(), nullptr);
    EXPECT_EQ(result[3], picture[10]);
    // Of these four, only texel 5 touches texel 10, so a quarter of it remains.
    EXPECT_EQ(result[0], ToHalves(0.125F, 0.0625F, 25, 0.25F));

    picture.assign(4 * 4, ToHalves(65504, -1, 1.0009766F, 1));
    picture[0] = ToHalves(65504, -1, 1, 1);
    // One infinity makes the whole mean infinite.
    picture[1][0] = 0x7C00;
    DilateAndDownsampleEmission(picture.data(), 4, 4, result.data(), nullptr);
    EXPECT_EQ(result[0], (Halves{0x7C00, 0xBC00, 0x3C00, 0x3C00})) << "without rounding up";
}
