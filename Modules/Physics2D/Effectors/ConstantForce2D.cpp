#include "Modules/Physics2D/Effectors/ConstantForce2D.h"

#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <cmath>

REGISTER_ABSTRACT_CLASS(PhysicsUpdateBehaviour2D, "Physics2D")
REGISTER_NATIVE_CLASS(ConstantForce2D, "Physics2D")

template <class TransferFunction>
void PhysicsUpdateBehaviour2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(PhysicsUpdateBehaviour2D)

void PhysicsUpdateBehaviour2D::AddToManager()
{
    constexpr int32_t kBeforeScripts = -1;
    GetFixedBehaviourManager().AddBehaviour(m_UpdateNode, kBeforeScripts);
}

void PhysicsUpdateBehaviour2D::RemoveFromManager()
{
    GetFixedBehaviourManager().RemoveBehaviour(m_UpdateNode);
}

template <class TransferFunction>
void ConstantForce2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.force, "m_Force");
    transfer.Transfer(m_Settings.relativeForce, "m_RelativeForce");
    transfer.Transfer(m_Settings.torque, "m_Torque");
}
IMPLEMENT_OBJECT_TRANSFER(ConstantForce2D)

void ConstantForceSettings2D::Limit()
{
    for (Vector2f* each : {&force, &relativeForce})
        if (!IsFinite(*each))
            *each = Vector2f::kZero;
    if (!std::isfinite(torque))
        torque = 0;
}

void ConstantForce2D::FixedUpdate()
{
    auto* body = GetGameObject().GetComponent<Rigidbody2D>();
    if (!body)
        return;
    body->AddForce(m_Settings.force, kForce2D);
    body->AddRelativeForce(m_Settings.relativeForce, kForce2D);
    body->AddTorque(m_Settings.torque * kDegreesToRadians, kForce2D);
}
