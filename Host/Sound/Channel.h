#pragma once

#include "Host/Sound/Panning.h"
#include "Host/Sound/SoundKit.h"

#include <atomic>
#include <memory>
#include <vector>

namespace SoundKit
{
class Mixer;
class VoiceSource;

enum DelayType : int32_t
{
    kDSPClockStart = 1,
    kDSPClockEnd = 2,
    kDSPClockPause = 3
};

/// A sound that plays. It comes from System::PlaySound or PlayDSP, and belongs to the system again as soon as it has
/// ended or is stopped. The callback tells of that: don't use the channel afterwards.
///
///     channel->SetVolume(0.5F);
///     channel->SetPaused(false);
///
/// A 3D sound comes from its place, as seen by the listener, a 2D sound from the loudspeakers as it is; the pan level
/// lies between the two.
class Channel
{
public:
    using EndFunction = void (*)(Channel& channel);

    /// Ends the sound. The callback hears of it before this returns.
    void Stop();
    void SetCallback(EndFunction ended) { m_Ended = ended; }
    void* GetUserData() const { return m_UserData; }
    void SetUserData(void* userData) { m_UserData = userData; }

    bool IsPlaying() const; ///< also while it is paused
    bool IsVirtual() const { return m_IsVirtual; }

    void SetPaused(bool isPaused);
    /// Changes whether the sound loops, and whether it is in 2D or 3D. Takes flags of Mode; what they don't mention
    /// stays.
    void SetMode(uint32_t mode);
    uint32_t GetMode() const { return m_Mode; }
    void SetVolume(float volume);
    void SetMute(bool isMuted);
    void SetPriority(int32_t priority); ///< 0 is the most important, 256 the least
    void SetFrequency(float frequency); ///< in hertz. Below 0, samples in memory are played backwards
    float GetFrequency() const { return m_Frequency; }
    void SetPan(float pan);             ///< -1 is left, 1 right
    Result SetPosition(uint32_t frame); ///< kNotReady: the stream is busy
    uint32_t GetPosition() const;
    /// Makes the sound start, end or pause at a time of the system's clock. 0 takes that back.
    void SetDelay(DelayType type, uint64_t clock);
    void SetChannelGroup(ChannelGroup* group);
    /// Adds a unit between the sound and its place in the group. It changes only this channel.
    void AddDSP(DSP& unit);

    /// From here on, the sound moves along with the listener, until it is placed again, or System::Update is called: so
    /// both may be moved one after the other.
    void Set3DAttributes(const Vector& position, const Vector& velocity);
    void Set3DMinMaxDistance(float minDistance, float maxDistance);
    void Set3DSpread(float degrees); ///< the angle between its left and its right
    void Set3DPanLevel(float level);
    /// Sets how loud the channel is in the reverb of zones, in hundredths of a decibel.
    void SetReverbRoom(int32_t room);
    int32_t GetReverbRoom() const { return m_ReverbRoom; }

private:
    friend class ChannelGroup;
    friend class DSP;
    friend class Mixer;
    friend class Sound;
    friend class System;

    enum State
    {
        kFree,
        kPlaying,
        kEnded ///< the main thread has not been told yet
    };

    explicit Channel(System& system);
    ~Channel();
    void Begin(std::unique_ptr<VoiceSource> source, Sound* sound, DSP* unit, uint32_t mode, float frequency,
               bool isPaused);
    void End(); ///< frees all; the callback is next
    void UpdateOffset();

    // These are for the mixer thread, or need the mixer's lock
    void Mix(Mixer& mixer);
    void MixPart(Mixer& mixer, uint32_t begin, uint32_t frames);
    float* ApplyUnits(float* samples, uint32_t frames);
    void MixIntoReverb(const Mixer& mixer, const float* samples, uint32_t frames, const GainMatrix& gains,
                       float* reverb);
    void Skip(const Mixer& mixer, uint32_t frames);
    void BeginPause(const Mixer& mixer);
    void BreakOff();
    uint32_t FillWindow(float* window, uint32_t needed);
    uint32_t ReadSamples(Mixer& mixer, float* samples, uint32_t frames);
    uint64_t GetStep(const Mixer& mixer) const;
    void ComputeGains(const Mixer& mixer, GainMatrix& gains) const;
    void ComputeFrame(const float* samples, const GainMatrix& gains, float* frame) const;
    float ComputeAudibility(uint64_t search) const;
    float GetDistanceGain() const;
    float GetDopplerFactor() const;
    bool IsWaiting(uint64_t clock) const { return m_IsPaused || m_Delays[kDSPClockStart] > clock; }

    System& m_System;
    std::atomic<State> m_State{kFree}; // only the mixer thread ends one that plays
    EndFunction m_Ended = nullptr;
    void* m_UserData = nullptr;
    std::unique_ptr<VoiceSource> m_Source;
    Sound* m_Sound = nullptr;
    DSP* m_Unit = nullptr; // that plays
    std::vector<DSP*> m_Units;
    ChannelGroup* m_Group = nullptr;

    uint32_t m_Mode = 0;
    float m_Volume = 1;
    float m_Frequency = 0;
    float m_Pan = 0;
    float m_PanLevel = 1;
    float m_Spread = 0;
    float m_MinDistance = 1;
    float m_MaxDistance = 10000;
    int32_t m_Priority = 128;
    int32_t m_ReverbRoom = 0;
    bool m_IsPaused = false;
    bool m_IsMuted = false;
    std::atomic<bool> m_IsVirtual{false};
    uint64_t m_Delays[4] = {};
    Vector m_Position;
    Vector m_Offset; // from the listener
    Vector m_Velocity;

    // Between two blocks
    float m_Audibility = 0;
    uint64_t m_Place = 0; // between two frames
    float m_Window[4 * kMaxChannels];
    uint32_t m_WindowFrames = 0; // 0: it begins
    GainMatrix m_Gains;
    float m_ReverbGain = 0;
    bool m_HasGains = false; // it was heard
    bool m_IsFadingIn = false;
    bool m_HasJumped = false;        // the next frame doesn't follow the last one
    float m_LastFrame[kMaxChannels]; // as each loudspeaker had it
};
} // namespace SoundKit
