#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/AABB.h"

class SortingGroup;

/// How a group's renderers are sorted among others: as if all stood where the group stands.
struct SortingGroupRecord
{
    /// Where a renderer lies that is as far away as others: by its RendererData::sortingGroup.
    uint32_t GetPlace(uint32_t sortingGroup) const { return ageRank << 12 | (sortingGroup & 0xFFF); }

    AABB bounds;
    uint32_t sortingKey;
    uint32_t ageRank; ///< of two that are alike, the newer group lies on top: it has the greater number
};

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
    void FindAgeRanks();

    dynamic_array<SortingGroup*> m_Groups;
    dynamic_array<SortingGroupRecord> m_Records;
    dynamic_array<uint32_t> m_AgeRanks; // likewise. Empty: groups have come or gone
    IntrusiveList<SortingGroup> m_UpdateList;
};

SortingGroupManager& GetSortingGroupManager();
