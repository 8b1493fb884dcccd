#include "Runtime/GameCode/BehaviourManager.h"

#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <bit>

void BehaviourManager::AddBehaviour(BehaviourListNode& node, int32_t order)
{
    m_ListsByOrder[order].pending.PushBack(node);
}

void BehaviourManager::IntegrateLists()
{
    for (auto& [order, lists] : m_ListsByOrder)
        lists.running.Append(lists.pending);
}

/// Prefetches what the next scripts begin with, while others run. One thing leads to the next: the behaviour to its
/// game object, that to its transform, and that to its values. So each gets the next of these whenever a script has
/// run.
static void PrefetchNext(const IntrusiveList<Behaviour>& waiting)
{
    const auto end = waiting.end();
    const auto getNext = [&](auto place) { return place == end ? end : ++place; };
    constexpr int kFetched = 3; // they have all of it: what jobs wrote last takes longer to come than a script or two
    auto needsValues = waiting.begin();
    for (int i = 0; i < kFetched; ++i)
        needsValues = getNext(needsValues);
    const auto needsTransform = getNext(needsValues), needsGameObject = getNext(needsTransform);
    const auto isNew = getNext(needsGameObject);
    const auto getTransform = [&](auto place) -> const Transform*
    {
        const GameObject* const gameObject = place != end ? (*place).GetGameObjectPtr() : nullptr;
        return gameObject ? gameObject->GetTransform() : nullptr;
    };
    if (const Transform* const transform = getTransform(needsValues); transform && transform->HasHierarchy())
    {
        constexpr size_t kSmallHierarchy = 256;
        PrefetchForWriting<kSmallHierarchy>(transform->GetTransformAccessUnsynced().hierarchy);
        Prefetch<1>(transform->GetScriptingHandle().GetKeptAlive());
    }
    if (const Transform* const transform = getTransform(needsTransform))
        Prefetch<64>(transform);
    if (needsGameObject != end)
    {
        Prefetch<64>((*needsGameObject).GetGameObjectPtr());
        Prefetch<64>((*needsGameObject).GetScriptingHandle().GetKeptAlive());
    }
    // Most are scripts, which lie that far around their node. An iterator is no more than the node's address.
    constexpr size_t kBefore = 160, kBehind = 152;
    Prefetch<kBefore + kBehind>(std::bit_cast<const char*>(isNew) - kBefore);
}

void BehaviourManager::UpdateAll(void (Behaviour::*operation)())
{
    ManagedTempMemScope scope(kTrimManagedTempMem);
    IntegrateLists();
    for (auto& [order, lists] : m_ListsByOrder)
    {
        IntrusiveList<Behaviour> waiting; // behaviours that leave during the pass leave this list
        waiting.Append(lists.running);
        while (Behaviour* behaviour = waiting.GetFirst())
        {
            lists.running.PushBack(waiting.GetFirstNode());
            PrefetchNext(waiting);
            (behaviour->*operation)();
        }
    }
}
