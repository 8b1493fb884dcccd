#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <rapidjson/document.h>

// JSON values on the engine's memory. They lie in pools, which go as a whole: nesting costs no stack then.

struct JSONAllocator
{
    static constexpr bool kNeedFree = true;

    void* Malloc(size_t size) { return size > 0 ? AllocateWithLabel(size, 16, kMemSerialization) : nullptr; }
    void* Realloc(void* block, size_t, size_t size) { return ReallocateWithLabel(block, size, 16, kMemSerialization); }
    static void Free(void* block) { FreeWithLabel(block, kMemSerialization); }
    bool operator==(const JSONAllocator&) const { return true; }
};

using JSONPool = rapidjson::MemoryPoolAllocator<JSONAllocator>;
using JSONValue = rapidjson::GenericValue<rapidjson::UTF8<>, JSONPool>;
using JSONDocument = rapidjson::GenericDocument<rapidjson::UTF8<>, JSONPool, JSONAllocator>;
