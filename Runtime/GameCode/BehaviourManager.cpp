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

/// Has memory bring what scripts begin with, while others run. One thing leads to the next: the behaviour to its game
/// object, that to its transform, and that to its values. So the last in line gets the first of these.
static void PrefetchNext(const IntrusiveList<Behaviour>& waiting)
{
    const auto end = waiting.end();
    const auto getNext = [&](auto place) { return place == end ? end : ++place; };
    constexpr int kFetched = 3; // those before have all. What jobs wrote last takes longer than a script or two
    auto first = waiting.begin();
    for (int i = 0; i < kFetched; ++i)
        first = getNext(first);
    const auto second = getNext(first), third = getNext(second), fourth = getNext(third);
    const auto getTransform = [&](auto place) -> const Transform*
    {
        const GameObject* const gameObject = place != end ? (*place).GetGameObjectPtr() : nullptr;
        return gameObject ? gameObject->GetTransform() : nullptr;
    };
    if (const Transform* const transform = getTransform(first); transform && transform->HasHierarchy())
    {
        constexpr size_t kSmallHierarchy = 256;
        PrefetchForWriting<kSmallHierarchy>(transform->GetTransformAccessUnsynced().hierarchy);
        Prefetch<1>(transform->GetScriptingHandle().GetKeptAlive());
    }
    if (const Transform* const transform = getTransform(second))
        Prefetch<64>(transform);
    if (third != end)
    {
        Prefetch<64>((*third).GetGameObjectPtr());
        Prefetch<64>((*third).GetScriptingHandle().GetKeptAlive());
    }
    // Most are scripts, which lie that far around their node. An iterator is no more than the node's address.
    constexpr size_t kBefore = 160, kBehind = 152;
    Prefetch<kBefore + kBehind>(std::bit_cast<const char*>(fourth) - kBefore);
}

void BehaviourManager::UpdateAll(void (Behaviour::*operation)())
{
    ManagedTempMemScope scope(kTrimManagedTempMem);
    IntegrateLists();
    for (auto& [order, lists] : m_ListsByOrder)
    {
        IntrusiveList<Behaviour> waiting; // whoever leaves during the pass leaves this list
        waiting.Append(lists.running);
        while (Behaviour* behaviour = waiting.GetFirst())
        {
            lists.running.PushBack(waiting.GetFirstNode());
            PrefetchNext(waiting);
            (behaviour->*operation)();
        }
    }
}
