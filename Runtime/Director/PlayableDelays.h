#pragma once

#include <algorithm>

/// When a playable that plays a clip begins, and when it pauses: in seconds of its own time from now.
struct PlayableDelays
{
    /// Moves the time on. The time that was spent waiting is taken off `delta`. Returns whether it is time to pause.
    bool Advance(double& delta)
    {
        bool isPauseDue = false;
        if (pause > 0)
        {
            isPauseDue = delta >= pause;
            delta = std::min(delta, pause);
            pause -= delta;
        }
        if (start > 0)
        {
            const double waited = std::min(delta, start);
            start -= waited;
            delta -= waited;
        }
        return isPauseDue;
    }

    double start = 0;
    double pause = 0; ///< 0: never
};
