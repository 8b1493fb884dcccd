#include "Modules/Physics2D/Physics2DManager.h"

#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Queries/ParticleQuery2D.h"
#include "Modules/Physics2D/Queries/SceneQuery2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

// --- The player loop ---

namespace
{
SimulationMode2D GetSimulationMode()
{
    const Physics2DSettings* settings = GetPhysics2DSettings();
    return settings ? settings->GetSimulationMode() : kSimulate2DInFixedUpdate;
}

PhysicsSceneWorld& GetDefaultScene()
{
    Physics2DManager& manager = *GetPhysics2DManager();
    return *manager.GetPhysicsScene(manager.GetDefaultPhysicsScene());
}

void FixedUpdate()
{
    if (!IsPlayingThisFrame())
        GetPhysics2DManager()->SyncTransforms();
    else if (GetSimulationMode() == kSimulate2DInFixedUpdate)
        GetPhysics2DManager()->Simulate(GetDefaultScene(), GetTimeManager().GetFixedDeltaTime());
}

void PreUpdate()
{
    if (IsPlayingThisFrame() && GetSimulationMode() != kSimulate2DInUpdate)
        GetPhysics2DManager()->InterpolatePoses(GetDefaultScene());
}

void LateUpdate()
{
    if (IsPlayingThisFrame() && GetSimulationMode() == kSimulate2DInUpdate)
        GetPhysics2DManager()->Simulate(GetDefaultScene(), GetTimeManager().GetDeltaTime());
}

void SetPlayerLoopSteps(bool enabled)
{
    const auto set = [&](PlayerLoopSystem system, PlayerLoopStep step)
    { SetPlayerLoopStep(system, enabled ? step : nullptr); };
    set(PlayerLoopSystem::FixedUpdate_Physics2DFixedUpdate, &FixedUpdate);
    set(PlayerLoopSystem::PreUpdate_Physics2DUpdate, &PreUpdate);
    set(PlayerLoopSystem::PreLateUpdate_Physics2DLateUpdate, &LateUpdate);
}

void RecreateEmptyWorlds()
{
    Physics2DManager& manager = *GetPhysics2DManager();
    manager.ForEachPhysicsScene([&](PhysicsSceneWorld& scene) { scene.RecreateWorld(manager.GetGravity()); });
}

void ReleaseScriptObjects(void* collisions)
{
    static_cast<ScriptCollisions2D*>(collisions)->Release();
}
} // namespace

Physics2DManager::Physics2DManager()
{
    RegisterTransformSystems();
    m_DefaultScene = CreatePhysicsScene();
    SetPlayerLoopSteps(true);
    GlobalCallbacks::Get().sceneObjectsUnloaded.Register(&RecreateEmptyWorlds);
    GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&ReleaseScriptObjects, &m_ScriptCollisions);
}

Physics2DManager::~Physics2DManager()
{
    GlobalCallbacks::Get().sceneObjectsUnloaded.Unregister(&RecreateEmptyWorlds);
    GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&ReleaseScriptObjects, &m_ScriptCollisions);
    SetPlayerLoopSteps(false);
    UnregisterTransformSystems();
    CompositeCollider2D::MergeChanged(); // forgets composites that are gone
}

// --- Scenes ---

uint32_t Physics2DManager::CreatePhysicsScene()
{
    m_Scenes.push_back(std::make_unique<PhysicsSceneWorld>(m_NextHandle, GetGravity()));
    return m_NextHandle++;
}

void Physics2DManager::ReleasePhysicsScene(uint32_t handle)
{
    PhysicsSceneWorld* scene = GetPhysicsScene(handle);
    if (!scene || handle == m_DefaultScene)
        return;
    scene->isUnwanted = true;
    if (!scene->isSimulating)
        m_Scenes.erase(std::ranges::find(m_Scenes, scene, [](const auto& each) { return each.get(); }));
}

