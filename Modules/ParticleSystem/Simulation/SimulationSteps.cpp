#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"

#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <numeric>

static ProfilerMarker s_Shape("ParticleSystem.ShapeModule", kProfilerParticles);
static ProfilerMarker s_ExternalForces("ParticleSystem.ExternalForcesModule", kProfilerParticles);
static ProfilerMarker s_Rotation("ParticleSystem.RotationOverLifetimeModule", kProfilerParticles);
static ProfilerMarker s_Velocity("ParticleSystem.VelocityOverLifetimeModule", kProfilerParticles);
static ProfilerMarker s_Noise("ParticleSystem.NoiseModule", kProfilerParticles);
static ProfilerMarker s_InheritVelocity("ParticleSystem.InheritVelocityModule", kProfilerParticles);
static ProfilerMarker s_Force("ParticleSystem.ForceModule", kProfilerParticles);
static ProfilerMarker s_ClampVelocity("ParticleSystem.ClampVelocityModule", kProfilerParticles);
static ProfilerMarker s_RotationBySpeed("ParticleSystem.RotationByVelocityModule", kProfilerParticles);
static ProfilerMarker s_CustomData("ParticleSystem.CustomDataModule", kProfilerParticles);
static ProfilerMarker s_Collision("ParticleSystem.CollisionModule", kProfilerParticles);
static ProfilerMarker s_Lights("ParticleSystem.LightsModule", kProfilerParticles);
static ProfilerMarker s_Trail("ParticleSystem.TrailModule", kProfilerParticles);
static ProfilerMarker s_Size("ParticleSystem.SizeOverLifetimeModule", kProfilerParticles);
static ProfilerMarker s_SizeBySpeed("ParticleSystem.SizeOverVelocityModule", kProfilerParticles);
static ProfilerMarker s_LifetimeByEmitterSpeed("ParticleSystem.LifetimeByEmitterSpeedModule", kProfilerParticles);

/// Does the work with a module, if that is on.
template <class Module, class Work>
static void RunModule(ProfilerMarker& marker, const Module& module, Work work)
{
    if (!module.enabled)
        return;
    const ProfilerMarker::AutoSample sample(marker);
    work();
}

void UpdateVelocityModules(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps, bool isStep)
{
    ParticleSystemModules& m = context.modules;
    const ParticleSystemMainSettings& settings = context.settings;
    const ParticleSystemRuntimeState& state = context.state;
    ParticleBuffer& particles = context.particles;
    if (isStep)
        RunModule(s_Shape, m.shape, [&] { m.shape.AdvanceMultiModePhases(settings, state, steps[0]); });
    if (first >= end)
        return;
    const float turning = m.initial.randomizeRotationDirection;
    m.initial.ApplyGravity(settings, state, particles, first, end, steps,
                           m.rotation.enabled || m.rotationBySpeed.enabled);
    RunModule(s_ExternalForces, m.externalForces, [&] { m.externalForces.Update(context, first, end, steps); });
    RunModule(s_Rotation, m.rotation, [&] { m.rotation.Update(particles, turning, first, end); });
    RunModule(s_Velocity, m.velocity, [&] { m.velocity.Update(settings, state, particles, first, end, steps); });
    RunModule(s_Noise, m.noise, [&] { m.noise.Update(settings, state, particles, first, end, steps, isStep); });
    RunModule(s_InheritVelocity, m.inheritVelocity,
              [&] { m.inheritVelocity.Update(settings, state, particles, first, end); });
    RunModule(s_Force, m.force, [&] { m.force.Update(settings, state, particles, first, end, steps); });
    RunModule(s_ClampVelocity, m.clampVelocity,
              [&] { m.clampVelocity.Update(settings, state, particles, first, end, steps); });
    RunModule(s_RotationBySpeed, m.rotationBySpeed, [&] { m.rotationBySpeed.Update(particles, turning, first, end); });
    RunModule(s_CustomData, m.customData, [&] { m.customData.UpdateCustomData(particles, first, end); });
}

// --- Time goes on ---

