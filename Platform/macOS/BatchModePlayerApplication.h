#pragma once

#include "Host/RunLoop.h"

#include <cstdint>

/// Runs the game without a window, as fast as it can or at the frame rate that scripts want, until they quit.
class BatchModePlayerApplication
{
public:
    void StartPlayerLoop();

private:
    void UpdateTimer();
    void UpdatePlayer();

    Host::RunLoop::Registration m_UpdateTimer;
    int32_t m_TargetFrameRate = -1; ///< that of the timer; -1 for none
};
