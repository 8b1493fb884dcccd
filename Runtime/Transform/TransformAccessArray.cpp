/*
 * Keeps a list of transforms for jobs, with the accesses sorted by hierarchy and cut into groups
 * that share no hierarchy. Users address elements by an index that sorting leaves alone; two maps
 * lead to the sorted slot and back. A registry shared by the arrays finds elements by instance ID
 * and corrects their accesses when transforms move or go. For a job, UpdateSortedGroups comes
 * first, then the fences are collected and the ranges filled, and at last the job is recorded, so
 * that later changes to the array wait for it.
 */
#include "Runtime/Transform/TransformAccessArray.h"

#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Jobs/JobRanges.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>
#include <span>
#include <unordered_map>

static ProfilerMarker s_Sort("TransformAccessArray.Sort", kProfilerScripts);

/// Finds the elements that stand for a transform, by its instance ID. It is told when transforms change or go.
struct TransformAccessArray::Registry
{
    // Names an element by its user index, because the sorted slot can change with a sorting;
    // GetAccess looks the slot up each time. The array is held by address, so it has to stay in
    // place while it has entries.
    struct Element
    {
        TransformAccess& GetAccess() const { return array->m_SortedAccesses[array->m_UserToSorted[userIndex]]; }
        void SetAccess(const TransformAccess& access) const
        {
            GetAccess() = access;
            array->m_NeedsSort = true;
        }

        TransformAccessArray* array;
        uint32_t userIndex;
    };

    Registry()
    {
        TransformHierarchyChangeDispatch& dispatch = TransformHierarchyChangeDispatch::Get();
        changeHandle = dispatch.RegisterSystem("kTransformAccessArrayChangeHandle",
                                               kHierarchyChangeStorage | kHierarchyChangeReplaced, &OnMoved);
        destroyHandle =
            dispatch.RegisterSystem("kTransformAccessArrayDestroyHandle", kHierarchyChangeDestroyed, &OnGone<true>);
        clearHandle =
            dispatch.RegisterSystem("kTransformAccessArrayClearHandle", kHierarchyChangeCleared, &OnGone<false>);
    }
    ~Registry()
    {
        for (TransformHierarchySystemHandle* handle : {&changeHandle, &destroyHandle, &clearHandle})
            TransformHierarchyChangeDispatch::Get().UnregisterSystem(*handle);
    }

    // Switches the three systems together. This is a flag and not a count, so ReleaseElement
    // switches it off only when no entry is left for the transform.
    void Watch(const TransformAccess& access, bool watch) const
    {
        for (const TransformHierarchySystemHandle handle : {changeHandle, destroyHandle, clearHandle})
            TransformHierarchyChangeDispatch::Get().SetSystemInterested(access, handle, watch);
    }

    static int32_t GetInstanceID(const TransformAccess& access)
    {
        return access.hierarchy->transformPointers[access.index]->GetInstanceID();
    }

    static void OnMoved(const TransformAccess* transforms, uint32_t count)
    {
        for (const TransformAccess& access : std::span(transforms, count))
        {
            const int32_t instanceID = GetInstanceID(access);
            if (!s_Registry->elements.contains(instanceID))
                s_Registry->AdoptElements(access, instanceID);
            const auto [first, last] = s_Registry->elements.equal_range(instanceID);
            for (auto i = first; i != last; ++i)
                i->second.SetAccess(access);
        }
    }

    /// The transform has taken the place of another one, whose elements it gets.
    void AdoptElements(const TransformAccess& access, int32_t instanceID)
    {
        // Keys in the map can't be changed, so the entries are taken out and put in again under
        // the new ID. They are gathered first, since inserting during erase_if would disturb its
        // walk. The search covers the elements of all arrays.
        dynamic_array<Element> adopted(kMemTempAlloc);
        std::erase_if(elements,
                      [&](const auto& entry)
                      {
                          const bool isSame = entry.second.GetAccess() == access;
                          if (isSame)
                              adopted.push_back(entry.second);
                          return isSame;
                      });
        for (const Element& element : adopted)
            elements.emplace(instanceID, element);
    }

