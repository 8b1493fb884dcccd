/*
 * Holds the growing part of a command stream buffer: Append in the header calls Grow when a record
 * does not fit, and sets the size itself afterwards. The block may move then, which ends the life
 * of earlier pointers.
 */
#include "Runtime/Core/AlignedGrowableBuffer.h"

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr size_t kBlockAlignment = 64;

uint8_t* Resize(uint8_t* data, size_t capacity, MemLabelId label)
{
    void* resized = ReallocateWithLabel(data, capacity, kBlockAlignment, label);
    // Throws before Grow has changed a member, so the buffer keeps its old pointer and capacity.
    if (!resized)
        throw std::bad_alloc();
    return static_cast<uint8_t*>(resized);
}
} // namespace

AlignedGrowableBuffer::AlignedGrowableBuffer(MemLabelId label, size_t capacity, size_t growthStep, GrowthMode mode)
    : m_Label(label)
    , m_Data(Resize(nullptr, capacity, label))
    , m_Capacity(capacity)
    , m_GrowthStep(growthStep)
    , m_GrowthMode(mode)
{
}

AlignedGrowableBuffer::AlignedGrowableBuffer(const AlignedGrowableBuffer& other, MemLabelId label)
    : AlignedGrowableBuffer(label, other.m_Capacity, other.m_GrowthStep, other.m_GrowthMode)
{
    // Taking over the capacity, not just the size, ensures that the bytes fit.
    memcpy(m_Data, other.m_Data, other.m_Size);
    m_Size = other.m_Size;
}

AlignedGrowableBuffer::~AlignedGrowableBuffer()
{
    FreeWithLabel(m_Data, m_Label);
}

void AlignedGrowableBuffer::Grow(size_t position, size_t end)
{
    // A large buffer grows faster, or it would be copied time and again.
    size_t capacity = m_Capacity + std::max<size_t>({end - position, m_GrowthStep, m_Capacity / 2});
    // The gap in front of the record may lie behind the old block.
    capacity = std::max(capacity, end);
    if (m_GrowthMode == kGrowAndDouble)
        capacity *= 2;
    m_Data = Resize(m_Data, capacity, m_Label);
    m_Capacity = capacity;
}
