#include "Runtime/GfxDevice/RenderThread/GfxCommandBlockPool.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Threads/AtomicStack.h"
#include "Runtime/Threads/ThreadedBlockAllocatingBuffer.h"

namespace
{
constexpr uint32_t kBlockSize = 131072;

/// Apart from the block: others may still look at a node while its block is being written.
struct BlockNode : AtomicNode
{
    void* block;
};

struct GfxCommandBlockPool
{
    AtomicStack freeBlocks;
    AtomicStack spareNodes;
};
GfxCommandBlockPool s_Pool;

// Items that are too large for a block get one of their own, which is not kept.

void* AllocateCommandBlock(uint32_t size)
{
    if (size != kBlockSize)
        return AllocateWithLabel(size, 16, kMemTempJobAlloc);
    auto* node = static_cast<BlockNode*>(s_Pool.freeBlocks.Pop());
    if (!node)
        return AllocateWithLabel(size, 16, kMemGfxThread);
    void* const block = node->block;
    s_Pool.spareNodes.Push(node);
    return block;
}

void FreeCommandBlock(void* block, uint32_t size)
{
    if (size != kBlockSize)
    {
        FreeWithLabel(block, kMemTempJobAlloc);
        return;
    }
    auto* node = static_cast<BlockNode*>(s_Pool.spareNodes.Pop());
    if (!node)
        node = NewWithLabel<BlockNode>(kMemThread);
    node->block = block;
    s_Pool.freeBlocks.Push(node);
}
} // namespace

void BindCommandBlockPool(ThreadedBlockAllocatingBuffer& buffer)
{
    buffer.Create(kBlockSize, &AllocateCommandBlock, &FreeCommandBlock);
}

void ReleaseFreeCommandBlocks()
{
    while (auto* node = static_cast<BlockNode*>(s_Pool.freeBlocks.Pop()))
    {
        FreeWithLabel(node->block, kMemGfxThread);
        DeleteWithLabel(node, kMemThread);
    }
    while (auto* node = static_cast<BlockNode*>(s_Pool.spareNodes.Pop()))
        DeleteWithLabel(node, kMemThread);
}
