#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"

#include <algorithm>
#include <cmath>

/// Measures the emitter's velocity. An emitter that fixed steps move rests in some frames, and one that LateUpdate
/// moves has gone its way in the last frame.
static void MeasureVelocity(const ParticleSystemUpdateContext& context, const Vector3f& way)
{
    ParticleSystemRuntimeState& state = context.state;
    const float lastDeltaTime = std::exchange(state.lastDeltaTime, context.deltaTime);
    const float step = context.fixedTimeStep;
    if (way != Vector3f::kZero)
    {
        const bool hasRested = state.restingTime > 0 && state.restingTime < step;
        state.measuredVelocity.Measure(way, {context.deltaTime, lastDeltaTime, hasRested ? step : context.timeOfSteps});
        state.restingTime = 0;
    }
    else if (state.restingTime < step)
        state.restingTime += context.deltaTime;
    else
        state.measuredVelocity.Measure(way, {context.deltaTime});
}

static void MeasureEmitterVelocity(const ParticleSystemUpdateContext& context)
{
    ParticleSystemRuntimeState& state = context.state;
    if (context.settings.emitterVelocityMode == ParticleSystemEmitterVelocityMode::kCustom)
    {
        state.emitterWayPerSecond = state.emitterVelocity = context.modules.initial.customEmitterVelocity;
        return;
    }
    Vector3f way = state.emitterToSimulation.GetPosition() - state.previousEmitterPosition;
    Vector3f bodyVelocity = Vector3f::kZero;
    if (state.hasPreviousBodyPosition) // what is left is the emitter's own motion on the body
    {
        way -= state.bodyPosition - state.previousBodyPosition;
        bodyVelocity = state.bodyVelocity;
    }
    MeasureVelocity(context, way);
    state.emitterWayPerSecond = bodyVelocity + way / context.deltaTime;
    state.emitterVelocity = bodyVelocity + state.measuredVelocity.Get();
}

/// Divides the time that has passed into equal steps, none of which is too long.
static float GetStepSize(const ParticleSystemUpdateContext& context, float scaledDeltaTime)
{
    if (context.flags & ParticleSystemUpdateContext::kFixedTimeStep)
        return context.fixedTimeStep;
    return scaledDeltaTime <= context.longestTimeStep
               ? scaledDeltaTime
               : scaledDeltaTime / std::ceil(scaledDeltaTime / context.longestTimeStep);
}

float GetNextStep(const ParticleSystemUpdateContext& context, float pendingTime, float stepSize, float previous)
{
    float step = stepSize;
    const auto enlarge = [&](float least)
    { step = previous > least ? previous : std::min(context.settings.lengthInSec, least); };
    if (!(context.flags & ParticleSystemUpdateContext::kNoLargeSteps))
    {
        if (pendingTime > 10)
            enlarge(1);
        else if (pendingTime > 5)
            enlarge(0.2F);
    }
    return std::min(step, pendingTime);
}

void AdvanceLoopTime(const ParticleSystemMainSettings& settings, ParticleSystemRuntimeState& state, float step)
{
    const float length = settings.lengthInSec;
    state.time += step;
    if (!settings.looping)
        state.time = std::min(state.time, length);
    else if (state.time >= length)
    {
        const float loops = std::floor(state.time / length);
        state.loopCount += uint32_t(std::min(loops, 4e9F));
        state.time = std::max(state.time - loops * length, 0.0F);
        if (state.time >= length)
            state.time = 0;
    }
}

/// Emits the particles that are due in a step that began at that time. `emitTime` is the part of the step behind the
/// start delay.
static void EmitOverTime(ParticleSystemUpdateContext& context, float timeBefore, float step, float emitTime)
{
    ParticleSystemRuntimeState& state = context.state;
    const float duration = context.settings.lengthInSec;
    if (emitTime <= 0 || state.stopEmitting || !context.modules.emission.enabled)
        return;
    const float from = std::min(timeBefore, duration) + (step >= duration ? 0.000001F : 0); // a whole loop, not none
    uint64_t rateCount = 0;
    const uint64_t count = context.modules.emission.EmitOverTime(state.emission, rateCount, from, state.time, duration);
    if (context.flags & ParticleSystemUpdateContext::kProcedural)
        RecordProceduralEmission(context, rateCount, count, state.time, emitTime);
    else
        EmitStep(context, {.rateCount = rateCount,
                           .count = count,
                           .endTime = state.time,
                           .emitTime = emitTime,
                           .stepsAfter = std::max(0.0F, state.pendingTime / step - 1)});
}

