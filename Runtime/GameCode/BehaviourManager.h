#pragma once

#include "Runtime/Core/IntrusiveList.h"

#include <cstdint>
#include <map>

class Behaviour;
using BehaviourListNode = ListNode<Behaviour>;

/// Calls one operation of its behaviours every frame, by ascending order, and those of equal order as they came. Main
/// thread only.
///
///     GetBehaviourManager().AddBehaviour(m_UpdateNode, executionOrder);
///     GetBehaviourManager().Update();
///
/// Behaviours may come and go during a pass: those that leave are not called any more, new ones wait for the next.
class BehaviourManager
{
public:
    BehaviourManager() = default;
    BehaviourManager(const BehaviourManager&) = delete;

    void AddBehaviour(BehaviourListNode& node, int32_t order);
    void RemoveBehaviour(BehaviourListNode& node) { node.Unlink(); }
    virtual void Update() = 0;

protected:
    ~BehaviourManager() = default;

    void UpdateAll(void (Behaviour::*operation)());

private:
    struct Lists
    {
        IntrusiveList<Behaviour> running;
        IntrusiveList<Behaviour> pending;
    };

    void IntegrateLists();

    std::map<int32_t, Lists> m_ListsByOrder;
};

/// The order of the engine's own behaviours. Scripts run at 0, unless they say otherwise.
constexpr int32_t kNativeBehaviourOrder = -1;

BehaviourManager& GetBehaviourManager();      ///< every frame
BehaviourManager& GetFixedBehaviourManager(); ///< every fixed step
BehaviourManager& GetLateBehaviourManager();  ///< every frame, once all others have had their turn
