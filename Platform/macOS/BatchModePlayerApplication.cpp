#include "Platform/macOS/BatchModePlayerApplication.h"

#include "Platform/macOS/StartPlayer.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Threads/ProcessorPause.h"

void BatchModePlayerApplication::StartPlayerLoop()
{
    SetBatchmode(true); // "headless" means it, too
    UpdateTimer();
    Host::RunLoop::GetMain().Run();
}

void BatchModePlayerApplication::UpdateTimer()
{
    m_FrameRate = GetActualTargetFrameRate();
    m_UpdateTimer =
        Host::RunLoop::GetMain().AddTimer(m_FrameRate > 0 ? 1 / m_FrameRate : 0, [this] { UpdatePlayer(); });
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
    if (m_FrameRate != GetActualTargetFrameRate())
        UpdateTimer();
    BeginPlayerLoopFrame();
    PlayerLoop();
    if (GetInputManager().ShouldQuit())
        PlayerQuitAndExit();
}
