#include "Modules/Audio/Playables/AudioClipPlayable.h"

#include "Host/Sound/Channel.h"
#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Playables/AudioPlayableOutput.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#include <algorithm>
#include <cmath>

static constexpr double kScrubSeconds = 1.0 / 3; // what is heard of each step
static constexpr float kSameSpeed = 0.000001F;

// --- Settings ---

void AudioClipPlayable::SetClip(AudioClip* clip)
{
    StopChannel();
    m_Clip = clip;
    m_ClipReference = AssetReference(m_Clip.GetInstanceID());
    m_WasPlaying = false; // the new one begins
}

void AudioClipPlayable::SetLooped(bool looped)
{
    m_Looped = looped;
    if (m_Channel)
        m_Channel->SetLoop(looped);
}

void AudioClipPlayable::ApplyVolume()
{
    if (!m_Channel)
        return;
    m_Channel->m_PlayableVolume = m_Volume * m_Weight;
    m_Channel->ApplyVolume();
}

void AudioClipPlayable::SetVolume(float volume)
{
    m_Volume = volume;
    ApplyVolume();
}

void AudioClipPlayable::ApplyWeight(float weight)
{
    m_Weight = weight;
    ApplyVolume();
}

void AudioClipPlayable::SetStereoPan(float pan)
{
    m_StereoPan = pan;
    if (!m_Channel)
        return;
    m_Channel->m_PlayablePan = pan;
    m_Channel->ApplyPan();
}

void AudioClipPlayable::SetSpatialBlend(float blend)
{
    m_SpatialBlend = blend;
    if (!m_Channel)
        return;
    m_Channel->m_PlayablePanLevel = blend;
    m_Channel->ApplyPanLevel();
}

void AudioClipPlayable::ChangeDelay(double& delay, double value)
{
    m_HaveDelaysChanged |= !(delay == value);
    delay = value;
}

// --- As a playable ---

ScriptingClassPtr AudioClipPlayable::GetScriptingType() const
{
    return GetAudioModuleScriptingClasses().AudioClipPlayable;
}

bool AudioClipPlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetCoreScriptingClasses().Playable || Playable::IsOfType(type);
}

void AudioClipPlayable::PrepareFrame(const TraversalContext& context)
{
    const float speed = context.frame.effectiveSpeed;
    if (std::abs(speed - m_EffectiveSpeed) > kSameSpeed)
    {
        m_EffectiveSpeed = speed;
        m_HasSpeedChanged = true;
    }
    Playable::PrepareFrame(context);
}

void AudioClipPlayable::SetTime(double time)
{
    m_HasSeeked = true;
    Playable::SetTime(time);
}

void AudioClipPlayable::AdvanceTime(double delta)
{
    const bool isPauseDue = !HasFlag(kHasSetTime) && m_Delays.Advance(delta);
    Playable::AdvanceTime(delta);
    if (isPauseDue)
        Pause();
}

void AudioClipPlayable::OnPlayerPaused(bool isPaused)
{
    if (isPaused)
        Stop();
}

void AudioClipPlayable::OnPlayStateChanged(PlayState state)
{
    if (state == kPlayStatePaused && m_WasPlaying)
        Stop();
}

// --- The channel ---

void AudioClipPlayable::StopChannel()
{
    if (m_Channel)
        m_Channel->Stop();
}

void AudioClipPlayable::Stop()
{
    StopChannel();
    m_WasPlaying = false;
}

void AudioClipPlayable::Attach(SoundKit::System& system)
{
    if (!m_Channel)
        return;
    m_Channel->SetChannelGroup(m_ChannelGroup);
    m_Channel->m_IsPaused = GetPlayState() == kPlayStatePaused;
    m_Channel->ApplyPaused();
}

void AudioClipPlayable::MakeChannel(AudioClip& clip, double time, float pitch)
{
    const int64_t count = clip.GetSampleCount();
    int64_t position = int64_t(std::clamp(time * clip.GetFrequency(), -1e15, 1e15));
    if (position < 0 || position >= count)
    {
        if (count == 0 || !m_Looped)
            return;
        position = (position % count + count) % count;
    }
    m_Channel = clip.CreateChannel(true);
    if (!m_Channel)
        return;
    m_Channel->m_Pitch = pitch;
    m_Channel->ApplyFrequency();
    m_Channel->SetPositionPCM(uint32_t(position));
    m_Channel->SetChannelGroup(m_ChannelGroup);
    m_Channel->SetLoop(m_Looped);
    SetVolume(m_Volume);
    SetStereoPan(m_StereoPan);
    SetSpatialBlend(m_SpatialBlend);
}

void AudioClipPlayable::Unpause()
{
    m_Channel->m_IsPaused = false;
    m_Channel->ApplyPaused();
}

/// A delay in the playable's time lasts as long for those who listen.
uint64_t AudioClipPlayable::GetClockIn(double delay, const AudioPlayableUpdate& update) const
{
    constexpr float kSlowest = 0.00001F;
    constexpr double kForever = 1e9; // until the speed changes
    const double seconds = m_EffectiveSpeed > kSlowest ? std::min(delay / m_EffectiveSpeed, kForever) : kForever;
    return update.clock + uint64_t(update.sampleRate * seconds + 0.5);
}

