#include "Platform/macOS/BatchModePlayerApplication.h"

#include "Platform/macOS/StartPlayer.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Threads/ProcessorPause.h"

static int32_t GetWantedFrameRate()
{
    const int32_t rate = GetTargetFrameRate();
    return rate > 0 ? rate : -1;
}

void BatchModePlayerApplication::StartPlayerLoop()
{
    UpdateTimer();
    Host::RunLoop::GetMain().Run();
}

void BatchModePlayerApplication::UpdateTimer()
{
    m_TargetFrameRate = GetWantedFrameRate();
    const double interval = m_TargetFrameRate > 0 ? float(1.0 / m_TargetFrameRate) : 0.0;
    m_UpdateTimer = Host::RunLoop::GetMain().AddTimer(interval, [this] { UpdatePlayer(); });
}

/// Game time advances by that much in every frame at least: with shorter frames it would run ahead of the clock.
static void WaitForShortestFrame()
{
    constexpr double kShortestFrame = 1e-5;
    static double s_FrameStart = 0;
    while (GetTimeSinceStartup() - s_FrameStart < kShortestFrame)
        ProcessorPause();
    s_FrameStart = GetTimeSinceStartup();
}

void BatchModePlayerApplication::UpdatePlayer()
{
    WaitForShortestFrame();
    if (m_TargetFrameRate != GetWantedFrameRate())
        UpdateTimer();
    SetBatchmode(true);
    BeginPlayerLoopFrame();
    PlayerLoop();
    if (GetInputManager().ShouldQuit())
        PlayerQuitAndExit();
}
