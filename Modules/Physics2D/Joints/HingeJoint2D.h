#pragma once

#include "Modules/Physics2D/Joints/AnchoredJoint2D.h"
#include "Modules/Physics2D/Joints/JointMotor2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsHingeJoint2D.h"

struct JointAngleLimits2D
{
    static const char* GetTypeString() { return "JointAngleLimits2D"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_LowerAngle, "m_LowerAngle");
        transfer.Transfer(m_UpperAngle, "m_UpperAngle");
    }
    bool operator==(const JointAngleLimits2D&) const = default;

    float m_LowerAngle = 0; ///< in degrees, in any order
    float m_UpperAngle = 359;
};

struct HingeSettings2D
{
    void Limit();
    bool operator==(const HingeSettings2D&) const = default;

    bool useMotor = false;
    JointMotor2D motor;
    bool useLimits = false;
    JointAngleLimits2D limits;
};

/// Lets its body turn about a point of the other one, as a door does: within limits, and driven by a motor.
class HingeJoint2D final : public JointWithSettings2D<AnchoredJoint2D, HingeSettings2D>
{
    DECLARE_NATIVE_CLASS(HingeJoint2D, AnchoredJoint2D, 233)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    /// The joint in the solver, for its angle and speed.
    const PhysicsHingeJoint2D* GetHinge() const { return GetJoint<PhysicsHingeJoint2D>(); }
    void DestroyJoint(bool haveBodiesChanged) override;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;

private:
    ReferenceAngle2D m_ReferenceAngle;
};
