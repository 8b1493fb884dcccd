#pragma once

#include "Stavlex/ErrorState.h"

#include <cstddef>

// Memory straight from the system: what the engine's allocators are made of, and what scripts ask for without them.

struct Stavlex_PageSizeInfo
{
    uint64_t defaultPageSize;
    uint64_t pageSizes[6];
    uint64_t pageSizeCount;
};

struct Stavlex_PageAllocation
{
    void* address; ///< null when empty
    uint64_t pageSize;
    uint64_t pageCount;
};

enum Stavlex_PageState : uint32_t
{
    kStavlex_PageState_Discarded = 0, ///< no access, and the contents may be lost
    kStavlex_PageState_Reserved = 1,  ///< no access
    kStavlex_PageState_Read = 2,
    kStavlex_PageState_ReadWrite = 4,
    kStavlex_PageState_ReadExecute = 18,
    kStavlex_PageState_ReadWriteExecute = 20,
};

void Stavlex_Memory_GetPageSizeInfo(Stavlex_PageSizeInfo* info);

/// The blocks are never null, not even of size 0: without memory, or with an alignment other than a power of two from 8
/// to 65536, the process ends.
void* Stavlex_Memory_Allocate(size_t size);
void* Stavlex_Memory_Reallocate(void* block, size_t size);
void Stavlex_Memory_Free(void* block);
void* Stavlex_Memory_AlignedAllocate(size_t size, size_t alignment);
void* Stavlex_Memory_AlignedReallocate(void* block, size_t size, size_t alignment);
void Stavlex_Memory_AlignedFree(void* block);

/// The start is a multiple of `alignmentInPages` pages.
Stavlex_PageAllocation Stavlex_Memory_AllocatePages(uint64_t pageSize, uint64_t pageCount, uint64_t alignmentInPages,
                                                    uint32_t pageState, Stavlex_ErrorState* error);
void Stavlex_Memory_ReleasePages(Stavlex_PageAllocation pages, Stavlex_ErrorState* error);
void Stavlex_Memory_SetPageState(void* address, uint64_t pageSize, uint64_t pageCount, uint32_t pageState,
                                 Stavlex_ErrorState* error);
