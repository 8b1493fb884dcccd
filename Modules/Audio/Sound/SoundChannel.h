#pragma once

#include "Host/Sound/SoundKit.h"
#include "Modules/Audio/Sound/SoundHandle.h"
#include "Modules/Audio/Sound/SoundUserData.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/Vector3f.h"

class SoundChannelInstance;

/// A shared hold on a sound that plays. Reads as empty once it has ended. Main thread only.
class SoundChannel
{
public:
    SoundChannel() = default;
    explicit SoundChannel(SoundChannelInstance& instance);
    void Reset() { m_Target = {}; }

    SoundChannelInstance* Get() const { return m_Target ? m_Target->target : nullptr; }
    SoundChannelInstance* operator->() const { return Get(); }
    explicit operator bool() const { return Get() != nullptr; }
    bool operator==(const SoundChannel& other) const { return Get() == other.Get(); }

private:
    SharedObjectRef<WeakTarget<SoundChannelInstance>> m_Target;
};

/// One sound that plays. It can be set up before there is a channel of the sound kit, while the sound still loads: what
/// has been set by then applies as soon as there is one.
///
///     channel->m_Volume = 0.5F;
///     channel->ApplyVolume();
///     channel->SetLoop(true);
///
/// Several owners have a say in the volume, the pitch and the place. Each writes its own field, and then applies them
/// all. The channel ends by itself when the sound does, which the kit tells in its update, or when it is stopped.
class SoundChannelInstance
{
public:
    enum Flags : uint32_t
    {
        kOneShot = 1, ///< m_OneShotVolumeScale counts
        kSpatialized = 2
    };

    enum DelayType : int32_t
    {
        kEndDelay = 0,
        kDSPClockStart = 1,
        kDSPClockEnd = 2,
        kDSPClockPause = 3,
        kDelayTypeCount
    };

    SoundChannelInstance(const SoundHandle& sound, bool paused);
    SoundChannelInstance(const SoundChannelInstance&) = delete;
    ~SoundChannelInstance();

    /// Sets the kit's channel, which is paused until now. It takes over all that has been set.
    void SetFMODChannel(SoundKit::Channel* channel);
    SoundKit::Channel* GetFMODChannel() const { return m_FMODChannel; }
    const SoundHandle& GetSound() const { return m_Sound; }

    void Set3DAttributes(const Vector3f* position, const Vector3f* velocity);
    void Set3DMinMaxDistance(float minDistance, float maxDistance);
    void Set3DSpread(float degrees);
    void SetChannelGroup(SoundKit::ChannelGroup* group);
    void SetDelay(DelayType type, uint64_t clock);
    uint64_t GetDelay(DelayType type) const { return m_Delays[type]; }
    void SetMute(bool mute);
    void SetPriority(int32_t priority);
    void SetReverbRoom(int32_t millibels); ///< how loud it is in the reverb of zones
    int32_t GetReverbRoom() const { return m_ReverbRoom; }
    void SetPositionPCM(uint32_t frame);
    uint32_t GetPositionPCM() const;
    void SetLoop(bool loop);

    bool IsPlaying() const; ///< false while it waits for its sound
    bool IsVirtual() const; ///< not mixed, since others are more important

    void ApplyVolume();
    void ApplyFrequency();
    void ApplyPaused();
    void ApplyPan();
    void ApplyPanLevel();

    /// The unit of an ambisonic decoder, which turns the sound for the listener. Null when there is no decoder.
    SoundKit::DSP* GetOrCreatePluginDSP(uint32_t kind);
    SoundKit::DSP* GetPluginDSP() const { return m_PluginDSP; }

    /// Stops the channel. The instance is gone afterwards.
    void Stop();
    /// Called by the sound manager when the position waits for a stream that was not ready.
    void RetryPosition();

    // The owners write these, and call the matching Apply function afterwards.
    float m_Volume = 1;
    float m_PlayableVolume = 1;
    float m_DistanceGain = 1;
    float m_OneShotVolumeScale = 1;
    float m_AmbisonicAttenuation = 1; ///< only kept here
    float m_Pitch = 1;
    float m_DopplerPitch = 1;
    float m_Pan = 0;
    float m_PlayablePan = 0;
    float m_PanLevel = 1; ///< 0: 2D, 1: 3D
    float m_PlayablePanLevel = 0;
    bool m_IsPaused;
    bool m_IsPausedBySystem = false;
    uint32_t m_Flags = 0;

    bool IsWaitingForSound() const { return m_PendingNode.IsInList(); }

private:
    friend class SoundChannel;
    friend class SoundHandle::Instance;
    friend class SoundManager;

    enum Property : uint16_t
    {
        kPosition3D = 1 << 0,
        kVelocity = 1 << 1,
        kDistances = 1 << 2,
        kSpread = 1 << 3,
        kGroup = 1 << 4,
        kFirstDelay = 1 << 5, // one for each type
        kPositionPCM = 1 << 9,
        kPriority = 1 << 10,
        kReverb = 1 << 11,
        kMute = 1 << 12,
        kLoop = 1 << 13
    };
    bool AppliesNow(uint32_t property);
    void ApplyPending();
    void ApplyPositionPCM();
    void ReleasePluginDSP();
    static void FMODChannelCallback(SoundKit::Channel& channel);

    SoundUserData<SoundChannelInstance> m_UserData{*this};
    SoundKit::Channel* m_FMODChannel = nullptr;
    SoundHandle m_Sound; // keeps it loaded
    SoundKit::DSP* m_PluginDSP = nullptr;
    SharedObjectRef<WeakTarget<SoundChannelInstance>> m_Target;
    ListNode<SoundChannelInstance> m_SoundNode{this};   // in the sound's channels
    ListNode<SoundChannelInstance> m_PendingNode{this}; // among those who wait for the sound
    ListNode<SoundChannelInstance> m_ManagerNode{this};

    uint32_t m_Pending = 0; // properties that the kit's channel has not got yet
    Vector3f m_Position3D = Vector3f(0, 0, 0);
    Vector3f m_Velocity = Vector3f(0, 0, 0);
    float m_MinDistance = 0;
    float m_MaxDistance = 0;
    float m_Spread = 0;
    SoundKit::ChannelGroup* m_Group = nullptr;
    uint64_t m_Delays[kDelayTypeCount] = {};
    uint32_t m_PositionPCM = 0;
    int32_t m_Priority = 0;
    int32_t m_ReverbRoom = 0;
    bool m_IsMuted = false;
    bool m_IsLooping = false;
    float m_BaseFrequency = 1; // the sound's own
};
