#pragma once

#include "ScriptClasses/RenderTextures.h"

namespace QuarnEngine
{

/// Takes pictures of what the game shows.
struct ScreenCapture
{
    static constexpr int32_t kLeftEye = 1; ///< one eye of a head-mounted display

    /// Writes a PNG file of this frame, so many times as large as the screen. A relative path begins in the bundle's
    /// `Resources/Data`, where players may not write: see Application::GetPersistentDataPath.
    static void CaptureScreenshot(const std::string& path, int32_t superSize = 1)
    {
        CallEngine<"QuarnEngine.ScreenCapture::CaptureScreenshot">(path, superSize, kLeftEye);
    }
    /// Takes the picture. Call it at the end of a frame.
    static Texture2D* CaptureScreenshotAsTexture(int32_t superSize = 1)
    {
        return CallEngine<"QuarnEngine.ScreenCapture::CaptureScreenshotAsTexture", Texture2D*>(superSize, kLeftEye);
    }
    static void CaptureScreenshotIntoRenderTexture(RenderTexture* texture)
    {
        CallEngine<"QuarnEngine.ScreenCapture::CaptureScreenshotIntoRenderTexture">(texture);
    }
};

} // namespace QuarnEngine