    // `kForever` decides whether the entries go too. Those that stay keep their ID and user index,
    // so a later OnMoved with that ID fills them again. Either way the element keeps its place in
    // the array, with an empty access.
    template <bool kForever>
    static void OnGone(const TransformAccess* transforms, uint32_t count)
    {
        for (const TransformAccess& access : std::span(transforms, count))
        {
            const auto [first, last] = s_Registry->elements.equal_range(GetInstanceID(access));
            for (auto i = first; i != last; ++i)
                i->second.SetAccess({});
            s_Registry->Watch(access, false);
            if (kForever)
                s_Registry->elements.erase(first, last);
        }
    }

    static void Create(void*) { s_Registry = new Registry; }
    static void Destroy(void*)
    {
        // The destructor unregisters the callbacks, which use s_Registry, so the pointer is
        // cleared only afterwards.
        delete s_Registry;
        s_Registry = nullptr;
    }

    static inline Registry* s_Registry = nullptr;
    static const InitializeCleanupRecord s_Record;

    // Keyed by instance ID. One transform can have several entries, from different arrays or from
    // one that holds it twice.
    std::unordered_multimap<int32_t, Element> elements;
    TransformHierarchySystemHandle changeHandle, destroyHandle, clearHandle;
};

const InitializeCleanupRecord TransformAccessArray::Registry::s_Record(&Create, &Destroy);

// --- Elements ---

TransformAccessArray::TransformAccessArray(uint32_t capacity, int32_t desiredGroupCount)
    : m_DesiredGroupCount(desiredGroupCount)
{
    SetCapacity(capacity);
}

TransformAccessArray::~TransformAccessArray()
{
    ReleaseAll();
}

void TransformAccessArray::SetCapacity(uint32_t capacity)
{
    if (capacity < GetLength() || capacity == m_Capacity)
        return;
    // Reserving can move the storage, which a job may still be reading.
    SyncFence(m_Fence);
    m_Capacity = capacity;
    m_SortedAccesses.reserve(capacity);
    m_UserToSorted.reserve(capacity);
    m_SortedToUser.reserve(capacity);
    m_NeedsSort = true; // the number of groups follows from the capacity
}

void TransformAccessArray::CompleteHierarchies() const
{
    for (const TransformAccess& access : m_SortedAccesses)
        if (access.hierarchy)
            access.hierarchy->CompleteJobs();
}

/// The element is empty.
void TransformAccessArray::StoreElement(uint32_t userIndex, Transform* transform)
{
    // Set for a null transform as well, since Add has made the array longer even then.
    m_NeedsSort = true;
    if (!transform)
        return;
    const TransformAccess access = transform->GetTransformAccess();
    m_SortedAccesses[m_UserToSorted[userIndex]] = access;
    Registry::s_Registry->elements.emplace(transform->GetInstanceID(), Registry::Element{this, userIndex});
    Registry::s_Registry->Watch(access, true);
}

// Does nothing for an empty element. It doesn't wait for jobs itself: SetTransform and ReleaseAll
// do so before they call it.
void TransformAccessArray::ReleaseElement(uint32_t userIndex)
{
    TransformAccess& access = m_SortedAccesses[m_UserToSorted[userIndex]];
    if (!access.hierarchy)
        return;
    auto& elements = Registry::s_Registry->elements;
    const int32_t instanceID = Registry::GetInstanceID(access);
    const auto [first, last] = elements.equal_range(instanceID);
    elements.erase(std::find_if(first, last,
                                [&](const auto& entry)
                                { return entry.second.array == this && entry.second.userIndex == userIndex; }));
    // Other elements, here or in another array, may stand for the same transform and still have to
    // hear of it.
    if (!elements.contains(instanceID))
        Registry::s_Registry->Watch(access, false);
    // The empty braces give a null hierarchy, which is the sign of an empty element.
    access = {};
}

void TransformAccessArray::ReleaseAll()
{
    SyncFence(m_Fence);
    CompleteHierarchies();
    for (uint32_t i = 0; i < GetLength(); ++i)
        ReleaseElement(i);
}

