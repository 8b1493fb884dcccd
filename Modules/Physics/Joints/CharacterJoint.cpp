/*
 * Keeps the settings of a limb's joint and hands them to a PhysX D6 joint. A setter clamps its
 * value, stores it and passes it on if there is a usable joint; otherwise the value waits in its
 * field until ApplySettings passes everything on. PhysX holds both twist limits in one object and
 * both swing limits in another, so the methods that apply them read that object, change their part
 * and write it back.
 */
#include "Modules/Physics/Joints/CharacterJoint.h"

#include "Modules/Physics/Joints/JointLimitsPhysX.h"
#include "Modules/Physics/Joints/JointTransfer.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/BaseClasses/ClassRegistration.h"

REGISTER_NATIVE_CLASS(CharacterJoint, "Physics")

template <class TransferFunction>
void CharacterJoint::Transfer(TransferFunction& transfer)
{
    TransferConnections(transfer);
    TransferAnchors(transfer);
    // Must come before the version is asked for below. Data up to version 1 has its springs inside
    // the limits; writing uses the newer form with separate springs.
    transfer.SetVersion(2);
    transfer.Transfer(m_SwingAxis, "m_SwingAxis");
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
    {
        // Two old limits share one spring here, so it starts empty before they are read into it.
        m_TwistLimitSpring = m_SwingLimitSpring = {};
        TransferOldLimit(transfer, m_LowTwistLimit, m_TwistLimitSpring, "m_LowTwistLimit");
        TransferOldLimit(transfer, m_HighTwistLimit, m_TwistLimitSpring, "m_HighTwistLimit");
        TransferOldLimit(transfer, m_Swing1Limit, m_SwingLimitSpring, "m_Swing1Limit");
        TransferOldLimit(transfer, m_Swing2Limit, m_SwingLimitSpring, "m_Swing2Limit");
    }
    else
    {
        transfer.Transfer(m_TwistLimitSpring, "m_TwistLimitSpring");
        transfer.Transfer(m_LowTwistLimit, "m_LowTwistLimit");
        transfer.Transfer(m_HighTwistLimit, "m_HighTwistLimit");
        transfer.Transfer(m_SwingLimitSpring, "m_SwingLimitSpring");
        transfer.Transfer(m_Swing1Limit, "m_Swing1Limit");
        transfer.Transfer(m_Swing2Limit, "m_Swing2Limit");
    }
    transfer.Transfer(m_EnableProjection, "m_EnableProjection");
    transfer.Align();
    transfer.Transfer(m_ProjectionDistance, "m_ProjectionDistance");
    transfer.Transfer(m_ProjectionAngle, "m_ProjectionAngle");
    TransferCommonSettings(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(CharacterJoint)

void CharacterJoint::CheckConsistency()
{
    Super::CheckConsistency();
    m_LowTwistLimit = ClampTwistLimit(m_LowTwistLimit);
    m_HighTwistLimit = ClampTwistLimit(m_HighTwistLimit);
    // Comes after the clamps, so that the values put in order are the ones that stay.
    OrderLimits(m_LowTwistLimit, m_HighTwistLimit);
    m_Swing1Limit = ClampSwingLimit(m_Swing1Limit);
    m_Swing2Limit = ClampSwingLimit(m_Swing2Limit);
    m_TwistLimitSpring = ClampLimitSpring(m_TwistLimitSpring);
    m_SwingLimitSpring = ClampLimitSpring(m_SwingLimitSpring);
    m_ProjectionDistance = ClampJointSetting(m_ProjectionDistance);
    m_ProjectionAngle = ClampJointSetting(m_ProjectionAngle, 0, 180);
}

void CharacterJoint::Reset()
{
    Super::Reset();
    m_SwingAxis = Vector3f::kYAxis;
    m_TwistLimitSpring = m_SwingLimitSpring = {};
    // Together with the high limit this leaves 70 - (-20) = 90 degrees of twist.
    m_LowTwistLimit = {-20, 0, 0};
    m_HighTwistLimit = {70, 0, 0};
    m_Swing1Limit = m_Swing2Limit = {40, 0, 0};
    m_EnableProjection = false;
    m_ProjectionDistance = 0.1F;
    m_ProjectionAngle = 180;
}

PxJoint* CharacterJoint::CreatePhysXJoint(const Actors& actors)
{
    // Both frames start as the identity. Limits, springs and projection follow in ApplySettings.
    const PxTransform identity(PxIdentity);
    return PxD6JointCreate(*GetPhysicsSDK(), actors.first, identity, actors.second, identity);
}

/// Applies all limits. Both twist limits are one thing to PhysX, and so are both swing limits: what they share is taken
/// from the one that is set last.
void CharacterJoint::ApplySettings()
{
    ApplyProjection();
    SetLowTwistLimit(m_LowTwistLimit);
    SetHighTwistLimit(m_HighTwistLimit);
    SetSwing1Limit(m_Swing1Limit);
    SetSwing2Limit(m_Swing2Limit);
    // The springs come after the limits: the twist spring works out the contact distance again
    // from the range, which needs both sides in place.
    SetTwistLimitSpring(m_TwistLimitSpring);
    SetSwingLimitSpring(m_SwingLimitSpring);
}

void CharacterJoint::SetSwingAxis(const Vector3f& axis)
{
    // A refused axis changes neither the field nor the joint.
    if (IsRefused(axis))
        return;
    Store(m_SwingAxis, axis);
    ApplyFrameChange(kJointRotationsChanged);
}

// --- Twist ---

void CharacterJoint::SetLowTwistLimit(const SoftJointLimit& limit)
{
    SoftJointLimit low = ClampTwistLimit(limit);
    // The new limit yields, not the stored one: with a high limit of 30, a low limit of 50 is
    // stored as 30. The twist then has no range and is locked.
    low.limit = std::min(low.limit, ClampTwistLimit(m_HighTwistLimit).limit);
    Store(m_LowTwistLimit, low);
    ApplyTwistLimit(low, &PxJointAngularLimitPair::lower);
}

void CharacterJoint::SetHighTwistLimit(const SoftJointLimit& limit)
{
    SoftJointLimit high = ClampTwistLimit(limit);
    // The mirror image of the low limit: with a low limit of 30, a high limit of 10 becomes 30.
    high.limit = std::max(high.limit, ClampTwistLimit(m_LowTwistLimit).limit);
    Store(m_HighTwistLimit, high);
    ApplyTwistLimit(high, &PxJointAngularLimitPair::upper);
}

// Changes the side that the member pointer names and leaves the other as the joint has it.
// Bounciness and contact distance belong to the pair, so they are replaced for both sides.
void CharacterJoint::ApplyTwistLimit(const SoftJointLimit& limit, float PxJointAngularLimitPair::*side)
{
    auto* joint = GetUsableJoint<PxD6Joint>();
    if (!joint)
        return;
    PxJointAngularLimitPair pair = joint->getTwistLimit();
    pair.*side = ToRadians(limit.limit);
    pair.restitution = limit.bounciness;
    // The range is taken once the new side is in: from -20 to 70 degrees it is about 1.57 radians.
    pair.contactDistance =
        GetAngularContactDistance(limit.bounciness, ToRadians(limit.contactDistance), pair.upper - pair.lower);
    joint->setTwistLimit(pair);
    // The comparison can be exact, since equal degrees turn into equal radians. It is made each
    // time, so a locked twist is freed again when the limits part.
    joint->setMotion(PxD6Axis::eTWIST, pair.upper == pair.lower ? PxD6Motion::eLOCKED : PxD6Motion::eLIMITED);
}

void CharacterJoint::SetTwistLimitSpring(const SoftJointLimitSpring& spring)
{
    Store(m_TwistLimitSpring, ClampLimitSpring(spring));
    auto* joint = GetUsableJoint<PxD6Joint>();
    if (!joint)
        return;
    PxJointAngularLimitPair pair = joint->getTwistLimit();
    pair.stiffness = m_TwistLimitSpring.spring;
    pair.damping = m_TwistLimitSpring.damper;
    pair.contactDistance = GetAngularContactDistance(pair.restitution, ToRadians(m_LowTwistLimit.contactDistance),
                                                     pair.upper - pair.lower);
    joint->setTwistLimit(pair);
}

// --- Swing ---

void CharacterJoint::SetSwing1Limit(const SoftJointLimit& limit)
{
    Store(m_Swing1Limit, ClampSwingLimit(limit));
    ApplySwingLimit(m_Swing1Limit, &PxJointLimitCone::yAngle, PxD6Axis::eSWING1);
}

void CharacterJoint::SetSwing2Limit(const SoftJointLimit& limit)
{
    Store(m_Swing2Limit, ClampSwingLimit(limit));
    ApplySwingLimit(m_Swing2Limit, &PxJointLimitCone::zAngle, PxD6Axis::eSWING2);
}

void CharacterJoint::ApplySwingLimit(const SoftJointLimit& limit, float PxJointLimitCone::*side, PxD6Axis::Enum axis)
{
    auto* joint = GetUsableJoint<PxD6Joint>();
    if (!joint)
        return;
    // Reading the cone first keeps the angle of the other swing and the spring.
    PxJointLimitCone cone = joint->getSwingLimit();
    cone.*side = GetConeAngle(limit);
    cone.restitution = limit.bounciness;
    // The contact distance has to suit both swings, so the narrower angle counts.
    cone.contactDistance = GetAngularContactDistance(limit.bounciness, ToRadians(limit.contactDistance),
                                                     std::min(cone.yAngle, cone.zAngle));
    joint->setSwingLimit(cone);
    // Judged by this swing's own limit: 0 locks this axis and leaves the motion of the other
    // alone.
    joint->setMotion(axis, limit.limit == 0 ? PxD6Motion::eLOCKED : PxD6Motion::eLIMITED);
}

void CharacterJoint::SetSwingLimitSpring(const SoftJointLimitSpring& spring)
{
    Store(m_SwingLimitSpring, ClampLimitSpring(spring));
    auto* joint = GetUsableJoint<PxD6Joint>();
    if (!joint)
        return;
    // Only stiffness and damping change; angles, bounciness and contact distance are written back
    // as they were read.
    PxJointLimitCone cone = joint->getSwingLimit();
    cone.stiffness = m_SwingLimitSpring.spring;
    cone.damping = m_SwingLimitSpring.damper;
    joint->setSwingLimit(cone);
}

// --- Projection ---

void CharacterJoint::SetEnableProjection(bool enable)
{
    Store(m_EnableProjection, enable);
    ApplyProjection();
}

void CharacterJoint::SetProjectionDistance(float distance)
{
    Store(m_ProjectionDistance, ClampJointSetting(distance, 0, kLargestFloat));
    ApplyProjection();
}

void CharacterJoint::SetProjectionAngle(float angle)
{
    // In degrees, and no more than half a turn.
    Store(m_ProjectionAngle, ClampJointSetting(angle, 0, 180));
    ApplyProjection();
}

void CharacterJoint::ApplyProjection()
{
    // All three settings go together, so a distance or an angle that was set while projection was
    // off counts as soon as it is switched on.
    if (auto* joint = GetUsableJoint<PxD6Joint>())
        ApplyJointProjection(*joint, m_EnableProjection, m_ProjectionDistance, m_ProjectionAngle);
}
