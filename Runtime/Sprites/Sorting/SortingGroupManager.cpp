/*
 * Keeps the groups in a dense array, where a group's place is its index, and refreshes them once
 * per frame from a player loop step. Update first sorts the queued groups, then rebuilds one
 * record per group at the same index. Adding or removing a group drops the age ranks, which the
 * next Update finds again.
 */
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"

#include "Runtime/BaseClasses/ObjectAge.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <numeric>

static ProfilerMarker s_Update("SortingGroupManager.Update", kProfilerRender);
static StaticObject<SortingGroupManager> s_Manager(kMemRenderer);

SortingGroupManager& GetSortingGroupManager()
{
    return *s_Manager;
}

SortingGroupManager::SortingGroupManager()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_SortingGroupsUpdate, [] { s_Manager->Update(); });
}

SortingGroupManager::~SortingGroupManager()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_SortingGroupsUpdate, nullptr);
}

void SortingGroupManager::Update()
{
    // With no groups but old records left it goes on, so that the records are emptied.
    if (m_Groups.empty() && m_Records.empty())
        return;
    const ProfilerMarker::AutoSample sample(s_Update);
    while (SortingGroup* group = m_UpdateList.GetFirst())
    {
        // Unlinked before the check, so that the loop moves on even when nothing is sorted.
        group->m_UpdateNode.Unlink();
        if (group->m_NeedsSorting) // else the group around it has been sorted
            group->SortMembers();
    }
    if (m_AgeRanks.empty())
        FindAgeRanks();
    m_Records.resize_uninitialized(m_Groups.size());
    for (size_t i = 0; i < m_Groups.size(); ++i)
        m_Records[i] = {AABB(m_Groups[i]->GetTransform().GetPosition(), Vector3f::kOne), m_Groups[i]->GetSortingKey(),
                        m_AgeRanks[i]};
}

/// The groups' own order doesn't tell their age: it changes whenever one goes.
void SortingGroupManager::FindAgeRanks()
{
    dynamic_array<uint32_t> order(m_Groups.size(), kMemTempAlloc);
    std::iota(order.begin(), order.end(), 0);
    // Sorts places by age, then turns the list round: ages 30, 10, 20 give the order 1, 2, 0 and
    // the ranks 2, 0, 1.
    std::ranges::sort(order, {}, [&](uint32_t i) { return GetObjectAge(m_Groups[i]->GetInstanceID()); });
    m_AgeRanks.resize_uninitialized(order.size());
    for (uint32_t rank = 0; rank < order.size(); ++rank)
        m_AgeRanks[order[rank]] = rank;
}

void SortingGroupManager::Add(SortingGroup& group)
{
    group.m_Index = uint32_t(m_Groups.size());
    m_Groups.push_back(&group);
    m_AgeRanks.clear();
}

// The last group fills the gap, so only one other index changes: when the first of three goes,
// index 2 becomes 0.
void SortingGroupManager::Remove(SortingGroup& group)
{
    if (group.m_Index == SortingGroup::kNoGroup)
        return;
    Assert(m_Groups[group.m_Index] == &group, "what a manager keeps knows its own place there");
    SortingGroup& last = *m_Groups.back();
    m_Groups.pop_back();
    m_AgeRanks.clear();
    if (&last != &group)
    {
        m_Groups[group.m_Index] = &last;
        last.m_Index = group.m_Index;
        if (last.IsActive())
        {
            // Its renderers still carry an index from before the move. Those directly in it are
            // corrected at once; the queued sort reaches the ones in inner groups.
            last.AssignMembership(last.m_Index);
            last.Queue();
        }
    }
    group.m_Index = SortingGroup::kNoGroup;
}
