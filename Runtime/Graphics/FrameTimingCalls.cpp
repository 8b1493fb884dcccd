#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>

namespace
{
/// Null when the device measures nothing.
FrameTimingManager* GetFrameTiming()
{
    const GfxDevice* device = GetRealGfxDevice();
    return device ? device->GetFrameTiming() : nullptr;
}

uint32_t GetLatestTimings(uint32_t count, ScriptingArrayPtr timings)
{
    const FrameTimingManager* manager = GetFrameTiming();
    return manager ? manager->GetLatestTimings(std::min(count, GetScriptingArrayLength(timings)),
                                               GetScriptingArrayElements<FrameTiming>(timings))
                   : 0;
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.FrameTimingManager::IsFeatureEnabled",
                         []
                         {
                             const PlayerSettings* settings = GetPlayerSettingsPtr();
                             return settings && settings->enableFrameTimingStats;
                         });
        BindInternalCall("QuarnEngine.FrameTimingManager::CaptureFrameTimings",
                         []
                         {
                             if (FrameTimingManager* manager = GetFrameTiming())
                                 manager->CaptureFrameTimings();
                         });
        BindInternalCall<&GetLatestTimings>("QuarnEngine.FrameTimingManager::GetLatestTimings");
        BindInternalCall("QuarnEngine.FrameTimingManager::GetVSyncsPerSecond",
                         []
                         {
                             const FrameTimingManager* manager = GetFrameTiming();
                             return manager ? uint32_t(manager->GetVSyncsPerSecond()) : 0;
                         });
        BindInternalCall("QuarnEngine.FrameTimingManager::GetGpuTimerFrequency",
                         []
                         {
                             const FrameTimingManager* manager = GetFrameTiming();
                             return manager ? manager->GetGpuTimerFrequency() : 0;
                         });
        BindInternalCall("QuarnEngine.FrameTimingManager::GetCpuTimerFrequency",
                         []
                         {
                             const FrameTimingManager* manager = GetFrameTiming();
                             return manager ? manager->GetCpuTimerFrequency() : 0;
                         });

        BindInternalCall("QuarnEngine.ScalableBufferManager::get_widthScaleFactor",
                         [] { return GetScalableBufferManager().GetWidthScaleFactor(); });
        BindInternalCall("QuarnEngine.ScalableBufferManager::get_heightScaleFactor",
                         [] { return GetScalableBufferManager().GetHeightScaleFactor(); });
        BindInternalCall("QuarnEngine.ScalableBufferManager::ResizeBuffers",
                         [](float width, float height) { GetScalableBufferManager().ResizeBuffers(width, height); });
    });
} // namespace
