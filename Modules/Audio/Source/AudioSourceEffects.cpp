#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Effects/AudioCustomFilter.h"
#include "Modules/Audio/Effects/AudioFilter.h"
#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

// What a source plays through: its two groups, the filters on its game object, and plug-ins that place its sound.

// --- Groups ---

/// Returns false while there is no sound system.
bool AudioSource::SetupGroups()
{
    SoundKit::System* system = IsAudioDisabled() ? nullptr : GetAudioManager().GetFMODSystem();
    if (!system)
        return false;
    if (!m_DryGroup)
    {
        CheckCall(system->CreateChannelGroup("ASrcDryGroup", &m_DryGroup),
                  "GetAudioManager().GetFMODSystem()->createChannelGroup(\"ASrcDryGroup\", &m_dryGroup)");
        CheckCall(system->CreateChannelGroup("ASrcWetGroup", &m_WetGroup),
                  "GetAudioManager().GetFMODSystem()->createChannelGroup(\"ASrcWetGroup\", &m_wetGroup)");
        m_IsChainDirty = true;
    }
    if (m_Spatialize)
        CreateSpatializer();
    else
        ReleaseSpatializer();
    ConnectGroups();
    KeepMixerAwake();
    return true;
}

void AudioSource::KeepMixerAwake()
{
    if (const AudioMixerGroup* group = m_OutputGroup)
        if (AudioMixer* mixer = group->GetAudioMixer())
            mixer->WakeUp();
}

SoundKit::ChannelGroup* AudioSource::GetOutputChannelGroup() const
{
    if (const AudioMixerGroup* group = m_OutputGroup)
        if (AudioMixer* mixer = group->GetAudioMixer())
            if (SoundKit::ChannelGroup* output = mixer->GetGroupChannelGroup(*group))
                return output;
    return GetAudioManager().GetChannelGroup(m_BypassListenerEffects, m_IgnoreListenerVolume);
}

void AudioSource::ConnectGroups()
{
    if (!m_DryGroup)
        return;
    SoundKit::ChannelGroup* output = GetOutputChannelGroup();
    SoundKit::ChannelGroup* parent = m_BypassEffects ? output : m_WetGroup;
    if (m_DryGroup->GetParentGroup() != parent)
        CheckCall(parent->AddGroup(*m_DryGroup), "parentGroup->addGroup(m_dryGroup)");
    if (m_WetGroup->GetParentGroup() != output)
        CheckCall(output->AddGroup(*m_WetGroup), "outputGroup->addGroup(m_wetGroup)");
    RebuildDSPChain();
}

void AudioSource::ReleaseGroups()
{
    for (SoundKit::ChannelGroup** group : {&m_DryGroup, &m_WetGroup})
        if (SoundKit::ChannelGroup* released = std::exchange(*group, nullptr))
            released->Release();
}

// --- Filters ---

void AudioSource::MarkEffectsChanged()
{
    m_IsChainDirty = true;
    ConnectGroups();
}

/// Games keep hundreds of sources on one game object: they don't look through all of it for each that comes.
void AudioSource::OnNeighbourChanged(Component* neighbour)
{
    if (dynamic_object_cast<AudioFilter>(neighbour) || dynamic_object_cast<MonoBehaviour>(neighbour))
        MarkEffectsChanged();
}

void AudioSource::RebuildDSPChain()
{
    if (!m_WetGroup || !GetGameObjectPtr() || !std::exchange(m_IsChainDirty, false))
        return;
    dynamic_array<SoundKit::DSP*> units(kMemTempAlloc);
    CollectFilterDSPs(*this, units);
    if (!std::ranges::equal(units, m_FilterDSPs))
    {
        m_FilterDSPs.assign(units.begin(), units.end());
        for (SoundKit::DSP* unit : m_FilterDSPs)
        {
            if (m_PlayedFilter && m_PlayedFilter->GetAnyDSP() == unit)
                continue;
            unit->Remove();
            CheckCall(m_WetGroup->AddDSP(*unit), "m_wetGroup->addDSP(dsp, 0)");
        }
    }
    if (m_Spatializer)
    {
        const bool isBehindFilters = m_SpatializePostEffects && !m_BypassEffects;
        DetachSpatializer();
        CheckCall((isBehindFilters ? m_WetGroup : m_DryGroup)->AddDSP(*m_Spatializer),
                  "group->addDSP(m_spatializerDSP, 0)");
    }
    SetEffectsAsleep(m_AreEffectsAsleep);
}

