#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Joints/CharacterJoint.h"
#include "Modules/Physics/Joints/ConfigurableJoint.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/Joints/SpringJoint.h"
#include "Modules/Physics/PhysicsCalls.h"
#include "Runtime/Export/InternalCalls.h"

namespace
{
void BindJoint()
{
    constexpr const char* kClass = "QuarnEngine.Joint";
    using J = Joint;
    BindProperty<&J::GetConnectedBody, &J::SetConnectedBody>(kClass, "connectedBody");
    BindProperty<&J::GetConnectedArticulationBody, &J::SetConnectedArticulationBody>(kClass,
                                                                                     "connectedArticulationBody");
    BindProperty<&J::GetAxis, &J::SetAxis>(kClass, "axis");
    BindProperty<&J::GetAnchor, &J::SetAnchor>(kClass, "anchor");
    BindProperty<&J::GetConnectedAnchor, &J::SetConnectedAnchor>(kClass, "connectedAnchor");
    BindProperty<&J::GetAutoConfigureConnectedAnchor, &J::SetAutoConfigureConnectedAnchor>(
        kClass, "autoConfigureConnectedAnchor");
    BindProperty<&J::GetBreakForce, &J::SetBreakForce>(kClass, "breakForce");
    BindProperty<&J::GetBreakTorque, &J::SetBreakTorque>(kClass, "breakTorque");
    BindProperty<&J::GetEnableCollision, &J::SetEnableCollision>(kClass, "enableCollision");
    BindProperty<&J::GetEnablePreprocessing, &J::SetEnablePreprocessing>(kClass, "enablePreprocessing");
    BindProperty<&J::GetMassScale, &J::SetMassScale>(kClass, "massScale");
    BindProperty<&J::GetConnectedMassScale, &J::SetConnectedMassScale>(kClass, "connectedMassScale");
    BindInternalCall<&J::GetCurrentForces>("QuarnEngine.Joint::GetCurrentForces");
}

void BindHingeJoint()
{
    constexpr const char* kClass = "QuarnEngine.HingeJoint";
    using J = HingeJoint;
    BindProperty<&J::GetMotor, &J::SetMotor>(kClass, "motor");
    BindProperty<&J::GetLimits, &J::SetLimits>(kClass, "limits");
    BindProperty<&J::GetSpring, &J::SetSpring>(kClass, "spring");
    BindProperty<&J::GetUseMotor, &J::SetUseMotor>(kClass, "useMotor");
    BindProperty<&J::GetUseLimits, &J::SetUseLimits>(kClass, "useLimits");
    BindProperty<&J::GetExtendedLimits, &J::SetExtendedLimits>(kClass, "extendedLimits");
    BindProperty<&J::GetUseSpring, &J::SetUseSpring>(kClass, "useSpring");
    BindProperty<&J::GetUseAcceleration, &J::SetUseAcceleration>(kClass, "useAcceleration");
    BindProperty<&J::GetVelocity>(kClass, "velocity");
    BindProperty<&J::GetAngle>(kClass, "angle");
}

void BindSpringJoint()
{
    constexpr const char* kClass = "QuarnEngine.SpringJoint";
    using J = SpringJoint;
    BindProperty<&J::GetSpring, &J::SetSpring>(kClass, "spring");
    BindProperty<&J::GetDamper, &J::SetDamper>(kClass, "damper");
    BindProperty<&J::GetMinDistance, &J::SetMinDistance>(kClass, "minDistance");
    BindProperty<&J::GetMaxDistance, &J::SetMaxDistance>(kClass, "maxDistance");
    BindProperty<&J::GetTolerance, &J::SetTolerance>(kClass, "tolerance");
}

void BindCharacterJoint()
{
    constexpr const char* kClass = "QuarnEngine.CharacterJoint";
    using J = CharacterJoint;
    BindProperty<&J::GetSwingAxis, &J::SetSwingAxis>(kClass, "swingAxis");
    BindProperty<&J::GetTwistLimitSpring, &J::SetTwistLimitSpring>(kClass, "twistLimitSpring");
    BindProperty<&J::GetSwingLimitSpring, &J::SetSwingLimitSpring>(kClass, "swingLimitSpring");
    BindProperty<&J::GetLowTwistLimit, &J::SetLowTwistLimit>(kClass, "lowTwistLimit");
    BindProperty<&J::GetHighTwistLimit, &J::SetHighTwistLimit>(kClass, "highTwistLimit");
    BindProperty<&J::GetSwing1Limit, &J::SetSwing1Limit>(kClass, "swing1Limit");
    BindProperty<&J::GetSwing2Limit, &J::SetSwing2Limit>(kClass, "swing2Limit");
    BindProperty<&J::GetEnableProjection, &J::SetEnableProjection>(kClass, "enableProjection");
    BindProperty<&J::GetProjectionDistance, &J::SetProjectionDistance>(kClass, "projectionDistance");
    BindProperty<&J::GetProjectionAngle, &J::SetProjectionAngle>(kClass, "projectionAngle");
}

#define CONFIGURABLE_JOINT "QuarnEngine.ConfigurableJoint"

template <auto kField>
constexpr auto kRead = [](ConfigurableJoint& self) { return self.GetSettings().*kField; };

template <auto kField, auto kSet>
void BindSetting(const char* name)
{
    BindProperty<kRead<kField>, kSet>(CONFIGURABLE_JOINT, name);
}

/// Binds a property whose setter is told which setting of its kind it sets.
template <auto kField, auto kSet>
void BindSettingOfKind(const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<ConfigurableJointSettings>().*kField)>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>;
    BindProperty<kRead<kField>, [](ConfigurableJoint& self, Argument value) { (self.*kSet)(kField, value); }>(
        CONFIGURABLE_JOINT, name);
}

