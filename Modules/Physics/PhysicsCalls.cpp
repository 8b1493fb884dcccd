/*
 * Binds the names that scripts call to native functions. For a plain setting, two member pointers
 * are turned into a getter and a setter at compile time: reading goes straight to the manager's
 * settings, while writing goes through the manager's method, so that its checks and side effects
 * apply to scripts too. Scenes cross the border as handles wrapped in a struct, and are looked up
 * again at each call.
 */
#include "Modules/Physics/PhysicsCalls.h"

#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/Export/InternalCalls.h"

#define PHYSICS "QuarnEngine.Physics"

namespace
{
// A lambda without captures, so that it can itself be a template argument. It fetches the manager
// when a script reads the setting, not when the setting is bound.
template <auto kField>
constexpr auto kRead = [] { return GetPhysicsManager().GetSettings().*kField; };

// Has no body here, so a pointer that does not fit the specialisation below fails to compile.
template <auto kSet>
struct Setter;

// Takes the parameter type out of the setter's signature. For SetGravity, T is const Vector3f&, so
// Store receives and passes on a reference; for SetSleepThreshold it is a plain float.
template <class T, void (PhysicsManager::*kSet)(T)>
struct Setter<kSet>
{
    static void Store(T value) { (GetPhysicsManager().*kSet)(value); }
};

// The field and the setter are paired by hand, and the compiler does not notice if they belong to
// different settings of the same type.
template <auto kField, auto kSet>
void BindSetting(const char* name)
{
    BindProperty<kRead<kField>, &Setter<kSet>::Store>(PHYSICS, name);
}

void BindSettings()
{
    using S = PhysicsSettings;
    using M = PhysicsManager;
    BindSetting<&S::gravity, &M::SetGravity>("gravity");
    BindSetting<&S::defaultContactOffset, &M::SetDefaultContactOffset>("defaultContactOffset");
    BindSetting<&S::sleepThreshold, &M::SetSleepThreshold>("sleepThreshold");
    BindSetting<&S::queriesHitTriggers, &M::SetQueriesHitTriggers>("queriesHitTriggers");
    BindSetting<&S::queriesHitBackfaces, &M::SetQueriesHitBackfaces>("queriesHitBackfaces");
    BindSetting<&S::bounceThreshold, &M::SetBounceThreshold>("bounceThreshold");
    BindSetting<&S::defaultMaxDepenetrationVelocity, &M::SetDefaultMaxDepenetrationVelocity>(
        "defaultMaxDepenetrationVelocity");
    BindSetting<&S::defaultSolverIterations, &M::SetDefaultSolverIterations>("defaultSolverIterations");
    BindSetting<&S::defaultSolverVelocityIterations, &M::SetDefaultSolverVelocityIterations>(
        "defaultSolverVelocityIterations");
    BindSetting<&S::simulationMode, &M::SetSimulationMode>("simulationMode");
    BindSetting<&S::defaultMaxAngularSpeed, &M::SetDefaultMaxAngularSpeed>("defaultMaxAngularSpeed");
    BindSetting<&S::improvedPatchFriction, &M::SetImprovedPatchFriction>("improvedPatchFriction");
    BindSetting<&S::invokeCollisionCallbacks, &M::SetInvokeCollisionCallbacks>("invokeCollisionCallbacks");
    // SetAutoSyncTransforms has two parameters and so does not fit Setter. Passing true lets a
    // change made by a script be reported like that of the other settings that go through Store.
    BindProperty<kRead<&S::autoSyncTransforms>, [](bool automatic)
                 { GetPhysicsManager().SetAutoSyncTransforms(automatic, true); }>(PHYSICS, "autoSyncTransforms");
    BindSetting<&S::reuseCollisionCallbacks, &M::SetReuseCollisionCallbacks>("reuseCollisionCallbacks");
    // From here on the names for scripts leave out the "cloth" that the fields have, except for
    // clothGravity.
    BindSetting<&S::clothInterCollisionDistance, &M::SetClothInterCollisionDistance>("interCollisionDistance");
    BindSetting<&S::clothInterCollisionStiffness, &M::SetClothInterCollisionStiffness>("interCollisionStiffness");
    BindSetting<&S::clothInterCollisionSettingsToggle, &M::SetClothInterCollisionSettingsToggle>(
        "interCollisionSettingsToggle");
    BindSetting<&S::clothGravity, &M::SetClothGravity>("clothGravity");
}

void BindScenes()
{
    BindProperty<[] { return PhysicsSceneHandle{GetDefaultPhysicsScene()}; }>(PHYSICS, "defaultPhysicsScene");
    BindInternalCall(PHYSICS "::Simulate_Internal_Injected",
                     [](const PhysicsSceneHandle& scene, float step) { SimulatePhysics(scene.handle, step); });
    BindInternalCall(PHYSICS "::InterpolateBodies_Internal_Injected",
                     [](const PhysicsSceneHandle& scene) { InterpolateBodies(scene.handle); });
    BindInternalCall(PHYSICS "::ResetInterpolationPoses_Internal_Injected",
                     [](const PhysicsSceneHandle& scene) { ResetInterpolationPoses(scene.handle); });
    BindInternalCall<&SyncTransforms>(PHYSICS "::SyncTransforms");
    BindInternalCall(PHYSICS "::Internal_RebuildBroadphaseRegions_Injected",
                     [](const AABB& worldBounds, int32_t subdivisions)
                     { GetPhysicsManager().RebuildBroadphaseRegions(worldBounds, subdivisions); });

    // A handle counts as valid as long as the table finds a record for it.
    BindInternalCall("QuarnEngine.PhysicsScene::IsValid_Internal_Injected",
                     [](const PhysicsSceneHandle& scene) { return GetPhysicsSceneRecord(scene.handle) != nullptr; });
    BindInternalCall("QuarnEngine.PhysicsScene::IsEmpty_Internal_Injected",
                     [](const PhysicsSceneHandle& scene) { return IsPhysicsSceneEmpty(scene.handle); });
    BindInternalCall("QuarnEngine.PhysicsSceneExtensions::GetPhysicsScene_Internal_Injected",
                     [](const int32_t& scene) { return PhysicsSceneHandle{GetPhysicsSceneOfScene(scene)}; });
}

void BindLayers()
{
    // The layer numbers come unchecked from the script. The manager logs an error for numbers out
    // of range, changes nothing, and answers false to the question below.
    BindInternalCall(PHYSICS "::IgnoreLayerCollision", [](int32_t layer1, int32_t layer2, bool ignore)
                     { GetPhysicsManager().IgnoreLayerCollision(layer1, layer2, ignore); });
    BindInternalCall(PHYSICS "::GetIgnoreLayerCollision", [](int32_t layer1, int32_t layer2)
                     { return GetPhysicsManager().GetIgnoreLayerCollision(layer1, layer2); });
}
} // namespace

// Binds the settings, scenes and layers from above first, then calls the functions that the
// folders provide.
void RegisterPhysicsCalls()
{
    BindSettings();
    BindScenes();
    BindLayers();
    BindRigidbodyCalls();
    BindColliderCalls();
    BindContactCalls();
    BindJointCalls();
    BindArticulationCalls();
    BindQueryCalls();
}
