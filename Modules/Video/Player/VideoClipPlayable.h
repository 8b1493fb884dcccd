#pragma once

#include "Modules/Video/Player/VideoClip.h"
#include "Runtime/BaseClasses/AssetReference.h"
#include "Runtime/Director/PlayableDelays.h"
#include "Runtime/Director/Textures/TexturePlayable.h"

/// Plays a film in a playable graph: at its own time there is the clip's picture in its texture.
///
///     auto& film = graph.CreatePlayable<VideoClipPlayable>();
///     film.SetClip(clip);
///     film.SetStartDelay(0.5); // in its own time
///
/// The film is opened while a start delay passes. It has no time of its own: it shows the frame of the playable's,
/// wherever that goes, and plays on as long as it goes forwards.
class VideoClipPlayable final : public TexturePlayable
{
public:
    VideoClipPlayable() { SetJobSafe(false); } // films are the main thread's

    void SetClip(PPtr<VideoClip> clip);
    VideoClip* GetClip() const { return m_Clip; }
    void SetLooped(bool looped);
    bool GetLooped() const { return m_Looped; }
    bool IsPlaying() const { return m_Playback && m_Playback->IsPlayingOrPaused(); }

    // Delays are in seconds from now.
    void SetStartDelay(double delay) { m_Delays.start = delay; }
    double GetStartDelay() const { return m_Delays.start; }
    void SetPauseDelay(double delay) { m_Delays.pause = delay; } ///< 0: it doesn't pause
    double GetPauseDelay() const { return m_Delays.pause; }

    void SetTime(double time) override;
    Object* GetOutputObject() override { return GetClip(); }
    void ProcessFrame(int32_t port, const PlayableFrameInfo& frame) override;
    ScriptingClassPtr GetScriptingType() const override;
    void OnDestroy() override;
    void AdvanceTime(double delta) override;
    bool ConnectInput(Playable*, int32_t, int32_t) override { return false; }

private:
    void CreatePlayback();
    void ReleasePlayback();
    double GetFilmTime() const;
    double MeasureLag() const;
    int64_t GetFrameAt(double time) const;
    bool ShowFrame();
    bool UpdateIfRecorded();
    void Follow();
    void Seek();
    static void OnSeekDone(void* self);
    static void OnUpdated(void* self);

    PPtr<VideoClip> m_Clip;
    AssetReference m_ClipReference;
    bool m_Looped = false;
    PlayableDelays m_Delays;

    VideoMediaPlayback* m_Playback = nullptr; // the global playback manager's
    bool m_IsSeeking = false;
    bool m_HasSought = false; // since it was last shown: time may have gone on a good deal
    int64_t m_ShownFrame = -1;
    int64_t m_LastAdvance = 0; // in which frame of the game
};