void TransformAccessArray::SetTransforms(Transform* const* transforms, uint32_t count)
{
    // The old elements have to leave the registry while their slots exist, or its entries would
    // lead to slots that are gone.
    ReleaseAll();
    m_NeedsSort = true; // even if there are no transforms
    m_SortedAccesses.clear();
    if (count > m_Capacity)
        SetCapacity(2 * count);
    m_SortedAccesses.resize(count);
    m_UserToSorted.resize(count);
    m_SortedToUser.resize(count);
    for (uint32_t i = 0; i < count; ++i)
    {
        // Until the next sorting both orders are the same. The maps must be set before
        // StoreElement, which finds the slot through them.
        m_UserToSorted[i] = m_SortedToUser[i] = i;
        StoreElement(i, transforms[i]);
    }
}

void TransformAccessArray::Add(Transform* transform)
{
    SyncFence(m_Fence);
    const uint32_t index = GetLength();
    // The + 1 lets an array of capacity 0 grow, to 2. One that is full at 4 grows to 10.
    if (index == m_Capacity)
        SetCapacity(2 * (index + 1));
    m_SortedAccesses.push_back({});
    m_UserToSorted.push_back(index);
    m_SortedToUser.push_back(index);
    StoreElement(index, transform);
}

Transform* TransformAccessArray::GetTransform(uint32_t userIndex) const
{
    const TransformAccess& access = m_SortedAccesses[m_UserToSorted[userIndex]];
    return access.hierarchy ? access.hierarchy->transformPointers[access.index] : nullptr;
}

// Waits for the array's own job and for those of the old transform's hierarchy; GetTransformAccess
// waits for the new one's. Null leaves the element empty.
void TransformAccessArray::SetTransform(uint32_t userIndex, Transform* transform)
{
    SyncFence(m_Fence);
    if (TransformHierarchy* hierarchy = m_SortedAccesses[m_UserToSorted[userIndex]].hierarchy)
        hierarchy->CompleteJobs();
    ReleaseElement(userIndex);
    StoreElement(userIndex, transform);
}

// The last user element takes the index of the removed one, and the other indices stay. The array
// must not be empty, as the last index is the length minus 1.
void TransformAccessArray::RemoveAtSwapBack(uint32_t userIndex)
{
    const uint32_t last = GetLength() - 1;
    Transform* transform = GetTransform(last);
    SetTransform(last, nullptr);
    if (userIndex != last)
        SetTransform(userIndex, transform);

    // The last sorted element fills the gap.
    const uint32_t gap = m_UserToSorted[last];
    // With m_UserToSorted = [2, 0, 1], removing user index 0 leaves the gap at slot 1. Slot 2,
    // which belongs to user index 0, moves there, and both maps end as [1, 0].
    m_SortedAccesses[gap] = m_SortedAccesses[last];
    m_SortedToUser[gap] = m_SortedToUser[last];
    m_UserToSorted[m_SortedToUser[gap]] = gap;
    m_SortedAccesses.pop_back();
    m_SortedToUser.pop_back();
    m_UserToSorted.pop_back();
}

// --- Groups ---

