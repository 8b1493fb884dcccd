#pragma once

#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstddef>
#include <cstdint>

class Collider2D;
class CollisionPair2D;
class Rigidbody2D;

/// The physics modules give each scene a world of its own, in which nothing touches other scenes.
class PhysicsSceneInterface
{
public:
    virtual uint32_t CreatePhysicsScene() = 0;
    virtual void ReleasePhysicsScene(uint32_t handle) = 0;
    virtual uint32_t GetDefaultPhysicsScene() const = 0;
    /// Tells the physics of moved transforms, in all scenes.
    virtual void SyncTransforms() {}

protected:
    ~PhysicsSceneInterface() = default;
};

struct ParticleForce2D
{
    Vector3f force;
    Vector3f position;
    Rigidbody2D* body;
};

/// The functions of the 2D physics for the rest of the engine.
class Physics2DModuleInterface : public PhysicsSceneInterface
{
public:
    /// The Collision2D object that a script gets with a message of the collision.
    virtual ScriptingObjectPtr ConvertCollision2DForScript(const CollisionPair2D& collision) = 0;

    /// Finds the first thing that a ray in space meets in one of these layers: the collider's game object, or its
    /// body's.
    virtual GameObject* GetRayIntersection(uint32_t physicsScene, const Ray& ray, float distance, uint32_t layerMask)
    {
        return nullptr;
    }

    // The same as in PhysicsModuleInterface.
    virtual void SyncTransformsIfAutomatic() {}
    virtual uint32_t GetPhysicsSceneOfGameObject(const GameObject& gameObject) const
    {
        return GetDefaultPhysicsScene();
    }
    virtual Vector2f GetGravity() const { return {0, 0}; }
    virtual Vector2f GetBodyVelocity(const Rigidbody2D& body) const { return {0, 0}; }
    virtual bool IsKinematic(const Rigidbody2D& body) const { return false; }

    // Particles collide as in PhysicsQueryInterface. Here they are circles, and keep their depth.
    virtual void CollideParticlesWithWorld(uint32_t physicsScene, const float (&timeSteps)[4],
                                           std::span<const ParticleSweeps> sweeps, int32_t particleCount,
                                           const ParticleCollisionSettings& settings,
                                           dynamic_array<ParticleCollision>& collisions,
                                           dynamic_array<ParticleForce2D>& forces)
    {
    }
    virtual void ApplyColliderForces(std::span<const ParticleForce2D> forces) {}
    virtual void CollideParticlesWithColliders(std::span<ParticleTriggerSweeps> sweeps,
                                               std::span<Collider2D* const> colliders, ParticleTriggerMode mode)
    {
    }

protected:
    ~Physics2DModuleInterface() = default;
};
