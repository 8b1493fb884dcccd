#pragma once

#include "Modules/Audio/Mixer/AudioMixer.h"

/// Catches the sound of a group while the mix is captured: a unit at the group's end writes it into a buffer.
struct AudioMixer::GroupSink
{
    PPtr<AudioMixerGroup> group;
    float* buffer = nullptr; // null once a frame is over
    uint32_t length = 0;     // in floats
    uint32_t position = 0;
    SoundKit::DSP* dsp = nullptr;
    bool isExcluded = false; // the mix goes without the group
};
