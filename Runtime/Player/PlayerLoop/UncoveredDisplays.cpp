#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Screens/DisplayList.h"

#include <set>
#include <utility>

namespace
{
constexpr int32_t kNoDisplay = -1;
int32_t s_DisplayWithoutCamera = kNoDisplay; // while it is drawn, until somebody draws an overlay
std::set<int32_t> s_UncoveredDisplays;       // in this frame

template <class Predicate>
bool HasCameraThat(Predicate isMeant, int32_t display)
{
    for (const int32_t instanceID : GetRenderManager().GetOnscreenCameras())
        if (Camera* camera = PPtr<Camera>(instanceID);
            camera && camera->IsValidToRender() && camera->GetTargetDisplay() == display && isMeant(*camera))
            return true;
    return false;
}

bool ClearsColor(const Camera& camera)
{
    return camera.m_ClearFlags == kCameraClearSkybox || camera.m_ClearFlags == kCameraClearSolidColor;
}

/// One that clears nothing wants to see the last frame.
bool DecidesOnWholeDisplay(const Camera& camera)
{
    const Rectf& rect = camera.m_NormalizedViewPortRect;
    const bool fillsDisplay = rect.x <= 0 && rect.y <= 0 && rect.x + rect.width >= 1 && rect.y + rect.height >= 1;
    return fillsDisplay && (ClearsColor(camera) || camera.m_ClearFlags == kCameraClearNothing);
}
} // namespace

bool HasCamera(int32_t display)
{
    return HasCameraThat([](const Camera&) { return true; }, display);
}

void BeginDisplay(int32_t display)
{
    if (HasCameraThat(&ClearsColor, display) && !HasCameraThat(&DecidesOnWholeDisplay, display))
        s_UncoveredDisplays.insert(display);
    s_DisplayWithoutCamera = HasCamera(display) ? kNoDisplay : display;
}

void BeginOverlay()
{
    if (s_DisplayWithoutCamera != kNoDisplay)
        s_UncoveredDisplays.insert(std::exchange(s_DisplayWithoutCamera, kNoDisplay));
}

void EndDisplay()
{
    s_DisplayWithoutCamera = kNoDisplay;
}

void ClearUncoveredDisplays(GfxDevice& device)
{
    const std::set<int32_t> displays = std::exchange(s_UncoveredDisplays, {});
    if (displays.empty() || GetRealGfxDevice()->GetRenderer() == kGfxDeviceMetal) // which has new back buffers anyway
        return;
    for (const int32_t display : displays)
    {
        device.SetActiveDisplay(display);
        RenderTexture::SetActive(nullptr);
        device.Clear(kGfxClearAll, ColorRGBAf(0, 0, 0, 1), 1, 0);
    }
    device.SetActiveDisplay(GetMainDisplayIndex());
}
