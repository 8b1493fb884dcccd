#pragma once

#include <cstddef>

/// Lets memory begin to bring an object to somebody who will need it soon. Any address will do.
template <size_t kSize>
void Prefetch(const void* object)
{
    constexpr size_t kCacheLine = 64;
    for (size_t offset = 0; offset < kSize; offset += kCacheLine)
        __builtin_prefetch(static_cast<const char*>(object) + offset);
    __builtin_prefetch(static_cast<const char*>(object) + kSize - 1);
}

/// Does the same for somebody who will write it. Other processors give up what they hold of it, for which the writer
/// would have to wait.
template <size_t kSize>
void PrefetchForWriting(void* object)
{
    const auto prefetch = [](char* place)
    {
#ifdef __x86_64__
        asm volatile("prefetchw %0" : : "m"(*place)); // compilers take the plain one, which older processors know too
#else
        __builtin_prefetch(place, 1);
#endif
    };
    constexpr size_t kCacheLine = 64;
    for (size_t offset = 0; offset < kSize; offset += kCacheLine)
        prefetch(static_cast<char*>(object) + offset);
    prefetch(static_cast<char*>(object) + kSize - 1);
}
