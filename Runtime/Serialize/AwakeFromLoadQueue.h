#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/DynamicArray.h"

#include <algorithm>

/// Collects objects that were loaded, cloned or activated together, makes them findable in one step, and awakes them in
/// the order of their classes: managers and game objects first, scripts last.
///
///     AwakeFromLoadQueue queue;
///     queue.Add(*object);
///     queue.RegisterLoadedObjects();
///     queue.PersistentManagerAwakeFromLoad();
///
/// Main thread only. Objects may destroy each other while they awake.
class AwakeFromLoadQueue
{
public:
    static constexpr uint32_t kQueueCount = 23;
    static constexpr uint32_t kGameManagerQueue = 0;
    static constexpr uint32_t kTransformQueue = 2;

    void Reserve(size_t count);
    void Add(Object& object);
    void Clear();
    bool IsEmpty() const;

    /// Enters all of them into the object registry. Components that no game object lists are destroyed.
    void RegisterLoadedObjects();

    /// Call it for those who look at the transforms before they awake.
    void PrepareTransformHierarchies();

    /// Awakes them after a load: by instance ID within each class, but scripts by their execution order.
    void PersistentManagerAwakeFromLoad();

    /// Awakes them after cloning or activation: in the order in which they were added, but scripts likewise.
    void AwakeFromLoad(AwakeFromLoadMode mode);

    /// Calls `visit(Object&)` for all, by class.
    template <class Visit>
    void ForEach(Visit visit)
    {
        for (const dynamic_array<Item>& queue : m_Queues)
            ForEachItem(queue, [&](const Item& item) { visit(*item.object); });
    }
    /// Visits the objects of one queue that still live.
    template <class Visit>
    void ForEachInQueue(uint32_t queue, Visit visit)
    {
        ForEachItem(m_Queues[queue],
                    [&](const Item& item)
                    {
                        if (Object* object = Object::IDToPointer(item.instanceID))
                            visit(*object);
                    });
    }

private:
    struct Item
    {
        Object* object;
        int32_t instanceID;
    };

    /// Another thread has just read them, and they may be many: the next ones come from memory meanwhile.
    template <class Visit>
    static void ForEachItem(const dynamic_array<Item>& queue, Visit visit)
    {
        constexpr size_t kPrefetchDistance = 8;
        for (size_t i = 0; i < queue.size(); ++i)
        {
            __builtin_prefetch(queue[std::min(i + kPrefetchDistance, queue.size() - 1)].object);
            visit(queue[i]);
        }
    }

    void AwakeQueue(uint32_t queue, AwakeFromLoadMode mode);

    dynamic_array<Item> m_Queues[kQueueCount];
};

/// Awakes one object that was loaded or changed on its own. Returns false for a component that no game object lists.
bool AwakeObjectFromLoad(Object& object, AwakeFromLoadMode mode);
