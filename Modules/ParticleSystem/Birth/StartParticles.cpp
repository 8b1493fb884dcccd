/*
 * Writes the first values of new particles into the particle arrays, four at a time.
 * StartParticles handles those born now, and StartParticleBatch those that are already some time
 * old; both leave the work on each property to a Starter. A new velocity is only a direction until
 * ApplyStartSpeed has multiplied it. All draws for a group advance the module's one random stream,
 * so adding, dropping or moving a draw changes every later particle. Groups are written whole, so
 * the arrays need room up to the next multiple of 4.
 */
#include "Modules/ParticleSystem/Birth/InitialModule.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/OverLife/RotationDirection.h"
#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"
#include "Runtime/Math/ColorLanes.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>
#include <cstring>

/// The order in which numbers are drawn belongs to the behaviour: the same seed gives the same particles.
class InitialModule::Starter
{
public:
    // The overrides are kept by reference and have to outlive the Starter. An emitter whose z axis
    // has no length gives the direction zero, and its particles stay at rest whatever their start
    // speed.
    Starter(InitialModule& module, ParticleBuffer& particles, const Matrix4x4f& emitter,
            const EmissionOverrides& overrides)
        : m_Module(module)
        , m_Particles(particles)
        , m_Overrides(overrides)
        , m_Position(emitter.GetPosition())
        , m_Direction(NormalizeSafe(Vector3x4(emitter.GetColumn(2).GetXYZ()), Vector3f::kZero))
    {
    }

    Float4 DrawLifetime(Float4 time) { return m_Lifetime(time, Draw()) * m_Overrides.lifetimeMultiplier; }
    void DrawSeeds(size_t i) { Store4(m_Particles.randomSeed, i, m_Module.random.Next()); }

    void StartMotion(size_t i, const Vector3f& emitterVelocity)
    {
        Store4(m_Particles.position, i, m_Position);
        Store4(m_Particles.velocity, i, m_Direction);
        Store4(m_Particles.animatedVelocity, i, Vector3x4(Vector3f::kZero));
        if (m_Particles.hasEmitterVelocityAtBirth)
            Store4(m_Particles.emitterVelocityAtBirth, i, Vector3x4(emitterVelocity));
    }

    // The particles may have three sizes while the module has just one. Then y and z repeat x
    // without a draw, but each still gets its own multiplier: a size of 2 with multipliers 1, 3
    // and 1 becomes 2, 6 and 2.
    void StartSize(size_t i, Float4 time)
    {
        const Vector3f& factor = m_Overrides.sizeMultiplier;
        const Float4 x = DrawSize(m_Size, time);
        Store4(m_Particles.startSize.x, i, x * factor.x);
        if (m_Particles.size3D)
        {
            const Float4 y = m_Module.size3D ? DrawSize(m_SizeY, time) : x;
            const Float4 z = m_Module.size3D ? DrawSize(m_SizeZ, time) : x;
            Store4(m_Particles.startSize.y, i, y * factor.y);
            Store4(m_Particles.startSize.z, i, z * factor.z);
        }
        if (!m_Particles.hasCurrentSize)
            return;
        // The current size starts as a copy, taken after the multipliers have been applied.
        Store4(m_Particles.currentSize.x, i, Load4(m_Particles.startSize.x, i));
        if (m_Particles.size3D)
        {
            Store4(m_Particles.currentSize.y, i, Load4(m_Particles.startSize.y, i));
            Store4(m_Particles.currentSize.z, i, Load4(m_Particles.startSize.z, i));
        }
    }

    void StartRotation(size_t i, Float4 time)
    {
        const Vector3f& offset = m_Overrides.rotationOffset;
        // Each call takes one draw, and the offset is added before the direction is chosen.
        const auto draw = [&](MinMaxCurveEvaluator<>& rotation, float axisOffset)
        {
            return ApplyRotationDirection(m_Particles, i, m_Module.randomizeRotationDirection,
                                          rotation(time, Draw()) + axisOffset);
        };
        // The z axis draws first here, unlike in FillEmitRecords, which begins with x. The order
        // decides which numbers the axes get.
        Store4(m_Particles.rotation.z, i, draw(m_Rotation, offset.z));
        if (m_Particles.rotation3D)
        {
            // Without 3D rotation in the module, x and y are 0, and the offsets for them have no
            // effect.
            Store4(m_Particles.rotation.x, i, m_Module.rotation3D ? draw(m_RotationX, offset.x) : Splat(0));
            Store4(m_Particles.rotation.y, i, m_Module.rotation3D ? draw(m_RotationY, offset.y) : Splat(0));
        }
        if (!m_Particles.hasAngularVelocity)
            return;
        Store4(m_Particles.angularVelocity.z, i, Splat(0));
        if (m_Particles.rotation3D)
        {
            Store4(m_Particles.angularVelocity.x, i, Splat(0));
            Store4(m_Particles.angularVelocity.y, i, Splat(0));
        }
    }

    void StartColor(size_t i, Float4 time)
    {
        ColorRGBA32 colors[4];
        m_Module.startColor.Evaluate4(time, Draw(), colors);
        const ColorRGBA32 factor = m_Overrides.colorMultiplier;
        const ColorRGBA32 factors[4] = {factor, factor, factor, factor};
        // The product ends up in colors, which is then copied to four neighbouring particles at
        // once.
        MultiplyColors4(factors, colors);
        memcpy(&m_Particles.color[i], colors, sizeof(colors));
    }

