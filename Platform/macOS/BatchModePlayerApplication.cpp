#include "Platform/macOS/BatchModePlayerApplication.h"

#include "Platform/macOS/StartPlayer.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"

#include <algorithm>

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

void BatchModePlayerApplication::UpdatePlayer()
{
    if (m_TargetFrameRate != GetWantedFrameRate())
        UpdateTimer();
    SetBatchmode(true);
    BeginPlayerLoopFrame();
    PlayerLoop();
    if (GetInputManager().ShouldQuit())
        PlayerQuitAndExit();
}
