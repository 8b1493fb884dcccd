/*
 * Recycles the arrays that hold a playable's inputs and outputs. Take hands out a set, Grow swaps
 * it for a larger one and Release puts it back, all through one lock-free stack per size class.
 * Refill adds spare sets once a class has run dry.
 */
#include "Runtime/Director/PlayableConnections.h"

#include "Runtime/Allocator/Allocate.h"

#include <utility>

// Class 0 has room for 4 << 0 = 4 of each, class 4 for 4 << 4 = 64.
PlayableConnections::PlayableConnections(int32_t sizeClass) : sizeClass(sizeClass)
{
    inputs.reserve(4 << sizeClass);
    outputs.reserve(4 << sizeClass);
}

// Frees what lies in the stacks, so all connections must have been released before.
PlayableConnectionsPool::~PlayableConnectionsPool()
{
    for (SizeClass& size : m_SizeClasses)
        while (AtomicNode* connections = size.free.Pop())
            DeleteWithLabel(static_cast<PlayableConnections*>(connections), kMemDirector);
}

PlayableConnections* PlayableConnectionsPool::Take(int32_t sizeClass)
{
    SizeClass& size = m_SizeClasses[sizeClass];
    if (AtomicNode* free = size.free.Pop())
        return static_cast<PlayableConnections*>(free);
    ++size.createdCount;
    // Asks the next Refill for more, so that later calls find a set waiting.
    m_NeedsRefill = true;
    return NewWithLabel<PlayableConnections>(kMemDirector, sizeClass);
}

void PlayableConnectionsPool::Release(PlayableConnections* connections)
{
    // Emptied before the push: from then on another thread may take the set.
    connections->inputs.clear();
    connections->outputs.clear();
    m_SizeClasses[connections->sizeClass].free.Push(connections);
}

PlayableConnections* PlayableConnectionsPool::Grow(PlayableConnections* connections)
{
    // There is no larger class, so the set grows in place, from 64 to 128 at first, and keeps its
    // class.
    if (connections->sizeClass == kSizeClassCount - 1)
    {
        connections->inputs.reserve(connections->inputs.capacity() * 2);
        connections->outputs.reserve(connections->outputs.capacity() * 2);
        return connections;
    }
    PlayableConnections* larger = Take(connections->sizeClass + 1);
    // Copied before Release, which clears the old set. The caller must use the returned pointer
    // from now on.
    larger->inputs = connections->inputs;
    larger->outputs = connections->outputs;
    Release(connections);
    return larger;
}

void PlayableConnectionsPool::Refill()
{
    // The flag is cleared before the work, so a Take that comes up empty meanwhile sets it again
    // for the next frame.
    if (!m_NeedsRefill.exchange(false))
        return;
    for (int32_t sizeClass = 0; sizeClass < kSizeClassCount; ++sizeClass)
    {
        SizeClass& size = m_SizeClasses[sizeClass];
        if (!size.free.IsEmpty())
            continue;
        // Adds as many as there are already: after 3 were created, 3 more make 6. A class that was
        // never used gets none.
        const int32_t count = size.createdCount;
        for (int32_t i = 0; i < count; ++i)
            size.free.Push(NewWithLabel<PlayableConnections>(kMemDirector, sizeClass));
        size.createdCount += count;
    }
}
