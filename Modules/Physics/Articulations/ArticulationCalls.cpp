#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/PhysicsCalls.h"
#include "Runtime/Export/InternalCalls.h"

#define ARTICULATION "QuarnEngine.ArticulationBody"

namespace
{
using B = ArticulationBody;
using S = ArticulationJointSettings;
using Drive = ArticulationDrive;

template <auto... kAccessors>
void Bind(const char* name)
{
    BindProperty<kAccessors...>(ARTICULATION, name);
}

template <auto kWhich>
void BindLock(const char* name)
{
    Bind<[](B& self) { return self.GetJointSettings().*kWhich; },
         [](B& self, ArticulationDofLock lock) { self.SetLock(kWhich, lock); }>(name);
}

template <auto kWhich>
void BindDrive(const char* name)
{
    Bind<[](B& self) { return self.GetJointSettings().*kWhich; },
         [](B& self, const Drive& drive) { self.SetDrive(kWhich, drive); }>(name);
}

template <auto kWhich>
void BindDriveValue(const char* name)
{
    BindInternalCall(name, [](B& self, int32_t axis, float value) { self.SetDriveValue(axis, kWhich, value); });
}

void BindJoint()
{
    Bind<[](B& self) { return self.GetJointSettings().type; }, &B::SetJointType>("jointType");
    Bind<&B::GetAnchorPosition, &B::SetAnchorPosition>("anchorPosition");
    Bind<&B::GetParentAnchorPosition, &B::SetParentAnchorPosition>("parentAnchorPosition");
    Bind<&B::GetAnchorRotation, &B::SetAnchorRotation>("anchorRotation");
    Bind<&B::GetParentAnchorRotation, &B::SetParentAnchorRotation>("parentAnchorRotation");
    Bind<&B::GetMatchAnchors, &B::SetMatchAnchors>("matchAnchors");
    BindLock<&S::linearX>("linearLockX");
    BindLock<&S::linearY>("linearLockY");
    BindLock<&S::linearZ>("linearLockZ");
    BindLock<&S::swingY>("swingYLock");
    BindLock<&S::swingZ>("swingZLock");
    BindLock<&S::twist>("twistLock");
    BindDrive<&S::xDrive>("xDrive");
    BindDrive<&S::yDrive>("yDrive");
    BindDrive<&S::zDrive>("zDrive");
    BindDriveValue<&Drive::target>(ARTICULATION "::SetDriveTarget");
    BindDriveValue<&Drive::targetVelocity>(ARTICULATION "::SetDriveTargetVelocity");
    BindDriveValue<&Drive::stiffness>(ARTICULATION "::SetDriveStiffness");
    BindDriveValue<&Drive::damping>(ARTICULATION "::SetDriveDamping");
    BindDriveValue<&Drive::forceLimit>(ARTICULATION "::SetDriveForceLimit");
    BindInternalCall<&B::SetDriveLimits>(ARTICULATION "::SetDriveLimits");
    Bind<&B::GetJointFriction, &B::SetJointFriction>("jointFriction");
    Bind<&B::GetMaxJointVelocity, &B::SetMaxJointVelocity>("maxJointVelocity");
}

void BindSettings()
{
    Bind<&B::GetImmovable, &B::SetImmovable>("immovable");
    Bind<&B::GetUseGravity, &B::SetUseGravity>("useGravity");
    Bind<&B::GetLinearDamping, &B::SetLinearDamping>("linearDamping");
    Bind<&B::GetAngularDamping, &B::SetAngularDamping>("angularDamping");
    Bind<[](B& self) { return BitField{self.GetExcludeLayers()}; },
         [](B& self, const BitField& layers) { self.SetExcludeLayers(layers.m_Bits); }>("excludeLayers");
    Bind<[](B& self) { return BitField{self.GetIncludeLayers()}; },
         [](B& self, const BitField& layers) { self.SetIncludeLayers(layers.m_Bits); }>("includeLayers");
    Bind<&B::GetMass, &B::SetMass>("mass");
    Bind<&B::GetAutomaticCenterOfMass, &B::SetAutomaticCenterOfMass>("automaticCenterOfMass");
    Bind<&B::GetCenterOfMass, &B::SetCenterOfMass>("centerOfMass");
    Bind<&B::GetWorldCenterOfMass>("worldCenterOfMass");
    Bind<&B::GetAutomaticInertiaTensor, &B::SetAutomaticInertiaTensor>("automaticInertiaTensor");
    Bind<&B::GetInertiaTensor, &B::SetInertiaTensor>("inertiaTensor");
    Bind<&B::GetInertiaTensorRotation, &B::SetInertiaTensorRotation>("inertiaTensorRotation");
    BindInternalCall<&B::ResetCenterOfMass>(ARTICULATION "::ResetCenterOfMass");
    BindInternalCall<&B::ResetInertiaTensor>(ARTICULATION "::ResetInertiaTensor");
    Bind<&B::GetSleepThreshold, &B::SetSleepThreshold>("sleepThreshold");
    Bind<&B::GetSolverIterations, &B::SetSolverIterations>("solverIterations");
    Bind<&B::GetSolverVelocityIterations, &B::SetSolverVelocityIterations>("solverVelocityIterations");
    Bind<&B::GetMaxAngularVelocity, &B::SetMaxAngularVelocity>("maxAngularVelocity");
    Bind<&B::GetMaxLinearVelocity, &B::SetMaxLinearVelocity>("maxLinearVelocity");
    Bind<&B::GetMaxDepenetrationVelocity, &B::SetMaxDepenetrationVelocity>("maxDepenetrationVelocity");
    Bind<&B::GetCollisionDetectionMode, &B::SetCollisionDetectionMode>("collisionDetectionMode");
}

void BindMotion()
{
    Bind<&B::GetVelocity, &B::SetVelocity>("velocity");
    Bind<&B::GetAngularVelocity, &B::SetAngularVelocity>("angularVelocity");
    Bind<&B::IsRoot>("isRoot");
    Bind<&B::GetDofCount>("dofCount");
    Bind<&B::GetIndex>("index");
    BindInternalCall<&B::Sleep>(ARTICULATION "::Sleep");
    BindInternalCall<&B::IsSleeping>(ARTICULATION "::IsSleeping");
    BindInternalCall<&B::WakeUp>(ARTICULATION "::WakeUp");
    BindInternalCall<&B::TeleportRoot>(ARTICULATION "::TeleportRoot_Injected");
    BindInternalCall<&B::GetClosestPoint>(ARTICULATION "::GetClosestPoint_Injected");
    BindInternalCall<&B::GetPointVelocity>(ARTICULATION "::GetPointVelocity_Injected");
    BindInternalCall<&B::GetRelativePointVelocity>(ARTICULATION "::GetRelativePointVelocity_Injected");
    BindInternalCall<&B::AddForce>(ARTICULATION "::AddForce_Injected");
    BindInternalCall<&B::AddRelativeForce>(ARTICULATION "::AddRelativeForce_Injected");
    BindInternalCall<&B::AddTorque>(ARTICULATION "::AddTorque_Injected");
    BindInternalCall<&B::AddRelativeTorque>(ARTICULATION "::AddRelativeTorque_Injected");
    BindInternalCall<&B::AddForceAtPosition>(ARTICULATION "::AddForceAtPosition_Injected");
    BindInternalCall<&B::GetAccumulatedForce>(ARTICULATION "::GetAccumulatedForce_Injected");
    BindInternalCall<&B::GetAccumulatedTorque>(ARTICULATION "::GetAccumulatedTorque_Injected");
}

// --- All joints at once ---

using List = ListResults<float, "list">;

/// The list stays as it is when there is nothing to tell.
template <class Get>
int32_t Fill(const List& list, Get get)
{
    dynamic_array<float> values(kMemTempAlloc);
    return get(values) ? list.Fill(values) : 0;
}

template <ArticulationQuantity kQuantity>
constexpr auto kGetState = [](B& self) { return self.GetJointState(kQuantity); };
template <ArticulationQuantity kQuantity>
constexpr auto kSetState = [](B& self, const ArticulationReducedSpace& state) { self.SetJointState(kQuantity, state); };

template <ArticulationQuantity kQuantity>
void BindGetValues(const char* name)
{
    BindInternalCall(
        name, [](B& self, List list)
        { return Fill(list, [&](dynamic_array<float>& values) { return self.GetJointValues(kQuantity, values); }); });
}

template <ArticulationQuantity kQuantity>
void BindValues(const char* get, const char* set)
{
    BindGetValues<kQuantity>(get);
    BindInternalCall(set, [](B& self, List list) { self.SetJointValues(kQuantity, list.GetElements()); });
}

template <auto kWhich>
void BindDriveValues(const char* get, const char* set)
{
    BindInternalCall(
        get, [](B& self, List list)
        { return Fill(list, [&](dynamic_array<float>& values) { return self.GetDriveValues(kWhich, values); }); });
    BindInternalCall(set, [](B& self, List list) { self.SetDriveValues(kWhich, list.GetElements()); });
}

/// The layout in which scripts read a Jacobian.
struct ArticulationJacobian
{
    int32_t rows;
    int32_t columns;
    ScriptingObjectPtr elements; ///< a list
};

int32_t GetDenseJacobian(B& self, ArticulationJacobian& jacobian)
{
    dynamic_array<float> elements(kMemTempAlloc);
    if (!self.GetDenseJacobian(jacobian.rows, jacobian.columns, elements) || elements.empty() || !jacobian.elements)
        return 0;
    return List{jacobian.elements}.Fill(elements);
}

void BindStates()
{
    Bind<kGetState<kJointPositions>, kSetState<kJointPositions>>("jointPosition");
    Bind<kGetState<kJointVelocities>, kSetState<kJointVelocities>>("jointVelocity");
    Bind<kGetState<kJointAccelerations>, kSetState<kJointAccelerations>>("jointAcceleration");
    Bind<kGetState<kJointForces>, kSetState<kJointForces>>("jointForce");
    Bind<kGetState<kDriveForces>>("driveForce");
    BindValues<kJointPositions>(ARTICULATION "::GetJointPositions", ARTICULATION "::SetJointPositions");
    BindValues<kJointVelocities>(ARTICULATION "::GetJointVelocities", ARTICULATION "::SetJointVelocities");
    BindValues<kJointAccelerations>(ARTICULATION "::GetJointAccelerations", ARTICULATION "::SetJointAccelerations");
    BindValues<kJointForces>(ARTICULATION "::GetJointForces", ARTICULATION "::SetJointForces");
    BindGetValues<kDriveForces>(ARTICULATION "::GetDriveForces");
    BindDriveValues<&Drive::target>(ARTICULATION "::GetDriveTargets", ARTICULATION "::SetDriveTargets");
    BindDriveValues<&Drive::targetVelocity>(ARTICULATION "::GetDriveTargetVelocities",
                                            ARTICULATION "::SetDriveTargetVelocities");
    BindInternalCall(ARTICULATION "::GetDofStartIndices",
                     [](B& self, ListResults<int32_t, "list"> list)
                     {
                         dynamic_array<int32_t> starts(kMemTempAlloc);
                         int32_t total = 0;
                         if (self.GetDofStartIndices(starts, total))
                             list.Fill(starts);
                         return total;
                     });
}

void BindComputedForces()
{
    BindInternalCall(
        ARTICULATION "::GetJointGravityForces", [](B& self, List list)
        { return Fill(list, [&](dynamic_array<float>& forces) { return self.GetJointGravityForces(forces); }); });
    BindInternalCall(ARTICULATION "::GetJointCoriolisCentrifugalForces",
                     [](B& self, List list) {
                         return Fill(list, [&](dynamic_array<float>& forces)
                                     { return self.GetJointCoriolisCentrifugalForces(forces); });
                     });
    BindInternalCall(ARTICULATION "::GetJointExternalForces",
                     [](B& self, List list, float step) {
                         return Fill(list, [&](dynamic_array<float>& forces)
                                     { return self.GetJointExternalForces(step, forces); });
                     });
    BindInternalCall<&B::GetJointForcesForAcceleration>(ARTICULATION "::GetJointForcesForAcceleration_Injected");
    BindInternalCall<&GetDenseJacobian>(ARTICULATION "::GetDenseJacobian_Internal");
}
} // namespace

void BindArticulationCalls()
{
    BindJoint();
    BindSettings();
    BindMotion();
    BindStates();
    BindComputedForces();
}
