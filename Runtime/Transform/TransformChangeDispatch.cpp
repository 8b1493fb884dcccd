/*
 * Keeps track of which systems want to hear of which transform changes, and which hierarchies have
 * changes waiting for them. A system gets a handle, and its bit stands for it in every mask: in
 * the interest tables here, in the masks of each transform, and in the combined masks of the
 * hierarchy. Changed hierarchies are kept in a list, and each remembers its place there. Finished
 * changes enter through QueueHierarchy, those of running jobs through QueueHierarchiesWithFence.
 * Registering and unregistering first wait for the jobs of listed hierarchies.
 */
#include "Runtime/Transform/TransformChangeDispatch.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <bit>

TransformChangeDispatch* TransformChangeDispatch::s_Instance = nullptr;

static const InitializeCleanupRecord s_Dispatch([](void*) { TransformChangeDispatch::InitializeClass(); },
                                                [](void*) { TransformChangeDispatch::CleanupClass(); }, -2);

void TransformChangeDispatch::InitializeClass()
{
    s_Instance = new TransformChangeDispatch;
}

void TransformChangeDispatch::CleanupClass()
{
    delete s_Instance;
    s_Instance = nullptr;
}

TransformChangeDispatch::TransformChangeDispatch()
{
    for (int32_t i = 0; i < kMaxTransformChangeSystems; ++i)
        m_SystemNames[i] = core::Format("(unknown %d)", i);
}

// --- Systems ---

/// Jobs read the interests of systems when they write transforms: none may be running while those change.
void TransformChangeDispatch::CompleteListedHierarchies()
{
    for (const ChangedHierarchyEntry& entry : m_ChangedHierarchies)
        entry.hierarchy->CompleteJobs();
}

/// All that lie in a hierarchy.
template <class Visit>
static void ForEachTransform(Visit visit)
{
    // Transforms outside a hierarchy are skipped, because the masks are stored in the hierarchy.
    for (Transform* transform : FindAllObjects<Transform>())
        if (transform->HasHierarchy())
            visit(transform->GetTransformAccess());
}

TransformChangeSystemHandle TransformChangeDispatch::RegisterSystem(core::string_ref name, uint32_t interests)
{
    // Takes the lowest free bit, so handles of unregistered systems are used again: if 0, 1 and 3
    // are taken, the new one is 2.
    const int32_t handle = std::countr_one(m_RegisteredSystems);
    if (handle == kMaxTransformChangeSystems)
    {
        LogError("Only up to %d systems are supported in TransformChangeDispatch", kMaxTransformChangeSystems);
        return -1;
    }
    CompleteListedHierarchies();
    m_SystemNames[handle] = name;
    m_RegisteredSystems |= GetSystemBit(handle);
    // Turns the table around: each kind of interest gets a mask of its systems. Interests of 5 for
    // handle 3 set the value 8 in the entries 0 and 2.
    for (uint32_t i = 0; i < kInterestCount; ++i)
        m_InterestSystems[i] |= uint64_t(interests >> i & 1) << handle;
    return handle;
}

TransformChangeSystemHandle
TransformChangeDispatch::RegisterSystemForType(core::string_ref name, const NativeTypeRecord& type, uint32_t interests)
{
    const TransformChangeSystemHandle handle = RegisterSystem(name, interests);
    if (handle == -1)
        return -1;
    // Must come before the walk, which works out the interests of existing transforms from this
    // table. Components added later are handled by OnComponentAdded.
    m_TypeInterests.Add(type, GetSystemBit(handle));
    ForEachTransform([&](TransformAccess transform) { UpdateTransformInterests(transform); });
    return handle;
}

