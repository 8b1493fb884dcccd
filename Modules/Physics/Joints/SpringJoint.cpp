#include "Modules/Physics/Joints/SpringJoint.h"

#include "Modules/Physics/Joints/JointSettings.h"
#include "Modules/Physics/Joints/JointTransfer.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/BaseClasses/ClassRegistration.h"

REGISTER_NATIVE_CLASS(SpringJoint, "Physics")

static constexpr float kLargestDistance = 3.40282296e36F;
static constexpr float kSmallestTolerance = 1e-20F;

template <class TransferFunction>
void SpringJoint::Transfer(TransferFunction& transfer)
{
    TransferConnections(transfer);
    TransferAnchors(transfer, false);
    transfer.SetVersion(2);
    transfer.Transfer(m_Spring, "m_Spring");
    transfer.Transfer(m_Damper, "m_Damper");
    transfer.Transfer(m_MinDistance, "m_MinDistance");
    transfer.Transfer(m_MaxDistance, "m_MaxDistance");
    transfer.Transfer(m_Tolerance, "m_Tolerance");
    TransferCommonSettings(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(SpringJoint)

void SpringJoint::CheckConsistency()
{
    Super::CheckConsistency();
    m_MinDistance = ClampJointSetting(m_MinDistance, 0, kLargestDistance);
    m_MaxDistance = ClampJointSetting(m_MaxDistance, 0, kLargestDistance);
    m_Spring = ClampStiffness(m_Spring);
    m_Damper = ClampStiffness(m_Damper);
    m_Tolerance = ClampJointSetting(m_Tolerance, kSmallestTolerance);
}

void SpringJoint::Reset()
{
    Super::Reset();
    m_MinDistance = m_MaxDistance = 0;
    m_Spring = 10;
    m_Damper = 0.2F;
    m_Tolerance = 0.025F;
}

PxJoint* SpringJoint::CreatePhysXJoint(const Actors& actors)
{
    const PxTransform identity(PxIdentity);
    return PxDistanceJointCreate(*GetPhysicsSDK(), actors.first, identity, actors.second, identity);
}

void SpringJoint::ApplySettings()
{
    auto* joint = GetUsableJoint<PxDistanceJoint>();
    if (!joint)
        return;
    joint->setStiffness(m_Spring);
    joint->setDamping(m_Damper);
    joint->setTolerance(m_Tolerance);
    joint->setMinDistance(std::min(m_MinDistance, m_MaxDistance));
    joint->setMaxDistance(std::max(m_MinDistance, m_MaxDistance));
    joint->setDistanceJointFlags(joint->getDistanceJointFlags() | PxDistanceJointFlag::eMAX_DISTANCE_ENABLED |
                                 PxDistanceJointFlag::eMIN_DISTANCE_ENABLED | PxDistanceJointFlag::eSPRING_ENABLED);
}

void SpringJoint::Set(float& setting, float value)
{
    Store(setting, value);
    ApplySettings();
}

void SpringJoint::SetSpring(float spring)
{
    Set(m_Spring, ClampStiffness(spring));
}

void SpringJoint::SetDamper(float damper)
{
    Set(m_Damper, ClampStiffness(damper));
}

void SpringJoint::SetMinDistance(float distance)
{
    Set(m_MinDistance, ClampJointSetting(distance, 0, kLargestDistance));
}

void SpringJoint::SetMaxDistance(float distance)
{
    Set(m_MaxDistance, ClampJointSetting(distance, 0, kLargestDistance));
}

void SpringJoint::SetTolerance(float tolerance)
{
    Set(m_Tolerance, ClampJointSetting(tolerance, kSmallestTolerance));
}