/// Puts the effects to sleep when nobody hears them, which saves their computation.
void AudioSource::SetEffectsAsleep(bool asleep)
{
    m_AreEffectsAsleep = asleep;
    if (m_Spatializer)
        m_Spatializer->SetActive(!asleep);
    const GameObject& gameObject = GetGameObject();
    for (const AudioFilter& filter : gameObject.GetComponents<AudioFilter>())
        if (SoundKit::DSP* unit = filter.FindDSP(*this))
            unit->SetActive(!asleep && !m_BypassEffects);
}

/// For how many seconds the effects can still be heard once the source is silent. Effects behind an echo have to go on
/// as long as the echo does.
float AudioSource::GetTailLength() const
{
    if (m_BypassEffects)
        return 0;
    float length = 0;
    for (const AudioFilter& filter : GetGameObject().GetComponents<AudioFilter>())
        if (filter.GetEnabled())
            length = std::max(length, filter.GetTailLength());
    return length;
}

// --- Spatializers ---

void AudioSource::SetSpatialize(bool spatialize)
{
    Set(m_Spatialize, spatialize);
    if (spatialize == (m_Spatializer != nullptr))
        return;
    if (spatialize)
        CreateSpatializer();
    else
        ReleaseSpatializer();
    MarkEffectsChanged();
}

void AudioSource::CreateSpatializer()
{
    AudioManager& manager = GetAudioManager();
    if (m_Spatializer || !manager.GetFMODSystem() || !manager.IsSpatializerSelected())
        return;
    const AudioPluginEffectEntry* effect = manager.GetSpatializerDefinition();
    if (!effect)
    {
        LogWarningObject(
            GetInstanceID(),
            "Audio source failed to initialize audio spatializer. An audio spatializer is specified in the "
            "audio project settings, but the associated plugin was not found or initialized properly. "
            "Please make sure that the selected spatializer is compatible with the target.");
        return;
    }
    m_Spatializer = effect->CreateDSP(*manager.GetFMODSystem());
    m_IsChainDirty = true;
    if (!m_Spatializer)
        LogWarningObject(GetInstanceID(),
                         "Audio source failed to initialize audio spatializer. Please check that the project audio "
                         "settings and make sure that the selected spatializer is compatible with the target.");
}

/// The chain closes behind it: what it got more quietly is as loud as before.
void AudioSource::DetachSpatializer()
{
    if (SoundKit::DSPConnection* input = nullptr; m_Spatializer->GetInput(0, &input))
        input->SetMix(1);
    m_Spatializer->Remove();
}

void AudioSource::ReleaseSpatializer()
{
    if (!m_Spatializer)
        return;
    DetachSpatializer();
    std::exchange(m_Spatializer, nullptr)->Release();
}

/// How loud the filters' sound arrives there.
void AudioSource::SetSpatializerMix(float gain)
{
    SoundKit::DSPConnection* input = nullptr;
    if (m_IsChainDirty || !m_Spatializer->GetInput(0, &input))
        return;
    input->SetMix(gain);
    input->SetRelativeAudibility(gain);
}

bool AudioSource::SetSpatializerFloat(int32_t index, float value)
{
    if (m_Spatialize)
        CreateSpatializer();
    return m_Spatializer && m_Spatializer->SetParameter(index, value) == SoundKit::kOk;
}

bool AudioSource::GetSpatializerFloat(int32_t index, float& value)
{
    if (m_Spatialize)
        CreateSpatializer();
    return m_Spatializer && m_Spatializer->GetParameter(index, &value) == SoundKit::kOk;
}

// --- Ambisonic decoders ---

constexpr float kAsDecoderHasIt = std::numeric_limits<float>::infinity();