// Sets the handle to -1, so a second call with the same variable does nothing.
void TransformChangeDispatch::UnregisterSystem(TransformChangeSystemHandle& handle)
{
    if (handle == -1)
        return;
    CompleteListedHierarchies();
    const uint64_t system = GetSystemBit(handle);
    m_SystemNames[handle] = "(old " + m_SystemNames[handle] + ")";
    m_RegisteredSystems &= ~system;
    for (uint64_t& systems : m_InterestSystems)
        systems &= ~system;

    m_PendingSystems &= ~system;
    // Goes backwards because RemoveEntry fills the gap with the last entry, which has been visited
    // by then. Going forwards would skip it.
    for (size_t i = m_ChangedHierarchies.size(); i-- != 0;)
    {
        m_ChangedHierarchies[i].pendingSystems &= ~system;
        // An entry stays only while a system outside m_UnlistedSystems still has something pending
        // in it.
        if (!(m_ChangedHierarchies[i].pendingSystems & ~m_UnlistedSystems))
            RemoveEntry(i);
    }

    if (m_TypeInterests.GetSystems() & system)
    {
        m_TypeInterests.Remove(system);
        // Clears the bits on the transforms too, or the next system with this handle would inherit
        // them.
        ForEachTransform([&](TransformAccess transform) { SetSystemInterested(transform, handle, false); });
    }
    handle = -1;
}

// --- Watching ---

void TransformChangeDispatch::AddInterests(TransformAccess transform, uint64_t systems)
{
    // Both masks must grow together: writers skip the marking altogether if the combined mask is
    // empty.
    transform.hierarchy->interestedMask[transform.index] |= systems;
    transform.hierarchy->combinedInterestedMask |= systems;
}

void TransformChangeDispatch::SetSystemInterested(TransformAccess transform, TransformChangeSystemHandle handle,
                                                  bool interested)
{
    AssertMainThread();
    AssertSynced(transform.hierarchy->fence);
    const uint64_t system = GetSystemBit(handle);
    if (interested)
    {
        AddInterests(transform, system);
        return;
    }
    // The combined masks keep the bit, since other transforms of the hierarchy may still need it.
    // They may therefore hold too many systems.
    transform.hierarchy->interestedMask[transform.index] &= ~system;
    transform.hierarchy->changedMask[transform.index] &= ~system;
}

bool TransformChangeDispatch::IsSystemInterested(TransformAccess transform, TransformChangeSystemHandle handle) const
{
    return transform.hierarchy->interestedMask[transform.index] >> handle & 1;
}

void TransformChangeDispatch::UpdateTransformInterests(TransformAccess transform)
{
    TransformHierarchy& hierarchy = *transform.hierarchy;
    uint64_t& interested = hierarchy.interestedMask[transform.index];
    interested = m_TypeInterests.Update(interested, *hierarchy.transformPointers[transform.index]);
    // Changes for systems that are no longer interested are dropped.
    hierarchy.changedMask[transform.index] &= interested;
    hierarchy.combinedInterestedMask |= interested;
}

void TransformChangeDispatch::OnComponentAdded(Transform& transform, const Component& component)
{
    if (!transform.HasHierarchy())
        return;
    const TransformAccess access = transform.GetTransformAccess();
    // An added component can only add interests, so nothing has to be worked out anew.
    AddInterests(access, m_TypeInterests.GetSystemsFor(component));
    TransformHierarchyChangeDispatch::Get().OnComponentAdded(access, component);
}

void TransformChangeDispatch::OnComponentRemoved(Transform& transform, const Component& component)
{
    if (!transform.HasHierarchy())
        return;
    const TransformAccess access = transform.GetTransformAccess();
    // The bits can't simply be cleared, as another component may call for the same system. If no
    // system cares about this one, the work is saved.
    if (m_TypeInterests.GetSystemsFor(component))
        UpdateTransformInterests(access);
    TransformHierarchyChangeDispatch::Get().OnComponentRemoved(access, component);
}

// Unlike the two above, this doesn't check for a hierarchy: the transform must lie in one.
void TransformChangeDispatch::OnTransformInterestsChanged(Transform& transform)
{
    const TransformAccess access = transform.GetTransformAccess();
    UpdateTransformInterests(access);
    TransformHierarchyChangeDispatch::Get().UpdateTransformInterests(access);
}

