#pragma once

#include "Runtime/Threads/AtomicNode.h"

/// The contents of a block that nobody uses: a link to more free blocks of its size. Allocators and thread caches pass
/// them to each other in such chains, which end with a null pointer.
struct FreeBlock : AtomicNode // which links whole chains
{
    FreeBlock* next;

    static FreeBlock* At(void* memory, FreeBlock* next)
    {
        FreeBlock* block = new (memory) FreeBlock;
        block->next = next;
        return block;
    }
};
static_assert(sizeof(FreeBlock) == 16); // every block has so much
