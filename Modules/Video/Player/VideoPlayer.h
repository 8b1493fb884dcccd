#pragma once

#include "Modules/Video/Player/VideoClip.h"
#include "Modules/Video/Player/VideoPlayerEvents.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/Math/Rectf.h"

class AudioSource;
class Camera;
class Material;
class Renderer;
class RenderTexture;

// Files and scripts know these by number.

enum VideoRenderMode : int32_t
{
    kVideoCameraFarPlane = 0, ///< behind all that the camera sees
    kVideoCameraNearPlane = 1,
    kVideoRenderTexture = 2,
    kVideoMaterialOverride = 3, ///< on a renderer
    kVideoAPIOnly = 4,          ///< scripts take the texture
    kVideoNoTarget = 5
};

enum VideoAspectRatio : int32_t
{
    kVideoNoScaling = 0,
    kVideoFitVertically = 1,
    kVideoFitHorizontally = 2,
    kVideoFitInside = 3,
    kVideoFitOutside = 4,
    kVideoStretch = 5
};

enum Video3DLayout : int32_t
{
    kVideoNo3D = 0,
    kVideoSideBySide = 1,
    kVideoOverUnder = 2
};

enum VideoTimeReference : int32_t
{
    kVideoFreeRun = 0,
    kVideoInternalTime = 1, ///< real time without pauses, the same for all players
    kVideoExternalTime = 2  ///< a script's
};

enum VideoSource : int32_t
{
    kVideoFromClip = 0,
    kVideoFromURL = 1
};

enum VideoAudioOutputMode : int32_t
{
    kVideoAudioNone = 0,
    kVideoAudioSource = 1,
    kVideoAudioDirect = 2, ///< from the loudspeakers as it is
    kVideoAudioAPIOnly = 3
};

/// Plays a film in the scene: a clip of the game, or any file or address.
///
///     player.SetClip(clip);
///     player.SetTargetMaterialRenderer(screen);
///     player.SetRenderMode(kVideoMaterialOverride);
///     player.Play();
///
/// Play prepares the film first, which takes some frames. What is asked of the player meanwhile, it does then. It plays
/// while scripts want it and the game isn't paused. The VideoManager updates all players, and scripts hear of what
/// happened at the end of that.
///
/// Main thread only.
class VideoPlayer final : public Behaviour
{
    DECLARE_NATIVE_CLASS(VideoPlayer, Behaviour, 328)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr uint16_t kMostAudioTracks = 64;

    VideoPlayer(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, true) {}
    static void InitializeClass();
    static void CleanupClass();

    void MainThreadCleanup() override { Stop(); }
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void ResetFromComponents() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- What is played ---

    VideoSource GetSource() const { return m_DataSource; }
    void SetSource(VideoSource source);
    VideoClip* GetClip() const { return m_VideoClip; }
    void SetClip(VideoClip* clip); ///< and makes it the source
    core::string GetURL() const { return m_DataSource == kVideoFromClip ? core::string() : m_Url; }
    void SetURL(const core::string& url); ///< and makes it the source

    // These are the film's once it is prepared, and before that the clip's, or 0.
    uint64_t GetFrameCount() const;
    float GetFrameRate() const;
    double GetLength() const;
    uint32_t GetWidth() const;
    uint32_t GetHeight() const;
    uint32_t GetPixelAspectRatioNumerator() const { return GetPixelAspectRatio().numerator; }
    uint32_t GetPixelAspectRatioDenominator() const { return GetPixelAspectRatio().denominator; }

    // --- VideoPlayerControl.cpp: playing ---

    enum Requester
    {
        kScripts,
        kEngine ///< the game is paused, or goes on
    };

    void Prepare();
    void Play(Requester requester = kScripts);
    void Pause(Requester requester = kScripts);
    void Stop();        ///< and closes the film
    void StepForward(); ///< to the next frame, and pauses
    bool IsPrepared() const { return m_Playback && m_IsPrepared; }
    bool IsPlaying() const { return m_Playback && m_Playback->IsPlaying(); }
    bool IsPaused() const { return m_Playback && m_Playback->IsPlayingOrPaused() && !m_Playback->IsPlaying(); }
    const VideoPlayback* GetPlayback() const { return m_Playback; }

    double GetTime() const; ///< of the frame that is shown, in seconds
    void SetTime(double seconds);
    int64_t GetFrame() const { return m_Playback ? m_Playback->GetLastFrameIndex() : -1; }
    void SetFrame(int64_t frame);
    double GetClockTime() const; ///< where the film ought to be