static void Age(ParticleSystemUpdateContext& context, size_t first, float step)
{
    const ParticleSystemMainSettings& settings = context.settings;
    ParticleBuffer& particles = context.particles;
    const bool repeats = settings.ringBufferMode == ParticleSystemRingBufferMode::kLoopUntilReplaced;
    const float oldest = settings.ringBufferMode == ParticleSystemRingBufferMode::kPauseUntilReplaced
                             ? 99.99999F
                             : ParticleBuffer::kDeadAge;
    const Int4 ringSize = Int4{} + context.modules.initial.maxNumParticles;
    const float loopEnd = settings.ringBufferLoopRange.y * 100;
    const float loopLength = loopEnd - settings.ringBufferLoopRange.x * 100;
    for (size_t i = first; i < particles.GetCount(); i += 4)
    {
        const Float4 before = Load4(particles.agePercent, i);
        Float4 age = before + Load4(particles.invStartLifetime, i) * (step * 100);
        if (repeats)
        {
            const Int4 isInRing = Int4{0, 1, 2, 3} + int32_t(i) < ringSize;
            age = isInRing & (age >= loopEnd) ? age - loopLength : age;
        }
        Store4(particles.agePercent, i, before > 100 ? before : Min(age, Splat(oldest)));
    }
}

static void Add(dynamic_array<float>& values, size_t i, Float4 change)
{
    Store4(values, i, Load4(values, i) + change);
}

/// `steps` has a time step for each lane of a group.
static void Move(ParticleBuffer& particles, size_t first, size_t end, Float4 steps)
{
    for (size_t i = first; i < end; i += 4)
    {
        Vector3x4 way = GetTotalVelocity(particles, i) * steps;
        if (particles.hasSpeedModifier)
            way = way * Load4(particles.speedModifier, i);
        Store4(particles.position, i, Load4(particles.position, i) + way);
    }
}

static void Turn(ParticleBuffer& particles, size_t first, size_t end, Float4 steps)
{
    for (size_t i = first; i < end && particles.hasAngularVelocity; i += 4)
    {
        Add(particles.rotation.z, i, Load4(particles.angularVelocity.z, i) * steps);
        if (!particles.rotation3D)
            continue;
        Add(particles.rotation.x, i, Load4(particles.angularVelocity.x, i) * steps);
        Add(particles.rotation.y, i, Load4(particles.angularVelocity.y, i) * steps);
    }
}

/// Whether dead particles stay until their trails have gone.
static bool KeepsDead(const ParticleSystemUpdateContext& context)
{
    return context.modules.trail.HasTrailPerParticle() && !context.modules.trail.dieWithParticles;
}

void IntegrateParticles(ParticleSystemUpdateContext& context, size_t first, float step)
{
    ParticleBuffer& particles = context.particles;
    Age(context, first, step);
    if (KeepsDead(context))
        for (size_t i = first; i < particles.GetCount(); ++i)
            if (particles.agePercent[i] > 100)
            {
                particles.velocity.Set(i, Vector3f::kZero);
                particles.animatedVelocity.Set(i, Vector3f::kZero);
            }
    Move(particles, first, particles.GetCount(), Splat(step));
    KillDeadParticles(context, first);
    Turn(particles, first, particles.GetCount(), Splat(step));
}

void UpdateEventModules(ParticleSystemUpdateContext& context, size_t first, size_t end, float step)
{
    ParticleSystemModules& m = context.modules;
    ParticleBuffer& particles = context.particles;
    RunModule(s_Collision, m.collision, [&] { m.collision.Update(context, first, end, Splat(step)); });
    if (m.trigger.enabled)
        m.trigger.Update(context, first, end, Splat(step), true);
    RunModule(s_Lights, m.lights, [&] { m.lights.UpdateLights(context); });
    if (m.trail.HasTrailPerParticle())
        RunModule(s_Trail, m.trail, [&] { m.trail.Update(context, first, end, step); });
    if (NeedsSizesInEachStep(m))
        UpdateCurrentSizes(context, first, end);
    if (!context.GetSubEmitters(SubEmitterType::kBirth).empty())
        SubModule::ProcessBirthSubEmitters(context, first, std::min(end, particles.GetCount()), Splat(step));
}

