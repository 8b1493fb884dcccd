#pragma once

#include "Modules/Physics2D/Joints/AnchoredJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsFixedJoint2D.h"

struct FixedSettings2D
{
    void Limit();
    bool operator==(const FixedSettings2D&) const = default;

    float dampingRatio = 0;
    float frequency = 0; ///< above 0, the joint gives way a little, as a spring does
};

/// Glues its body to the other one.
class FixedJoint2D final : public JointWithSettings2D<AnchoredJoint2D, FixedSettings2D>
{
    DECLARE_NATIVE_CLASS(FixedJoint2D, AnchoredJoint2D, 255)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    /// The angle in degrees.
    float GetReferenceAngle() const;
    void DestroyJoint(bool haveBodiesChanged) override;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;

private:
    ReferenceAngle2D m_ReferenceAngle;
};

struct FrictionSettings2D
{
    void Limit();
    bool operator==(const FrictionSettings2D&) const = default;

    float maxForce = 1;
    float maxTorque = 1;
};

/// Brakes its body against the other one.
class FrictionJoint2D final : public JointWithSettings2D<AnchoredJoint2D, FrictionSettings2D>
{
    DECLARE_NATIVE_CLASS(FrictionJoint2D, AnchoredJoint2D, 256)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;
};
