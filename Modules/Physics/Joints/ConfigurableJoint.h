#pragma once

#include "Modules/Physics/Joints/Joint.h"
#include "Modules/Physics/Joints/JointSettings.h"

/// The freedom of bodies to move one way. Data and scripts know it by number.
enum ConfigurableJointMotion : int32_t
{
    kMotionLocked = 0,
    kMotionLimited = 1,
    kMotionFree = 2
};

/// Whether both bodies are put right when they are further apart than a joint allows.
enum JointProjectionMode : int32_t
{
    kJointProjectionOff,
    kJointProjectionOn
};

/// What drives the rotation.
enum RotationDriveMode : int32_t
{
    kDriveTwistAndSwing,
    kDriveSlerp ///< the shortest way to the target
};

/// The settings of each way to move. x, y and z are the ways along the axis of the joint, along its second axis, and
/// along what is normal to both; the angular ones turn about them. Angles are in degrees.
struct ConfigurableJointSettings
{
    ConfigurableJointMotion xMotion = kMotionFree;
    ConfigurableJointMotion yMotion = kMotionFree;
    ConfigurableJointMotion zMotion = kMotionFree;
    ConfigurableJointMotion angularXMotion = kMotionFree;
    ConfigurableJointMotion angularYMotion = kMotionFree;
    ConfigurableJointMotion angularZMotion = kMotionFree;

    // A limit of 0 locks a limited motion, and so do two equal ones.
    SoftJointLimitSpring linearLimitSpring;
    SoftJointLimit linearLimit; ///< how far away, whatever the way
    SoftJointLimitSpring angularXLimitSpring;
    SoftJointLimit lowAngularXLimit;
    SoftJointLimit highAngularXLimit;
    SoftJointLimitSpring angularYZLimitSpring;
    SoftJointLimit angularYLimit; ///< to either side, like the next
    SoftJointLimit angularZLimit;

    JointDrive xDrive;
    JointDrive yDrive;
    JointDrive zDrive;
    int32_t rotationDriveMode = kDriveTwistAndSwing; ///< any other number counts as kDriveSlerp
    JointDrive angularXDrive;
    JointDrive angularYZDrive;
    JointDrive slerpDrive;

    int32_t projectionMode = kJointProjectionOff;
    float projectionDistance = 0.1F;
    float projectionAngle = 180;
};

/// Any joint that there can be: each way to move or to turn is locked, limited or free, and may be driven to a target.
///
///     using S = ConfigurableJointSettings;
///     joint.SetMotion(&S::xMotion, kMotionLimited);
///     joint.SetLinearLimit({.limit = 2});
///     joint.SetDrive(&S::xDrive, {.positionSpring = 100, .positionDamper = 10});
///     joint.SetTargetPosition({1, 0, 0});
///
/// A new one holds nothing. What is out of range is put right.
class ConfigurableJoint final : public Joint
{
    DECLARE_NATIVE_CLASS(ConfigurableJoint, Joint, 153)
    DECLARE_OBJECT_TRANSFER()

public:
    using Settings = ConfigurableJointSettings;
    using Joint::Joint;

    void CheckConsistency() override;
    void Reset() override;

    const Settings& GetSettings() const { return m_Settings; }
    void SetMotion(ConfigurableJointMotion Settings::*which, ConfigurableJointMotion motion);
    void SetLimitSpring(SoftJointLimitSpring Settings::*which, const SoftJointLimitSpring& spring);
    void SetLinearLimit(const SoftJointLimit& limit);
    void SetLowAngularXLimit(const SoftJointLimit& limit); ///< never gets above the high one
    void SetHighAngularXLimit(const SoftJointLimit& limit);
    void SetAngularYLimit(const SoftJointLimit& limit);
    void SetAngularZLimit(const SoftJointLimit& limit);
    void SetDrive(JointDrive Settings::*which, const JointDrive& drive);
    void SetRotationDriveMode(int32_t mode);
    void SetProjectionMode(int32_t mode);
    void SetProjectionDistance(float distance);
    void SetProjectionAngle(float angle);

    // --- Where the drives want to have the body, and how fast: in the frame of the joint ---

    const Vector3f& GetTargetPosition() const { return m_TargetPosition; }
    void SetTargetPosition(const Vector3f& position);
    const Quaternionf& GetTargetRotation() const { return m_TargetRotation; }
    void SetTargetRotation(const Quaternionf& rotation);
    const Vector3f& GetTargetVelocity() const { return m_TargetVelocity; }
    void SetTargetVelocity(const Vector3f& velocity);
    const Vector3f& GetTargetAngularVelocity() const { return m_TargetAngularVelocity; }
    void SetTargetAngularVelocity(const Vector3f& velocity);

    // --- Frames ---

    const Vector3f& GetSecondaryAxis() const { return m_SecondaryAxis; }
    void SetSecondaryAxis(const Vector3f& axis);
    /// Whether both axes are those of the world, instead of the transform's.
    bool GetConfiguredInWorldSpace() const { return m_ConfiguredInWorldSpace; }
    void SetConfiguredInWorldSpace(bool inWorldSpace);
    /// Whether the connected body is the one that is limited and driven, as the own one sees it.
    bool GetSwapBodies() const { return m_SwapBodies; }
    void SetSwapBodies(bool swap);

private:
    template <class T>
    void Set(T& setting, const T& value);

    PxJoint* CreatePhysXJoint(const Actors& actors) override;
    void ApplySettings() override;
    void ApplyMotionsAndLimits(PxD6Joint& joint) const;
    void ApplyDrives(PxD6Joint& joint) const;
    void ApplyTargets();
    WorldFrame CalculateWorldFrame() const override;
    bool AreBodiesSwapped() const override { return m_SwapBodies; }
    bool LocksTurns() const override;

    Settings m_Settings;
    bool m_ConfiguredInWorldSpace = false;
    bool m_SwapBodies = false;
    Vector3f m_TargetPosition = Vector3f::kZero;
    Quaternionf m_TargetRotation = Quaternionf::kIdentity;
    Vector3f m_TargetVelocity = Vector3f::kZero;
    Vector3f m_TargetAngularVelocity = Vector3f::kZero;
    Vector3f m_SecondaryAxis = Vector3f::kYAxis;
};
