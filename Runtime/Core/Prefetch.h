#pragma once

#include <cstddef>

/// Has memory begin to bring an object to who will need it soon. Any address will do.
template <size_t kSize>
void Prefetch(const void* object)
{
    constexpr size_t kCacheLine = 64;
    for (size_t offset = 0; offset < kSize; offset += kCacheLine)
        __builtin_prefetch(static_cast<const char*>(object) + offset);
    __builtin_prefetch(static_cast<const char*>(object) + kSize - 1);
}
