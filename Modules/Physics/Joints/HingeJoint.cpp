#include "Modules/Physics/Joints/HingeJoint.h"

#include "Modules/Physics/Joints/JointLimitsPhysX.h"
#include "Modules/Physics/Joints/JointTransfer.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Math/Angles.h"

// PhysX has a joint for hinges, which has no spring. With a spring, the hinge is a joint for general use, in which
// all but one axis are locked. Both count angles the other way round.

REGISTER_NATIVE_CLASS(HingeJoint, "Physics")

template <class TransferFunction>
void HingeJoint::Transfer(TransferFunction& transfer)
{
    TransferConnections(transfer);
    TransferAnchors(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_UseSpring, "m_UseSpring");
    transfer.Align();
    transfer.Transfer(m_Spring, "m_Spring");
    transfer.Transfer(m_UseMotor, "m_UseMotor");
    transfer.Align();
    transfer.Transfer(m_Motor, "m_Motor");
    transfer.Transfer(m_UseLimits, "m_UseLimits");
    transfer.Transfer(m_ExtendedLimits, "m_ExtendedLimits", kMetaNotAnimatable);
    transfer.Transfer(m_UseAcceleration, "m_UseAcceleration");
    transfer.Align();
    transfer.Transfer(m_Limits, "m_Limits");
    TransferCommonSettings(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(HingeJoint)

namespace
{
JointMotor Clamp(const JointMotor& motor)
{
    return {ClampJointSetting(motor.targetVelocity, -kLargestJointSetting), ClampJointSetting(motor.force),
            motor.freeSpin};
}

JointSpring Clamp(const JointSpring& spring)
{
    return {ClampStiffness(spring.spring), ClampStiffness(spring.damper),
            ClampJointSetting(spring.targetPosition, -180, 180)};
}

/// Clamps the limits. Fields that only old data have stay as they were.
JointLimits Clamp(const JointLimits& limits, const JointLimits& before)
{
    const float first = ClampJointSetting(limits.min, -kLargestJointSetting);
    const float second = ClampJointSetting(limits.max, -kLargestJointSetting);
    return {std::min(first, second),
            std::max(first, second),
            ClampJointSetting(limits.bounciness),
            ClampJointSetting(limits.bounceMinVelocity),
            ClampJointSetting(limits.contactDistance),
            before.minBounce,
            before.maxBounce};
}
} // namespace

void HingeJoint::CheckConsistency()
{
    Super::CheckConsistency();
    m_Motor = Clamp(m_Motor);
    m_Limits = Clamp(m_Limits, m_Limits);
    m_Spring = Clamp(m_Spring);
}

void HingeJoint::Reset()
{
    Super::Reset();
    m_Limits = {};
    m_Spring = {};
    m_Motor = {};
    m_UseLimits = m_ExtendedLimits = m_UseMotor = m_UseSpring = m_UseAcceleration = false;
}

// --- Life ---

static Quaternionf GetRotation(const PxRigidActor* actor)
{
    return actor ? FromPx(actor->getGlobalPose().q) : Quaternionf::kIdentity;
}

/// Always makes a new joint in PhysX.
void HingeJoint::Create()
{
    const Actors actors = PrepareActors();
    if (actors == Actors())
        return ReleasePhysXJoint();
    ReplacePhysXJoint(actors);
    ApplySettings();
    ApplyCommonSettings();
    ConnectActors(actors);
    WakeJointActors();
    m_RestRotation = Conjugate(GetRotation(actors.first)) * GetRotation(actors.second);
}

PxJoint* HingeJoint::CreatePhysXJoint(const Actors& actors)
{
    const PxTransform identity(PxIdentity);
    if (!IsSpringInUse())
        return PxRevoluteJointCreate(*GetPhysicsSDK(), actors.first, identity, actors.second, identity);
    return PxD6JointCreate(*GetPhysicsSDK(), actors.first, identity, actors.second, identity); // all axes are locked
}

void HingeJoint::ApplySettings()
{
    ApplyLimits();
    ApplyMotor();
    ApplySpring();
}

/// A joint in PhysX has either a motor or a spring. Without both, it stays what it is.
void HingeJoint::MotorOrSpringChanged()
{
    const PxJoint* joint = GetUsableJoint();
    if (!joint || !joint->getScene()) // a hinge without its post is rebuilt when the post is back
        return;
    if (m_UseMotor != IsSpringInUse() && IsSpringInUse() != bool(GetUsableJoint<PxD6Joint>()))
    {
        ReplacePhysXJoint(GetActors());
        ApplyCommonSettings();
    }
    ApplySettings();
}

// --- Settings ---

void HingeJoint::SetMotor(const JointMotor& motor)
{
    Store(m_Motor, Clamp(motor));
    ApplyMotor();
}

void HingeJoint::SetUseMotor(bool use)
{
    Store(m_UseMotor, use);
    MotorOrSpringChanged();
}

void HingeJoint::ApplyMotor()
{
    auto* joint = GetUsableJoint<PxRevoluteJoint>();
    if (!joint)
        return;
    joint->setDriveVelocity(ToRadians(-m_Motor.targetVelocity));
    joint->setDriveForceLimit(m_Motor.force);
    joint->setRevoluteJointFlag(PxRevoluteJointFlag::eDRIVE_FREESPIN, m_Motor.freeSpin != 0);
    joint->setRevoluteJointFlag(PxRevoluteJointFlag::eDRIVE_ENABLED, m_UseMotor);
    WakeJointActors();
}

void HingeJoint::SetLimits(const JointLimits& limits)
{
    Store(m_Limits, Clamp(limits, m_Limits));
    ApplyLimits();
}

void HingeJoint::SetUseLimits(bool use)
{
    Store(m_UseLimits, use);
    ApplyLimits();
}

void HingeJoint::SetExtendedLimits(bool extended)
{
    Store(m_ExtendedLimits, extended);
    ApplyLimits();
}

void HingeJoint::ApplyLimits()
{
    PxJoint* joint = GetUsableJoint();
    if (!joint)
        return;
    joint->setConstraintFlag(PxConstraintFlag::eENABLE_EXTENDED_LIMITS, m_ExtendedLimits);
    const float furthest = m_ExtendedLimits ? 357 : 177;
    PxJointAngularLimitPair limits(ToRadians(std::clamp(-m_Limits.max, -furthest, furthest)),
                                   ToRadians(std::clamp(-m_Limits.min, -furthest, furthest)));
    limits.restitution = m_Limits.bounciness;
    limits.bounceThreshold = m_Limits.bounceMinVelocity;
    limits.contactDistance = GetFittingContactDistance(m_Limits.bounciness, ToRadians(m_Limits.contactDistance),
                                                       limits.upper - limits.lower);
    if (auto* revolute = joint->is<PxRevoluteJoint>())
    {
        revolute->setLimit(limits);
        revolute->setRevoluteJointFlag(PxRevoluteJointFlag::eLIMIT_ENABLED, m_UseLimits);
    }
    else if (auto* d6 = joint->is<PxD6Joint>())
    {
        const PxD6Motion::Enum limited = limits.upper == limits.lower ? PxD6Motion::eLOCKED : PxD6Motion::eLIMITED;
        d6->setTwistLimit(limits);
        d6->setMotion(PxD6Axis::eTWIST, m_UseLimits ? limited : PxD6Motion::eFREE);
    }
    WakeJointActors();
}

void HingeJoint::SetSpring(const JointSpring& spring)
{
    Store(m_Spring, Clamp(spring));
    ApplySpring();
}

void HingeJoint::SetUseSpring(bool use)
{
    Store(m_UseSpring, use);
    MotorOrSpringChanged();
}

void HingeJoint::SetUseAcceleration(bool use)
{
    Store(m_UseAcceleration, use);
    ApplySpring();
}

void HingeJoint::ApplySpring()
{
    auto* joint = GetUsableJoint<PxD6Joint>();
    if (!joint)
        return;
    if (IsSpringInUse())
    {
        joint->setDrive(PxD6Drive::eTWIST,
                        PxD6JointDrive(m_Spring.spring, m_Spring.damper, kLargestFloat, m_UseAcceleration));
        joint->setDrivePosition(PxTransform(PxQuat(ToRadians(-m_Spring.targetPosition), PxVec3(1, 0, 0))));
    }
    else
    {
        joint->setDrive(PxD6Drive::eTWIST, PxD6JointDrive(0, 0, kLargestFloat));
    }
    WakeJointActors();
}

// --- Measures ---

float HingeJoint::GetAngle() const
{
    const Actors actors = GetActors();
    if (!actors.first)
        return 0;
    const Quaternionf own = GetRotation(actors.first);
    const Quaternionf turn = own * m_RestRotation * Conjugate(GetRotation(actors.second));
    const Vector3f axis(turn.x, turn.y, turn.z);
    const float length = Magnitude(axis);
    if (length < 1e-8F)
        return 0;
    float angle = std::abs(turn.w) < 1e-8F ? 180 : 2 * std::atan2(length, turn.w) * 180 / kPi;
    if (Dot(axis, RotateVectorByQuat(own, GetAxisOfBody())) < 0)
        angle = 360 - angle;
    return angle > 180 ? angle - 360 : angle;
}

float HingeJoint::GetVelocity() const
{
    const Actors actors = GetActors();
    if (!actors.first)
        return 0;
    const auto getVelocity = [](const PxRigidActor* actor)
    {
        const PxRigidBody* body = actor ? actor->is<PxRigidBody>() : nullptr;
        return body ? FromPx(body->getAngularVelocity()) : Vector3f::kZero;
    };
    const Vector3f axis = RotateVectorByQuat(FromPx(actors.first->getGlobalPose().q), GetAxisOfBody());
    return Dot(getVelocity(actors.first) - getVelocity(actors.second), axis) * 180 / kPi;
}
