#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Transform/TransformAccess.h"

class Transform;
struct JobRanges;

/// Transforms for jobs that move many of them at once. Scripts own it, and know each element by its user index.
///
/// Jobs see the elements sorted by hierarchy, in groups that share none, so that each group can go to a job of its own:
///
///     array.UpdateSortedGroups();
///     for (uint32_t group = 0; group < array.GetGroupCount(); ++group)
///     {
///         dynamic_array<JobFence> dependencies;
///         array.CollectGroupFences(group, dependencies);
///         fences[group] = ... schedule a job for the group ...
///     }
///     array.RecordGroupJobs(fences, allOfThem);          // whoever uses the transforms now waits
///
/// An element follows its transform from hierarchy to hierarchy. When the transform is destroyed, the element stays and
/// is empty: its access has no hierarchy. Main thread only.
class TransformAccessArray
{
public:
    /// If `desiredGroupCount` is below 1, the number of groups follows from the capacity.
    TransformAccessArray(uint32_t capacity, int32_t desiredGroupCount);
    TransformAccessArray(const TransformAccessArray&) = delete;
    ~TransformAccessArray();

    uint32_t GetLength() const { return uint32_t(m_SortedAccesses.size()); }
    uint32_t GetCapacity() const { return m_Capacity; }
    void SetCapacity(uint32_t capacity); ///< below the length it does nothing

    // Transforms may be null.
    void SetTransforms(Transform* const* transforms, uint32_t count);
    void Add(Transform* transform);
    void SetTransform(uint32_t userIndex, Transform* transform);
    Transform* GetTransform(uint32_t userIndex) const;
    /// The last element takes the place of the removed one.
    void RemoveAtSwapBack(uint32_t userIndex);

    // --- For jobs ---

    void UpdateSortedGroups();
    const TransformAccess* GetSortedTransformAccess() const { return m_SortedAccesses.data(); }
    const uint32_t* GetSortedToUserIndex() const { return m_SortedToUser.data(); }
    uint32_t GetGroupCount() const { return uint32_t(m_Groups.size()); }

    /// Each group becomes one range of sorted elements, from the first to behind the last. `ends` has room for two
    /// numbers a group, and must last as long as the job.
    void FillJobRanges(JobRanges& ranges, uint32_t* ends) const;

    // The fences that a job must wait for, and into which it puts its own.
    void CollectGroupFences(uint32_t group, dynamic_array<JobFence>& fences) const;
    void CollectFences(dynamic_array<JobFence>& fences) const; ///< of all groups
    void RecordGroupJobs(const JobFence* groupFences, const JobFence& allGroups);
    void RecordJob(const JobFence& fence); ///< one that works on all groups, or only reads

private:
    struct Registry;
    struct Group
    {
        uint32_t firstElement, elementCount;     // sorted
        uint32_t firstHierarchy, hierarchyCount; // in m_Hierarchies
    };

    void CompleteHierarchies() const;
    void StoreElement(uint32_t userIndex, Transform* transform);
    void ReleaseElement(uint32_t userIndex);
    void ReleaseAll();

    uint32_t m_Capacity = 0;
    int32_t m_DesiredGroupCount;
    bool m_NeedsSort = true;
    JobFence m_Fence; // the last job on the array
    dynamic_array<TransformAccess> m_SortedAccesses;
    dynamic_array<uint32_t> m_UserToSorted;
    dynamic_array<uint32_t> m_SortedToUser;
    dynamic_array<Group> m_Groups;
    dynamic_array<TransformHierarchy*> m_Hierarchies; // group after group
};