// --- Sizes ---

void UpdateCurrentSizes(ParticleSystemUpdateContext& context, size_t first, size_t end)
{
    const ParticleSystemModules& m = context.modules;
    ParticleBuffer& particles = context.particles;
    if (!particles.hasCurrentSize)
        return;
    RunModule(s_Size, m.size, [&] { m.size.UpdateSizes(particles, first, end); });
    RunModule(s_SizeBySpeed, m.sizeBySpeed, [&] { m.sizeBySpeed.UpdateSizes(particles, first, end, !m.size.enabled); });
    if (m.noise.enabled)
        m.noise.UpdateSizes(particles, first, end, !m.size.enabled && !m.sizeBySpeed.enabled);
}

bool NeedsSizesInEachStep(const ParticleSystemModules& modules)
{
    return modules.clampVelocity.NeedsSizes() || modules.collision.enabled ||
           (modules.lights.enabled && modules.lights.sizeAffectsRange) ||
           (modules.trail.enabled && modules.trail.sizeAffectsLifetime) || modules.trigger.enabled;
}

// --- Deaths ---

void KillParticle(ParticleSystemUpdateContext& context, size_t index, size_t& count)
{
    EmitSubEmittersOfType(context, SubEmitterType::kDeath, index, 1);
    context.particles.CopyParticle(index, --count);
}

void KillDeadParticles(ParticleSystemUpdateContext& context, size_t first)
{
    ParticleBuffer& particles = context.particles;
    size_t firstMortal = first;
    switch (context.settings.ringBufferMode)
    {
    case ParticleSystemRingBufferMode::kDisabled:
        break;
    case ParticleSystemRingBufferMode::kPauseUntilReplaced:
        return;
    case ParticleSystemRingBufferMode::kLoopUntilReplaced:
        firstMortal = std::max(first, size_t(context.modules.initial.maxNumParticles));
        break;
    }
    const bool keepsDead = KeepsDead(context) && particles.hasTrails;
    size_t count = particles.GetCount();
    dynamic_array<uint32_t> origins(kMemTempAlloc); // while earlier steps have events to tell
    if (particles.HasTriggerEvents())
        origins.resize(count);
    std::iota(origins.begin(), origins.end(), 0);
    for (size_t i = firstMortal & ~size_t(3); i < count;)
    {
        bool hasKilled = false;
        for (size_t particle = i + 4; particle-- > i && GetSetLanes(Load4(particles.agePercent, i) > 100);)
        {
            if (particle >= count || particle < firstMortal || !(particles.agePercent[particle] > 100))
                continue;
            if (keepsDead && particles.trails.Get(particle).count)
            {
                particles.trails.LeaveBehind(particle); // what follows its death comes once the trail has gone
                continue;
            }
            KillParticle(context, particle, count);
            hasKilled = true;
            if (!origins.empty())
                origins[particle] = origins[count];
        }
        if (!hasKilled) // otherwise, particles from the end have taken places in the group
            i += 4;
    }
    if (!origins.empty())
        particles.FollowTriggerEvents({origins.data(), count});
    particles.SetCount(count);
}

// --- Births ---

static bool HasRingBuffer(const ParticleSystemUpdateContext& context)
{
    return context.settings.ringBufferMode != ParticleSystemRingBufferMode::kDisabled;
}

void ApplyBirthModules(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 times,
                       const Vector3f& emitterVelocity, bool appliesStartSpeed)
{
    const ParticleSystemModules& modules = context.modules;
    ParticleBuffer& particles = context.particles;
    if (appliesStartSpeed)
        modules.initial.ApplyStartSpeed(particles, first, end, times);
    if (modules.inheritVelocity.enabled && context.settings.IsInWorldSpace())
        modules.inheritVelocity.ApplyAtBirth(particles, first, end, emitterVelocity);
    RunModule(s_LifetimeByEmitterSpeed, modules.lifetimeByEmitterSpeed,
              [&] { modules.lifetimeByEmitterSpeed.Apply(particles, first, end, emitterVelocity); });
}

