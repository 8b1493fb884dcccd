/*
 * Pushes particles with a force whose axes are curves over their life. Update adds one time step
 * of force to the velocity, while UpdateProcedural adds the whole effect since birth to velocity
 * and position, using integrals of the same curves. CalculateBounds takes the extremes of the
 * double integrals to tell how far particles can be carried.
 */
#include "Modules/ParticleSystem/OverLife/ForceModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ModuleSpace.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Modules/ParticleSystem/TransformDirectionBounds.h"

MinMaxAABB ForceModule::CalculateBounds(float lifetime, const Matrix4x4f& worldToLocal) const
{
    const Vector2f alongX = x.GetDoubleIntegratedRange(), alongY = y.GetDoubleIntegratedRange(),
                   alongZ = z.GetDoubleIntegratedRange();
    // The curves are integrated over an age from 0 to 1, so a distance scales with the square of
    // the lifetime. A constant force of 2 over 3 seconds has a double integral of 1, and 1 * 9 is
    // the distance 9.
    const float squared = lifetime * lifetime;
    const MinMaxAABB box(Vector3f(alongX.x, alongY.x, alongZ.x) * squared,
                         Vector3f(alongX.y, alongY.y, alongZ.y) * squared);
    return inWorldSpace ? TransformDirectionBounds(box, worldToLocal) : box;
}

using M = ForceModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "ForceOverLifetimeModule",
    Switch<M>(),
    Animated<&M::x>{"x"},
    Animated<&M::y>{"y"},
    Animated<&M::z>{"z"},
    Setting<&M::inWorldSpace, AsSpace{}>{"inWorldSpace", "space"},
    Animated<&M::randomizePerFrame>{"randomizePerFrame", "randomized"},
    Align(),
};
IMPLEMENT_PARTICLE_MODULE(ForceModule)

/// Random numbers for four particles, which are the same in each frame.
static XorshiftRandom4 MakeParticleRandom(const ParticleBuffer& particles, size_t first)
{
    constexpr uint32_t kRandomOffset = 0x12460F3B;
    XorshiftRandom4 random;
    random.SetSeeds(Load4(particles.randomSeed, first) + kRandomOffset);
    return random;
}

void ForceModule::Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                         ParticleBuffer& particles, size_t first, size_t end, Float4 steps)
{
    const Matrix3x3f matrix = GetForceSpaceMatrix(settings, state, inWorldSpace);
    MinMaxCurveEvaluator forceX(x), forceY(y), forceZ(z);
    for (size_t i = first; i < end; i += 4)
    {
        XorshiftRandom4 own = MakeParticleRandom(particles, i);
        // The member random moves on with each draw, which gives new numbers in every frame and
        // keeps Update from being const. The other generator starts anew from the particles'
        // seeds.
        XorshiftRandom4& numbers = randomizePerFrame ? random : own;
        const Float4 age = GetNormalizedAge(particles, i);
        Vector3x4 force;
        // The draws go x, y, z, as in UpdateProcedural; another order would give a particle
        // different forces in the two.
        force.x = forceX(age, numbers.GetFloats());
        force.y = forceY(age, numbers.GetFloats());
        force.z = forceZ(age, numbers.GetFloats());
        Store4(particles.velocity, i, Load4(particles.velocity, i) + Multiply(matrix, force) * steps);
    }
}

void ForceModule::UpdateProcedural(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                                   ParticleBuffer& particles) const
{
    const Matrix3x3f matrix = GetForceSpaceMatrix(settings, state, inWorldSpace);
    MinMaxCurveEvaluator<kCurveIntegral> speedX(x), speedY(y), speedZ(z);
    MinMaxCurveEvaluator<kCurveDoubleIntegral> wayX(x), wayY(y), wayZ(z);
    for (size_t i = 0; i < particles.GetCount(); i += 4)
    {
        XorshiftRandom4 numbers = MakeParticleRandom(particles, i);
        // Drawn once and used for both speed and way, so that the two belong to the same force.
        // Separate variables also fix the order of the draws, which constructor arguments would
        // not.
        const Float4 randomX = numbers.GetFloats(), randomY = numbers.GetFloats(), randomZ = numbers.GetFloats();
        const Float4 age = GetNormalizedAge(particles, i);
        const Float4 lifetime = Reciprocal(Load4(particles.invStartLifetime, i));
        const Vector3x4 speed(speedX(age, randomX), speedY(age, randomY), speedZ(age, randomZ));
        const Vector3x4 way(wayX(age, randomX), wayY(age, randomY), wayZ(age, randomZ));
        // Adds to what is there, so velocity and position must hold the motion without the force.
        // For a constant force of 2, a lifetime of 4 and an age of 0.5, the speed is 1 * 4 = 4 and
        // the way 0.25 * 16 = 4.
        Store4(particles.velocity, i, Load4(particles.velocity, i) + Multiply(matrix, speed) * lifetime);
        Store4(particles.position, i, Load4(particles.position, i) + Multiply(matrix, way) * (lifetime * lifetime));
    }
}
