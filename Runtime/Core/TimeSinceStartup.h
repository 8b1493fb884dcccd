#pragma once

#include "Stavlex/Timer.h"

/// Seconds since the engine's first question for the time. Never goes back.
inline double GetTimeSinceStartup()
{
    return Stavlex_Timer_GetTimeSinceStartupInSeconds();
}