void AudioClipPlayable::ScheduleDelays(const AudioPlayableUpdate& update)
{
    // The start is due, but was scheduled when time went more slowly, or stood.
    const bool isLate = m_Channel->GetDelay(SoundChannelInstance::kDSPClockStart) > update.clock;
    if (m_Delays.start > 0 || isLate)
        m_Channel->SetDelay(SoundChannelInstance::kDSPClockStart, GetClockIn(m_Delays.start, update));
    if (m_Delays.pause > 0)
        m_Channel->SetDelay(SoundChannelInstance::kDSPClockEnd, GetClockIn(m_Delays.pause, update));
}

void AudioClipPlayable::StartChannel(const AudioPlayableUpdate& update)
{
    AudioClip* clip = m_Clip;
    if (!clip)
        return;
    StopChannel();
    MakeChannel(*clip, GetTime(), m_EffectiveSpeed);
    if (!m_Channel)
        return;
    ScheduleDelays(update);
    Unpause();
}

// --- Frames ---

void AudioClipPlayable::Update(const AudioPlayableUpdate& update)
{
    if (update.isPlaying)
    {
        if (!m_WasPlaying || m_HaveDelaysChanged || m_HasSeeked)
            StartChannel(update);
        else if (m_HasSpeedChanged && m_Channel)
        {
            m_Channel->m_Pitch = m_EffectiveSpeed;
            m_Channel->ApplyFrequency();
            ScheduleDelays(update);
        }
        m_HasSpeedChanged = false;
    }
    else if (m_WasPlaying)
    {
        if (m_Channel)
            m_Channel->SetDelay(SoundChannelInstance::kDSPClockEnd, update.clock);
    }
    else if (update.isScrubbing)
    {
        Scrub(update);
    }
    m_WasPlaying = update.isPlaying;
    m_HasSeeked = m_HaveDelaysChanged = false;

    if (!update.isPlaying || !m_Channel)
        return;
    if (update.source)
    {
        update.output.UseTarget();
        update.source->AddPlayableChannel(m_Channel);
        return;
    }
    // Takes back what an audio source may have set: the clip no longer plays through one.
    constexpr int32_t kSilent = -10000;
    m_Channel->m_PanLevel = m_Channel->m_Pan = 0;
    m_Channel->ApplyPanLevel();
    m_Channel->ApplyPan();
    m_Channel->m_Volume = m_Channel->m_DistanceGain = m_Channel->m_DopplerPitch = 1;
    m_Channel->ApplyVolume();
    m_Channel->ApplyFrequency();
    m_Channel->SetMute(false);
    m_Channel->SetReverbRoom(kSilent);
}

/// The channel runs after the time at the speed that takes it there in kScrubSeconds.
void AudioClipPlayable::Scrub(const AudioPlayableUpdate& update)
{
    AudioClip* clip = m_Clip;
    if (!clip || update.sampleRate == 0)
        return;
    const uint64_t window = uint64_t(update.sampleRate * kScrubSeconds);
    const uint64_t lastClock = std::exchange(m_ScrubClock, update.clock);
    const double delta = GetTime() - std::exchange(m_ScrubTime, GetTime());
    if (lastClock + window <= update.clock)
    {
        m_ScrubOffset = 0; // it begins
        return;
    }
    if (std::abs(delta) <= kSameSpeed)
        return;

    m_ScrubOffset += delta;
    const bool isReversed = delta < 0 && clip->GetLoadType() != kDecompressOnLoad; // it can only run forwards
    if (isReversed)
    {
        if (m_Channel)
        {
            m_Channel->m_PlayableVolume = 0.2F; // it ends by itself
            m_Channel->ApplyVolume();
            m_Channel.Reset();
        }
        m_ScrubOffset = -delta;
    }
    if (const SoundKit::Channel* playing = m_Channel ? m_Channel->GetFMODChannel() : nullptr)
    {
        const double ratio = playing->GetFrequency() / clip->GetFrequency();
        if (ratio * m_ScrubOffset < 0)
        {
            StopChannel();
            m_ScrubOffset = delta;
        }
        else
        {
            m_ScrubOffset -= double(update.clock - lastClock) / update.sampleRate * ratio;
        }
    }

    constexpr float kFastest = 3;
    float pitch = float(m_ScrubOffset / kScrubSeconds);
    if (m_Channel && std::abs(pitch) > kFastest)
    {
        StopChannel();
        pitch = std::clamp(pitch, -kFastest, kFastest);
    }
    if (m_Channel)
    {
        m_Channel->m_Pitch = pitch;
        m_Channel->ApplyFrequency();
    }
    else
    {
        MakeChannel(*clip, isReversed ? GetTime() : GetTime() - pitch * kScrubSeconds, pitch);
    }
    if (!m_Channel)
        return;
    m_Channel->SetDelay(SoundChannelInstance::kDSPClockEnd, update.clock + window);
    Unpause();
}
