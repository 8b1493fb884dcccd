#include "Modules/Physics/Bodies/ConstantForce.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(ConstantForce, "Physics")

template <class TransferFunction>
void ConstantForce::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Force, "m_Force");
    transfer.Transfer(m_RelativeForce, "m_RelativeForce");
    transfer.Transfer(m_Torque, "m_Torque");
    transfer.Transfer(m_RelativeTorque, "m_RelativeTorque");
}
IMPLEMENT_OBJECT_TRANSFER(ConstantForce)

void ConstantForce::Reset()
{
    Super::Reset();
    m_Force = m_RelativeForce = m_Torque = m_RelativeTorque = Vector3f::kZero;
}

static IntrusiveList<ConstantForce> s_ConstantForces;

void ConstantForce::AddToManager()
{
    s_ConstantForces.PushBack(m_Node);
    GetFixedBehaviourManager().AddBehaviour(m_FixedUpdateNode, kNativeBehaviourOrder);
}

void ConstantForce::RemoveFromManager()
{
    m_Node.Unlink();
    GetFixedBehaviourManager().RemoveBehaviour(m_FixedUpdateNode);
}

void ConstantForce::FixedUpdate()
{
    auto* body = GetGameObject().GetComponent<Rigidbody>();
    if (!body)
    {
        LogErrorObject(GetInstanceID(), "ConstantForce requires a Rigidbody component, but non is present.");
        return;
    }
    if (FollowsFixedSteps(GetPhysicsSceneOfGameObject(GetGameObject())))
        Push(*body);
}

void ConstantForce::PushBodiesIn(uint32_t physicsScene)
{
    for (const ConstantForce& force : s_ConstantForces)
    {
        auto* body = force.GetGameObject().GetComponent<Rigidbody>();
        if (body && GetPhysicsSceneOfGameObject(force.GetGameObject()) == physicsScene)
            force.Push(*body);
    }
}

void ConstantForce::Push(Rigidbody& body) const
{
    body.AddForce(m_Force, kForce);
    body.AddRelativeForce(m_RelativeForce, kForce);
    body.AddTorque(m_Torque, kForce);
    body.AddRelativeTorque(m_RelativeTorque, kForce);
}
