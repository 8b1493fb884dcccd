/*
 * Keeps the providers in a table by number and moves samples through a ring from a producer to a
 * consumer without locking. QueueSampleFrames fills the ring and tells the handlers of new or lost
 * frames. ConsumeSampleFrames drops, reads and fades frames, and asks for more when there is room.
 * Reading goes through ReadAtSpeed, which copies straight from the ring at speed 1 and otherwise
 * cuts or repeats pieces by way of the history. The fader, the history and the carry belong to the
 * consumer; what the producer needs of them reaches it through atomics.
 */
#include "Modules/Audio/Providers/AudioSampleProvider.h"

#include "Modules/Audio/AudioScriptingClasses.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"

#include <algorithm>
#include <map>

// --- All providers ---

namespace
{
std::map<uint32_t, SharedObjectRef<AudioSampleProvider>> s_Providers;
ReadWriteSpinLock s_ProvidersLock;
uint32_t s_LastID = 0; // guarded by the lock, too

void RemoveAll(void*)
{
    // Declared before the lock and so destroyed after it is released: deletion handlers may then
    // use the table without a deadlock.
    std::map<uint32_t, SharedObjectRef<AudioSampleProvider>> removed;
    ReadWriteSpinLock::AutoWriteLock lock(s_ProvidersLock);
    removed.swap(s_Providers);
}
const InitializeCleanupRecord s_Cleanup(nullptr, &RemoveAll);
} // namespace

uint32_t AudioSampleProvider::Create(uint16_t channelCount, uint32_t sampleRate)
{
    uint32_t id;
    {
        ReadWriteSpinLock::AutoWriteLock lock(s_ProvidersLock);
        // Skips 0 when the counter wraps: after 4294967295 comes 1.
        id = ++s_LastID == 0 ? ++s_LastID : s_LastID;
    }
    auto created = Adopt(NewWithLabel<AudioSampleProvider>(kMemAudio, kMemAudio, id, channelCount, sampleRate));
    ReadWriteSpinLock::AutoWriteLock lock(s_ProvidersLock);
    s_Providers[id] = std::move(created);
    return id;
}

bool AudioSampleProvider::Remove(uint32_t id)
{
    SharedObjectRef<AudioSampleProvider> removed; // goes when nobody waits for the lock
    ReadWriteSpinLock::AutoWriteLock lock(s_ProvidersLock);
    const auto found = s_Providers.find(id);
    if (found == s_Providers.end())
        return false;
    removed = std::move(found->second);
    s_Providers.erase(found);
    return true;
}

SharedObjectRef<AudioSampleProvider> AudioSampleProvider::Acquire(uint32_t id)
{
    ReadWriteSpinLock::AutoReadLock lock(s_ProvidersLock);
    const auto found = s_Providers.find(id);
    // The reference is taken under the lock, so a Remove on another thread can't delete the
    // provider in between.
    return found != s_Providers.end() ? found->second : SharedObjectRef<AudioSampleProvider>();
}

AudioSampleProvider::AudioSampleProvider(MemLabelId label, uint32_t id, uint16_t channelCount, uint32_t sampleRate)
    : SharedObject(label)
    , m_ID(id)
    , m_ChannelCount(channelCount)
    , m_SampleRate(sampleRate)
    , m_Fader(channelCount)
    , m_History(channelCount)
{
    // One second of whole frames: 2 channels at 48000 make 96000 floats.
    m_Samples.resize_uninitialized(size_t(channelCount) * sampleRate);
}

AudioSampleProvider::~AudioSampleProvider()
{
    // Runs while the members still exist, so the handler can still ask for the number or the
    // format.
    if (m_DeletionHandler.function)
        m_DeletionHandler.function(m_DeletionHandler.userData, this);
    if (m_ScriptObject.HasHandle())
        m_ScriptObject.ReleaseAndClear();
}

// --- The queue ---