    float GetPlaybackSpeed() const { return m_PlaybackSpeed; }
    void SetPlaybackSpeed(float speed); ///< not below 0
    bool IsLooping() const { return m_Looping; }
    void SetLooping(bool loop);
    /// Whether frames are left out when they come late. Otherwise the film takes longer.
    bool GetSkipOnDrop() const { return m_SkipOnDrop; }
    void SetSkipOnDrop(bool skip);
    VideoTimeUpdateMode GetTimeUpdateMode() const { return m_TimeUpdateMode; }
    void SetTimeUpdateMode(VideoTimeUpdateMode mode);
    VideoTimeReference GetTimeReference() const { return m_TimeReference; }
    void SetTimeReference(VideoTimeReference reference);
    double GetExternalReferenceTime() const { return m_ExternalReference.time; }
    void SetExternalReferenceTime(double seconds); ///< with kVideoExternalTime

    bool GetPlayOnAwake() const { return m_PlayOnAwake; }
    void SetPlayOnAwake(bool play) { Set(m_PlayOnAwake, play); }
    /// Whether time waits until there is something to see.
    bool GetWaitForFirstFrame() const { return m_WaitForFirstFrame; }
    void SetWaitForFirstFrame(bool wait) { Set(m_WaitForFirstFrame, wait); }
    bool GetSendFrameReadyEvents() const { return m_FrameReadyEventEnabled; }
    void SetSendFrameReadyEvents(bool send) { Set(m_FrameReadyEventEnabled, send); }

    // Called by the VideoManager

    void SetEngineWantsPlay(bool wants) { m_WantsPlay[kEngine] = wants; }
    /// Called once a frame. Returns true when the film's next frame counts, and is still being decoded: call it again
    /// when it may be done.
    bool UpdatePlayback();
    /// Tells scripts what has happened. They may do anything then, even destroy the player.
    void InvokeScriptCallbacks();

    // --- VideoPlayerPicture.cpp: where it is seen ---

    VideoRenderMode GetRenderMode() const { return m_RenderMode; }
    void SetRenderMode(VideoRenderMode mode);
    VideoAspectRatio GetAspectRatio() const { return m_AspectRatio; }
    void SetAspectRatio(VideoAspectRatio ratio) { Set(m_AspectRatio, ratio); }
    PPtr<Camera> GetTargetCamera() const { return m_TargetCamera; }
    void SetTargetCamera(PPtr<Camera> camera) { Set(m_TargetCamera, camera); }
    float GetTargetCameraAlpha() const { return m_TargetCameraAlpha; }
    void SetTargetCameraAlpha(float alpha) { Set(m_TargetCameraAlpha, alpha); }
    Video3DLayout GetTargetCamera3DLayout() const { return m_TargetCamera3DLayout; }
    void SetTargetCamera3DLayout(Video3DLayout layout) { Set(m_TargetCamera3DLayout, layout); }
    PPtr<RenderTexture> GetTargetTexture() const { return m_TargetTexture; }
    void SetTargetTexture(PPtr<RenderTexture> texture);
    PPtr<Renderer> GetTargetMaterialRenderer() const { return m_TargetMaterialRenderer; }
    void SetTargetMaterialRenderer(PPtr<Renderer> renderer);
    core::string GetTargetMaterialProperty() const;
    void SetTargetMaterialProperty(const core::string& name); ///< empty: the material's main texture
    RenderTexture* GetTexture() const;                        ///< null until it is prepared

    /// Called once a frame, before the cameras draw.
    void Render();
    /// Called before a script makes a camera render outside of the frame's own drawing.
    void RenderForPhotograph(Camera& camera);

    // --- VideoPlayerSound.cpp. Changes of where tracks go count from the next film on. ---

    VideoAudioOutputMode GetAudioOutputMode() const { return m_AudioOutputMode; }
    void SetAudioOutputMode(VideoAudioOutputMode mode) { Set(m_AudioOutputMode, mode); }
    uint16_t GetControlledAudioTrackCount() const { return m_ControlledAudioTrackCount; }
    void SetControlledAudioTrackCount(uint16_t count); ///< clips have as many as they have
    bool IsAudioTrackEnabled(uint16_t track) const;
    void EnableAudioTrack(uint16_t track, bool enable);
    PPtr<AudioSource> GetTargetAudioSource(uint16_t track) const;
    /// Sets the source that plays a track. A source plays one track at most.
    void SetTargetAudioSource(uint16_t track, AudioSource* source);
    float GetDirectAudioVolume(uint16_t track) const;
    void SetDirectAudioVolume(uint16_t track, float volume);
    bool GetDirectAudioMute(uint16_t track) const;
    void SetDirectAudioMute(uint16_t track, bool mute);
    uint32_t GetAudioSampleProviderId(uint16_t track) const; ///< 0 when there is none

