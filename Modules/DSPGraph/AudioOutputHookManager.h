#pragma once

#include "Modules/DSPGraph/AudioKernel.h"
#include "Modules/DSPGraph/DSPHandle.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/AtomicValueQueue.h"
#include "Runtime/Threads/Mutex.h"

/// The format in which the sound system mixes. Scripts know the layout.
struct AudioOutputFormat
{
    uint32_t channelCount;
    uint32_t speakerMode;
    uint64_t dspBufferSize;
    uint32_t sampleRate;
};

/// Output hooks: script jobs that add to what the game plays, block by block. Most drive a DSPGraph.
///
/// The main thread creates them and asks for their end. The mixer thread takes note at the start of its next block;
/// then it calls every hook twice in each block. Those that it has let go are disposed of on the main thread.
class AudioOutputHookManager
{
public:
    static AudioOutputHookManager& Get();

    AudioOutputHookManager() = default;
    AudioOutputHookManager(const AudioOutputHookManager&) = delete;
    ~AudioOutputHookManager();

    // --- The main thread ---

    /// Creates a hook, which owns the data from then on. If the job or the data is missing, there is no hook, and the
    /// log says so.
    DSPHandle AsyncCreateAudioOutput(JobReflectionData* job, void* data);
    void AsyncDisposeAudioOutput(const DSPHandle& hook);

    /// Runs the last call of the hooks that are no longer in use.
    void DisposePending();

    /// Ends all hooks, and empties all graphs. Call it while the scripts are still there.
    void FlushAll();

    /// Keeps the mixer from calling hooks while it lives. Hooks that had to go are gone by then.
    class MixerPause
    {
    public:
        MixerPause();

    private:
        Mutex::AutoLock m_Lock;
    };

    // --- The sound system ---

    void SetOutputFormat(const AudioOutputFormat& format);

    // These are called on the mixer thread. Counts are those of all channels together.
    void BeginMix(uint32_t sampleCount);
    void ReadMix(float* output, uint32_t sampleCount); ///< adds to the samples that are there

private:
    /// Why a hook is called. It is the second argument. Scripts know the numbers.
    enum Reason : uint64_t
    {
        kBeginBlock = 0,
        kReadBlock = 1,
        kDispose = 3,
        kAdded = 4
    };
    struct Hook
    {
        DSPHandle handle;
        AudioKernel kernel;
    };
    struct Command
    {
        Hook* added; // null if the handle's hook is to go
        DSPHandleRecord* record;
        uint32_t version;
    };

    void ClearAll();
    void ProcessCommands();
    void RemoveHook(uint32_t index);

    DSPHandleAllocator m_Handles{kMemAudio};
    AtomicValueQueue<Command> m_Commands{kMemAudio}; // from the main thread to the mixer
    AtomicValueQueue<Hook*> m_Removed{kMemAudio};    // from the mixer to the main thread

    // No handshake: a mixer that is paused would never answer.
    Mutex m_MixerLock;                         // held while the mixer calls hooks; guards what follows
    dynamic_array<Hook*> m_Hooks{kMemAudio};   // null stands for a free place
    dynamic_array<float> m_Samples{kMemAudio}; // those of one hook, channel after channel
    AudioOutputFormat m_Format = {};
};