size_t AudioSampleProvider::WriteQueue(const float* samples, size_t count)
{
    const size_t size = m_Samples.size();
    // Positions count samples since the beginning and don't wrap at the size, so their difference
    // is the fill level, and full and empty can't be confused. The producer alone moves this one,
    // hence relaxed; the consumer's needs acquire, so that its copying is over before the room is
    // used again.
    const uint64_t position = m_WritePosition.load(std::memory_order_relaxed);
    count = std::min<size_t>(count, size - (position - m_ReadPosition.load(std::memory_order_acquire)));
    if (count == 0)
        return 0;
    // Splits the copy at the end of the ring. With a size of 96000, position 95990 and 20 samples,
    // 10 go to the end and 10 to the start. A ring of size 0 has returned before the modulo.
    const size_t first = std::min(count, size - position % size);
    std::copy_n(samples, first, m_Samples.data() + position % size);
    std::copy_n(samples + first, count - first, m_Samples.data());
    // Publishes the samples, so it has to come after the copies.
    m_WritePosition.store(position + count, std::memory_order_release);
    return count;
}

size_t AudioSampleProvider::ReadQueue(float* samples, size_t count)
{
    const size_t size = m_Samples.size();
    const uint64_t position = m_ReadPosition.load(std::memory_order_relaxed);
    count = std::min<size_t>(count, m_WritePosition.load(std::memory_order_acquire) - position);
    if (count == 0)
        return 0;
    const size_t first = std::min(count, size - position % size);
    std::copy_n(m_Samples.data() + position % size, first, samples);
    std::copy_n(m_Samples.data(), count - first, samples + first);
    // Gives the room back to the producer, which may overwrite it from here on.
    m_ReadPosition.store(position + count, std::memory_order_release);
    return count;
}

uint32_t AudioSampleProvider::GetAvailableSampleFrameCount() const
{
    // Signed, as more may be due to be dropped than is queued: 100 queued and 300 to drop give 0.
    return uint32_t(std::max<int64_t>(int64_t(ToFrames(GetQueuedSamples())) - m_FramesToDrop, 0));
}

uint32_t AudioSampleProvider::QueueSampleFrames(const float* samples, uint32_t frameCount)
{
    if (!samples || !m_IsProducerEnabled || frameCount == 0 || m_ChannelCount == 0)
        return 0;
    const uint32_t freeBefore = GetFreeSampleFrameCount();
    const uint32_t queued = ToFrames(WriteQueue(samples, size_t(frameCount) * m_ChannelCount));
    // The consumer may free room between the measurement and the write, so more can be queued than
    // was free before. The minimum keeps the difference from wrapping below 0.
    if (WantsToTell(freeBefore, freeBefore - std::min(freeBefore, queued)))
        TellAvailable();
    if (queued < frameCount)
        TellOverflow(frameCount - queued);
    return queued;
}

// --- Those who are told ---

void AudioSampleProvider::SetHandler(HandlerType type, const Handler& handler)
{
    ReadWriteSpinLock::AutoWriteLock lock(m_HandlersLock);
    m_Handlers[type] = handler;
    m_HasHandler[type] = handler.function != nullptr;
}

void AudioSampleProvider::CallHandler(HandlerType type, uint32_t frameCount)
{
    if (!m_HasHandler[type])
        return;
    Handler handler;
    {
        // Copied, so that the handler runs without the lock and may call SetHandler itself. It is
        // checked again below, as it may have been taken away since the flag was read.
        ReadWriteSpinLock::AutoReadLock lock(m_HandlersLock);
        handler = m_Handlers[type];
    }
    if (handler.function)
        handler.function(handler.userData, m_ID, frameCount);
}

ScriptingObjectPtr AudioSampleProvider::GetScriptingObject() const
{
    ReadWriteSpinLock::AutoReadLock lock(m_HandlersLock);
    return m_ScriptObject.HasHandle() ? m_ScriptObject.Resolve() : nullptr;
}

