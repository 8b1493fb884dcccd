/*
 * Hands out heap blocks through malloc and its relatives, and whole pages through mmap. The block
 * functions end the process when they cannot deliver, so their callers have no error to check. The
 * page functions report through an error state instead, and do nothing if it already holds an
 * error on entry. No allocation is recorded here, so the caller must keep the address and the
 * counts that releasing needs.
 */
#include "Stavlex/Memory.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>

namespace
{
uint64_t GetPageSize()
{
    static const uint64_t s_PageSize = sysconf(_SC_PAGESIZE);
    return s_PageSize;
}

bool IsPowerOfTwo(uint64_t value)
{
    // A power of two has a single bit, which value - 1 clears: 8 & 7 is 0, but 12 & 11 is 8. Zero
    // would pass that test too, so it is excluded first.
    return value != 0 && (value & (value - 1)) == 0;
}

/// The system's access bits for a page state; -1 for a state that does not exist.
int GetProtection(uint32_t pageState)
{
    switch (pageState)
    {
    // Both states deny access; SetPageState tells them apart by dropping the contents of discarded
    // pages.
    case kStavlex_PageState_Discarded:
    case kStavlex_PageState_Reserved:
        return PROT_NONE;
    case kStavlex_PageState_Read:
        return PROT_READ;
    case kStavlex_PageState_ReadWrite:
        return PROT_READ | PROT_WRITE;
    case kStavlex_PageState_ReadExecute:
        return PROT_READ | PROT_EXEC;
    case kStavlex_PageState_ReadWriteExecute:
        return PROT_READ | PROT_WRITE | PROT_EXEC;
    default:
        return -1;
    }
}

/// The length of a range of pages, checked as every function does.
uint64_t GetLength(uint64_t pageSize, uint64_t pageCount, Stavlex_ErrorState& error)
{
    uint64_t length = 0;
    if (pageSize != GetPageSize())
        error.Raise(Stavlex_ErrorCode::InvalidPageSize);
    // On overflow the length has wrapped round, so callers must look at the error before they use
    // it.
    if (__builtin_mul_overflow(pageCount, pageSize, &length))
        error.Raise(Stavlex_ErrorCode::OutOfMemory);
    return length;
}

void Unmap(void* address, uint64_t length, Stavlex_ErrorState& error)
{
    // munmap refuses a length of 0, which is what AllocatePages passes when there is no slack to
    // cut off.
    if (length == 0 || munmap(address, length) == 0)
        return;
    error.Raise(errno == EINVAL ? Stavlex_ErrorCode::InvalidAddressRange : Stavlex_ErrorCode::UnexpectedError, errno);
}

// Reads errno, so it must directly follow the failed madvise or mprotect, before another call can
// change it.
void RaiseStateError(Stavlex_ErrorState& error)
{
    Stavlex_ErrorCode code = Stavlex_ErrorCode::UnexpectedError;
    if (errno == EINVAL || errno == ENOMEM)
        code = Stavlex_ErrorCode::InvalidAddressRange;
    else if (errno == EACCES)
        code = Stavlex_ErrorCode::UnsupportedPageState;
    error.Raise(code, errno);
}
} // namespace

void Stavlex_Memory_GetPageSizeInfo(Stavlex_PageSizeInfo* info)
{
    if (info)
        *info = {GetPageSize(), {GetPageSize()}, 1};
}

void* Stavlex_Memory_Allocate(size_t size)
{
    // malloc(0) may return null, which would look like a lack of memory here, so at least one byte
    // is asked for.
    void* block = malloc(std::max<size_t>(size, 1));
    if (!block)
        abort();
    return block;
}

void* Stavlex_Memory_Reallocate(void* block, size_t size)
{
    block = realloc(block, std::max<size_t>(size, 1));
    if (!block)
        abort();
    return block;
}

void Stavlex_Memory_Free(void* block)
{
    free(block);
}

void* Stavlex_Memory_AlignedAllocate(size_t size, size_t alignment)
{
    void* block = nullptr;
    // The alignment is tested before posix_memalign runs. 8 is raised to 16, so a block is aligned
    // to 16 bytes at least.
    if (!IsPowerOfTwo(alignment) || alignment < 8 || alignment > 65536 ||
        posix_memalign(&block, std::max<size_t>(alignment, 16), std::max<size_t>(size, 1)) != 0)
        abort();
    return block;
}

