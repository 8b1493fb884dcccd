/*
 * Collects, for each registered reader, the IDs of meshes and materials that were changed or
 * released since it last asked. Register gives a reader the number of its own entry in m_Lists. A
 * report goes into the entries of all readers, while TakeChanges empties only the caller's. One
 * lock guards the entries, and the atomic count lets reports return without taking it.
 */
#include "Runtime/Camera/RenderNodes/BatchRendererGroupChangeRegistry.h"

#include "Runtime/Core/LazyStaticObject.h"

#include <algorithm>

static LazyStaticObject<BatchRendererGroupChangeRegistry> s_Registry(kMemRenderer, "Rendering",
                                                                     "BatchRendererGroupChangeRegistry");

BatchRendererGroupChangeRegistry& GetBatchRendererGroupChangeRegistry()
{
    return *s_Registry;
}

BatchRendererGroupChangeRegistry::~BatchRendererGroupChangeRegistry()
{
    for (RenderResourceChanges* list : m_Lists)
        DeleteWithLabel(list, kMemRenderer);
}

uint32_t BatchRendererGroupChangeRegistry::Register()
{
    const SimpleLock::AutoLock lock(m_Lock);
    RenderResourceChanges** free = std::find(m_Lists.begin(), m_Lists.end(), nullptr);
    const auto id = uint32_t(free - m_Lists.begin());
    // With no free slot, find gives the end, so the new number is the old size and needs a new
    // element.
    if (free == m_Lists.end())
        m_Lists.push_back(nullptr);
    m_Lists[id] = NewWithLabel<RenderResourceChanges>(kMemRenderer);
    ++m_RegisteredCount;
    return id;
}

void BatchRendererGroupChangeRegistry::Unregister(uint32_t id)
{
    const SimpleLock::AutoLock lock(m_Lock);
    if (id >= m_Lists.size() || !m_Lists[id])
        return;
    DeleteWithLabel(std::exchange(m_Lists[id], nullptr), kMemRenderer);
    --m_RegisteredCount;
}

void BatchRendererGroupChangeRegistry::TakeChanges(uint32_t id, RenderResourceChanges& changes)
{
    // Emptied first, so that the swap below leaves empty sets behind for the next reports. An
    // unknown number gives empty sets too.
    changes = RenderResourceChanges();
    const SimpleLock::AutoLock lock(m_Lock);
    if (id < m_Lists.size() && m_Lists[id])
        std::swap(changes, *m_Lists[id]);
}

void BatchRendererGroupChangeRegistry::NotifyChanged(RenderResourceKind kind, int32_t instanceID)
{
    if (m_RegisteredCount == 0)
        return;
    const SimpleLock::AutoLock lock(m_Lock);
    for (RenderResourceChanges* list : m_Lists)
        if (list)
            list->changed[kind].insert(instanceID);
}

void BatchRendererGroupChangeRegistry::NotifyReleased(RenderResourceKind kind, int32_t instanceID)
{
    if (m_RegisteredCount == 0)
        return;
    const SimpleLock::AutoLock lock(m_Lock);
    for (RenderResourceChanges* list : m_Lists)
    {
        if (!list)
            continue;
        // A release outdates earlier changes: after a change and a release of 7, only released has
        // it. A further change of 7 puts it in both.
        list->changed[kind].erase(instanceID);
        list->released[kind].insert(instanceID);
    }
}