PhysicsSceneWorld* Physics2DManager::GetPhysicsScene(uint32_t handle) const
{
    const auto found = std::lower_bound(m_Scenes.begin(), m_Scenes.end(), handle,
                                        [](const auto& scene, uint32_t other) { return scene->GetHandle() < other; });
    return found != m_Scenes.end() && (*found)->GetHandle() == handle ? found->get() : nullptr;
}

uint32_t Physics2DManager::GetPhysicsSceneOfGameObject(const GameObject& gameObject) const
{
    const RuntimeScene* scene = gameObject.GetTransform()->GetScene();
    return scene ? scene->GetPhysicsScene2D() : m_DefaultScene;
}

PhysicsSceneWorld* Physics2DManager::GetPhysicsSceneForGameObject(const GameObject& gameObject) const
{
    return GetPhysicsScene(GetPhysicsSceneOfGameObject(gameObject));
}

uint32_t Physics2DManager::GetPhysicsSceneHandleForScene(int32_t sceneHandle)
{
    const RuntimeScene* scene = GetSceneManager().GetSceneByHandle(sceneHandle);
    return scene ? scene->GetPhysicsScene2D() : kNoPhysicsScene;
}

bool Physics2DManager::IsEmpty(uint32_t handle) const
{
    const PhysicsSceneWorld* scene = GetPhysicsScene(handle);
    return !scene || scene->IsEmpty();
}

void Physics2DManager::SetGravityAll(const Vector2f& gravity)
{
    for (const auto& scene : m_Scenes)
    {
        PhysicsWorld2D& world = *scene->GetWorld();
        world.gravity = gravity;
        if (gravity == Vector2f::kZero)
            continue;
        for (PhysicsBody2D* body : world.GetMovingBodies())
            if (body->IsDynamic() && body->gravityScale != 0)
                body->WakeUp();
    }
}

// --- Steps ---

bool Physics2DManager::SimulateScript(uint32_t handle, float step)
{
    if (handle == m_DefaultScene && GetSimulationMode() != kSimulate2DByScript)
    {
        LogWarning("Physics2D.Simulate(...) was called but simulation mode was not set to 'Script'. You should set the "
                   "simulation mode to 'Script' before calling this function therefore the simulation was not run.");
        return false;
    }
    PhysicsSceneWorld* scene = GetPhysicsScene(handle);
    if (!scene)
    {
        LogWarning("Physics2D.Simulate(...) was called with an invalid scene handle therefore the simulation was not "
                   "run.");
        return false;
    }
    return Simulate(*scene, step);
}

static bool CanStep(const PhysicsSceneWorld& scene, float step)
{
    if (!std::isfinite(step))
        LogWarning("Physics2D.Simulate(...) was called with an infinite time. This is not supported therefore the "
                   "simulation was not run.");
    else if (step < 0)
        LogWarning("2D Physics Simulate(...) was called with a negative time. This is not supported therefore the "
                   "simulation was not run.");
    else if (scene.isSimulating)
        LogWarning("2D Physics Simulate(...) was called from a physics callback. This is not supported as it can cause "
                   "many side effects therefore the simulation was not run.");
    else
        return true;
    return false;
}

bool Physics2DManager::Simulate(PhysicsSceneWorld& scene, float step)
{
    SyncTransforms();
    if (scene.IsEmpty())
        return true;
    if (!CanStep(scene, step))
        return false;
    scene.isSimulating = true;
    scene.lastSimulationTime = GetTimeManager().GetCurTime(); // of the fixed clock within a fixed step
    scene.lastSimulationStep = step;
    SetupMovementStates(scene, step);
    const Physics2DSettings* settings = GetPhysics2DSettings();
    constexpr int32_t kMostIterations = 1000; // more make nothing better, and a game would never get through them
    scene.Step(step, settings ? std::min(settings->GetVelocityIterations(), kMostIterations) : 8,
               settings ? std::min(settings->GetPositionIterations(), kMostIterations) : 3);
    const uint64_t ownSystems = GetSystemMask();
    scene.ForEachBody([&](Rigidbody2D& body) { body.WriteBackPose(ownSystems); });
    scene.UpdateEffectors(step);
    scene.BreakJoints();
    scene.GetContacts().SendCallbacks();
    scene.isSimulating = false;
    if (scene.isUnwanted)
        ReleasePhysicsScene(scene.GetHandle());
    return true;
}

