#include "Runtime/Input/SoftwareCursor.h"

#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Screens/Cursor.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct SoftwareCursorTest : testing::Test, RenderingSystem
{
    ~SoftwareCursorTest() { ReleaseCursorRegistry(); }

    FakeDesktop desktop;
};
} // namespace

TEST_F(SoftwareCursorTest, IsSeenWhileTheCursorIs)
{
    AddEngineShader("GUITexture");
    SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
    Texture2D& white = *Texture2D::Create();
    white.InitTexture(4, 4, kTextureFormatRGBA32);
    for (int i = 0; i < 16; ++i)
        white.SetPixel(0, 0, i % 4, i / 4, {1, 1, 1, 1});
    white.Apply();
    SetCursor(&white, {0, 3}, kCursorForceSoftware); // the mouse is in the lower left corner
    const auto isSeen = [&]
    {
        window.device.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0);
        DrawSoftwareCursor(0);
        return window.GetPixel(1, 1)[0] == 255;
    };
    EXPECT_TRUE(isSeen());
    screen.SetShowCursor(false);
    EXPECT_FALSE(isSeen());
    screen.SetShowCursor(true);
    screen.SetCursorLockState(kCursorLocked);
    EXPECT_FALSE(isSeen()) << "locked ones are hidden";

    screen.SetCursorLockState(kCursorFree);
    window.device.Clear(kGfxClearAll, {0, 1, 0, 1}, 1, 0);
    BeginDisplay(1);
    DrawSoftwareCursor(1);
    EndDisplay();
    EXPECT_EQ(window.GetPixel(1, 1)[1], 255) << "a display on which nobody draws keeps its picture";
}
