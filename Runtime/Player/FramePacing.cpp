#include "Runtime/Player/FramePacing.h"

#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/GarbageCollector.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Threads/ProcessorPause.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace
{
ProfilerMarker s_WaitForTargetFPS("WaitForTargetFPS", kProfilerVSync);

/// Each frame stays on the screen for so many refreshes; 0 when frames don't follow the display.
int32_t GetVSyncCount()
{
    const QualitySettings* settings = GetQualitySettingsPtr();
    return settings && !IsBatchmode() ? settings->GetCurrent().vSyncCount : 0;
}

float GetDisplayRefreshRate()
{
    const RefreshRate rate = GetScreenManagerPtr() ? GetScreenManager().GetRefreshRate() : RefreshRate();
    const bool isUnknown = rate.numerator == 0 && rate.denominator != 0;
    return isUnknown ? 60 : float(rate.numerator) / rate.denominator; // 0 / 0: the display has none
}
} // namespace

float GetActualTargetFrameRate()
{
    XRDeviceInfoInterface* xrDevice = GetXRDeviceInfoInterface();
    const int32_t vSyncCount = xrDevice && xrDevice->ControlsVSync() ? 0 : GetVSyncCount();
    const float rate = vSyncCount > 0 ? GetDisplayRefreshRate() / vSyncCount : GetTargetFrameRate();
    return rate > 0 ? rate : -1;
}

int32_t GetRenderFrameInterval()
{
    int32_t interval = 1;
    ScriptingInvocation invocation(GetCoreScriptingClasses().OnDemandRendering_GetRenderFrameInterval);
    invocation.AddOutArgument(&interval);
    if (invocation.method)
        invocation.Invoke();
    return interval;
}

float GetEffectiveRenderFrameRate()
{
    const float rate = GetActualTargetFrameRate();
    return rate > 0 ? rate / GetRenderFrameInterval() : -1;
}

FramePacingMode GetFramePacingMode()
{
    if (XRDeviceInfoInterface* xrDevice = GetXRDeviceInfoInterface())
        return xrDevice->ControlsVSync() ? FramePacingMode::None : FramePacingMode::TargetFrameRate;
    if (const int32_t vSyncCount = GetVSyncCount(); vSyncCount > 0)
        return vSyncCount <= GetGraphicsCaps().m_MaxVSyncCount ? FramePacingMode::VSync
                                                               : FramePacingMode::TargetFrameRate;
    return GetActualTargetFrameRate() > 0 ? FramePacingMode::TargetFrameRate : FramePacingMode::None;
}

void WaitForShortestFrame()
{
    constexpr double kShortestFrame = 1e-5;
    static double s_FrameStart = 0;
    while (GetTimeSinceStartup() - s_FrameStart < kShortestFrame)
        ProcessorPause();
    s_FrameStart = GetTimeSinceStartup();
}

void TimeManager::NotifyFramePhase(FramePhase phase)
{
    const FramePacingMode mode = GetFramePacingMode();
    if (phase == FramePhase::TimeUpdate && mode == FramePacingMode::None)
    {
        GarbageCollectorFrameStep();
    }
    // Nobody waits for the display when the last frame wasn't rendered.
    else if (phase == FramePhase::TimeUpdate && (mode == FramePacingMode::TargetFrameRate || !WillCurrentFrameRender()))
    {
        WaitForTargetFPS(FramePacingMode::TargetFrameRate);
        StampFrame();
    }
    else if (phase == FramePhase::LoopEnd && mode == FramePacingMode::TargetFrameRate)
    {
        constexpr double kTimeToHearUser = 0.001;
        WaitForTargetFPS(mode, kTimeToHearUser);
        s_WaitForTargetFPS.EndSample();
    }
    else if (phase == FramePhase::LoopEnd && mode == FramePacingMode::VSync)
    {
        m_IsCollectorDone = true; // while the frame waited for the display
    }
    else if (phase == FramePhase::BeforePresent && mode == FramePacingMode::VSync)
    {
        WaitForTargetFPS(mode);
    }
    else if (phase == FramePhase::AfterPresent && mode == FramePacingMode::VSync)
    {
        StampFrame();
    }
}

void TimeManager::StampFrame()
{
    m_LastFrameStamp = GetTimeSinceStartup();
    m_FrameStamps[m_FrameCount % std::size(m_FrameStamps)] = m_LastFrameStamp;
    s_WaitForTargetFPS.EndSample();
}

/// The shortest time between two frames of late; 0 when there were none.
double TimeManager::GetVSyncInterval() const
{
    double shortest = 0;
    for (size_t i = 1; i < std::size(m_FrameStamps); ++i)
    {
        const double interval = m_FrameStamps[i] - m_FrameStamps[i - 1];
        if (interval > 0 && (shortest == 0 || interval < shortest))
            shortest = interval;
    }
    return shortest;
}

/// Waits until the frame is due, or only so much time is left.
void TimeManager::WaitForTargetFPS(FramePacingMode mode, double timeLeft)
{
    constexpr double kCollectorMargin = 0.001; // the collector's steps end late
    constexpr double kSleepMargin = 0.0001;    // and so does sleep: the thread stays awake for the rest

    s_WaitForTargetFPS.BeginSample(); // until StampFrame
    const bool isCollectorDone = std::exchange(m_IsCollectorDone, false);
    const double interval =
        (mode == FramePacingMode::VSync ? GetVSyncInterval() : 1.0 / GetActualTargetFrameRate()) - timeLeft;
    if (!(interval > 0))
        return;
    m_IsCollectorDone = timeLeft > 0;

    const auto getElapsed = [this] { return GetTimeSinceStartup() - m_LastFrameStamp; };
    if (!isCollectorDone && IsGarbageCollectorIncremental())
        CollectIncrementalFor(int64_t(std::max(kCollectorMargin, interval - getElapsed() - kCollectorMargin) * 1e9));
    if (mode == FramePacingMode::VSync)
        return;

    UploadInSpareTime(m_LastFrameStamp + interval);
    std::this_thread::sleep_for(std::chrono::duration<double>(interval - getElapsed() - kSleepMargin));
    if (timeLeft > 0)
        return; // the wait for the rest is the exact one
    while (getElapsed() < interval)
        ProcessorPause();
}
