/*
 * Builds a mixer from its constant as groups and units of the sound system and takes it down
 * again. Groups come first, then side chains, effects and the faders at the groups' ends, and only
 * then the connections, as later stages use what earlier ones have made. Groups, faders and
 * effects share the indices of the constant, which has to outlive the object. Units point into the
 * fader, effect and side-chain arrays, so those must not move while units exist. Calls wrapped in
 * Check only log a failure, and the mixer goes on.
 */
#include "Modules/Audio/MixerRuntime/AudioMixerRuntime.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Effects/AudioPluginEffect.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

void AudioMixerRuntime::Check(SoundKit::Result result, std::source_location place)
{
    if (result != SoundKit::kOk)
        PrintfConsole("FMOD error in %s line %d: code=%s (%d)\n", "./Modules/Audio/Public/mixer/audiomixerruntime",
                      int32_t(place.line()), FMODErrorString(result), result);
}

AudioMixerRuntime::AudioMixerRuntime(const AudioMixerConstant& constant, SoundKit::System& system,
                                     int32_t startSnapshotIndex, bool enableSuspend, const char* name)
    : m_Constant(constant)
    , m_System(system)
    , m_GroupFaders(new AudioMixerFader[constant.groups.size()])
    , m_EmbeddedFaders(new AudioMixerFader[constant.groups.size()])
    , m_Effects(new AudioMixerEffect[constant.effects.size()])
{
    // The order matters: a send copies the buffer of its target when its unit is made, and an
    // embedded fader takes the volume away from the group's own fader before CreateVUFaders asks
    // which of those are needed.
    CreateGroups(name);
    CreateSideChainBuffers();
    CreateEffects();
    CreateVUFaders();
    ConnectEffects();

    const size_t count = constant.GetParameterCount();
    // Needs at least one snapshot: the range of the clamp would be reversed without it, and
    // snapshot 0 gives the start values.
    m_Settings.snapshotIndex = uint32_t(std::clamp(startSnapshotIndex, 0, int32_t(constant.snapshots.size()) - 1));
    m_Settings.startValues.assign(constant.snapshots[0].values.begin(), constant.snapshots[0].values.end());
    m_CurrentValues.resize(count, 0.0F);
    m_Settings.blendTargetValues.resize(count, 0.0F);
    m_AppliedValues.resize(count, kNotSet); // all are sent at first
    m_Settings.exposedValues.resize(constant.exposedParameterIndices.size(), kNotSet);

    // Only now is everything in its place.
    for (size_t i = 0; i < constant.effects.size(); ++i)
        if (m_Effects[i].dsp)
            m_Effects[i].dsp->SetBypass(false);
    for (size_t i = 0; i < constant.groups.size(); ++i)
        if (m_GroupFaders[i].dsp)
            m_GroupFaders[i].dsp->SetBypass(false);
    if (enableSuspend)
        m_GroupFaders[0].flags |= AudioMixerFader::kMonitorsSilence;
    UpdateMixer(0, kSuspendAtAnyLevel);
}

AudioMixerRuntime::~AudioMixerRuntime()
{
    MoveForeignGroups();
    const auto release = [](SoundKit::DSP* unit)
    {
        if (!unit)
            return;
        unit->DisconnectAll(); // the groups go, too: nothing has to close behind it
        unit->Release();
    };
    // Includes the embedded faders, whose units are also in m_Effects.
    for (size_t i = 0; i < m_Constant.effects.size(); ++i)
    {
        release(m_Effects[i].dsp);
        release(m_Effects[i].mixDSP);
    }
    for (size_t i = 0; i < m_ChannelGroups.size(); ++i)
    {
        release(m_GroupFaders[i].dsp);
        m_ChannelGroups[i]->Release();
    }
    m_MuteGroup->Release();
    // The arrays that units point to are members, so they still exist here and go only after the
    // body.
    m_System.Update();
}

