#pragma once

/// Seconds since the first call: the clock of frames, waits and statistics. Any thread may ask.
double GetTimeSinceStartup();
