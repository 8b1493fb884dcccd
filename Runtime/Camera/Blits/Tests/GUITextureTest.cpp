/*
 * Checks how GUI images are drawn and how their rectangles are laid onto the pixels of the screen.
 * The drawing tests put a small texture with a red edge into the window and read pixels back; the
 * others call the aligning functions and compare numbers, without drawing. Screen size and GUI
 * matrices are global, so a test sets them before it aligns anything and they are put back
 * afterwards.
 */
#include "Runtime/Camera/Blits/GUITexture.h"

#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>

namespace
{
using Pixel = OffscreenDevice::Pixel;
const Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlack = {0, 0, 0, 255};

// Bases are built before members, so the rendering system is running by the time the texture is
// created.
struct GUITextureTest : testing::Test, RenderingSystem
{
    GUITextureTest()
    {
        AddEngineShader("GUITexture");
        SetupDisplayPixelViewport(window.device, 0);
        texture.InitTexture(4, 4, kTextureFormatRGBA32);
        texture.SetFilterMode(kTexFilterPoint);
        for (int i = 0; i < 16; ++i)
        {
            // The first and last rows and columns 0 and 3 are red, which leaves two by two green
            // pixels in the middle.
            const bool isEdge = i < 4 || i >= 12 || i % 4 % 3 == 0;
            texture.SetPixel(0, 0, i % 4, i / 4, isEdge ? ColorRGBAf(1, 0, 0, 1) : ColorRGBAf(0, 1, 0, 1));
        }
        texture.Apply();
    }
    // The size would otherwise stay in force for the tests that follow.
    ~GUITextureTest() { SetGUIScreenSize({0, 0}); }

    Texture2D& texture = *Texture2D::Create();
    // Half of the range leaves the texture's colours unchanged, as the tests' full red and green
    // show.
    const ColorRGBA32 asItIs = {128, 128, 128, 128};
};
} // namespace

TEST_F(GUITextureTest, BordersKeepTheirWidth)
{
    // Without borders, 4 texels stretch over 32 pixels, 8 each: red up to 7, green from 8 to 23,
    // red from 24. With borders of 1 the edge stays one pixel wide, at 32 and 63.
    DrawGUITexture({.rect = Rectf(0, 32, 32, 32), .texture = &texture, .color = asItIs});
    DrawGUITexture({.rect = Rectf(32, 0, 32, 32), .texture = &texture, .borders = {1, 1, 1, 1}, .color = asItIs});
    for (const int x : {0, 7, 24, 31})
        EXPECT_EQ(window.GetPixel(x, 48), kRed) << x;
    EXPECT_EQ(window.GetPixel(8, 48), kGreen);
    EXPECT_EQ(window.GetPixel(16, 16), kBlack) << "nothing was drawn there";
    for (const int x : {32, 63})
        EXPECT_EQ(window.GetPixel(x, 16), kRed) << x;
    for (const int x : {33, 48, 62})
        EXPECT_EQ(window.GetPixel(x, 16), kGreen) << x;
    EXPECT_EQ(log.TakeText(), "");

    // Neither call draws; each leaves one message, in this order.
    DrawGUITexture({.texture = nullptr, .color = asItIs});
    DrawGUITexture({.rect = Rectf(0, 0, 64, 64), .texture = &texture, .color = asItIs, .pass = 1});
    EXPECT_EQ(log.TakeText(), "DrawGUITexture: texture is null\nInvalid pass number (1) for Graphics.DrawTexture. "
                              "Material=Hidden/Internal-GUITexture, npasses=1\n");
}

TEST_F(GUITextureTest, BordersFitIntoSmallRectangles)
{
    // Borders of 2 on both sides need 4 pixels but have 1, so they must shrink and not spill over.
    DrawGUITexture({.rect = Rectf(20, 20, 1, 1), .texture = &texture, .borders = {2, 2, 2, 2}, .color = asItIs});
    for (int y = 16; y < 26; ++y)
        for (int x = 16; x < 26; ++x)
            EXPECT_EQ(window.GetPixel(x, y) != kBlack, x == 20 && y == 20) << x << ", " << y;
}

