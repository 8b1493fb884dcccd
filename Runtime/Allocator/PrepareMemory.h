#pragma once

#include <cstdint>

/// Tells that the main thread will soon need so many bytes more, at once. The machine hands them out now, when nobody
/// waits for a frame. Any thread may call it.
void PrepareMemoryForMainThread(uint64_t bytes);
