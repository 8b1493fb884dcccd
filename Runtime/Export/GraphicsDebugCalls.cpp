#include "Platform/Metal/MetalFrameCapture.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Lighting/EnlightenRuntimeManager.h"
#include "Runtime/Lighting/GIDebugVisualisation.h"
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

    BindInternalCall(
        "QuarnEngine.Apple.FrameCapture::IsDestinationSupportedImpl", [](int32_t destination)
        { return GetGfxDevice()->GetRenderer() == kGfxDeviceMetal && IsCaptureDestinationSupported(destination); });
    BindInternalCall("QuarnEngine.Apple.FrameCapture::BeginCaptureImpl",
                     [](uint32_t destination, const core::string& path)
                     { GetGfxDevice()->BeginFrameCapture(destination, path.c_str()); });
    BindInternalCall("QuarnEngine.Apple.FrameCapture::EndCaptureImpl", [] { GetGfxDevice()->EndFrameCapture(); });
    BindInternalCall("QuarnEngine.Apple.FrameCapture::CaptureNextFrameImpl",
                     [](uint32_t destination, const core::string& path)
                     { GetGfxDevice()->CaptureNextFrame(destination, path.c_str()); });
}

/// A call that does nothing, and answers 0, without the visualisation.
template <auto kFunction, class... A>
void BindGICall(const char* name)
{
    BindInternalCall(name,
                     [](A... arguments)
                     {
                         using Result = decltype(kFunction(std::declval<GIDebugVisualisation&>(), arguments...));
                         GIDebugVisualisation* visualisation = GetGIDebugVisualisationPtr();
                         return visualisation ? kFunction(*visualisation, arguments...) : Result();
                     });
}

void ResetRuntimeInputTextures()
{
    if (EnlightenRuntimeManager* manager = GetEnlightenRuntimeManager())
    {
        manager->ReleaseAllAlbedoData();
        manager->UpdateAllMaterials();
    }
    if (GIDebugVisualisation* visualisation = GetGIDebugVisualisationPtr())
        visualisation->ResetDebugTexture();
}

void BindGIDebugVisualisation()
{
#define GI "QuarnEngineInternal.GIDebugVisualisation::"
    BindInternalCall<&ResetRuntimeInputTextures>(GI "ResetRuntimeInputTextures");
    static constexpr auto kPlay = [](GIDebugVisualisation& visualisation, bool isOn)
    {
        visualisation.SetCycleMode(isOn);
        visualisation.isPaused = false;
    };
    BindGICall<[](GIDebugVisualisation& visualisation) { kPlay(visualisation, true); }>(GI "PlayCycleMode");
    BindGICall<[](GIDebugVisualisation& visualisation) { kPlay(visualisation, false); }>(GI "StopCycleMode");
    BindGICall<[](GIDebugVisualisation& visualisation) { visualisation.isPaused = true; }>(GI "PauseCycleMode");
    BindGICall<[](GIDebugVisualisation& visualisation, int32_t count) { visualisation.CycleSkipSystems(count); },
               int32_t>(GI "CycleSkipSystems");
    BindGICall<[](GIDebugVisualisation& visualisation, int32_t count) { visualisation.CycleSkipInstances(count); },
               int32_t>(GI "CycleSkipInstances");
    BindGICall<[](GIDebugVisualisation& visualisation) { return visualisation.GetCycleMode(); }>(GI "get_cycleMode");
    BindGICall<[](GIDebugVisualisation& visualisation) { return visualisation.isPaused; }>(GI "get_pauseCycleMode");
    BindGICall<[](GIDebugVisualisation& visualisation) { return visualisation.textureType; }>(GI "get_texType");
    BindGICall<[](GIDebugVisualisation& visualisation, int32_t type) { visualisation.textureType = type; }, int32_t>(
        GI "set_texType");
#undef GI
}

const CoreInternalCalls s_Calls(
    []
    {
        BindCaptures();
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::get_graphicsJobsSyncPoint",
                         [] { return GetGfxDevice()->GetGraphicsJobsSyncPoint(); });
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::set_graphicsJobsSyncPoint",
                         [](GraphicsJobsSyncPoint point) { GetGfxDevice()->SetGraphicsJobsSyncPoint(point); });
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::get_waitForPresentSyncPoint",
                         [] { return GetGfxDevice()->GetPresentWaitPoint(); });
        BindInternalCall("QuarnEngine.Experimental.Rendering.GraphicsDeviceSettings::set_waitForPresentSyncPoint",
                         [](PresentWaitPoint point) { GetGfxDevice()->SetPresentWaitPoint(point); });

        BindInternalCall("QuarnEngine.Graphics::GetPreserveFramebufferAlpha",
                         [] { return GetPlayerSettings().preserveFramebufferAlpha; });
        BindInternalCall("QuarnEngine.Graphics::GetMinOpenGLESVersion",
                         [] { return GetPlayerSettings().GetPlayerMinOpenGLESVersion(); });
        BindInternalCall("QuarnEngineInternal.MemorylessManager::GetFramebufferDepthMemorylessMode",
                         [] { return GetPlayerSettings().framebufferDepthMemorylessMode; });
        BindInternalCall<&SetFramebufferDepthMemorylessMode>(
            "QuarnEngineInternal.MemorylessManager::SetFramebufferDepthMemorylessMode");

        BindInternalCall("QuarnEngineInternal.GraphicsDeviceDebug::get_settings_Injected",
                         [](uint64_t& settings) { settings = GetGfxDevice()->GetOpaqueDeviceValue(); });
        BindInternalCall("QuarnEngineInternal.GraphicsDeviceDebug::set_settings_Injected",
                         [](const uint64_t& settings) { GetGfxDevice()->SetOpaqueDeviceValue(settings); });

        BindGIDebugVisualisation();
    });
} // namespace