void* Stavlex_Memory_AlignedReallocate(void* block, size_t size, size_t alignment)
{
    if (!block || !IsPowerOfTwo(alignment) || alignment < 8 || alignment > 65536)
        return Stavlex_Memory_AlignedAllocate(size, alignment);

    // realloc keeps the contents but promises only malloc's own alignment, so a stricter one may
    // need a second block and a copy. By then `resized` has room for `size` bytes, so the copy
    // stays inside it even after growth.
    void* resized = Stavlex_Memory_Reallocate(block, size);
    if (reinterpret_cast<uintptr_t>(resized) % std::max<size_t>(alignment, 16) == 0)
        return resized;
    void* aligned = Stavlex_Memory_AlignedAllocate(size, alignment);
    memcpy(aligned, resized, size);
    free(resized);
    return aligned;
}

void Stavlex_Memory_AlignedFree(void* block)
{
    free(block);
}

Stavlex_PageAllocation Stavlex_Memory_AllocatePages(uint64_t pageSize, uint64_t pageCount, uint64_t alignmentInPages,
                                                    uint32_t pageState, Stavlex_ErrorState* error)
{
    if (*error)
        return {};
    if (pageCount == 0)
    {
        error->Raise(Stavlex_ErrorCode::InvalidPageCount);
        return {};
    }

    // The first check that fails names the error.
    uint64_t length = 0, mappedCount = 0, mappedLength = 0, alignment = 0;
    if (pageSize != GetPageSize())
        error->Raise(Stavlex_ErrorCode::InvalidPageSize);
    if (!IsPowerOfTwo(alignmentInPages))
        error->Raise(Stavlex_ErrorCode::UnsupportedAlignment);
    if (__builtin_mul_overflow(pageCount, pageSize, &length))
        error->Raise(Stavlex_ErrorCode::OutOfMemory);
    if (__builtin_mul_overflow(alignmentInPages, pageSize, &alignment))
        error->Raise(Stavlex_ErrorCode::UnsupportedAlignment);
    if (GetProtection(pageState) < 0)
        error->Raise(Stavlex_ErrorCode::UnsupportedPageState);
    // The extra pages leave room to move the start up to an aligned address. One less than the
    // alignment is enough, since mmap already returns a page boundary.
    if (__builtin_add_overflow(pageCount, alignmentInPages - 1, &mappedCount) ||
        __builtin_mul_overflow(mappedCount, pageSize, &mappedLength))
        error->Raise(Stavlex_ErrorCode::UnsupportedAlignment);
    if (*error)
        return {};

    void* mapping = mmap(nullptr, mappedLength, GetProtection(pageState), MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapping == MAP_FAILED)
    {
        Stavlex_ErrorCode code = Stavlex_ErrorCode::UnexpectedError;
        if (errno == EINVAL || errno == ENOMEM)
            code = Stavlex_ErrorCode::OutOfMemory;
        else if (errno == EACCES)
            code = Stavlex_ErrorCode::UnsupportedPageState;
        error->Raise(code, errno);
        return {};
    }

    char* const start = static_cast<char*>(mapping);
    // The distance up to the next multiple of the alignment. With pages of 4096 bytes, two pages
    // aligned to four take a mapping of five, 0x5000 bytes: a start at 0x7000 gives a slack of
    // 0x1000, the block begins at 0x8000, and 0x2000 bytes behind it are cut off.
    const uint64_t slackBefore = -reinterpret_cast<uintptr_t>(start) & (alignment - 1);
    Unmap(start, slackBefore, *error);
    Unmap(start + slackBefore + length, mappedLength - slackBefore - length, *error);
    return {start + slackBefore, pageSize, pageCount};
}

void Stavlex_Memory_ReleasePages(Stavlex_PageAllocation pages, Stavlex_ErrorState* error)
{
    if (*error || !pages.address || pages.pageCount == 0)
        return;
    const uint64_t length = GetLength(pages.pageSize, pages.pageCount, *error);
    if (!*error)
        Unmap(pages.address, length, *error);
}

void Stavlex_Memory_SetPageState(void* address, uint64_t pageSize, uint64_t pageCount, uint32_t pageState,
                                 Stavlex_ErrorState* error)
{
    if (*error || !address || pageCount == 0)
        return;
    const uint64_t length = GetLength(pageSize, pageCount, *error);
    const int protection = GetProtection(pageState);
    if (protection < 0)
        error->Raise(Stavlex_ErrorCode::UnsupportedPageState);
    if (*error)
        return;

    // MADV_DONTNEED gives the memory back while the addresses stay mapped, so the pages can be
    // made accessible again later.
    if (pageState == kStavlex_PageState_Discarded && madvise(address, length, MADV_DONTNEED) != 0)
        RaiseStateError(*error);
    if (mprotect(address, length, protection) != 0)
        RaiseStateError(*error);
}