    /// Starts the values that modules and scripts will fill in.
    void StartRest(size_t i)
    {
        ParticleBuffer& p = m_Particles;
        if (p.hasAxisOfRotation)
            Store4(p.axisOfRotation, i, Vector3x4(m_Overrides.axisOfRotation));
        for (int k = 0; k < p.emitAccumulatorCount; ++k)
            Store4(p.emitAccumulator[k], i, Splat(0));
        // Adding the number to a zero vector spreads it over the four lanes.
        if (p.hasTrailSeed)
            Store4(p.trailSeed, i, UInt4{} + m_Overrides.parentRandomSeed);
        // All bits set is -1 when read as a signed number, the same start value as in
        // FillEmitRecords.
        if (p.hasMeshIndex)
            Store4(p.meshIndex, i, ~UInt4{});
        for (size_t particle = i; particle < i + 4; ++particle)
            p.ResetHistory(particle);
    }

private:
    // Takes four numbers each time, even if fewer lanes of the group hold particles.
    Float4 Draw() { return m_Module.random.GetFloats(); }
    Float4 DrawSize(MinMaxCurveEvaluator<>& size, Float4 time) { return Max(size(time, Draw()), Splat(0)); }

    InitialModule& m_Module;
    ParticleBuffer& m_Particles;
    const EmissionOverrides& m_Overrides;
    Vector3x4 m_Position;
    Vector3x4 m_Direction;
    // These initializers read m_Module, so it has to stay declared before them.
    MinMaxCurveEvaluator<> m_Lifetime{m_Module.startLifetime};
    MinMaxCurveEvaluator<> m_Size{m_Module.startSize}, m_SizeY{m_Module.startSizeY}, m_SizeZ{m_Module.startSizeZ};
    MinMaxCurveEvaluator<> m_Rotation{m_Module.startRotation}, m_RotationX{m_Module.startRotationX},
        m_RotationY{m_Module.startRotationY};
};

void InitialModule::StartParticles(ParticleBuffer& particles, const Matrix4x4f& emitter, size_t first, Float4 times)
{
    Starter starter(*this, particles, emitter, emissionOverrides);
    // Infinity means that the emission has no time of its own, so the caller's times stay in use.
    if (emissionOverrides.emissionTime < INFINITY)
        times = Splat(emissionOverrides.emissionTime);
    // The count has to include the new particles already, since the loop runs up to it.
    for (size_t i = first; i < particles.GetCount(); i += 4)
    {
        starter.DrawSeeds(i);
        starter.StartMotion(i, Vector3f::kZero);
        Store4(particles.agePercent, i, Splat(0));
        // The inverse is stored: 5 seconds become 0.2. The lower bound keeps it finite when the
        // curve or the multiplier gives 0.
        Store4(particles.invStartLifetime, i, Reciprocal(Max(starter.DrawLifetime(times), Splat(0.00001F))));
        starter.StartSize(i, times);
        starter.StartRotation(i, times);
        starter.StartColor(i, times);
        starter.StartRest(i);
    }
}

// Shared by the two methods below, so that the speed evaluated for a seed matches the one applied
// to its particle.
static constexpr uint32_t kStartSpeedOffset = 0x96AA4DE3;

float InitialModule::EvaluateStartSpeed(uint32_t seed, float time) const
{
    return startSpeed.Evaluate(time, ParticleSeedRandom(seed, kStartSpeedOffset));
}

// Must run just once for each new particle, since a second pass would multiply the speed in again.
void InitialModule::ApplyStartSpeed(ParticleBuffer& particles, size_t first, size_t end, Float4 times) const
{
    MinMaxCurveEvaluator speed(startSpeed);
    for (size_t i = first; i < end; i += 4)
        Store4(particles.velocity, i,
               Load4(particles.velocity, i) * speed(times, GetParticleRandom(particles, i, kStartSpeedOffset)));
}

size_t InitialModule::StartParticleBatch(ParticleBuffer& particles, const Matrix4x4f& emitter,
                                         const Vector3f& emitterVelocity, const ParticleEmissionBatch& batch,
                                         float duration, size_t first)
{
    // Batches take no overrides: the neutral ones multiply by 1 and rotate by 0.
    const EmissionOverrides neutral;
    Starter starter(*this, particles, emitter, neutral);
    const Float4 time = Splat(batch.time / duration);
    for (uint32_t k = 0; k < batch.count; k += 4)
    {
        // The lifetime is drawn before the seeds, because it decides whether the group is started
        // at all. A skipped group uses up this one draw and no others.
        const Float4 lifetime = Max(starter.DrawLifetime(time), Splat(0.000001F));
        const Float4 remaining = lifetime - GetBatchAges(batch, k);
        // One living lane is enough to keep the whole group.
        if (GetSetLanes(remaining > 0) == 0)
            continue; // all of them are dead
        starter.DrawSeeds(first);
        starter.StartMotion(first, emitterVelocity);
        // With a lifetime of 5 and an age of 2, 3 seconds remain and the result is 40. A dead lane
        // in a kept group is clamped to 100.
        Store4(particles.agePercent, first, Min(Max(1 - remaining / lifetime, Splat(0)), Splat(1)) * 100);
        Store4(particles.invStartLifetime, first, Reciprocal(lifetime));
        starter.StartSize(first, time);
        starter.StartRotation(first, time);
        starter.StartColor(first, time);
        starter.StartRest(first);
        // A batch of 6 advances by 4 and then by 2. Only the last group can be partial, so each
        // group starts at a multiple of 4 if the first one did.
        first += std::min(batch.count - k, 4u);
    }
    return first;
}