void AudioSampleProvider::SetScriptingObject(ScriptingObjectPtr object)
{
    ReadWriteSpinLock::AutoWriteLock lock(m_HandlersLock);
    if (m_ScriptObject.HasHandle())
        m_ScriptObject.ReleaseAndClear();
    if (object)
        m_ScriptObject.AcquireWeak(object);
    m_HasScriptObject = object != nullptr;
}

static void CallScript(const AudioSampleProvider& provider, ScriptingMethodPtr AudioScriptingClasses::*method,
                       uint32_t frameCount)
{
    const ScopedThreadAttach attach;
    const ScriptingObjectPtr object = provider.GetScriptingObject();
    // The handle is weak, so the object may be gone although a script object was set.
    if (!object)
        return;
    ScriptingInvocation invocation(object, GetAudioModuleScriptingClasses().*method);
    invocation.AddInt(int32_t(frameCount));
    invocation.InvokeChecked();
}

/// When the queue gets as full as the threshold says, or is so already for a threshold that is new.
bool AudioSampleProvider::WantsToTell(uint32_t freeBefore, uint32_t freeAfter)
{
    const uint32_t threshold = m_LowThreshold;
    // With a threshold of 1000, going from 1500 free to 900 tells; from 900 to 400 doesn't, as
    // 1000 was told already. If the threshold is then raised to 2000, the next frames queued tell
    // again. With 0, it tells when the queue is full.
    const bool isTold = freeBefore > threshold ? freeAfter <= threshold : threshold > m_ToldThreshold;
    if (isTold)
        m_ToldThreshold = threshold;
    return isTold;
}

void AudioSampleProvider::TellAvailable()
{
    const uint32_t available = GetAvailableSampleFrameCount();
    // While the stream sounds, the last frames are held back from the count, since the consumer
    // needs them to fade out if nothing follows. With fewer than that, it reports 0.
    const uint32_t fading = m_IsSilent ? 0 : std::min(available, SampleFader::kFadeFrames);
    CallHandler(kSampleFramesAvailable, available - fading);
    if (m_EnableAvailableEvents)
        CallScript(*this, &AudioScriptingClasses::AudioSampleProvider_InvokeSampleFramesAvailable, available - fading);
}

void AudioSampleProvider::TellOverflow(uint32_t frameCount)
{
    CallHandler(kSampleFramesOverflow, frameCount);
    if (m_HasScriptObject)
        CallScript(*this, &AudioScriptingClasses::AudioSampleProvider_InvokeSampleFramesOverflow, frameCount);
    LogWarning("AudioSampleProvider buffer overflow. %u sample frames discarded.", frameCount);
}

void AudioSampleProvider::TellRequired()
{
    if (const uint32_t free = GetFreeSampleFrameCount())
        CallHandler(kSampleFramesRequired, free);
}

// --- Consuming ---

void AudioSampleProvider::SetEnableSilencePadding(bool enable)
{
    // The fader is the consumer's, so this just leaves a flag, which the next ConsumeSampleFrames
    // picks up.
    if (m_EnableSilencePadding.exchange(enable) != enable)
        m_IsPaddingChanged = true;
}

void AudioSampleProvider::SetSpeed(float speed)
{
    // Leaves out NaN, too, for which the comparison is false.
    if (speed >= 0)
        m_Speed = speed;
}

