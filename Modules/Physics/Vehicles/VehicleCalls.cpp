#include "Modules/Physics/Vehicles/VehiclesModule.h"
#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Runtime/Export/InternalCalls.h"

#define WHEEL_COLLIDER "QuarnEngine.WheelCollider"

namespace
{
using W = WheelCollider;

template <auto kGet, auto... kSet>
void Bind(const char* property)
{
    BindProperty<kGet, kSet...>(WHEEL_COLLIDER, property);
}

struct ScriptingWheelHit : WheelContact
{
    ScriptingObjectPtr collider;
};
static_assert(sizeof(ScriptingWheelHit) == 72); // as in scripts

/// The script's hit comes back as it was when the wheel touches nothing, even if there is no wheel.
bool GetGroundHit(WheelCollider* self, ScriptingWheelHit& passed, ScriptingExceptionPtr* exception)
{
    WheelHit hit = {passed, static_cast<Collider*>(GetCachedPtrFromScriptingWrapper(passed.collider))};
    const bool isGrounded = self && self->GetGroundHit(hit);
    if (!self)
        *exception = CreateNullReferenceException();
    static_cast<WheelContact&>(passed) = hit;
    StoreScriptingReference(&passed.collider, GetOrCreateScriptingWrapper(hit.collider));
    return isGrounded;
}

void BindSettings()
{
    Bind<&W::GetCenter, &W::SetCenter>("center");
    Bind<&W::GetRadius, &W::SetRadius>("radius");
    Bind<&W::GetSuspensionDistance, &W::SetSuspensionDistance>("suspensionDistance");
    Bind<&W::GetSuspensionSpring, &W::SetSuspensionSpring>("suspensionSpring");
    Bind<&W::GetSuspensionExpansionLimited, &W::SetSuspensionExpansionLimited>("suspensionExpansionLimited");
    Bind<&W::GetForceAppPointDistance, &W::SetForceAppPointDistance>("forceAppPointDistance");
    Bind<&W::GetMass, &W::SetMass>("mass");
    Bind<&W::GetWheelDampingRate, &W::SetWheelDampingRate>("wheelDampingRate");
    Bind<&W::GetForwardFriction, &W::SetForwardFriction>("forwardFriction");
    Bind<&W::GetSidewaysFriction, &W::SetSidewaysFriction>("sidewaysFriction");
}
} // namespace

void RegisterVehiclesInternalCalls()
{
    BindSettings();
    Bind<&W::GetMotorTorque, &W::SetMotorTorque>("motorTorque");
    Bind<&W::GetBrakeTorque, &W::SetBrakeTorque>("brakeTorque");
    Bind<&W::GetSteerAngle, &W::SetSteerAngle>("steerAngle");
    Bind<&W::GetSprungMass, &W::SetSprungMass>("sprungMass");
    Bind<&W::GetRotationSpeed, &W::SetRotationSpeed>("rotationSpeed");
    Bind<&W::IsGrounded>("isGrounded");
    Bind<&W::GetRpm>("rpm");
    BindInternalCall<&W::ResetSprungMasses>(WHEEL_COLLIDER "::ResetSprungMasses");
    BindInternalCall<&W::ConfigureVehicleSubsteps>(WHEEL_COLLIDER "::ConfigureVehicleSubsteps");
    BindInternalCall<&W::GetWorldPose>(WHEEL_COLLIDER "::GetWorldPose");
    BindInternalCall<&GetGroundHit>(WHEEL_COLLIDER "::GetGroundHit");
}
