#pragma once

#include <cstdint>

/// From any thread: the main thread will soon need so many bytes more, at once. The machine hands them out now, when
/// nobody waits for a frame.
void PrepareMemoryForMainThread(uint64_t bytes);