uint32_t AudioSampleProvider::ConsumeSampleFrames(std::span<float> output)
{
    const uint32_t frameCount = ToFrames(output.size());
    if (frameCount == 0)
        return 0;
    // Cuts off an incomplete frame: 1025 floats with 2 channels become 1024, and the last one
    // stays untouched.
    output = output.first(size_t(frameCount) * m_ChannelCount);
    if (m_IsPaddingChanged && m_IsPaddingChanged.exchange(false))
        m_Fader.MarkSilent();

    // The handler may queue frames right here, on this thread, so the queue is looked at again
    // afterwards.
    if (GetQueuedSamples() == 0)
        TellRequired();
    if (GetQueuedSamples() == 0)
    {
        if (!m_EnableSilencePadding)
            return 0;
        std::ranges::fill(output, 0.0F);
        return frameCount;
    }

    const bool isEnabled = m_IsConsumerEnabled && m_Speed > 0;
    size_t begin = 0;
    if (m_FramesToDrop > 0)
    {
        begin = DropFrames(output);
    }
    else if (isEnabled && m_Fader.IsSilent() && frameCount > SampleFader::kFadeFrames)
    {
        begin = size_t(SampleFader::kFadeFrames) * m_ChannelCount; // of silence
        std::ranges::fill(output.first(begin), 0.0F);
    }

    const std::span<float> rest = output.subspan(begin);
    // When paused, this takes just the frames for a fade out, and none once the fader is silent.
    const std::span<float> read = rest.first(isEnabled ? Read(rest) : ReadLastFrames(rest));
    if (!read.empty() && m_Fader.IsSilent())
        m_Fader.FadeIn(read);
    // An empty queue may mean that the next block gets nothing, so this block has to end in the
    // fade already.
    if (read.size() < rest.size() || GetQueuedSamples() == 0 || !isEnabled)
        m_Fader.FadeOut(read);
    m_IsSilent.store(m_Fader.IsSilent(), std::memory_order_relaxed);
    if (!m_EnableSilencePadding)
        return ToFrames(begin + read.size());
    std::ranges::fill(rest.subspan(read.size()), 0.0F);
    return frameCount;
}

/// Drops frames. If some are sounding now, the next ones fade out first. Returns the samples that this took in the
/// output.
size_t AudioSampleProvider::DropFrames(std::span<float> output)
{
    const size_t faded = ReadLastFrames(output);
    m_Fader.FadeOut(output.first(faded));
    const uint64_t dropped = std::min(uint64_t(m_FramesToDrop) * m_ChannelCount, GetQueuedSamples());
    // Added to instead of stored, as an ordinary read does: the samples are skipped without being
    // copied.
    m_ReadPosition += dropped;
    // Subtracts what was dropped, since other threads may add more meanwhile. With 300 to drop and
    // 100 queued, 200 are left for frames still to come.
    m_FramesToDrop -= int32_t(ToFrames(dropped));
    return faded;
}

/// Reads what fades out when the stream pauses. It goes on after as much silence, so that it stays in time.
size_t AudioSampleProvider::ReadLastFrames(std::span<float> output)
{
    const size_t count = m_Fader.IsSilent() ? 0 : size_t(SampleFader::kFadeFrames) * m_ChannelCount;
    return ReadQueue(output.data(), std::min(output.size(), count));
}

size_t AudioSampleProvider::Read(std::span<float> output)
{
    const size_t read = ReadAtSpeed(output, m_Speed);
    // Comes before the caller checks for an empty queue, so that a handler which refills it in
    // time avoids a fade out.
    TellRequired();
    return read;
}

// --- Speed ---

uint32_t AudioSampleProvider::GetRandom(size_t limit)
{
    // A linear congruential generator, so the same state gives the same cuts. From 0 the first
    // value is 12345, which a limit of 100 turns into 45. The limit must not be 0.
    m_Random = m_Random * 1103515245 + 12345;
    return uint32_t(m_Random % limit);
}

void AudioSampleProvider::ReadChunk(ChunkRing::Chunk chunk, size_t count)
{
    // Takes less if the queue holds less. An empty chunk doesn't enter the history.
    chunk.resize_uninitialized(std::min<size_t>(count, GetQueuedSamples()));
    ReadQueue(chunk.data(), chunk.size());
    if (!chunk.empty())
        m_History.Push(std::move(chunk));
}

