/*
 * Finds displays on which cameras leave old pictures visible, and clears them to black. While
 * displays are drawn, BeginDisplay and BeginOverlay collect them in one set. After the frame, that
 * set becomes the list of cleared displays and each of them is cleared. The next frame consults
 * the list to see whether a display must still be cleared before its cameras draw.
 */
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Screens/DisplayList.h"

#include <set>
#include <utility>

namespace
{
constexpr int32_t kNoDisplay = -1;
int32_t s_DisplayWithoutCamera = kNoDisplay; // while it is drawn, until somebody draws an overlay
std::set<int32_t> s_UncoveredDisplays;       // in this frame
std::set<int32_t> s_ClearedDisplays;         // before this frame

template <class Predicate>
bool HasCameraThat(Predicate isMeant, int32_t display)
{
    // A camera that no longer exists resolves to null and is passed over.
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
    // A rectangle may reach beyond the display: x = -0.1 with width 1.2 ends at 1.1 and fills it,
    // x = 0 with width 0.5 doesn't.
    const bool fillsDisplay = rect.x <= 0 && rect.y <= 0 && rect.x + rect.width >= 1 && rect.y + rect.height >= 1;
    return fillsDisplay && (ClearsColor(camera) || camera.m_ClearFlags == kCameraClearNothing);
}

// On Metal a frame doesn't start from the last picture, so clearing after a frame would gain
// nothing.
bool HasNewBackBuffers()
{
    return GetRealGfxDevice()->GetRenderer() == kGfxDeviceMetal;
}

// Leaves the display and its back buffer active; a caller that needs another target sets it
// afterwards.
void ClearDisplay(GfxDevice& device, int32_t display)
{
    device.SetActiveDisplay(display);
    RenderTexture::SetActive(nullptr);
    device.Clear(kGfxClearAll, ColorRGBAf(0, 0, 0, 1), 1, 0);
}

/// The frame before filled it, so it wasn't cleared since.
bool ShowsLastFrame(int32_t display)
{
    return !HasNewBackBuffers() && !s_ClearedDisplays.contains(display);
}

void AddUncoveredDisplay(int32_t display)
{
    // insert() succeeds once per frame and display, so a second call can't wipe what was drawn
    // since.
    if (s_UncoveredDisplays.insert(display).second && ShowsLastFrame(display))
        ClearDisplay(*GetGfxDevice(), display);
}

bool IsAnyCamera(const Camera&)
{
    return true;
}

/// Whether those of its cameras that are meant clear only a part of it.
bool HasUncoveredParts(int32_t display, bool (*isMeant)(const Camera&))
{
    const auto clears = [&](const Camera& camera) { return isMeant(camera) && ClearsColor(camera); };
    const auto decides = [&](const Camera& camera) { return isMeant(camera) && DecidesOnWholeDisplay(camera); };
    return HasCameraThat(clears, display) && !HasCameraThat(decides, display);
}
} // namespace

bool HasCamera(int32_t display)
{
    return HasCameraThat(&IsAnyCamera, display);
}

void BeginDisplay(int32_t display)
{
    if (HasUncoveredParts(display, &IsAnyCamera))
        AddUncoveredDisplay(display);
    s_DisplayWithoutCamera = HasCamera(display) ? kNoDisplay : display;
}

void BeginOverlay()
{
    // The first overlay resets the variable, so later ones on the same display do nothing.
    if (s_DisplayWithoutCamera != kNoDisplay)
        AddUncoveredDisplay(std::exchange(s_DisplayWithoutCamera, kNoDisplay));
}

void EndDisplay()
{
    s_DisplayWithoutCamera = kNoDisplay;
}

void ClearUncoveredDisplays(GfxDevice& device)
{
    // With the set empty, the call below clears nothing and remembers nothing.
    if (HasNewBackBuffers())
        s_UncoveredDisplays.clear();
    ClearUncoveredDisplaysForRedraw(device);
}

void ClearUncoveredDisplaysForRedraw(GfxDevice& device)
{
    // Done even if the set is empty, so that displays cleared earlier no longer count as such.
    s_ClearedDisplays = std::exchange(s_UncoveredDisplays, {});
    if (s_ClearedDisplays.empty())
        return;
    for (const int32_t display : s_ClearedDisplays)
        ClearDisplay(device, display);
    // ClearDisplay has left the last display of the set active.
    device.SetActiveDisplay(GetMainDisplayIndex());
}

// --- Headsets ---

bool HasUncoveredEyes()
{
    return HasUncoveredParts(GetMainDisplayIndex(), [](const Camera& camera) { return camera.GetStereoEnabled(); });
}

void ClearEyeTexture(RenderTexture* texture)
{
    if (!texture || !texture->IsCreated())
        return;
    RenderTexture* const active = RenderTexture::GetActive();
    // Slice -1 selects all slices of an array texture, so one clear reaches them all.
    RenderTexture::SetActive(texture, 0, -1, texture->GetDimension() == kTexDim2DArray ? -1 : 0);
    GraphicsHelper::Clear(kGfxClearAll, ColorRGBAf::kClear, 1, 0);
    RenderTexture::SetActive(active);
}
