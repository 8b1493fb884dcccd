#include "Modules/Audio/AudioManager.h"

#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/Clip/ScriptSampleBuffers.h"
#include "Modules/Audio/Effects/AudioReverbZone.h"
#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Modules/Audio/Providers/SoundDecoder.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Audio/ToSoundKit.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/DSPGraphModuleInterface.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(AudioManager, "Audio")

namespace
{
ProfilerMarker s_Update("AudioManager.Update", kProfilerAudio);
ProfilerMarker s_FixedUpdate("AudioManager.FixedUpdate", kProfilerAudio);
ProfilerMarker s_MarkOneShots("AudioManager.MarkAudioSourceOneShotDependencies", kProfilerAudio);

constexpr int32_t kMaxVirtualVoices = 4095;
constexpr int32_t kMaxRealVoices = 255;
constexpr int32_t kMaxDSPBufferSize = 8192;
constexpr int32_t kMaxSampleRate = 96000;
} // namespace

bool IsAudioDisabled()
{
    const AudioManager* manager = GetAudioManagerPtr();
    return !manager || manager->IsAudioDisabled();
}

SoundManager* GetSoundManager()
{
    const AudioManager* manager = GetAudioManagerPtr();
    return manager ? manager->GetSoundManager() : nullptr;
}

template <class TransferFunction>
void AudioManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_Volume, "m_Volume");
    transfer.Transfer(m_RolloffScale, "Rolloff Scale");
    transfer.Transfer(m_DopplerFactor, "Doppler Factor");
    transfer.Transfer(m_DefaultSpeakerMode, "Default Speaker Mode");
    transfer.Transfer(m_SampleRate, "m_SampleRate");
    transfer.Transfer(m_DSPBufferSize, "m_DSPBufferSize");
    transfer.Transfer(m_VirtualVoiceCount, "m_VirtualVoiceCount");
    transfer.Transfer(m_RealVoiceCount, "m_RealVoiceCount");
    transfer.Transfer(m_SpatializerPlugin, "m_SpatializerPlugin");
    transfer.Transfer(m_AmbisonicDecoderPlugin, "m_AmbisonicDecoderPlugin");
    transfer.Transfer(m_DisableAudio, "m_DisableAudio");
    transfer.Transfer(m_VirtualizeEffects, "m_VirtualizeEffects");
    transfer.Align();
    transfer.Transfer(m_RequestedDSPBufferSize, "m_RequestedDSPBufferSize");
    if (transfer.IsVersionSmallerOrEqual(1))
        m_RequestedDSPBufferSize = m_DSPBufferSize;
}
IMPLEMENT_OBJECT_TRANSFER(AudioManager)

AudioManager::AudioManager(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    GetGCRootCallbacks().Register(&MarkOneShotDependencies);
    GlobalCallbacks::Get().scriptsLoaded.Register(&RecreateScriptSampleBuffers);
}

AudioManager::~AudioManager() = default;

void AudioManager::MainThreadCleanup()
{
    if (m_FMODSystem)
    {
        ShutdownSoundSystem();
        m_FMODSystem.reset();
    }
    m_ScriptSampleBuffers.reset();
    for (AudioPluginEffectEntry* effect : m_PluginEffects)
        DeleteWithLabel(effect, kMemAudio);
    m_PluginEffects.clear();
    GetGCRootCallbacks().Unregister(&MarkOneShotDependencies);
    GlobalCallbacks::Get().scriptsLoaded.Unregister(&RecreateScriptSampleBuffers);
    Super::MainThreadCleanup();
}

// --- Settings ---

void AudioManager::Reset()
{
    m_Volume = m_RolloffScale = m_DopplerFactor = 1;
    m_DefaultSpeakerMode = SoundKit::kStereo;
    m_SampleRate = m_DSPBufferSize = m_RequestedDSPBufferSize = 0;
    m_VirtualVoiceCount = 512;
    m_RealVoiceCount = 32;
    m_SpatializerPlugin = "";
    m_AmbisonicDecoderPlugin = "";
    m_DisableAudio = false;
    m_VirtualizeEffects = true;
}

