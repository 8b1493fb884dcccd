/*
 * Manages memory pools that the caller provides, with free blocks kept in lists by size and
 * bitmaps that find a fitting list without a search. Blocks of a pool lie side by side, each with
 * a size word in front. tlsf_memalign takes a block from a list and gives back what is left over;
 * tlsf_free merges a block with its free neighbours, so two free blocks never lie next to each
 * other. A control must be created first, then given pools. Nothing here locks, so callers must
 * keep threads from changing the same control at once.
 */
#include "Runtime/Allocator/Tlsf.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstring>
#include <new>

namespace
{
constexpr uint64_t kAlignment = 8;
constexpr int kSecondLevelBits = 5;
constexpr int kSecondLevelCount = 1 << kSecondLevelBits;
// 256 / 8 gives 32 sizes, just as many as there are second-level lists.
constexpr uint64_t kSmallBlockLimit = 256; // below it, there is a list for each size
constexpr int kFirstLevelShift = 7;
// The highest bit of a size below the limit is at most 31, and 31 - 7 = 24 is the last index.
constexpr int kFirstLevelCount = 25;
constexpr uint64_t kBlockLimit = uint64_t(1) << 32;

/// Begins 16 bytes before the memory that its owner uses. That memory reaches 8 bytes into the next header, whose first
/// field means something only while this block is free.
struct Block
{
    static constexpr uint64_t kHeaderSize = 8;
    static constexpr uint64_t kUserOffset = 16;

    Block* previousPhysical;
    std::atomic<uint64_t> sizeAndFlags; // others may ask for the size while a neighbour sets a flag
    Block* nextFree;                    // these two lie in the user's memory
    Block* previousFree;

    static Block* From(const void* user)
    {
        return reinterpret_cast<Block*>(const_cast<char*>(static_cast<const char*>(user)) - kUserOffset);
    }
    char* User() { return reinterpret_cast<char*>(this) + kUserOffset; }

    uint64_t Word() const { return sizeAndFlags.load(std::memory_order_relaxed); }
    void SetWord(uint64_t word) { sizeAndFlags.store(word, std::memory_order_relaxed); }
    uint64_t Size() const { return Word() & ~kTlsfFlags; }
    void SetSize(uint64_t size) { SetWord(size | (Word() & kTlsfFlags)); }
    bool Is(uint64_t flag) const { return (Word() & flag) != 0; }
    void Set(uint64_t flag, bool isSet) { SetWord(isSet ? Word() | flag : Word() & ~flag); }

    // The next header begins in the last 8 bytes of this block's memory. For a block at 1000 with
    // size 24, the memory begins at 1016, the next block at 1032, and its size word at 1040.
    Block* Next() { return reinterpret_cast<Block*>(User() + Size() - kHeaderSize); }

    // Needs the final size, since it writes to the next block: this is how that one finds its free
    // neighbour when it is freed itself.
    void MarkFree()
    {
        Set(kTlsfIsFree, true);
        Next()->previousPhysical = this;
        Next()->Set(kTlsfIsPreviousFree, true);
    }
    // Leaves the next block's previousPhysical alone: from now on, it belongs to the owner's data.
    void MarkUsed()
    {
        Set(kTlsfIsFree, false);
        Next()->Set(kTlsfIsPreviousFree, false);
    }

