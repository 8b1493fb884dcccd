#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

namespace
{
// Provisional: no image of the screen can be read back yet, nor written to a file.

void CaptureScreenshot(const char* path, int32_t superSize, int32_t stereoCaptureMode)
{
    LogError("Failed to capture the screen for '%s'", path);
}

Texture* CaptureScreenshotAsTexture(int32_t superSize, int32_t stereoCaptureMode)
{
    LogError("CaptureScreenshotAsTexture() failed to generate texture! Was method called before the 'end of frame' "
             "state was reached?");
    return nullptr;
}

void CaptureScreenshotIntoRenderTexture(Texture* renderTexture)
{
    if (!renderTexture)
        LogError("CaptureScreenshotIntoRenderTexture() The RenderTexture passed in argument is null. Please allocate "
                 "it prior to calling this function.");
}

void BindCalls()
{
    BindInternalCall<&CaptureScreenshotIntoRenderTexture>(
        "QuarnEngine.ScreenCapture::CaptureScreenshotIntoRenderTexture");
    BindInternalCall<&CaptureScreenshot>("QuarnEngine.ScreenCapture::CaptureScreenshot");
    BindInternalCall<&CaptureScreenshotAsTexture>("QuarnEngine.ScreenCapture::CaptureScreenshotAsTexture");
}
} // namespace

void RegisterModule_ScreenCapture()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
