#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/AABB.h"

class SortingGroup;

/// How a group's renderers are sorted among others: as if all stood where the group stands.
struct SortingGroupRecord
{
    AABB bounds;
    uint32_t sortingKey;
};
static_assert(sizeof(SortingGroupRecord) == 28);

/// Knows all active sorting groups, and sorts those that changed before each frame is drawn. Main thread only; culls
/// take a copy of the records along for their jobs.
class SortingGroupManager
{
public:
    SortingGroupManager();
    SortingGroupManager(const SortingGroupManager&) = delete;
    ~SortingGroupManager();

    void Update();

    /// Finds a group by its SortingGroup::GetIndex. Returns null when there is none.
    SortingGroup* GetSortingGroup(uint32_t index) const { return index < m_Groups.size() ? m_Groups[index] : nullptr; }
    const dynamic_array<SortingGroupRecord>& GetRecords() const { return m_Records; } ///< by the same index

private:
    friend SortingGroup;

    void Add(SortingGroup& group);
    void Remove(SortingGroup& group);

    dynamic_array<SortingGroup*> m_Groups;
    dynamic_array<SortingGroupRecord> m_Records;
    IntrusiveList<SortingGroup> m_UpdateList;
};

SortingGroupManager& GetSortingGroupManager();
