#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Threads/AtomicStack.h"

#include <atomic>
#include <cstdint>

/// Tells where an object lies in its owner's array. All handles of the object point to this record. When the object
/// goes, another one gets the record, with the next version.
struct DSPHandleRecord : AtomicNode
{
    static constexpr uint32_t kNoIndex = ~0u;

    std::atomic<uint32_t> index{kNoIndex}; ///< kNoIndex if the object hasn't been made yet, or could not be made
    std::atomic<uint32_t> version{0};
};
static_assert(sizeof(DSPHandleRecord) == 16); // scripts read these records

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
static_assert(sizeof(DSPHandle) == 16); // scripts keep handles

/// Makes handles, on any thread. Their records live as long as the allocator, so that old handles can always be
/// checked.
class DSPHandleAllocator
{
public:
    explicit DSPHandleAllocator(MemLabelId label);
    DSPHandleAllocator(const DSPHandleAllocator&) = delete;
    ~DSPHandleAllocator();

    DSPHandle Allocate(uint32_t index = DSPHandleRecord::kNoIndex);

    /// Makes all handles of the object dead. The handle must be live.
    void Release(const DSPHandle& handle);

private:
    struct Block;

    Block* AllocateBlock();

    AtomicStack m_FreeRecords;
    AtomicStack m_Blocks;
    MemLabelId m_Label;
};
