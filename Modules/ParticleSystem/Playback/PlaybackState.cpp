/*
 * Moves the values that a particle system carries from step to step, other than its particles,
 * between the live system and one flat struct. Both functions first settle the work that may still
 * use the system, then go through the same fields in the same order. A field added to one has to
 * be added to the other and to the struct, whose size the header checks.
 */
#include "Modules/ParticleSystem/Playback/PlaybackState.h"

#include "Modules/ParticleSystem/ParticleSystem.h"

// The order here is the layout of shapePhases: radius current 0 and previous 1, arc 2 and 3, mesh
// spawn 4 and 5. Reading and writing both go through this function, so the indices agree. A new
// order would break states that were kept with the old one.
static void ForEachPhase(ShapeModule& shape, auto function)
{
    int i = 0;
    for (MultiModePhase* phase : {&shape.radiusPhase, &shape.arcPhase, &shape.meshSpawnPhase})
        for (double* value : {&phase->current, &phase->previous})
            function(i++, *value);
}

ParticleSystemPlaybackState GetPlaybackState(ParticleSystem& system)
{
    system.SyncJobs();
    const ParticleSystemRuntimeState& state = system.GetState();
    ParticleSystemModules& modules = system.GetModules();
    ParticleSystemPlaybackState playback = {.pendingTime = state.pendingTime,
                                            .startDelayRemaining = state.startDelayRemaining,
                                            .time = state.time,
                                            .ringIndex = state.ringIndex,
                                            .particleSpacing = state.emission.particleSpacing,
                                            .toEmitAccumulator = state.emission.toEmitAccumulator,
                                            .emissionRandom = state.emission.random};
    playback.initialRandom = modules.initial.random;
    playback.shapeRandom = modules.shape.random;
    // The module counts its phases in doubles, the struct has floats. A phase that is read and set
    // back is thus rounded to float precision.
    ForEachPhase(modules.shape, [&](int i, double phase) { playback.shapePhases[i] = float(phase); });
    playback.shapeEmittedCount = modules.shape.emittedCount;
    playback.forceRandom = modules.force.random;
    playback.collisionRandom = modules.collision.random;
    playback.noiseScrollOffset = float(modules.noise.scrollOffset);
    playback.lightsRandom = modules.lights.random;
    playback.lightsRatioAccumulator = modules.lights.ratioAccumulator;
    playback.trailClock = float(modules.trail.trailClock);
    return playback;
}

void SetPlaybackState(ParticleSystem& system, const ParticleSystemPlaybackState& playback)
{
    // Has to come before the writes below, as jobs or rendering could still read the state.
    system.PrepareChange(ParticleSystem::kWaitForRendering);
    ParticleSystemRuntimeState& state = system.GetState();
    ParticleSystemModules& modules = system.GetModules();
    state.pendingTime = playback.pendingTime;
    state.startDelayRemaining = playback.startDelayRemaining;
    state.time = playback.time;
    state.ringIndex = playback.ringIndex;
    state.emission.particleSpacing = playback.particleSpacing;
    state.emission.toEmitAccumulator = playback.toEmitAccumulator;
    state.emission.random = playback.emissionRandom;
    // These generators are copied out as bytes, since the struct's words may lie less aligned than
    // XorshiftRandom4 wants. The emission and lights generators are plain XorshiftRandom and can
    // be assigned.
    playback.initialRandom.CopyTo(modules.initial.random);
    playback.shapeRandom.CopyTo(modules.shape.random);
    ForEachPhase(modules.shape, [&](int i, double& phase) { phase = playback.shapePhases[i]; });
    modules.shape.emittedCount = playback.shapeEmittedCount;
    playback.forceRandom.CopyTo(modules.force.random);
    playback.collisionRandom.CopyTo(modules.collision.random);
    modules.noise.scrollOffset = playback.noiseScrollOffset;
    modules.lights.random = playback.lightsRandom;
    modules.lights.ratioAccumulator = playback.lightsRatioAccumulator;
    modules.trail.trailClock = playback.trailClock;
}
