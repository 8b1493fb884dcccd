#pragma once

#include "Host/RunLoop.h"

/// Runs the game without a window, as fast as it can or at the frame rate that scripts want, until they quit.
class BatchModePlayerApplication
{
public:
    void StartPlayerLoop();

private:
    void UpdateTimer();
    void UpdatePlayer();

    Host::RunLoop::Registration m_UpdateTimer;
    float m_FrameRate = 0; ///< that of the timer; below 0 for none
};
