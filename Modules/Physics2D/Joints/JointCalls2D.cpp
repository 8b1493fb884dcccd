#include "Modules/Physics2D/Joints/DistanceJoint2D.h"
#include "Modules/Physics2D/Joints/FixedJoint2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Joints/RelativeJoint2D.h"
#include "Modules/Physics2D/Joints/SliderJoint2D.h"
#include "Modules/Physics2D/Joints/TargetJoint2D.h"
#include "Modules/Physics2D/Joints/WheelJoint2D.h"
#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Player/TimeManager.h"

#define JOINT "QuarnEngine.Joint2D"
#define ANCHORED "QuarnEngine.AnchoredJoint2D"

namespace
{
template <class Joint, auto kField>
auto GetSetting(Joint& self)
{
    return self.GetSettings().*kField;
}

/// A field of the joint's settings.
template <class Joint, auto kField>
void Bind(const char* className, const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<typename Joint::Settings>().*kField)>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>;
    BindProperty<&GetSetting<Joint, kField>, [](Joint& self, Argument value)
                 {
                     auto settings = self.GetSettings();
                     settings.*kField = value;
                     self.SetSettings(settings);
                 }>(className, name);
}

/// Setting it switches it on, too.
template <class Joint, auto kField, bool Joint::Settings::*kUse>
void BindWithSwitch(const char* className, const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<typename Joint::Settings>().*kField)>;
    BindProperty<&GetSetting<Joint, kField>, [](Joint& self, const Value& value)
                 {
                     auto settings = self.GetSettings();
                     settings.*kField = value;
                     settings.*kUse = true;
                     self.SetSettings(settings);
                 }>(className, name);
}

/// Something of the solver's joint; 0 while there is none.
template <class Joint, auto kFindJoint, auto kGet, bool kIsAngle = false>
void BindMeasure(const char* className, const char* name)
{
    BindProperty<[](Joint& self)
                 {
                     const auto* joint = (self.*kFindJoint)();
                     return joint ? (joint->*kGet)() * (kIsAngle ? kRadiansToDegrees2D : 1) : 0.0F;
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

float GetFixedStep()
{
    return GetTimeManager().GetFixedDeltaTime();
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
    BindProperty<[](J& self) { return self.GetReactionForce(GetFixedStep()); }>(JOINT, "reactionForce");
    BindProperty<[](J& self) { return self.GetReactionTorque(GetFixedStep()); }>(JOINT, "reactionTorque");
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
    Bind<J, &S::useMotor>(kClass, "useMotor");
    Bind<J, &S::useLimits>(kClass, "useLimits");
    BindWithSwitch<J, &S::motor, &S::useMotor>(kClass, "motor");
    BindWithSwitch<J, &S::limits, &S::useLimits>(kClass, "limits");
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
    Bind<J, &S::autoConfigureAngle>(kClass, "autoConfigureAngle");
    Bind<J, &S::angle>(kClass, "angle");
    Bind<J, &S::useMotor>(kClass, "useMotor");
    Bind<J, &S::useLimits>(kClass, "useLimits");
    BindWithSwitch<J, &S::motor, &S::useMotor>(kClass, "motor");
    BindWithSwitch<J, &S::limits, &S::useLimits>(kClass, "limits");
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
    Bind<J, &S::suspension>(kClass, "suspension");
    Bind<J, &S::useMotor>(kClass, "useMotor");
    BindWithSwitch<J, &S::motor, &S::useMotor>(kClass, "motor");
    BindMeasure<J, kFind, &P::GetJointTranslation>(kClass, "jointTranslation");
    BindMeasure<J, kFind, &P::GetJointLinearSpeed>(kClass, "jointLinearSpeed");
    BindMeasure<J, kFind, &P::GetJointSpeed, true>(kClass, "jointSpeed");
    BindMeasure<J, kFind, &P::GetJointAngle, true>(kClass, "jointAngle");
    BindMotorForce<J, kFind, &P::GetMotorTorque>("QuarnEngine.WheelJoint2D::GetMotorTorque");
}

void BindDistances()
{
    constexpr const char* kDistance = "QuarnEngine.DistanceJoint2D";
    Bind<DistanceJoint2D, &DistanceSettings2D::autoConfigureDistance>(kDistance, "autoConfigureDistance");
    Bind<DistanceJoint2D, &DistanceSettings2D::distance>(kDistance, "distance");
    Bind<DistanceJoint2D, &DistanceSettings2D::maxDistanceOnly>(kDistance, "maxDistanceOnly");

    constexpr const char* kSpring = "QuarnEngine.SpringJoint2D";
    Bind<SpringJoint2D, &SpringSettings2D::autoConfigureDistance>(kSpring, "autoConfigureDistance");
    Bind<SpringJoint2D, &SpringSettings2D::distance>(kSpring, "distance");
    Bind<SpringJoint2D, &SpringSettings2D::dampingRatio>(kSpring, "dampingRatio");
    Bind<SpringJoint2D, &SpringSettings2D::frequency>(kSpring, "frequency");
}

void BindFixed()
{
    constexpr const char* kFixed = "QuarnEngine.FixedJoint2D";
    Bind<FixedJoint2D, &FixedSettings2D::dampingRatio>(kFixed, "dampingRatio");
    Bind<FixedJoint2D, &FixedSettings2D::frequency>(kFixed, "frequency");
    BindProperty<&FixedJoint2D::GetReferenceAngle>(kFixed, "referenceAngle");

    constexpr const char* kFriction = "QuarnEngine.FrictionJoint2D";
    Bind<FrictionJoint2D, &FrictionSettings2D::maxForce>(kFriction, "maxForce");
    Bind<FrictionJoint2D, &FrictionSettings2D::maxTorque>(kFriction, "maxTorque");
}

void BindRelative()
{
    constexpr const char* kClass = "QuarnEngine.RelativeJoint2D";
    using J = RelativeJoint2D;
    using S = RelativeSettings2D;
    Bind<J, &S::maxForce>(kClass, "maxForce");
    Bind<J, &S::maxTorque>(kClass, "maxTorque");
    Bind<J, &S::correctionScale>(kClass, "correctionScale");
    Bind<J, &S::autoConfigureOffset>(kClass, "autoConfigureOffset");
    Bind<J, &S::linearOffset>(kClass, "linearOffset");
    Bind<J, &S::angularOffset>(kClass, "angularOffset");
    BindProperty<&J::GetTarget>(kClass, "target");
}

void BindTarget()
{
    constexpr const char* kClass = "QuarnEngine.TargetJoint2D";
    using J = TargetJoint2D;
    using S = TargetSettings2D;
    Bind<J, &S::anchor>(kClass, "anchor");
    Bind<J, &S::target>(kClass, "target");
    Bind<J, &S::autoConfigureTarget>(kClass, "autoConfigureTarget");
    Bind<J, &S::maxForce>(kClass, "maxForce");
    Bind<J, &S::dampingRatio>(kClass, "dampingRatio");
    Bind<J, &S::frequency>(kClass, "frequency");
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
