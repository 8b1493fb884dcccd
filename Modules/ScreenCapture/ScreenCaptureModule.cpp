/*
 * Connects the capture code to scripts and to the player loop. Two of the bound calls act at once:
 * one returns a new texture, the other copies the screen into a texture of the caller. The third
 * leaves a request with ScreenshotFiles, which a late step of the player loop turns into a file
 * once a frame is rendered.
 */
#include "Modules/ImageConversion/ImageLoading.h"
#include "Modules/ScreenCapture/CaptureScreen.h"
#include "Modules/ScreenCapture/ScreenshotFiles.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Screens/ScreenManager.h"

namespace
{
Texture2D* CaptureScreenshotAsTexture(int32_t superSize, int32_t stereoMode)
{
    // The image is freed on return, so the texture has to be made from it before that.
    const std::unique_ptr<Image> image = CaptureScreen(superSize, stereoMode);
    if (!image)
    {
        LogError("CaptureScreenshotAsTexture() failed to generate texture! Was method called before the 'end of frame' "
                 "state was reached?");
        return nullptr;
    }
    return CreateTextureFromImage(*image);
}

void CaptureScreenshotIntoRenderTexture(RenderTexture* texture)
{
    // The rectangle is the whole screen, whatever size the texture has.
    if (texture)
        texture->GrabPixels(0, 0, GetScreenManager().GetWidth(), GetScreenManager().GetHeight());
    else
        LogError("CaptureScreenshotIntoRenderTexture() The RenderTexture passed in argument is null. Please allocate "
                 "it prior to calling this function.");
}

void BindCalls()
{
    BindInternalCall<&CaptureScreenshotIntoRenderTexture>(
        "QuarnEngine.ScreenCapture::CaptureScreenshotIntoRenderTexture");
    BindInternalCall("QuarnEngine.ScreenCapture::CaptureScreenshot",
                     [](const core::string& path, int32_t superSize, int32_t stereoMode)
                     { ScreenshotFiles::Get().Request(path, superSize, stereoMode); });
    BindInternalCall<&CaptureScreenshotAsTexture>("QuarnEngine.ScreenCapture::CaptureScreenshotAsTexture");
}

void Initialize()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateCaptureScreenshot,
                      []
                      {
                          // A frame that isn't rendered leaves the request pending for a later
                          // one.
                          if (WillCurrentFrameRender())
                              ScreenshotFiles::Get().Update();
                      });
}

void Cleanup()
{
    // The step is removed first, so that no new write can start behind the wait for the last one.
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateCaptureScreenshot, nullptr);
    ScreenshotFiles::Get().Wait();
}
} // namespace

void RegisterModule_ScreenCapture()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
