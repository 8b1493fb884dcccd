/*
 * Serves the labelled allocation calls in one of two builds. Normally a request tries the calling
 * thread's memory first and goes to the memory manager only when that yields null; a free takes
 * the same two steps, while a reallocation goes straight to the manager. With ENGINE_SANITIZER the
 * blocks come from the C library instead, and an allocation's label serves only the out-of-memory
 * report. Zeroed allocation sits on top of AllocateWithLabel, so it works alike in both builds.
 */
#include "Runtime/Allocator/Allocate.h"

#include "Host/MallocSize.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Allocator/ThreadMemory.h"

#include <cstdlib>
#include <cstring>

const char* GetMemLabelName(MemLabelId label)
{
    // The label's identifier is the index here, but the macro drops the number, so the label list
    // must run upwards from 0 without gaps. The assertion notices a wrong count, not a wrong
    // order.
    static constexpr const char* kNames[] = {
#define ENGINE_LABEL_NAME(name, number) #name,
        ENGINE_MEMORY_LABELS(ENGINE_LABEL_NAME)
#undef ENGINE_LABEL_NAME
    };
    static_assert(sizeof(kNames) / sizeof(kNames[0]) == kBuiltInMemLabelCount);
    return label.identifier < kBuiltInMemLabelCount ? kNames[label.identifier] : "Custom";
}

bool MemLabelsShareAllocator(const void* pointer, MemLabelId a, MemLabelId b)
{
    // Null leaves nothing to free, so any two labels will do. Equal labels need no lookup.
    return !pointer || a == b || &GetMemoryManager().GetAllocator(a) == &GetMemoryManager().GetAllocator(b);
}

void* CallocateWithLabel(uint64_t count, uint64_t elementSize, uint64_t alignment, MemLabelId label, uint32_t options,
                         const char* file, int line)
{
    uint64_t size;
    // A wrapped product would give a block far too small: 2^33 elements of 2^31 bytes come to
    // 2^64, which wraps to 0.
    if (__builtin_mul_overflow(count, elementSize, &size))
    {
        MemoryManager::ReportOverflow(options);
        return nullptr;
    }
    void* block = AllocateWithLabel(size, alignment, label, options, file, line);
    if (block)
        memset(block, 0, size);
    return block;
}

#ifndef ENGINE_SANITIZER

// Functions of their own, and called last: so the quick way before them need not save a register.

[[gnu::noinline]] static void* AllocateFromManager(uint64_t size, uint64_t alignment, MemLabelId label,
                                                   uint32_t options, const char* file, int line)
{
    return GetMemoryManager().Allocate(size, alignment, label, options, file, line);
}

[[gnu::noinline]] static void FreeToManager(void* pointer, MemLabelId label)
{
    GetMemoryManager().Deallocate(pointer, label);
}

void* AllocateWithLabel(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options, const char* file,
                        int line)
{
    if (void* block = AllocateFromThread(size, alignment, label)) [[likely]]
        return block;
    return AllocateFromManager(size, alignment, label, options, file, line);
}

void* ReallocateWithLabel(void* pointer, uint64_t newSize, uint64_t alignment, MemLabelId label, uint32_t options,
                          const char* file, int line)
{
    return GetMemoryManager().Reallocate(pointer, newSize, alignment, label, options, file, line);
}

void FreeWithLabel(void* pointer, MemLabelId label, const char*, int)
{
    if (!FreeToThread(pointer, label)) [[unlikely]]
        FreeToManager(pointer, label);
}

#else // A sanitizer knows the C library's blocks, and sees who misuses them.

void* AllocateWithLabel(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options, const char* file,
                        int line)
{
    void* block = nullptr;
    if (!MemoryManager::NormalizeRequest(size, alignment, options))
        return nullptr;
    if (posix_memalign(&block, alignment, size) != 0 && !(options & kMemoryFailureExpected))
        GetMemoryManager().ReportOutOfMemory(size, alignment, label, file, line);
    return block;
}

void* ReallocateWithLabel(void* pointer, uint64_t newSize, uint64_t alignment, MemLabelId label, uint32_t options,
                          const char* file, int line)
{
    void* moved =
        newSize != 0 || !pointer ? AllocateWithLabel(newSize, alignment, label, options, file, line) : nullptr;
    // The caller doesn't pass the old size, so the C library is asked for it. The smaller size
    // keeps the copy inside both blocks.
    if (moved && pointer)
        memcpy(moved, pointer, std::min<uint64_t>(newSize, Host::GetMallocSize(pointer)));
    // After a failed allocation the caller still owns the old block, so it must survive. With a
    // new size of 0, a null `moved` is no failure.
    if (moved || newSize == 0)
        free(pointer);
    return moved;
}

void FreeWithLabel(void* pointer, MemLabelId, const char*, int)
{
    free(pointer);
}

#endif
