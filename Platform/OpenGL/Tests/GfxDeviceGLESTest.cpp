/*
 * Runs the real OpenGL device on an offscreen target and checks what depends on the context: the
 * compute capability for a forced level, the lifetime of framebuffers, and the moment a frame is
 * presented. Results are read back as pixels or from global state.
 */
#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Tests/Support/OffscreenDevice.h"

#include <gtest/gtest.h>

TEST(GfxDeviceGLESTest, HasComputeShadersOnlyWhenAskedForTheFirstLevelWithThem)
{
    for (const uint32_t level : {kGfxLevelCore45, kGfxLevelCore43, kGfxLevelNone})
    {
        // Has to be set before the device is created. The last pass leaves kGfxLevelNone behind
        // for later tests.
        g_ForcedOpenGLLevel = level;
        OffscreenDevice offscreen;
        EXPECT_EQ(GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute), level == kGfxLevelCore43) << level;
        EXPECT_EQ(offscreen.GetPixel(0, 0), (OffscreenDevice::Pixel{0, 0, 0, 255}));
    }
}

TEST(GfxDeviceGLESTest, FramebuffersGoWithTheirContext)
{
    OffscreenDevice offscreen;
    GraphicsContextHandle window = CreateWindowGraphicsContext(GetRequestedGLContextLevel(), false, true, kFormatNone);
    ASSERT_TRUE(MakeGraphicsContextCurrent(window));
    offscreen.Activate();
    offscreen.device.Clear(kGfxClearColor, {1, 0, 0, 1}, 1, 0);
    GLApi& api = GetGLApi();
    GLint framebuffer = 0;
    api.glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &framebuffer);
    ASSERT_NE(framebuffer, 0);

    DestroyGraphicsContext(window);
    // Framebuffers are not shared between contexts, and a core profile refuses to bind a name it
    // does not know. The error therefore shows that the framebuffer is gone.
    api.glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    EXPECT_EQ(api.glGetError(), GLenum(GL_INVALID_OPERATION)) << "all textures in it would stay";
    offscreen.Activate();
    // The red from before is still there: the colour outlives the framebuffer it was drawn
    // through.
    EXPECT_EQ(offscreen.GetPixel(0, 0), (OffscreenDevice::Pixel{255, 0, 0, 255}));
}

/// The next frame may begin much later: it waits for its time, or for the display.
TEST(GfxDeviceGLESTest, ShowsEachFrameBeforeTheNextOneBegins)
{
    OffscreenDevice offscreen;
    SetPresentAfterDrawPending(false);
    SetFrameAwaitingPresent(true);
    PresentAfterDraw();
    EXPECT_FALSE(GetFrameAwaitingPresent());
}