void TransformAccessArray::UpdateSortedGroups()
{
    if (!m_NeedsSort)
        return;
    ProfilerMarker::AutoSample sample(s_Sort);
    m_NeedsSort = false;
    // The slots are rewritten below, and the last job may still be using them.
    SyncFence(m_Fence);

    struct Element
    {
        TransformAccess access;
        uint32_t userIndex;
    };
    const uint32_t length = GetLength();
    dynamic_array<Element> elements(kMemTempAlloc);
    elements.reserve(length);
    for (uint32_t i = 0; i < length; ++i)
        elements.push_back({m_SortedAccesses[i], m_SortedToUser[i]});
    // Sorting by address brings the elements of one hierarchy together and puts the empty ones,
    // whose address is null, at the front.
    std::ranges::sort(elements, {},
                      [](const Element& element) {
                          return std::pair(reinterpret_cast<uintptr_t>(element.access.hierarchy), element.access.index);
                      });
    for (uint32_t i = 0; i < length; ++i)
    {
        m_SortedAccesses[i] = elements[i].access;
        m_SortedToUser[i] = elements[i].userIndex;
        m_UserToSorted[elements[i].userIndex] = i;
    }

    m_Groups.clear();
    m_Hierarchies.clear();
    if (length == 0)
        return;
    const uint32_t maximumGroupCount =
        m_DesiredGroupCount >= 1 ? m_DesiredGroupCount : uint32_t(CalculateJobBlockCount(m_Capacity, 32));
    // This is a size to reach, not a limit. With 100 elements and 4 groups it is 25; hierarchies
    // of 10, 20, 50 and 20 elements then give three groups, of 30, 50 and 20.
    const uint32_t groupSize = DivideUp(length, maximumGroupCount);
    uint32_t i = 0;
    while (i < length && !m_SortedAccesses[i].hierarchy) // the empty ones come first
        ++i;
    while (i < length)
    {
        Group group = {i, 0, uint32_t(m_Hierarchies.size()), 0};
        while (i < length && i - group.firstElement < groupSize)
        {
            // A hierarchy is never divided.
            TransformHierarchy* hierarchy = m_SortedAccesses[i].hierarchy;
            m_Hierarchies.push_back(hierarchy);
            while (i < length && m_SortedAccesses[i].hierarchy == hierarchy)
                ++i;
        }
        group.elementCount = i - group.firstElement;
        group.hierarchyCount = uint32_t(m_Hierarchies.size()) - group.firstHierarchy;
        m_Groups.push_back(group);
    }
}

// `ends` needs room for two numbers per group and has to live as long as `ranges` is used, which
// points to it. After 20 empty elements, groups of 30 and 50 give 20, 50, 50 and 100.
void TransformAccessArray::FillJobRanges(JobRanges& ranges, uint32_t* ends) const
{
    ranges.blockSize = -1; // fixed ranges, which nobody takes over
    ranges.participantCount = int32_t(GetGroupCount());
    ranges.iterationCount = int32_t(GetLength());
    ranges.phases = reinterpret_cast<JobRanges::Phase*>(ends);
    for (const Group& group : m_Groups)
    {
        *ends++ = group.firstElement;
        *ends++ = group.firstElement + group.elementCount;
    }
}

// --- Fences ---

void TransformAccessArray::CollectGroupFences(uint32_t group, dynamic_array<JobFence>& fences) const
{
    // A hierarchy is in one group only, so its fence is collected once. The pointers are those of
    // the last sorting, so UpdateSortedGroups has to run before.
    for (uint32_t i = 0; i < m_Groups[group].hierarchyCount; ++i)
        fences.push_back(m_Hierarchies[m_Groups[group].firstHierarchy + i]->fence);
}

void TransformAccessArray::CollectFences(dynamic_array<JobFence>& fences) const
{
    fences.push_back(m_Fence); // the hierarchies may all be gone, and a job still on its way
    for (uint32_t group = 0; group < GetGroupCount(); ++group)
        CollectGroupFences(group, fences);
}

void TransformAccessArray::RecordGroupJobs(const JobFence* groupFences, const JobFence& allGroups)
{
    for (uint32_t i = 0; i < GetGroupCount(); ++i)
        TransformChangeDispatch::Get().QueueHierarchiesWithFence(m_Hierarchies.data() + m_Groups[i].firstHierarchy,
                                                                 m_Groups[i].hierarchyCount, groupFences[i]);
    // Later changes to the array wait for this fence alone, so it has to cover the jobs of all
    // groups.
    m_Fence = allGroups;
}

// For a single job over all hierarchies. The previous m_Fence is replaced, not joined;
// CollectFences hands it out beforehand so that the new job can depend on it.
void TransformAccessArray::RecordJob(const JobFence& fence)
{
    TransformChangeDispatch::Get().QueueHierarchiesWithFence(m_Hierarchies.data(), m_Hierarchies.size(), fence);
    m_Fence = fence;
}
