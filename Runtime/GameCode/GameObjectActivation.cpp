/*
 * Keeps a game object's own switch, m_IsActive, apart from whether it is really active, which also
 * depends on its ancestors and is cached in m_IsActiveCached. The methods that switch it change
 * the flag first and then call BringHierarchyIntoLine, which walks the subtree, refreshing caches
 * from the top down and telling components from the bottom up. Components that turn active are
 * queued and awake after the walk. m_ActivationState marks the game objects a walk has entered, so
 * that nested calls from scripts do not enter them again.
 */
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/ComponentBeingDestroyed.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectManager.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Transform/Transform.h"

const GameObject* GameObject::GetParentGameObject() const
{
    const Transform* transform = GetTransform();
    const Transform* parent = transform ? transform->GetParent() : nullptr;
    return parent ? parent->GetGameObjectPtr() : nullptr;
}

// With its own flag set under a parent that is switched off, the answer is false. Asking the
// parent through IsActive fills that cache too, and so on upwards until one is already known.
bool GameObject::ShouldBeActive() const
{
    const GameObject* parent = GetParentGameObject();
    return m_IsActive && !IsPersistent() && (!parent || parent->IsActive());
}

bool GameObject::IsActive() const
{
    if (m_IsActiveCached == kUnknown)
        m_IsActiveCached = ShouldBeActive();
    return m_IsActiveCached;
}

// Goes by the own flags up to the root alone, so unlike ShouldBeActive it fills no cache and does
// not ask about persistence.
bool GameObject::IsActiveIgnoringCache() const
{
    for (const GameObject* gameObject = this; gameObject; gameObject = gameObject->GetParentGameObject())
        if (!gameObject->m_IsActive)
            return false;
    return true;
}

void GameObject::UpdateActiveListMembership()
{
    // Unlinking first keeps the node in one list at most; an inactive game object ends up in none.
    m_ActiveNode.Unlink();
    if (IsActive())
        GetGameObjectManager().Add(*this);
}

void GameObject::Activate()
{
    if (IsActive())
        return;
    if (IsDestroying())
    {
        LogErrorObject(GetInstanceID(), "GameObjects can not be made active when they are being destroyed.");
        return;
    }
    SetSelfActive(true);
    BringHierarchyIntoLine(kNormalDeactivate);
}

void GameObject::Deactivate(DeactivateOperation operation)
{
    // Read before the flag changes: with an unknown cache, IsActive would work out its answer from
    // the flag that is cleared next.
    const bool wasActive = IsActive();
    SetSelfActive(false);
    if (wasActive)
        BringHierarchyIntoLine(operation);
}

void GameObject::SetActive(bool active)
{
    active ? Activate() : Deactivate();
}

void GameObject::SetActiveRecursively(bool active)
{
    for (GameObject* gameObject : GetSubtree(*this))
        gameObject->SetSelfActive(active);
    BringHierarchyIntoLine(kNormalDeactivate);
}

void GameObject::ReevaluateActiveState()
{
    if (m_IsActiveCached != kUnknown && !IsActivating()) // else it has yet to awake, or will look again when it is done
        BringHierarchyIntoLine(kNormalDeactivate);
}

void GameObject::SetSelfActive(bool active)
{
    if (m_IsActive == active || (active && IsActivating())) // nobody can switch it on while it is being switched off
        return;
    m_IsActive = active;
    ReportObjectChanged(this);
}

/// All components that turn active awake together, in the order of their classes.
void GameObject::BringHierarchyIntoLine(DeactivateOperation operation)
{
    AwakeFromLoadQueue queue;
    ActivateAwakeRecursively(operation, queue);
    // The cache holds what the walk found, while ShouldBeActive asks the present parent. A cached
    // 0 under a parent that is now active calls for a second walk, still with the same queue.
    if (!IsActivating() && IsActive() != ShouldBeActive()) // a script has moved it while it was switched off
        ActivateAwakeRecursively(operation, queue);
    queue.AwakeFromLoad(kAwakeActivated);
}

/// Children come first, so that components go to sleep before those of their ancestors.
void GameObject::ActivateAwakeRecursively(DeactivateOperation operation, AwakeFromLoadQueue& queue)
{
    struct Level
    {
        GameObject* gameObject;
        uint32_t outerState; // restored afterwards: it may be in the middle of its destruction
        uint32_t nextChild;
        bool isActive;
        bool hasChanged;
    };
    dynamic_array<Level> levels(kMemTempAlloc); // hierarchies may be deeper than the stack
    const auto enter = [&levels](GameObject& gameObject)
    {
        if (gameObject.IsActivating())
        {
            LogErrorObject(gameObject.GetInstanceID(), "GameObject is already being activated or deactivated.");
            return;
        }
        // An unknown old value equals neither 0 nor 1, so components are told the first time even
        // when the answer is inactive. Parents are entered before their children, so IsActive
        // below reads a fresh parent.
        const uint8_t wasActive = gameObject.m_IsActiveCached;
        gameObject.m_IsActiveCached = kUnknown;
        const bool isActive = gameObject.IsActive();
        levels.push_back({&gameObject, gameObject.m_ActivationState, 0, isActive, wasActive != uint8_t(isActive)});
        gameObject.m_ActivationState = isActive ? kActivatingChildren : kDeactivatingChildren;
    };

    enter(*this);
    while (!levels.empty())
    {
        Level& level = levels.back();
        GameObject& gameObject = *level.gameObject;
        // Scripts of children may replace the transform by one of another class.
        const Transform* transform = gameObject.GetTransform();
        if (transform && level.nextChild < transform->GetChildCount())
        {
            // The index moves on before enter, whose push_back may reallocate the array and leave
            // `level` dangling. With 3 children, index 2 enters the last one; at 3 the components
            // have their turn.
            if (GameObject* child = transform->GetChild(level.nextChild++).GetGameObjectPtr())
                enter(*child);
            continue;
        }
        if (level.hasChanged)
            gameObject.TellComponentsOfActivation(level.isActive, operation, queue);
        gameObject.m_ActivationState = level.outerState;
        levels.pop_back();
    }
}

void GameObject::TellComponentsOfActivation(bool isActive, DeactivateOperation operation, AwakeFromLoadQueue& queue)
{
    m_ActivationState = isActive ? kActivatingComponents : kDeactivatingComponents;
    for (size_t i = 0; i < m_Components.size(); ++i) // they may add others
    {
        Component& component = *m_Components[i].component;
        if (isActive)
        {
            component.SetGameObjectInternal(this);
            if (!ComponentBeingDestroyed::Is(component))
                queue.Add(component);
        }
        else
        {
            component.Deactivate(operation);
        }
    }
    UpdateActiveListMembership();
}
