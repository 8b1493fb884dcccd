/*
 * Checks Perlin noise against known values, its zeros at whole coordinates, its period of 256 and
 * its symmetry about zero.
 */
#include "Runtime/Math/PerlinNoise.h"

#include <gtest/gtest.h>

TEST(PerlinNoiseTest, IsSmoothMirroredAndRepeats)
{
    // From Ken Perlin's own program.
    EXPECT_FLOAT_EQ(PerlinNoise2D(3.25F, 42.75F), 0.146484375F);
    EXPECT_FLOAT_EQ(PerlinNoise2D(200.5F, 255.5F), 0.25F);
    EXPECT_NEAR(PerlinNoise2D(-0.1F, 0.7F), -0.159636F, 1e-6F);

    EXPECT_EQ(PerlinNoise2D(17, 255), 0);
    // Floats this large have no fraction, so they are whole coordinates too.
    EXPECT_EQ(PerlinNoise2D(1e20F, -1e10F), 0);
    // Start and step are exact in binary, so adding 256 does not round.
    for (float x = 0.25F; x < 256; x += 13.375F)
    {
        EXPECT_EQ(PerlinNoise1D(x), PerlinNoise2D(x, 0));
        EXPECT_EQ(PerlinNoise1D(x), PerlinNoise1D(x + 256));
        EXPECT_EQ(PerlinNoise1D(x), PerlinNoise1D(-x));
    }
}
