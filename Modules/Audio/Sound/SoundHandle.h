#pragma once

#include "Host/Sound/SoundKit.h"
#include "Modules/Audio/Sound/WeakTarget.h"

class AudioClip;
class SoundChannel;

/// A shared hold on a sound that the engine has loaded. Clips, channels and sample providers have one:
///
///     SoundHandle sound = GetSoundManager()->GetHandle(...);
///     SoundChannel channel = sound.CreateChannel(true);
///
/// When the last one lets go, the sound is unloaded in the next update. It may be unloaded before: then there is
/// nothing behind the handle any more. Main thread only.
class SoundHandle
{
public:
    class Instance;

    enum LoadState : uint32_t
    {
        kNoSound,
        kBankLoading,
        kSubSoundLoading,
        kReady,
        kFailed
    };

    SoundHandle() = default;
    explicit SoundHandle(Instance& instance);
    SoundHandle(const SoundHandle&) = default;
    SoundHandle(SoundHandle&&) = default;
    SoundHandle& operator=(SoundHandle other);
    ~SoundHandle() { Reset(); }
    void Reset();

    Instance* Get() const { return m_Target ? m_Target->target : nullptr; }
    Instance* operator->() const { return Get(); }
    explicit operator bool() const { return Get() != nullptr; }
    bool operator==(const SoundHandle& other) const { return Get() == other.Get(); }

    /// Plays the sound once it is ready. Returns an empty channel when it failed, or when there are no channels left. A
    /// stream that plays already is opened again, and the handle leads to the new one.
    SoundChannel CreateChannel(bool paused);

    LoadState GetLoadState() const;

    // These concern a sound that is ready. They are 0 or null for others.
    uint32_t GetID() const;
    AudioClip* GetOwnerClip() const;
    uint32_t GetLengthPCM() const; ///< in sample frames
    float GetLengthMS() const;
    int32_t GetChannels() const;
    int32_t GetBitsPerSample() const;
    float GetFrequency() const;
    SoundKit::SampleFormat GetSampleFormat() const;
    const void* GetBankData(uint32_t& size) const; ///< the file, for sounds that are decoded while they play
    const void* GetPCMData() const;                ///< the samples, for others that lie in memory

private:
    const Instance* GetReady() const;

    SharedObjectRef<WeakTarget<Instance>> m_Target;
};
