#include "Modules/Physics/Bodies/ConstantForce.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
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

void ConstantForce::AddToManager()
{
    GetFixedBehaviourManager().AddBehaviour(m_FixedUpdateNode, kNativeBehaviourOrder);
}

void ConstantForce::RemoveFromManager()
{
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
    body->AddForce(m_Force, kForce);
    body->AddRelativeForce(m_RelativeForce, kForce);
    body->AddTorque(m_Torque, kForce);
    body->AddRelativeTorque(m_RelativeTorque, kForce);
}
