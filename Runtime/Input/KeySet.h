/*
 * Packs key codes into 32-bit blocks and ignores codes out of range. TransferSnapshot sends the
 * raw blocks; after reading it clears the bits past the last key, because IsEmpty compares whole
 * blocks.
 */
#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Input/KeyCodes.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

/// A set of key codes, a bit for each. No other code can be in it, and kKeyNone never is.
class KeySet
{
public:
    // Code 323 is bit 3 of block 10. IsKey is asked first, so a bad code never becomes an index.
    bool Contains(int32_t key) const { return IsKey(key) && (m_Blocks[key / 32] >> (key % 32)) & 1; }
    void Add(int32_t key)
    {
        if (IsKey(key))
            m_Blocks[key / 32] |= 1U << (key % 32);
    }
    void Remove(int32_t key)
    {
        if (IsKey(key))
            m_Blocks[key / 32] &= ~(1U << (key % 32));
    }
    void Clear() { memset(m_Blocks, 0, sizeof(m_Blocks)); }
    bool IsEmpty() const
    {
        return std::all_of(m_Blocks, m_Blocks + kBlockCount, [](uint32_t block) { return block == 0; });
    }

    /// Transfers the set in the snapshots that cluster nodes exchange.
    template <class TransferFunction>
    void TransferSnapshot(TransferFunction& transfer);

private:
    static bool IsKey(int32_t key) { return key > kKeyNone && key < kKeyCodeCount; }

    // 670 codes need 21 blocks, which leaves the last 2 bits unused.
    static constexpr int32_t kBlockCount = DivideUp(kKeyCodeCount, 32);
    uint32_t m_Blocks[kBlockCount] = {};
};

template <class TransferFunction>
void KeySet::TransferSnapshot(TransferFunction& transfer)
{
    uint32_t bitCount = kKeyCodeCount;
    transfer.Transfer(bitCount, "bitCount");
    const uint8_t* bytes = reinterpret_cast<const uint8_t*>(m_Blocks);
    dynamic_array<uint8_t> blocks(bytes, bytes + sizeof(m_Blocks), kMemTempAlloc);
    transfer.Transfer(blocks, "bitblocks");
    if constexpr (TransferFunction::kIsReading)
    {
        Clear();
        // A shorter array leaves the rest cleared, and a longer one is cut off.
        memcpy(m_Blocks, blocks.data(), std::min(blocks.size(), sizeof(m_Blocks)));
        // Drops bits beyond the sender's count or beyond the last key; with equal counts these are
        // 670 and 671.
        for (uint32_t bit = std::min<uint32_t>(bitCount, kKeyCodeCount); bit < kBlockCount * 32; ++bit)
            m_Blocks[bit / 32] &= ~(1U << (bit % 32));
    }
}
