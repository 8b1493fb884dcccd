#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"

#include <algorithm>
#include <bit>
#include <utility>

/// A set of instance IDs. Those of neighbours differ little, and so share a word: when many objects are added or
/// removed, the place of the next one is in the cache.
class InstanceIDSet
{
public:
    void Insert(int32_t instanceID) { m_Words[instanceID >> kWordBits] |= GetBit(instanceID); }

    void Erase(int32_t instanceID)
    {
        const auto word = m_Words.find(instanceID >> kWordBits);
        if (word != m_Words.end() && (word->second &= ~GetBit(instanceID)) == 0)
            m_Words.erase(word->first);
    }

    size_t GetSize() const
    {
        size_t size = 0;
        for (const auto& [place, word] : m_Words)
            size += std::popcount(word);
        return size;
    }

    /// Visits them in ascending order, so that scripts find things in the same order however often a scene is loaded.
    /// The set may not change meanwhile.
    template <class Visit>
    void ForEach(Visit visit) const
    {
        dynamic_array<std::pair<int32_t, uint64_t>> words(kMemTempAlloc);
        words.reserve(m_Words.size());
        for (const auto& [place, word] : m_Words)
            words.emplace_back(place, word);
        std::ranges::sort(words);
        for (const auto& [place, word] : words)
            for (uint64_t left = word; left != 0; left &= left - 1)
                visit(int32_t(uint32_t(place) << kWordBits | uint32_t(std::countr_zero(left))));
    }

private:
    static constexpr int kWordBits = 6;
    static uint64_t GetBit(int32_t instanceID) { return uint64_t(1) << (instanceID & ((1 << kWordBits) - 1)); }

    core::hash_map<int32_t, uint64_t> m_Words; // words without a bit are removed
};
