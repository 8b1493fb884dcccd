#include "Runtime/Player/PlayerLoop/FrameRendering.h"

#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Input/SoftwareCursor.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/IMGUIModuleInterface.h"
#include "Runtime/Modules/UIRenderingInterface.h"
#include "Runtime/Modules/UIToolkitModuleInterface.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/SplashScreen.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Screens/DisplayList.h"

namespace
{
ProfilerMarker s_PlayerEndOfFrame("PlayerEndOfFrame", kProfilerScripts);

void SetBackBufferActive()
{
    RenderTexture::SetActive(nullptr);
}

/// Whether a camera or a canvas has it for its target.
bool IsFurtherDisplayInUse(int32_t display)
{
    if (!IsDisplayActive(display))
        return false;
    if (HasCamera(display))
        return true;
    UIRenderingInterface* canvases = GetUIRenderingInterface();
    return canvases && canvases->HasContentForDisplay(display);
}

/// Render pipelines of the game's own may draw the user interface themselves.
bool IsUIOverlayRenderedByScripts()
{
    bool isRendered = false;
    ScriptingInvocation invocation(GetCoreScriptingClasses().SupportedRenderingFeatures_IsUIOverlayRenderedBySRP);
    invocation.AddOutArgument(&isRendered);
    if (invocation.method)
        invocation.Invoke();
    return isRendered;
}

/// The last camera may have drawn into a part of the target.
void OpenWholeViewport(GfxDevice& device, int32_t display)
{
    const RenderSurfaceBase* const target = device.GetActiveRenderColorSurface(0);
    if (target && !target->isBackBuffer)
        return device.SetViewport({0, 0, target->width, target->height});
    const ScreenManager& screen = GetScreenManager();
    int32_t width = screen.GetWidth(), height = screen.GetHeight();
    GetDisplayRenderingSize(display, width, height);
    device.SetViewport({0, 0, width, height});
}

void RenderDisplayOverlays(GfxDevice& device, int32_t display)
{
    const bool isSRGBWrite = device.GetSRGBWrite();
    device.SetSRGBWrite(false);
    if (IMGUIModuleInterface* gui = GetIMGUIModuleInterface())
        gui->RepaintDisplay(display);
    if (display == GetMainDisplayIndex())
    {
        device.SetSRGBWrite(isSRGBWrite);
        UpdateSplashScreenFrame();
        device.SetSRGBWrite(false);
    }
    DrawSoftwareCursor(display);
    device.SetSRGBWrite(isSRGBWrite);
}

void FinishDeviceFrame(GfxDevice& device)
{
    device.PutAllGeometryJobFences();
    device.ProcessTimestampFrame();
    device.InvokeFrameCallbacks();
}

void PresentFrame(GfxDevice& device)
{
    FinishDeviceFrame(device);
    XRDeviceInfoInterface* xrDevice = GetXRDeviceInfoInterface();
    if (IsBatchmode() || (xrDevice && xrDevice->HandlesPresent()))
        return;
    constexpr int32_t kNoCopy = -1;
    const int32_t copy =
        GetGraphicsCaps().m_UsesLowerResBlitTexture ? GetScreenManager().PrepareLowerResBlit() : kNoCopy;
    device.SetInvertProjectionMatrix(false);
    device.PresentFrameWithParam(copy);
    SetFrameAwaitingPresent(false);
    ClearUncoveredDisplays(device);
}
} // namespace

void RenderUIOverlays(int32_t display)
{
    if (UIRenderingInterface* canvases = GetUIRenderingInterface())
        canvases->RenderOverlays(display);
    if (UIToolkitModuleInterface* toolkit = GetUIToolkitModuleInterface())
    {
        OpenWholeViewport(*GetGfxDevice(), display);
        toolkit->RenderOverlays();
    }
}

void RenderDisplay(int32_t display)
{
    GfxDevice& device = *GetGfxDevice();
    device.SetActiveDisplay(display);
    BeginDisplay(display);
    GetRenderManager().RenderCameras(display);
    if (!IsUIOverlayRenderedByScripts())
        RenderUIOverlays(display);
    RenderDisplayOverlays(device, display);
    EndDisplay();
}

void PlayerRenderFrame()
{
    GfxDevice& device = *GetGfxDevice();
    while (!device.IsReadyToRender())
    {
        if (!device.HandleDeviceReset())
        {
            LogMessage("Skipped rendering frame because GfxDevice is in invalid state (device lost)");
            return;
        }
    }
    device.SetSRGBWrite(GetActiveColorSpace() == kLinearColorSpace);
    GetRenderManager().RenderOffscreenCameras();
    SetBackBufferActive();
    if (!device.IsInsideFrame())
        device.BeginFrame();

    RenderDisplay(GetMainDisplayIndex());
    bool hasFurtherDisplays = false;
    for (int32_t display = GetMainDisplayIndex() + 1; display < GetDisplayCount(); ++display)
        if (IsFurtherDisplayInUse(display))
        {
            RenderDisplay(display);
            hasFurtherDisplays = true;
        }

    EndGraphicsJobs(kGraphicsJobsSyncEndOfFrame);
    if (hasFurtherDisplays)
        device.SetActiveDisplay(GetMainDisplayIndex()); // scripts may take its picture next
    SetBackBufferActive();
    if (IsScriptableRenderPipelineActive())
        CameraDataMap::ClearAllIntermediateRenderers();
    SetFrameAwaitingPresent(true);
}

void PlayerEndOfFrame()
{
    GfxDevice* device = GetGfxDevice();
    s_PlayerEndOfFrame.BeginSample();
    device->BeginProfileEvent(&s_PlayerEndOfFrame, 0);
    GetDelayedCallManager().Update(kEndOfFrame);
    GlobalCallbacks::Get().frameRendered.Invoke();
    device->EndProfileEvent(&s_PlayerEndOfFrame);
    s_PlayerEndOfFrame.EndSample();
}

void PresentBeforeUpdate()
{
    GfxDevice& device = *GetGfxDevice();
    if (!device.SkipsPresentBeforeUpdate() && GetFrameAwaitingPresent())
        PresentFrame(device);
}

void PresentAfterDraw()
{
    GfxDevice& device = *GetGfxDevice();
    if (!IsBatchmode() && device.IsInsideFrame())
        device.EndFrame();
    if (device.SkipsPresentBeforeUpdate() || GetPresentAfterDrawPending())
        PresentFrame(device);
    SetPresentAfterDrawPending(false);
}
