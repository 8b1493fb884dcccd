/*
 * Fills sample providers from sounds, by converting samples in memory or by reading a stream piece
 * by piece. A provider asks through SampleFramesRequired, which produces frames on the spot or
 * schedules ProduceInJob; either way ProduceSampleFrames runs with the decoder's mutex held. The
 * provider owns one reference to its decoder, and a scheduled job another. Stopping takes two
 * steps: m_IsFinished is set under the mutex, so that nobody reads any more, and then the source
 * is released. The list of decoders is the main thread's, so a provider that goes on another
 * thread only leaves a flag for ReleaseFinished.
 */
#include "Modules/Audio/Providers/SoundDecoder.h"

#include "Host/Sound/Sound.h"
#include "Modules/Audio/Sound/SampleFormats.h"
#include "Modules/Audio/Sound/SoundInstance.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>

namespace
{
ProfilerMarker s_SampleFramesRequired("SoundDecoder.SampleFramesRequired", kProfilerAudio);
ProfilerMarker s_ConvertSamples("SoundDecoder.ConvertSamples", kProfilerAudio);
ProfilerMarker s_ReadData("StreamingSoundDecoder.ReadData", kProfilerAudio);
ProfilerMarker s_Seek("StreamingSoundDecoder.Seek", kProfilerAudio);
ProfilerMarker s_Stop("StreamingSoundDecoder.Stop", kProfilerAudio);

IntrusiveList<SoundDecoder> s_Decoders;

// This runs after all providers have gone.
const InitializeCleanupRecord s_Cleanup(
    nullptr, [](void*) { SoundDecoder::ReleaseFinished(); }, -1);

// Turns the end of a stretch into a frame from 0 to the total. With 1000 frames, -100 gives 900, 0
// gives 1000, 1500 gives 1000 and -2000 gives 0.
uint64_t FindEnd(uint64_t totalFrames, int64_t endFrame)
{
    if (endFrame < 0)
        return uint64_t(std::max<int64_t>(int64_t(totalFrames) + endFrame, 0));
    return endFrame == 0 ? totalFrames : std::min(uint64_t(endFrame), totalFrames);
}

void ConvertToFloats(SoundKit::SampleFormat format, const uint8_t* bytes, std::span<float> samples)
{
    WithSampleFormat(format,
                     [&](auto converter)
                     {
                         // From the end: they may lie in the same place, and get larger.
                         for (size_t i = samples.size(); i-- > 0;)
                             samples[i] = converter.Get(bytes + i * converter.kBytes);
                     });
}

class MemorySoundDecoder final : public SoundDecoder
{
public:
    MemorySoundDecoder(const DecodedFormat& format, const SoundStretch& stretch, const void* samples)
        : SoundDecoder(format, stretch), m_Samples(static_cast<const uint8_t*>(samples))
    {
    }

private:
    std::span<const float> ConvertSamples(uint64_t frame, size_t frameCount) override
    {
        ProfilerMarker::AutoSample sample(s_ConvertSamples);
        const size_t count = frameCount * m_Format.channels;
        const uint8_t* bytes = m_Samples + frame * m_Format.channels * SoundKit::GetBytesPerSample(m_Format.format);
        // Floats are handed out where they lie, without a copy.
        if (m_Format.format == SoundKit::kPCMFloat)
            return {reinterpret_cast<const float*>(bytes), count};
        m_Converted.resize_uninitialized(count);
        ConvertToFloats(m_Format.format, bytes, m_Converted);
        return m_Converted;
    }

    // Not copied: the memory must stay valid until StopAndRelease has had the mutex, which waits
    // for a conversion in progress.
    const uint8_t* m_Samples;
};

class StreamingSoundDecoder final : public SoundDecoder
{
public:
    StreamingSoundDecoder(const DecodedFormat& format, const SoundStretch& stretch, SoundKit::Sound& stream)
        : SoundDecoder(format, stretch), m_Sound(&stream)
    {
        m_Sound->GetSubSound(0, &m_SubSound);
        // The stretch may begin in the middle, and ReadData goes on from wherever the stream
        // stands.
        StreamingSoundDecoder::Seek(m_LoopStart);
    }

private:
    // The frame is ignored: a stream is read in order, and ProduceSampleFrames calls Seek when it
    // jumps back.
    std::span<const float> ConvertSamples(uint64_t, size_t frameCount) override { return ReadData(frameCount); }

