#pragma once

#include <cstdint>

// How short the machine's memory is. Scripts can pretend, to see how their game copes.

/// Tells the player loop, whose next frame tells everybody. With `overwrite`, it does so even if it knows the level
/// already. Any thread may call it.
void RequestSimulatedMemoryUsage(int32_t level, bool overwrite = false);

/// Called once a frame.
void DeliverPendingMemoryUsage();
