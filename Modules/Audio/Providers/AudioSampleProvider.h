#pragma once

#include "Modules/Audio/Providers/ChunkRing.h"
#include "Modules/Audio/Providers/SampleFader.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <atomic>
#include <span>

/// A stream of samples from one thread to another: scripts, films or clips fill it, the mixer plays it. Everybody knows
/// it by its number.
///
///     const uint32_t id = AudioSampleProvider::Create(2, 48000);
///     SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(id);
///     provider->QueueSampleFrames(samples, frameCount);
///     ...
///     provider->ConsumeSampleFrames(output); // on the mixer thread
///     ...
///     AudioSampleProvider::Remove(id);
///
/// It holds one second. Where the stream has gaps, it fades. At another speed than 1 it leaves out or repeats short
/// pieces, so that the pitch stays.
///
/// One thread queues, one consumes; neither waits for the other. The rest may be called from any thread.
class alignas(64) AudioSampleProvider final : public SharedObject
{
public:
    /// Called on the thread that queues or consumes, with the provider's number and a number of frames.
    struct Handler
    {
        void (*function)(void* userData, uint32_t id, uint32_t frameCount) = nullptr;
        void* userData = nullptr;
    };
    struct DeletionHandler
    {
        void (*function)(void* userData, AudioSampleProvider* provider) = nullptr;
        void* userData = nullptr;
    };
    enum HandlerType
    {
        kSampleFramesAvailable, ///< new frames have come, and there is less room than the threshold
        kSampleFramesRequired,  ///< there is room for so many frames
        kSampleFramesOverflow,  ///< so many frames had no room, and are lost
        kHandlerTypeCount
    };

    static uint32_t Create(uint16_t channelCount, uint32_t sampleRate);
    /// Removes the provider. Those who use it may go on doing so.
    static bool Remove(uint32_t id);
    static SharedObjectRef<AudioSampleProvider> Acquire(uint32_t id); ///< empty when there is none
    static bool Exists(uint32_t id) { return bool(Acquire(id)); }

    AudioSampleProvider(MemLabelId label, uint32_t id, uint16_t channelCount, uint32_t sampleRate);

    uint32_t GetID() const { return m_ID; }
    uint16_t GetChannelCount() const { return m_ChannelCount; }
    uint32_t GetSampleRate() const { return m_SampleRate; }

    /// Queues frames. Returns for how many there was room.
    uint32_t QueueSampleFrames(const float* samples, uint32_t frameCount);
    /// Takes frames into the output. Returns how many there are in it now. With silence padding it is always full.
    uint32_t ConsumeSampleFrames(std::span<float> output);

    uint32_t GetMaxSampleFrameCount() const { return ToFrames(m_Samples.size()); }
    uint32_t GetAvailableSampleFrameCount() const;
    uint32_t GetFreeSampleFrameCount() const { return ToFrames(m_Samples.size() - GetQueuedSamples()); }

    /// Leaves the next frames out instead of playing them.
    void AddFramesToDrop(int32_t count) { m_FramesToDrop += count; }
    void DropAllQueuedFrames() { m_FramesToDrop = int32_t(ToFrames(GetQueuedSamples())); }

    float GetSpeed() const { return m_Speed; }
    void SetSpeed(float speed); ///< not below 0
    bool GetEnableSilencePadding() const { return m_EnableSilencePadding; }
    void SetEnableSilencePadding(bool enable);
    void SetProducerEnabled(bool enable) { m_IsProducerEnabled = enable; } ///< when off, it takes nothing
    void SetConsumerEnabled(bool enable) { m_IsConsumerEnabled = enable; } ///< when off, it gives nothing

    // --- Who is told ---

    void SetHandler(HandlerType type, const Handler& handler);
    void SetDeletionHandler(const DeletionHandler& handler) { m_DeletionHandler = handler; }

    uint32_t GetFreeSampleFrameCountLowThreshold() const { return m_LowThreshold; }
    void SetFreeSampleFrameCountLowThreshold(uint32_t frames) { m_LowThreshold = frames; }
    /// Whether the script object hears of new samples, too. It always hears of lost ones.
    bool GetEnableSampleFramesAvailableEvents() const { return m_EnableAvailableEvents; }
    void SetEnableSampleFramesAvailableEvents(bool enable) { m_EnableAvailableEvents = enable; }
    ScriptingObjectPtr GetScriptingObject() const;
    void SetScriptingObject(ScriptingObjectPtr object); ///< the object may die meanwhile

private:
    ~AudioSampleProvider() override;

    uint32_t ToFrames(uint64_t samples) const { return m_ChannelCount ? uint32_t(samples / m_ChannelCount) : 0; }
    uint64_t GetQueuedSamples() const { return m_WritePosition - m_ReadPosition; }
    size_t WriteQueue(const float* samples, size_t count);
    size_t ReadQueue(float* samples, size_t count);

    bool WantsToTell(uint32_t freeBefore, uint32_t freeAfter);
    void TellAvailable();
    void TellOverflow(uint32_t frameCount);
    void TellRequired();
    void CallHandler(HandlerType type, uint32_t frameCount);

    size_t DropFrames(std::span<float> output);
    size_t ReadLastFrames(std::span<float> output);
    size_t Read(std::span<float> output);
    size_t ReadAtSpeed(std::span<float> output, float speed);
    size_t ReadFaster(std::span<float> output, size_t sourceCount, float speed);
    size_t ReadSlower(std::span<float> output, size_t sourceCount, float speed);
    void ReadChunk(ChunkRing::Chunk chunk, size_t count);
    uint32_t GetRandom(size_t limit);

    const uint32_t m_ID;
    const uint16_t m_ChannelCount;
    const uint32_t m_SampleRate;

    std::atomic<uint32_t> m_LowThreshold{0};
    uint32_t m_ToldThreshold = 0; // when it told of samples last; the producer's
    std::atomic<bool> m_EnableAvailableEvents{false};
    std::atomic<bool> m_EnableSilencePadding{false};
    std::atomic<bool> m_IsPaddingChanged{false}; // the consumer has not heard of it yet
    std::atomic<bool> m_IsProducerEnabled{true};
    std::atomic<bool> m_IsConsumerEnabled{true};
    std::atomic<float> m_Speed{1};
    std::atomic<int32_t> m_FramesToDrop{0};

    mutable ReadWriteSpinLock m_HandlersLock; // not held while one is called
    Handler m_Handlers[kHandlerTypeCount];
    std::atomic<bool> m_HasHandler[kHandlerTypeCount] = {}; // read without the lock, for every block
    DeletionHandler m_DeletionHandler;
    ScriptingGCHandle m_ScriptObject;
    std::atomic<bool> m_HasScriptObject{false};

    // Only the consumer uses these.
    SampleFader m_Fader;
    std::atomic<bool> m_IsSilent{true}; // as the fader says; for the producer
    ChunkRing m_History;
    size_t m_Carry = 0; // samples of the history that are still to be played
    uint32_t m_Random = 0;

    // The ring of samples. Sample n since the beginning lies at n modulo the size.
    dynamic_array<float> m_Samples{kMemAudio};
    alignas(64) std::atomic<uint64_t> m_ReadPosition{0};
    alignas(64) std::atomic<uint64_t> m_WritePosition{0};
};