size_t AudioSampleProvider::ReadAtSpeed(std::span<float> output, float speed)
{
    if (speed == 0)
        return 0;
    if (speed == 1)
    {
        // Playing at speed 1 moves on without the history, so what it holds would be out of place
        // later.
        m_History.Clear();
        m_Carry = 0;
        m_Random = 0;
        return ReadQueue(output.data(), output.size());
    }
    const double sourceFrames = double(ToFrames(output.size())) * speed;
    // 512 frames at speed 1.5 need 768 from the source. It is cut to whole frames before the
    // channels are multiplied in, so that they can't get swapped.
    const size_t sourceCount = size_t(std::min(sourceFrames, double(GetMaxSampleFrameCount()))) * m_ChannelCount;
    // Speeds very near 1 may round to the same count, as 512 frames at 1.001 do; then there is
    // nothing to leave out.
    if (sourceCount == output.size())
        return ReadQueue(output.data(), output.size());
    return speed > 1 ? ReadFaster(output, sourceCount, speed) : ReadSlower(output, sourceCount, speed);
}

/// Leaves out one piece, anywhere.
size_t AudioSampleProvider::ReadFaster(std::span<float> output, size_t sourceCount, float speed)
{
    m_History.Clear();
    ReadChunk(ChunkRing::Chunk(kMemAudio), sourceCount);
    const size_t read = m_History.GetTotal();
    const size_t written = std::min(read, output.size());
    // The crossfade grows with the speed: 64 frames at 1.5, 96 at 2, but no more than is written.
    const auto overlap = size_t(std::min((speed - 0.5F) * 64, float(ToFrames(written)))) * m_ChannelCount;
    const size_t cut = written > overlap ? GetRandom((written - overlap) / m_ChannelCount) * size_t(m_ChannelCount) : 0;
    // Joins the start of what was read to its end. With 768 frames read, 512 to write, an overlap
    // of 64 and a cut at 100, the first piece covers frames 0 to 163. The second starts 412 before
    // the end, at 356, and fades in over output frames 100 to 163. So 256 frames are left out.
    m_History.ReadWithCrossfade(output.data(), read, cut + overlap, 0);
    m_History.ReadWithCrossfade(output.data() + cut, written - cut, written - cut, overlap);
    return written;
}

/// Repeats pieces of what was played lately.
size_t AudioSampleProvider::ReadSlower(std::span<float> output, size_t sourceCount, float speed)
{
    const size_t wanted = output.size();
    const size_t overlap = size_t(128 * speed) * m_ChannelCount;
    ChunkRing::Chunk chunk(kMemAudio);
    // Drops the oldest chunk only if the rest still reaches as far back as the farthest repeat
    // chosen below. Its memory then takes the new samples.
    if (m_History.GetTotal() - m_History.PeekOldestSize() > wanted + 2 * sourceCount + overlap)
        chunk = m_History.PopOldest();
    const size_t before = m_History.GetTotal();
    ReadChunk(std::move(chunk), sourceCount);
    const size_t total = m_History.GetTotal();
    if (total == 0)
        return 0;

    // How far before the end of the history playing goes on: the new samples plus those the last
    // block left over. Capped, as the history may have lost its oldest chunk.
    const size_t pending = std::min(total - before + m_Carry, total);
    size_t written = std::min(pending, wanted);
    m_History.ReadWithCrossfade(output.data(), pending, written, 0);
    m_Carry = pending - written;
    while (written < wanted)
    {
        // The fade blends over samples already in the output, so it can't be longer than those. It
        // also stays a frame shorter than the history, so that each round adds something and the
        // loop ends.
        const size_t fade = std::min({total - m_ChannelCount, written, overlap});
        const size_t back =
            GetRandom((wanted + sourceCount) / m_ChannelCount) * size_t(m_ChannelCount) + sourceCount + overlap;
        const size_t distance = std::min(total, std::max(back, fade + m_ChannelCount)); // a frame at least is new
        const size_t count = std::min(distance - fade, wanted - written);
        // A first block of 512 frames at speed 0.5 reads 256 and has an overlap of 64. The first
        // repeat goes back 256 and adds 192, the second adds the last 64.
        m_History.ReadWithCrossfade(output.data() + written - fade, distance, count + fade, fade);
        written += count;
        // What follows the repeated piece is played next, so that the next block goes on without a
        // jump. In the example above 128 frames are left, and with 256 new ones the next block
        // starts with 384 in a row.
        m_Carry = distance - (count + fade);
    }
    return written;
}
