#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>

namespace
{
/// Returns null when the device measures nothing.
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

bool IsFeatureEnabled()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    return settings && settings->enableFrameTimingStats;
}

void CaptureFrameTimings()
{
    if (FrameTimingManager* manager = GetFrameTiming())
        manager->CaptureFrameTimings();
}

uint32_t GetVSyncsPerSecond()
{
    const FrameTimingManager* manager = GetFrameTiming();
    return manager ? uint32_t(manager->GetVSyncsPerSecond()) : 0;
}

uint64_t GetGpuTimerFrequency()
{
    const FrameTimingManager* manager = GetFrameTiming();
    return manager ? manager->GetGpuTimerFrequency() : 0;
}

uint64_t GetCpuTimerFrequency()
{
    const FrameTimingManager* manager = GetFrameTiming();
    return manager ? manager->GetCpuTimerFrequency() : 0;
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&IsFeatureEnabled>("QuarnEngine.FrameTimingManager::IsFeatureEnabled");
        BindInternalCall<&CaptureFrameTimings>("QuarnEngine.FrameTimingManager::CaptureFrameTimings");
        BindInternalCall<&GetLatestTimings>("QuarnEngine.FrameTimingManager::GetLatestTimings");
        BindInternalCall<&GetVSyncsPerSecond>("QuarnEngine.FrameTimingManager::GetVSyncsPerSecond");
        BindInternalCall<&GetGpuTimerFrequency>("QuarnEngine.FrameTimingManager::GetGpuTimerFrequency");
        BindInternalCall<&GetCpuTimerFrequency>("QuarnEngine.FrameTimingManager::GetCpuTimerFrequency");

        BindInternalCall("QuarnEngine.ScalableBufferManager::get_widthScaleFactor",
                         [] { return GetScalableBufferManager().GetWidthScaleFactor(); });
        BindInternalCall("QuarnEngine.ScalableBufferManager::get_heightScaleFactor",
                         [] { return GetScalableBufferManager().GetHeightScaleFactor(); });
        BindInternalCall("QuarnEngine.ScalableBufferManager::ResizeBuffers",
                         [](float width, float height) { GetScalableBufferManager().ResizeBuffers(width, height); });
    });
} // namespace
