#pragma once

#include "Modules/Physics2D/Joints/AnchoredJoint2D.h"
#include "Modules/Physics2D/Joints/JointMotor2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsWheelJoint2D.h"

/// The spring of a wheel. Scripts have the same struct.
struct JointSuspension2D
{
    static const char* GetTypeString() { return "JointSuspension2D"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_DampingRatio, "m_DampingRatio");
        transfer.Transfer(m_Frequency, "m_Frequency");
        transfer.Transfer(m_Angle, "m_Angle");
    }
    bool operator==(const JointSuspension2D&) const = default;

    float m_DampingRatio = 0.7F;
    float m_Frequency = 2;
    float m_Angle = 90; ///< of the line along which the wheel moves, in degrees
};

struct WheelSettings2D
{
    static constexpr bool kMayExceedLimits = true; ///< until they are loaded the next time
    void Limit();
    bool operator==(const WheelSettings2D&) const = default;

    JointSuspension2D suspension;
    bool useMotor = false;
    JointMotor2D motor;
};

/// Makes a wheel of the connected body: it turns freely, or driven by a motor, and springs along a line of the own one.
///
/// Both anchors are as they are stored: it never finds out the connected one by itself.
class WheelJoint2D final : public JointWithSettings2D<AnchoredJoint2D, WheelSettings2D>
{
    DECLARE_NATIVE_CLASS(WheelJoint2D, AnchoredJoint2D, 235)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    /// The joint in the solver, for its translation, angle and speeds.
    const PhysicsWheelJoint2D* GetWheel() const { return GetJoint<PhysicsWheelJoint2D>(); }

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;
    bool MustRebuild(const Settings& old) const override { return old.suspension != m_Settings.suspension; }
};
