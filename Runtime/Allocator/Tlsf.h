#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// Two-level segregated fit: carves blocks out of memory that the caller owns, in constant time. Free blocks lie in
// lists by their size, and merge with free neighbours at once. One control record serves any number of pools:
//
//     tlsf_control* control = tlsf_create(malloc(kTlsfControlSize));
//     tlsf_add_pool(control, memory, size);
//     void* block = tlsf_memalign(control, 16, 100);
//     tlsf_free(control, block);
//
// The caller locks. A block's size may be asked for while others work on its neighbours.

struct tlsf_control;

inline constexpr size_t kTlsfControlSize = 6536;

/// Returns null, with a line on the standard output, for memory that is not aligned to 8.
tlsf_control* tlsf_create(void* memory);

/// Returns null, with a line on the standard output, for memory that is not aligned to 8, is too small, or holds 4 GiB
/// or more.
void* tlsf_add_pool(tlsf_control* control, void* memory, size_t size);
/// Removes a pool, which must be free.
void tlsf_remove_pool(tlsf_control* control, void* memory);
bool tlsf_is_pool_free(const void* memory);

void* tlsf_memalign(tlsf_control* control, size_t alignment, size_t size);
void tlsf_free(tlsf_control* control, void* pointer);

/// Where a block's size is written, a multiple of 8, with flags in its lowest bits.
inline const std::atomic<uint64_t>* tlsf_size_word(const void* pointer)
{
    return static_cast<const std::atomic<uint64_t>*>(pointer) - 1;
}
inline constexpr uint64_t kTlsfIsFree = 1;
inline constexpr uint64_t kTlsfIsPreviousFree = 2;
inline constexpr uint64_t kTlsfFlags = kTlsfIsFree | kTlsfIsPreviousFree;

/// Whether a block has been freed. Only reliable until its memory is used again.
inline bool tlsf_is_free(const void* pointer)
{
    return (tlsf_size_word(pointer)->load(std::memory_order_relaxed) & kTlsfIsFree) != 0;
}

/// How many bytes the block has: at least those asked for. 0 for a null pointer.
inline size_t tlsf_block_size(const void* pointer)
{
    return pointer ? tlsf_size_word(pointer)->load(std::memory_order_relaxed) & ~kTlsfFlags : 0;
}

/// Resizes a block where it lies. Null, and nothing changed, when it would have to move. Size 0 frees.
void* tlsf_resize(tlsf_control* control, void* pointer, size_t alignment, size_t size);
/// As tlsf_resize, but moves the block if need be.
void* tlsf_realloc(tlsf_control* control, void* pointer, size_t alignment, size_t size);