void AudioMixerRuntime::MoveForeignGroups()
{
    SoundKit::ChannelGroup* output = GetAudioManager().GetChannelGroup(false, false);
    const auto moveFrom = [&](const SoundKit::ChannelGroup& group)
    {
        // Backwards, as each move takes the child out of this group and shifts those behind it.
        // Forwards, of two foreign groups the second would slip to place 0 and be passed over.
        for (int32_t i = group.GetNumGroups(); i-- > 0;)
            if (!contains(m_ChannelGroups, group.GetGroup(i)))
                Check(output->AddGroup(*group.GetGroup(i)));
    };
    for (const SoundKit::ChannelGroup* group : m_ChannelGroups)
        moveFrom(*group);
    moveFrom(*m_MuteGroup);
}

// --- Groups ---

void AudioMixerRuntime::CreateGroups(const char* name)
{
    const size_t count = m_Constant.groups.size();
    m_GroupMuted.resize(count, false);
    Check(m_System.CreateChannelGroup("MuteGroup", &m_MuteGroup));
    m_MuteGroup->SetMute(true);

    m_GroupFaders[0].SetMeteringCoefficients(m_System.GetSoftwareFormat().sampleRate);
    m_GroupFaders[0].flags = AudioMixerFader::kMeters;
    for (uint32_t i = 0; i < count; ++i)
    {
        m_GroupFaders[i].flags |= AudioMixerFader::kHasVolume;
        const core::string groupName = i == 0 ? core::string(name) : core::string(m_Constant.GetGroupName(i));
        Check(m_System.CreateChannelGroup(groupName.c_str(), &m_ChannelGroups.emplace_back()));
    }
    Check(m_MuteGroup->AddGroup(*m_ChannelGroups[0]));
    // A loop of its own, so that it does not matter whether a parent comes before or after its
    // child in the constant.
    for (size_t i = 1; i < count; ++i)
        Check(m_ChannelGroups[size_t(m_Constant.groups[i].parentConstantIndex)]->AddGroup(*m_ChannelGroups[i]));
}

void AudioMixerRuntime::AttachToOutput(SoundKit::ChannelGroup& target)
{
    // A group has one parent, so this also takes the root out of the mute group.
    Check(target.AddGroup(*m_ChannelGroups[0]));
}

int32_t AudioMixerRuntime::FindGroup(const GUID& group) const
{
    const auto found = std::ranges::find(m_Constant.groupGUIDs, group);
    return found != m_Constant.groupGUIDs.end() ? int32_t(found - m_Constant.groupGUIDs.begin()) : -1;
}

SoundKit::ChannelGroup* AudioMixerRuntime::GetGroupChannelGroup(const GUID& group) const
{
    const int32_t index = FindGroup(group);
    if (index < 0)
        return nullptr;
    // Sounds that start in a muted group go to the mute group instead. The answer changes with
    // SetGroupMuteState, so a pointer from before must not be kept for later sounds.
    return m_GroupMuted[size_t(index)] ? m_MuteGroup : m_ChannelGroups[size_t(index)];
}

float AudioMixerRuntime::GetGroupAudibility(const GUID& group) const
{
    const int32_t index = FindGroup(group);
    return index < 0 ? -1 : m_ChannelGroups[size_t(index)]->GetAbsoluteAudibility();
}

// Moves no sounds: it sets the flag that GetGroupChannelGroup reads and mutes the group's effects.
// Effects with a negative type or without a unit are passed over, and groups below this one are
// not touched.
void AudioMixerRuntime::SetGroupMuteState(uint32_t group, bool muted)
{
    m_GroupMuted[group] = muted;
    for (size_t i = 0; i < m_Constant.effects.size(); ++i)
        if (m_Constant.effects[i].groupConstantIndex == group && m_Constant.effects[i].type >= 0 && m_Effects[i].dsp)
            SetAudioEffectMuted(*m_Effects[i].dsp, muted);
}

bool AudioMixerRuntime::IsChannelGroupPlaying(const SoundKit::ChannelGroup& group)
{
    for (int32_t i = 0; i < group.GetNumChannels(); ++i)
        if (group.GetChannel(i)->IsPlaying())
            return true;
    for (int32_t i = 0; i < group.GetNumGroups(); ++i)
        if (IsChannelGroupPlaying(*group.GetGroup(i)))
            return true;
    return false;
}

// --- Effects ---

