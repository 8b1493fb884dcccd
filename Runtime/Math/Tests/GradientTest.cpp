#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/ColorSpace.h"

#include <gtest/gtest.h>

#include <cmath>

namespace
{
void ExpectColor(const ColorRGBAf& color, float r, float g, float b, float a, float epsilon = 1e-5F)
{
    EXPECT_TRUE(CompareApproximately(color, ColorRGBAf(r, g, b, a), epsilon))
        << color.r << " " << color.g << " " << color.b << " " << color.a;
}

const GradientColorKey kColors[] = {{{0, 0, 1}, 1}, {{1, 0, 0}, 0.2F}, {{0, 1, 0}, 0.6F}};
const GradientAlphaKey kAlphas[] = {{0, 0}, {1, 0.5F}};
} // namespace

TEST(GradientTest, FindsTheColorOfEachTime)
{
    Gradient gradient;
    ExpectColor(gradient.Evaluate(0.3F), 1, 1, 1, 1);
    gradient.SetKeys(kColors, 3, kAlphas, 2);
    const struct
    {
        float time;
        ColorRGBAf blended, next;
    } cases[] = {{-1, {1, 0, 0, 0}, {1, 0, 0, 0}},
                 {0.1F, {1, 0, 0, 0.2F}, {1, 0, 0, 1}},
                 {0.4F, {0.5F, 0.5F, 0, 0.8F}, {0, 1, 0, 1}},
                 {0.8F, {0, 0.5F, 0.5F, 1}, {0, 0, 1, 1}},
                 {2, {0, 0, 1, 1}, {0, 0, 1, 1}}};
    for (const Gradient::Mode mode : {Gradient::kBlend, Gradient::kFixed})
    {
        gradient.SetMode(mode);
        for (const auto& [time, blended, next] : cases)
        {
            const ColorRGBAf& c = mode == Gradient::kBlend ? blended : next;
            ExpectColor(gradient.Evaluate(time), c.r, c.g, c.b, c.a, 1e-4F);
        }
        // Four times at once have nothing to do with each other.
        const ColorRGBAx4 four = gradient.Evaluate4(Float4{0.8F, 0.1F, 2, 0.4F});
        for (int i = 0; i < 4; ++i)
        {
            const ColorRGBAf one = gradient.Evaluate((const float[]){0.8F, 0.1F, 2, 0.4F}[i]);
            ExpectColor(ColorRGBAf(four.r[i], four.g[i], four.b[i], four.a[i]), one.r, one.g, one.b, one.a, 0);
        }
    }
    gradient.SetMode(Gradient::kPerceptualBlend);
    ExpectColor(gradient.Evaluate(0.2F), 1, 0, 0, 0.4F, 0.005F);
    ExpectColor(gradient.Evaluate(0.6F), 0, 1, 0, 1, 0.005F);
}

TEST(GradientTest, AlwaysHasTwoToEightKeys)
{
    Gradient gradient;
    gradient.SetAlphaKeys((const GradientAlphaKey[]){{0.5F, 0.3F}}, 1);
    EXPECT_EQ(gradient.GetAlphaKeyCount(), 2);
    EXPECT_EQ(gradient.Evaluate(0.9F).a, 0.5F);
    gradient.SetColorKeys(nullptr, 0);
    EXPECT_EQ(gradient.GetColorKeyCount(), 2);
    const GradientColorKey many[12] = {};
    gradient.SetColorKeys(many, 12);
    EXPECT_EQ(gradient.GetColorKeyCount(), 8);

    Gradient other = gradient;
    EXPECT_TRUE(gradient == other);
    other.SetAlphaKeys(kAlphas, 2);
    EXPECT_FALSE(gradient == other);
}

TEST(ColorSpaceTest, ConvertsBetweenGammaAndLinear)
{
    const auto exact = [](double c) { return c <= 0.0031308 ? 12.92 * c : 1.055 * std::pow(c, 1 / 2.4) - 0.055; };
    for (int i = 0; i <= 1000; ++i)
    {
        const float c = i / 1000.0F;
        // Steps of a byte, and the table's own error of half a step.
        EXPECT_NEAR(LinearToGammaSpace4(Splat(c))[0], exact(c), 1.1 / 255);
        EXPECT_NEAR(LinearToGammaSpace4(Float4{c, 2, 0, 0})[0], exact(c), 1e-5);
        EXPECT_NEAR(GammaToLinearSpace(float(exact(c))), c, 1e-4);
    }
    EXPECT_EQ(LinearToGammaSpace4(Float4{0, 0.5F, 1, 0.25F})[1], 188 * 0.00392156886F);
    EXPECT_EQ(LinearToGammaSpace4(Float4{0, 0.5F, 1, 0.25F})[2], 1);
    EXPECT_EQ(GammaToLinearSpace(-0.3F), 0);

    const ColorRGBAf from(0.2F, 0.4F, 0.9F), to(1, 0, 0.3F);
    const ColorRGBx4 blend = OklabBlend4(from, to, Float4{0, 1, 0.5F, 0}, true);
    ExpectColor(ColorRGBAf(blend.r[0], blend.g[0], blend.b[0]), from.r, from.g, from.b, 1, 1e-3F);
    ExpectColor(ColorRGBAf(blend.r[1], blend.g[1], blend.b[1]), to.r, to.g, to.b, 1, 1e-3F);
    ColorRGBA32 bytes[4];
    BlendCubeRootLMS4(ColorToCubeRootLMS(from), ColorToCubeRootLMS(ColorRGBAf(0, 0, 0, 0)), Float4{0, 1, 0.5F, 0},
                      bytes);
    ExpectColor(ColorRGBAf(bytes[0]), from.r, from.g, from.b, 1, 1.1F / 255);
    EXPECT_EQ(bytes[1], ColorRGBA32(0, 0, 0, 0));
    EXPECT_EQ(bytes[2].a, 128);
}

TEST(ColorSpaceTest, KnowsColorsByNameAndTemperature)
{
    const struct
    {
        const char* text;
        bool isColor;
        ColorRGBA32 color;
    } cases[] = {{"#F00", true, {255, 0, 0}},
                 {"#F008", true, {255, 0, 0, 0x88}},
                 {"#12345678", true, {0x12, 0x34, 0x56, 0x78}},
                 {"#12345", false, {255, 255, 255}},
                 {"#GG0000", false, {255, 255, 255}},
                 {"#", false, {255, 255, 255}},
                 {"", false, {255, 255, 255}},
                 {"ReD", true, {255, 0, 0}},
                 {"transparent", true, {0, 0, 0, 0}},
                 {"redd", false, {255, 255, 255}}};
    for (const auto& [text, isColor, expected] : cases)
    {
        ColorRGBA32 color;
        EXPECT_EQ(ParseHtmlColor(text, color), isColor) << text;
        EXPECT_EQ(color, expected) << text;
    }

    EXPECT_EQ(CorrelatedColorTemperatureToRGB(500), CorrelatedColorTemperatureToRGB(1000));
    EXPECT_EQ(CorrelatedColorTemperatureToRGB(100000), CorrelatedColorTemperatureToRGB(40000));
    ExpectColor(CorrelatedColorTemperatureToRGB(6570), 1, 1, 1, 1, 0.06F);
    EXPECT_LT(CorrelatedColorTemperatureToRGB(3000).b, 0.5F);
    EXPECT_LT(CorrelatedColorTemperatureToRGB(15000).r, 0.7F);
}
