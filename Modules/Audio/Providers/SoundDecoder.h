#pragma once

#include "Host/Sound/SoundKit.h"
#include "Modules/Audio/Providers/AudioSampleProvider.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Threads/Mutex.h"

/// The part of a sound that a decoder plays.
struct SoundStretch
{
    uint64_t startFrame = 0;
    int64_t endFrame = 0; ///< 0 is the sound's end; below 0 it counts from there
    bool loops = false;
    bool alwaysOnJob = false; ///< the consumer never waits for samples
    bool loopsToZero = false; ///< back to frame 0, not to the start frame
};

struct DecodedFormat
{
    SoundKit::SampleFormat format;
    uint16_t channels;
    uint32_t sampleRate;
    uint64_t totalFrames;
};

/// Fills a sample provider from a sound, whenever there is room: in a job, or at once when somebody waits for it.
///
///     const uint32_t id = SoundDecoder::CreateMemoryAudioSampleProvider(soundID, format, stretch, samples);
///     ... // removing the provider ends it
///
/// The sound tells by its number when it goes (see GetSoundDestroyedCallbacks). Then the provider goes, too.
class SoundDecoder : public SharedObject
{
public:
    /// Makes a provider of samples that lie in memory. Returns 0 when the format is not one of samples.
    static uint32_t CreateMemoryAudioSampleProvider(uint32_t soundID, const DecodedFormat& format,
                                                    const SoundStretch& stretch, const void* samples);
    /// Makes a provider of a stream, which it releases.
    static uint32_t CreateInMemoryAudioSampleProvider(uint32_t soundID, const DecodedFormat& format,
                                                      const SoundStretch& stretch, SoundKit::Sound& stream);

    static void ReleaseDecodersForSound(uint32_t soundID);
    static void ReleaseFinished(); ///< called once a frame
    static void StopStreams();     ///< called when the sound system closes

protected:
    SoundDecoder(const DecodedFormat& format, const SoundStretch& stretch);

    /// Converts so many frames, from `frame` on, to samples. There are fewer when the sound ends before.
    virtual std::span<const float> ConvertSamples(uint64_t frame, size_t frameCount) = 0;
    virtual void Seek(uint64_t frame) {}
    virtual void ReleaseSource() {} ///< called on the main thread when nobody reads any more, perhaps several times

    const DecodedFormat m_Format;
    const uint64_t m_LoopStart;
    dynamic_array<float> m_Converted{kMemAudio};

private:
    uint32_t CreateProvider(uint32_t soundID);
    void StopAndRelease();
    void Finish();
    void ProduceSampleFrames(AudioSampleProvider& provider);
    static void SampleFramesRequired(void* decoder, uint32_t providerID, uint32_t);
    static void ProduceInJob(void* decoder);
    static void ProviderDeleted(void* decoder, AudioSampleProvider*);

    const SoundStretch m_Stretch;
    const uint64_t m_End;
    uint32_t m_SoundID = 0;
    uint32_t m_ProviderID = 0;
    std::atomic<bool> m_HasJob{false}; // a job is scheduled, and has not begun
    std::atomic<bool> m_IsProviderGone{false};
    std::atomic<bool> m_IsFinished{false}; // set with the mutex held: nobody reads any more

    Mutex m_Mutex;       // held while samples are produced
    uint64_t m_Position; // the next frame

    ListNode<SoundDecoder> m_ListNode{this}; // among all; the main thread's
};
