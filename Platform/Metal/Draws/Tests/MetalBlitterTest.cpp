/*
 * Blits a white image of 4 by 2 pixels to a target of 8 by 8 and compares the result with a
 * picture in text.
 */
#include "Platform/Metal/Draws/MetalBlitter.h"
#include "MetalDrawFixture.h"

using MetalBlitterTest = MetalDrawFixture;

TEST_F(MetalBlitterTest, BlitsKeepTheShapeWhenAsked)
{
    const uint8_t pixels[4 * 2 * 4] = {255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
                                       255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255};
    constexpr TextureID kImage = TextureID(1001);
    m_Device.UploadTexture2D(kImage, kTexDim2D, pixels, sizeof(pixels), 4, 2, kFormatRGBA8_UNorm, 1, 0);
    MetalBlitter blitter;
    Gpu::Texture* const target = GetMetal(m_Target.color[0])->texture;
    ASSERT_TRUE(blitter.PrepareBlitter(target));
    blitter.BlitTextureID(m_Device, kImage, true);
    // Scaled by 2, the image is 8 wide and 4 high, which leaves two empty rows above and below.
    EXPECT_EQ(ReadPicture(), "........\n"
                             "........\n"
                             "########\n"
                             "########\n"
                             "########\n"
                             "########\n"
                             "........\n"
                             "........\n");
    blitter.BlitTextureID(m_Device, kImage, false);
    // Stretched over the whole target, the image now reaches the corner that was empty before.
    EXPECT_EQ(GetPixel(0, 0)[0], 255);
    // An unknown texture has no expectation beyond the call's return.
    blitter.BlitTextureID(m_Device, TextureID(1002), false); // there is none
    m_Device.DeleteTexture(kImage);
}
