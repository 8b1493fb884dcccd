#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Tests/Support/OffscreenDevice.h"

#include <gtest/gtest.h>

TEST(GfxDeviceGLESTest, HasComputeShadersOnlyWhenAskedForTheFirstLevelWithThem)
{
    for (const uint32_t level : {kGfxLevelCore45, kGfxLevelCore43, kGfxLevelNone})
    {
        g_ForcedOpenGLLevel = level;
        OffscreenDevice offscreen;
        EXPECT_EQ(GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute), level == kGfxLevelCore43) << level;
        EXPECT_EQ(offscreen.GetPixel(0, 0), (OffscreenDevice::Pixel{0, 0, 0, 255}));
    }
}
