#pragma once

#include "Host/Sound/System.h"
#include "Modules/Audio/Sound/SoundInstance.h"

#include <shared_mutex>

/// Loads sounds, shares them among clips, and starts what had to wait for them. There is one while the sound system
/// runs.
///
///     SoundHandle sound = GetSoundManager()->GetHandle(resource, 0, SoundKit::kCreateSample, 0, clip);
///
/// Main thread only, except for LoadFMODSound.
class SoundManager
{
public:
    using Instance = SoundHandle::Instance;

    explicit SoundManager(SoundKit::System& system);
    SoundManager(const SoundManager&) = delete;
    ~SoundManager(); ///< waits for what is still being loaded

    /// Called once a frame, after the kit's own update.
    void Update();

    /// Loads the sound that lies there. If an equal one is loaded already, and both may be shared, it returns that one.
    SoundHandle GetHandle(const StreamedResource& source, int32_t subSoundIndex, uint32_t mode, uint32_t flags,
                          AudioClip* owner, bool forceNew = false);
    /// Makes a sound out of a description alone: see SoundKit::System::CreateSound. The handle is empty when that
    /// fails.
    SoundKit::Result CreateSoundInternal(const char* name, uint32_t mode, SoundKit::SoundDescription description,
                                         SoundHandle& handle, uint32_t flags, AudioClip* owner);

    // The two halves of GetHandle. The first one may run on a loading thread: then the main thread does the second,
    // once the clip is there.
    SoundKit::Result LoadFMODSound(Instance*& instance, const char* nameOrData, uint32_t mode, AudioClip* owner,
                                   uint32_t length, uint64_t fileOffset,
                                   const SoundKit::SoundDescription* description = nullptr);
    SoundHandle IntegrateFMODSound(Instance* instance, const StreamedResource& source, uint32_t flags,
                                   int32_t subSoundIndex, SoundHandle::LoadState state);

    /// Adds a clip to those that are unloaded at the end. It may hold sounds that scripts have loaded, and not its
    /// file's data alone.
    void RegisterClip(ListNode<AudioClip>& node) { m_Clips.PushFront(node); }
    /// Unloads all sounds of the clip at once. Those that it shares go with the last clip.
    void UnloadClipSounds(AudioClip& clip);

private:
    friend class SoundChannelInstance;
    friend class SoundHandle::Instance;

    static SoundKit::Result FailLoading(Instance*& instance, SoundKit::Result result);
    void RetryPositions();
    void UpdateLoadingSounds();
    void StartPendingChannels(Instance& instance);
    void DestroyDisposedSounds();
    void Dispose(Instance& instance);
    void WaitForDisposal();
    SoundKit::Result PlayChannel(Instance& instance, SoundChannelInstance& channel);
    static void ReloadClips();
    static void ReleaseScriptClips();

    SoundKit::System& m_System;
    IntrusiveList<SoundChannelInstance> m_Channels;
    IntrusiveList<Instance> m_Loading;
    IntrusiveList<Instance> m_Ready;
    IntrusiveList<Instance> m_Disposed;
    IntrusiveList<AudioClip> m_Clips;
    bool m_HasPositionsToRetry = false;
};

/// Loading threads share it while they use the sound manager. The main thread takes it to replace the manager, and runs
/// no scripts meanwhile.
std::shared_mutex& GetSoundManagerMutex();
