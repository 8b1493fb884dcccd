/*
 * Captures the screen to a file, as a new texture and into a render texture.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
/// The screen has 4 x 3 pixels, the game linear colours.
void CheckCaptures()
{
    ScreenCapture::CaptureScreenshot("screen.jpg");
    Texture2D* texture = ScreenCapture::CaptureScreenshotAsTexture();
    // Although the game works in linear colours, the captured texture has an sRGB format.
    Expect(GraphicsFormatUtility::GetFormat(texture) == GraphicsFormat::kRGBA8_SRGB);
    auto* target = New<RenderTexture>(RenderTextureDescriptor{.width = 4, .height = 3});
    ScreenCapture::CaptureScreenshotIntoRenderTexture(target);
    // A missing target must not throw.
    ScreenCapture::CaptureScreenshotIntoRenderTexture(nullptr);
}
const auto s_ScreenCaptureCalls = Class<void>("Game.ScreenCaptureCalls").StaticMethod("CheckCaptures", &CheckCaptures);
} // namespace
