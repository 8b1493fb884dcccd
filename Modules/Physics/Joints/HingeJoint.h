#pragma once

#include "Modules/Physics/Joints/Joint.h"
#include "Modules/Physics/Joints/JointSettings.h"

/// A door, a wheel or a pendulum: both bodies turn about the axis of the joint, and no other way.
///
///     hinge.SetLimits({.min = 0, .max = 90});
///     hinge.SetUseLimits(true);
///
/// A motor turns it at a speed, or else a spring pulls it to an angle. All angles are in degrees, and count from where
/// the bodies were when they were connected, or switched on.
class HingeJoint final : public Joint
{
    DECLARE_NATIVE_CLASS(HingeJoint, Joint, 59)
    DECLARE_OBJECT_TRANSFER()

public:
    using Joint::Joint;

    void CheckConsistency() override;
    void Reset() override;
    void Create() override;

    const JointMotor& GetMotor() const { return m_Motor; }
    void SetMotor(const JointMotor& motor);
    const JointLimits& GetLimits() const { return m_Limits; }
    void SetLimits(const JointLimits& limits); ///< in either order
    const JointSpring& GetSpring() const { return m_Spring; }
    void SetSpring(const JointSpring& spring);
    bool GetUseMotor() const { return m_UseMotor; }
    void SetUseMotor(bool use);
    bool GetUseLimits() const { return m_UseLimits; }
    void SetUseLimits(bool use);
    /// Whether limits may lie as far as 357 degrees away, instead of 177.
    bool GetExtendedLimits() const { return m_ExtendedLimits; }
    void SetExtendedLimits(bool extended);
    bool GetUseSpring() const { return m_UseSpring; }
    void SetUseSpring(bool use); ///< waits while there is a motor
    bool GetUseAcceleration() const { return m_UseAcceleration; }
    void SetUseAcceleration(bool use); ///< the spring pulls heavy bodies as fast as light ones

    // Both are 0 while there is no joint in PhysX.
    float GetAngle() const;    ///< above -180, up to 180
    float GetVelocity() const; ///< per second

private:
    bool IsSpringInUse() const { return m_UseSpring && !m_UseMotor; }
    void MotorOrSpringChanged();

    PxJoint* CreatePhysXJoint(const Actors& actors) override;
    void ApplySettings() override;
    bool LocksTurns() const override { return true; }
    void ApplyLimits();
    void ApplyMotor();
    void ApplySpring();

    Quaternionf m_RestRotation = Quaternionf::kIdentity; // of the connected body, as the own one saw it
    JointLimits m_Limits;
    JointSpring m_Spring;
    JointMotor m_Motor;
    bool m_UseLimits = false;
    bool m_ExtendedLimits = false;
    bool m_UseMotor = false;
    bool m_UseSpring = false;
    bool m_UseAcceleration = false;
};
