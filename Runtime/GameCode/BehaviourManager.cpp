#include "Runtime/GameCode/BehaviourManager.h"

#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/GameCode/Behaviour.h"

void BehaviourManager::AddBehaviour(BehaviourListNode& node, int32_t order)
{
    m_ListsByOrder[order].pending.PushBack(node);
}

void BehaviourManager::IntegrateLists()
{
    for (auto& [order, lists] : m_ListsByOrder)
        lists.running.Append(lists.pending);
}

/// Most are scripts, which lie that far around their node.
static void PrefetchBehaviour(const BehaviourListNode& node)
{
    constexpr size_t kBefore = 160, kBehind = 152;
    Prefetch<kBefore + kBehind>(reinterpret_cast<const char*>(&node) - kBefore);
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
            if (!waiting.IsEmpty())
                PrefetchBehaviour(waiting.GetFirstNode());
            (behaviour->*operation)();
        }
    }
}