    /// Cuts the block after `size` bytes and returns the rest, which is nobody's yet.
    Block* Split(uint64_t size)
    {
        // The rest loses 8 bytes to its own size word: 200 bytes cut at 72 leave 120. Its word has
        // no flags yet, while this block keeps its own.
        Block* rest = reinterpret_cast<Block*>(User() + size - kHeaderSize);
        rest->SetWord(Size() - size - kHeaderSize);
        SetSize(size);
        return rest;
    }
    // The neighbour's size word becomes usable memory, hence the 8 bytes more.
    void Absorb(Block* next) { SetSize(Size() + next->Size() + kHeaderSize); }
};
static_assert(sizeof(Block) == 32);

// 24 bytes: a free block needs room for its two list pointers and for the next header's first
// field.
constexpr uint64_t kSmallestBlock = sizeof(Block) - Block::kHeaderSize;

/// Blocks aligned to 16 get sizes of 8 more than a multiple of 16: then the next block's memory is aligned as well.
uint64_t AdjustSize(uint64_t size, uint64_t alignment)
{
    // With alignment 16, 20 bytes become 24 and 25 become 40; with 8, 25 become 32.
    size = alignment > kAlignment ? RoundUp(size + Block::kHeaderSize, 16) - Block::kHeaderSize
                                  : RoundUp(size, kAlignment);
    return std::max(size, kSmallestBlock);
}

struct ListIndex
{
    int first, second;
};

ListIndex GetListIndex(uint64_t size)
{
    if (size < kSmallBlockLimit)
        return {0, int(size / kAlignment)};
    // The highest bit selects the first level, the five bits below it the second. For 300, the
    // highest bit is 8, so first is 1; 300 >> 3 = 37, and without its top bit 5. That list holds
    // sizes from 296 to 303.
    const int highestBit = std::bit_width(size) - 1;
    return {highestBit - kFirstLevelShift, int(size >> (highestBit - kSecondLevelBits)) ^ kSecondLevelCount};
}
} // namespace

// The lists point to `none` inside this object, so it must stay where it was created.
struct tlsf_control
{
    Block none; // ends every list
    uint32_t firstLevel;
    uint32_t secondLevel[kFirstLevelCount];
    Block* lists[kFirstLevelCount][kSecondLevelCount];

    void Insert(Block* block)
    {
        const ListIndex index = GetListIndex(block->Size());
        Block*& head = lists[index.first][index.second];
        block->nextFree = head;
        block->previousFree = &none;
        // In an empty list this writes to `none`, which spares a check.
        head->previousFree = block;
        head = block;
        firstLevel |= 1u << index.first;
        secondLevel[index.first] |= 1u << index.second;
    }

    void Remove(Block* block)
    {
        // The size selects the list, so a block must be removed before it is split or merged.
        block->nextFree->previousFree = block->previousFree;
        block->previousFree->nextFree = block->nextFree;
        const ListIndex index = GetListIndex(block->Size());
        Block*& head = lists[index.first][index.second];
        if (head != block)
            return;
        head = block->nextFree;
        if (head != &none)
            return;
        secondLevel[index.first] &= ~(1u << index.second);
        if (secondLevel[index.first] == 0)
            firstLevel &= ~(1u << index.first);
    }

    /// Takes a free block of at least this size out of its list.
    Block* Take(uint64_t size)
    {
        // For 300 this adds 7, and 307 leads to the list from 304 to 311. The list of 300 itself
        // also holds blocks of 296, which would be too small. A size of 304 stays in its own list.
        if (size >= kSmallBlockLimit) // up to where every block of a list fits
            size += (uint64_t(1) << (std::bit_width(size) - 1 - kSecondLevelBits)) - 1;
        // Checked after the rounding, which may itself reach the limit.
        if (size >= kBlockLimit)
            return nullptr;
        auto [first, second] = GetListIndex(size);
        // Keeps the lists from `second` upwards; if they are empty, any list of a higher first
        // level will do.
        uint32_t fitting = secondLevel[first] & (~0u << second);
        if (fitting == 0)
        {
            const uint32_t larger = first + 1 < kFirstLevelCount ? firstLevel & (~0u << (first + 1)) : 0;
            if (larger == 0)
                return nullptr;
            first = std::countr_zero(larger);
            // Not zero, since Remove clears a first-level bit together with the last bit of its
            // second level.
            fitting = secondLevel[first];
        }
        Block* block = lists[first][std::countr_zero(fitting)];
        Remove(block);
        return block;
    }

