#pragma once

#include "Modules/Physics/Joints/Joint.h"

/// Keeps the anchors of two bodies between two distances, with a spring.
class SpringJoint final : public Joint
{
    DECLARE_NATIVE_CLASS(SpringJoint, Joint, 145)
    DECLARE_OBJECT_TRANSFER()

public:
    using Joint::Joint;

    void CheckConsistency() override;
    void Reset() override;

    float GetSpring() const { return m_Spring; }
    void SetSpring(float spring);
    float GetDamper() const { return m_Damper; }
    void SetDamper(float damper);
    // Either may be the larger one.
    float GetMinDistance() const { return m_MinDistance; }
    void SetMinDistance(float distance);
    float GetMaxDistance() const { return m_MaxDistance; }
    void SetMaxDistance(float distance);
    /// How much longer than allowed the way between the anchors may be before the spring acts.
    float GetTolerance() const { return m_Tolerance; }
    void SetTolerance(float tolerance);

private:
    PxJoint* CreatePhysXJoint(const Actors& actors) override;
    void ApplySettings() override;
    void Set(float& setting, float value);

    float m_MinDistance = 0;
    float m_MaxDistance = 0;
    float m_Spring = 10;
    float m_Damper = 0.2F;
    float m_Tolerance = 0.025F;
};
