/*
 * Checks how curves and gradients are laid out in one shared texture, and the descriptors that
 * tell where to find them. Baking returns a descriptor and keeps the texels until
 * UploadPendingRows writes them to the texture, so the tests bake, upload and then read pixels.
 * The fixture's counts decide all the rows that the tests expect.
 */
#include "Modules/VFX/Batches/VFXBakedCurveTexture.h"

#include "Modules/VFX/Data/VFXExpression.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/HalfFloat.h"
#include "Tests/Support/ObjectSystem.h"

#include <bit>
#include <cmath>
#include <gtest/gtest.h>

namespace
{
/// Five constant curves, two for each of four effects; a constant gradient, and one for each.
struct VFXBakedCurveTextureTest : testing::Test, ObjectSystem
{
    VFXBakedCurveTextureTest()
    {
        SetGfxDevice(&device);
        // Declares every use of the texture's format as supported, whatever the null device says
        // of itself.
        GetGraphicsCaps().m_FormatCaps[kFormatRGBA16_SFloat] = ~0U;
        texture = Texture2D::Create();
        EXPECT_TRUE(baked.InitializeTexture(*texture));
    }
    ~VFXBakedCurveTextureTest() override
    {
        // The texture is destroyed while its device is still set.
        DestroyAllObjects();
        GetGraphicsCaps() = GraphicsCaps();
        SetGfxDevice(nullptr);
    }

    static AnimationCurve MakeCurve(float start, float end, float value)
    {
        AnimationCurve curve;
        curve.AddKey({start, 0});
        // Without a length there is just the one key, which gives the curve of no duration that
        // the last test needs.
        if (end > start)
            curve.AddKey({end, value});
        return curve;
    }

    NullGfxDevice device{kMemGfxDevice};
    Texture2D* texture;
    VFXExpressionContainer expressions = {.constantBakeCurveCount = 5,
                                          .constantBakeGradientCount = 1,
                                          .dynamicBakeCurveCount = 2,
                                          .dynamicBakeGradientCount = 1};
    // Built from expressions, so it must be declared after it.
    VFXBakedCurveTexture baked{expressions, 4};
};
} // namespace

TEST_F(VFXBakedCurveTextureTest, HasARowForFourCurvesOrAGradient)
{
    // There are 5 + 2 * 4 = 13 curves, four to a row, which takes 4 rows. Then come 1 row for the
    // constant gradient and 4 for those of the effects.
    constexpr float kHeight = 4 + 1 + 4;
    EXPECT_EQ(baked.GetHeight(), kHeight);
    // Index 6 is the second curve of an effect, after the 5 constant ones. For slot 3 that makes 5
    // + 3 * 2 + 1 = 12, which is the first channel of row 3.
    const Vector4f descriptor = baked.BakeCurve(3, 6, MakeCurve(2, 4, 8)); // curve 12
    // The halves are a scale and an offset that take time to the range 0 to 1. From 2 to 4 the
    // scale is 1 / 2 and the offset -2 / 2, so time 2 gives 0 and time 4 gives 1.
    EXPECT_EQ(std::bit_cast<uint32_t>(descriptor.x), FloatToHalf(0.5F) | uint32_t(FloatToHalf(-1)) << 16);
    EXPECT_EQ(descriptor.y, 1);
    EXPECT_EQ(descriptor.z, 3.5F / kHeight);
    EXPECT_EQ(std::bit_cast<uint32_t>(descriptor.w), 12u);

    Gradient gradient;
    gradient.SetMode(Gradient::kFixed);
    // Index 1 is the effect's own gradient, so slot 2 has row 4 + 1 + 2 = 7. The half added to it
    // points to the row's middle.
    EXPECT_EQ(baked.BakeGradient(2, 1, gradient), Vector3f(7.5F / kHeight, 1, 1));
    EXPECT_TRUE(baked.UploadPendingRows(*texture));
    // The first upload has left nothing pending.
    EXPECT_FALSE(baked.UploadPendingRows(*texture));
    EXPECT_EQ(texture->GetPixel(0, 0, 127, 3).r, 8);
    EXPECT_EQ(texture->GetPixel(0, 0, 127, 3).g, 0);
    EXPECT_EQ(texture->GetPixel(0, 0, 0, 7).g, 1);
}

TEST_F(VFXBakedCurveTextureTest, BakesOnceWhatIsTheSameForAll)
{
    baked.SetFirstUpdatedSlot(1);
    // Curve 4 is constant, and slot 0 comes before the first updated slot. It therefore gets its
    // descriptor, but nothing is baked for it.
    const Vector4f descriptor = baked.BakeCurve(0, 4, MakeCurve(0, 1, 131008));
    // 131008 is twice 65504, the largest half float, so the values are stored divided by 2 and the
    // descriptor holds the factor.
    EXPECT_EQ(descriptor.y, 2);
    EXPECT_FALSE(baked.UploadPendingRows(*texture));
    EXPECT_EQ(baked.BakeCurve(1, 4, MakeCurve(0, 1, 131008)), descriptor);
    EXPECT_TRUE(baked.UploadPendingRows(*texture));
    EXPECT_EQ(texture->GetPixel(0, 0, 127, 1).r, 65504); // shaders double it
}

TEST_F(VFXBakedCurveTextureTest, TakesCurvesWithoutLength)
{
    // No key and a single key both give a length of 0. The scale must then be 1, not the result of
    // a division by 0.
    for (const AnimationCurve& curve : {AnimationCurve(), MakeCurve(3, 3, 0)})
    {
        const Vector4f descriptor = baked.BakeCurve(0, 0, curve);
        EXPECT_EQ(std::bit_cast<uint32_t>(descriptor.x) & 0xFFFF, FloatToHalf(1));
    }
}