    /// Gives the end of a block that its owner does not need back.
    void Trim(Block* block, uint64_t size)
    {
        // A rest needs 8 bytes for its size word and 24 for the smallest block. If less is left,
        // the owner keeps it.
        if (block->Size() < size + sizeof(Block))
            return;
        Block* rest = block->Split(size);
        // Happens when tlsf_resize shrinks a block. After an allocation, the neighbour is in use,
        // as free ones would have been merged.
        if (rest->Next()->Is(kTlsfIsFree))
        {
            Remove(rest->Next());
            rest->Absorb(rest->Next());
        }
        rest->MarkFree();
        Insert(rest);
    }
};
static_assert(sizeof(tlsf_control) == kTlsfControlSize);

tlsf_control* tlsf_create(void* memory)
{
    if (reinterpret_cast<uintptr_t>(memory) % kAlignment != 0)
    {
        printf("tlsf_create: Memory must be aligned to %u bytes.\n", unsigned(kAlignment));
        return nullptr;
    }
    tlsf_control* control = new (memory) tlsf_control;
    control->none.nextFree = control->none.previousFree = &control->none;
    control->firstLevel = 0;
    std::fill(std::begin(control->secondLevel), std::end(control->secondLevel), 0);
    // Empty lists must point to `none`, not be null, because Insert writes through the head.
    std::fill(control->lists[0], control->lists[kFirstLevelCount], &control->none);
    return control;
}

/// The first block's header begins before the pool, with the field that only a free neighbour would use.
static Block* GetFirstBlock(const void* pool)
{
    // The size word lies in the pool's first 8 bytes and the user's memory follows. The field
    // before the pool is never touched, since this block is not marked as having a free neighbour
    // in front.
    return Block::From(static_cast<const char*>(pool) + Block::kHeaderSize);
}

void* tlsf_add_pool(tlsf_control* control, void* memory, size_t size)
{
    constexpr uint64_t kOverhead = 2 * Block::kHeaderSize;
    if (reinterpret_cast<uintptr_t>(memory) % kAlignment != 0)
    {
        printf("tlsf_add_pool: Memory must be aligned by %u bytes.\n", unsigned(kAlignment));
        return nullptr;
    }
    // The overhead is the size word of the first block and that of the end marker: 1003 bytes
    // leave 987, rounded down to 984. For sizes below the overhead this wraps around, but the next
    // check turns them away.
    const uint64_t usable = (size - kOverhead) / kAlignment * kAlignment;
    if (size < kOverhead + kSmallestBlock || usable >= kBlockLimit)
    {
        printf("tlsf_add_pool: Memory size must be between 0x%x and 0x%x00 bytes.\n",
               unsigned(kOverhead + kSmallestBlock), unsigned(kBlockLimit >> 8));
        return nullptr;
    }
    Block* block = GetFirstBlock(memory);
    block->SetWord(usable);
    // Must come before MarkFree, which sets a flag in this word.
    block->Next()->SetWord(0); // in use for ever: nothing merges past it
    block->MarkFree();
    control->Insert(block);
    return memory;
}

void tlsf_remove_pool(tlsf_control* control, void* memory)
{
    // The whole pool must be free, as tlsf_is_pool_free tells: then its first block is the one
    // block that the lists have of it.
    control->Remove(GetFirstBlock(memory));
}

bool tlsf_is_pool_free(const void* memory)
{
    Block* block = GetFirstBlock(memory);
    // Free neighbours are merged, so an unused pool is one free block followed directly by the end
    // marker of size 0.
    return block->Is(kTlsfIsFree) && block->Next()->Size() == 0;
}

/// How much to cut off in front of the block, so that what follows is aligned: nothing, or a block of its own.
static uint64_t GetGap(Block* block, uint64_t alignment)
{
    uint64_t gap = -reinterpret_cast<uintptr_t>(block->User()) & (alignment - 1);
    // The front needs at least 32 bytes to be a block. With alignment 16 and memory 8 bytes short
    // of it, the gap grows from 8 over 24 to 40.
    while (gap != 0 && gap < sizeof(Block))
        gap += alignment;
    return gap;
}