const AudioPluginEffectEntry* AudioMixerRuntime::FindPluginEffect(const EffectConstant& constant) const
{
    // An empty name finds nothing, and entries without a record are passed over.
    const core::string_ref name = m_Constant.GetPluginEffectName(constant);
    if (name.empty())
        return nullptr;
    for (const AudioPluginEffectEntry* entry : GetAudioManager().RefreshPluginEffects())
        if (entry->record && name == entry->record->GetDefinition().name)
            return entry;
    return nullptr;
}

// Gives a buffer to each effect that sends can feed. Sends have none yet, so in CreateEffects a
// buffer marks a possible target.
void AudioMixerRuntime::CreateSideChainBuffers()
{
    dynamic_array<AudioMixerEffect*> targets(kMemTempAlloc);
    for (size_t i = 0; i < m_Constant.effects.size(); ++i)
    {
        const EffectConstant& constant = m_Constant.effects[i];
        const AudioPluginEffectEntry* plugin = constant.IsPlugin() ? FindPluginEffect(constant) : nullptr;
        if (constant.type == AudioMixerConstant::kDuckVolume || constant.type == AudioMixerConstant::kReceive ||
            (plugin && plugin->record->GetDefinition().flags & kEffectIsSideChainTarget))
            targets.push_back(&m_Effects[i]);
    }
    uint32_t frames;
    m_System.GetDSPBufferSize(&frames, nullptr);
    // One block of all output channels for each target: with 1024 frames in stereo that is 2048
    // floats, and the third target begins at 4096.
    const size_t size = size_t(frames) * size_t(m_System.GetSoftwareFormat().outputChannels);
    // Sized once for all targets before pointers are handed out, since growing later would leave
    // them dangling.
    m_SideChainBlock.resize(size * targets.size(), 0.0F);
    for (size_t i = 0; i < targets.size(); ++i)
        targets[i]->sideChainBuffer = m_SideChainBlock.data() + i * size;
}

SoundKit::DSP* AudioMixerRuntime::CreateEmbeddedFader(uint32_t group)
{
    AudioMixerFader& fader = m_EmbeddedFaders[group];
    fader.SetMeteringCoefficients(m_System.GetSoftwareFormat().sampleRate);
    fader.flags |= AudioMixerFader::kHasVolume;
    // The volume must work in one place only, or the gain would apply twice. Outside the root this
    // leaves the group's own fader without flags, and CreateVUFaders then makes no unit for it.
    m_GroupFaders[group].flags &= ~uint32_t(AudioMixerFader::kHasVolume);
    return fader.dsp = AudioPluginEffectEntry(GetEmbeddedFaderDefinition()).CreateDSP(m_System, {.effectData = &fader});
}

/// Returns null when there is no such effect, which the log then says.
SoundKit::DSP* AudioMixerRuntime::CreateUnit(const EffectConstant& constant, AudioMixerEffect& effect)
{
    const AudioEffectData data = {.effectData = &effect, .sideChainBuffer = effect.sideChainBuffer};
    SoundKit::DSP* unit = nullptr;
    switch (constant.type)
    {
    case AudioMixerConstant::kDuckVolume:
        return AudioPluginEffectEntry(GetDuckVolumeDefinition()).CreateDSP(m_System, data);
    case AudioMixerConstant::kReceive:
        return AudioPluginEffectEntry(GetReceiveDefinition()).CreateDSP(m_System, data);
    case AudioMixerConstant::kSend:
        return AudioPluginEffectEntry(GetSendDefinition()).CreateDSP(m_System, data);
    case AudioMixerConstant::kEmbeddedFader:
        return CreateEmbeddedFader(constant.groupConstantIndex);
    }
    if (!constant.IsPlugin())
    {
        if (m_System.CreateDSPByType(constant.type < 0 ? SoundKit::kMixerUnit : constant.type, &unit) != SoundKit::kOk)
            LogError("Could not initialise internal audio effect");
        return unit;
    }
    if (const AudioPluginEffectEntry* plugin = FindPluginEffect(constant))
        unit = plugin->CreateDSP(m_System, {.sideChainBuffer = effect.sideChainBuffer});
    if (!unit)
        LogError("Audio effect %s could not be found. Check that the project contains the correct native audio plugin "
                 "libraries and that the importer settings are set up correctly.",
                 core::string(m_Constant.GetPluginEffectName(constant)).c_str());
    return unit;
}

