#pragma once

#include "Modules/ParticleSystem/Collision/ParticleCollisionMemory.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/XorshiftRandom.h"

class ParticleSystemUpdateContext;
class Transform;

struct CollisionSettings
{
    enum class Type : int32_t
    {
        kPlanes,
        kWorld
    };
    enum class Mode : int32_t
    {
        k3D,
        k2D
    };
    /// The ways to find collisions. Below high, particles take their turns, and remember what others have met.
    enum class Quality : int32_t
    {
        kHigh,
        kMedium,
        kLow
    };

    static constexpr SettingRange<float> kBounceRange = {0, 2};

    bool enabled = false;
    Type type = Type::kPlanes;
    Mode collisionMode = Mode::k3D; ///< which colliders
    float colliderForce = 0;
    bool multiplyColliderForceByCollisionAngle = true;
    bool multiplyColliderForceByParticleSpeed = false;
    bool multiplyColliderForceByParticleSize = false;
    MinMaxCurve dampen{0};                ///< the part of the speed that is lost
    MinMaxCurve bounce{1};                ///< 1: back as it came, 0: along the surface
    MinMaxCurve energyLossOnCollision{0}; ///< the part of its life that a particle loses
    float minKillSpeed = 0;               ///< slower ones die
    float maxKillSpeed = 10000;           ///< faster ones die
    float radiusScale = 1;
    bool collidesWithDynamic = true;
    int32_t maxCollisionShapes = 256;
    bool interiorCollisions = false; ///< kept for scripts
    BitField collidesWith = {~0u};
    Quality quality = Quality::kHigh;
    float voxelSize = 0.5F; ///< the smaller, the more exact the memory
    bool collisionMessages = false;
    dynamic_array<PPtr<Transform>> planes{kMemParticles};
};

/// Lets particles bounce off planes, or off the colliders of the scene.
class CollisionModule final : public ParticleSystemModule<CollisionModule, CollisionSettings>
{
public:
    static const char* GetTypeString() { return "CollisionModule"; }
    static constexpr int16_t kVersion = 4;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    /// Resets all settings but the planes.
    void Reset() { ResetAllBut(planes); }

    void ResetSeeds(uint32_t seed) { random.SetSeed(seed); }

    /// Whether the module asks the physics. Then nothing there may change until the job has ended.
    bool ReadsPhysics() const { return enabled && type == Type::kWorld; }
    /// Reads the planes, for the jobs of an update.
    void Prepare(ParticleSystemUpdateContext& context);
    /// Moves particles on, and lets them bounce. `steps` has a time step for each lane of a group.
    void Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps);

    // These are only used while the system runs.
    XorshiftRandom4 random;
    ParticleCollisionMemory memory;

private:
    void CollideWithPlanes(const ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps,
                           dynamic_array<ParticleCollision>& hits) const;
    /// Returns how many of the hits the physics has found just now. They come first.
    size_t CollideWithWorld(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps,
                            dynamic_array<ParticleCollision>& hits);
    void Respond(ParticleSystemUpdateContext& context, Float4 steps, const dynamic_array<ParticleCollision>& hits,
                 size_t foundCount);
    bool HasMemory() const { return type == Type::kWorld && quality != Quality::kHigh; }
};
