#pragma once

#include <cstddef>

/// Fills the buffer from the system's random device. Returns false when that fails; the buffer then holds anything.
bool GetRandomBytes(void* buffer, size_t length);
