#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Threads/AtomicStack.h"

#include <atomic>
#include <cstdint>

/// Tells where an object lies in the array of its owner. All handles of the object point to it. When the object goes,
/// another gets the record, with the next version.
struct DSPHandleRecord : AtomicNode
{
    static constexpr uint32_t kNoIndex = ~0u;

    std::atomic<uint32_t> index{kNoIndex}; ///< none while the object is still to be made, or could not be
    std::atomic<uint32_t> version{0};
};
static_assert(sizeof(DSPHandleRecord) == 16); // scripts read it

/// How scripts and the mixer name an object that both know: a graph, a node, a connection, a command block, a hook.
///
/// A handle is live from the moment when the object is asked for until it is released, and valid while there is an
/// object. Any thread may ask for either. The default names nothing, and never will.
struct DSPHandle
{
    bool IsLive() const { return record && record->version.load(std::memory_order_relaxed) == version; }
    bool IsValid() const { return IsLive() && GetIndex() != DSPHandleRecord::kNoIndex; }
    uint32_t GetIndex() const { return record->index.load(std::memory_order_relaxed); }
    bool operator==(const DSPHandle&) const = default;

    static inline DSPHandleRecord s_Nothing;

    DSPHandleRecord* record = &s_Nothing;
    uint32_t version = ~0u;
};
static_assert(sizeof(DSPHandle) == 16); // scripts keep it

/// Makes handles, on any thread. Their records live as long as it does, so that old handles can always be checked.
class DSPHandleAllocator
{
public:
    explicit DSPHandleAllocator(MemLabelId label);
    DSPHandleAllocator(const DSPHandleAllocator&) = delete;
    ~DSPHandleAllocator();

    DSPHandle Allocate(uint32_t index = DSPHandleRecord::kNoIndex);

    /// Every handle of the object is dead from now on. The handle must be live.
    void Release(const DSPHandle& handle);

private:
    struct Block;

    Block* AllocateBlock();

    AtomicStack m_FreeRecords;
    AtomicStack m_Blocks;
    MemLabelId m_Label;
};
