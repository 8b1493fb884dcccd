#pragma once

#include "Host/Sound/System.h"
#include "Modules/Audio/Clip/ClipOwnerRef.h"
#include "Modules/Audio/Sound/SoundChannel.h"
#include "Modules/Audio/Sound/SoundHandle.h"
#include "Modules/Audio/Sound/SoundUserData.h"
#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Files/AsyncReadCommand.h"
#include "Runtime/Files/StreamedResource.h"

#include <atomic>

/// Numbers clips and sounds: no two of them, of either kind, have the same. Never 0. From any thread.
uint32_t GetNextSoundID();
/// Called with the number of each clip or sound that goes.
CallbackArray<uint32_t>& GetSoundDestroyedCallbacks();

/// One sound that is loaded, or about to be: what it plays from, who owns it, and the channels that play it.
///
/// It lives as long as there is a handle or a channel. Then, or when its owner disposes of it, it waits in the sound
/// manager's queue until the kit has finished with it.
///
/// A loading thread may make it; from then on it is the main thread's.
class SoundHandle::Instance
{
public:
    enum Flags : uint32_t
    {
        kNotShareable = 1, ///< plays once at a time
        kChanged = 2       ///< scripts have changed the samples
    };

    Instance(uint32_t mode, const AudioClip* owner);
    Instance(const Instance&) = delete;
    ~Instance();

    LoadState GetLoadState() const { return m_LoadState.load(std::memory_order_acquire); }
    AudioClip* GetOwner() const { return m_Owner ? m_Owner->clip.load() : nullptr; }
    const char* GetOwnerName() const; ///< for messages
    /// The script object of the clip, for functions that make its samples. Any thread that is attached to scripts may
    /// ask.
    ScriptingObjectPtr GetOwnersScriptObject() const { return m_Owner ? m_Owner->GetScriptObject() : nullptr; }

    /// Plays the sound on a new channel: see SoundHandle. The caller's handle may get another instance.
    static SoundChannel CreateChannel(SoundHandle& handle, bool paused);

    /// Whether several clips with the same data share the sound.
    bool IsSharedWithOthers(const AudioClip& clip) const;
    /// Ends all channels of the sound, and empties all handles.
    void Dispose();

    /// Looks how far the kit has loaded the sound.
    void UpdateLoadState();
    void FinalizeLoading();

    // Reads `frameCount` frames from `frameOffset` on, as floats. Returns false, with the reason in the log, when the
    // sound does not lie in memory as plain samples.
    bool GetData(float* samples, uint32_t frameCount, uint32_t frameOffset) const;
    bool SetData(const float* samples, uint32_t frameCount, uint32_t frameOffset);

    /// Waits until the kit has opened all that is being read, also for clips that are still on their way.
    static void WaitForBackgroundLoads();

private:
    friend class SoundChannelInstance;
    friend class SoundHandle;
    friend class SoundManager;
    friend class AudioClip;
    friend SoundKit::Result RecordStart(SoundKit::System& system, int32_t driver, SoundHandle& sound, bool loops);

    /// Reads the sound into memory, from where the kit plays it. Returns false when it can't be read.
    bool ReadBank(const char* path, uint64_t offset, uint32_t length);
    /// Reads the file on the reading thread, and opens it there.
    void LoadCompressedBackground(SoundKit::System& system, const SoundKit::SoundDescription& description,
                                  const char* path, uint64_t offset, uint32_t length);
    static void AsyncReadCallbackStatic(AsyncReadCommand& command, ReadStatus status);
    bool AllocateBankBuffer(uint32_t size);
    void QueueForDisposal();
    SoundKit::Sound* GetAnySound() const { return m_FSB ? m_FSB.load() : m_Sound; }
    bool CanAccessSamples(const char* streamError, const char* formatError) const;
    template <class Function>
    bool AccessSamples(uint32_t frameCount, uint32_t frameOffset, Function function) const;

    ListNode<Instance> m_ManagerNode{this}; // in one of the sound manager's lists
    const uint32_t m_ID = GetNextSoundID();
    SoundUserData<Instance> m_UserData{*this};
    SharedObjectRef<WeakTarget<Instance>> m_Target;
    SharedObjectRef<ClipOwnerRef> m_Owner;
    core::string m_OwnerName;
    IntrusiveList<SoundChannelInstance> m_Channels;
    IntrusiveList<SoundChannelInstance> m_PendingChannels; // until it is ready

    const uint32_t m_Mode;
    uint32_t m_Flags = 0;
    int32_t m_SubSoundIndex = -1;
    StreamedResource m_Source; // empty for sounds that come from elsewhere

    void* m_BankBuffer = nullptr; // the file, while the kit decodes from there
    uint32_t m_BankBufferSize = 0;
    std::atomic<SoundKit::Sound*> m_FSB{nullptr}; // the bank
    SoundKit::Sound* m_Sound = nullptr;           // the sound that plays: the bank's, or one without a bank
    std::atomic<LoadState> m_LoadState;
    SoundKit::SampleFormat m_SampleFormat = SoundKit::kNoFormat;
    const void* m_PCMData = nullptr;
    bool m_IsDisposed = false;
};

/// Opens a sound by its suggested type, or, if it is of another one, as what it is.
SoundKit::Result CreateSoundOfAnyType(SoundKit::System& system, const char* nameOrData, uint32_t mode,
                                      SoundKit::SoundDescription description, SoundKit::Sound** sound);

/// Records into a sound that was made for it.
SoundKit::Result RecordStart(SoundKit::System& system, int32_t driver, SoundHandle& sound, bool loops);
