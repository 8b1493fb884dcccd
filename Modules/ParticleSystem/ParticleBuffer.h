#pragma once

#include "Modules/ParticleSystem/ParticleCollisionEvent.h"
#include "Modules/ParticleSystem/ParticleTrails.h"
#include "Modules/ParticleSystem/ParticleTriggerEntry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/DynamicBitSet.h"
#include "Runtime/Math/Float4.h"

#include <span>

/// A vector for each particle, by its components.
struct ParticleVectors
{
    Vector3f Get(size_t index) const { return {x[index], y[index], z[index]}; }
    void Set(size_t index, const Vector3f& value)
    {
        x[index] = value.x;
        y[index] = value.y;
        z[index] = value.z;
    }

    dynamic_array<float> x{kMemParticles};
    dynamic_array<float> y{kMemParticles};
    dynamic_array<float> z{kMemParticles};
};

/// The particles of one system: a value of each kind for every slot, in arrays of their own. Which particle lies where
/// has no meaning; one that dies leaves its slot to the last one.
///
///     for (size_t i = 0; i < particles.GetCount(); i += 4)
///         Age(&particles.agePercent[i]);
///
/// Kernels work on four particles at a time, from a multiple of four on. There is always room for the whole last group:
/// the capacity is a multiple of 32.
///
/// Some kinds are there only while a flag says so. To add one, call its function: it fills in what the particles that
/// are alive should have.
class ParticleBuffer
{
public:
    static constexpr int kEmitAccumulatorCount = 2;
    static constexpr int kCustomDataStreams = 2;

    /// An age at which a particle is sure to be dead: it dies when its age has passed 100.
    static constexpr float kDeadAge = 100.00001F;

    size_t GetCount() const { return position.x.size(); }
    size_t GetCapacity() const { return position.x.capacity(); }
    void Reserve(size_t count);
    /// Changes the number of particles. The values of new ones are left to the caller.
    void SetCount(size_t count);
    /// Fills the last group with copies of the last particle, where it has none of its own.
    void PadToFour();
    void CopyParticle(size_t to, size_t from);
    /// Forgets the particle that was in this slot: its trail, its light, whether it was in a trigger.
    void ResetHistory(size_t index);

    bool HasTriggerEvents() const;
    /// Moves trigger events to the present slots of their particles, after some have died. `origins` are the slots that
    /// those left had before.
    void FollowTriggerEvents(std::span<const uint32_t> origins);
    /// Whether the event is still about the particle in that slot.
    bool IsCurrent(const ParticleTriggerEntry& event) const
    {
        return event.particleIndex < GetCount() && randomSeed[event.particleIndex] == event.randomSeed;
    }
    /// Says whether only a trail is left of the particle in that slot. It has died, and meets no triggers any more.
    bool IsGone(size_t index) const { return hasTrails && trails.Get(index).isLeftBehind; }
    /// Drops trigger events whose particles are gone. Scripts give changed particles back in the order of the events.
    void DropLostTriggerEvents();

    void EnableAxisOfRotation();
    void EnableAngularVelocity();
    void EnableCurrentSize();
    void EnableRotation3D();
    void EnableSize3D();
    void EnableEmitterVelocityAtBirth();
    void EnableNoiseGroupA();
    void EnableNoiseGroupB();
    void EnableSpeedModifier();
    void EnableLightFlags();
    void EnableTrails();
    void EnableTrailSeed();
    void EnableCustomData(int stream);
    void EnableMeshIndex();
    void EnsureEmitAccumulators(int count);
    void SetHasTriggerInside(bool has);

    /// The present size, or the one at birth when nothing changes it.
    const ParticleVectors& GetSizes() const { return hasCurrentSize ? currentSize : startSize; }
    /// Calls the function with each array that there is.
    template <class Function>
    void ForEachArray(Function function);

    // These are in the space of the simulation.
    ParticleVectors position;
    ParticleVectors velocity;
    ParticleVectors animatedVelocity; ///< what modules add for one step alone
    ParticleVectors emitterVelocityAtBirth;
    ParticleVectors axisOfRotation; ///< of meshes

