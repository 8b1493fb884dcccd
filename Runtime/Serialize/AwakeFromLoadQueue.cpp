#include "Runtime/Serialize/AwakeFromLoadQueue.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Serialize/AwakeOrderTable.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
constexpr uint32_t kGameObjectQueue = 1;

/// Every component relies on a transform, but the file may have lost it.
void ReplaceLostTransform(GameObject& gameObject)
{
    if (gameObject.GetTransform())
        return;
    LogErrorObject(gameObject.GetInstanceID(), "The transform of '%s' is damaged or missing: it gets a new one",
                   gameObject.GetName());
    auto& transform = static_cast<Transform&>(*Object::Produce(Component::GetClassType(), Transform::GetClassType(), 0,
                                                               kMemBaseObject, kCreateObjectDefault));
    transform.Reset();
    transform.SetIsPersistent(gameObject.IsPersistent());
    gameObject.AddComponentAtFront(transform);
}

/// Components that no game object lists never awake: their classes rely on having one. Script components without one
/// are scriptable objects.
bool IsLostComponent(Object& object)
{
    const Component* component = dynamic_object_cast<Component>(&object);
    const GameObject* gameObject = component ? component->GetGameObjectPtr() : nullptr;
    if (!component || (gameObject && gameObject->GetComponentIndex(component) >= 0))
        return false;
    const bool isOnItsWay = gameObject && Object::FindLoaded(gameObject->GetInstanceID()) != gameObject;
    return !isOnItsWay && !ManagedHostAttribute::Of(object.GetType());
}

/// Scripts with the same execution order stay as they are.
template <class Item>
void SortByExecutionOrder(dynamic_array<Item>& scripts)
{
    const auto getOrder = [](const Item& item)
    {
        Object* object = Object::IDToPointer(item.instanceID);
        return object ? AwakeOrderTable::GetExecutionOrder(*object) : 0;
    };
    if (!std::ranges::is_sorted(scripts, {}, getOrder))
        std::ranges::stable_sort(scripts, {}, getOrder);
}
} // namespace

void AwakeFromLoadQueue::Reserve(size_t count)
{
    for (uint32_t i = 1; i < kQueueCount; ++i)
        m_Queues[i].reserve(count);
}

void AwakeFromLoadQueue::Add(Object& object)
{
    m_Queues[AwakeOrderTable::GetQueue(object.GetType())].push_back({&object, object.GetInstanceID()});
}

void AwakeFromLoadQueue::Clear()
{
    for (dynamic_array<Item>& queue : m_Queues)
        queue.clear_dealloc();
}

bool AwakeFromLoadQueue::IsEmpty() const
{
    return std::all_of(m_Queues, m_Queues + kQueueCount,
                       [](const dynamic_array<Item>& queue) { return queue.empty(); });
}

void AwakeFromLoadQueue::RegisterLoadedObjects()
{
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        ForEach([](Object& object) { object.RegisterLoadedObject(); });
    }
    // These must fit together before anybody asks for a hierarchy: all others are checked as they awake.
    for (const uint32_t queue : {kGameObjectQueue, kTransformQueue})
        ForEachInQueue(queue, [](Object& object) { object.CheckConsistency(); });
    ForEachInQueue(kGameObjectQueue, [](Object& object) { ReplaceLostTransform(static_cast<GameObject&>(object)); });

    // References to a lost component lead to nothing, rather than to one that never awakes.
    const auto removeLost = [](const Item& item)
    {
        const bool isLost = IsLostComponent(*item.object);
        if (isLost)
            DeleteObjectInternal(item.object);
        return isLost;
    };
    for (dynamic_array<Item>& queue : m_Queues)
        erase_if(queue, removeLost);
}

void AwakeFromLoadQueue::PrepareTransformHierarchies()
{
    ForEachInQueue(kTransformQueue,
                   [](Object& object)
                   {
                       auto& transform = static_cast<Transform&>(object);
                       if (!transform.HasHierarchy())
                           transform.RebuildHierarchy(); // that of the whole tree
                   });
}

void AwakeFromLoadQueue::AwakeQueue(uint32_t queue, AwakeFromLoadMode mode)
{
    if (m_Queues[queue].empty())
        return; // nearly always, where a single game object awakes
    // Objects that awake from a file may clone what lies in a later queue, and is not checked yet.
    static int s_FilesAwaking = 0;
    const bool isChecked = queue == kGameObjectQueue || queue == kTransformQueue;
    const bool needsCheck = !isChecked && (mode == kAwakeFromFile || s_FilesAwaking > 0);
    s_FilesAwaking += mode == kAwakeFromFile;
    // Each is looked up again: it may be gone by its turn.
    ForEachInQueue(queue,
                   [&](Object& object)
                   {
                       if (needsCheck)
                           object.CheckConsistency();
                       if (!IsLostComponent(object)) // code may make such components, whose clones don't awake either
                           object.AwakeFromLoad(mode);
                   });
    s_FilesAwaking -= mode == kAwakeFromFile;
}

void AwakeFromLoadQueue::PersistentManagerAwakeFromLoad()
{
    for (uint32_t i = 0; i < kQueueCount; ++i)
    {
        dynamic_array<Item>& queue = m_Queues[i];
        std::ranges::sort(queue, {}, &Item::instanceID);
        if (i == AwakeOrderTable::kScriptQueue) // most files have them in this order already
            SortByExecutionOrder(queue);

        const uint32_t restrictions = GetExecutionRestrictions();
        if (i == kGameObjectQueue)
            SetExecutionRestrictions(kNoMessages);
        AwakeQueue(i, kAwakeFromFile);
        SetExecutionRestrictions(restrictions);
    }
}

void AwakeFromLoadQueue::AwakeFromLoad(AwakeFromLoadMode mode)
{
    for (uint32_t i = 0; i < kQueueCount; ++i)
    {
        if (i == AwakeOrderTable::kScriptQueue)
        {
            std::ranges::sort(m_Queues[i], std::ranges::greater(), &Item::instanceID);
            SortByExecutionOrder(m_Queues[i]);
        }
        AwakeQueue(i, mode);
    }
}

bool AwakeObjectFromLoad(Object& object, AwakeFromLoadMode mode)
{
    if (mode == kAwakeFromFile)
    {
        object.CheckConsistency();
        if (auto* gameObject = dynamic_object_cast<GameObject>(&object))
            ReplaceLostTransform(*gameObject);
        else if (IsLostComponent(object))
            return false;
    }
    object.AwakeFromLoad(mode);
    return true;
}