void BindConfigurableJointSettings()
{
    using J = ConfigurableJoint;
    using S = ConfigurableJointSettings;
    BindSettingOfKind<&S::xMotion, &J::SetMotion>("xMotion");
    BindSettingOfKind<&S::yMotion, &J::SetMotion>("yMotion");
    BindSettingOfKind<&S::zMotion, &J::SetMotion>("zMotion");
    BindSettingOfKind<&S::angularXMotion, &J::SetMotion>("angularXMotion");
    BindSettingOfKind<&S::angularYMotion, &J::SetMotion>("angularYMotion");
    BindSettingOfKind<&S::angularZMotion, &J::SetMotion>("angularZMotion");
    BindSettingOfKind<&S::linearLimitSpring, &J::SetLimitSpring>("linearLimitSpring");
    BindSettingOfKind<&S::angularXLimitSpring, &J::SetLimitSpring>("angularXLimitSpring");
    BindSettingOfKind<&S::angularYZLimitSpring, &J::SetLimitSpring>("angularYZLimitSpring");
    BindSetting<&S::linearLimit, &J::SetLinearLimit>("linearLimit");
    BindSetting<&S::lowAngularXLimit, &J::SetLowAngularXLimit>("lowAngularXLimit");
    BindSetting<&S::highAngularXLimit, &J::SetHighAngularXLimit>("highAngularXLimit");
    BindSetting<&S::angularYLimit, &J::SetAngularYLimit>("angularYLimit");
    BindSetting<&S::angularZLimit, &J::SetAngularZLimit>("angularZLimit");
    BindSettingOfKind<&S::xDrive, &J::SetDrive>("xDrive");
    BindSettingOfKind<&S::yDrive, &J::SetDrive>("yDrive");
    BindSettingOfKind<&S::zDrive, &J::SetDrive>("zDrive");
    BindSettingOfKind<&S::angularXDrive, &J::SetDrive>("angularXDrive");
    BindSettingOfKind<&S::angularYZDrive, &J::SetDrive>("angularYZDrive");
    BindSettingOfKind<&S::slerpDrive, &J::SetDrive>("slerpDrive");
    BindSetting<&S::rotationDriveMode, &J::SetRotationDriveMode>("rotationDriveMode");
    BindSetting<&S::projectionMode, &J::SetProjectionMode>("projectionMode");
    BindSetting<&S::projectionDistance, &J::SetProjectionDistance>("projectionDistance");
    BindSetting<&S::projectionAngle, &J::SetProjectionAngle>("projectionAngle");
}

void BindConfigurableJoint()
{
    constexpr const char* kClass = CONFIGURABLE_JOINT;
    using J = ConfigurableJoint;
    BindConfigurableJointSettings();
    BindProperty<&J::GetSecondaryAxis, &J::SetSecondaryAxis>(kClass, "secondaryAxis");
    BindProperty<&J::GetTargetPosition, &J::SetTargetPosition>(kClass, "targetPosition");
    BindProperty<&J::GetTargetVelocity, &J::SetTargetVelocity>(kClass, "targetVelocity");
    BindProperty<&J::GetTargetRotation, &J::SetTargetRotation>(kClass, "targetRotation");
    BindProperty<&J::GetTargetAngularVelocity, &J::SetTargetAngularVelocity>(kClass, "targetAngularVelocity");
    BindProperty<&J::GetConfiguredInWorldSpace, &J::SetConfiguredInWorldSpace>(kClass, "configuredInWorldSpace");
    BindProperty<&J::GetSwapBodies, &J::SetSwapBodies>(kClass, "swapBodies");
}
} // namespace

void BindJointCalls()
{
    BindJoint();
    BindHingeJoint();
    BindSpringJoint();
    BindCharacterJoint();
    BindConfigurableJoint();
}
