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

/// Has memory bring what scripts begin with while others run: themselves and their script object, then their game
/// object, its transform, and the values of that. Each step finds its way through what the one before has brought.
static void PrefetchNext(const IntrusiveList<Behaviour>& waiting)
{
    const auto end = waiting.end();
    auto next = waiting.begin();
    const auto getTransform = [&]() -> const Transform*
    {
        const GameObject* const gameObject = next != end ? (*next).GetGameObjectPtr() : nullptr;
        return gameObject ? gameObject->GetTransform() : nullptr;
    };
    const auto advance = [&]
    {
        if (next != end)
            ++next;
    };
    if (const Transform* const transform = getTransform(); transform && transform->HasHierarchy())
    {
        constexpr size_t kSmallHierarchy = 256;
        Prefetch<kSmallHierarchy>(transform->GetTransformAccessUnsynced().hierarchy);
        Prefetch<1>(transform->GetScriptingHandle().GetKeptAlive());
    }
    advance();
    if (const Transform* const transform = getTransform())
        Prefetch<64>(transform);
    advance();
    if (next != end)
    {
        Prefetch<64>((*next).GetGameObjectPtr());
        Prefetch<64>((*next).GetScriptingHandle().GetKeptAlive());
    }
    advance();
    // Most are scripts, which lie that far around their node. An iterator is no more than the node's address.
    constexpr size_t kBefore = 160, kBehind = 152;
    Prefetch<kBefore + kBehind>(std::bit_cast<const char*>(next) - kBefore);
}

void BehaviourManager::UpdateAll(void (Behaviour::*operation)())
{
    ManagedTempMemScope scope(kTrimManagedTempMem);
    IntegrateLists();
    for (auto& [order, lists] : m_ListsByOrder)
    {
        IntrusiveList<Behaviour> waiting; // who leaves during the pass leaves this list
        waiting.Append(lists.running);
        while (Behaviour* behaviour = waiting.GetFirst())
        {
            lists.running.PushBack(waiting.GetFirstNode());
            PrefetchNext(waiting);
            (behaviour->*operation)();
        }
    }
}
