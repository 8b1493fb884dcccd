#pragma once

#include "Modules/Physics/Joints/Joint.h"
#include "Modules/Physics/Joints/JointSettings.h"

/// A shoulder or a hip of a rag doll: a limb that twists about the axis, and swings within a cone around it. Angles are
/// in degrees.
class CharacterJoint final : public Joint
{
    DECLARE_NATIVE_CLASS(CharacterJoint, Joint, 144)
    DECLARE_OBJECT_TRANSFER()

public:
    using Joint::Joint;

    void CheckConsistency() override;
    void Reset() override;

    const Vector3f& GetSwingAxis() const { return m_SwingAxis; }
    void SetSwingAxis(const Vector3f& axis); ///< of the first swing; the second is normal to both axes

    // The low limit never gets above the high one.
    const SoftJointLimit& GetLowTwistLimit() const { return m_LowTwistLimit; }
    void SetLowTwistLimit(const SoftJointLimit& limit);
    const SoftJointLimit& GetHighTwistLimit() const { return m_HighTwistLimit; }
    void SetHighTwistLimit(const SoftJointLimit& limit);
    const SoftJointLimitSpring& GetTwistLimitSpring() const { return m_TwistLimitSpring; }
    void SetTwistLimitSpring(const SoftJointLimitSpring& spring);

    // How far the limb swings to either side. 0 locks the joint that way.
    const SoftJointLimit& GetSwing1Limit() const { return m_Swing1Limit; }
    void SetSwing1Limit(const SoftJointLimit& limit);
    const SoftJointLimit& GetSwing2Limit() const { return m_Swing2Limit; }
    void SetSwing2Limit(const SoftJointLimit& limit);
    const SoftJointLimitSpring& GetSwingLimitSpring() const { return m_SwingLimitSpring; }
    void SetSwingLimitSpring(const SoftJointLimitSpring& spring);

    /// Whether bodies are put right when they are further apart, or turned further, than the limits below.
    bool GetEnableProjection() const { return m_EnableProjection; }
    void SetEnableProjection(bool enable);
    float GetProjectionDistance() const { return m_ProjectionDistance; }
    void SetProjectionDistance(float distance);
    float GetProjectionAngle() const { return m_ProjectionAngle; }
    void SetProjectionAngle(float angle);

private:
    PxJoint* CreatePhysXJoint(const Actors& actors) override;
    void ApplySettings() override;
    WorldFrame CalculateWorldFrame() const override { return MakeWorldFrame(m_SwingAxis); }
    void ApplyTwistLimit(const SoftJointLimit& limit, float PxJointAngularLimitPair::*side);
    void ApplySwingLimit(const SoftJointLimit& limit, float PxJointLimitCone::*side, PxD6Axis::Enum axis);
    void ApplyProjection();

    Vector3f m_SwingAxis = Vector3f::kYAxis;
    SoftJointLimitSpring m_TwistLimitSpring;
    SoftJointLimit m_LowTwistLimit;
    SoftJointLimit m_HighTwistLimit;
    SoftJointLimitSpring m_SwingLimitSpring;
    SoftJointLimit m_Swing1Limit;
    SoftJointLimit m_Swing2Limit;
    bool m_EnableProjection = false;
    float m_ProjectionDistance = 0;
    float m_ProjectionAngle = 0;
};
