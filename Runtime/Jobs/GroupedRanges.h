#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Packs the items of successive requests into groups of bounded size, so that each group can go to one job:
///
///     GroupedRanges ranges(groups, 256);
///     for (const Request& request : requests)
///         AppendGroupedRanges(ranges, request.itemCount);
///
/// A request that does not fit into what is left of a group goes on in the next.
struct GroupedRanges
{
    struct Range
    {
        uint64_t firstItem; ///< of the request
        uint64_t itemCount;
    };

    struct Group
    {
        uint64_t firstRange;
        uint64_t rangeCount;
    };

    /// The groups are the caller's: as many as the items can fill.
    GroupedRanges(Group* groups, uint64_t maximumItemsPerGroup)
        : groups(groups), maximumItemsPerGroup(maximumItemsPerGroup), itemsInGroup(maximumItemsPerGroup)
    {
    }

    Group* groups;
    uint64_t maximumItemsPerGroup;
    uint64_t groupCount = 0;
    uint64_t itemsInGroup; ///< in the last one; starts full, so that the first item opens a group
    uint32_t requestCount = 0;
    dynamic_array<Range> ranges;
    dynamic_array<uint32_t> requests; ///< which request each range belongs to
};

struct GroupedRangesOfRequest
{
    uint64_t firstRange;
    uint64_t rangeCount;
};

/// Adds the items of one request.
GroupedRangesOfRequest AppendGroupedRanges(GroupedRanges& ranges, uint64_t itemCount);

/// The ranges in the first `groupCount` groups.
uint64_t GetGroupedRangeCount(const GroupedRanges& ranges, uint64_t groupCount);

/// Takes the last range out of the groups between `floor`, exclusive, and `groupCount`. Returns its index; -1 when they
/// are empty.
int64_t PopGroupedRange(GroupedRanges& ranges, uint64_t groupCount, int64_t floor);
