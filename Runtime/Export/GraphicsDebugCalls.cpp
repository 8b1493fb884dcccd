#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

namespace
{
void SetFramebufferDepthMemorylessMode(int32_t mode)
{
    PlayerSettings& settings = GetPlayerSettings();
    if (settings.framebufferDepthMemorylessMode == mode)
        return;
    settings.framebufferDepthMemorylessMode = mode;
    ReportObjectChanged(&settings);
}

// Provisional: the graphics device does not have them yet.
uint64_t s_DeviceDebugSettings;

/// Tools beside the game, which look at what the device draws. Only the device itself may know one.
void BindCaptures()
{
    for (const char* name : {"QuarnEngine.Rendering.PIX::BeginGPUCapture", "QuarnEngine.Rendering.PIX::EndGPUCapture",
                             "QuarnEngine.Experimental.Rendering.ExternalGPUProfiler::BeginGPUCapture",
                             "QuarnEngine.Experimental.Rendering.ExternalGPUProfiler::EndGPUCapture"})
        BindInternalCall(name, [] {});
    for (const char* name :
         {"QuarnEngine.Rendering.PIX::IsAttached", "QuarnEngine.Experimental.Rendering.ExternalGPUProfiler::IsAttached",
          "QuarnEngine.Rendering.LoadStoreActionDebugModeSettings::get_LoadStoreDebugModeEnabled"})
        BindInternalCall(name, [] { return false; });
    for (const char* name : {"QuarnEngine.Rendering.LoadStoreActionDebugModeSettings::set_LoadStoreDebugModeEnabled",
                             "QuarnEngine.Internal.InternalHDROutputFaking::SetEnabled"})
        BindInternalCall(name, [](bool enabled) {});

    // Provisional: no device knows a destination. That of Metal will.
    BindInternalCall("QuarnEngine.Apple.FrameCapture::IsDestinationSupportedImpl",
                     [](int32_t destination) { return false; });
    BindInternalCall("QuarnEngine.Apple.FrameCapture::BeginCaptureImpl",
                     [](uint32_t destination, const core::string& path)
                     { GetGfxDevice()->BeginFrameCapture(destination, path.c_str()); });
    BindInternalCall("QuarnEngine.Apple.FrameCapture::EndCaptureImpl", [] { GetGfxDevice()->EndFrameCapture(); });
    BindInternalCall("QuarnEngine.Apple.FrameCapture::CaptureNextFrameImpl",
                     [](uint32_t destination, const core::string& path)
                     { GetGfxDevice()->CaptureNextFrame(destination, path.c_str()); });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindCaptures();
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::get_graphicsJobsSyncPoint",
                         [] { return GetGfxDevice()->GetGraphicsJobsSyncPoint(); });
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::set_graphicsJobsSyncPoint",
                         [](GraphicsJobsSyncPoint point) { GetGfxDevice()->SetGraphicsJobsSyncPoint(point); });

        BindInternalCall("QuarnEngine.Graphics::GetPreserveFramebufferAlpha",
                         [] { return GetPlayerSettings().preserveFramebufferAlpha; });
        BindInternalCall("QuarnEngine.Graphics::GetMinOpenGLESVersion",
                         [] { return GetPlayerSettings().GetPlayerMinOpenGLESVersion(); });
        BindInternalCall("QuarnEngineInternal.MemorylessManager::GetFramebufferDepthMemorylessMode",
                         [] { return GetPlayerSettings().framebufferDepthMemorylessMode; });
        BindInternalCall<&SetFramebufferDepthMemorylessMode>(
            "QuarnEngineInternal.MemorylessManager::SetFramebufferDepthMemorylessMode");

        BindInternalCall("QuarnEngineInternal.GraphicsDeviceDebug::get_settings_Injected",
                         [](uint64_t& settings) { settings = s_DeviceDebugSettings; });
        BindInternalCall("QuarnEngineInternal.GraphicsDeviceDebug::set_settings_Injected",
                         [](const uint64_t& settings) { s_DeviceDebugSettings = settings; });

        // Provisional: there is no real-time global illumination whose steps these could show. Without it they do
        // nothing, and answer 0.
        const auto doNothing = [] {};
        const auto ignoreNumber = [](int32_t) {};
        const auto answerNo = [] { return false; };
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::ResetRuntimeInputTextures", doNothing);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::PlayCycleMode", doNothing);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::PauseCycleMode", doNothing);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::StopCycleMode", doNothing);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::CycleSkipSystems", ignoreNumber);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::CycleSkipInstances", ignoreNumber);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::get_cycleMode", answerNo);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::get_pauseCycleMode", answerNo);
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::get_texType", [] { return 0; });
        BindInternalCall("QuarnEngineInternal.GIDebugVisualisation::set_texType", ignoreNumber);
    });
} // namespace
