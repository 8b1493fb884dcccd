/*
 * Packs floats, whole numbers and unit quaternions into a byte array without gaps between them,
 * and takes them out again. Each packer settles the width of its values, calls Allocate for zeroed
 * bytes, and then calls Write with a place counted in bits. Unpacking walks the same places with
 * Read, so both sides must agree on widths and order. Allocate has to come before the first Write,
 * since Write can set bits but not clear them.
 */
#include "Runtime/Math/PackedBitVector.h"

#include "Runtime/Math/Rounding.h"

#include <bit>
#include <cmath>
#include <cstring>

void PackedBitVector::Allocate(uint32_t count, uint32_t bitSize)
{
    m_NumItems = count;
    m_BitSize = uint8_t(bitSize);
    m_Data.clear();
    // The product is taken in 64 bits, as many wide items could overflow 32. Three items of 5 bits
    // make 15 bits and so take 2 bytes.
    m_Data.resize(DivideUp(uint64_t(count) * bitSize, 8));
}

void PackedBitVector::Write(uint64_t place, uint32_t bitSize, uint32_t value)
{
    // The value must have no bits above bitSize, for nothing masks them and they could spill into
    // the next item. Writing 22 in 5 bits at place 13 shifts it by 5 to 0x2C0: byte 1 receives
    // 0xC0 and byte 2 receives 0x02.
    uint64_t bits = uint64_t(value) << place % 8;
    for (uint64_t byte = place / 8; byte * 8 < place + bitSize; ++byte, bits >>= 8)
        m_Data[byte] |= uint8_t(bits);
}

uint32_t PackedBitVector::Read(uint64_t place, uint32_t bitSize) const
{
    const uint64_t byte = place / 8;
    // A value of 32 bits that starts at bit 7 of its byte spans 39 bits, so 64 are loaded at once.
    // Near the end just the bytes that exist are copied, and the rest stay zero. A bitSize of 0
    // gives an empty mask and thus 0.
    uint64_t bits = 0;
    if (byte + sizeof(bits) <= m_Data.size())
        memcpy(&bits, m_Data.data() + byte, sizeof(bits));
    else if (byte < m_Data.size())
        memcpy(&bits, m_Data.data() + byte, m_Data.size() - byte);
    return uint32_t(bits >> place % 8 & ((uint64_t(1) << bitSize) - 1));
}

namespace
{
template <class T>
T* GetChunk(T* first, size_t stride, size_t index)
{
    using Byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<T*>(reinterpret_cast<Byte*>(first) + index * stride);
}

/// NaN counts as 0.
float Clamp01(float value)
{
    return value > 0 ? std::min(value, 1.0F) : 0;
}
} // namespace

void PackedFloatVector::PackFloats(const float* floats, uint32_t itemsPerChunk, size_t stride, uint32_t chunkCount,
                                   int bitSize, bool growBits)
{
    constexpr int kMaxBits = 24; // a float has no more
    m_Start = m_Range = 0;
    if (chunkCount == 0)
        return Allocate(0, 0);

    float least = __builtin_inff(), greatest = -__builtin_inff();
    for (uint32_t chunk = 0; chunk < chunkCount; ++chunk)
    {
        const float* items = GetChunk(floats, stride, chunk);
        for (uint32_t i = 0; i < itemsPerChunk; ++i)
        {
            // NaN fails both comparisons and so doesn't affect the range.
            least = items[i] < least ? items[i] : least;
            greatest = items[i] > greatest ? items[i] : greatest;
        }
    }
    m_Start = least;
    m_Range = greatest - least;
    // A range of 100 has a logarithm of about 6.6 and adds 7 bits, so that 16 become 23. The cap
    // applies before the conversion to int, which an infinite range would not survive.
    if (growBits && m_Range > 1)
        bitSize += int(std::min(std::ceil(std::log2(m_Range)), float(kMaxBits)));
    // Equal floats need no bits: the start alone restores them.
    Allocate(chunkCount * itemsPerChunk, least == greatest ? 0 : std::min(bitSize, kMaxBits));
    if (m_BitSize == 0)
        return;

    const float scale = m_Range > 0 ? 1 / m_Range : 0;
    const uint32_t top = (1U << m_BitSize) - 1;
    uint64_t place = 0;
    for (uint32_t chunk = 0; chunk < chunkCount; ++chunk)
    {
        const float* items = GetChunk(floats, stride, chunk);
        for (uint32_t i = 0; i < itemsPerChunk; ++i, place += m_BitSize)
        {
            // Adding 0.5 rounds to the nearest step. With 24 bits, top is 16777215, and the sum
            // for the greatest value rounds up to 16777216 as a float, which would need a 25th
            // bit; hence the minimum with top.
            const float step = Clamp01((items[i] - m_Start) * scale) * float(top) + 0.5F;
            Write(place, m_BitSize, std::min(uint32_t(step), top));
        }
    }
}

