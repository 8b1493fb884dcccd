#pragma once

#include "Runtime/Jobs/JobBlocks.h"

#include <algorithm>
#include <functional>
#include <vector>

/// Calls function(write) for each write, in jobs, and waits. A hierarchy is written by one thread alone: writes with
/// the same `hierarchy` follow each other, in their order.
template <class Write, class Function>
void WriteHierarchies(std::vector<Write>& writes, size_t minimumBlockSize, Function function)
{
    if (writes.empty())
        return;
    std::vector<Write*> sorted;
    for (Write& write : writes)
        sorted.push_back(&write);
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const Write* a, const Write* b) { return std::less<>()(a->hierarchy, b->hierarchy); });
    std::vector<size_t> ends; // where the writes of each hierarchy end
    for (size_t i = 1; i <= sorted.size(); ++i)
        if (i == sorted.size() || sorted[i]->hierarchy != sorted[i - 1]->hierarchy)
            ends.push_back(i);
    ForEachJobBlock(ends.size(), minimumBlockSize,
                    [&](size_t first, size_t end)
                    {
                        for (size_t i = first == 0 ? 0 : ends[first - 1]; i < ends[end - 1]; ++i)
                            function(*sorted[i]);
                    });
}
