#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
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

const CoreInternalCalls s_Calls(
    []
    {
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
