#include "Modules/Physics2D/Solver/BlockAllocator2D.h"

#include "Runtime/Allocator/Allocate.h"

#include <array>

static constexpr uint16_t kBlockSizes[BlockAllocator2D::kSizeClassCount] = {16,  32,  64,  96,  128, 160, 192,
                                                                            224, 256, 320, 384, 448, 512, 640};

/// The smallest class for each size.
static constexpr auto kSizeClasses = []
{
    std::array<uint8_t, BlockAllocator2D::kMaximumBlockSize + 1> classes = {};
    uint8_t sizeClass = 0;
    for (size_t size = 1; size < classes.size(); ++size)
    {
        if (size > kBlockSizes[sizeClass])
            ++sizeClass;
        classes[size] = sizeClass;
    }
    return classes;
}();

BlockAllocator2D::BlockAllocator2D(MemLabelId label) : m_Label(label), m_Chunks(label) {}

BlockAllocator2D::~BlockAllocator2D()
{
    for (void* chunk : m_Chunks)
        FreeWithLabel(chunk, m_Label);
}

void* BlockAllocator2D::Allocate(size_t size)
{
    if (size == 0)
        return nullptr;
    if (size > kMaximumBlockSize)
        return AllocateWithLabel(size, 16, m_Label);
    const uint8_t sizeClass = kSizeClasses[size];
    FreeBlock* block = m_FreeLists[sizeClass];
    if (!block)
        block = AllocateChunk(kBlockSizes[sizeClass]);
    m_FreeLists[sizeClass] = block->next;
    return block;
}

void BlockAllocator2D::Free(void* block, size_t size)
{
    if (size == 0)
        return;
    if (size > kMaximumBlockSize)
        return FreeWithLabel(block, m_Label);
    FreeBlock*& list = m_FreeLists[kSizeClasses[size]];
    list = new (block) FreeBlock{list};
}

/// All blocks of a new chunk, linked in the order of their addresses.
BlockAllocator2D::FreeBlock* BlockAllocator2D::AllocateChunk(size_t blockSize)
{
    char* chunk = static_cast<char*>(AllocateWithLabel(kChunkSize, 16, m_Label));
    m_Chunks.push_back(chunk);
    FreeBlock* next = nullptr;
    for (size_t i = kChunkSize / blockSize; i-- > 0;)
        next = new (chunk + i * blockSize) FreeBlock{next};
    return next;
}
