/*
 * Routes the kit's large blocks through a replaceable pair of functions, at first the C library's.
 */
#include "Host/Sound/Memory.h"

#include <cstdlib>

namespace SoundKit
{
// aligned_alloc wants a multiple of the alignment, so 20 bytes become 32.
static MemoryFunctions s_Functions = {[](size_t size, uint32_t) { return std::aligned_alloc(16, (size + 15) & ~15); },
                                      [](void* memory, uint32_t) { std::free(memory); }};

void SetMemoryFunctions(const MemoryFunctions& functions)
{
    s_Functions = functions;
}

void* Allocate(size_t size, uint32_t type)
{
    return size == 0 ? nullptr : s_Functions.allocate(size, type);
}

void Free(void* memory, uint32_t type)
{
    if (memory)
        s_Functions.free(memory, type);
}
} // namespace SoundKit
