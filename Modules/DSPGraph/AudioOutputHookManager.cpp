/*
 * Lets script jobs add sound to the engine's mix, with two queues between the main thread and the
 * mixer. A creation or disposal is queued as a command and carried out by ProcessCommands, which
 * runs under the mixer lock in BeginMix and in every MixerPause. ReadMix then adds the block of
 * each hook to the output. A removed hook goes back through the second queue, and DisposePending
 * makes its last call and frees it on the main thread.
 */
#include "Modules/DSPGraph/AudioOutputHookManager.h"

#include "Modules/DSPGraph/DSPGraphRegistry.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

static LazyStaticObject<AudioOutputHookManager> s_Manager(kMemAudio, "Audio", "AudioOutputHookManager");

AudioOutputHookManager& AudioOutputHookManager::Get()
{
    return *s_Manager;
}

AudioOutputHookManager::~AudioOutputHookManager()
{
    // A hook is in one of three places: waiting in a command, in use, or removed. This frees the
    // memory in each, but makes no last call.
    for (Command command; m_Commands.Dequeue(command);)
        DeleteWithLabel(command.added, kMemAudio);
    for (Hook* hook : m_Hooks)
        DeleteWithLabel(hook, kMemAudio);
    for (Hook* hook; m_Removed.Dequeue(hook);)
        DeleteWithLabel(hook, kMemAudio);
}

// --- The main thread ---

DSPHandle AudioOutputHookManager::AsyncCreateAudioOutput(JobReflectionData* job, void* data)
{
    if (!job)
        LogError("NULL reflectionData in AudioOutputHookManager::AsyncCreateAudioOutput");
    else if (!data)
        LogError("NULL jobData in AudioOutputHookManager::AsyncCreateAudioOutput");
    if (!job || !data)
        return DSPHandle();
    Hook* hook = NewWithLabel<Hook>(kMemAudio);
    hook->handle = m_Handles.Allocate();
    hook->kernel.data = data;
    hook->kernel.reflectionData = job;
    // Once queued, the hook is the mixer's, so the handle is copied before.
    const DSPHandle handle = hook->handle;
    m_Commands.Enqueue({hook});
    return handle;
}

void AudioOutputHookManager::AsyncDisposeAudioOutput(const DSPHandle& hook)
{
    m_Commands.Enqueue({nullptr, hook.record, hook.version});
}

void AudioOutputHookManager::DisposePending()
{
    for (Hook* hook; m_Removed.Dequeue(hook);)
    {
        // The job may still free its own memory in this call. Only what is left afterwards counts
        // as leaked.
        hook->kernel.Run(0, kDispose);
        if (const uint32_t leaked = hook->kernel.memory.FreeAll())
            LogWarning("%u leaked output job allocations", leaked);
        DeleteWithLabel(hook, kMemAudio);
    }
}

void AudioOutputHookManager::FlushAll()
{
    for (int i = 0; i < 2; ++i) // the last call of one may create another
    {
        ClearAll();
        DisposePending();
    }
    DisposeNodesOfAllDSPGraphs();
}

AudioOutputHookManager::MixerPause::MixerPause() : m_Lock(Get().m_MixerLock)
{
    Get().ProcessCommands();
}

void AudioOutputHookManager::ClearAll()
{
    // The lock is held only while hooks are taken out. FlushAll makes their last calls after it is
    // released.
    const MixerPause pause;
    for (uint32_t i = 0; i < m_Hooks.size(); ++i)
        if (m_Hooks[i])
            RemoveHook(i);
}

// --- The mixer thread, or one that holds its lock ---

void AudioOutputHookManager::ProcessCommands()
{
    for (Command command; m_Commands.Dequeue(command);)
    {
        if (Hook* hook = command.added)
        {
            Hook** slot = std::find(m_Hooks.begin(), m_Hooks.end(), nullptr);
            if (slot == m_Hooks.end())
                slot = &m_Hooks.emplace_back();
            *slot = hook;
            // The handle learns its place only now. With places {A, null, C}, a new hook gets
            // index 1; with none free, it goes to the end.
            hook->handle.record->index = uint32_t(slot - m_Hooks.begin());
            hook->kernel.Run(reinterpret_cast<uint64_t>(&m_Format), kAdded);
            continue;
        }
        const DSPHandle handle = {command.record, command.version};
        // RemoveHook uses the index unchecked, so a dead handle has to be caught here.
        if (handle.IsValid())
            RemoveHook(handle.GetIndex());
        else
            LogError("Invalid handle passed to AudioOutputHookManager::RemoveJobInternal");
    }
}

void AudioOutputHookManager::RemoveHook(uint32_t index)
{
    // The place stays behind as null, because the handles of the other hooks hold their indexes.
    Hook* hook = std::exchange(m_Hooks[index], nullptr);
    m_Handles.Release(hook->handle);
    m_Removed.Enqueue(hook);
}

void AudioOutputHookManager::SetOutputFormat(const AudioOutputFormat& format)
{
    const Mutex::AutoLock lock(m_MixerLock); // the first blocks are on their way
    m_Format = format;
}

void AudioOutputHookManager::BeginMix(uint32_t sampleCount)
{
    const MixerPause lock;
    for (size_t i = 0; i < m_Hooks.size(); ++i)
        if (Hook* hook = m_Hooks[i])
            hook->kernel.Run(sampleCount, kBeginBlock);
}

void AudioOutputHookManager::ReadMix(float* output, uint32_t sampleCount)
{
    // This takes the lock alone, without a MixerPause, so that no hook joins here without its
    // kBeginBlock call.
    const Mutex::AutoLock lock(m_MixerLock);
    const uint32_t channelCount = m_Format.channelCount;
    const uint32_t frameCount = channelCount > 0 ? sampleCount / channelCount : 0;
    for (size_t i = 0; i < m_Hooks.size(); ++i)
    {
        if (!m_Hooks[i])
            continue;
        m_Samples.assign(sampleCount, 0.0F); // what a hook doesn't write is silent
        float* samples = m_Samples.data();
        m_Hooks[i]->kernel.Run(reinterpret_cast<uint64_t>(&samples), kReadBlock);
        // Hooks write channel after channel, but the output interleaves them. With 2 channels and
        // 512 samples there are 256 frames, so m_Samples[256], the first of channel 1, goes to
        // output[1].
        for (uint32_t channel = 0; channel < channelCount; ++channel)
            for (uint32_t frame = 0; frame < frameCount; ++frame)
                output[frame * channelCount + channel] += m_Samples[channel * frameCount + frame];
    }
}
