/*
 * Lights a probe with an ambient colour and one directional light, then compares its evaluation in
 * three directions with known colours and with the formula of the shader.
 */
#include "Runtime/Math/SphericalHarmonicsL2.h"

#include <gtest/gtest.h>

TEST(SphericalHarmonicsL2Test, LightsSurfacesByTheirDirection)
{
    SphericalHarmonicsL2 probe;
    probe.AddAmbient(ColorRGBAf(0.1F, 0.2F, 0.3F));
    const Vector3f sun(2 / 3.0F, -1 / 3.0F, 2 / 3.0F);
    probe.AddDirectionalLight(sun, ColorRGBAf(1, 0.5F, 0));
    SphericalHarmonicsL2 half;
    half.AddWeighted(probe, 0.5F);
    // Half the probe added to itself makes the whole again, so `half` must match `probe` below,
    // and adding an object to itself must work.
    half.Add(half);

    const Vector3f directions[] = {sun, -sun, Vector3f(0.6F, 0, -0.8F)};
    Vector4f colors[3], s[7];
    half.Evaluate(directions, 3, colors);
    // Facing the light, both parts add up in full: 0.1 + 1, 0.2 + 0.5 and 0.3 + 0.
    EXPECT_TRUE(CompareApproximately(colors[0], Vector4f(1.1F, 0.7F, 0.3F, 1)));
    EXPECT_TRUE(CompareApproximately(colors[1], Vector4f(0.1588F, 0.2294F, 0.3F, 1), 1e-4F));

    // The same in the words of the shader.
    probe.GetShaderConstants(s);
    for (int i = 0; i < 3; ++i)
    {
        const auto [x, y, z] = directions[i];
        for (int channel = 0; channel < 3; ++channel)
            EXPECT_NEAR(colors[i][channel],
                        Dot(s[channel], Vector4f(x, y, z, 1)) +
                            Dot(s[3 + channel], Vector4f(x * y, y * z, z * z, z * x)) + s[6][channel] * (x * x - y * y),
                        1e-6F);
    }
}
