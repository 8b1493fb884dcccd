#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Hands out indices from 1 on, each with a count of how often it was handed out, modulo 256. Keep both to tell whether
/// an index still means the same thing.
class GenerationalIndexList
{
public:
    explicit GenerationalIndexList(MemLabelId label) : m_Entries({kIndexMask}, label) {}

    uint32_t Allocate();
    void Free(uint32_t index);
    uint8_t GetGeneration(uint32_t index) const { return m_Entries[index] >> 24; }

private:
    static constexpr uint32_t kIndexMask = 0x00FFFFFF;

    /// The generation in the high byte; below it the index itself, or the next free one. Index 0 is never used.
    dynamic_array<uint32_t> m_Entries;
    uint32_t m_FreeHead = 1;
};
