// The process-wide allocation operators. They serve every library of the process, so that a block may be freed by
// another library than the one that allocated it. Nothing else may stand in this file: sanitizer builds leave it out.

#ifndef ENGINE_SANITIZER

#include "Runtime/Allocator/Allocate.h"

#pragma GCC diagnostic ignored "-Wsized-deallocation"

namespace
{
/// g++ drops callers' tests for null after a throwing `new`: failure must not return.
void* AllocateOrThrow(size_t size, const char* operation)
{
    void* block = AllocateWithLabel(size ? size : 4, 16, kMemNewDelete, kMemoryOptionsNone, operation, 0);
    if (!block)
        throw std::bad_alloc();
    return block;
}
} // namespace

void* operator new(size_t size)
{
    return AllocateOrThrow(size, "Overloaded New");
}

void* operator new[](size_t size)
{
    return AllocateOrThrow(size, "Overloaded New[]");
}

void* operator new(size_t size, const std::nothrow_t&) noexcept
{
    return AllocateWithLabel(size, 16, kMemNewDelete, kMemoryOptionsNone, "Overloaded New", 0);
}

void* operator new[](size_t size, const std::nothrow_t&) noexcept
{
    return AllocateWithLabel(size, 16, kMemNewDelete, kMemoryOptionsNone, "Overloaded New[]", 0);
}

void operator delete(void* pointer) noexcept
{
    FreeWithLabel(pointer, kMemNewDelete, nullptr, 0);
}

void operator delete[](void* pointer) noexcept
{
    FreeWithLabel(pointer, kMemNewDelete, nullptr, 0);
}

void operator delete(void* pointer, const std::nothrow_t&) noexcept
{
    FreeWithLabel(pointer, kMemNewDelete, nullptr, 0);
}

void operator delete[](void* pointer, const std::nothrow_t&) noexcept
{
    FreeWithLabel(pointer, kMemNewDelete, nullptr, 0);
}

#endif
