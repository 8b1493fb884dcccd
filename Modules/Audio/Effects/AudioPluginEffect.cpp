#include "Modules/Audio/Effects/AudioPluginEffect.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Threads/SimpleLock.h"

#include <algorithm>
#include <cstring>

AudioMixClock& AudioMixClock::Get()
{
    static AudioMixClock s_Clock;
    return s_Clock;
}

namespace
{
/// The state that a plug-in's functions see, followed by what only the engine uses.
struct AudioPluginEffectState : AudioEffectState
{
    SharedObjectRef<AudioPluginEffectRecord> record;
    std::atomic<bool> isMuted{false}; // the main thread says so

    // Of a spatializer or an ambisonic decoder
    AudioAmbisonicData place; // as the plug-in sees it
    SimpleLock newPlaceLock;
    AudioAmbisonicData newPlace; // what the main thread has told since the last block

    const AudioEffectDefinition& GetDefinition() const { return record->GetDefinition(); }
    bool Has(AudioEffectFlags flag) const { return GetDefinition().flags & flag; }

    void Refresh()
    {
        constexpr uint32_t kClockFlags = 3, kIsMuted = 4;
        currentTick = mixClock->currentTick;
        flags = (flags & ~(kClockFlags | kIsMuted)) | (mixClock->flags & kClockFlags) | (isMuted ? kIsMuted : 0);
        sampleRate = mixClock->sampleRate;
        dspBufferSize = mixClock->dspBufferSize;
    }

    /// Takes over where the sound is, but keeps what the plug-in has answered about distances.
    void TakeNewPlace()
    {
        const SimpleLock::AutoLock lock(newPlaceLock);
        newPlace.distanceAttenuation = place.distanceAttenuation;
        place = newPlace;
    }
};

AudioPluginEffectState* GetState(const SoundKit::DSPState& dsp)
{
    return static_cast<AudioPluginEffectState*>(dsp.instance->GetUserData());
}

/// Calls one of the plug-in's functions, if it has that function.
template <class Function, class... Arguments>
SoundKit::Result Call(const SoundKit::DSPState& dsp, Function AudioEffectDefinition::*function, Arguments... arguments)
{
    AudioPluginEffectState* state = GetState(dsp);
    if (!state)
        return SoundKit::kInvalidHandle;
    const Function found = state->GetDefinition().*function;
    return !found || found(state, arguments...) == 0 ? SoundKit::kOk : SoundKit::kUnsupported;
}

AudioPluginEffectState* GetState(const SoundKit::DSP& unit)
{
    return static_cast<AudioPluginEffectState*>(unit.GetUserData());
}

SoundKit::Result CreateUnit(SoundKit::DSPState& dsp)
{
    AudioPluginEffectState* state = GetState(dsp);
    state->Refresh();
    if (state->Has(kEffectIsSpatializer))
        state->spatializerData = &state->place;
    return Call(dsp, &AudioEffectDefinition::create);
}

SoundKit::Result ReleaseUnit(SoundKit::DSPState& dsp)
{
    const SoundKit::Result result = Call(dsp, &AudioEffectDefinition::release);
    DeleteWithLabel(GetState(dsp), kMemAudio);
    dsp.instance->SetUserData(nullptr);
    return result;
}

/// Runs the plug-in for a block. Others add to its side chain until the effect has used it; what is older than the
/// block before is forgotten.
SoundKit::Result ReadUnit(SoundKit::DSPState& dsp, float* input, float* output, uint32_t length, int32_t inputChannels,
                          int32_t outputChannels)
{
    AudioPluginEffectState* state = GetState(dsp);
    if (!state)
        return SoundKit::kInvalidHandle;
    state->Refresh();
    if (state->Has(kEffectIsSpatializer) || state->ambisonicData)
        state->TakeNewPlace();
    const bool hasSideChain = state->sideChainBuffer && state->Has(kEffectIsSideChainTarget);
    const size_t sideChainSize = size_t(length) * size_t(inputChannels);
    const bool isStale = state->currentTick - state->previousTick > length;
    if (hasSideChain && isStale)
        std::fill_n(state->sideChainBuffer, sideChainSize, 0.0F);
    const SoundKit::Result result =
        Call(dsp, &AudioEffectDefinition::process, input, output, length, inputChannels, outputChannels);
    if (hasSideChain && !isStale)
        std::fill_n(state->sideChainBuffer, sideChainSize, 0.0F);
    state->previousTick = state->currentTick;
    return result;
}

/// Copies a name, and sees to it that a 0 ends it.
template <size_t kSize>
void CopyName(char (&out)[kSize], const char (&name)[kSize])
{
    std::memcpy(out, name, kSize);
    out[kSize - 1] = 0;
}
} // namespace