void Physics2DManager::InterpolatePoses(PhysicsSceneWorld& scene)
{
    if (scene.IsEmpty() || scene.lastSimulationStep < kSolverEpsilon || scene.GetMovementStates().empty())
        return;
    SyncTransforms();
    const double elapsed = GetTimeManager().GetCurTime() - scene.lastSimulationTime;
    const auto part = float(std::clamp(elapsed / scene.lastSimulationStep, 0.0, 1.0));
    ComputeShownPoses(scene, part, float(elapsed));
    for (MovementState2D* state : scene.GetMovementStates())
    {
        if (!IsInterpolatedNow(*state))
            continue;
        Transform& transform = state->owner.GetTransform();
        const Vector3f& shown = state->shown.position;
        transform.SetPositionAndRotationExcluding({shown.x, shown.y, transform.GetPosition().z}, state->shown.rotation,
                                                  GetSystemMask());
    }
}

// --- For other modules ---

GameObject* Physics2DManager::GetRayIntersection(uint32_t physicsScene, const Ray& ray, float distance,
                                                 uint32_t layerMask)
{
    const auto hits = SceneQuery2D(GetPhysicsScene(physicsScene), MakeLayerFilter2D(layerMask))
                          .RayIntersection(ray.origin, ray.direction, distance);
    if (hits.empty())
        return nullptr;
    const auto* collider = static_cast<const Collider2D*>(Object::FindLoaded(hits[0].colliderID));
    const Rigidbody2D* body = collider->GetAttachedRigidbody();
    return &(body ? body->GetGameObject() : collider->GetGameObject());
}

void Physics2DManager::CollideParticlesWithWorld(uint32_t physicsScene, const float (&timeSteps)[4],
                                                 std::span<const ParticleSweeps> sweeps, int32_t particleCount,
                                                 const ParticleCollisionSettings& settings,
                                                 dynamic_array<ParticleCollision>& collisions,
                                                 dynamic_array<ParticleForce2D>& forces)
{
    if (const PhysicsSceneWorld* scene = GetPhysicsScene(physicsScene))
        CollideParticles2D(*scene, timeSteps, sweeps, particleCount, settings, collisions, forces);
}

Vector2f Physics2DManager::GetGravity() const
{
    const Physics2DSettings* settings = GetPhysics2DSettings();
    return settings ? settings->GetGravity() : Vector2f::kZero;
}

Vector2f Physics2DManager::GetBodyVelocity(const Rigidbody2D& body) const
{
    return body.GetVelocity();
}

ScriptingObjectPtr Physics2DManager::ConvertCollision2DForScript(const CollisionPair2D& collision)
{
    const auto stepped = std::ranges::count_if(m_Scenes, [](const auto& scene) { return scene->isSimulating; });
    return m_ScriptCollisions.Convert(collision, stepped > 1);
}

bool Physics2DManager::IsKinematic(const Rigidbody2D& body) const
{
    return body.GetBodyType() == kKinematicRigidbody;
}

void Physics2DManager::ApplyColliderForces(std::span<const ParticleForce2D> forces)
{
    ApplyParticleForces2D(forces);
}

void Physics2DManager::CollideParticlesWithColliders(std::span<ParticleTriggerSweeps> sweeps,
                                                     std::span<Collider2D* const> colliders, ParticleTriggerMode mode)
{
    FindParticleTriggers2D(sweeps, colliders, mode);
}
