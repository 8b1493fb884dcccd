#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"

#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSeedRandom.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>

void PrepareSubEmitters(ParticleSystemUpdateContext& context)
{
    for (const SubEmitterData& entry : context.modules.sub.CollectSubEmitters())
    {
        ParticleSystem& system = *entry.emitter;
        if (&system == &context.system)
            continue;
        system.AwaitJob(); // it may be playing by itself, while a script makes its parent emit
        ParticleSystemRuntimeState& state = system.GetState();
        state.stopEmitting = state.modifiedAtRuntime = true;
        state.drivenFrame = ParticleSystemManager::Get().GetFrameNumber();
        ParticleSystemUpdateContext::Ref child = ParticleSystemUpdateContext::Create(system, context.flags, 0);
        child->PrepareEmission();
        context.GetSubEmitters(entry.type).push_back({std::move(child), entry.properties, entry.emitProbability});
    }
    const size_t births = context.GetSubEmitters(SubEmitterType::kBirth).size();
    context.particles.EnsureEmitAccumulators(int(std::min(births, size_t(ParticleBuffer::kEmitAccumulatorCount))));
}

ParticleSystemEmissionState MakeSubEmitterState(const ParticleSystemUpdateContext& context, uint32_t particleSeed)
{
    ParticleSystemEmissionState state;
    state.random.SetSeed(particleSeed + context.state.emission.random.x);
    return state;
}

namespace
{
/// The particle from which others come, in the world.
struct Origin
{
    Vector3f position;
    Vector3f velocity;
    EmissionOverrides overrides;
};

Origin GetOrigin(const ParticleSystemUpdateContext& context, const ParticleRecord& particle, uint32_t properties,
                 float age)
{
    Origin origin = {particle.position, particle.velocity + particle.animatedVelocity, {}};
    if (!context.settings.IsInWorldSpace())
    {
        origin.position = context.state.localToWorld.MultiplyPoint3(origin.position);
        origin.velocity = context.state.localToWorld.MultiplyVector3(origin.velocity);
    }

    const ParticleSystemModules& modules = context.modules;
    EmissionOverrides& overrides = origin.overrides;
    overrides.parentRandomSeed = particle.randomSeed;
    if (properties & kInheritColor)
    {
        overrides.colorMultiplier = particle.color;
        if (modules.color.enabled)
            overrides.colorMultiplier = modules.color.EvaluateColor(particle, overrides.colorMultiplier);
        if (modules.colorBySpeed.enabled)
            overrides.colorMultiplier = modules.colorBySpeed.EvaluateColor(particle, overrides.colorMultiplier);
    }
    if (properties & kInheritSize)
    {
        Vector3f& size = overrides.sizeMultiplier = particle.startSize;
        if (modules.size.enabled)
            size = modules.size.EvaluateSize(particle, size);
        if (modules.sizeBySpeed.enabled)
            size = modules.sizeBySpeed.EvaluateSize(particle, size);
        if (!(particle.flags & ParticleRecord::kSize3D))
            size = Vector3f::kOne * size.x;
    }
    if (properties & kInheritRotation)
    {
        overrides.rotationOffset = particle.rotation;
        overrides.axisOfRotation = particle.axisOfRotation;
    }
    if (properties & kInheritLifetime)
        overrides.lifetimeMultiplier = particle.remainingLifetime;
    if (properties & kInheritDuration)
        overrides.emissionTime = age;
    return origin;
}

/// Always the same particles fire.
bool IsChosen(float probability, uint32_t particleSeed)
{
    constexpr uint32_t kRandomOffset = 0x5AA47F98;
    return probability > 0 && probability >= ParticleSeedRandom(particleSeed, kRandomOffset);
}

void EmitInto(ParticleSystemUpdateContext& child, const Origin& origin, const ParticleSystemEmissionState& state,
              uint64_t rateCount, uint64_t count, const SubEmitterEvent& event, float pendingTime)
{
    constexpr float kLeastSpeed = 0.00001F;
    // The particles would be dead before the parent's update ends.
    if (count == 0 || pendingTime >= child.modules.initial.startLifetime.GetScalar())
        return;
    const float speed = Magnitude(origin.velocity);
    const bool isMoving = speed > kLeastSpeed;
    const Quaternionf rotation =
        isMoving ? FromToQuaternionNormalized({0, 0, 1}, origin.velocity / speed) : Quaternionf::kIdentity;
    Matrix4x4f emitter;
    emitter.SetTRS(origin.position, rotation, Vector3f::kOne);
    emitter = emitter * Matrix4x4f(child.state.emitterLocalRotation);
    Vector3f velocity = origin.velocity;
    if (!child.settings.IsInWorldSpace())
    {
        emitter = child.state.worldToLocal * emitter;
        velocity = child.state.worldToLocal.MultiplyVector3(velocity);
    }
    emitter.Scale(child.state.emitterScale);
    const Vector3f way = velocity * child.settings.simulationSpeed; // the child's time may pass at another speed

    child.modules.initial.emissionOverrides = origin.overrides;
    ParticleBuffer& particles = child.particles;
    const size_t oldCount = particles.GetCount();
    const size_t first = StartEmission(child, {.state = state,
                                               .rateCount = rateCount,
                                               .count = count,
                                               .startTime = event.startAge,
                                               .endTime = event.endAge,
                                               .emitTime = event.endTime - event.startTime,
                                               .emitter = emitter,
                                               .emitterVelocity = velocity,
                                               .emitterWayPerSecond = way,
                                               .setsAxisOfRotation = !isMoving});
    child.modules.initial.emissionOverrides = {};

    // The new particles' own system won't make up for the time since their birth.
    if (child.flags & (ParticleSystemUpdateContext::kFixedTimeStep | ParticleSystemUpdateContext::kNoLargeSteps))
        for (float step = child.fixedTimeStep; pendingTime >= step && particles.GetCount() > first; pendingTime -= step)
        {
            step = GetNextStep(child, pendingTime, child.fixedTimeStep, step);
            UpdateVelocityModules(child, first, particles.GetCount(), Splat(step), false);
            IntegrateParticles(child, first, step);
            UpdateEventModules(child, first, particles.GetCount(), step);
        }
    if (!NeedsSizesInEachStep(child.modules))
        UpdateCurrentSizes(child, first, particles.GetCount());
    FinishEmission(child, oldCount, first);
}

void EmitBurst(ParticleSystemUpdateContext& context, ParticleSystemUpdateContext& child, const Origin& origin,
               ParticleSystemEmissionState& state, const SubEmitterEvent& event)
{
    const EmissionModule& emission = child.modules.emission;
    if (emission.burstCount > 0)
        EmitInto(child, origin, state, 0, EmissionModule::CalculateBurstCount(state, emission.bursts[0], event.endAge),
                 event, context.state.pendingTime);
}
} // namespace

