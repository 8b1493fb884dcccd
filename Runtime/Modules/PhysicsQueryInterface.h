#pragma once

#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>
#include <span>

class Collider;
class GameObject;
class Rigidbody;
struct Ray;
template <class T>
class dynamic_array;

/// Where a ray meets a collider. Scripts have the same struct.
struct RaycastHit
{
    Vector3f point;
    Vector3f normal;
    uint32_t faceIndex; ///< of a mesh; else 0xFFFFFFFF
    float distance;
    Vector2f textureCoord;
    int32_t colliderID; ///< instance ID
};
static_assert(sizeof(RaycastHit) == 44);

enum QueryTriggerInteraction : int32_t
{
    kQueryTriggersUseGlobal = 0, ///< as the physics settings say
    kQueryTriggersIgnore = 1,
    kQueryTriggersCollide = 2
};

/// Four particles on their way, as spheres.
struct alignas(16) ParticleSweeps
{
    int32_t particles[4]; ///< their indices
    float startX[4], startY[4], startZ[4];
    float endX[4], endY[4], endZ[4];
    float radius[4];
};
static_assert(sizeof(ParticleSweeps) == 128);

/// The same, with room for what they have met.
struct alignas(16) ParticleTriggerSweeps : ParticleSweeps
{
    uint32_t isHit[4];
    uint32_t colliders[4]; ///< an index into the list of colliders, or a bit for each of them
};
static_assert(sizeof(ParticleTriggerSweeps) == 160);

struct ParticleCollisionSettings
{
    uint32_t layerMask;
    int32_t maxColliders; ///< that are looked at
    float colliderForce;
    bool collidesWithDynamic;
    bool multiplyForceBySize;
    bool multiplyForceBySpeed;
    bool multiplyForceByAngle;
};

struct ParticleCollision
{
    int32_t particle;
    Vector3f start;
    Vector3f direction;
    Vector3f normal;
    Vector3f position; ///< the particle's centre when it hits
    int32_t colliderID;
    int32_t bodyID; ///< the collider's when there is none
};

struct ParticleForce
{
    Vector3f force;
    Vector3f position;
    Rigidbody* body;
};

enum ParticleTriggerMode : int32_t
{
    kMeetAnyCollider = 0, ///< whichever it is
    kMeetFirstCollider = 1,
    kMeetAllColliders = 2
};

/// The queries of cameras, lens flares and particles to the 3D physics.
class PhysicsQueryInterface
{
public:
    // --- Particles. Jobs may ask, several at once, while nothing changes. ---

    /// Appends what the particles hit, and how they push it. `timeSteps` tells how long each lane takes from start to
    /// end.
    virtual void CollideParticlesWithWorld(uint32_t physicsScene, const float (&timeSteps)[4],
                                           std::span<const ParticleSweeps> sweeps, int32_t particleCount,
                                           const ParticleCollisionSettings& settings,
                                           dynamic_array<ParticleCollision>& collisions,
                                           dynamic_array<ParticleForce>& forces) = 0;
    /// Main thread only.
    virtual void ApplyColliderForces(std::span<const ParticleForce> forces) = 0;
    virtual void CollideParticlesWithColliders(std::span<ParticleTriggerSweeps> sweeps,
                                               std::span<Collider* const> colliders, ParticleTriggerMode mode) = 0;

    // --- Rays ---

    /// Finds the nearest hit. The ray's direction has length 1.
    virtual bool Raycast(uint32_t physicsScene, const Ray& ray, uint32_t layerMask, QueryTriggerInteraction triggers,
                         RaycastHit& hit, float distance) = 0;
    /// Appends all hits.
    virtual void RaycastAll(uint32_t physicsScene, const Ray& ray, uint32_t layerMask, QueryTriggerInteraction triggers,
                            dynamic_array<RaycastHit>& hits, float distance) = 0;
    /// The game object of the collider's body, or else its own. Null when the collider is gone.
    virtual GameObject* GetColliderGameObject(int32_t colliderID) = 0;

protected:
    ~PhysicsQueryInterface() = default;
};
