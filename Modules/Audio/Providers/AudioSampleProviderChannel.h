#pragma once

#include "Host/Sound/DSP.h"
#include "Modules/Audio/Providers/AudioSampleProvider.h"
#include "Modules/Audio/Sound/SoundChannel.h"
#include "Runtime/Core/IntrusiveList.h"

#include <memory>

/// Plays what a sample provider has:
///
///     auto channel = AudioSampleProviderChannel::Create(providerID, AudioSampleProviderChannel::kPositioned);
///     source.RegisterSampleProviderChannel(channel->GetChannel());
///
/// Falls silent for ever when the sound system stops. Main thread only.
class AudioSampleProviderChannel
{
public:
    enum Kind
    {
        kDirect,    ///< from the loudspeakers as it is
        kPositioned ///< through an audio source
    };

    /// Makes a channel. Returns null when there is no such provider, or it cannot be played.
    static std::unique_ptr<AudioSampleProviderChannel> Create(uint32_t providerID, Kind kind);
    ~AudioSampleProviderChannel() { Cleanup(); }

    const SoundChannel& GetChannel() const { return m_Channel; }
    void SetVolume(float volume); ///< from 0 to 1

    static void ReleaseAllKitResources(); ///< called when the sound system stops

private:
    explicit AudioSampleProviderChannel(SharedObjectRef<AudioSampleProvider> provider);
    bool Init(Kind kind);
    void Cleanup();
    static SoundKit::Result ReadCallback(SoundKit::DSPState& dsp, float* input, float* output, uint32_t length,
                                         int32_t inputChannels, int32_t outputChannels);

    SoundKit::DSP* m_Dsp = nullptr;
    SoundChannel m_Channel;
    const SharedObjectRef<AudioSampleProvider> m_SampleProvider;
    ListNode<AudioSampleProviderChannel> m_ListNode{this}; // in the list of all channels
};
