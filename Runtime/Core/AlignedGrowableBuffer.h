#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Math/Rounding.h"

#include <cstddef>
#include <cstdint>

/// The bytes of a recorded command stream. Its block is aligned to 64 bytes; writers align their records themselves:
///
///     auto* command = buffer.Append<DrawCommand>();
class AlignedGrowableBuffer
{
public:
    enum GrowthMode : uint32_t
    {
        kGrowByStep,
        kGrowAndDouble,
    };

    AlignedGrowableBuffer(MemLabelId label, size_t capacity, size_t growthStep, GrowthMode mode);
    AlignedGrowableBuffer(const AlignedGrowableBuffer& other, MemLabelId label);
    AlignedGrowableBuffer(const AlignedGrowableBuffer&) = delete;
    AlignedGrowableBuffer& operator=(const AlignedGrowableBuffer&) = delete;
    ~AlignedGrowableBuffer();

    /// Gives room for `size` bytes, from the next multiple of `alignment` on. It is valid until the next call.
    void* Append(size_t size, size_t alignment)
    {
        const size_t position = AlignUp(m_Size, alignment);
        const size_t end = position + size;
        if (end > m_Capacity)
            Grow(position, end);
        m_Size = end;
        return m_Data + position;
    }
    template <class T>
    T* Append()
    {
        return static_cast<T*>(Append(sizeof(T), alignof(T)));
    }
    void Clear() { m_Size = 0; }

    const uint8_t* GetData() const { return m_Data; }
    size_t GetSize() const { return m_Size; }
    size_t GetCapacity() const { return m_Capacity; }

private:
    void Grow(size_t position, size_t end);

    MemLabelId m_Label;
    uint8_t* m_Data;
    uint64_t m_Capacity;
    uint64_t m_Size = 0;
    uint64_t m_GrowthStep;
    GrowthMode m_GrowthMode;
};
