#pragma once

#include "Modules/Physics2D/Joints/AnchoredJoint2D.h"
#include "Modules/Physics2D/Joints/JointMotor2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsSliderJoint2D.h"

struct JointTranslationLimits2D
{
    static const char* GetTypeString() { return "JointTranslationLimits2D"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_LowerTranslation, "m_LowerTranslation");
        transfer.Transfer(m_UpperTranslation, "m_UpperTranslation");
    }
    bool operator==(const JointTranslationLimits2D&) const = default;

    float m_LowerTranslation = 0;
    float m_UpperTranslation = 0; ///< at least the lower one
};

struct SliderSettings2D
{
    void Limit();
    bool operator==(const SliderSettings2D&) const = default;

    bool autoConfigureAngle = true; ///< the line runs through both anchors when the joint is built
    float angle = 0;                ///< of the line, in degrees
    bool useMotor = false;
    JointMotor2D motor;
    bool useLimits = false;
    JointTranslationLimits2D limits;
};

/// Lets its body slide along a line of the other one without turning: within limits, and driven by a motor.
class SliderJoint2D final : public JointWithSettings2D<AnchoredJoint2D, SliderSettings2D>
{
    DECLARE_NATIVE_CLASS(SliderJoint2D, AnchoredJoint2D, 234)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    void Reset() override;
    /// The joint in the solver, for its translation and speed.
    const PhysicsSliderJoint2D* GetSlider() const { return GetJoint<PhysicsSliderJoint2D>(); }
    void DestroyJoint(bool haveBodiesChanged) override;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;
    bool MustRebuild(const Settings& old) const override { return old.angle != m_Settings.angle; }
    bool AreBodiesToMeasure() const override { return true; }

private:
    ReferenceAngle2D m_ReferenceAngle;
};
