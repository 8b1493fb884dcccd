/*
 * Plays a sample provider through the sound system. Create looks the provider up by its number,
 * and Init makes a DSP whose ReadCallback pulls samples from it, then plays that DSP on a channel.
 * The DSP holds a bare pointer to the object, so Cleanup has to release it before the object goes.
 * Existing objects are kept in a list, through which ReleaseAllKitResources lets go of their sound
 * system parts while the objects themselves live on.
 */
#include "Modules/Audio/Providers/AudioSampleProviderChannel.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

static constexpr char kSource[] = "./Modules/Audio/Public/AudioSampleProviderChannel";

static IntrusiveList<AudioSampleProviderChannel> s_Channels;

AudioSampleProviderChannel::AudioSampleProviderChannel(SharedObjectRef<AudioSampleProvider> provider)
    : m_SampleProvider(std::move(provider))
{
    s_Channels.PushBack(m_ListNode);
}

std::unique_ptr<AudioSampleProviderChannel> AudioSampleProviderChannel::Create(uint32_t providerID, Kind kind)
{
    SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(providerID);
    if (!provider)
        return nullptr;
    std::unique_ptr<AudioSampleProviderChannel> created(new AudioSampleProviderChannel(std::move(provider)));
    // If Init fails, the half-built object is destroyed here and the caller gets null.
    return created->Init(kind) ? std::move(created) : nullptr;
}

bool AudioSampleProviderChannel::Init(Kind kind)
{
    // ReadCallback ignores how many frames it got, so the provider has to fill the rest of the
    // block with silence.
    m_SampleProvider->SetEnableSilencePadding(true);
    SoundKit::System* system = IsAudioDisabled() ? nullptr : GetAudioManager().GetFMODSystem();
    if (!system)
        return false;
    const SoundKit::Result result = system->CreateDSP({.name = "AudioSampleProviderChannel",
                                                       .channels = m_SampleProvider->GetChannelCount(),
                                                       .read = &ReadCallback,
                                                       .userData = this},
                                                      &m_Dsp);
    // A format with too many channels gets a warning that names the limit; other results go
    // through the usual check.
    if (result == SoundKit::kTooManyChannels)
        LogWarning("AudioSampleProviderChannel could not initialize source with %d channels.  The maximum supported "
                   "number of channels is %d.",
                   m_SampleProvider->GetChannelCount(), system->GetSoftwareFormat().maxInputChannels);
    else
        CheckSoundCall(result, kSource, "createResult");
    if (!m_Dsp)
        return false;

    SoundKit::Channel* playing = nullptr;
    // Starts paused, so that the mode and the frequency are set before the first sample is heard.
    // ApplyPaused lets it go at the end.
    CheckSoundCall(system->PlayDSP(*m_Dsp, true, &playing), kSource,
                   "system->playDSP(FMOD_CHANNEL_FREE, customDsp, true, &customChannel)");
    if (!playing)
        return false;
    playing->SetMode(SoundKit::kLoopNormal | (kind == kPositioned ? SoundKit::k3D : SoundKit::k2D));
    // The provider's own rate, so the system resamples if it mixes at another one.
    playing->SetFrequency(float(m_SampleProvider->GetSampleRate()));
    m_Channel = SoundChannel(*NewWithLabel<SoundChannelInstance>(kMemAudio, SoundHandle(), true));
    m_Channel->SetFMODChannel(playing);
    m_Channel->m_IsPaused = false;
    m_Channel->ApplyPaused();
    return true;
}

SoundKit::Result AudioSampleProviderChannel::ReadCallback(SoundKit::DSPState& dsp, float*, float* output,
                                                          uint32_t length, int32_t inputChannels, int32_t)
{
    const auto& channel = *static_cast<const AudioSampleProviderChannel*>(dsp.instance->GetUserData());
    // The length is in frames, the span in samples: 1024 frames with 2 channels make 2048 floats.
    channel.m_SampleProvider->ConsumeSampleFrames({output, size_t(length) * size_t(inputChannels)});
    return SoundKit::kOk;
}

void AudioSampleProviderChannel::SetVolume(float volume)
{
    // Without a channel, as after Cleanup, the volume is not remembered.
    if (!m_Channel)
        return;
    m_Channel->m_Volume = std::clamp(volume, 0.0F, 1.0F);
    m_Channel->ApplyVolume();
}

void AudioSampleProviderChannel::Cleanup()
{
    // The channel plays the DSP, so it stops before the DSP is released. Both members are empty
    // afterwards, so a second call does nothing.
    if (m_Channel)
        m_Channel->Stop();
    m_Channel.Reset();
    if (SoundKit::DSP* released = std::exchange(m_Dsp, nullptr))
        released->Release();
}

void AudioSampleProviderChannel::ReleaseAllKitResources()
{
    for (AudioSampleProviderChannel& channel : s_Channels)
        channel.Cleanup();
}
