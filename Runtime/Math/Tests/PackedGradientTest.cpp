/*
 * Compares the packed form of a gradient, which evaluates four times at once, with the gradient
 * itself. Each round makes random keys, then builds and compares once for each of the three modes.
 */
#include "Runtime/Math/PackedGradient.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/XorshiftRandom.h"

#include <gtest/gtest.h>

TEST(PackedGradientTest, HasTheColorsOfItsGradient)
{
    XorshiftRandom random;
    for (int round = 0; round < 300; ++round)
    {
        GradientColorKey colors[8];
        GradientAlphaKey alphas[8];
        for (int i = 0; i < 8; ++i) // some have the time of the next one
        {
            // Times are multiples of 1/24. Key 0 can land on 3/24, where key 1 may begin, and key
            // 7 reaches 24/24 at most.
            colors[i] = {{random.GetFloat(), random.GetFloat(), random.GetFloat()},
                         (i * 3 + random.RangeInt(0, 4)) / 24.0F};
            alphas[i] = {random.GetFloat(), (i * 3 + random.RangeInt(0, 4)) / 24.0F};
        }
        Gradient gradient;
        gradient.SetKeys(colors, random.RangeInt(1, 9), alphas, random.RangeInt(1, 9));
        PackedGradient packed;
        const auto compare = [&](Gradient::Mode mode, auto evaluate, int tolerance)
        {
            gradient.SetMode(mode);
            packed.Build(gradient);
            Float4 times;
            // These times lie strictly between multiples of 1/24 and so never on a key, where a
            // fixed gradient jumps and rounding would decide the color.
            for (int i = 0; i < 4; ++i)
                times[i] = (random.RangeInt(0, 24) + random.RangeFloat(0.01F, 0.99F)) / 24;
            // The blending modes also get the times 0, 0.5 and 1, in a changing slot.
            if (mode != Gradient::kFixed) // whose keys end a little early
                times[round % 4] = round % 3 / 2.0F;
            ColorRGBA32 found[4];
            (packed.*evaluate)(times, found);
            for (int i = 0; i < 4; ++i)
            {
                const ColorRGBA32 expected(gradient.Evaluate(times[i]));
                EXPECT_NEAR(found[i].r, expected.r, tolerance) << times[i];
                EXPECT_NEAR(found[i].g, expected.g, tolerance);
                EXPECT_NEAR(found[i].b, expected.b, tolerance);
                EXPECT_NEAR(found[i].a, expected.a, tolerance);
            }
        };
        // Tolerances are in steps of a color byte; fixed colors are not blended and must match
        // exactly.
        compare(Gradient::kBlend, &PackedGradient::EvaluateBlend4, 2);
        compare(Gradient::kFixed, &PackedGradient::EvaluateFixed4, 0);
        compare(Gradient::kPerceptualBlend, &PackedGradient::EvaluatePerceptual4, 3);
    }
}
