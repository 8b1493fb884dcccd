/*
 * Hands out short-lived memory by moving a position forward through a list of blocks, and takes it
 * back by moving the position to where it was. Each thread has one such stack for its scopes,
 * where a scope stores the position at its start and restores it at its end. A second stack holds
 * what the main thread allocates outside of scopes until ResetMainThreadManagedTempMem. Rewinding
 * frees no blocks; Trim and Clear do.
 */
#include "Runtime/Allocator/ManagedTempMemory.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>

namespace
{
BootConfigParameter<uint32_t> s_MainBlockSize("memorysetup-allocator-temp-initial-block-size-main", 256 * 1024);
BootConfigParameter<uint32_t> s_WorkerBlockSize("memorysetup-allocator-temp-initial-block-size-worker", 256 * 1024);

/// Blocks of growing size, filled one after the other.
class ManagedTempStack
{
public:
    ~ManagedTempStack() { Clear(); }

    void* Allocate(size_t size, size_t alignment);

    size_t GetBlock() const { return m_Block; }
    size_t GetUsed() const { return m_Used; }
    void Rewind(size_t block, size_t used)
    {
        m_Block = block;
        m_Used = used;
    }

    /// Gives back the blocks that nobody has needed since the last call.
    void Trim();
    /// Gives back everything.
    void Clear();

private:
    struct Block
    {
        char* memory;
        size_t size;
    };

    bool AddBlock(size_t size, size_t alignment);
    void FreeBlocksFrom(size_t first);

    dynamic_array<Block> m_Blocks{kMemUtility};
    size_t m_Block = 0;        // the one being filled; those after it are empty
    size_t m_Used = 0;         // of it
    size_t m_HighestBlock = 0; // that was used since the last Trim
};

// Two stacks, so that the end of a scope cannot rewind over memory that is meant to last until the
// next frame.
struct ThreadStacks
{
    uint32_t scopeCount = 0;
    ManagedTempStack inScopes;
    ManagedTempStack outside; // only used on the main thread
};
thread_local ThreadStacks t_Stacks;

const InitializeCleanupRecord s_Record(
    nullptr,
    [](void*)
    {
        // Reaches the stacks of the thread that runs the cleanup; those of other threads are
        // cleared by their destructors when the thread ends.
        t_Stacks.inScopes.Clear();
        t_Stacks.outside.Clear();
    },
    -1000000);

void* ManagedTempStack::Allocate(size_t size, size_t alignment)
{
    constexpr size_t kCacheLine = 64;
    size = std::max<size_t>(size, 1);
    alignment = std::max(alignment, kCacheLine);
    size_t used = m_Used;
    // Later blocks are tried from their start, and a new one is added when none fits. AddBlock
    // makes it large and aligned enough, so the next round succeeds.
    for (size_t i = m_Block; i < m_Blocks.size() || AddBlock(size, alignment); ++i, used = 0)
    {
        const Block& block = m_Blocks[i];
        // The distance to the next multiple of the alignment, a power of two: an address ending in
        // 112 needs 16 bytes to reach 128. The checks below subtract instead of adding, so a huge
        // size cannot wrap around.
        const size_t padding = -reinterpret_cast<uintptr_t>(block.memory + used) & (alignment - 1);
        if (padding > block.size - used || size > block.size - used - padding)
            continue;
        m_Block = i;
        m_Used = used + padding + size;
        m_HighestBlock = std::max(m_HighestBlock, i);
        return block.memory + used + padding;
    }
    return nullptr;
}

bool ManagedTempStack::AddBlock(size_t size, size_t alignment)
{
    constexpr size_t kMaximumCount = 48, kLargestStep = 64 * 1024 * 1024, kAlignment = 16 * 1024;
    if (m_Blocks.size() == kMaximumCount)
    {
        LogError("Number of blocks exceeds max number of blocks.");
        return false;
    }
    // Sizes double until a block has 64 MB and then grow by 64 MB: 256 KB, 512 KB and so on to 64,
    // 128, 192 MB. A larger request gets a block of its own size.
    const size_t usual = m_Blocks.empty() ? (CurrentThread::IsMainThread() ? s_MainBlockSize : s_WorkerBlockSize).Get()
                                          : m_Blocks.back().size + std::min(m_Blocks.back().size, kLargestStep);
    const size_t blockSize = std::max(usual, size);
    void* memory = AllocateWithLabel(blockSize, std::max(alignment, kAlignment), kMemUtility);
    if (memory)
        m_Blocks.push_back({static_cast<char*>(memory), blockSize});
    return memory != nullptr;
}

void ManagedTempStack::Trim()
{
    FreeBlocksFrom(m_HighestBlock + 1);
    // The next period starts from the current position, so after a rewind a block survives one
    // Trim after its last use and goes at the second.
    m_HighestBlock = m_Block;
}

void ManagedTempStack::FreeBlocksFrom(size_t first)
{
    while (m_Blocks.size() > first)
    {
        FreeWithLabel(m_Blocks.back().memory, kMemUtility);
        m_Blocks.pop_back();
    }
}

void ManagedTempStack::Clear()
{
    FreeBlocksFrom(0);
    m_Blocks.clear_dealloc();
    m_Block = m_Used = m_HighestBlock = 0;
}
} // namespace

ManagedTempMemScope::ManagedTempMemScope(ManagedTempMemScopePolicy policy)
    : m_Policy(policy), m_Block(t_Stacks.inScopes.GetBlock()), m_Used(t_Stacks.inScopes.GetUsed())
{
    ++t_Stacks.scopeCount;
}

// Scopes have to end in reverse order, since each restores the position it found. The rewind comes
// before Trim, which takes the position as its new starting point.
ManagedTempMemScope::~ManagedTempMemScope()
{
    --t_Stacks.scopeCount;
    t_Stacks.inScopes.Rewind(m_Block, m_Used);
    if (m_Policy == kTrimManagedTempMem && t_Stacks.scopeCount == 0)
        t_Stacks.inScopes.Trim();
}

void* AllocateManagedTempMem(size_t size, size_t alignment)
{
    if (t_Stacks.scopeCount > 0)
        return t_Stacks.inScopes.Allocate(size, alignment);
    if (CurrentThread::IsMainThread())
        return t_Stacks.outside.Allocate(size, alignment);
    LogError("Allocator.Temp allocations are only allowed on the main thread or job worker thread with an explicit "
             "ManagedTempMemScope.");
    return nullptr;
}

void ResetMainThreadManagedTempMem()
{
    t_Stacks.outside.Rewind(0, 0);
    t_Stacks.outside.Trim();
}