// --- Records ---

AudioPluginEffectRecord* AudioPluginEffectRecord::FromDefinition(const AudioEffectDefinition& definition)
{
    return NewWithLabel<AudioPluginEffectRecord>(kMemAudio, kMemAudio, definition);
}

AudioPluginEffectRecord::AudioPluginEffectRecord(MemLabelId label, const AudioEffectDefinition& definition)
    : SharedObject(label)
    , m_Definition(definition)
    , m_Parameters(new AudioEffectParameterDefinition[definition.parameterCount])
    , m_KitParameters(new SoundKit::DSPParameter[definition.parameterCount])
    , m_Descriptions(label)
{
    const uint32_t count = definition.parameterCount;
    CopyName(m_Definition.name, definition.name);
    m_Definition.parameters = m_Parameters.get();
    for (uint32_t i = 0; i < count; ++i)
        m_Descriptions.emplace_back(definition.parameters[i].description ? definition.parameters[i].description : "");
    for (uint32_t i = 0; i < count; ++i)
    {
        AudioEffectParameterDefinition& parameter = m_Parameters[i];
        parameter = definition.parameters[i];
        CopyName(parameter.name, definition.parameters[i].name);
        CopyName(parameter.unit, definition.parameters[i].unit);
        parameter.description = m_Descriptions[i].c_str();
        m_KitParameters[i] = {parameter.minimum, parameter.maximum, parameter.initial,
                              parameter.name,    parameter.unit,    parameter.description};
    }

    m_Description.name = m_Definition.name;
    m_Description.create = &CreateUnit;
    m_Description.release = &ReleaseUnit;
    m_Description.reset = [](SoundKit::DSPState& dsp) { return Call(dsp, &AudioEffectDefinition::reset); };
    m_Description.read = &ReadUnit;
    m_Description.setPosition = [](SoundKit::DSPState& dsp, uint32_t position)
    { return Call(dsp, &AudioEffectDefinition::setPosition, position); };
    m_Description.parameterCount = int32_t(count);
    m_Description.parameters = m_KitParameters.get();
    m_Description.setParameter = [](SoundKit::DSPState& dsp, int32_t index, float value)
    { return Call(dsp, &AudioEffectDefinition::setFloatParameter, index, value); };
    m_Description.getParameter = [](SoundKit::DSPState& dsp, int32_t index, float* value, char* text)
    { return Call(dsp, &AudioEffectDefinition::getFloatParameter, index, value, text); };
}

// --- Entries ---

void AudioPluginEffectEntry::SetDefinition(const AudioEffectDefinition& definition)
{
    record = Adopt(AudioPluginEffectRecord::FromDefinition(definition));
    builtInType = 0;
    isFound = true;
}

SoundKit::DSP* AudioPluginEffectEntry::CreateDSP(SoundKit::System& system, const AudioEffectData& data) const
{
    SoundKit::DSP* dsp = nullptr;
    if (builtInType != 0)
    {
        system.CreateDSPByType(int32_t(builtInType), &dsp);
        return dsp;
    }

    constexpr uint32_t kHasSideChain = 8;
    auto* state = NewWithLabel<AudioPluginEffectState>(kMemAudio);
    state->record = record;
    state->mixClock = &AudioMixClock::Get();
    state->sideChainBuffer = data.sideChainBuffer;
    state->effectData = data.effectData;
    state->ambisonicData = data.isAmbisonicDecoder ? &state->place : nullptr;
    state->flags = state->Has(kEffectIsSideChainTarget) ? kHasSideChain : 0;
    SoundKit::DSPDescription description = record->GetDescription();
    description.userData = state;
    if (system.CreateDSP(description, &dsp) != SoundKit::kOk)
    {
        DeleteWithLabel(state, kMemAudio);
        return nullptr;
    }

    static AudioSpatializerData s_Nowhere; // for effects that want to know a place, and have none
    if (!state->spatializerData && state->Has(kEffectNeedsSpatializerData))
        state->spatializerData = &s_Nowhere;
    return dsp;
}

const AudioEffectDefinition* GetAudioEffectDefinition(const SoundKit::DSP& unit)
{
    const AudioPluginEffectState* state = GetState(unit);
    return state ? &state->GetDefinition() : nullptr;
}