    std::span<const float> ReadData(size_t frameCount)
    {
        ProfilerMarker::AutoSample sample(s_ReadData);
        // Sized in floats, which leaves room for the raw bytes too, as no format here takes more
        // than four bytes a sample. 100 stereo frames of 16 bits fill 400 of the 800 bytes.
        m_Converted.resize_uninitialized(frameCount * m_Format.channels);
        const uint32_t sampleSize = SoundKit::GetBytesPerSample(m_Format.format);
        uint32_t bytesRead = 0;
        const SoundKit::Result result =
            m_SubSound->ReadData(m_Converted.data(), uint32_t(m_Converted.size()) * sampleSize, &bytesRead);
        // The end of the file is no error: what was read before it still counts.
        if (result != SoundKit::kOk && result != SoundKit::kEndOfFile)
        {
            LogError("StreamingDecoder::Produce: Error reading from sound handle: %d", result);
            return {};
        }
        // Fewer bytes may have come than were asked for. Shrinking first keeps the conversion to
        // samples that were really read.
        m_Converted.resize_uninitialized(bytesRead / sampleSize);
        ConvertToFloats(m_Format.format, reinterpret_cast<const uint8_t*>(m_Converted.data()), m_Converted);
        return m_Converted;
    }

    void Seek(uint64_t frame) override
    {
        ProfilerMarker::AutoSample sample(s_Seek);
        if (m_SubSound)
            m_SubSound->SeekData(uint32_t(frame));
    }

    void ReleaseSource() override
    {
        ProfilerMarker::AutoSample sample(s_Stop);
        m_SubSound = nullptr;
        // This may run several times, from ReleaseFinished and again from Finish; the exchange
        // makes sure that the stream is released once.
        if (SoundKit::Sound* released = std::exchange(m_Sound, nullptr))
            released->Release();
    }

    SoundKit::Sound* m_Sound; // the bank
    SoundKit::Sound* m_SubSound = nullptr;
};

bool HasSamples(const DecodedFormat& format, const char* function)
{
    if (format.format >= SoundKit::kPCM8 && format.format <= SoundKit::kPCMFloat)
        return true;
    LogError("Unsupported format in SoundDecoder::%s: %d", function, format.format);
    return false;
}
} // namespace

// Members are initialised in the order of their declaration, so m_LoopStart comes before m_End and
// has to find the end for itself. A start behind the end is moved back to it, which leaves nothing
// to play.
SoundDecoder::SoundDecoder(const DecodedFormat& format, const SoundStretch& stretch)
    : SharedObject(kMemAudio)
    , m_Format(format)
    , m_LoopStart(std::min(FindEnd(format.totalFrames, stretch.endFrame), stretch.startFrame))
    , m_Stretch(stretch)
    , m_End(FindEnd(format.totalFrames, stretch.endFrame))
    , m_Position(m_LoopStart)
{
}

uint32_t SoundDecoder::CreateMemoryAudioSampleProvider(uint32_t soundID, const DecodedFormat& format,
                                                       const SoundStretch& stretch, const void* samples)
{
    if (!HasSamples(format, "CreateMemoryAudioSampleProvider"))
        return 0;
    return NewWithLabel<MemorySoundDecoder>(kMemAudio, format, stretch, samples)->CreateProvider(soundID);
}

uint32_t SoundDecoder::CreateInMemoryAudioSampleProvider(uint32_t soundID, const DecodedFormat& format,
                                                         const SoundStretch& stretch, SoundKit::Sound& stream)
{
    if (HasSamples(format, "CreateInMemoryAudioSampleProvider"))
        return NewWithLabel<StreamingSoundDecoder>(kMemAudio, format, stretch, stream)->CreateProvider(soundID);
    // The stream was handed over with the call, so it is released even though no decoder is made.
    stream.Release();
    return 0;
}

/// The provider has the reference that the decoder was made with.
uint32_t SoundDecoder::CreateProvider(uint32_t soundID)
{
    // One callback serves all decoders, as it looks them up by the number of the sound.
    if (!GetSoundDestroyedCallbacks().IsRegistered(&ReleaseDecodersForSound))
        GetSoundDestroyedCallbacks().Register(&ReleaseDecodersForSound);
    m_SoundID = soundID;
    m_ProviderID = AudioSampleProvider::Create(m_Format.channels, m_Format.sampleRate);
    s_Decoders.PushBack(m_ListNode);
    const SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(m_ProviderID);
    provider->SetHandler(AudioSampleProvider::kSampleFramesRequired, {&SampleFramesRequired, this});
    provider->SetDeletionHandler({&ProviderDeleted, this});
    return m_ProviderID;
}

// --- Producing. Those who consume call, or a job. ---

void SoundDecoder::SampleFramesRequired(void* userData, uint32_t providerID, uint32_t)
{
    ProfilerMarker::AutoSample sample(s_SampleFramesRequired);
    auto& decoder = *static_cast<SoundDecoder*>(userData);
    const SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(providerID);
    if (!provider)
    {
        LogWarning("Received SampleFramesRequired notification for uknown AudioSampleProvider.");
        return;
    }
    // Nothing is left to play, so the frames are made on this thread, unless the stretch leaves
    // all work to jobs.
    if (!decoder.m_Stretch.alwaysOnJob && provider->GetAvailableSampleFrameCount() == 0)
    {
        Mutex::AutoLock lock(decoder.m_Mutex); // a job may just have brought some
        if (provider->GetAvailableSampleFrameCount() == 0)
            decoder.ProduceSampleFrames(*provider);
        return;
    }
    // A job that has not begun yet will see the free room when it runs, so a second one is not
    // needed.
    if (decoder.m_HasJob.exchange(true))
        return;
    decoder.AddRef(); // the provider may go before the job is done
    ScheduleJob(&ProduceInJob, &decoder);
}

