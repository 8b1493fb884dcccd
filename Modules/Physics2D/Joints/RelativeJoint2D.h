#pragma once

#include "Modules/Physics2D/Joints/Joint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsRelativeJoint2D.h"

struct RelativeSettings2D
{
    void Limit();
    bool operator==(const RelativeSettings2D&) const = default;

    float maxForce = 10000;
    float maxTorque = 10000;
    float correctionScale = 0.3F;            ///< the part of the way that one step makes
    bool autoConfigureOffset = true;         ///< takes the offsets that there are when the joint is built
    Vector2f linearOffset = Vector2f::kZero; ///< the other body's place, seen from its own
    float angularOffset = 0;                 ///< in degrees
};

/// Drives its body to a place beside the other one, with no more than a given force.
class RelativeJoint2D final : public JointWithSettings2D<Joint2D, RelativeSettings2D>
{
    DECLARE_NATIVE_CLASS(RelativeJoint2D, Joint2D, 254)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    void CheckConsistency() override;
    /// The place at which its body should be.
    Vector2f GetTarget() const;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;
};
