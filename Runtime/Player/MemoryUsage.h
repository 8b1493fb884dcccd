#pragma once

#include <cstdint>

// How short the machine's memory is. Scripts can pretend, to see how their game copes.

/// From any thread: tells the player loop, whose next frame tells everybody. `overwrite`: also when it knows the level
/// already.
void RequestSimulatedMemoryUsage(int32_t level, bool overwrite = false);

/// Once a frame.
void DeliverPendingMemoryUsage();
