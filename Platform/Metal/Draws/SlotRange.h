#pragma once

#include <algorithm>
#include <cstdint>

/// A range of neighbouring slots, which encoders take in one call.
struct SlotRange
{
    bool IsEmpty() const { return first >= end; }
    uint32_t GetCount() const { return end - first; }
    void Include(uint32_t slot)
    {
        first = std::min(first, slot);
        end = std::max(end, slot + 1);
    }

    uint32_t first = ~0U;
    uint32_t end = 0;
};
