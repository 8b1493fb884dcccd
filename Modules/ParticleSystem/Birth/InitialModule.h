#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/XorshiftRandom.h"

#include <span>

class Matrix4x4f;
class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleEmissionBatch;
struct ParticleEmissionParameters;
struct ParticleRecord;
struct ParticleSystemRuntimeState;

/// The physics whose gravity pulls particles.
enum class ParticleGravitySource : int32_t
{
    k3D,
    k2D
};

/// The values that one emission imposes on its particles: those of sub-emitters take after the particle from which they
/// come.
struct EmissionOverrides
{
    ColorRGBA32 colorMultiplier{255, 255, 255};
    Vector3f sizeMultiplier = Vector3f::kOne;
    Vector3f rotationOffset = Vector3f::kZero;
    Vector3f axisOfRotation{0, 0, 1};
    float lifetimeMultiplier = 1;
    float emissionTime = __builtin_inff(); ///< at which curves are evaluated, from 0 to 1. Infinite: their own
    uint32_t parentRandomSeed = 0;
};

struct InitialSettings
{
    static constexpr SettingRange<float> kLifetimeRange = {0.0001F, __builtin_inff()};
    static constexpr SettingRange<float> kSpeedRange = {-100000, 100000}; ///< of the gravity modifier, too
    static constexpr SettingRange<float> kSizeRange = {0, 100000};
    static constexpr SettingRange<float> kRotationRange = {-1745.3292F, 1745.3292F}; ///< 100,000 degrees

    bool enabled = true;
    MinMaxCurve startLifetime{5}; ///< in seconds. May be infinite.
    MinMaxCurve startSpeed{5};
    MinMaxGradient startColor;
    MinMaxCurve startSize{1}; ///< that along x, with size3D
    MinMaxCurve startSizeY{1};
    MinMaxCurve startSizeZ{1};
    MinMaxCurve startRotationX{0}; ///< in radians
    MinMaxCurve startRotationY{0};
    MinMaxCurve startRotation{0}; ///< about z
    MinMaxCurve gravityModifier{0};
    float randomizeRotationDirection = 0; ///< the part of the particles that turn the other way
    ParticleGravitySource gravitySource = ParticleGravitySource::k3D;
    int32_t maxNumParticles = 1000;
    Vector3f customEmitterVelocity = Vector3f::kZero;
    bool size3D = false;
    bool rotation3D = false;
};

/// Gives particles the values with which they are born. This module is always on.
class InitialModule final : public ParticleSystemModule<InitialModule, InitialSettings>
{
public:
    static const char* GetTypeString() { return "InitialModule"; }
    static constexpr int16_t kVersion = 3;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    void Reset();

    void ResetSeeds(uint32_t seed) { random.SetSeed(seed); }

    // --- New particles ---

    /// Starts the particles from `first` on, a multiple of 4. They start where the emitter is, along its z axis, with a
    /// speed of 1. `times` are those of the loop, from 0 to 1, one for each lane of a group.
    void StartParticles(ParticleBuffer& particles, const Matrix4x4f& emitter, size_t first, Float4 times);
    /// Multiplies the directions of new particles by their speeds, which makes them velocities.
    void ApplyStartSpeed(ParticleBuffer& particles, size_t first, size_t end, Float4 times) const;
    float EvaluateStartSpeed(uint32_t seed, float time) const;
    /// Starts particles that should have come before, and are some time old. Dead ones are left out. Returns the index
    /// behind the last one.
    size_t StartParticleBatch(ParticleBuffer& particles, const Matrix4x4f& emitter, const Vector3f& emitterVelocity,
                              const ParticleEmissionBatch& batch, float duration, size_t first);
    /// Fills in the values that a script has left open. The records have room for a multiple of 4.
    void FillEmitRecords(const ParticleBuffer& particles, const Matrix4x4f& emitter, float time,
                         const ParticleEmissionParameters& parameters, std::span<ParticleRecord> records);

    // --- Gravity ---

    /// The gravity of the chosen physics. It is zero when the modifier is 0.
    Vector3f GetGravity() const;
    /// Lets particles fall, and forgets what modules have added for the last step. There is a step for each lane of a
    /// group.
    void ApplyGravity(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                      ParticleBuffer& particles, size_t first, size_t end, Float4 steps,
                      bool clearAngularVelocity) const;

    // These are only used while the system runs.
    XorshiftRandom4 random;
    EmissionOverrides emissionOverrides;

    float legacyInheritVelocity = 0; ///< what old files had in place of the InheritVelocityModule

private:
    class Starter;
};