// --- Changed hierarchies ---

/// Returns null if the hierarchy isn't listed. It may still remember a place, which then belongs to another one or lies
/// past the end: entries are removed while jobs work on their hierarchies, which can't be told.
TransformChangeDispatch::ChangedHierarchyEntry* TransformChangeDispatch::FindEntry(const TransformHierarchy& hierarchy)
{
    // A negative place becomes a huge number here and fails the comparison with the size.
    const auto place = uint32_t(hierarchy.dispatchListIndex);
    const bool isListed = place < m_ChangedHierarchies.size() && m_ChangedHierarchies[place].hierarchy == &hierarchy;
    return isListed ? &m_ChangedHierarchies[place] : nullptr;
}

TransformChangeDispatch::ChangedHierarchyEntry& TransformChangeDispatch::GetOrAddEntry(TransformHierarchy& hierarchy)
{
    if (ChangedHierarchyEntry* const entry = FindEntry(hierarchy))
        return *entry;
    // The size before the push is the place of the new entry. The returned reference holds only
    // until the list changes.
    hierarchy.dispatchListIndex = int32_t(m_ChangedHierarchies.size());
    m_ChangedHierarchies.push_back({&hierarchy, 0, hierarchy.capacity, hierarchy.GetCount(), JobFence()});
    return m_ChangedHierarchies.back();
}

// For changes that are already marked in the hierarchy. If only unlisted systems are concerned,
// they become pending but the hierarchy isn't listed: with 4 as the unlisted mask, a change of 4
// stops here, while 5 is stored whole.
void TransformChangeDispatch::QueueHierarchy(TransformHierarchy& hierarchy)
{
    AssertMainThread();
    const uint64_t changed = hierarchy.combinedChangedMask;
    m_PendingSystems |= changed;
    if (!(changed & ~m_UnlistedSystems))
        return;
    ChangedHierarchyEntry& entry = GetOrAddEntry(hierarchy);
    // Replaces what was pending, because the combined mask holds the changes themselves. The fence
    // is emptied, as there is no job to wait for.
    entry.pendingSystems = changed;
    entry.fence = JobFence();
}

void TransformChangeDispatch::QueueHierarchiesWithFence(TransformHierarchy* const* hierarchies, size_t count,
                                                        const JobFence& fence)
{
    for (size_t i = 0; i < count; ++i)
    {
        TransformHierarchy& hierarchy = *hierarchies[i];
        hierarchy.fence = fence;
        // The jobs may not have marked their changes yet, so every system interested in the
        // hierarchy counts as pending. Earlier ones are kept.
        m_PendingSystems |= hierarchy.combinedInterestedMask;
        ChangedHierarchyEntry& entry = GetOrAddEntry(hierarchy);
        entry.pendingSystems |= hierarchy.combinedInterestedMask;
        entry.fence = fence;
    }
}

void TransformChangeDispatch::RemoveEntry(size_t index)
{
    // The last entry moves into the gap, and its hierarchy must learn the new place. If the
    // removed entry was the last, nothing has moved. The removed hierarchy keeps its old place,
    // which FindEntry sees through.
    m_ChangedHierarchies.erase_swap_back(m_ChangedHierarchies.begin() + index);
    if (index < m_ChangedHierarchies.size())
        m_ChangedHierarchies[index].hierarchy->dispatchListIndex = int32_t(index);
}

void TransformChangeDispatch::RemoveHierarchy(TransformHierarchy& hierarchy)
{
    AssertMainThread();
    if (const ChangedHierarchyEntry* const entry = FindEntry(hierarchy))
        RemoveEntry(entry - m_ChangedHierarchies.data());
}

// Keeps the count in the entry in step with the hierarchy; without an entry there is nothing to
// do.
void TransformChangeDispatch::RefreshHierarchyCount(TransformHierarchy& hierarchy)
{
    if (ChangedHierarchyEntry* const entry = FindEntry(hierarchy))
        entry->transformCount = hierarchy.GetCount();
}
