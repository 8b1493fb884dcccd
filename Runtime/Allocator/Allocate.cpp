#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <malloc.h>

// Provisional: every label is served by malloc. The memory manager with its allocators and reports is missing.

namespace
{
constexpr const char* kLabelNames[] = {
#define ENGINE_LABEL_NAME(name, number) #name,
    ENGINE_MEMORY_LABELS(ENGINE_LABEL_NAME)
#undef ENGINE_LABEL_NAME
};
static_assert(sizeof(kLabelNames) / sizeof(kLabelNames[0]) == kBuiltInMemLabelCount);

constexpr uint64_t kMinimumAlignment = 16;

/// Room that the allocators keep for headers and rounding; larger requests are refused.
constexpr uint64_t kRequestMargin = 65537;

bool IsTooLarge(uint64_t size, uint64_t alignment)
{
    return size > UINT64_MAX - std::max(alignment, kMinimumAlignment) - kRequestMargin;
}
} // namespace

const char* GetMemLabelName(MemLabelId label)
{
    return label.identifier < kBuiltInMemLabelCount ? kLabelNames[label.identifier] : "Custom";
}

void* AllocateWithLabel(uint64_t size, uint64_t alignment, MemLabelId, uint32_t, const char*, int)
{
    if (IsTooLarge(size, alignment))
        return nullptr;
    size = std::max<uint64_t>(size, 1);
    if (alignment <= kMinimumAlignment)
        return malloc(size);
    void* block = nullptr;
    return posix_memalign(&block, alignment, size) == 0 ? block : nullptr;
}

void* CallocateWithLabel(uint64_t count, uint64_t elementSize, uint64_t alignment, MemLabelId label, uint32_t options,
                         const char* file, int line)
{
    uint64_t size;
    if (__builtin_mul_overflow(count, elementSize, &size))
        return nullptr;
    void* block = AllocateWithLabel(size, alignment, label, options, file, line);
    if (block)
        memset(block, 0, size);
    return block;
}

void* ReallocateWithLabel(void* pointer, uint64_t newSize, uint64_t alignment, MemLabelId label, uint32_t options,
                          const char* file, int line)
{
    if (!pointer)
        return AllocateWithLabel(newSize, alignment, label, options, file, line);
    if (newSize == 0)
    {
        FreeWithLabel(pointer, label, file, line);
        return nullptr;
    }
    if (IsTooLarge(newSize, alignment))
        return nullptr;
    if (alignment <= kMinimumAlignment)
        return realloc(pointer, newSize);

    void* block = AllocateWithLabel(newSize, alignment, label, options, file, line);
    if (!block)
        return nullptr;
    memcpy(block, pointer, std::min<uint64_t>(newSize, malloc_usable_size(pointer)));
    free(pointer);
    return block;
}

void FreeWithLabel(void* pointer, MemLabelId, const char*, int)
{
    free(pointer);
}

bool MemLabelsShareAllocator(const void*, MemLabelId, MemLabelId)
{
    return true;
}