void AudioMixerRuntime::CreateEffects()
{
    for (size_t i = 0; i < m_Constant.effects.size(); ++i)
    {
        const EffectConstant& constant = m_Constant.effects[i];
        AudioMixerEffect& effect = m_Effects[i];
        if (constant.type == AudioMixerConstant::kSend)
        {
            const uint32_t target = constant.sendTargetEffectIndex;
            // A send that came earlier in this loop has already taken over its target's buffer, so
            // the buffer alone does not tell a target from a send; the type does. A send without a
            // valid target gets no unit.
            if (target == AudioMixerConstant::kNone || !m_Effects[target].sideChainBuffer ||
                m_Constant.effects[target].type == AudioMixerConstant::kSend)
                continue;
            effect.sideChainBuffer = m_Effects[target].sideChainBuffer;
        }
        effect.dsp = CreateUnit(constant, effect);
        if (!effect.dsp)
        {
            LogError("AudioMixer: Instantiation of DSP effect of type %d failed. The target platform does not seem to "
                     "support it.\n",
                     constant.type < 0     ? 1
                     : constant.IsPlugin() ? 0
                                           : constant.type);
            continue;
        }
        effect.dsp->SetBypass(true);
        Check(m_ChannelGroups[constant.groupConstantIndex]->AddDSP(*effect.dsp));
    }
}

void AudioMixerRuntime::CreateVUFaders()
{
    for (size_t i = 0; i < m_Constant.groups.size(); ++i)
    {
        AudioMixerFader& fader = m_GroupFaders[i];
        if (fader.flags == 0)
            continue;
        fader.dsp = AudioPluginEffectEntry(GetVUFaderDefinition()).CreateDSP(m_System, {.effectData = &fader});
        fader.dsp->SetBypass(true);
        Check(m_ChannelGroups[i]->AddDSP(*fader.dsp));
    }
}

void AudioMixerRuntime::ConnectEffects()
{
    // A pass of its own, because a send may name a target with a higher index, whose unit
    // CreateEffects makes later.
    for (size_t i = 0; i < m_Constant.effects.size(); ++i)
    {
        const EffectConstant& constant = m_Constant.effects[i];
        AudioMixerEffect& effect = m_Effects[i];
        if (!effect.dsp)
            continue;
        effect.wetLevel = 1;
        if (constant.type == AudioMixerConstant::kSend)
        {
            // The sound itself goes through the target's buffer.
            SoundKit::DSP* target = m_Effects[constant.sendTargetEffectIndex].dsp;
            // The connection carries silence. It makes the target depend on the send, so the send
            // fills the buffer before the target reads it.
            if (target && target->AddInput(*effect.dsp, &effect.sendConnection) == SoundKit::kOk)
                effect.sendConnection->SetMix(0);
        }
        else if (constant.type != AudioMixerConstant::kDuckVolume && constant.type != AudioMixerConstant::kReceive &&
                 constant.wetMixLevelIndex != AudioMixerConstant::kNone)
            ConnectWetMix(effect);
    }
}

// Turns input - effect - output into two ways that meet in mixDSP: the dry one straight from the
// input, the wet one through the effect. The input stays connected to the effect as well.
void AudioMixerRuntime::ConnectWetMix(AudioMixerEffect& effect)
{
    SoundKit::DSP* input = effect.dsp->GetInput(0);
    SoundKit::DSP* output = effect.dsp->GetOutput(0);
    const SoundKit::Result result = m_System.CreateDSPByType(SoundKit::kMixerUnit, &effect.mixDSP);
    Check(result);
    // Leaves before anything is disconnected, so without a mixer unit the effect simply stays in
    // the chain.
    if (result != SoundKit::kOk)
        return;
    effect.dsp->DisconnectFrom(*output);
    Check(effect.mixDSP->AddInput(*input, &effect.dryConnection));
    Check(effect.mixDSP->AddInput(*effect.dsp, &effect.wetConnection));
    // Units put in by AddInput and not by AddDSP have to be switched on by hand.
    effect.mixDSP->SetActive(true);
    Check(output->AddInput(*effect.mixDSP));
}
