#pragma once

#include "Runtime/Camera/RenderLoopContext.h"
#include "Runtime/Core/DynamicArray.h"

#include <array>
#include <bit>

struct RenderNode;

/// The sorting key of a draw, as one long number: the values that are appended first count the most.
///
///     DrawOrderKey key;
///     key.Append(object.sortingKey, 32);
///     key.AppendFloat(object.sortDistance);
class DrawOrderKey
{
public:
    /// Appends the lower bits of the value.
    void Append(uint64_t value, uint32_t bitCount)
    {
        value &= ~uint64_t(0) >> (64 - bitCount);
        const uint32_t room = 64 - m_BitCount % 64;
        uint64_t* const word = &m_Words[m_BitCount / 64];
        if (bitCount <= room)
        {
            word[0] |= value << (room - bitCount);
        }
        else
        {
            word[0] |= value >> (bitCount - room);
            word[1] = value << (64 - (bitCount - room));
        }
        m_BitCount += bitCount;
    }
    void AppendReversed(uint64_t value, uint32_t bitCount) { Append(~value, bitCount); }
    /// Smaller numbers come first. NaN gets a place, too.
    void AppendFloat(float value)
    {
        const auto bits = std::bit_cast<uint32_t>(value);
        Append(bits >> 31 ? ~bits : bits | 0x80000000, 32);
    }

    /// What is appended between these two only brings together what can be drawn at once: see SortTransparentDraws.
    void BeginGroup() { m_GroupBegin = uint16_t(m_BitCount); }
    void EndGroup() { m_GroupEnd = uint16_t(m_BitCount); }
    /// Whether both keys are equal up to where their groups begin.
    bool IsAsFarAwayAs(const DrawOrderKey& other) const { return IsEqualUntil(m_GroupBegin, other); }
    bool IsInGroupOf(const DrawOrderKey& other) const { return IsEqualUntil(m_GroupEnd, other); }

    /// Returns the places of the keys, beginning with the smallest. Equal keys keep their order.
    static dynamic_array<uint32_t> Sort(const dynamic_array<DrawOrderKey>& keys);

private:
    bool IsEqualUntil(uint32_t bitCount, const DrawOrderKey& other) const
    {
        uint32_t word = 0;
        for (; bitCount >= 64; bitCount -= 64, ++word)
            if (m_Words[word] != other.m_Words[word])
                return false;
        return bitCount == 0 || (m_Words[word] ^ other.m_Words[word]) >> (64 - bitCount) == 0;
    }

    std::array<uint64_t, 6> m_Words = {};
    uint32_t m_BitCount = 0;
    uint16_t m_GroupBegin = 0, m_GroupEnd = 0;
};

/// If all else is alike, the newer renderer lies on top. The nodes' order doesn't tell which that is: it changes
/// whenever something comes into view. Nodes without a component come last.
uint32_t GetAgeRank(const RenderNode& node, uint32_t nodeIndex);

/// One pass of an object, as the forward loop sorts it.
struct ForwardDrawOrder
{
    const RenderObjectData& object;
    const RenderNode& node;
    uint32_t passIndex;
    bool isFirstPass;
};

/// How many of the renderer's materials lie below this one, on the same part of its mesh: the last part takes all that
/// are left.
uint32_t GetMaterialLayer(const RenderNode& node, uint32_t materialIndex);

/// Near objects come first, at least roughly, unless the device needs no such help; then those that share states.
DrawOrderKey GetOpaqueOrder(const ForwardDrawOrder& draw, bool sortsByDistance);
/// Draws from back to front: sort it with SortTransparentDraws.
DrawOrderKey GetTransparentOrder(const ForwardDrawOrder& draw);