void EmitSubEmitterParticles(ParticleSystemUpdateContext& context, SubEmitterType type, size_t entry, size_t particle,
                             ParticleSystemEmissionState& state, const SubEmitterEvent& event)
{
    const ParticleSystemUpdateContext::SubEmitter& subEmitter = context.GetSubEmitters(type)[entry];
    if (!IsChosen(subEmitter.emitProbability, context.particles.randomSeed[particle]))
        return;
    ParticleSystemUpdateContext& child = *subEmitter.context;
    const Origin origin =
        GetOrigin(context, ReadParticle(context.particles, particle), subEmitter.properties, event.endAge);
    if (type != SubEmitterType::kBirth)
        return EmitBurst(context, child, origin, state, event);

    const uint64_t distanceCount = child.modules.emission.EmitOverDistance(
        state, origin.velocity, event.endTime, event.endTime - event.startTime, event.duration);
    const ParticleSystemEmissionState distanceState = state; // the next call spreads others
    uint64_t rateCount = 0;
    const uint64_t count =
        child.modules.emission.EmitOverTime(state, rateCount, event.startTime, event.endTime, event.duration);
    const float pendingTime = context.state.pendingTime;
    EmitInto(child, origin, distanceState, distanceCount, distanceCount, event, pendingTime);
    EmitInto(child, origin, state, rateCount, count, event, pendingTime);
}

void EmitSubEmittersOfType(ParticleSystemUpdateContext& context, SubEmitterType type, size_t particle, float age)
{
    for (size_t entry = 0; entry < context.GetSubEmitters(type).size(); ++entry)
    {
        ParticleSystemEmissionState state = MakeSubEmitterState(context, context.particles.randomSeed[particle]);
        EmitSubEmitterParticles(context, type, entry, particle, state, {.startAge = age, .endAge = age});
    }
}

void EmitSubEmitterForRecord(ParticleSystemUpdateContext& context, const ParticleSystemUpdateContext::SubEmitter& entry,
                             const ParticleRecord& particle, ParticleSystemEmissionState& state, float age)
{
    if (IsChosen(entry.emitProbability, particle.randomSeed))
        EmitBurst(context, *entry.context, GetOrigin(context, particle, entry.properties, age), state,
                  {.startAge = age, .endAge = age});
}
