#include "Runtime/Player/PlayerLoop/FrameRendering.h"

#include "Runtime/Core/CommandLine.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopHooks.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/SplashScreen.h"
#include "Runtime/Profiler/ProfilerMarker.h"

namespace
{
constexpr uint32_t kMainDisplay = 0;

ProfilerMarker s_PlayerEndOfFrame("PlayerEndOfFrame", kProfilerScripts);

void SetBackBufferActive(GfxDevice& device)
{
    RenderTargetSetup setup;
    setup.colorCount = 1;
    setup.color[0] = device.GetBackBufferColorSurface();
    setup.depth = device.GetBackBufferDepthSurface();
    setup.cubeFace = -1;
    device.SetRenderTargets(setup);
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

void RenderDisplayOverlays(GfxDevice& device, uint32_t display)
{
    const bool isSRGBWrite = device.GetSRGBWrite();
    device.SetSRGBWrite(false);
    g_PlayerLoopHooks.renderImmediateGUI(display);
    device.SetSRGBWrite(isSRGBWrite);
    if (display == kMainDisplay)
        UpdateSplashScreenFrame();
    // Provisional: the software cursor is missing.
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
    // Provisional: a device that draws into a texture needs it copied to the window, by the screen manager.
    constexpr int32_t kNoCopy = -1;
    device.SetInvertProjectionMatrix(false);
    device.PresentFrameWithParam(kNoCopy);
    SetFrameAwaitingPresent(false);
}
} // namespace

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
    SetBackBufferActive(device);
    if (!device.IsInsideFrame())
        device.BeginFrame();

    // Provisional: there are no cameras, and no displays but the first.
    if (!IsUIOverlayRenderedByScripts())
    {
        g_PlayerLoopHooks.renderCanvasOverlays(kMainDisplay);
        g_PlayerLoopHooks.renderUIToolkitOverlays();
    }
    RenderDisplayOverlays(device, kMainDisplay);

    EndGraphicsJobs(kGraphicsJobsSyncEndOfFrame);
    SetBackBufferActive(device);
    SetFrameAwaitingPresent(true);
}

void PlayerEndOfFrame()
{
    GfxDevice* device = GetGfxDevice();
    s_PlayerEndOfFrame.BeginSample();
    device->BeginProfileEvent(&s_PlayerEndOfFrame, 0);
    GetDelayedCallManager().Update(kEndOfFrame);
    g_PlayerLoopHooks.xrEndOfFrame();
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
