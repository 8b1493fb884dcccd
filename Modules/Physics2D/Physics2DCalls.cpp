#include "Modules/Physics2D/Physics2DCalls.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Runtime/Export/InternalCalls.h"

#define PHYSICS "QuarnEngine.Physics2D"

namespace
{
using S = Physics2DSettings;

template <auto kMethod>
constexpr auto kRead = [] { return (GetPhysics2DSettings()->*kMethod)(); };

template <auto kMethod>
struct Setter;
template <class T, void (S::*kSet)(T)>
struct Setter<kSet>
{
    static void Store(T value) { (GetPhysics2DSettings()->*kSet)(value); }
};

template <auto kGet, auto kSet>
void BindSetting(const char* name)
{
    BindProperty<kRead<kGet>, &Setter<kSet>::Store>(PHYSICS, name);
}

template <float Physics2DTuning::*kField>
void BindTuning(const char* name)
{
    BindProperty<[] { return GetPhysics2DSettings()->GetTuning().*kField; },
                 [](float value)
                 {
                     Physics2DTuning tuning = GetPhysics2DSettings()->GetTuning();
                     tuning.*kField = value;
                     GetPhysics2DSettings()->SetTuning(tuning);
                 }>(PHYSICS, name);
}

void BindSettings()
{
    BindSetting<&S::GetGravity, &S::SetGravity>("gravity");
    BindSetting<&S::GetVelocityIterations, &S::SetVelocityIterations>("velocityIterations");
    BindSetting<&S::GetPositionIterations, &S::SetPositionIterations>("positionIterations");
    BindSetting<&S::GetJobOptions, &S::SetJobOptions>("jobOptions");
    BindSetting<&S::GetSimulationMode, &S::SetSimulationMode>("simulationMode");
    BindSetting<&S::GetQueriesHitTriggers, &S::SetQueriesHitTriggers>("queriesHitTriggers");
    BindSetting<&S::GetQueriesStartInColliders, &S::SetQueriesStartInColliders>("queriesStartInColliders");
    BindSetting<&S::GetCallbacksOnDisable, &S::SetCallbacksOnDisable>("callbacksOnDisable");
    BindSetting<&S::GetReuseCollisionCallbacks, &S::SetReuseCollisionCallbacks>("reuseCollisionCallbacks");
    BindSetting<&S::GetAutoSyncTransforms, &S::SetAutoSyncTransforms>("autoSyncTransforms");

    using T = Physics2DTuning;
    BindTuning<&T::velocityThreshold>("velocityThreshold");
    BindTuning<&T::maxLinearCorrection>("maxLinearCorrection");
    BindTuning<&T::maxAngularCorrection>("maxAngularCorrection");
    BindTuning<&T::maxTranslationSpeed>("maxTranslationSpeed");
    BindTuning<&T::maxRotationSpeed>("maxRotationSpeed");
    BindTuning<&T::defaultContactOffset>("defaultContactOffset");
    BindTuning<&T::baumgarteScale>("baumgarteScale");
    BindTuning<&T::baumgarteTimeOfImpactScale>("baumgarteTOIScale");
    BindTuning<&T::timeToSleep>("timeToSleep");
    BindTuning<&T::linearSleepTolerance>("linearSleepTolerance");
    BindTuning<&T::angularSleepTolerance>("angularSleepTolerance");
}

/// The scene that both colliders are in, or null when they are in different ones.
PhysicsSceneWorld* FindCommonScene(const Collider2D& a, const Collider2D& b)
{
    const Physics2DManager& manager = *GetPhysics2DManager();
    PhysicsSceneWorld* scene = manager.GetPhysicsSceneForGameObject(a.GetGameObject());
    return manager.GetPhysicsSceneForGameObject(b.GetGameObject()) == scene ? scene : nullptr;
}

void BindCollisionRules()
{
    BindInternalCall(PHYSICS "::IgnoreCollision",
                     [](Required<Collider2D, "collider1"> a, Required<Collider2D, "collider2"> b, bool ignore)
                     {
                         if (PhysicsSceneWorld* scene = FindCommonScene(*a, *b))
                             scene->SetIgnoreCollision(*a, *b, ignore);
                     });
    BindInternalCall(PHYSICS "::GetIgnoreCollision",
                     [](Required<Collider2D, "collider1"> a, Required<Collider2D, "collider2"> b)
                     {
                         const PhysicsSceneWorld* scene = FindCommonScene(*a, *b);
                         return scene && scene->GetIgnoreCollision(a.native, b.native);
                     });
    BindInternalCall(PHYSICS "::IgnoreLayerCollision_Internal", [](int32_t layer1, int32_t layer2, bool ignore)
                     { GetPhysics2DSettings()->IgnoreLayerCollision(layer1, layer2, ignore); });
    BindInternalCall(PHYSICS "::GetIgnoreLayerCollision_Internal", [](int32_t layer1, int32_t layer2)
                     { return GetPhysics2DSettings()->GetIgnoreLayerCollision(layer1, layer2); });
    BindInternalCall(PHYSICS "::SetLayerCollisionMask_Internal",
                     [](int32_t layer, uint32_t mask) { GetPhysics2DSettings()->SetLayerCollisionMask(layer, mask); });
    BindInternalCall(PHYSICS "::GetLayerCollisionMask_Internal",
                     [](int32_t layer) { return GetPhysics2DSettings()->GetLayerCollisionMask(layer); });
}

void BindScenes()
{
    BindInternalCall(PHYSICS "::Simulate_Internal_Injected", [](const PhysicsScene2DHandle& scene, float step)
                     { return GetPhysics2DManager()->SimulateScript(scene.handle, step); });
    BindInternalCall(PHYSICS "::SyncTransforms", [] { GetPhysics2DManager()->SyncTransforms(); });
    BindInternalCall("QuarnEngine.PhysicsScene2D::IsValid_Internal_Injected", [](const PhysicsScene2DHandle& scene)
                     { return GetPhysics2DManager()->GetPhysicsScene(scene.handle) != nullptr; });
    BindInternalCall("QuarnEngine.PhysicsScene2D::IsEmpty_Internal_Injected",
                     [](const PhysicsScene2DHandle& scene) { return GetPhysics2DManager()->IsEmpty(scene.handle); });
    BindInternalCall("QuarnEngine.PhysicsSceneExtensions2D::GetPhysicsScene_Internal_Injected", [](const int32_t& scene)
                     { return PhysicsScene2DHandle{Physics2DManager::GetPhysicsSceneHandleForScene(scene)}; });
}
} // namespace

void RegisterPhysics2DCalls()
{
    BindSettings();
    BindCollisionRules();
    BindScenes();
    BindRigidbody2DCalls();
    BindCollider2DCalls();
    BindShape2DCalls();
    BindQuery2DCalls();
    BindJoint2DCalls();
    BindEffector2DCalls();
}
