#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/XorshiftRandom.h"
#include "Runtime/Modules/PhysicsScenes.h"
#include "Runtime/Player/SteadyVelocity.h"

/// The state of an emission between two steps, and of the particles that the last one has emitted.
struct ParticleSystemEmissionState
{
    float particleSpacing = 0;   ///< the part of the step between two particles that came by rate
    float toEmitAccumulator = 0; ///< the fraction of a particle that is due
    float burstFraction = 0;     ///< how long before the end of the step the last burst came, from 0 to 1
    XorshiftRandom random;
};

/// Particles that are to be made later, all at once: see EmitProcedural.
struct ParticleEmissionBatch
{
    float time;     ///< on the clock of the system
    float age;      ///< of each particle, but for those with a spacing
    float firstAge; ///< of the youngest particle with a spacing, in spacings
    float spacing;  ///< how much older each such particle is than the one before
    uint32_t count;
    uint64_t spacedCount;
};

/// The ages of four particles of the batch, from the k-th on.
inline Float4 GetBatchAges(const ParticleEmissionBatch& batch, uint32_t k)
{
    const Float4 numbers = Splat(float(k)) + Float4{0, 1, 2, 3};
    return batch.age + (numbers < float(batch.spacedCount) ? (batch.firstAge + numbers) * batch.spacing : Splat(0));
}

enum class ParticleSystemPlayState : uint32_t
{
    kStopped,
    kPlaying,
    kPaused
};

/// The kind of body that carries the emitter.
enum class ParticleSystemBodyKind : uint32_t
{
    kUnknown, ///< nobody has looked yet
    k3D,
    k2D,
    kNone
};

/// The properties of the renderer that an update needs. They are copied before it: jobs don't look for components.
struct ParticleRendererInfo
{
    bool exists = false;
    bool stretches = false; ///< particles along their way
    bool drawsMeshes = false;
    bool isFreeform = false; ///< what is stretched reaches ahead, too
    float velocityScale = 0;
    float lengthScale = 0;
    Vector3f pivot = Vector3f::kZero;
    MinMaxAABB meshBounds;
};

/// The state of a running particle system, besides its particles. Nothing of it is stored. During an update it belongs
/// to the job.
struct ParticleSystemRuntimeState
{
    // --- Time ---

    float time = 0; ///< within the loop
    uint32_t loopCount = 0;
    float pendingTime = 0; ///< has passed, but was not simulated yet
    float startDelayRemaining = 0;
    double stopTime = 0;      ///< when emission ended, by the system's clock
    double cullTime = 0;      ///< since when a culled system rests, by the same clock
    uint32_t drivenFrame = 0; ///< the last frame in which another system drove it, by the manager's count

    ParticleSystemPlayState playState = ParticleSystemPlayState::kStopped;
    bool needsRestart = true;  ///< the next Play starts over
    bool stopEmitting = false; ///< it ends with its last particle
    bool justStarted = true;   ///< no update since Play
    bool culled = false;       ///< out of sight, and at rest
    bool transformRefresh = false;
    bool turnedByModules = false; ///< angular velocities come from modules, not from scripts

    /// Whether missed time can be made up for at once, and whether scripts have changed something since the start,
    /// which prevents it.
    bool proceduralSupported = true;
    bool modifiedAtRuntime = false;

    // Scripts have asked for these arrays.
    bool keepRotation3D = false;
    bool keepSize3D = false;

    // --- Place: see ParticleSystem::UpdateEmitterTransforms ---

    Matrix4x4f localToWorld = Matrix4x4f::identity;        ///< of the simulation space
    Matrix4x4f worldToLocal = Matrix4x4f::identity;        ///< its inverse
    Matrix4x4f emitterToSimulation = Matrix4x4f::identity; ///< for systems in world space, it leads to the world
    Quaternionf emitterRotation = Quaternionf::kIdentity;  ///< in the world
    Matrix3x3f emitterLocalRotation = Matrix3x3f::identity;
    Matrix3x3f shapeScale = Matrix3x3f::identity; ///< the scale of the emission shape; skewed below an uneven scale
    Vector3f emitterScale = Vector3f::kOne;       ///< the part of the scale that is in the emitter's matrix
    bool rendererAlignmentIsOne = false;          ///< particles are turned as the world is, whatever the emitter does

    Vector3f previousEmitterPosition = Vector3f::kZero;
    Vector3f emitterWayPerSecond = Vector3f::kZero; ///< in this update: new particles lie along it
    Vector3f emitterVelocity = Vector3f::kZero;     ///< the same without jerks, also where fixed steps move the emitter
    SteadyVelocity measuredVelocity;                ///< the part of emitterVelocity that comes from no body
    float restingTime = 0;                          ///< since the emitter last moved
    float lastDeltaTime = 0;

    ParticleSystemBodyKind bodyKind = ParticleSystemBodyKind::kUnknown;
    int32_t bodyInstanceID = 0;
    bool hasPreviousBodyPosition = false; ///< the following three are known
    Vector3f previousBodyPosition = Vector3f::kZero;
    Vector3f bodyPosition = Vector3f::kZero;
    Vector3f bodyVelocity = Vector3f::kZero;

    // --- Particles ---

    ParticleRendererInfo renderer;
    MinMaxAABB bounds{Vector3f::kZero, Vector3f::kZero}; ///< in the simulation space, with room for their size
    bool areBoundsDirty = false;                         ///< particles have come since, from other systems perhaps
    float maxParticleSize = 0;                           ///< the largest size that scripts have set
    uint32_t ringIndex = 0;                              ///< the slot that a new particle takes next

    ParticleSystemEmissionState emission;
    dynamic_array<ParticleEmissionBatch> proceduralEmissions{kMemParticles};

    // In each step, world collisions ask for as many particles as the budget allows. They begin where they ended
    // before.
    uint64_t collisionQueryBudget = 0;
    uint64_t collisionQueryCursor = 0;
    // The pushes of particles against colliders. They are applied once the job has ended.
    dynamic_array<ParticleForce> colliderForces{kMemParticles};
    dynamic_array<ParticleForce2D> colliderForces2D{kMemParticles};
};
