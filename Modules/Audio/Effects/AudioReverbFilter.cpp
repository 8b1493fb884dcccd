/*
 * Drives a reverb unit of the sound kit from float members that one table describes. Saving,
 * resetting, clamping and applying all go by that table, so a new setting needs a member and a
 * row. When the chosen preset number is a known one, Update writes the preset over the members
 * before it applies them, so most values set by hand last only under a number that has no preset.
 */
#include "Modules/Audio/Effects/AudioReverbFilter.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <limits>

REGISTER_NATIVE_CLASS(AudioReverbFilter, "Audio")

constexpr float kAnything = std::numeric_limits<float>::max();

// The first number of a row does not follow from its place: m_ReflectionsDelay stands last but has
// 6. Its limits are the lowest and the highest float, so they hold back no finite value.
const AudioFilterField<AudioReverbFilter> AudioReverbFilter::kFields[] = {
    {"m_DryLevel", &AudioReverbFilter::m_DryLevel, 0, 0, -10000, 0},
    {"m_Room", &AudioReverbFilter::m_Room, 1, 0, -10000, 0},
    {"m_RoomHF", &AudioReverbFilter::m_RoomHF, 2, 0, -10000, 0},
    {"m_DecayTime", &AudioReverbFilter::m_DecayTime, 3, 1, 0.1F, 20},
    {"m_DecayHFRatio", &AudioReverbFilter::m_DecayHFRatio, 4, 0.5F, 0.1F, 2},
    {"m_ReflectionsLevel", &AudioReverbFilter::m_ReflectionsLevel, 5, -10000, -10000, 1000},
    {"m_ReverbLevel", &AudioReverbFilter::m_ReverbLevel, 7, 0, -10000, 2000},
    {"m_ReverbDelay", &AudioReverbFilter::m_ReverbDelay, 8, 0.04F, 0, 0.1F},
    {"m_Diffusion", &AudioReverbFilter::m_Diffusion, 9, 100, 0, 100},
    {"m_Density", &AudioReverbFilter::m_Density, 10, 100, 0, 100},
    {"m_HFReference", &AudioReverbFilter::m_HFReference, 11, 5000, 20, 20000},
    {"m_RoomLF", &AudioReverbFilter::m_RoomLF, 12, 0, -10000, 0},
    {"m_LFReference", &AudioReverbFilter::m_LFReference, 13, 250, 20, 10000},
    {"m_ReflectionsDelay", &AudioReverbFilter::m_ReflectionsDelay, 6, 0, -kAnything, kAnything}};

template <class TransferFunction>
void AudioReverbFilter::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    TransferFields(*this, transfer);
    // The preset is an integer and has no row in the table, so it is transferred, and reset, by
    // itself.
    transfer.Transfer(m_ReverbPreset, "m_ReverbPreset", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(AudioReverbFilter)

void AudioReverbFilter::Reset()
{
    ResetFields(*this);
    m_ReverbPreset = kUserReverbPreset;
}

void AudioReverbFilter::SetReverbPreset(int32_t preset)
{
    m_ReverbPreset = preset;
    Update();
}

void AudioReverbFilter::Update()
{
    // Null means that the members count as they are. A preset leaves m_DryLevel and
    // m_ReflectionsDelay alone, so these two stay adjustable under it.
    if (const SoundKit::ReverbProperties* preset = FindReverbPreset(m_ReverbPreset))
    {
        m_Room = float(preset->room);
        m_RoomHF = float(preset->roomHF);
        m_DecayTime = preset->decayTime;
        m_DecayHFRatio = preset->decayHFRatio;
        m_ReflectionsLevel = float(preset->reflections);
        m_ReverbLevel = float(preset->reverb);
        m_ReverbDelay = preset->reverbDelay;
        m_HFReference = preset->hfReference;
        m_LFReference = preset->lfReference;
        m_Diffusion = preset->diffusion;
        m_Density = preset->density;
        m_RoomLF = float(preset->roomLF);
        ReportObjectChanged(this);
    }
    ApplyFields(*this);
}
