#include "Modules/Physics/Contacts/TriggerPairs.h"

#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysX.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/ModuleMessages.h"

#include <algorithm>

namespace
{
/// The game object that hears of a collider first: that of its body, or its own without one.
GameObject& GetReceiver(const Collider& collider)
{
    const Component* body = collider.GetAttachedBody();
    return body ? body->GetGameObject() : collider.GetGameObject();
}

bool AnswersStay(const GameObject& gameObject)
{
    return gameObject.GetSupportedMessages() >> kOnTriggerStay.GetID() & 1;
}

void SendTriggerMessage(const MessageIdentifier& message, Collider& trigger, Collider& other)
{
    // Receivers may change bodies.
    GameObject& triggerBody = GetReceiver(trigger);
    GameObject& otherBody = GetReceiver(other);
    trigger.SendMessage(message, MessageArgument(&other));
    otherBody.SendMessage(message, MessageArgument(&trigger));
    if (&otherBody != &other.GetGameObject() && other.GetIsTrigger())
        other.SendMessage(message, MessageArgument(&trigger));
    if (&triggerBody != &trigger.GetGameObject())
        triggerBody.SendMessage(message, MessageArgument(&other));
}
} // namespace

void TriggerPairs::AddEvent(const PxTriggerPair& event)
{
    if (event.flags & (PxTriggerPairFlag::eREMOVED_SHAPE_TRIGGER | PxTriggerPairFlag::eREMOVED_SHAPE_OTHER))
        return; // the collider has told so itself
    Collider* trigger = GetCollider(*event.triggerShape);
    Collider* other = GetCollider(*event.otherShape);
    if (trigger && other)
        m_Events.push_back(
            {.pair = {trigger->GetInstanceID(), other->GetInstanceID(), event.triggerShape, event.otherShape},
             .colliders = {trigger, other},
             .isFound = event.status == PxPairFlag::eNOTIFY_TOUCH_FOUND});
}

void TriggerPairs::Report()
{
    ReportEntersAndExits();
    ReportStays();
}

void TriggerPairs::ReportEntersAndExits()
{
    // Two triggers may change roles: all events of the same two colliders stay in their order.
    std::stable_sort(
        m_Events.begin(), m_Events.end(),
        [](const Event& a, const Event& b)
        { return std::minmax(a.pair.triggerID, a.pair.otherID) < std::minmax(b.pair.triggerID, b.pair.otherID); });
    for (size_t i = 0; i < m_Events.size(); ++i)
    {
        const Event event = m_Events[i];
        if (!event.colliders.trigger) // a collider went away meanwhile
            continue;
        if (event.isFound ? Enter(event) : Erase(event.pair))
            SendTriggerMessage(event.isFound ? kOnTriggerEnter : kOnTriggerExit, *event.colliders.trigger,
                               *event.colliders.other);
    }
    m_Events.clear();
}

void TriggerPairs::ReportStays()
{
    dynamic_array<Pair> pairs(kMemTempAlloc);
    pairs.reserve(m_Staying.size());
    for (const auto& [pair, colliders] : m_Staying)
        pairs.push_back(pair);
    for (const Pair& pair : pairs)
        if (const auto found = m_Staying.find(pair); found != m_Staying.end())
            SendTriggerMessage(kOnTriggerStay, *found->second.trigger, *found->second.other);
}

/// Returns false when it is inside already.
bool TriggerPairs::Enter(const Event& event)
{
    const auto& [trigger, other] = event.colliders;
    const bool isHeard = AnswersStay(trigger->GetGameObject()) || AnswersStay(other->GetGameObject()) ||
                         AnswersStay(GetReceiver(*trigger)) || AnswersStay(GetReceiver(*other));
    if (!m_PairsOfColliders.emplace(event.pair.triggerID, event.pair).second)
        return false;
    m_PairsOfColliders.emplace(event.pair.otherID, event.pair);
    (isHeard ? m_Staying : m_Quiet).emplace(event.pair, event.colliders);
    return true;
}

/// Returns false when it isn't there.
bool TriggerPairs::Erase(const Pair& pair)
{
    m_PairsOfColliders.erase({pair.triggerID, pair});
    m_PairsOfColliders.erase({pair.otherID, pair});
    return m_Staying.erase(pair) + m_Quiet.erase(pair) != 0;
}

bool TriggerPairs::Concerns(const Event& event, const Collider& collider)
{
    return event.colliders.trigger == &collider || event.colliders.other == &collider;
}

void TriggerPairs::RemoveCollider(const Collider& collider)
{
    for (Event& event : m_Events)
        if (Concerns(event, collider))
            event.colliders = {};
    const int32_t id = collider.GetInstanceID();
    for (auto link = m_PairsOfColliders.lower_bound({id, kLowestPair});
         link != m_PairsOfColliders.end() && link->first == id;
         link = m_PairsOfColliders.lower_bound({id, kLowestPair}))
        Erase(Pair(link->second));
}

void TriggerPairs::EndPairs(const Collider& collider)
{
    for (size_t i = 0, count = m_Events.size(); i < count; ++i)
        if (Event event = m_Events[i]; event.isFound && Concerns(event, collider)) // scripts may hear of it yet
        {
            event.isFound = false;
            m_Events.push_back(event);
        }
    const int32_t id = collider.GetInstanceID();
    for (auto link = m_PairsOfColliders.lower_bound({id, kLowestPair});
         link != m_PairsOfColliders.end() && link->first == id; ++link)
    {
        auto found = m_Staying.find(link->second);
        if (found == m_Staying.end())
            found = m_Quiet.find(link->second);
        m_Events.push_back({.pair = found->first, .colliders = found->second, .isFound = false});
    }
}

void TriggerPairs::AddStayReceiver(const GameObject& gameObject)
{
    const auto concerns = [&](const Collider& collider)
    { return &collider.GetGameObject() == &gameObject || &GetReceiver(collider) == &gameObject; };
    for (auto i = m_Quiet.begin(); i != m_Quiet.end();)
    {
        const auto current = i++;
        if (concerns(*current->second.trigger) || concerns(*current->second.other))
            m_Staying.insert(m_Quiet.extract(current));
    }
}

void TriggerPairs::Clear()
{
    m_Events.clear_dealloc();
    m_Staying.clear();
    m_Quiet.clear();
    m_PairsOfColliders.clear();
}
