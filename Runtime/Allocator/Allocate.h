#pragma once

#include "Runtime/Allocator/MemLabelId.h"

#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

// The calls through which all engine code allocates. Any thread may use them at any time, also before main and after
// the memory manager has been torn down. File and line are those of the caller and appear in reports only.

enum MemoryOptions : uint32_t
{
    kMemoryOptionsNone = 0,
    kMemoryFailureExpected = 1, ///< an exhausted request returns null without a report
};

/// At least `size` bytes, aligned to `alignment` (a power of two) and never to less than 16. Null when exhausted.
void* AllocateWithLabel(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options = kMemoryOptionsNone,
                        const char* file = __builtin_FILE(), int line = __builtin_LINE());

/// As AllocateWithLabel, for `count` zeroed elements.
void* CallocateWithLabel(uint64_t count, uint64_t elementSize, uint64_t alignment, MemLabelId label,
                         uint32_t options = kMemoryOptionsNone, const char* file = __builtin_FILE(),
                         int line = __builtin_LINE());

/// Null allocates, size 0 frees. On failure the old block stays valid and null is returned.
void* ReallocateWithLabel(void* pointer, uint64_t newSize, uint64_t alignment, MemLabelId label,
                          uint32_t options = kMemoryOptionsNone, const char* file = __builtin_FILE(),
                          int line = __builtin_LINE());

void FreeWithLabel(void* pointer, MemLabelId label, const char* file = __builtin_FILE(), int line = __builtin_LINE());

/// Whether a block allocated under `a` may be freed under `b`. Asked before a container takes another one's buffer.
bool MemLabelsShareAllocator(const void* pointer, MemLabelId a, MemLabelId b);

/// `new T(arguments...)` under a label; ends with DeleteWithLabel under the same one.
template <class T, class... Arguments>
T* NewWithLabel(MemLabelId label, Arguments&&... arguments)
{
    void* block = AllocateWithLabel(sizeof(T), alignof(T), label);
    return block ? new (block) T(std::forward<Arguments>(arguments)...) : nullptr;
}

template <class T>
void DeleteWithLabel(T* object, MemLabelId label)
{
    if (!object)
        return;
    object->~T();
    FreeWithLabel(const_cast<void*>(static_cast<const void*>(object)), label);
}
