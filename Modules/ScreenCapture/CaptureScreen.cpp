#include "Modules/ScreenCapture/CaptureScreen.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/KeptDraws.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Modules/UIRenderingInterface.h"
#include "Runtime/Modules/XRCaptureInterface.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace
{
bool ReadScreen(Image& image)
{
    if (!image.GetPixels() || !GetGfxDevice()->ReadbackImage(0, 0, image.GetWidth(), image.GetHeight(), image))
        return false;
    if (GetPlayerSettings().preserveFramebufferAlpha)
        return true;
    // Nobody sees through the screen, though what is drawn leaves less alpha there on some devices.
    constexpr uint32_t kOpaque = 0xFF000000;
    for (int row = 0; row < image.GetHeight(); ++row)
        for (uint32_t& pixel : std::span(reinterpret_cast<uint32_t*>(image.GetRowPtr(row)), size_t(image.GetWidth())))
            pixel |= kOpaque;
    return true;
}

/// While it lives, textures are as sharp as a larger screen needs them.
class SharperTextures
{
public:
    explicit SharperTextures(int superSize)
    {
        GLTextureSettings::GetAnisoLimits(m_MinAniso, m_MaxAniso);
        GLTextureSettings::SetAnisoLimits(kMostAniso, kMostAniso);
        const float sharper = -1 - std::log2(float(superSize));
        for (Texture* texture : FindAllObjects<Texture>())
        {
            const float bias = texture->GetSettings().m_MipBias;
            m_Textures.push_back({texture->GetInstanceID(), bias});
            Apply(*texture, texture->HasMipMap() && texture->GetDimension() == kTexDim2D ? bias + sharper : bias);
        }
    }
    ~SharperTextures()
    {
        GLTextureSettings::SetAnisoLimits(m_MinAniso, m_MaxAniso);
        for (const SavedTexture& saved : m_Textures)
            if (Texture* texture = PPtr<Texture>(saved.instanceID))
                Apply(*texture, saved.mipBias);
    }

private:
    static constexpr int32_t kMostAniso = 16;

    struct SavedTexture
    {
        int32_t instanceID;
        float mipBias;
    };

    static void Apply(Texture& texture, float mipBias)
    {
        texture.SetMipMapBias(mipBias);
        texture.ApplySettings();
    }

    int32_t m_MinAniso, m_MaxAniso;
    dynamic_array<SavedTexture> m_Textures{kMemTempAlloc};
};

/// Moves the picture of all cameras by parts of a pixel. They get their own projection back when it goes.
class ShiftedCameras
{
public:
    ShiftedCameras()
    {
        for (const int32_t instanceID : GetRenderManager().GetOnscreenCameras())
            if (Camera* camera = PPtr<Camera>(instanceID))
                camera->SaveMatrixState(m_Cameras.emplace_back(SavedCamera{instanceID, {}}).state);
    }
    ~ShiftedCameras()
    {
        for (const SavedCamera& saved : m_Cameras)
            if (Camera* camera = PPtr<Camera>(saved.instanceID))
                camera->RestoreMatrixState(saved.state);
    }

    void Shift(float x, float y)
    {
        for (const SavedCamera& saved : m_Cameras)
        {
            Camera* camera = PPtr<Camera>(saved.instanceID);
            if (!camera)
                continue;
            camera->RestoreMatrixState(saved.state);
            const Rectf pixels = camera->GetPixelRect();
            const float shiftX = x / (pixels.width * 0.5F), shiftY = y / (pixels.height * 0.5F);
            Matrix4x4f projection = camera->GetProjectionMatrix();
            if (camera->m_Orthographic)
            {
                projection.Get(0, 3) -= shiftX;
                projection.Get(1, 3) -= shiftY;
            }
            else
            {
                projection.Get(0, 2) += shiftX;
                projection.Get(1, 2) += shiftY;
            }
            camera->SetProjectionMatrix(projection);
        }
    }

private:
    struct SavedCamera
    {
        int32_t instanceID;
        CameraMatrixState state;
    };
    dynamic_array<SavedCamera> m_Cameras{kMemTempAlloc};
};

/// The frame's canvases went with the cameras that have drawn them.
void RenderAgain()
{
    const int32_t display = GetMainDisplayIndex();
    ClearUncoveredDisplaysForRedraw(*GetGfxDevice());
    if (UIRenderingInterface* canvases = GetUIRenderingInterface())
        canvases->EmitGeometryForDisplay(display);
    RenderDisplay(display);
}

/// Puts a picture's pixels into the large one. They are every so many of its pixels.
void Scatter(const Image& image, int superSize, int x, int y, const Image& large)
{
    for (int row = 0; row < image.GetHeight(); ++row)
    {
        const auto* from = reinterpret_cast<const uint32_t*>(image.GetRowPtr(row));
        auto* to = reinterpret_cast<uint32_t*>(large.GetRowPtr(row * superSize + y)) + x;
        for (int column = 0; column < image.GetWidth(); ++column)
            to[column * superSize] = from[column];
    }
}

std::unique_ptr<Image> CaptureSuperSized(int width, int height, int superSize)
{
    auto large = std::make_unique<Image>(width * superSize, height * superSize, kFormatRGBA8_UNorm);
    Image image(width, height, kFormatRGBA8_UNorm);
    if (!large->GetPixels())
        return nullptr;
    const SharperTextures textures(superSize);
    const RepeatedDraws draws;
    ShiftedCameras cameras;
    // The window goes on showing the last picture, which is the one that isn't moved.
    const int first = superSize / 2 + 1;
    for (int i = 0; i < superSize; ++i)
        for (int j = 0; j < superSize; ++j)
        {
            const int x = (first + j) % superSize, y = (first + i) % superSize;
            cameras.Shift(float(x) / float(superSize) - 0.5F, float(y) / float(superSize) - 0.5F);
            RenderAgain();
            if (!ReadScreen(image))
                return nullptr;
            Scatter(image, superSize, x, y, *large);
        }
    return large;
}
} // namespace

std::unique_ptr<Image> CaptureScreen(int32_t superSize, int32_t stereoMode)
{
    constexpr int kLargestSuperSize = 16;
    const int width = GetScreenManager().GetWidth(), height = GetScreenManager().GetHeight();
    if (XRCaptureInterface* xrDevice = GetXRCaptureInterface(); xrDevice && xrDevice->IsActive())
    {
        xrDevice->SetCaptureParameters(width, height, stereoMode);
        if (std::unique_ptr<Image> image = xrDevice->Capture())
            return image;
    }
    if (IsBatchmode()) // there is no window
        return nullptr;
    superSize = std::min(superSize, kLargestSuperSize);
    if (superSize > 1)
        return CaptureSuperSized(width, height, superSize);
    auto image = std::make_unique<Image>(width, height, kFormatRGBA8_UNorm);
    return ReadScreen(*image) ? std::move(image) : nullptr;
}
