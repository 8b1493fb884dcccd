/*
 * Serves requests by moving a cursor through the newest block, adds a block when one does not fit,
 * and frees them all together in `Reset`.
 */
#include "Modules/Animation/Data/AnimationBlobAllocator.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

struct alignas(16) AnimationBlobAllocator::Block
{
    Block* next;
};

bool AnimationBlobAllocator::AddBlock(size_t size)
{
    auto* block = static_cast<Block*>(AllocateWithLabel(sizeof(Block) + size, alignof(Block), m_Label));
    if (!block)
        return false;
    block->next = m_Blocks;
    m_Blocks = block;
    m_Cursor = reinterpret_cast<uintptr_t>(block + 1);
    m_End = m_Cursor + size;
    return true;
}

void* AnimationBlobAllocator::Allocate(size_t size, size_t alignment)
{
    const auto align = [&] { return AlignUp(m_Cursor, alignment); };
    uintptr_t place = align();
    if (!m_Blocks || place > m_End || size > m_End - place)
    {
        // Room in a block starts at a multiple of 16, so only stricter alignments need extra: 100
        // bytes aligned to 64 ask for 164, of which at most 48 are skipped.
        const size_t slack = alignment > alignof(Block) ? alignment : 0;
        if (!AddBlock(std::max(size + slack, m_BlockSize)))
            return nullptr;
        place = align();
    }
    m_Cursor = place + size;
    return reinterpret_cast<void*>(place);
}

void AnimationBlobAllocator::Reserve(size_t size)
{
    // A failure here is not reported; `Allocate` then tries for a block itself.
    if (size)
        AddBlock(size);
}

void AnimationBlobAllocator::Reset()
{
    while (Block* block = m_Blocks)
    {
        m_Blocks = block->next;
        FreeWithLabel(block, m_Label);
    }
    m_Cursor = m_End = 0;
}
