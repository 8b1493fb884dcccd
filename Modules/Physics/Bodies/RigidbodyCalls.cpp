#include "Modules/Physics/Bodies/ConstantForce.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/PhysicsCalls.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"

#define RIGIDBODY "QuarnEngine.Rigidbody"

namespace
{
using R = Rigidbody;

template <auto kGet, auto kSet>
void Bind(const char* name)
{
    BindProperty<kGet, kSet>(RIGIDBODY, name);
}

void BindMotion()
{
    Bind<&R::GetVelocity, &R::SetVelocity>("velocity");
    Bind<&R::GetAngularVelocity, &R::SetAngularVelocity>("angularVelocity");
    Bind<&R::GetPosition, [](R& self, const Vector3f& position) { self.SetPosition(position); }>("position");
    Bind<&R::GetRotation, [](R& self, const Quaternionf& rotation) { self.SetRotation(rotation); }>("rotation");
    Bind<&R::GetMaxDepenetrationVelocity, &R::SetMaxDepenetrationVelocity>("maxDepenetrationVelocity");
    Bind<&R::GetMaxAngularVelocity, &R::SetMaxAngularVelocity>("maxAngularVelocity");
    Bind<&R::GetMaxLinearVelocity, &R::SetMaxLinearVelocity>("maxLinearVelocity");
    Bind<&R::GetInterpolation, [](R& self, int32_t interpolation) { self.SetInterpolation(uint8_t(interpolation)); }>(
        "interpolation");
    BindInternalCall<&R::MovePosition>(RIGIDBODY "::MovePosition_Injected");
    BindInternalCall<&R::MoveRotation>(RIGIDBODY "::MoveRotation_Injected");
    BindInternalCall<&R::Move>(RIGIDBODY "::Move_Injected");
    BindInternalCall<&R::GetRelativePointVelocity>(RIGIDBODY "::GetRelativePointVelocity_Injected");
    BindInternalCall<&R::GetPointVelocity>(RIGIDBODY "::GetPointVelocity_Injected");
    BindInternalCall<&R::Sleep>(RIGIDBODY "::Sleep");
    BindInternalCall<&R::IsSleeping>(RIGIDBODY "::IsSleeping");
    BindInternalCall<&R::WakeUp>(RIGIDBODY "::WakeUp");
}

void BindMass()
{
    Bind<&R::GetMass, &R::SetMass>("mass");
    Bind<&R::GetDrag, &R::SetDrag>("drag");
    Bind<&R::GetAngularDrag, &R::SetAngularDrag>("angularDrag");
    Bind<&R::GetAutomaticCenterOfMass, &R::SetAutomaticCenterOfMass>("automaticCenterOfMass");
    Bind<&R::GetCenterOfMass, &R::SetCenterOfMass>("centerOfMass");
    Bind<&R::GetAutomaticInertiaTensor, &R::SetAutomaticInertiaTensor>("automaticInertiaTensor");
    Bind<&R::GetInertiaTensorRotation, &R::SetInertiaTensorRotation>("inertiaTensorRotation");
    Bind<&R::GetInertiaTensor, &R::SetInertiaTensor>("inertiaTensor");
    BindProperty<&R::GetWorldCenterOfMass>(RIGIDBODY, "worldCenterOfMass");
    BindInternalCall<&R::SetDensity>(RIGIDBODY "::SetDensity");
    BindInternalCall(RIGIDBODY "::ResetCenterOfMass", [](R& self) { self.SetAutomaticCenterOfMass(true); });
    BindInternalCall(RIGIDBODY "::ResetInertiaTensor", [](R& self) { self.SetAutomaticInertiaTensor(true); });
}

void BindSettings()
{
    Bind<&R::GetUseGravity, &R::SetUseGravity>("useGravity");
    Bind<&R::GetIsKinematic, &R::SetIsKinematic>("isKinematic");
    Bind<&R::GetFreezeRotation, &R::SetFreezeRotation>("freezeRotation");
    Bind<&R::GetConstraints, &R::SetConstraints>("constraints");
    Bind<&R::GetCollisionDetectionMode, &R::SetCollisionDetectionMode>("collisionDetectionMode");
    Bind<&R::GetDetectCollisions, &R::SetDetectCollisions>("detectCollisions");
    Bind<&R::GetSolverIterations, &R::SetSolverIterations>("solverIterations");
    Bind<&R::GetSolverVelocityIterations, &R::SetSolverVelocityIterations>("solverVelocityIterations");
    Bind<&R::GetSleepThreshold, &R::SetSleepThreshold>("sleepThreshold");
    Bind<[](R& self) { return BitField{self.GetExcludeLayers()}; },
         [](R& self, const BitField& layers) { self.SetExcludeLayers(layers.m_Bits); }>("excludeLayers");
    Bind<[](R& self) { return BitField{self.GetIncludeLayers()}; },
         [](R& self, const BitField& layers) { self.SetIncludeLayers(layers.m_Bits); }>("includeLayers");
}

void BindForces()
{
    BindInternalCall<&R::AddForce>(RIGIDBODY "::AddForce_Injected");
    BindInternalCall<&R::AddRelativeForce>(RIGIDBODY "::AddRelativeForce_Injected");
    BindInternalCall<&R::AddTorque>(RIGIDBODY "::AddTorque_Injected");
    BindInternalCall<&R::AddRelativeTorque>(RIGIDBODY "::AddRelativeTorque_Injected");
    BindInternalCall<&R::AddForceAtPosition>(RIGIDBODY "::AddForceAtPosition_Injected");
    BindInternalCall<&R::AddExplosionForce>(RIGIDBODY "::AddExplosionForce_Injected");
    BindInternalCall<&R::GetAccumulatedForce>(RIGIDBODY "::GetAccumulatedForce_Injected");
    BindInternalCall<&R::GetAccumulatedTorque>(RIGIDBODY "::GetAccumulatedTorque_Injected");
}

void BindQueries()
{
    BindInternalCall<&R::ClosestPointOnBounds>(RIGIDBODY "::Internal_ClosestPointOnBounds_Injected");
    BindInternalCall(
        RIGIDBODY "::SweepTest_Injected",
        [](R& self, const Vector3f& direction, float distance, QueryTriggerInteraction triggers, bool& hasHit)
        {
            RaycastHit hit = {};
            hasHit = self.SweepTest(direction, distance, triggers, hit);
            return hit;
        });
    BindInternalCall<&R::SweepTestAll>(RIGIDBODY "::Internal_SweepTestAll_Injected");
}

template <auto kField>
void BindForceVector(const char* name)
{
    BindProperty<[](ConstantForce& self) { return self.*kField; },
                 [](ConstantForce& self, const Vector3f& value)
                 {
                     if (self.*kField == value)
                         return;
                     self.*kField = value;
                     ReportObjectChanged(&self);
                 }>("QuarnEngine.ConstantForce", name);
}
} // namespace

void BindRigidbodyCalls()
{
    BindMotion();
    BindMass();
    BindSettings();
    BindForces();
    BindQueries();
    BindForceVector<&ConstantForce::m_Force>("force");
    BindForceVector<&ConstantForce::m_RelativeForce>("relativeForce");
    BindForceVector<&ConstantForce::m_Torque>("torque");
    BindForceVector<&ConstantForce::m_RelativeTorque>("relativeTorque");
}
