/*
 * Slows particles that are faster than a limit, and then applies drag. Update turns `dampen` into
 * a factor for each lane and limits either the separate axes or the whole speed; ApplyDrag then
 * works on the velocities this has stored. All of them start from the total velocity, but write
 * only the particle's own part, with the animated velocity taken off again. What is added to the
 * animated velocity afterwards is therefore not limited.
 */
#include "Modules/ParticleSystem/OverLife/ClampVelocityModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ModuleSpace.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Runtime/Math/Angles.h"

#include <cmath>

using M = ClampVelocityModule;
// The name in the table differs from that of the class, and so do some names of fields:
// "separateAxis" is separateAxes, and "limit" is the magnitude.
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "LimitVelocityOverLifetimeModule",
    Switch<M>(),
    Animated<&M::x, kNotNegative>{"x", "limitX"},
    Animated<&M::y, kNotNegative>{"y", "limitY"},
    Animated<&M::z, kNotNegative>{"z", "limitZ"},
    Animated<&M::magnitude, kNotNegative>{"magnitude", "limit"},
    Setting<&M::separateAxes>{"separateAxis", "separateAxes"},
    Setting<&M::inWorldSpace, AsSpace{}>{"inWorldSpace", "space"},
    Setting<&M::multiplyDragByParticleSize>{"multiplyDragByParticleSize"},
    Setting<&M::multiplyDragByParticleVelocity>{"multiplyDragByParticleVelocity"},
    Align(),
    Animated<&M::dampen, kFactorRange>{"dampen"},
    Animated<&M::drag, M::kDragRange>{"drag"},
};
IMPLEMENT_PARTICLE_MODULE(ClampVelocityModule)

static XorshiftRandom4 MakeLimitRandom(const ParticleBuffer& particles, size_t first)
{
    // Both kinds of limit start from this seed, so the whole speed gets the number that x would
    // get. It is the same in each step, which keeps a particle's limit steady between two curves.
    constexpr uint32_t kRandomOffset = 0x13371337;
    XorshiftRandom4 random;
    random.SetSeeds(Load4(particles.randomSeed, first) + kRandomOffset);
    return random;
}

void ClampVelocityModule::Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                                 ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const
{
    if (dampen > 0)
    {
        // `dampen` is the part of the excess that goes in 1/30 second, whatever the frame rate. At
        // 0.5, a step of 1/30 gives 0.5 and one of 1/60 gives 0.293; two of those leave 0.707 *
        // 0.707 = 0.5. A step of zero gives 0, even for a `dampen` of 1.
        Float4 factor;
        for (int lane = 0; lane < 4; ++lane)
            factor[lane] = 1 - std::pow(1 - dampen, 30 * std::abs(steps[lane]));
        if (separateAxes)
            LimitSeparateAxes(settings, state, particles, first, end, factor);
        else
            LimitMagnitude(particles, first, end, factor);
    }
    if (drag.GetScalar() != 0)
        ApplyDrag(particles, first, end, steps);
}

void ClampVelocityModule::LimitSeparateAxes(const ParticleSystemMainSettings& settings,
                                            const ParticleSystemRuntimeState& state, ParticleBuffer& particles,
                                            size_t first, size_t end, Float4 factor) const
{
    // Effects are made for it: velocities go through the matrices the other way round.
    const ModuleSpaceMatrices space = GetModuleSpaceMatrices(settings, state, inWorldSpace);
    // Only the 3x3 parts are taken, as a velocity must not be shifted by the emitter's position.
    const Matrix3x3f there(space.toSimulation), back(space.fromSimulation);
    MinMaxCurveEvaluator limitX(x), limitY(y), limitZ(z);
    const auto limit = [factor](Float4 speed, Float4 most)
    {
        // Limits the size and puts the sign back, so both directions are treated alike: -10 with a
        // limit of 4 and a factor of 0.5 becomes -7.
        const Float4 size = Abs(speed);
        const Float4 limited = size > most ? size + (most - size) * factor : size;
        return speed < 0 ? -limited : limited;
    };
    for (size_t i = first; i < end; i += 4)
    {
        XorshiftRandom4 random = MakeLimitRandom(particles, i);
        const Float4 age = GetNormalizedAge(particles, i);
        Vector3x4 velocity = GetTotalVelocity(particles, i);
        if (space.isConverting)
            velocity = Multiply(there, velocity);
        // The numbers are drawn in the order x, y, z; another order would give particles other
        // limits.
        velocity.x = limit(velocity.x, limitX(age, random.GetFloats()));
        velocity.y = limit(velocity.y, limitY(age, random.GetFloats()));
        velocity.z = limit(velocity.z, limitZ(age, random.GetFloats()));
        velocity = velocity - Load4(particles.animatedVelocity, i);
        Store4(particles.velocity, i, space.isConverting ? Multiply(back, velocity) : velocity);
    }
}

void ClampVelocityModule::LimitMagnitude(ParticleBuffer& particles, size_t first, size_t end, Float4 factor) const
{
    MinMaxCurveEvaluator limit(magnitude);
    for (size_t i = first; i < end; i += 4)
    {
        const Float4 most = limit(GetNormalizedAge(particles, i), MakeLimitRandom(particles, i).GetFloats());
        const Vector3x4 velocity = GetTotalVelocity(particles, i);
        const Float4 speed = Magnitude(velocity);
        const Float4 limited = speed > most ? speed + (most - speed) * factor : speed;
        // A particle at rest has no direction and gets zero instead of a division by zero. The Max
        // keeps a limit below 0 from turning the particle round.
        Store4(particles.velocity, i,
               NormalizeSafe(velocity, Vector3f::kZero) * Max(limited, Splat(0)) -
                   Load4(particles.animatedVelocity, i));
    }
}

void ClampVelocityModule::ApplyDrag(ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const
{
    constexpr uint32_t kRandomOffset = 0xA6790296;
    MinMaxCurveEvaluator evaluate(drag);
    const ParticleVectors& sizes = particles.GetSizes();
    for (size_t i = first; i < end; i += 4)
    {
        const Vector3x4 velocity = GetTotalVelocity(particles, i);
        const Float4 squared = Dot(velocity, velocity);
        // Drag takes away speed, not a share of it: 2 over a step of 0.1 costs 0.2, however fast
        // the particle is, unless the options below scale it.
        Float4 loss = evaluate(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRandomOffset)) * steps;
        if (multiplyDragByParticleSize)
        {
            Float4 size = Load4(sizes.x, i);
            if (particles.size3D)
                size = Max(size, Max(Load4(sizes.y, i), Load4(sizes.z, i)));
            // Takes the particle as a disc across its largest axis. Size 2 has radius 1, so the
            // loss is multiplied by 3.14.
            const Float4 radius = size * 0.5F;
            loss = loss * (radius * kPi * radius);
        }
        if (multiplyDragByParticleVelocity)
            loss = loss * squared;
        const Float4 speed = SquareRoot(squared);
        // Drag can stop a particle but not drive it backwards.
        const Float4 left = Max(speed - loss, Splat(0));
        // The division runs in all lanes, and the choice drops the result of those at rest.
        const Float4 factor = speed > 1e-15F ? left / speed : Splat(0);
        Store4(particles.velocity, i, velocity * factor - Load4(particles.animatedVelocity, i));
    }
}