void PackedFloatVector::UnpackFloats(float* out, uint32_t itemsPerChunk, size_t stride, uint32_t firstItem,
                                     uint32_t chunkCount) const
{
    // Without bits the divisor would be 0, and Read's 0 times the quotient would give NaN instead
    // of the start.
    const double step = m_BitSize == 0 ? m_Range : m_Range / double((uint64_t(1) << m_BitSize) - 1);
    // The first item counts single floats, not chunks.
    uint64_t place = uint64_t(firstItem) * m_BitSize;
    for (uint32_t chunk = 0; chunk < chunkCount; ++chunk)
    {
        float* items = GetChunk(out, stride, chunk);
        for (uint32_t i = 0; i < itemsPerChunk; ++i, place += m_BitSize)
            items[i] = float(m_Start + Read(place, m_BitSize) * step);
    }
}

template <class T>
void PackedIntVector::Pack(const T* values, uint32_t count)
{
    // The combined bits reach just as high as those of the greatest value: 5 and 9 give 13, which
    // takes 4 bits as 9 does. If all values are 0 the width is 0, and Read returns zeros without
    // data.
    uint32_t allBits = 0;
    for (uint32_t i = 0; i < count; ++i)
        allBits |= values[i];
    Allocate(count, std::bit_width(allBits));
    for (uint32_t i = 0; i < count; ++i)
        Write(uint64_t(i) * m_BitSize, m_BitSize, values[i]);
}

void PackedIntVector::PackInts(const uint32_t* values, uint32_t count)
{
    Pack(values, count);
}

void PackedIntVector::PackInts(const uint16_t* values, uint32_t count)
{
    Pack(values, count);
}

void PackedIntVector::UnpackInts(uint32_t* out) const
{
    for (uint32_t i = 0; i < m_NumItems; ++i)
        out[i] = Read(uint64_t(i) * m_BitSize, m_BitSize);
}

// A quaternion takes 3 bits for its largest component's number and sign. The others follow in their order, the first
// behind the largest in 9 bits and two in 10.
namespace
{
constexpr uint32_t kQuaternionBits = 32;
constexpr uint32_t kNegative = 4;

/// Calls `visit(component, place, bits)` for all but the largest.
template <class Visit>
void VisitSmallComponents(uint32_t largest, uint64_t place, Visit visit)
{
    place += 3;
    for (uint32_t component = 0; component < 4; ++component)
    {
        if (component == largest)
            continue;
        // The components are stored by index, wherever the largest is. If that is 1, component 0
        // takes 10 bits at 3, component 2 takes 9 at 13 and component 3 takes 10 at 22, which ends
        // at 32.
        const uint32_t bits = component == (largest + 1) % 4 ? 9 : 10;
        visit(component, place, bits);
        place += bits;
    }
}
} // namespace

void PackedQuaternionVector::PackQuaternions(const Quaternionf* quaternions, uint32_t count)
{
    Allocate(count, kQuaternionBits);
    for (uint32_t item = 0; item < count; ++item)
    {
        const Quaternionf& q = quaternions[item];
        uint32_t largest = 0;
        // Among equals the first one wins.
        for (uint32_t i = 1; i < 4; ++i)
            if (std::abs(q[i]) > std::abs(q[largest]))
                largest = i;
        const uint64_t place = uint64_t(item) * kQuaternionBits;
        Write(place, 3, largest | (q[largest] < 0 ? kNegative : 0));
        // Maps -1 to 1 onto the whole range of the bits and drops the fraction. In 10 bits, 0
        // becomes 511.5 and is stored as 511, which unpacks to about -0.001.
        VisitSmallComponents(largest, place,
                             [&](uint32_t i, uint64_t at, uint32_t bits)
                             { Write(at, bits, uint32_t(float((1 << bits) - 1) * Clamp01((q[i] + 1) * 0.5F))); });
    }
}

void PackedQuaternionVector::UnpackQuaternions(Quaternionf* out) const
{
    for (uint32_t item = 0; item < m_NumItems; ++item)
    {
        // The width is the constant and not m_BitSize, because this class's Transfer doesn't carry
        // that field.
        const uint64_t place = uint64_t(item) * kQuaternionBits;
        const uint32_t code = Read(place, 3);
        const uint32_t largest = code % 4;
        Quaternionf& q = out[item];
        float squares = 0;
        VisitSmallComponents(largest, place,
                             [&](uint32_t i, uint64_t at, uint32_t bits)
                             {
                                 q[i] = float(Read(at, bits) / (((1 << bits) - 1) * 0.5) - 1);
                                 squares += q[i] * q[i];
                             });
        // At length 1 the squares of all four add up to 1, so the largest is the root of what the
        // others leave.
        const float amount = std::sqrt(std::max(1 - squares, 0.0F)); // damaged ones may have nothing left
        q[largest] = code & kNegative ? -amount : amount;
    }
}
