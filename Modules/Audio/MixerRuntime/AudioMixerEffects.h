#pragma once

#include "Host/Sound/SoundKit.h"

#include <atomic>
#include <cstdint>

struct AudioEffectDefinition;

// The effects that mixers themselves bring: faders, sends and those that receive from them, and the effect that makes a
// group quieter while another one is loud. Their definitions are those of plug-ins. The main thread writes levels, the
// mixer thread follows.

/// The present level of a signal, and the one that it had a moment ago.
struct AudioMixerLevel
{
    float level = 0;
    float hold = 0;
    int32_t holdCounter = 0; // samples until it falls
};

/// A group's volume, at its end or among its effects. Measures what comes out of it.
struct AudioMixerFader
{
    enum Flags : uint32_t
    {
        kHasVolume = 1,
        kMeters = 2,
        kMonitorsSilence = 4
    };
    static constexpr int32_t kMeteredChannels = 8;
    static constexpr int32_t kIsSuspended = -1;

    void SetMeteringCoefficients(int32_t sampleRate);

    SoundKit::DSP* dsp = nullptr;
    std::atomic<uint32_t> flags{0};
    std::atomic<float> targetGain{0};
    float currentGain = 0; // at the end of the last block
    bool hadSound = false; // at that time, before the gain

    float rmsCoefficient = 0;
    float peakRelease = 0;
    float holdDecay = 0;
    int32_t holdSamples = 0;
    AudioMixerLevel peaks[kMeteredChannels]; // amplitudes
    AudioMixerLevel rms[kMeteredChannels];   // powers
    // These are the loudest channel's.
    std::atomic<float> maxPeak{0}, maxPeakHold{0}, maxRms{0}, maxRmsHold{0};

    std::atomic<float> suspendLevel{0};       // the power that is left
    std::atomic<int32_t> suspendCountdown{0}; // samples before the mixer may rest, or kIsSuspended
};

/// The state of a send or any other effect of a mixer at run time.
struct AudioMixerEffect
{
    SoundKit::DSP* dsp = nullptr;
    size_t parameterCount = SIZE_MAX; // until the effect refuses one: damaged mixers have values for too many
    // The unit in which an effect with a wet level meets the sound that went into it.
    SoundKit::DSP* mixDSP = nullptr;
    SoundKit::DSPConnection* wetConnection = nullptr;
    SoundKit::DSPConnection* dryConnection = nullptr;
    SoundKit::DSPConnection* sendConnection = nullptr; // so that the send comes before its target
    std::atomic<float> wetLevel{0};
    float sendRampLevel = 0; // the mixer thread's
    /// The side chain, to which sends add in their target.
    float* sideChainBuffer = nullptr;
};

// The effect's data is the fader, or the AudioMixerEffect of a send.
AudioEffectDefinition GetVUFaderDefinition(); ///< at a group's end
AudioEffectDefinition GetEmbeddedFaderDefinition();
AudioEffectDefinition GetSendDefinition();
AudioEffectDefinition GetReceiveDefinition();
AudioEffectDefinition GetDuckVolumeDefinition();