static void EmitOverDistance(ParticleSystemUpdateContext& context, float scaledDeltaTime)
{
    ParticleSystemRuntimeState& state = context.state;
    const EmissionModule& emission = context.modules.emission;
    if (state.stopEmitting || state.startDelayRemaining > 0 || !emission.enabled ||
        !(emission.rateOverDistance.GetScalar() > 0))
        return;
    const float duration = context.settings.lengthInSec, reached = state.time + state.pendingTime;
    const float end = context.settings.looping ? std::fmod(reached, duration) : std::min(reached, duration);
    const uint64_t count =
        emission.EmitOverDistance(state.emission, state.emitterWayPerSecond, end, scaledDeltaTime, duration);
    EmitStep(context, {.rateCount = count,
                       .count = count,
                       .endTime = end,
                       .emitTime = scaledDeltaTime,
                       .timeOffset = state.pendingTime});
}

/// A system that plays once emits nothing more in the step that reaches its end.
static void StopAtEnd(ParticleSystemUpdateContext& context)
{
    ParticleSystemRuntimeState& state = context.state;
    if (context.settings.looping || state.time < context.settings.lengthInSec || state.stopEmitting)
        return;
    state.needsRestart = state.stopEmitting = true;
    state.stopTime = context.now;
}

static void SimulateSteps(ParticleSystemUpdateContext& context, float stepSize)
{
    const bool isFixed = context.flags & ParticleSystemUpdateContext::kFixedTimeStep;
    const bool isProcedural = context.flags & ParticleSystemUpdateContext::kProcedural;
    ParticleSystemRuntimeState& state = context.state;
    ParticleBuffer& particles = context.particles;
    float step = stepSize;
    for (float least = isFixed ? stepSize : 0.000001F; state.pendingTime >= least; least = isFixed ? step : least)
    {
        step = GetNextStep(context, state.pendingTime, stepSize, step);
        const float timeBefore = state.time;
        const float emitTime = step - state.startDelayRemaining;
        state.startDelayRemaining = std::max(-emitTime, 0.0F); // it passes for sub-emitters, too
        if (emitTime > 0)
            AdvanceLoopTime(context.settings, state, emitTime);
        StopAtEnd(context);

        if (isProcedural)
            for (ParticleEmissionBatch& batch : state.proceduralEmissions)
                batch.age += step;
        else
        {
            const size_t count = particles.GetCount();
            UpdateVelocityModules(context, 0, count, Splat(step), true);
            IntegrateParticles(context, 0, step);
            UpdateEventModules(context, 0, particles.GetCount(), step);
        }
        EmitOverTime(context, timeBefore, step, emitTime);

        const float pendingTime = state.pendingTime - step;
        if (pendingTime == state.pendingTime) // too much to count down from
        {
            state.pendingTime = 0;
            break;
        }
        state.pendingTime = pendingTime;
        if (!isProcedural && pendingTime >= step && context.modules.externalForces.enabled)
            context.system.UpdateBoundsInJob(); // the forces look at the bounds
    }
    if (!NeedsSizesInEachStep(context.modules))
        UpdateCurrentSizes(context, 0, particles.GetCount());
}

void UpdateParticleSystem(ParticleSystemUpdateContext& context)
{
    ParticleSystemRuntimeState& state = context.state;
    state.collisionQueryBudget = (uint64_t(std::max(context.collisionQueryBudget, 0)) + 3) & ~uint64_t(3);
    if (std::exchange(state.justStarted, false))
    {
        state.previousEmitterPosition = state.emitterToSimulation.GetPosition();
        state.measuredVelocity = {};
    }
    if (context.deltaTime > 0.0001F)
        MeasureEmitterVelocity(context);
    context.particles.collisionEvents.clear();

    const float scaledDeltaTime = context.deltaTime * std::max(context.settings.simulationSpeed, 0.0F);
    const float stepSize = GetStepSize(context, scaledDeltaTime);
    if (!(stepSize >= 0.00001F))
        return;
    state.pendingTime += scaledDeltaTime;
    EmitOverDistance(context, scaledDeltaTime);
    SimulateSteps(context, stepSize);
    if (context.flags & ParticleSystemUpdateContext::kProcedural)
        EmitProcedural(context);
    context.system.UpdateBoundsInJob();
}
