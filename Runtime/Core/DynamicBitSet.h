#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Any number of bits, in 32-bit words:
///
///     DynamicBitSet keysHeld(kMemInput);
///     keysHeld.Resize(670);
///     keysHeld.Set(key, true);
class DynamicBitSet
{
public:
    explicit DynamicBitSet(MemLabelId label = kMemDynamicArray) : m_Words(label) {}

    /// Keeps the bits that fit; new ones get `value`.
    void Resize(size_t count, bool value = false);
    void SetAll(bool value);

    void Set(size_t index, bool value)
    {
        const uint32_t bit = uint32_t(1) << (index % 32);
        uint32_t& word = m_Words[index / 32];
        word = value ? word | bit : word & ~bit;
    }
    bool Test(size_t index) const { return (m_Words[index / 32] >> (index % 32)) & 1; }
    bool operator[](size_t index) const { return Test(index); }

    size_t size() const { return m_Size; }
    /// Bits behind the last one are clear.
    const dynamic_array<uint32_t>& GetWords() const { return m_Words; }

private:
    void ClearBehindEnd();

    dynamic_array<uint32_t> m_Words;
    size_t m_Size = 0;
};