void* tlsf_memalign(tlsf_control* control, size_t alignment, size_t size)
{
    if (size == 0 || size >= kBlockLimit || alignment >= kBlockLimit)
        return nullptr;
    const uint64_t adjusted = AdjustSize(size, alignment);
    Block* block = control->Take(adjusted);
    if (!block)
        return nullptr;
    uint64_t gap = GetGap(block, alignment);
    // The first try asks for no extra room, as many blocks are aligned already. The gap is always
    // less than alignment + 32, so the second try has enough. The first block goes back into its
    // list before that, or it would be lost.
    if (gap + adjusted > block->Size())
    {
        control->Insert(block);
        block = control->Take(adjusted + alignment + sizeof(Block));
        if (!block)
            return nullptr;
        gap = GetGap(block, alignment);
    }
    if (gap != 0)
    {
        Block* front = block;
        // The front keeps gap - 8 bytes and the new size word takes 8, so the new block's memory
        // begins exactly `gap` bytes further on.
        block = front->Split(gap - Block::kHeaderSize);
        front->MarkFree();
        control->Insert(front);
    }
    block->MarkUsed();
    control->Trim(block, adjusted);
    return block->User();
}

void tlsf_free(tlsf_control* control, void* pointer)
{
    if (!pointer)
        return;
    Block* block = Block::From(pointer);
    block->Set(kTlsfIsFree, true); // also for tlsf_is_free, when the block becomes a part of another one
    if (block->Is(kTlsfIsPreviousFree))
    {
        // This field may be read just because the flag is set; otherwise it holds the previous
        // owner's data.
        Block* previous = block->previousPhysical;
        control->Remove(previous);
        previous->Absorb(block);
        block = previous;
    }
    if (block->Next()->Is(kTlsfIsFree))
    {
        control->Remove(block->Next());
        block->Absorb(block->Next());
    }
    // Repeated for the merged block, so that the block after it points to the new beginning.
    block->MarkFree();
    control->Insert(block);
}

void* tlsf_resize(tlsf_control* control, void* pointer, size_t alignment, size_t size)
{
    if (!pointer)
        return tlsf_memalign(control, alignment, size);
    if (size == 0)
    {
        tlsf_free(control, pointer);
        return nullptr;
    }
    // Null means that the block cannot stay in place; it is unchanged and still the caller's.
    if (size >= kBlockLimit || (reinterpret_cast<uintptr_t>(pointer) & (alignment - 1)) != 0)
        return nullptr;

    const uint64_t adjusted = AdjustSize(size, alignment);
    Block* block = Block::From(pointer);
    if (adjusted > block->Size())
    {
        Block* next = block->Next();
        // Merging also gains the neighbour's size word: 40 and 24 bytes make 72.
        if (!next->Is(kTlsfIsFree) || block->Size() + next->Size() + Block::kHeaderSize < adjusted)
            return nullptr;
        control->Remove(next);
        block->Absorb(next);
        // The block after the absorbed one must no longer see a free neighbour in front of it.
        block->MarkUsed();
    }
    // Also after growing, since the neighbour may have been much larger than needed.
    control->Trim(block, adjusted);
    return pointer;
}

void* tlsf_realloc(tlsf_control* control, void* pointer, size_t alignment, size_t size)
{
    void* resized = tlsf_resize(control, pointer, alignment, size);
    // With a null pointer, an allocation has failed already; with size 0, the block is already
    // freed. Neither may go on to the move below.
    if (resized || !pointer || size == 0)
        return resized;
    void* moved = tlsf_memalign(control, alignment, size);
    // The old block stays valid when there is no memory for the new one.
    if (!moved)
        return nullptr;
    // The smaller size counts, since a block may also move to a smaller one when its alignment
    // does not suit.
    memcpy(moved, pointer, std::min(tlsf_block_size(pointer), size));
    tlsf_free(control, pointer);
    return moved;
}
