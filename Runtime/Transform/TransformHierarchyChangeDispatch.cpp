/*
 * Keeps a table of systems and calls them at once when the tree changes around a transform they
 * watch. Watching is one bit per system in the transform's hierarchySystemMask, set by hand or
 * worked out from the classes of its components. A notification names a kind of change and a group
 * of transforms; for each system registered for that kind, Notify filters the group by the
 * system's bit and passes what is left to the callback in one array. There is one shared instance,
 * so Get() may only be used between InitializeClass and CleanupClass.
 */
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/TransformHierarchy.h"

TransformHierarchyChangeDispatch* TransformHierarchyChangeDispatch::s_Instance = nullptr;

static const InitializeCleanupRecord s_Dispatch([](void*) { TransformHierarchyChangeDispatch::InitializeClass(); },
                                                [](void*) { TransformHierarchyChangeDispatch::CleanupClass(); }, -2);

void TransformHierarchyChangeDispatch::InitializeClass()
{
    s_Instance = new TransformHierarchyChangeDispatch;
}

void TransformHierarchyChangeDispatch::CleanupClass()
{
    delete s_Instance;
    s_Instance = nullptr;
}

TransformHierarchySystemHandle
TransformHierarchyChangeDispatch::RegisterSystem(core::string_ref name, uint32_t changes,
                                                 TransformHierarchyChangeCallback callback)
{
    // A slot whose changes are 0 counts as free, so a system registered with 0 would be
    // overwritten by the next one. The highest handle is 30, so 1u << handle fits the 32-bit
    // masks.
    for (int32_t i = 0; i < kMaxTransformHierarchySystems; ++i)
        if (m_Systems[i].changes == 0)
        {
            m_Systems[i] = {changes, callback, core::string(name)};
            return i;
        }
    LogError("TransformHierarchyChangeDispatch only supports up to 31 systems");
    return -1;
}

TransformHierarchySystemHandle
TransformHierarchyChangeDispatch::RegisterSystemForType(core::string_ref name, const NativeTypeRecord& type,
                                                        uint32_t changes, TransformHierarchyChangeCallback callback)
{
    const TransformHierarchySystemHandle handle = RegisterSystem(name, changes, callback);
    // Shifting by -1 would be undefined, so a failed registration ends before the bit is made.
    if (handle == -1)
        return -1;
    m_TypeInterests.Add(type, 1u << handle);
    return handle;
}

void TransformHierarchyChangeDispatch::UnregisterSystem(TransformHierarchySystemHandle& handle)
{
    if (handle == -1)
        return;
    // With changes back at 0, Notify passes over the slot and RegisterSystem may hand it out
    // again.
    m_Systems[handle] = {};
    m_TypeInterests.Remove(1u << handle);
    handle = -1;
}

void TransformHierarchyChangeDispatch::SetSystemInterested(TransformAccess transform,
                                                           TransformHierarchySystemHandle handle, bool interested)
{
    uint32_t& mask = transform.hierarchy->hierarchySystemMask[transform.index];
    // The handle must not be -1. For handle 3 the bit is 8: a mask of 1 becomes 9, and 9 becomes 1
    // again.
    mask = interested ? mask | 1u << handle : mask & ~(1u << handle);
}

bool TransformHierarchyChangeDispatch::IsSystemInterested(TransformAccess transform,
                                                          TransformHierarchySystemHandle handle) const
{
    return transform.hierarchy->hierarchySystemMask[transform.index] >> handle & 1;
}

// --- Interests by class ---

void TransformHierarchyChangeDispatch::UpdateTransformInterests(TransformAccess transform)
{
    uint32_t& mask = transform.hierarchy->hierarchySystemMask[transform.index];
    mask = m_TypeInterests.Update(mask, *transform.hierarchy->transformPointers[transform.index]);
}

void TransformHierarchyChangeDispatch::OnComponentAdded(TransformAccess transform, const Component& component)
{
    transform.hierarchy->hierarchySystemMask[transform.index] |= m_TypeInterests.GetSystemsFor(component);
}

void TransformHierarchyChangeDispatch::OnComponentRemoved(TransformAccess transform, const Component& component)
{
    // The bits can't simply be cleared, as another component may call for the same system. The
    // mask is worked out anew, but only if a system watches the class of this one.
    if (m_TypeInterests.GetSystemsFor(component))
        UpdateTransformInterests(transform);
}

// --- Notifications ---

/// `forEachTransform(visit)` visits `count` transforms, each time in the same order.
template <class ForEachTransform>
void TransformHierarchyChangeDispatch::Notify(uint32_t changes, uint32_t count, ForEachTransform forEachTransform)
{
    constexpr uint32_t kFew = 124; // less than 2000 bytes
    TransformAccess few[kFew];
    dynamic_array<TransformAccess> many(kMemTempAlloc);
    TransformAccess* watched = few;
    for (int32_t i = 0; i < kMaxTransformHierarchySystems; ++i)
    {
        if (!(m_Systems[i].changes & changes))
            continue;
        // Happens at most once, for the first system that listens to these changes; later ones
        // reuse the array.
        if (count > kFew && many.empty())
        {
            many.resize_uninitialized(count);
            watched = many.data();
        }
        uint32_t watchedCount = 0;
        forEachTransform(
            [&](const TransformHierarchy& hierarchy, uint32_t slot)
            {
                // Writes every transform but moves on only if bit i is set, so the next one
                // overwrites a transform that is not watched. With bits 1, 0, 1 the count goes 1,
                // 1, 2. It can't pass the number visited, so `count` entries are enough.
                watched[watchedCount] = {const_cast<TransformHierarchy*>(&hierarchy), slot};
                watchedCount += hierarchy.hierarchySystemMask[slot] >> i & 1;
            });
        if (watchedCount != 0)
            m_Systems[i].callback(watched, watchedCount);
    }
}

void TransformHierarchyChangeDispatch::NotifyTransform(TransformAccess transform, uint32_t changes)
{
    Notify(changes, 1, [&](auto visit) { visit(*transform.hierarchy, transform.index); });
}

void TransformHierarchyChangeDispatch::NotifyAncestors(TransformAccess transform, uint32_t changes)
{
    const TransformHierarchy& hierarchy = *transform.hierarchy;
    const auto forEach = [&](auto visit)
    {
        for (uint32_t slot = transform.index; slot != TransformHierarchy::kNoIndex;
             slot = hierarchy.parentIndices[slot])
            visit(hierarchy, slot);
    };
    // The number of ancestors is not stored, so a first walk counts them, with the transform
    // itself, to size the array.
    uint32_t count = 0;
    forEach([&](const TransformHierarchy&, uint32_t) { ++count; });
    Notify(changes, count, forEach);
}

void TransformHierarchyChangeDispatch::NotifySubtree(TransformAccess transform, uint32_t changes)
{
    const TransformHierarchy& hierarchy = *transform.hierarchy;
    Notify(changes, hierarchy.deepChildCount[transform.index],
           [&](auto visit)
           { hierarchy.ForEachInSubtree(transform.index, [&](uint32_t slot) { visit(hierarchy, slot); }); });
}