/// Makes sure that there is a decoder with as many parameters as the project's decoder has.
AudioSource::AmbisonicDecoder& AudioSource::PrepareAmbisonicDecoder()
{
    if (!m_AmbisonicDecoder)
        m_AmbisonicDecoder = std::make_unique<AmbisonicDecoder>();
    const AudioPluginEffectEntry* effect = GetAudioManager().GetAmbisonicDecoderDefinition(kEffectIsAmbisonicDecoder);
    const size_t count = effect ? effect->record->GetDefinition().parameterCount : 0;
    dynamic_array<float>& parameters = m_AmbisonicDecoder->parameters;
    if (effect && parameters.size() != count)
        parameters.assign(count, kAsDecoderHasIt);
    return *m_AmbisonicDecoder;
}

void AudioSource::SetupAmbisonicDecoder(SoundChannelInstance& channel)
{
    AmbisonicDecoder& decoder = PrepareAmbisonicDecoder();
    SoundKit::DSP* unit = channel.GetOrCreatePluginDSP(kEffectIsAmbisonicDecoder);
    if (!unit)
    {
        LogWarningObject(
            GetInstanceID(),
            "Audio source is playing an ambisonic audio clip, but an ambisonic decoder could not be created "
            "successfully. Make sure an ambisonic decoder is selected in the audio settings.");
        return;
    }
    for (size_t i = 0; i < decoder.parameters.size(); ++i)
    {
        float& value = decoder.parameters[i];
        if (value == kAsDecoderHasIt)
            unit->GetParameter(int32_t(i), &value);
        else
            unit->SetParameter(int32_t(i), value);
    }
}

bool AudioSource::SetAmbisonicDecoderFloat(int32_t index, float value)
{
    dynamic_array<float>& parameters = PrepareAmbisonicDecoder().parameters;
    if (index < 0 || size_t(index) >= parameters.size())
        return false;
    parameters[size_t(index)] = value;
    bool isSet = true;
    ForEachOwnChannel(
        [&](SoundChannelInstance& channel)
        {
            if (SoundKit::DSP* unit = channel.GetPluginDSP())
                isSet &= unit->SetParameter(index, value) == SoundKit::kOk;
        });
    return isSet;
}

bool AudioSource::GetAmbisonicDecoderFloat(int32_t index, float& value) const
{
    if (!m_AmbisonicDecoder || index < 0 || size_t(index) >= m_AmbisonicDecoder->parameters.size())
        return false;
    const float stored = m_AmbisonicDecoder->parameters[size_t(index)];
    if (stored == kAsDecoderHasIt)
        return false;
    value = stored;
    return true;
}

// --- What plug-ins read, on the mixer thread ---

void AudioSource::CopyPluginData()
{
    if (!m_Spatializer && !m_AmbisonicDecoder)
        return;
    const Parameters& p = m_Parameters;
    Matrix4x4f sourceMatrix = GetTransform().GetLocalToWorldMatrix();
    sourceMatrix.SetPosition(p.position); // as the listener, who may have moved since, hears it
    const AudioListener* listener = GetAudioManager().GetListener();
    const Matrix4x4f& listenerMatrix = listener ? listener->GetWorldToLocalMatrix() : sourceMatrix;
    AudioAmbisonicData place;
    std::memcpy(place.sourceMatrix, sourceMatrix.GetPtr(), sizeof place.sourceMatrix);
    std::memcpy(place.listenerMatrix, listenerMatrix.GetPtr(), sizeof place.listenerMatrix);
    place.spatialBlend = p.spatialBlend;
    place.reverbZoneMix = p.reverbZoneMix;
    place.spread = p.spread;
    place.stereoPan = p.stereoPan;
    place.minDistance = m_MinDistance;
    place.maxDistance = m_MaxDistance;
    place.volume = m_Mute ? 0 : p.volume;
    place.outputChannelCount = GetAudioManager().GetFMODSystem()->GetSoftwareFormat().outputChannels;
    if (m_Spatializer)
        SetAudioEffectPlace(*m_Spatializer, place);
    ForEachOwnChannel(
        [&](const SoundChannelInstance& channel)
        {
            if (const SoundKit::DSP* decoder = channel.GetPluginDSP())
                SetAudioEffectPlace(*decoder, place);
        });
}