void AudioManager::CheckConsistency()
{
    const auto limit = [](float value, float highest)
    { return std::isnan(value) ? 1 : std::clamp(value, 0.0F, highest); }; // or else all is silent
    m_Volume = limit(m_Volume, 1);
    m_RolloffScale = limit(m_RolloffScale, 10);
    m_DopplerFactor = limit(m_DopplerFactor, 10);
    m_DefaultSpeakerMode = std::clamp(m_DefaultSpeakerMode, int32_t(SoundKit::kMono), int32_t(SoundKit::kPrologic));
    m_SampleRate = std::clamp(m_SampleRate, 0, kMaxSampleRate);
    m_DSPBufferSize = std::clamp(m_DSPBufferSize, 0, kMaxDSPBufferSize);
    m_RequestedDSPBufferSize = std::clamp(m_RequestedDSPBufferSize, 0, kMaxDSPBufferSize);
    m_VirtualVoiceCount = std::clamp(m_VirtualVoiceCount, 1, kMaxVirtualVoices);
    m_RealVoiceCount = std::clamp(m_RealVoiceCount, 1, kMaxRealVoices);
}

bool AudioManager::IsRunningAsSet() const
{
    return m_Running == AudioConfiguration{m_DefaultSpeakerMode, m_DSPBufferSize, m_SampleRate, m_RealVoiceCount,
                                           m_VirtualVoiceCount} &&
           m_RequestedDSPBufferSizeAtStart == m_RequestedDSPBufferSize;
}

void AudioManager::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (m_DisableAudio)
        return;
    if (!m_FMODSystem)
    {
        StartSoundSystem(SoundKit::kAutomaticOutput);
        m_ListenerPause = false;
    }
    else if (!IsRunningAsSet())
    {
        ResetSoundSystem();
    }
    if (!m_FMODSystem)
        return;
    m_ListenerVolume = m_Volume;
    ApplyListenerVolume();
    m_FMODSystem->Set3DSettings(0, 1, m_RolloffScale); // sources see to the Doppler effect
}

SoundKit::ChannelGroup* AudioManager::GetChannelGroup(bool bypassListenerEffects, bool ignoreListenerVolume) const
{
    if (bypassListenerEffects)
        return ignoreListenerVolume ? m_ChannelGroup_NoFX_IgnoreVol : m_ChannelGroup_NoFX_UseVol;
    return ignoreListenerVolume ? m_ChannelGroup_FX_IgnoreVol : m_ChannelGroup_FX_UseVol;
}

// --- Time ---

uint64_t AudioManager::GetDSPClock() const
{
    return m_FMODSystem ? m_FMODSystem->GetDSPClock() : 0;
}

int32_t AudioManager::GetOutputSampleRate() const
{
    return m_FMODSystem ? m_FMODSystem->GetSoftwareFormat().sampleRate : 0;
}

uint32_t AudioManager::GetDSPBufferSize() const
{
    uint32_t frames = 0;
    if (m_FMODSystem)
        m_FMODSystem->GetDSPBufferSize(&frames, nullptr);
    return frames;
}

double AudioManager::GetDSPTime() const
{
    if (!m_FMODSystem)
        return 0;
    const uint64_t now = IsPaused() ? m_PauseStart : GetDSPClock();
    return double(now - m_TimeBase) / GetOutputSampleRate();
}

uint64_t AudioManager::GetPausedFrames() const
{
    return m_FMODSystem && IsPaused() ? GetDSPClock() - m_PauseStart : 0;
}

/// The nearest frame: a time that stands for one may lie a hair before it.
uint64_t AudioManager::DSPTimeToClock(double seconds) const
{
    return m_TimeBase + uint64_t(std::max(seconds, 0.0) * GetOutputSampleRate() + 0.5);
}

/// Time stands still from the first reason to pause until there is none any more.
void AudioManager::SetPause(std::atomic<bool>& flag, bool paused)
{
    if (flag == paused)
        return;
    flag = paused;
    if (!m_FMODSystem)
        return;
    const uint64_t now = GetDSPClock();
    if (!IsPaused() && m_PauseStart != 0)
        m_TimeBase += now - std::exchange(m_PauseStart, 0);
    else if (IsPaused() && m_PauseStart == 0)
        m_PauseStart = std::max<uint64_t>(now, 1);
    for (AudioSource& source : m_PlayingSources)
        source.UpdatePauseState();
}

// --- The listener ---