    // These are the film's once it is prepared, and before that the clip's, or nothing.
    uint16_t GetAudioTrackCount() const;
    core::string GetAudioLanguageCode(uint16_t track) const;
    uint16_t GetAudioChannelCount(uint16_t track) const;
    uint32_t GetAudioSampleRate(uint16_t track) const;

private:
    enum PendingAction
    {
        kNoAction,
        kPlayWhenPrepared,
        kPauseWhenPrepared
    };
    struct PendingSeek
    {
        double target;
        bool isTime; // else a frame
    };
    struct Ratio
    {
        uint32_t numerator;
        uint32_t denominator;
    };
    /// The renderer that shows the film, and the property with its texture.
    struct MaterialOverride
    {
        PPtr<Renderer> renderer;
        FastPropertyName property;
        uint32_t shaderHash = 0; // of all materials
    };

    ~VideoPlayer() override = default;

    template <class T>
    bool Set(T& field, const T& value)
    {
        if (field == value)
            return false;
        field = value;
        ReportObjectChanged(this);
        return true;
    }
    VideoClip* GetPlayedClip() const;
    const VideoMediaInfo* GetOpenFilm() const;
    bool IsSourceValid() const;
    Ratio GetPixelAspectRatio() const;
    void Reinitialize();
    void PlayIfWanted();

    // VideoPlayerControl.cpp
    const VideoExternalReference* GetReference();
    void ConfigureTimeUpdateMode();
    void ApplyTimeReference();
    void ApplySettingsToPlayback();
    void OnPrepared();
    void FetchFrame(bool& shouldWait);
    void Seek(const PendingSeek& seek);
    bool IsAtEnd() const;
    void ReportError(VideoError error);
    void Queue(const VideoPlayerEvent& event) { m_Events.push_back(event); }
    static void OnFrameDropped(void* self);
    static void OnSeekCompleted(void* self);
    static void OnLoopPointReached(void* self);
    static void OnClockResynced(void* self, double seconds);

    // VideoPlayerPicture.cpp
    void InitTexture();
    void ReleaseTexture();
    Rectf FitVideoRect(const Rectf& rect) const;
    void BlitToTarget(RenderTexture& target);
    void BlitToCube(RenderTexture& target);
    bool HasPicture() const;
    bool IsOnCamera() const;
    void RenderToCamera(Camera& camera);
    Material* GetCameraMaterial();
    Renderer* GetTargetRenderer() const;
    FastPropertyName ResolveTargetTextureProperty(const Renderer& renderer) const;
    void ApplyMaterialOverride();
    void RemoveMaterialOverride();
    void CheckMaterialOverride();

    // VideoPlayerSound.cpp
    void ResizeAudioTrackArrays(uint16_t count);
    void SetupAudioOutputs();

    // Stored
    PPtr<VideoClip> m_VideoClip;
    float m_TargetCameraAlpha = 1;
    Video3DLayout m_TargetCamera3DLayout = kVideoNo3D;
    PPtr<Camera> m_TargetCamera;
    PPtr<RenderTexture> m_TargetTexture;
    VideoTimeReference m_TimeReference = kVideoFreeRun;
    PPtr<Renderer> m_TargetMaterialRenderer;
    FastPropertyName m_TargetMaterialProperty;
    VideoRenderMode m_RenderMode = kVideoNoTarget;
    VideoAspectRatio m_AspectRatio = kVideoFitHorizontally;
    VideoSource m_DataSource = kVideoFromClip;
    VideoTimeUpdateMode m_TimeUpdateMode = kVideoUnscaledGameTime;
    float m_PlaybackSpeed = 1;
    VideoAudioOutputMode m_AudioOutputMode = kVideoAudioNone;
    core::string m_Url{kMemVideo};
    bool m_PlayOnAwake = true;
    bool m_SkipOnDrop = true;
    bool m_Looping = false;
    bool m_WaitForFirstFrame = true;
    bool m_FrameReadyEventEnabled = false;

    // Stored, for each track
    uint16_t m_ControlledAudioTrackCount = 0;
    dynamic_array<bool> m_EnabledAudioTracks{kMemVideo};
    dynamic_array<PPtr<AudioSource>> m_TargetAudioSources{kMemVideo};
    dynamic_array<float> m_DirectAudioVolumes{kMemVideo};
    dynamic_array<bool> m_DirectAudioMutes{kMemVideo};
    dynamic_array<PPtr<Shader>> m_VideoShaders{kMemVideo}; // until it awakes

    // The film, and what it is asked to do
    VideoMediaPlayback* m_Playback = nullptr; // the global playback manager's
    bool m_IsPrepared = false;
    bool m_NeedsUpdate = false; // before it is next rendered
    bool m_WantsPlay[2] = {false, true};
    PendingAction m_PendingAction = kNoAction;
    std::optional<PendingSeek> m_PendingSeek;
    VideoExternalReference m_ExternalReference;
    dynamic_array<VideoPlayerEvent> m_Events{kMemVideo};

    // The film's picture
    PPtr<RenderTexture> m_Output; // borrowed, unless it is the target texture
    bool m_HasShownFrame = false;
    MaterialOverride m_Override;
    PPtr<Material> m_CameraMaterial;
};
