#pragma once

#include "Modules/Physics2D/Contacts/ScriptCollisions2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Modules/PhysicsScenes.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <memory>

class GameObject;

/// Drives the 2D physics: keeps its scenes, steps them, and lets bodies and transforms follow one another.
///
///     if (Physics2DManager* manager = GetPhysics2DManager())
///         manager->Simulate(*manager->GetPhysicsScene(handle), 0.02F);
///
/// The player loop steps the default scene; others are stepped by scripts. Main thread only.
class Physics2DManager final : public Physics2DModuleInterface
{
public:
    static constexpr uint32_t kNoPhysicsScene = 0xFFFFFFFF;

    /// Takes its place in the player loop, and makes the default scene.
    Physics2DManager();
    ~Physics2DManager();
    Physics2DManager(const Physics2DManager&) = delete;
    Physics2DManager& operator=(const Physics2DManager&) = delete;

    // --- Scenes, by their handles, which are never used again ---

    uint32_t CreatePhysicsScene() override;
    void ReleasePhysicsScene(uint32_t handle) override;
    uint32_t GetDefaultPhysicsScene() const override { return m_DefaultScene; }
    PhysicsSceneWorld* GetPhysicsScene(uint32_t handle) const; ///< null when it is gone
    PhysicsSceneWorld* GetPhysicsSceneForGameObject(const GameObject& gameObject) const;
    /// Finds the physics scene of a scene of the game. Returns kNoPhysicsScene when there is no such scene.
    static uint32_t GetPhysicsSceneHandleForScene(int32_t sceneHandle);
    bool IsEmpty(uint32_t handle) const; ///< also true for a scene that doesn't exist
    /// Calls the function for all scenes, in the order in which they were made.
    template <class Function>
    void ForEachPhysicsScene(const Function& function) const
    {
        for (const auto& scene : m_Scenes)
            function(*scene);
    }

    void SetGravityAll(const Vector2f& gravity);

    // --- Steps ---

    /// Steps a scene for a script. The default scene can only be stepped when the settings leave it to scripts. What is
    /// refused is logged.
    bool SimulateScript(uint32_t handle, float step);
    bool Simulate(PhysicsSceneWorld& scene, float step);
    /// Has transforms show bodies on their way between two steps.
    void InterpolatePoses(PhysicsSceneWorld& scene);

    // --- Transforms that others move ---

    /// Takes bodies and colliders to where their transforms are by now. Composites that have changed merge.
    void SyncTransforms() override;
    /// Called before each look at the physics. Syncs the transforms if the settings ask for it.
    void AutoSyncTransforms();

    void SetBodyNotifications(const Rigidbody2D& body, bool isInterested);
    void AddCollider(const Collider2D& collider);
    void RemoveCollider(const Collider2D& collider);

    // --- What other modules ask ---

    void SyncTransformsIfAutomatic() override { AutoSyncTransforms(); }
    uint32_t GetPhysicsSceneOfGameObject(const GameObject& gameObject) const override;
    Vector2f GetGravity() const override;
    Vector2f GetBodyVelocity(const Rigidbody2D& body) const override;
    bool IsKinematic(const Rigidbody2D& body) const override;
    ScriptingObjectPtr ConvertCollision2DForScript(const CollisionPair2D& collision) override;
    GameObject* GetRayIntersection(uint32_t physicsScene, const Ray& ray, float distance, uint32_t layerMask) override;
    void CollideParticlesWithWorld(uint32_t physicsScene, const float (&timeSteps)[4],
                                   std::span<const ParticleSweeps> sweeps, int32_t particleCount,
                                   const ParticleCollisionSettings& settings,
                                   dynamic_array<ParticleCollision>& collisions,
                                   dynamic_array<ParticleForce2D>& forces) override;
    void ApplyColliderForces(std::span<const ParticleForce2D> forces) override;
    void CollideParticlesWithColliders(std::span<ParticleTriggerSweeps> sweeps, std::span<Collider2D* const> colliders,
                                       ParticleTriggerMode mode) override;

    /// The transform systems that must not hear of a pose that the physics itself has written.
    uint64_t GetSystemMask() const;

private:
    void RegisterTransformSystems();
    void UnregisterTransformSystems();
    void SyncBodies();
    void SyncColliders();
    void SetColliderNotifications(const GameObject& gameObject, bool isInterested);

    dynamic_array<std::unique_ptr<PhysicsSceneWorld>> m_Scenes{kMemPhysics2D}; // the index is the handle
    uint32_t m_NextHandle = 0;
    uint32_t m_DefaultScene = kNoPhysicsScene;
    core::hash_map<int32_t, int32_t> m_ColliderCounts{kMemPhysics2D}; // by the game object's instance ID

    struct ChangeSystems
    {
        TransformChangeSystemHandle bodyPosition = -1;
        TransformChangeSystemHandle bodyRotation = -1;
        TransformChangeSystemHandle bodyScale = -1;
        TransformChangeSystemHandle bodyAnimation = -1;
        TransformChangeSystemHandle bodyItself = -1; ///< also moved, but not with a parent
        TransformChangeSystemHandle collider = -1;
        TransformHierarchySystemHandle bodyParent = -1;
        TransformHierarchySystemHandle colliderParent = -1;
    };
    ChangeSystems m_Systems;
    ScriptCollisions2D m_ScriptCollisions;
};

/// The manager, or null while there is no 2D physics.
inline Physics2DManager* GetPhysics2DManager()
{
    return static_cast<Physics2DManager*>(GetPhysics2DModuleInterface());
}