void AudioManager::SetListenerVolume(float volume)
{
    if (!m_FMODSystem)
        return;
    m_ListenerVolume = volume;
    ApplyListenerVolume();
}

void AudioManager::ApplyListenerVolume()
{
    for (SoundKit::ChannelGroup* group : {m_ChannelGroup_FX_UseVol, m_ChannelGroup_NoFX_UseVol})
        if (group)
            group->SetVolume(m_ListenerVolume);
}

void AudioManager::Set3DListenerAttributes(const Vector3f& position, const Vector3f& velocity, const Vector3f& forward,
                                           const Vector3f& up)
{
    if (m_FMODSystem)
        m_FMODSystem->Set3DListenerAttributes(ToSoundKit(position), ToSoundKit(velocity), ToSoundKit(forward),
                                              ToSoundKit(up));
}

// --- Updates ---

/// Calls each member once, even if it or another one leaves the list, or the whole list is emptied.
template <class T, class Function>
static void ForEachMember(IntrusiveList<T>& list, ListNode<T>& (T::*getNode)(), Function function)
{
    IntrusiveList<T> waiting;
    waiting.Append(list);
    while (T* member = waiting.GetFirst())
    {
        list.PushBack((member->*getNode)());
        function(*member);
    }
}

void AudioManager::Update()
{
    if (!m_FMODSystem)
        return;
    ProfilerMarker::AutoSample sample(s_Update);
    for (AudioMixer& mixer : m_Mixers)
        mixer.Update();
    StartScheduledSources();
    ForEachMember(m_Listeners, &AudioListener::GetListNode, [](AudioListener& listener) { listener.Update(); });
    ForEachMember(m_PlayingSources, &AudioSource::GetPlayingNode, [](AudioSource& source) { source.Update(); });
    ForEachMember(m_ReverbZones, &AudioReverbZone::GetListNode, [](AudioReverbZone& zone) { zone.Update(); });

    AudioMixClock& clock = AudioMixClock::Get();
    constexpr uint32_t kAlways = 1, kPlayerPauses = 2;
    clock.sampleRate = uint32_t(GetOutputSampleRate());
    clock.flags =
        (clock.flags & ~kPlayerPauses) | kAlways | (GetPlayerPauseState() != kPlayerRunning ? kPlayerPauses : 0);

    SoundDecoder::ReleaseFinished();
    m_FMODSystem->Update();
    LookForFirstDevice();
    if (std::exchange(m_IsResetRequested, false))
        ResetSoundSystem();
    DispatchConfigurationChanged();
    if (DSPGraphModuleInterface* graph = GetDSPGraphModuleInterface())
        graph->DisposeOutputHooks();
}

void AudioManager::FixedUpdate()
{
    if (!m_FMODSystem)
        return;
    ProfilerMarker::AutoSample sample(s_FixedUpdate);
    ForEachMember(m_Listeners, &AudioListener::GetListNode, [](AudioListener& listener) { listener.FixedUpdate(); });
    ForEachMember(m_PlayingSources, &AudioSource::GetPlayingNode, [](AudioSource& source) { source.FixedUpdate(); });
}

/// Music of several sources keeps together.
void AudioManager::StartScheduledSources()
{
    if (m_ScheduledSources.IsEmpty())
        return;
    const auto lock = m_FMODSystem->LockMix();
    while (AudioSource* source = m_ScheduledSources.GetFirst())
        source->StartScheduled(); // leaves the queue
}

// --- Others ---

/// Clips that nothing else refers to go on sounding to their end.
void AudioManager::MarkOneShotDependencies(dynamic_array<int32_t>& instanceIDs)
{
    ProfilerMarker::AutoSample sample(s_MarkOneShots);
    for (const AudioSource& source : GetAudioManager().m_PlayingSources)
        source.CollectOneShotClips(instanceIDs);
}

ScriptSampleBuffers& AudioManager::GetScriptSampleBuffers()
{
    if (!m_ScriptSampleBuffers)
        m_ScriptSampleBuffers = std::make_unique<ScriptSampleBuffers>();
    return *m_ScriptSampleBuffers;
}

void AudioManager::RecreateScriptSampleBuffers()
{
    AudioManager* manager = GetAudioManagerPtr();
    if (manager && manager->m_ScriptSampleBuffers)
        manager->m_ScriptSampleBuffers->Allocate();
}
