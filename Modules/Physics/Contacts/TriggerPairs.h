#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <compare>
#include <map>
#include <set>

class Collider;
class GameObject;
namespace physx
{
class PxShape;
struct PxTriggerPair;
} // namespace physx

/// The triggers of a scene, and what is inside them. Every pair gets one OnTriggerEnter, OnTriggerStay after each step
/// if anybody answers that, and one OnTriggerExit, unless a collider goes first.
///
/// Events come from PhysX at the end of a step, and are reported once transforms have moved. Scripts may change
/// anything meanwhile. Main thread only.
class TriggerPairs
{
public:
    void AddEvent(const physx::PxTriggerPair& event);
    /// Calls the scripts about everything that has happened since the last step.
    void Report();

    /// Forgets a collider whose shape goes away. Nobody hears of that.
    void RemoveCollider(const Collider& collider);
    /// Ends the pairs of a shape that is about to start over. What is inside leaves after the next step, and may enter
    /// again.
    void EndPairs(const Collider& collider);
    /// Called when the game object of a collider, or of its body, answers OnTriggerStay from now on.
    void AddStayReceiver(const GameObject& gameObject);
    void Clear();

private:
    /// A pair of colliders. Pairs have an order that does not depend on addresses, so that two runs of a game tell the
    /// same.
    struct Pair
    {
        int32_t triggerID;
        int32_t otherID;
        const physx::PxShape* triggerShape; // a terrain has several
        const physx::PxShape* otherShape;

        auto operator<=>(const Pair&) const = default;
    };
    static constexpr Pair kLowestPair = {INT32_MIN, INT32_MIN, nullptr, nullptr};
    struct Colliders
    {
        Collider* trigger;
        Collider* other;
    };
    struct Event
    {
        Pair pair;
        Colliders colliders;
        bool isFound; // false: lost
    };
    static bool Concerns(const Event& event, const Collider& collider);
    using Pairs = std::map<Pair, Colliders>;

    void ReportEntersAndExits();
    void ReportStays();
    bool Enter(const Event& event);
    bool Erase(const Pair& pair);

    dynamic_array<Event> m_Events{kMemPhysics};
    Pairs m_Staying; // those that somebody wants to hear of after each step
    Pairs m_Quiet;
    std::set<std::pair<int32_t, Pair>> m_PairsOfColliders; // each pair is under both of its colliders
};