/// Tells how long before the end of the step four particles come, from 0 to 1.
static Float4 GetTimesBeforeEnd(const ParticleEmission& emission, size_t first)
{
    const Float4 number = Splat(float(first)) + Float4{0, 1, 2, 3};
    const Float4 spread = (number + emission.state.toEmitAccumulator) * emission.state.particleSpacing;
    const Float4 fraction = number < float(emission.rateCount) ? spread : Splat(emission.state.burstFraction);
    return Min(Max(fraction, Splat(0.000001F)), Splat(1));
}

/// Lets new particles live from their birth, some time in the last step, until its end.
static void LiveSinceBirth(ParticleSystemUpdateContext& context, const ParticleEmission& emission, size_t first,
                           size_t count)
{
    ParticleSystemModules& modules = context.modules;
    ParticleBuffer& particles = context.particles;
    const bool isInLocalSpace = context.settings.simulationSpace == ParticleSystemSimulationSpace::kLocal;
    const Vector3f emitterWayPerSecond = isInLocalSpace ? Vector3f::kZero : emission.emitterWayPerSecond;
    const float speed = context.settings.simulationSpeed;
    const float realEmitTime = speed > 0 ? emission.emitTime / speed : 0;
    const bool needsSizes = NeedsSizesInEachStep(modules);
    for (size_t i = 0; i < count; i += 4)
    {
        const Float4 fraction = GetTimesBeforeEnd(emission, i);
        const Float4 age = emission.emitTime * fraction - emission.timeOffset;
        const Float4 loopTime =
            Min(Max(emission.endTime + (emission.startTime - emission.endTime) * fraction, Splat(0)), Splat(1));

        const size_t group = first + i, groupEnd = first + std::min(i + 4, count);
        ApplyBirthModules(context, group, groupEnd, loopTime, emission.emitterVelocity);
        UpdateVelocityModules(context, group, groupEnd, age, false);
        if (modules.trail.HasTrailPerParticle())
            modules.trail.Update(context, group, groupEnd, 0);

        Store4(particles.position, group,
               Load4(particles.position, group) -
                   Vector3x4(emitterWayPerSecond) * ((fraction + emission.stepsAfter) * realEmitTime));
        const Float4 agePercent = Load4(particles.agePercent, group);
        Store4(particles.agePercent, group,
               agePercent >= 100
                   ? agePercent
                   : Min(age * 100 * Load4(particles.invStartLifetime, group), Splat(ParticleBuffer::kDeadAge)));
        Move(particles, group, groupEnd, age);
        Turn(particles, group, groupEnd, age);
        if (needsSizes)
            UpdateCurrentSizes(context, group, groupEnd);
        if (modules.collision.enabled)
            modules.collision.Update(context, group, groupEnd, age);
        if (modules.trigger.enabled)
            modules.trigger.Update(context, group, groupEnd, age, false);
        if (!context.GetSubEmitters(SubEmitterType::kBirth).empty())
            SubModule::ProcessBirthSubEmitters(context, group, groupEnd, age);
    }
}