void SoundDecoder::ProduceInJob(void* userData)
{
    auto& decoder = *static_cast<SoundDecoder*>(userData);
    // Cleared before producing, so that a request that comes in meanwhile schedules another job
    // and is not lost.
    decoder.m_HasJob = false;
    if (const SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(decoder.m_ProviderID))
    {
        Mutex::AutoLock lock(decoder.m_Mutex);
        decoder.ProduceSampleFrames(*provider);
    }
    // Comes last, when the lock has gone: this may delete the decoder together with its mutex.
    decoder.Release();
}

void SoundDecoder::ProduceSampleFrames(AudioSampleProvider& provider)
{
    const uint32_t free = provider.GetFreeSampleFrameCount();
    // The callers hold the mutex, so this flag cannot change to finished halfway through: past
    // this line the source is still there.
    if (m_IsFinished || free == 0)
        return;
    // The end is noticed at the call after the last samples. Without a loop the decoder is then
    // finished, and ReleaseFinished lets go of the source.
    if (m_Position >= m_End)
    {
        m_IsFinished = !m_Stretch.loops;
        if (m_IsFinished)
            return;
        // With a start frame of 200 and loopsToZero, the first pass begins at 200 and the later
        // ones at 0.
        m_Position = m_Stretch.loopsToZero ? 0 : m_LoopStart;
        Seek(m_Position);
        return;
    }
    // Stops at the end of the stretch: with 300 frames free, a position of 900 and an end of 1000,
    // it asks for 100.
    const std::span<const float> samples =
        ConvertSamples(m_Position, size_t(std::min<uint64_t>(free, m_End - m_Position)));
    const auto frames = uint32_t(samples.size() / m_Format.channels);
    // Moves on by what really came, which may be less than was asked for.
    m_Position += frames;
    provider.QueueSampleFrames(samples.data(), frames);
}

// --- The end ---

void SoundDecoder::StopAndRelease()
{
    {
        // Waits for a producer that is at work. Later ones see the flag and return, so the source
        // can be released without the mutex.
        Mutex::AutoLock lock(m_Mutex);
        m_IsFinished = true;
    }
    ReleaseSource();
}

void SoundDecoder::ProviderDeleted(void* userData, AudioSampleProvider*)
{
    auto& decoder = *static_cast<SoundDecoder*>(userData);
    // Finish changes the list and releases the source, which is the main thread's business. On
    // other threads setting the flag must be the last thing done, as ReleaseFinished may delete
    // the decoder right after it.
    if (CurrentThread::IsMainThread())
        decoder.Finish();
    else
        decoder.m_IsProviderGone = true;
}

void SoundDecoder::Finish()
{
    m_ListNode.Unlink();
    StopAndRelease();
    // Gives back the provider's reference. A job that is still scheduled has its own, so the
    // decoder lives until that one has run.
    Release();
}

// Ends the decoders whose provider went on another thread, and frees the source of those that have
// played to their end. The latter stay in the list until their provider goes.
void SoundDecoder::ReleaseFinished()
{
    for (auto place = s_Decoders.begin(); place != s_Decoders.end();)
    {
        SoundDecoder& decoder = *place;
        // Moves on first, since Finish unlinks the decoder and may delete it.
        ++place;
        if (decoder.m_IsProviderGone)
            decoder.Finish();
        else if (decoder.m_IsFinished)
            decoder.ReleaseSource();
    }
}

void SoundDecoder::ReleaseDecodersForSound(uint32_t soundID)
{
    // The numbers are gathered first, because removing a provider may unlink and delete its
    // decoder, which would break the loop over the list.
    dynamic_array<uint32_t> providerIDs(kMemTempAlloc);
    for (SoundDecoder& decoder : s_Decoders)
    {
        if (decoder.m_SoundID != soundID)
            continue;
        // Done at once, as the sound is going while others may still hold the provider.
        decoder.StopAndRelease();
        providerIDs.push_back(decoder.m_ProviderID);
    }
    for (const uint32_t id : providerIDs) // the last reference takes the decoder along
    {
        // If somebody still holds the provider, it lives on but no longer asks this decoder for
        // frames.
        if (const SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(id))
            provider->SetHandler(AudioSampleProvider::kSampleFramesRequired, {});
        AudioSampleProvider::Remove(id);
    }
}

// Stops the decoders but leaves them in the list: they are still ended by way of their providers.
// Those that play from memory have no stream to give back and go on.
void SoundDecoder::StopStreams()
{
    for (SoundDecoder& decoder : s_Decoders)
        if (dynamic_cast<StreamingSoundDecoder*>(&decoder))
            decoder.StopAndRelease();
}
