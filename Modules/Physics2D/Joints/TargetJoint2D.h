#pragma once

#include "Modules/Physics2D/Joints/Joint2D.h"

struct TargetSettings2D
{
    void Limit();
    bool operator==(const TargetSettings2D&) const = default;

    Vector2f anchor = Vector2f::kZero; ///< of the game object, before its scale
    Vector2f target = Vector2f::kZero; ///< in the world
    bool autoConfigureTarget = true;   ///< where the game object is when the joint is built
    float maxForce = 10000;
    float dampingRatio = 1;
    float frequency = 5;
};

/// Pulls a point of its body to a place in the world, as if somebody dragged it there.
class TargetJoint2D final : public JointWithSettings2D<Joint2D, TargetSettings2D>
{
    DECLARE_NATIVE_CLASS(TargetJoint2D, Joint2D, 257)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    void CheckConsistency() override;
    void ResetFromComponents() override;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;
    bool HasConnectedBody() const override { return false; }
    bool MustRebuild(const Settings& old) const override { return old.anchor != m_Settings.anchor; }
};
