#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector3f.h"

#include <cstddef>

/// One particle by itself, as scripts have it.
struct ParticleRecord
{
    enum Flags : uint32_t
    {
        kSize3D = 1,
        kRotation3D = 2,
        kMeshIndex = 4
    };

    /// The part of its life that the particle has behind it, from 0 to 1. One that lives for ever stays at 0.
    float GetNormalizedAge() const
    {
        const float age = (startLifetime - remainingLifetime) / startLifetime;
        return age > 0 ? age : 0; // also for NaN
    }

    Vector3f position;
    Vector3f velocity;
    Vector3f animatedVelocity;
    Vector3f emitterVelocityAtBirth;
    Vector3f axisOfRotation;
    Vector3f rotation; ///< in radians
    Vector3f angularVelocity;
    Vector3f startSize;
    ColorRGBA32 color;
    uint32_t randomSeed;
    uint32_t trailSeed;
    float remainingLifetime; ///< in seconds
    float startLifetime;
    int32_t meshIndex; ///< -1: the renderer chooses
    float emitAccumulators[2];
    uint32_t flags;
};
static_assert(sizeof(ParticleRecord) == 132);

class ParticleBuffer;

ParticleRecord ReadParticle(const ParticleBuffer& particles, size_t index);
/// Writes a particle into a slot. Values for which the buffer has no room are left out.
void WriteParticle(ParticleBuffer& particles, size_t index, const ParticleRecord& record);

/// A particle that a script asks for. The system chooses the values whose switch is off.
struct ParticleEmissionParameters
{
    ParticleRecord particle;
    bool hasPosition;
    bool hasVelocity;
    bool hasAxisOfRotation;
    bool hasRotation;
    bool hasAngularVelocity;
    bool hasStartSize;
    bool hasColor;
    bool hasRandomSeed;
    bool hasLifetime;
    bool hasMeshIndex;
    bool appliesShape; ///< although there is a position
};
static_assert(offsetof(ParticleEmissionParameters, appliesShape) == 142);
