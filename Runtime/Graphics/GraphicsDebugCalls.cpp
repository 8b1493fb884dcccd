/*
 * Gives scripts access to settings of the graphics device and the player, and to capture tools.
 * The capture calls are bound to functions that do nothing or answer false, so scripts that use
 * them still run. The others go straight to the current device or to the player settings, and keep
 * no state here.
 */
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

namespace
{
// Setting the mode that is already there returns early, so that the settings are not reported as
// changed for nothing.
void SetFramebufferDepthMemorylessMode(int32_t mode)
{
    PlayerSettings& settings = GetPlayerSettings();
    if (settings.framebufferDepthMemorylessMode == mode)
        return;
    // Stored before the report, so that whoever reacts to it reads the new mode.
    settings.framebufferDepthMemorylessMode = mode;
    ReportObjectChanged(&settings);
}

/// Tools beside the game, which look at what the device draws. Only the device itself may know one.
void BindCaptures()
{
    // The names are grouped by signature, as one lambda serves a whole list: these take nothing
    // and return nothing.
    for (const char* name : {"QuarnEngine.Rendering.PIX::BeginGPUCapture", "QuarnEngine.Rendering.PIX::EndGPUCapture",
                             "QuarnEngine.Experimental.Rendering.ExternalGPUProfiler::BeginGPUCapture",
                             "QuarnEngine.Experimental.Rendering.ExternalGPUProfiler::EndGPUCapture"})
        BindInternalCall(name, [] {});
    for (const char* name :
         {"QuarnEngine.Rendering.PIX::IsAttached", "QuarnEngine.Experimental.Rendering.ExternalGPUProfiler::IsAttached",
          "QuarnEngine.Rendering.LoadStoreActionDebugModeSettings::get_LoadStoreDebugModeEnabled"})
        BindInternalCall(name, [] { return false; });
    // The argument is ignored, so get_LoadStoreDebugModeEnabled answers false even after a script
    // has set it to true.
    for (const char* name : {"QuarnEngine.Rendering.LoadStoreActionDebugModeSettings::set_LoadStoreDebugModeEnabled",
                             "QuarnEngine.Internal.InternalHDROutputFaking::SetEnabled"})
        BindInternalCall(name, [](bool enabled) {});
}

const CoreInternalCalls s_Calls(
    []
    {
        BindCaptures();
        // The device is looked up inside each lambda, at every call. Binding therefore needs no
        // device, and a call reaches the one that is current then.
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::get_graphicsJobsSyncPoint",
                         [] { return GetGfxDevice()->GetGraphicsJobsSyncPoint(); });
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::set_graphicsJobsSyncPoint",
                         [](GraphicsJobsSyncPoint point) { GetGfxDevice()->SetGraphicsJobsSyncPoint(point); });
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::get_waitForPresentSyncPoint",
                         [] { return GetGfxDevice()->GetPresentWaitPoint(); });
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::set_waitForPresentSyncPoint",
                         [](PresentWaitPoint point) { GetGfxDevice()->SetPresentWaitPoint(point); });

        // Read from the player settings at each call, so a changed value shows at once.
        BindInternalCall("QuarnEngine.Graphics::GetPreserveFramebufferAlpha",
                         [] { return GetPlayerSettings().preserveFramebufferAlpha; });
        BindInternalCall("QuarnEngine.Graphics::GetMinOpenGLESVersion",
                         [] { return GetPlayerSettings().GetPlayerMinOpenGLESVersion(); });
        BindInternalCall("QuarnEngineInternal.MemorylessManager::GetFramebufferDepthMemorylessMode",
                         [] { return GetPlayerSettings().framebufferDepthMemorylessMode; });
        BindInternalCall<&SetFramebufferDepthMemorylessMode>(
            "QuarnEngineInternal.MemorylessManager::SetFramebufferDepthMemorylessMode");

        // The 64-bit value travels by reference, out of the getter and into the setter, and is
        // passed on without being interpreted.
        BindInternalCall("QuarnEngineInternal.GraphicsDeviceDebug::get_settings_Injected",
                         [](uint64_t& settings) { settings = GetGfxDevice()->GetOpaqueDeviceValue(); });
        BindInternalCall("QuarnEngineInternal.GraphicsDeviceDebug::set_settings_Injected",
                         [](const uint64_t& settings) { GetGfxDevice()->SetOpaqueDeviceValue(settings); });
    });
} // namespace