void SetAudioEffectMuted(const SoundKit::DSP& unit, bool isMuted)
{
    if (AudioPluginEffectState* state = GetState(unit))
        state->isMuted = isMuted;
}

void SetAudioEffectPlace(const SoundKit::DSP& unit, const AudioAmbisonicData& place)
{
    AudioPluginEffectState* state = GetState(unit);
    if (!state)
        return;
    const SimpleLock::AutoLock lock(state->newPlaceLock);
    state->newPlace = place;
}

float AskForDistanceGain(const SoundKit::DSP& unit, float distance, float gain)
{
    AudioPluginEffectState* state = GetState(unit);
    if (!state)
        return gain;
    const SimpleLock::AutoLock lock(state->newPlaceLock); // it may look where the sound is
    const AudioSpatializerData::DistanceAttenuation ask = state->place.distanceAttenuation;
    float answer = gain;
    return ask && ask(state, distance, gain, &answer) == 0 ? answer : gain;
}

// --- The effects of plug-ins ---

dynamic_array<AudioPluginEffectEntry*>& AudioManager::RefreshPluginEffects()
{
    if (m_DisableAudio || !m_FMODSystem)
        return m_PluginEffects;
    for (AudioPluginEffectEntry* entry : m_PluginEffects)
        entry->isFound = entry->builtInType != 0;
    for (int32_t plugin = 0; plugin < GetLoadedPluginCount(); ++plugin)
    {
        void** definitions = nullptr;
        const int32_t count = CallPluginAudioEffectDefinitions(plugin, &definitions);
        for (int32_t i = 0; definitions && i < count; ++i)
        {
            const auto& definition = *static_cast<const AudioEffectDefinition*>(definitions[i]);
            const auto isSame = [&](const AudioPluginEffectEntry* entry)
            {
                return entry->record && std::strncmp(entry->record->GetDefinition().name, definition.name,
                                                     sizeof definition.name - 1) == 0;
            };
            const auto known = std::find_if(m_PluginEffects.begin(), m_PluginEffects.end(), isSame);
            if (known != m_PluginEffects.end())
                (*known)->isFound = true;
            else
                m_PluginEffects.push_back(NewWithLabel<AudioPluginEffectEntry>(kMemAudio, definition));
        }
    }
    for (size_t i = 0; i < m_PluginEffects.size();)
    {
        if (m_PluginEffects[i]->isFound)
        {
            ++i;
            continue;
        }
        DeleteWithLabel(m_PluginEffects[i], kMemAudio);
        m_PluginEffects.erase_swap_back(&m_PluginEffects[i]);
    }
    return m_PluginEffects;
}

void GetAudioPluginEffectsWithFlags(dynamic_array<AudioPluginEffectEntry*>& effects, uint32_t flagMask)
{
    for (AudioPluginEffectEntry* entry : GetAudioManager().RefreshPluginEffects())
        if (entry->record && entry->record->GetDefinition().flags & flagMask)
            effects.push_back(entry);
}

static AudioPluginEffectEntry* FindEffect(const core::string& name, uint32_t flagMask)
{
    if (name.empty())
        return nullptr;
    dynamic_array<AudioPluginEffectEntry*> effects(kMemTempAlloc);
    GetAudioPluginEffectsWithFlags(effects, flagMask);
    for (AudioPluginEffectEntry* effect : effects)
        if (name == effect->record->GetDefinition().name)
            return effect;
    return nullptr;
}

AudioPluginEffectEntry* AudioManager::GetSpatializerDefinition()
{
    return FindEffect(m_SpatializerPlugin, kEffectIsSpatializer);
}

AudioPluginEffectEntry* AudioManager::GetAmbisonicDecoderDefinition(uint32_t flagMask)
{
    return FindEffect(m_AmbisonicDecoderPlugin, flagMask);
}

/// Looks for it until it has been found once.
static core::string GetFoundName(core::string& found, const core::string& name, uint32_t flagMask)
{
    if (name != found && FindEffect(name, flagMask))
        found = name;
    return name == found ? found : core::string();
}

core::string AudioManager::GetSpatializerPluginName()
{
    return GetFoundName(m_FoundSpatializer, m_SpatializerPlugin, kEffectIsSpatializer);
}

core::string AudioManager::GetAmbisonicDecoderPluginName(uint32_t flagMask)
{
    return GetFoundName(m_FoundAmbisonicDecoder, m_AmbisonicDecoderPlugin, flagMask);
}
