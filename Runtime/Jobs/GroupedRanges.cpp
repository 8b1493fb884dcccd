/*
 * Cuts each request into ranges that top up the current group before the next is opened, and later
 * hands ranges back from the end. Popping only lowers a group's rangeCount and leaves `ranges` as
 * it is, so an index stays valid.
 */
#include "Runtime/Jobs/GroupedRanges.h"

#include <algorithm>

GroupedRangesOfRequest AppendGroupedRanges(GroupedRanges& ranges, uint64_t itemCount)
{
    const uint64_t firstRange = ranges.ranges.size();
    for (uint64_t done = 0; done < itemCount;)
    {
        if (ranges.itemsInGroup == ranges.maximumItemsPerGroup)
        {
            ranges.groups[ranges.groupCount++] = {ranges.ranges.size(), 0};
            ranges.itemsInGroup = 0;
        }
        // With a maximum of 256, requests of 100 and 300 items give {0, 100} and {0, 156} in the
        // first group, {156, 144} in the second.
        const uint64_t count = std::min(ranges.maximumItemsPerGroup - ranges.itemsInGroup, itemCount - done);
        ranges.ranges.push_back({done, count});
        ranges.requests.push_back(ranges.requestCount);
        ++ranges.groups[ranges.groupCount - 1].rangeCount;
        ranges.itemsInGroup += count;
        done += count;
    }
    ++ranges.requestCount;
    return {firstRange, ranges.ranges.size() - firstRange};
}

uint64_t GetGroupedRangeCount(const GroupedRanges& ranges, uint64_t groupCount)
{
    for (uint64_t i = groupCount; i-- > 0;)
        if (const GroupedRanges::Group& group = ranges.groups[i]; group.rangeCount > 0)
            return group.firstRange + group.rangeCount;
    return 0;
}

int64_t PopGroupedRange(GroupedRanges& ranges, uint64_t groupCount, int64_t floor)
{
    // Signed, so that a floor of -1 includes group 0.
    for (int64_t i = int64_t(groupCount) - 1; i > floor; --i)
        if (GroupedRanges::Group& group = ranges.groups[i]; group.rangeCount > 0)
            return int64_t(group.firstRange + --group.rangeCount);
    return -1;
}