    ParticleVectors rotation; ///< in radians; without rotation3D about z alone
    ParticleVectors angularVelocity;
    ParticleVectors startSize; ///< without size3D x alone
    ParticleVectors currentSize;
    dynamic_array<uint32_t> color{kMemParticles};      ///< a ColorRGBA32
    dynamic_array<uint32_t> randomSeed{kMemParticles}; ///< see ParticleSeedRandom
    dynamic_array<uint32_t> trailSeed{kMemParticles};  ///< the seed of the particle from which it comes
    dynamic_array<float> agePercent{kMemParticles};    ///< 0 at birth, 100 at the end
    dynamic_array<float> invStartLifetime{kMemParticles};
    ParticleVectors noiseGroupA; ///< as the renderer wants it
    ParticleVectors noiseGroupB;
    dynamic_array<float> speedModifier{kMemParticles};
    /// The fractions of particles that sub-emitters still owe.
    dynamic_array<float> emitAccumulator[kEmitAccumulatorCount] = {dynamic_array<float>(kMemParticles),
                                                                   dynamic_array<float>(kMemParticles)};
    struct CustomData
    {
        dynamic_array<float> x{kMemParticles}, y{kMemParticles}, z{kMemParticles}, w{kMemParticles};
    };
    CustomData customData[kCustomDataStreams];
    dynamic_array<uint32_t> meshIndex{kMemParticles}; ///< all bits: the renderer chooses

    // These have a bit or a trail for each slot.
    DynamicBitSet lightFlags{kMemParticles}; ///< has a light
    DynamicBitSet triggerInside{kMemParticles};
    ParticleTrails trails;

    // The events of the last update. The particles may have moved since.
    dynamic_array<ParticleCollisionEvent> collisionEvents{kMemParticles};
    dynamic_array<ParticleTriggerEntry> triggerEvents[kParticleTriggerEventCount] = {
        dynamic_array<ParticleTriggerEntry>(kMemParticles), dynamic_array<ParticleTriggerEntry>(kMemParticles),
        dynamic_array<ParticleTriggerEntry>(kMemParticles), dynamic_array<ParticleTriggerEntry>(kMemParticles)};

    bool hasAxisOfRotation = false;
    bool hasAngularVelocity = false;
    bool hasCurrentSize = false;
    bool rotation3D = false;
    bool size3D = false;
    bool hasEmitterVelocityAtBirth = false;
    bool hasNoiseGroupA = false;
    bool hasNoiseGroupB = false;
    bool hasSpeedModifier = false;
    bool hasLightFlags = false;
    bool hasTrails = false;
    bool hasCustomData[kCustomDataStreams] = {};
    bool hasPendingCollisionEvents = false; ///< somebody wants them
    bool hasTriggerInside = false;
    bool hasTrailSeed = false;
    bool hasMeshIndex = false;
    int emitAccumulatorCount = 0;

private:
    template <class Array, class Value>
    void AddArray(Array& array, Value value);
    void AddVectors(ParticleVectors& vectors, const Vector3f& value);
};

template <class Function>
void ParticleBuffer::ForEachArray(Function function)
{
    const auto visit = [&](ParticleVectors& vectors, bool hasX, bool hasYZ)
    {
        if (hasX)
            function(vectors.x);
        if (hasYZ)
        {
            function(vectors.y);
            function(vectors.z);
        }
    };
    // Rotations about one axis are those about z.
    const auto visitRotation = [&](ParticleVectors& vectors)
    {
        function(vectors.z);
        if (rotation3D)
        {
            function(vectors.x);
            function(vectors.y);
        }
    };
    visit(position, true, true);
    visit(velocity, true, true);
    visit(animatedVelocity, true, true);
    visit(emitterVelocityAtBirth, hasEmitterVelocityAtBirth, hasEmitterVelocityAtBirth);
    visit(axisOfRotation, hasAxisOfRotation, hasAxisOfRotation);
    visitRotation(rotation);
    if (hasAngularVelocity)
        visitRotation(angularVelocity);
    visit(startSize, true, size3D);
    visit(currentSize, hasCurrentSize, hasCurrentSize && size3D);
    function(color);
    function(randomSeed);
    if (hasTrailSeed)
        function(trailSeed);
    function(agePercent);
    function(invStartLifetime);
    visit(noiseGroupA, hasNoiseGroupA, hasNoiseGroupA);
    visit(noiseGroupB, hasNoiseGroupB, hasNoiseGroupB);
    if (hasSpeedModifier)
        function(speedModifier);
    for (int i = 0; i < emitAccumulatorCount; ++i)
        function(emitAccumulator[i]);
    for (int i = 0; i < kCustomDataStreams; ++i)
        if (hasCustomData[i])
            for (dynamic_array<float>* array : {&customData[i].x, &customData[i].y, &customData[i].z, &customData[i].w})
                function(*array);
    if (hasMeshIndex)
        function(meshIndex);
}
