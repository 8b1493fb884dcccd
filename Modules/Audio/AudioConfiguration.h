#pragma once

#include <cstdint>

/// The settings with which the sound system runs. Scripts have the same struct.
struct AudioConfiguration
{
    int32_t speakerMode = 0; ///< a SoundKit::SpeakerMode
    int32_t dspBufferSize = 0;
    int32_t sampleRate = 0;
    int32_t numRealVoices = 0;
    int32_t numVirtualVoices = 0;

    bool operator==(const AudioConfiguration&) const = default;
};
static_assert(sizeof(AudioConfiguration) == 20);
