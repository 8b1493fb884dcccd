#include "Modules/Physics/Joints/FixedJoint.h"

#include "Modules/Physics/Joints/JointTransfer.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/BaseClasses/ClassRegistration.h"

REGISTER_NATIVE_CLASS(FixedJoint, "Physics")

template <class TransferFunction>
void FixedJoint::Transfer(TransferFunction& transfer)
{
    TransferConnections(transfer);
    TransferCommonSettings(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(FixedJoint)

void FixedJoint::Reset()
{
    Super::Reset();
    m_Anchor = Vector3f::kZero;
}

PxJoint* FixedJoint::CreatePhysXJoint(const Actors& actors)
{
    const PxTransform identity(PxIdentity);
    return PxFixedJointCreate(*GetPhysicsSDK(), actors.first, identity, actors.second, identity);
}
