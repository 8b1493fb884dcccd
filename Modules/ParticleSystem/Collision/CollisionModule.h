#pragma once

#include "Modules/ParticleSystem/Collision/ParticleCollisionMemory.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/XorshiftRandom.h"

class ParticleSystemUpdateContext;
class Transform;

/// Particles bounce off planes, or off the colliders of the scene.
class CollisionModule final : public ParticleSystemModule
{
public:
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
    /// Below high, particles take their turns, and remember what others have met.
    enum class Quality : int32_t
    {
        kHigh,
        kMedium,
        kLow
    };

    static constexpr SettingRange<float> kBounceRange = {0, 2};

    static const char* GetTypeString() { return "CollisionModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    CollisionModule() { Reset(); }

    /// All but the planes.
    void Reset() override;
    void ResetSeeds(uint32_t seed) { random.SetSeed(seed); }

    /// Whether it asks the physics. Then nothing there may change until the job has ended.
    bool ReadsPhysics() const { return enabled && type == Type::kWorld; }
    /// Looks at the planes, for the jobs of an update.
    void Prepare(ParticleSystemUpdateContext& context);
    /// `steps`: for each lane of a group.
    void Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps);

    Type type;
    Mode collisionMode; ///< which colliders
    float colliderForce;
    bool multiplyColliderForceByCollisionAngle;
    bool multiplyColliderForceByParticleSpeed;
    bool multiplyColliderForceByParticleSize;
    MinMaxCurve dampen;                ///< the part of the speed that is lost
    MinMaxCurve bounce;                ///< 1: back as it came, 0: along the surface
    MinMaxCurve energyLossOnCollision; ///< the part of its life that a particle loses
    float minKillSpeed;                ///< slower ones die
    float maxKillSpeed;                ///< as do faster ones
    float radiusScale;
    bool collidesWithDynamic;
    int32_t maxCollisionShapes;
    bool interiorCollisions; ///< kept for scripts
    BitField collidesWith;
    Quality quality;
    float voxelSize; ///< the smaller, the more exact the memory
    bool collisionMessages;
    dynamic_array<PPtr<Transform>> planes{kMemParticles};

    // While the system runs
    XorshiftRandom4 random;
    ParticleCollisionMemory memory;

private:
    void CollideWithPlanes(const ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps,
                           dynamic_array<ParticleCollision>& hits) const;
    void CollideWithWorld(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps,
                          dynamic_array<ParticleCollision>& hits);
    void Respond(ParticleSystemUpdateContext& context, Float4 steps, const dynamic_array<ParticleCollision>& hits);
    bool HasMemory() const { return type == Type::kWorld && quality != Quality::kHigh; }
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);
};
