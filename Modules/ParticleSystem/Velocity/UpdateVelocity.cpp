#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ModuleSpace.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Velocity/VelocityModule.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
constexpr uint32_t kLinearOffset = 0xE0FBD834;

/// Three curves that belong together. A particle keeps its place between two of them all its life.
template <CurveForm kForm = kCurveValue>
class VectorEvaluator
{
public:
    VectorEvaluator(const MinMaxCurve& x, const MinMaxCurve& y, const MinMaxCurve& z, uint32_t randomOffset)
        : m_X(x), m_Y(y), m_Z(z), m_RandomOffset(randomOffset)
    {
    }
    Vector3x4 operator()(const ParticleBuffer& particles, size_t first)
    {
        XorshiftRandom4 random;
        random.SetSeeds(Load4(particles.randomSeed, first) + m_RandomOffset);
        const Float4 age = GetNormalizedAge(particles, first);
        Vector3x4 value;
        value.x = m_X(age, random.GetFloats());
        value.y = m_Y(age, random.GetFloats());
        value.z = m_Z(age, random.GetFloats());
        return value;
    }

private:
    MinMaxCurveEvaluator<kForm> m_X, m_Y, m_Z;
    uint32_t m_RandomOffset;
};

bool IsZero(const MinMaxCurve& curve)
{
    return curve.GetScalar() == 0 && !curve.HasTwoValues();
}

bool HaveSameMode(const MinMaxCurve& x, const MinMaxCurve& y, const MinMaxCurve& z, const char* message)
{
    const bool haveSame = x.GetMode() == y.GetMode() && x.GetMode() == z.GetMode();
    if (!haveSame)
        LogError("%s", message);
    return haveSame;
}

constexpr const char* kMixedModes = "Particle Velocity curves must all be in the same mode";

/// Rotates first about z, then about x, then about y. Angles are in radians.
Vector3x4 Rotate(const Vector3x4& v, const Vector3x4& angles)
{
    const Vector3x4 c(FastCosine(angles.x), FastCosine(angles.y), FastCosine(angles.z));
    const Vector3x4 s(FastSine(angles.x), FastSine(angles.y), FastSine(angles.z));
    const Vector3x4 aboutZ(c.z * v.x - s.z * v.y, s.z * v.x + c.z * v.y, v.z);
    const Vector3x4 aboutX(aboutZ.x, c.x * aboutZ.y - s.x * aboutZ.z, s.x * aboutZ.y + c.x * aboutZ.z);
    return {c.y * aboutX.x + s.y * aboutX.z, aboutX.y, c.y * aboutX.z - s.y * aboutX.x};
}

Vector3x4 MultiplyPoint(const Matrix4x4f& matrix, const Vector3x4& point)
{
    return Multiply(Matrix3x3f(matrix), point) + Vector3x4(matrix.GetPosition());
}
} // namespace

void VelocityModule::UpdateSpeedModifier(ParticleBuffer& particles, size_t first, size_t end) const
{
    constexpr uint32_t kRandomOffset = 0xBA821F34;
    MinMaxCurveEvaluator speed(speedModifier);
    for (size_t i = first; i < end; i += 4)
        Store4(particles.speedModifier, i,
               speed(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRandomOffset)));
}

void VelocityModule::Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                            ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const
{
    if (particles.hasSpeedModifier)
        UpdateSpeedModifier(particles, first, end);
    const bool isStraight = !(IsZero(x) && y.GetScalar() == 0 && z.GetScalar() == 0);
    if (isStraight && HaveSameMode(x, y, z, kMixedModes))
    {
        const Matrix3x3f matrix = GetForceSpaceMatrix(settings, state, inWorldSpace);
        VectorEvaluator velocity(x, y, z, kLinearOffset);
        for (size_t i = first; i < end; i += 4)
            Store4(particles.animatedVelocity, i,
                   Load4(particles.animatedVelocity, i) + Multiply(matrix, velocity(particles, i)));
    }
    const bool isTurning = !(IsZero(orbitalX) && orbitalY.GetScalar() == 0 && orbitalZ.GetScalar() == 0);
    if ((isTurning || !IsZero(radial)) &&
        HaveSameMode(orbitalX, orbitalY, orbitalZ, "Particle Orbital Velocity curves must all be in the same mode"))
        UpdateOrbits(settings, state, particles, first, end, steps);
}

void VelocityModule::UpdateOrbits(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                                  ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const
{
    constexpr uint32_t kRadialRandomOffset = 0xCAB3921D;
    constexpr float kShortestStep = 0.000001F, kLeastSpeed = 1e-9F;
    const ModuleSpaceMatrices space = GetModuleSpaceMatrices(settings, state, false); // the emitter's
    const Matrix3x3f toSimulation(space.toSimulation);
    VectorEvaluator orbital(orbitalX, orbitalY, orbitalZ, 0xD1293BAC);
    VectorEvaluator offset(orbitalOffsetX, orbitalOffsetY, orbitalOffsetZ, 0x348BBBC3);
    MinMaxCurveEvaluator radialSpeed(radial);
    const Float4 frequency = steps > kShortestStep ? 1 / steps : Splat(0);
    for (size_t i = first; i < end; i += 4)
    {
        const Float4 speed = particles.hasSpeedModifier ? Load4(particles.speedModifier, i) : Splat(1);
        const Float4 step = steps * speed;
        const Vector3x4 start =
            MultiplyPoint(space.fromSimulation, Load4(particles.position, i)) - offset(particles, i);
        const Vector3x4 turned = Rotate(start, orbital(particles, i) * step);
        const Float4 push =
            radialSpeed(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRadialRandomOffset)) * step;
        const Vector3x4 way = turned + NormalizeSafe(turned, Vector3f::kZero) * push - start;
        // The speed will be applied to all of the velocity.
        const Float4 factor = Abs(speed) > kLeastSpeed ? frequency / speed : Splat(0);
        Store4(particles.animatedVelocity, i,
               Load4(particles.animatedVelocity, i) + Multiply(toSimulation, way) * factor);
    }
}

void VelocityModule::UpdateProcedural(const ParticleSystemMainSettings& settings,
                                      const ParticleSystemRuntimeState& state, ParticleBuffer& particles) const
{
    if (!HaveSameMode(x, y, z, kMixedModes))
        return;
    const Matrix3x3f matrix = GetForceSpaceMatrix(settings, state, inWorldSpace);
    VectorEvaluator velocity(x, y, z, kLinearOffset);
    VectorEvaluator<kCurveIntegral> way(x, y, z, kLinearOffset);
    for (size_t i = 0; i < particles.GetCount(); i += 4)
    {
        const Float4 lifetime = Reciprocal(Load4(particles.invStartLifetime, i));
        Store4(particles.position, i, Load4(particles.position, i) + Multiply(matrix, way(particles, i)) * lifetime);
        Store4(particles.animatedVelocity, i,
               Load4(particles.animatedVelocity, i) + Multiply(matrix, velocity(particles, i)));
    }
}
