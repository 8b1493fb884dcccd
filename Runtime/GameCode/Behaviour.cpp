/*
 * Keeps a behaviour's place in the managers in step with its enabled flag and its game object's
 * active state. AwakeFromLoad, Deactivate and SetEnabled lead to UpdateRegistration, which calls
 * the class's AddToManager or RemoveFromManager when the state changes. The three managers, one
 * per operation, live from the class's initialization to its cleanup, and the getters may be used
 * only in between.
 */
#include "Runtime/GameCode/Behaviour.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/ComponentBeingDestroyed.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void Behaviour::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Enabled, "m_Enabled", kMetaHidden | kMetaBool);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(Behaviour)

namespace
{
// The managers differ only in the member pointer they pass to UpdateAll; a call through it still
// reaches the derived class's override.
template <void (Behaviour::*kOperation)()>
struct OperationManager final : BehaviourManager
{
    void Update() override { UpdateAll(kOperation); }
};

struct Managers
{
    OperationManager<&Behaviour::Update> update;
    OperationManager<&Behaviour::FixedUpdate> fixed;
    OperationManager<&Behaviour::LateUpdate> late;
};
Managers* s_Managers;
} // namespace

REGISTER_ABSTRACT_CLASS(Behaviour, "Core",
                        {.initialize = [] { s_Managers = NewWithLabel<Managers>(kMemDefault); },
                         .cleanup =
                             []
                         {
                             DeleteWithLabel(s_Managers, kMemDefault);
                             s_Managers = nullptr;
                         }})

BehaviourManager& GetBehaviourManager()
{
    return s_Managers->update;
}
BehaviourManager& GetFixedBehaviourManager()
{
    return s_Managers->fixed;
}
BehaviourManager& GetLateBehaviourManager()
{
    return s_Managers->late;
}

void Behaviour::UpdateRegistration(bool shouldBeAdded)
{
    // A component being destroyed is barred from joining, yet can still leave.
    if (m_IsAdded == shouldBeAdded || (shouldBeAdded && ComponentBeingDestroyed::Is(*this)))
        return;
    m_IsAdded = shouldBeAdded; // first: the class's own code may come back here
    if (shouldBeAdded)
        AddToManager();
    else
        RemoveFromManager();
}

void Behaviour::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    UpdateRegistration(m_Enabled && GetGameObjectPtr() && GetGameObject().IsActive());
}

// Leaves m_Enabled as it is, so that AwakeFromLoad can register the behaviour again once the game
// object is active.
void Behaviour::Deactivate(DeactivateOperation)
{
    UpdateRegistration(false);
}

void Behaviour::SetEnabled(bool enabled)
{
    if (m_Enabled == enabled) // a derived class may say something else
        return;
    m_Enabled = enabled;
    ReportObjectChanged(this);
    UpdateRegistration(enabled && GetGameObjectPtr() && GetGameObject().IsActive()); // last: it may destroy this
}
