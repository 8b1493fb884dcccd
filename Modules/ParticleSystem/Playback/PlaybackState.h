#pragma once

#include "Runtime/Math/XorshiftRandom.h"

#include <cstddef>
#include <cstring>

class ParticleSystem;

/// The state that decides how a system goes on, besides its particles. Scripts keep it, to have the system do the same
/// again.
struct ParticleSystemPlaybackState
{
    /// The numbers as scripts have them: not aligned.
    struct Random4
    {
        Random4& operator=(const XorshiftRandom4& random)
        {
            memcpy(words, &random, sizeof(words));
            return *this;
        }
        void CopyTo(XorshiftRandom4& random) const { memcpy(&random, words, sizeof(words)); }

        uint32_t words[16];
    };

    float pendingTime;
    float startDelayRemaining;
    float time;
    uint32_t ringIndex;
    float particleSpacing;
    float toEmitAccumulator;
    XorshiftRandom emissionRandom;
    Random4 initialRandom;
    Random4 shapeRandom;
    float shapePhases[6];
    uint32_t shapeEmittedCount;
    Random4 forceRandom;
    Random4 collisionRandom;
    float noiseScrollOffset;
    XorshiftRandom lightsRandom;
    float lightsRatioAccumulator;
    float trailClock;
};
static_assert(sizeof(ParticleSystemPlaybackState) == 352);

ParticleSystemPlaybackState GetPlaybackState(ParticleSystem& system);
void SetPlaybackState(ParticleSystem& system, const ParticleSystemPlaybackState& playback);
