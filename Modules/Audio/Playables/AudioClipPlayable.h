#pragma once

#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Playables/AudioPlayable.h"
#include "Runtime/BaseClasses/AssetReference.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Director/PlayableDelays.h"

/// Plays a clip in step with its own time. While somebody moves the time of a graph that stands, it plays what passes
/// by.
///
///     auto& steps = graph.CreatePlayable<AudioClipPlayable>();
///     steps.SetClip(clip);
///     steps.SetStartDelay(0.5); // in its own time
class AudioClipPlayable final : public AudioPlayable
{
public:
    void SetClip(AudioClip* clip);
    AudioClip* GetClip() const { return m_Clip; }
    void SetLooped(bool looped);
    bool GetLooped() const { return m_Looped; }
    void SetVolume(float volume);
    float GetVolume() const { return m_Volume; }
    void SetStereoPan(float pan);
    float GetStereoPan() const { return m_StereoPan; }
    void SetSpatialBlend(float blend);
    float GetSpatialBlend() const { return m_SpatialBlend; }
    bool IsChannelPlaying() const { return m_Channel && m_Channel->IsPlaying(); }

    // Delays are in seconds from now.
    void SetStartDelay(double delay) { ChangeDelay(m_Delays.start, delay); }
    double GetStartDelay() const { return m_Delays.start; }
    void SetPauseDelay(double delay) { ChangeDelay(m_Delays.pause, delay); } ///< 0: it doesn't pause
    double GetPauseDelay() const { return m_Delays.pause; }

    void PrepareFrame(const TraversalContext& context) override;
    void SetTime(double time) override;
    Object* GetOutputObject() override { return m_Clip; }
    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void OnPlayerPaused(bool isPaused) override;
    void OnPlayStateChanged(PlayState state) override;
    void AdvanceTime(double delta) override;
    bool ConnectInput(Playable*, int32_t, int32_t) override { return false; }

protected:
    void Attach(SoundKit::System& system) override;
    void Update(const AudioPlayableUpdate& update) override;
    void Stop() override;
    void ApplyWeight(float weight) override;

private:
    void ChangeDelay(double& delay, double value);
    void StopChannel();
    void ApplyVolume();
    /// Makes a paused channel. There is none when the clip has nothing at that time.
    void MakeChannel(AudioClip& clip, double time, float pitch);
    void Unpause();
    void StartChannel(const AudioPlayableUpdate& update);
    uint64_t GetClockIn(double delay, const AudioPlayableUpdate& update) const;
    void ScheduleDelays(const AudioPlayableUpdate& update);
    void Scrub(const AudioPlayableUpdate& update);

    PPtr<AudioClip> m_Clip;
    AssetReference m_ClipReference;
    bool m_Looped = false;
    float m_Volume = 1;
    float m_Weight = 1;
    float m_StereoPan = 0;
    float m_SpatialBlend = 0;
    PlayableDelays m_Delays;
    float m_EffectiveSpeed = 1;
    SoundChannel m_Channel;

    // The changes since the last update
    bool m_WasPlaying = false;
    bool m_HasSeeked = false;
    bool m_HaveDelaysChanged = false;
    bool m_HasSpeedChanged = false;

    // The last step of scrubbing
    double m_ScrubTime = 0;
    uint64_t m_ScrubClock = 0;
    double m_ScrubOffset = 0; // what the channel still has to play, in seconds
};
