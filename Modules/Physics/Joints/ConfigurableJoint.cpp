/*
 * Keeps the settings of a joint whose six axes can each be locked, limited or free, and hands them
 * to a PhysX D6 joint. Motions, limits, drives and projection go through Set, which stores one
 * value and applies them all again, because they depend on one another. Targets take a shorter way
 * through ApplyTargets, which also wakes the bodies. Changes of the axes go through the frame
 * instead, and two flags have an active joint made anew. Without a usable joint, values are only
 * stored.
 */
#include "Modules/Physics/Joints/ConfigurableJoint.h"

#include "Modules/Physics/Joints/JointLimitsPhysX.h"
#include "Modules/Physics/Joints/JointTransfer.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Serialize/TransferEnum.h"

REGISTER_NATIVE_CLASS(ConfigurableJoint, "Physics")

template <class TransferFunction>
void ConfigurableJoint::Transfer(TransferFunction& transfer)
{
    TransferConnections(transfer);
    TransferAnchors(transfer);
    transfer.SetVersion(3);
    Settings& s = m_Settings;
    // Only data up to version 1 has the springs inside its limits. Version 2 is read just like 3,
    // and writing never takes the old way.
    const bool isOld = TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1);
    const auto transferSpring = [&](SoftJointLimitSpring& spring, const char* name)
    {
        if (isOld)
            spring = {}; // comes with the limits
        else
            transfer.Transfer(spring, name);
    };
    // Old limits bring their spring along and put it into the one passed here.
    const auto transferLimit = [&](SoftJointLimit& limit, SoftJointLimitSpring& spring, const char* name)
    {
        if (isOld)
            TransferOldLimit(transfer, limit, spring, name);
        else
            transfer.Transfer(limit, name);
    };

    transfer.Transfer(m_SecondaryAxis, "m_SecondaryAxis");
    TransferEnum(transfer, s.xMotion, "m_XMotion", kMetaNotAnimatable);
    TransferEnum(transfer, s.yMotion, "m_YMotion", kMetaNotAnimatable);
    TransferEnum(transfer, s.zMotion, "m_ZMotion", kMetaNotAnimatable);
    TransferEnum(transfer, s.angularXMotion, "m_AngularXMotion", kMetaNotAnimatable);
    TransferEnum(transfer, s.angularYMotion, "m_AngularYMotion", kMetaNotAnimatable);
    TransferEnum(transfer, s.angularZMotion, "m_AngularZMotion", kMetaNotAnimatable);
    // A spring goes before the limits that share it. With old data this call empties it and the
    // limits then fill it; the other way round, what they brought would be lost.
    transferSpring(s.linearLimitSpring, "m_LinearLimitSpring");
    transferLimit(s.linearLimit, s.linearLimitSpring, "m_LinearLimit");
    transferSpring(s.angularXLimitSpring, "m_AngularXLimitSpring");
    transferLimit(s.lowAngularXLimit, s.angularXLimitSpring, "m_LowAngularXLimit");
    transferLimit(s.highAngularXLimit, s.angularXLimitSpring, "m_HighAngularXLimit");
    transferSpring(s.angularYZLimitSpring, "m_AngularYZLimitSpring");
    transferLimit(s.angularYLimit, s.angularYZLimitSpring, "m_AngularYLimit");
    transferLimit(s.angularZLimit, s.angularYZLimitSpring, "m_AngularZLimit");
    transfer.Transfer(m_TargetPosition, "m_TargetPosition");
    transfer.Transfer(m_TargetVelocity, "m_TargetVelocity");
    transfer.Transfer(s.xDrive, "m_XDrive");
    transfer.Transfer(s.yDrive, "m_YDrive");
    transfer.Transfer(s.zDrive, "m_ZDrive");
    transfer.Transfer(m_TargetRotation, "m_TargetRotation");
    transfer.Transfer(m_TargetAngularVelocity, "m_TargetAngularVelocity");
    transfer.Transfer(s.rotationDriveMode, "m_RotationDriveMode", kMetaNotAnimatable);
    transfer.Transfer(s.angularXDrive, "m_AngularXDrive");
    transfer.Transfer(s.angularYZDrive, "m_AngularYZDrive");
    transfer.Transfer(s.slerpDrive, "m_SlerpDrive");
    transfer.Transfer(s.projectionMode, "m_ProjectionMode", kMetaNotAnimatable);
    transfer.Transfer(s.projectionDistance, "m_ProjectionDistance");
    transfer.Transfer(s.projectionAngle, "m_ProjectionAngle");
    transfer.Transfer(m_ConfiguredInWorldSpace, "m_ConfiguredInWorldSpace");
    transfer.Transfer(m_SwapBodies, "m_SwapBodies");
    // The two flags before this are shorter than what follows.
    transfer.Align();
    TransferCommonSettings(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(ConfigurableJoint)

namespace
{
/// A rotation with a length, or the identity. It is told when the rotation was meant to be something else.
Quaternionf ValidateTargetRotation(const Quaternionf& rotation)
{
    const auto isIdentity = [](const Quaternionf& q)
    {
        // A rotation and its negative turn a body the same way, so both (0, 0, 0, 1) and (0, 0, 0,
        // -1) count as the identity.
        const Quaternionf less = q - Quaternionf::kIdentity, more = q + Quaternionf::kIdentity;
        // These are squared lengths: 1e-10 allows a difference of 1e-5.
        return Dot(less, less) <= 1e-10F || Dot(more, more) <= 1e-10F;
    };
    if (!IsFinite(rotation))
        return Quaternionf::kIdentity;
    // The value is returned as it came, not normalized: (0, 2, 0, 0) keeps its length of 2, and
    // ApplyTargets normalizes it later. But (0, 0, 0, 2) is no identity itself and becomes one
    // when normalized, so it ends in the warning.
    if (isIdentity(rotation) || !isIdentity(NormalizeSafe(rotation)))
        return rotation;
    LogWarning("Warning: Invalid quaternion rotation. Setting quaternion rotation to identity");
    return Quaternionf::kIdentity;
}
} // namespace

void ConfigurableJoint::CheckConsistency()
{
    Super::CheckConsistency();
    Settings& s = m_Settings;
    s.linearLimit = ClampDistanceLimit(s.linearLimit);
    s.lowAngularXLimit = ClampTwistLimit(s.lowAngularXLimit);
    s.highAngularXLimit = ClampTwistLimit(s.highAngularXLimit);
    // Has to follow both clamps, so that the final values are the ones put in order.
    OrderLimits(s.lowAngularXLimit, s.highAngularXLimit);
    s.angularYLimit = ClampSwingLimit(s.angularYLimit);
    s.angularZLimit = ClampSwingLimit(s.angularZLimit);
    for (SoftJointLimitSpring* spring : {&s.linearLimitSpring, &s.angularXLimitSpring, &s.angularYZLimitSpring})
        *spring = ClampLimitSpring(*spring);
    for (JointDrive* drive : {&s.xDrive, &s.yDrive, &s.zDrive, &s.angularXDrive, &s.angularYZDrive, &s.slerpDrive})
        *drive = ClampDrive(*drive);
    s.projectionDistance = ClampJointSetting(s.projectionDistance);
    s.projectionAngle = ClampJointSetting(s.projectionAngle, 0, 180);
    m_TargetPosition = ClampJointSetting(m_TargetPosition);
    m_TargetVelocity = ClampJointSetting(m_TargetVelocity);
    m_TargetAngularVelocity = ClampJointSetting(m_TargetAngularVelocity);
    // Loaded rotations pass the same check as those from SetTargetRotation, so this can log a
    // warning as well.
    m_TargetRotation = ValidateTargetRotation(m_TargetRotation);
}

void ConfigurableJoint::Reset()
{
    Super::Reset();
    // Takes every default from Settings itself, so a new setting there needs no line here.
    m_Settings = {};
    m_ConfiguredInWorldSpace = m_SwapBodies = false;
    m_TargetPosition = m_TargetVelocity = m_TargetAngularVelocity = Vector3f::kZero;
    m_TargetRotation = Quaternionf::kIdentity;
    m_SecondaryAxis = Vector3f::kYAxis;
}

// --- In PhysX ---

PxJoint* ConfigurableJoint::CreatePhysXJoint(const Actors& actors)
{
    // Both frames start as the identity. What the joint does is settled afterwards in
    // ApplySettings.
    const PxTransform identity(PxIdentity);
    return PxD6JointCreate(*GetPhysicsSDK(), actors.first, identity, actors.second, identity);
}

// Passes everything to PhysX again, whichever setting changed. As ApplyTargets is part of it, this
// wakes the bodies too.
void ConfigurableJoint::ApplySettings()
{
    auto* joint = GetUsableJoint<PxD6Joint>();
    if (!joint)
        return;
    ApplyMotionsAndLimits(*joint);
    ApplyDrives(*joint);
    ApplyJointProjection(*joint, m_Settings.projectionMode == kJointProjectionOn, m_Settings.projectionDistance,
                         m_Settings.projectionAngle);
    ApplyTargets();
    ApplyPreprocessing(); // it may have locked a turn
}

bool ConfigurableJoint::LocksTurns() const
{
    const Settings& s = m_Settings;
    // One locked turn is enough, whichever it is.
    return s.angularXMotion == kMotionLocked || s.angularYMotion == kMotionLocked || s.angularZMotion == kMotionLocked;
}

void ConfigurableJoint::ApplyMotionsAndLimits(PxD6Joint& joint) const
{
    const Settings& s = m_Settings;
    // PhysX has no limits without a range.
    const auto setMotion = [&](PxD6Axis::Enum axis, ConfigurableJointMotion motion, bool hasRange)
    { joint.setMotion(axis, PxD6Motion::Enum(motion == kMotionLimited && !hasRange ? kMotionLocked : motion)); };

    // One distance serves x, y and z, so at 0 all those of them that are limited become locked
    // together.
    const bool hasDistance = s.linearLimit.limit != 0;
    setMotion(PxD6Axis::eX, s.xMotion, hasDistance);
    setMotion(PxD6Axis::eY, s.yMotion, hasDistance);
    setMotion(PxD6Axis::eZ, s.zMotion, hasDistance);
    setMotion(PxD6Axis::eTWIST, s.angularXMotion, s.lowAngularXLimit.limit != s.highAngularXLimit.limit);
    setMotion(PxD6Axis::eSWING1, s.angularYMotion, s.angularYLimit.limit != 0);
    setMotion(PxD6Axis::eSWING2, s.angularZMotion, s.angularZLimit.limit != 0);

    // Without a distance the joint may keep an earlier limit, but no axis is limited any more that
    // would use it.
    if (hasDistance)
    {
        PxJointLinearLimit distance(s.linearLimit.limit,
                                    PxSpring(s.linearLimitSpring.spring, s.linearLimitSpring.damper));
        distance.restitution = s.linearLimit.bounciness;
        distance.contactDistance = GetLinearContactDistance(s.linearLimit);
        joint.setDistanceLimit(distance);
    }

    // The cone and the twist below are set whatever the motions are; they matter only for axes
    // that are limited.
    PxJointLimitCone cone(GetConeAngle(s.angularYLimit), GetConeAngle(s.angularZLimit),
                          PxSpring(s.angularYZLimitSpring.spring, s.angularYZLimitSpring.damper));
    // PhysX has one bounciness and one contact distance for the whole cone. Both come from the Y
    // limit, and those of the Z limit are not used here.
    cone.restitution = s.angularYLimit.bounciness;
    cone.bounceThreshold = 0.5F;
    // The narrower of the two angles bounds the contact distance, as it has to suit both swings.
    cone.contactDistance = GetAngularContactDistance(
        s.angularYLimit.bounciness, ToRadians(s.angularYLimit.contactDistance), std::min(cone.yAngle, cone.zAngle));
    joint.setSwingLimit(cone);

    PxJointAngularLimitPair twist(ToRadians(s.lowAngularXLimit.limit), ToRadians(s.highAngularXLimit.limit),
                                  PxSpring(s.angularXLimitSpring.spring, s.angularXLimitSpring.damper));
    // Here, too, one side speaks for both: the low limit gives bounciness and contact distance,
    // the high one only its angle.
    twist.restitution = s.lowAngularXLimit.bounciness;
    twist.bounceThreshold = 0.5F;
    twist.contactDistance = GetFittingContactDistance(
        s.lowAngularXLimit.bounciness, ToRadians(s.lowAngularXLimit.contactDistance), twist.upper - twist.lower);
    joint.setTwistLimit(twist);
}

/// PhysX would go on with a drive that the mode no longer asks for.
void ConfigurableJoint::ApplyDrives(PxD6Joint& joint) const
{
    const Settings& s = m_Settings;
    // Any mode but twist and swing counts as slerp, including numbers that have no name.
    const bool isSlerp = s.rotationDriveMode != kDriveTwistAndSwing;
    joint.setDrive(PxD6Drive::eX, ToPx(s.xDrive));
    joint.setDrive(PxD6Drive::eY, ToPx(s.yDrive));
    joint.setDrive(PxD6Drive::eZ, ToPx(s.zDrive));
    // Either slerp or the pair of twist and swing gets its drive. The rest get an empty one, which
    // replaces what an earlier mode had set.
    joint.setDrive(PxD6Drive::eSLERP, ToPx(isSlerp ? s.slerpDrive : JointDrive()));
    joint.setDrive(PxD6Drive::eTWIST, ToPx(isSlerp ? JointDrive() : s.angularXDrive));
    joint.setDrive(PxD6Drive::eSWING, ToPx(isSlerp ? JointDrive() : s.angularYZDrive));
}

void ConfigurableJoint::ApplyTargets()
{
    auto* joint = GetUsableJoint<PxD6Joint>();
    if (!joint)
        return;
    // PhysX wants a rotation of length 1, and the setting may have another.
    joint->setDrivePosition(ToPx(m_TargetPosition, NormalizeSafe(m_TargetRotation)));
    joint->setDriveVelocity(ToPx(m_TargetVelocity), ToPx(m_TargetAngularVelocity));
    // Sleeping bodies would not move towards a new target.
    WakeJointActors();
}

// --- Settings ---

template <class T>
void ConfigurableJoint::Set(T& setting, const T& value)
{
    Store(setting, value);
    ApplySettings();
}

// One method serves all six axes; the member pointer says which of them is meant.
void ConfigurableJoint::SetMotion(ConfigurableJointMotion Settings::*which, ConfigurableJointMotion motion)
{
    Set(m_Settings.*which, motion);
}

void ConfigurableJoint::SetLimitSpring(SoftJointLimitSpring Settings::*which, const SoftJointLimitSpring& spring)
{
    Set(m_Settings.*which, ClampLimitSpring(spring));
}

void ConfigurableJoint::SetLinearLimit(const SoftJointLimit& limit)
{
    Set(m_Settings.linearLimit, ClampDistanceLimit(limit));
}

void ConfigurableJoint::SetLowAngularXLimit(const SoftJointLimit& limit)
{
    SoftJointLimit low = ClampTwistLimit(limit);
    // The new limit yields to the stored one: with a high limit of 30, a low limit of 50 is stored
    // as 30. ApplyMotionsAndLimits then finds no range and locks a limited twist.
    low.limit = std::min(low.limit, ClampTwistLimit(m_Settings.highAngularXLimit).limit);
    Set(m_Settings.lowAngularXLimit, low);
}

void ConfigurableJoint::SetHighAngularXLimit(const SoftJointLimit& limit)
{
    SoftJointLimit high = ClampTwistLimit(limit);
    // The other way round: a high limit never goes below the stored low one, so 10 becomes 30 when
    // the low limit is 30.
    high.limit = std::max(high.limit, ClampTwistLimit(m_Settings.lowAngularXLimit).limit);
    Set(m_Settings.highAngularXLimit, high);
}

void ConfigurableJoint::SetAngularYLimit(const SoftJointLimit& limit)
{
    Set(m_Settings.angularYLimit, ClampSwingLimit(limit));
}

void ConfigurableJoint::SetAngularZLimit(const SoftJointLimit& limit)
{
    Set(m_Settings.angularZLimit, ClampSwingLimit(limit));
}

void ConfigurableJoint::SetDrive(JointDrive Settings::*which, const JointDrive& drive)
{
    Set(m_Settings.*which, ClampDrive(drive));
}

void ConfigurableJoint::SetRotationDriveMode(int32_t mode)
{
    // The number is stored unchecked, and ApplyDrives decides what it means.
    Set(m_Settings.rotationDriveMode, mode);
}

void ConfigurableJoint::SetProjectionMode(int32_t mode)
{
    // Unchecked as well: ApplySettings projects for kJointProjectionOn and for no other number.
    Set(m_Settings.projectionMode, mode);
}

void ConfigurableJoint::SetProjectionDistance(float distance)
{
    Set(m_Settings.projectionDistance, ClampJointSetting(distance));
}

void ConfigurableJoint::SetProjectionAngle(float angle)
{
    Set(m_Settings.projectionAngle, ClampJointSetting(angle, 0, 180));
}

void ConfigurableJoint::SetTargetPosition(const Vector3f& position)
{
    Store(m_TargetPosition, ClampJointSetting(position));
    // A target touches no limit, motion or drive, so the rest need not be applied again.
    ApplyTargets();
}

void ConfigurableJoint::SetTargetRotation(const Quaternionf& rotation)
{
    // What is stored is the checked rotation, so after a refusal the identity is kept and not the
    // value that was passed.
    Store(m_TargetRotation, ValidateTargetRotation(rotation));
    ApplyTargets();
}

void ConfigurableJoint::SetTargetVelocity(const Vector3f& velocity)
{
    Store(m_TargetVelocity, ClampJointSetting(velocity));
    ApplyTargets();
}

void ConfigurableJoint::SetTargetAngularVelocity(const Vector3f& velocity)
{
    Store(m_TargetAngularVelocity, ClampJointSetting(velocity));
    ApplyTargets();
}

// --- Frames ---

Joint::WorldFrame ConfigurableJoint::CalculateWorldFrame() const
{
    // The flag decides whether the axes are taken as directions in the world or in the body's own
    // space.
    return MakeWorldFrame(m_SecondaryAxis, m_ConfiguredInWorldSpace);
}

void ConfigurableJoint::SetSecondaryAxis(const Vector3f& axis)
{
    // A refused axis leaves both the setting and the joint as they were.
    if (IsRefused(axis))
        return;
    Store(m_SecondaryAxis, axis);
    ApplyFrameChange(kJointRotationsChanged);
}

void ConfigurableJoint::SetConfiguredInWorldSpace(bool inWorldSpace)
{
    // Has to be compared before the new value is stored; afterwards both would be equal.
    const bool doAxesTurn = m_ConfiguredInWorldSpace != inWorldSpace;
    Store(m_ConfiguredInWorldSpace, inWorldSpace);
    // An active joint is made anew even if the flag stays the same.
    if (IsActive())
        Create();
    // Follows Create, so that the change of the axes reaches the new joint and not the one it
    // replaces.
    if (doAxesTurn)
        ApplyFrameChange(kJointRotationsChanged);
}

void ConfigurableJoint::SetSwapBodies(bool swap)
{
    Store(m_SwapBodies, swap);
    // The order of the two actors is given when the PhysX joint is made, so an active joint is
    // made again. An inactive one only remembers the flag.
    if (IsActive())
        Create();
}
