#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/Export/InternalCalls.h"

#define RIGIDBODY "QuarnEngine.Rigidbody2D"

namespace
{
using R = Rigidbody2D;

template <auto kGet, auto kSet>
void Bind(const char* name)
{
    BindProperty<kGet, kSet>(RIGIDBODY, name);
}

void BindPlace()
{
    Bind<&R::GetPosition, &R::SetPosition>("position");
    Bind<&R::GetRotation, &R::SetRotation>("rotation");
    BindInternalCall<&R::SetRotation>(RIGIDBODY "::SetRotation_Angle");
    BindInternalCall<&R::SetRotationFromQuaternion>(RIGIDBODY "::SetRotation_Quaternion_Injected");
    BindInternalCall<&R::MovePosition>(RIGIDBODY "::MovePosition_Injected");
    BindInternalCall<&R::MoveRotation>(RIGIDBODY "::MoveRotation_Angle");
    BindInternalCall<&R::MoveRotationFromQuaternion>(RIGIDBODY "::MoveRotation_Quaternion_Injected");
    BindInternalCall<&R::GetPoint>(RIGIDBODY "::GetPoint_Injected");
    BindInternalCall<&R::GetRelativePoint>(RIGIDBODY "::GetRelativePoint_Injected");
    BindInternalCall<&R::GetVector>(RIGIDBODY "::GetVector_Injected");
    BindInternalCall<&R::GetRelativeVector>(RIGIDBODY "::GetRelativeVector_Injected");
}

/// Whether the body sleeps. One that slept on a composite wakes up when that has changed.
bool IsSleeping(const R& self)
{
    CompositeCollider2D::MergeChanged();
    return self.IsSleeping();
}

void BindMotion()
{
    Bind<&R::GetVelocity, &R::SetVelocity>("velocity");
    Bind<&R::GetAngularVelocity, &R::SetAngularVelocity>("angularVelocity");
    Bind<&R::GetTotalForce, &R::SetTotalForce>("totalForce");
    Bind<&R::GetTotalTorque, &R::SetTotalTorque>("totalTorque");
    BindInternalCall<&R::GetPointVelocity>(RIGIDBODY "::GetPointVelocity_Injected");
    BindInternalCall<&R::GetRelativePointVelocity>(RIGIDBODY "::GetRelativePointVelocity_Injected");
    BindInternalCall<&R::AddForce>(RIGIDBODY "::AddForce_Injected");
    BindInternalCall<&R::AddRelativeForce>(RIGIDBODY "::AddRelativeForce_Injected");
    BindInternalCall<&R::AddForceAtPosition>(RIGIDBODY "::AddForceAtPosition_Injected");
    BindInternalCall<&R::AddTorque>(RIGIDBODY "::AddTorque");
    BindInternalCall<&IsSleeping>(RIGIDBODY "::IsSleeping");
    BindInternalCall(RIGIDBODY "::IsAwake", [](R& self) { return !IsSleeping(self); });
    BindInternalCall<&R::Sleep>(RIGIDBODY "::Sleep");
    BindInternalCall<&R::WakeUp>(RIGIDBODY "::WakeUp");
}

void BindMass()
{
    Bind<&R::GetUseAutoMass, &R::SetUseAutoMass>("useAutoMass");
    Bind<&R::GetMass, &R::SetMass>("mass");
    Bind<&R::GetCenterOfMass, &R::SetCenterOfMass>("centerOfMass");
    BindProperty<&R::GetWorldCenterOfMass>(RIGIDBODY, "worldCenterOfMass");
    Bind<&R::GetInertia, &R::SetInertia>("inertia");
    Bind<&R::GetDrag, &R::SetDrag>("drag");
    Bind<&R::GetAngularDrag, &R::SetAngularDrag>("angularDrag");
    Bind<&R::GetGravityScale, &R::SetGravityScale>("gravityScale");
}

void BindSettings()
{
    Bind<&R::GetMaterial, &R::SetMaterial>("sharedMaterial");
    Bind<&R::GetBodyType, [](R& self, RigidbodyType2D type) { self.SetBodyType(type); }>("bodyType");
    BindInternalCall<&R::SetDragBehaviour>(RIGIDBODY "::SetDragBehaviour");
    Bind<&R::GetUseFullKinematicContacts, &R::SetUseFullKinematicContacts>("useFullKinematicContacts");
    Bind<&R::GetFreezeRotation, &R::SetFreezeRotation>("fixedAngle");
    Bind<&R::GetFreezeRotation, &R::SetFreezeRotation>("freezeRotation");
    Bind<&R::GetConstraints, &R::SetConstraints>("constraints");
    Bind<&R::GetSimulated, &R::SetSimulated>("simulated");
    Bind<&R::GetInterpolation, &R::SetInterpolation>("interpolation");
    Bind<&R::GetSleepMode, &R::SetSleepMode>("sleepMode");
    Bind<&R::GetCollisionDetectionMode, &R::SetCollisionDetectionMode>("collisionDetectionMode");
    Bind<[](R& self) { return BitField{self.GetExcludeLayers()}; },
         [](R& self, const BitField& layers) { self.SetExcludeLayers(layers.m_Bits); }>("excludeLayers");
    Bind<[](R& self) { return BitField{self.GetIncludeLayers()}; },
         [](R& self, const BitField& layers) { self.SetIncludeLayers(layers.m_Bits); }>("includeLayers");
}
} // namespace

void BindRigidbody2DCalls()
{
    BindPlace();
    BindMotion();
    BindMass();
    BindSettings();
}
