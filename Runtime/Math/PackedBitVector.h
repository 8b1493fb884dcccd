#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Quaternionf.h"

#include <algorithm>

/// Numbers in as few bits as they need, one after the other, the lowest bit first. Compressed meshes and animations are
/// stored so, each kind of number in a form of its own: PackedFloatVector, PackedIntVector and PackedQuaternionVector.
///
/// What damaged files promise and don't hold reads as if its bits were zero.
class PackedBitVector
{
public:
    static const char* GetTypeString() { return "PackedBitVector"; }

    uint32_t GetCount() const { return m_NumItems; }
    const dynamic_array<uint8_t>& GetData() const { return m_Data; }
    /// Whether all numbers are there. Equal ones take no bits, so that only the caller knows how many there may be.
    bool IsComplete(uint64_t mostEqual) const
    {
        return m_BitSize == 0 ? m_NumItems <= mostEqual : uint64_t(m_NumItems) * m_BitSize <= m_Data.size() * 8;
    }

protected:
    PackedBitVector() = default;

    /// All bits begin as zero.
    void Allocate(uint32_t count, uint32_t bitSize);
    /// `place` is that of the first bit. The bits are added to what stands there.
    void Write(uint64_t place, uint32_t bitSize, uint32_t value);
    uint32_t Read(uint64_t place, uint32_t bitSize) const;

    /// Each number has as many bits as the file says.
    template <class TransferFunction>
    void TransferDataAndBitSize(TransferFunction& transfer)
    {
        transfer.Transfer(m_Data, "m_Data");
        transfer.Transfer(m_BitSize, "m_BitSize");
        transfer.Align();
        m_BitSize = std::min<uint8_t>(m_BitSize, 32);
    }

    uint32_t m_NumItems = 0;
    uint8_t m_BitSize = 0; ///< of one number
    dynamic_array<uint8_t> m_Data;
};

/// Floats, rounded to equal steps between the least and the greatest of them. They may lie in chunks, such as the
/// vertices of a mesh, of which only the first floats count:
///
///     m_Positions.PackFloats(&vertices[0].position.x, 3, sizeof(Vertex), vertexCount, 16);
class PackedFloatVector : public PackedBitVector
{
public:
    /// `stride` is the distance of the chunks in bytes. With `growBits` a wide range gets more bits. There are never
    /// more than 24.
    void PackFloats(const float* floats, uint32_t itemsPerChunk, size_t stride, uint32_t chunkCount, int bitSize,
                    bool growBits = false);
    void UnpackFloats(float* out, uint32_t itemsPerChunk, size_t stride, uint32_t firstItem, uint32_t chunkCount) const;
    /// Unpacks all of them.
    void UnpackFloats(float* out, uint32_t itemsPerChunk, size_t stride) const
    {
        UnpackFloats(out, itemsPerChunk, stride, 0, m_NumItems / itemsPerChunk);
    }

    /// The values go from the start on, as far as the range.
    float GetStart() const { return m_Start; }
    float GetRange() const { return m_Range; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_NumItems, "m_NumItems");
        transfer.Transfer(m_Range, "m_Range");
        transfer.Transfer(m_Start, "m_Start");
        TransferDataAndBitSize(transfer);
    }

private:
    float m_Range = 0;
    float m_Start = 0;
};

/// Whole numbers, with as many bits as the greatest takes.
class PackedIntVector : public PackedBitVector
{
public:
    void PackInts(const uint32_t* values, uint32_t count);
    void PackInts(const uint16_t* values, uint32_t count);
    /// There must be room for all of them.
    void UnpackInts(uint32_t* out) const;

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_NumItems, "m_NumItems");
        TransferDataAndBitSize(transfer);
    }

private:
    template <class T>
    void Pack(const T* values, uint32_t count);
};

/// Quaternions of length 1, with 32 bits each: the largest component follows from the other three.
class PackedQuaternionVector : public PackedBitVector
{
public:
    void PackQuaternions(const Quaternionf* quaternions, uint32_t count);
    /// There must be room for all of them.
    void UnpackQuaternions(Quaternionf* out) const;

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_NumItems, "m_NumItems");
        transfer.Transfer(m_Data, "m_Data");
    }
};