size_t StartEmission(ParticleSystemUpdateContext& context, const ParticleEmission& emission)
{
    ParticleSystemModules& modules = context.modules;
    ParticleBuffer& particles = context.particles;
    const size_t oldCount = particles.GetCount(), first = RoundUp(oldCount, 4);
    auto most = size_t(std::max(modules.initial.maxNumParticles, 0));
    if (HasRingBuffer(context)) // new ones come at any time, and push others out
        most += std::max<size_t>(most, 100'000);
    const size_t count = std::min<size_t>(emission.count, most - std::min(most, oldCount));
    if (count == 0)
        return oldCount;
    particles.SetCount(first + RoundUp(count, 4));

    modules.initial.StartParticles(particles, emission.emitter, first, Splat(emission.endTime));
    if (modules.shape.enabled)
        modules.shape.Emit(context.state, emission.state, particles, emission.emitter, first, count,
                           emission.setsAxisOfRotation);
    if (modules.lights.enabled)
        modules.lights.SelectParticles(particles, first, count);

    LiveSinceBirth(context, emission, first, count);
    size_t end = first + count;
    for (size_t i = first; i < end;)
    {
        if (particles.agePercent[i] > 100)
            KillParticle(context, i, end);
        else
            ++i;
    }
    particles.SetCount(end);
    return first;
}

/// The oldest ones make room.
static void ReplaceRing(ParticleSystemUpdateContext& context, uint32_t most)
{
    ParticleBuffer& particles = context.particles;
    uint32_t& ringIndex = context.state.ringIndex;
    const size_t count = particles.GetCount();
    if (most == 0)
        for (size_t i = 0; i < count; ++i)
            EmitSubEmittersOfType(context, SubEmitterType::kDeath, i, 1);
    ringIndex = most ? ringIndex % most : 0;
    for (size_t i = most; i < count && most; ++i)
    {
        EmitSubEmittersOfType(context, SubEmitterType::kDeath, ringIndex, 1);
        particles.CopyParticle(ringIndex, i);
        ringIndex = (ringIndex + 1) % most;
    }
    particles.SetCount(most);
}

/// Puts new particles into the ring. Those that were there live on behind it.
static void SwapIntoRing(ParticleSystemUpdateContext& context, uint32_t most, size_t oldCount)
{
    ParticleBuffer& particles = context.particles;
    uint32_t& ringIndex = context.state.ringIndex;
    ringIndex = most ? ringIndex % most : 0;
    const size_t count = particles.GetCount();
    particles.Reserve(count + 1); // room for the particle that is being swapped
    for (size_t i = oldCount; i < count && most; ++i)
    {
        particles.CopyParticle(count, ringIndex);
        particles.CopyParticle(ringIndex, i);
        particles.CopyParticle(i, count);
        ringIndex = (ringIndex + 1) % most;
    }
}

void FinishEmission(ParticleSystemUpdateContext& context, size_t oldCount, size_t first)
{
    ParticleBuffer& particles = context.particles;
    const size_t end = particles.GetCount(), count = end - first;
    const size_t moved = std::min(first - oldCount, count);
    for (size_t i = 0; i < moved; ++i)
        particles.CopyParticle(oldCount + i, end - moved + i);
    particles.SetCount(oldCount + count);
    context.state.areBoundsDirty = true;

    const auto most = uint32_t(std::max(context.modules.initial.maxNumParticles, 0));
    if (oldCount + count <= most)
        return;
    if (context.settings.ringBufferMode == ParticleSystemRingBufferMode::kPauseUntilReplaced)
        ReplaceRing(context, most);
    else if (context.settings.ringBufferMode == ParticleSystemRingBufferMode::kLoopUntilReplaced)
        SwapIntoRing(context, most, oldCount);
}

void EmitStep(ParticleSystemUpdateContext& context, const ParticleStepEmission& emission)
{
    if (emission.count == 0)
        return;
    const ParticleSystemRuntimeState& state = context.state;
    const float length = context.settings.lengthInSec;
    const bool isInLocalSpace = context.settings.simulationSpace == ParticleSystemSimulationSpace::kLocal;
    const size_t oldCount = context.particles.GetCount();
    const size_t first =
        StartEmission(context, {.state = state.emission,
                                .rateCount = emission.rateCount,
                                .count = emission.count,
                                .startTime = (emission.endTime - emission.emitTime) / length,
                                .endTime = emission.endTime / length,
                                .emitTime = emission.emitTime,
                                .stepsAfter = emission.stepsAfter,
                                .timeOffset = emission.timeOffset,
                                .emitter = isInLocalSpace ? Matrix4x4f::identity : state.emitterToSimulation,
                                .emitterVelocity = state.emitterVelocity,
                                .emitterWayPerSecond = state.emitterWayPerSecond});
    FinishEmission(context, oldCount, first);
}
