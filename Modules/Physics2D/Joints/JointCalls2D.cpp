#include "Modules/Physics2D/Joints/DistanceJoint2D.h"
#include "Modules/Physics2D/Joints/FixedJoint2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Joints/RelativeJoint2D.h"
#include "Modules/Physics2D/Joints/SliderJoint2D.h"
#include "Modules/Physics2D/Joints/TargetJoint2D.h"
#include "Modules/Physics2D/Joints/WheelJoint2D.h"
#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/SettingCalls2D.h"

#define JOINT "QuarnEngine.Joint2D"
#define ANCHORED "QuarnEngine.AnchoredJoint2D"

namespace
{
/// Reads a value of the solver's joint. It is 0 while there is none.
template <class Joint, auto kFindJoint, auto kGet, bool kIsAngle = false>
void BindMeasure(const char* className, const char* name)
{
    BindProperty<[](Joint& self)
                 {
                     const auto* joint = (self.*kFindJoint)();
                     return joint ? (joint->*kGet)() * (kIsAngle ? kRadiansToDegrees : 1) : 0.0F;
                 }>(className, name);
}

template <class Joint, auto kFindJoint>
void BindLimitState(const char* className)
{
    BindProperty<[](Joint& self)
                 {
                     const auto* joint = (self.*kFindJoint)();
                     return joint ? joint->GetLimitState() : SolverLimitState2D::kInactive;
                 }>(className, "limitState");
}

template <class Joint, auto kFindJoint, auto kGet>
void BindMotorForce(const char* name)
{
    BindInternalCall(name,
                     [](Joint& self, float step)
                     {
                         const auto* joint = (self.*kFindJoint)();
                         return joint && step >= kShortestJointStep2D ? (joint->*kGet)(1 / step) : 0.0F;
                     });
}

void BindBases()
{
    using J = Joint2D;
    BindProperty<&J::GetAttachedRigidbody>(JOINT, "attachedRigidbody");
    BindProperty<&J::GetConnectedBody, &J::SetConnectedBody>(JOINT, "connectedBody");
    BindProperty<&J::GetEnableCollision, &J::SetEnableCollision>(JOINT, "enableCollision");
    BindProperty<&J::GetBreakForce, &J::SetBreakForce>(JOINT, "breakForce");
    BindProperty<&J::GetBreakTorque, &J::SetBreakTorque>(JOINT, "breakTorque");
    BindProperty<&J::GetBreakAction, &J::SetBreakAction>(JOINT, "breakAction");
    BindProperty<[](J& self) { return self.GetReactionForce(self.GetSolvedStep()); }>(JOINT, "reactionForce");
    BindProperty<[](J& self) { return self.GetReactionTorque(self.GetSolvedStep()); }>(JOINT, "reactionTorque");
    BindInternalCall<&J::GetReactionForce>(JOINT "::GetReactionForce_Injected");
    BindInternalCall<&J::GetReactionTorque>(JOINT "::GetReactionTorque");

    using A = AnchoredJoint2D;
    BindProperty<&A::GetAnchor, &A::SetAnchor>(ANCHORED, "anchor");
    BindProperty<&A::GetConnectedAnchor, &A::SetConnectedAnchor>(ANCHORED, "connectedAnchor");
    BindProperty<&A::GetAutoConfigureConnectedAnchor, &A::SetAutoConfigureConnectedAnchor>(
        ANCHORED, "autoConfigureConnectedAnchor");
}

void BindHinge()
{
    constexpr const char* kClass = "QuarnEngine.HingeJoint2D";
    using J = HingeJoint2D;
    using S = HingeSettings2D;
    using P = PhysicsHingeJoint2D;
    constexpr auto kFind = &J::GetHinge;
    BindSetting2D<J, &S::useMotor>(kClass, "useMotor");
    BindSetting2D<J, &S::useLimits>(kClass, "useLimits");
    BindSetting2D<J, &S::motor, &S::useMotor>(kClass, "motor");
    BindSetting2D<J, &S::limits, &S::useLimits>(kClass, "limits");
    BindLimitState<J, kFind>(kClass);
    BindMeasure<J, kFind, &P::GetReferenceAngle, true>(kClass, "referenceAngle");
    BindMeasure<J, kFind, &P::GetJointAngle, true>(kClass, "jointAngle");
    BindMeasure<J, kFind, &P::GetJointSpeed, true>(kClass, "jointSpeed");
    BindMotorForce<J, kFind, &P::GetMotorTorque>("QuarnEngine.HingeJoint2D::GetMotorTorque");
}

void BindSlider()
{
    constexpr const char* kClass = "QuarnEngine.SliderJoint2D";
    using J = SliderJoint2D;
    using S = SliderSettings2D;
    using P = PhysicsSliderJoint2D;
    constexpr auto kFind = &J::GetSlider;
    BindSetting2D<J, &S::autoConfigureAngle>(kClass, "autoConfigureAngle");
    BindSetting2D<J, &S::angle>(kClass, "angle");
    BindSetting2D<J, &S::useMotor>(kClass, "useMotor");
    BindSetting2D<J, &S::useLimits>(kClass, "useLimits");
    BindSetting2D<J, &S::motor, &S::useMotor>(kClass, "motor");
    BindSetting2D<J, &S::limits, &S::useLimits>(kClass, "limits");
    BindLimitState<J, kFind>(kClass);
    BindMeasure<J, kFind, &P::GetReferenceAngle, true>(kClass, "referenceAngle");
    BindMeasure<J, kFind, &P::GetJointTranslation>(kClass, "jointTranslation");
    BindMeasure<J, kFind, &P::GetJointSpeed>(kClass, "jointSpeed");
    BindMotorForce<J, kFind, &P::GetMotorForce>("QuarnEngine.SliderJoint2D::GetMotorForce");
}

void BindWheel()
{
    constexpr const char* kClass = "QuarnEngine.WheelJoint2D";
    using J = WheelJoint2D;
    using S = WheelSettings2D;
    using P = PhysicsWheelJoint2D;
    constexpr auto kFind = &J::GetWheel;
    BindSetting2D<J, &S::suspension>(kClass, "suspension");
    BindSetting2D<J, &S::useMotor>(kClass, "useMotor");
    BindSetting2D<J, &S::motor, &S::useMotor>(kClass, "motor");
    BindMeasure<J, kFind, &P::GetJointTranslation>(kClass, "jointTranslation");
    BindMeasure<J, kFind, &P::GetJointLinearSpeed>(kClass, "jointLinearSpeed");
    BindMeasure<J, kFind, &P::GetJointSpeed, true>(kClass, "jointSpeed");
    BindMeasure<J, kFind, &P::GetJointAngle, true>(kClass, "jointAngle");
    BindMotorForce<J, kFind, &P::GetMotorTorque>("QuarnEngine.WheelJoint2D::GetMotorTorque");
}

void BindDistances()
{
    constexpr const char* kDistance = "QuarnEngine.DistanceJoint2D";
    BindSetting2D<DistanceJoint2D, &DistanceSettings2D::autoConfigureDistance>(kDistance, "autoConfigureDistance");
    BindSetting2D<DistanceJoint2D, &DistanceSettings2D::distance>(kDistance, "distance");
    BindSetting2D<DistanceJoint2D, &DistanceSettings2D::maxDistanceOnly>(kDistance, "maxDistanceOnly");

    constexpr const char* kSpring = "QuarnEngine.SpringJoint2D";
    BindSetting2D<SpringJoint2D, &SpringSettings2D::autoConfigureDistance>(kSpring, "autoConfigureDistance");
    BindSetting2D<SpringJoint2D, &SpringSettings2D::distance>(kSpring, "distance");
    BindSetting2D<SpringJoint2D, &SpringSettings2D::dampingRatio>(kSpring, "dampingRatio");
    BindSetting2D<SpringJoint2D, &SpringSettings2D::frequency>(kSpring, "frequency");
}

void BindFixed()
{
    constexpr const char* kFixed = "QuarnEngine.FixedJoint2D";
    BindSetting2D<FixedJoint2D, &FixedSettings2D::dampingRatio>(kFixed, "dampingRatio");
    BindSetting2D<FixedJoint2D, &FixedSettings2D::frequency>(kFixed, "frequency");
    BindProperty<&FixedJoint2D::GetReferenceAngle>(kFixed, "referenceAngle");

    constexpr const char* kFriction = "QuarnEngine.FrictionJoint2D";
    BindSetting2D<FrictionJoint2D, &FrictionSettings2D::maxForce>(kFriction, "maxForce");
    BindSetting2D<FrictionJoint2D, &FrictionSettings2D::maxTorque>(kFriction, "maxTorque");
}

void BindRelative()
{
    constexpr const char* kClass = "QuarnEngine.RelativeJoint2D";
    using J = RelativeJoint2D;
    using S = RelativeSettings2D;
    BindSetting2D<J, &S::maxForce>(kClass, "maxForce");
    BindSetting2D<J, &S::maxTorque>(kClass, "maxTorque");
    BindSetting2D<J, &S::correctionScale>(kClass, "correctionScale");
    BindSetting2D<J, &S::autoConfigureOffset>(kClass, "autoConfigureOffset");
    BindSetting2D<J, &S::linearOffset>(kClass, "linearOffset");
    BindSetting2D<J, &S::angularOffset>(kClass, "angularOffset");
    BindProperty<&J::GetTarget>(kClass, "target");
}

void BindTarget()
{
    constexpr const char* kClass = "QuarnEngine.TargetJoint2D";
    using J = TargetJoint2D;
    using S = TargetSettings2D;
    BindSetting2D<J, &S::anchor>(kClass, "anchor");
    BindSetting2D<J, &S::target>(kClass, "target");
    BindSetting2D<J, &S::autoConfigureTarget>(kClass, "autoConfigureTarget");
    BindSetting2D<J, &S::maxForce>(kClass, "maxForce");
    BindSetting2D<J, &S::dampingRatio>(kClass, "dampingRatio");
    BindSetting2D<J, &S::frequency>(kClass, "frequency");
}
} // namespace

void BindJoint2DCalls()
{
    BindBases();
    BindHinge();
    BindSlider();
    BindWheel();
    BindDistances();
    BindFixed();
    BindRelative();
    BindTarget();
}
