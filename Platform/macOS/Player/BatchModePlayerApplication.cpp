#include "Platform/macOS/Player/BatchModePlayerApplication.h"

#include "Host/EndRequests.h"
#include "Platform/macOS/Player/StartPlayer.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"

void BatchModePlayerApplication::StartPlayerLoop()
{
    SetBatchmode(true); // "headless" means it, too
    Host::HearEndRequests();
    UpdateTimer();
    Host::RunLoop::GetMain().Run();
}

void BatchModePlayerApplication::UpdateTimer()
{
    m_FrameRate = GetActualTargetFrameRate();
    m_UpdateTimer =
        Host::RunLoop::GetMain().AddTimer(m_FrameRate > 0 ? 1 / m_FrameRate : 0, [this] { UpdatePlayer(); });
}

void BatchModePlayerApplication::UpdatePlayer()
{
    WaitForShortestFrame();
    if (m_FrameRate != GetActualTargetFrameRate())
        UpdateTimer();
    BeginPlayerLoopFrame();
    PlayerLoop();
    if (GetInputManager().ShouldQuit() || Host::TakeEndRequest())
        PlayerQuitAndExit();
}