TEST_F(GUITextureTest, EdgesLieOnPixels)
{
    // With identity matrices a GUI coordinate is one of clip space, so its pixel is (x + 1) * 50:
    // 0.3 gives 65, and 0.0049 gives 50.245, which becomes 50 and so 0 again.
    SetGUIScreenSize({100, 100});
    Vector2f pixel;
    EXPECT_NEAR(GUIAlignToDevicePixel({0.3F, 0.3F}, &pixel).x, 0.3F, 1e-5F);
    EXPECT_EQ(pixel.x, 65);
    EXPECT_EQ(GUIAlignToDevicePixel({0.0049F, 0}, &pixel).x, 0);
    EXPECT_EQ(pixel.x, 50);
    const Rectf rect = GUIAlignRectToDevicePixel(Rectf(0.0049F, 0, 0.3F, 0.1F));
    EXPECT_EQ(rect.x, 0);
    EXPECT_NEAR(rect.width, 0.3F, 1e-5F);
}

/// As in inventories, on screens for which the GUI is scaled.
TEST_F(GUITextureTest, ImagesSideBySideTouch)
{
    SetGUIScreenSize({100, 100});
    for (const float scale : {1.0F, 1.25F, 1.5F, 2.0F / 3})
    {
        Matrix4x4f toClip, toGUI;
        // One GUI unit is `scale` pixels wide, as clip space spans 2 over 100 pixels.
        toClip.SetScale(Vector3f(scale / 50, scale / 50, 1));
        toGUI.SetScale(Vector3f(50 / scale, 50 / scale, 1));
        SetGUIMatrices(toClip, toGUI);
        std::set<long> sizes, lineWidths;
        for (float x = 0; x < 40; x += 5.5F)
        {
            const Rectf image(x, x, 5.5F, 5.5F), next(x + 5.5F, x + 5.5F, 5.5F, 5.5F);
            // Covers the same area as the image but starts at its far corner, so its right edge is
            // the image's left one.
            const Rectf mirrored(image.GetRight(), image.GetBottom(), -5.5F, -5.5F);
            EXPECT_NEAR(GUIAlignRectToDevicePixel(image).GetRight(), GUIAlignRectToDevicePixel(next).x, 1e-4F);
            EXPECT_NEAR(GUIAlignRectToDevicePixel(image).x, GUIAlignRectToDevicePixel(mirrored).GetRight(), 1e-4F);
            // Moving keeps the size the same at each position, whereas aligning rounds both edges,
            // so that neighbours meet but widths may differ.
            sizes.insert(std::lround(GUIMoveRectToDevicePixel(image).width * scale));
            // Rounding the edges alone wouldn't do for thin lines: at 2/3, 5.5 and 6.5 both land
            // on pixel 4 and the line vanishes; at 1.5 they land on 8 and 10.
            lineWidths.insert(std::lround(GUIAlignRectToDevicePixel(Rectf(x, 0, 1, 9)).width * scale));
        }
        EXPECT_EQ(sizes.size(), 1U) << scale;
        EXPECT_EQ(lineWidths, std::set<long>{1}) << scale;
    }
    SetGUIMatrices(Matrix4x4f::identity, Matrix4x4f::identity);
}

TEST_F(GUITextureTest, NeedlesKeepTheirWidthAsTheyTurn)
{
    SetGUIScreenSize({100, 100});
    for (int angle = 0; angle < 360; angle += 15)
    {
        SCOPED_TRACE(angle);
        Matrix4x4f toClip, toGUI;
        // A scale of 0.02 makes a GUI unit one pixel, so only the turn can upset the alignment.
        toClip.SetTRS(Vector3f::kZero, EulerToQuaternion({0, 0, float(angle) * kPi / 180}), Vector3f(0.02F, 0.02F, 1));
        Matrix4x4f::Invert(toClip, toGUI);
        SetGUIMatrices(toClip, toGUI);
        const Rectf needle = GUIAlignRectToDevicePixel(Rectf(-1, 0, 2, 30.3F));
        EXPECT_NEAR(needle.x, -1, 0.001F);
        EXPECT_NEAR(needle.width, 2, 0.001F);
        // At right angles the edges follow the pixel grid and 30.3 is rounded to 30. At other
        // angles they can't, so the length has to stay as it is.
        EXPECT_NEAR(needle.height, angle % 90 == 0 ? 30 : 30.3F, 0.001F);
    }
    SetGUIMatrices(Matrix4x4f::identity, Matrix4x4f::identity);
}
