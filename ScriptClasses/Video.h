/*
 * Plays films by handing each call to the engine under its full script name, so nearly all state
 * stays in the engine. What the C++ side holds is the event functions of VideoPlayer, the
 * functions in the two delegates and the m_Ptr fields. With VideoPlayer, set the events and the
 * source first, then prepare, then play once prepareCompleted has come. VideoClipPlayable is a
 * handle for a film in a graph. VideoPlaybackMgr opens films without a player and takes them back,
 * and its callbacks come through delegates.
 */
#pragma once

#include "ScriptClasses/Audio.h"
#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Playables.h"
#include "ScriptClasses/RenderTextures.h"
#include "ScriptClasses/Renderers.h"

namespace QuarnEngine
{
// CALL is looked up where the macro is used, not here, so each struct defines its own CALL before
// its first property and undefines it after the last. Within VideoClip, VIDEO_GETTER(double,
// Length, length) makes GetLength(), which calls "QuarnEngine.Video.VideoClip::get_length". Name
// shapes the C++ method and name the script's, so the latter must match the engine's spelling
// exactly.
#define VIDEO_GETTER(type, Name, name)                                                                                 \
    type Get##Name()                                                                                                   \
    {                                                                                                                  \
        return CallEngine<CALL "get_" #name, type>(this);                                                              \
    }
// Adds a setter to the getter: VIDEO_PROPERTY(bool, IsLooping, isLooping) makes GetIsLooping and
// SetIsLooping, which call get_isLooping and set_isLooping. The same type serves both ways, so it
// doesn't fit a property that is read as one type and written as another.
#define VIDEO_PROPERTY(type, Name, name)                                                                               \
    VIDEO_GETTER(type, Name, name)                                                                                     \
    void Set##Name(type value)                                                                                         \
    {                                                                                                                  \
        CallEngine<CALL "set_" #name>(this, value);                                                                    \
    }

/// A film of the game's data.
#define CALL "QuarnEngine.Video.VideoClip::"
struct VideoClip : Object
{
    VideoClip() {}

    VIDEO_GETTER(std::string, OriginalPath, originalPath)
    VIDEO_GETTER(uint64_t, FrameCount, frameCount)
    VIDEO_GETTER(double, FrameRate, frameRate)
    VIDEO_GETTER(double, Length, length) ///< in seconds
    VIDEO_GETTER(uint32_t, Width, width)
    VIDEO_GETTER(uint32_t, Height, height)
    VIDEO_GETTER(uint16_t, AudioTrackCount, audioTrackCount)
    std::string GetAudioLanguage(uint16_t track)
    {
        return CallEngine<CALL "GetAudioLanguage", std::string>(this, track);
    }
    uint16_t GetAudioChannelCount(uint16_t track)
    {
        return CallEngine<CALL "GetAudioChannelCount", uint16_t>(this, track);
    }
};
#undef CALL

/// The places where a player can show its film.
enum class VideoRenderMode : int32_t
{
    // The engine gets these as int32_t, so their order counts: CameraFarPlane is 0 and APIOnly is
    // 4. As the enum is scoped, RenderTexture here doesn't clash with the type of that name.
    CameraFarPlane,
    CameraNearPlane,
    RenderTexture,
    MaterialOverride,
    APIOnly
};

enum class VideoAudioOutputMode : int32_t
{
    // Counted from 0 as well, so Direct is 2. A new value in between would shift those after it.
    None,
    AudioSource,
    Direct,
    APIOnly
};

/// The clock of a film.
enum class VideoTimeUpdateMode : int32_t
{
    DSPTime,         ///< the sound's
    GameTime,        ///< slow when the game is, and in step with Time::SetCaptureDeltaTime
    UnscaledGameTime ///< the default
};

/// Plays films.
///
///     player->prepareCompleted = [=] { player->Play(); };
///     player->SetUrl("intro.webm");
///     player->Prepare();
#define CALL "QuarnEngine.Video.VideoPlayer::"
struct VideoPlayer : Behaviour
{
    VideoPlayer() {}

    VIDEO_PROPERTY(VideoClip*, Clip, clip)
    std::string GetUrl() { return CallEngine<CALL "get_url", std::string>(this); }
    // Written out instead of using VIDEO_PROPERTY, because the getter returns a std::string of its
    // own while the setter takes a view.
    void SetUrl(std::string_view url) { CallEngine<CALL "set_url">(this, url); }

    // Returns no result. prepareCompleted or IsPrepared tells when it is done, which is why the
    // example calls Play from the event.
    void Prepare() { CallEngine<CALL "Prepare">(this); }
    void Play() { CallEngine<CALL "Play">(this); }
    void Pause() { CallEngine<CALL "Pause">(this); }
    void Stop() { CallEngine<CALL "Stop">(this); }
    void StepForward() { CallEngine<CALL "StepForward">(this); }
    bool IsPrepared() { return CallEngine<CALL "get_isPrepared", bool>(this); }
    bool IsPlaying() { return CallEngine<CALL "get_isPlaying", bool>(this); }
    bool IsPaused() { return CallEngine<CALL "get_isPaused", bool>(this); }

    // GetFrame is signed but GetFrameCount is unsigned. Compared directly, the -1 before the first
    // frame becomes 18446744073709551615 and seems to lie past the end, so cast the count to
    // int64_t first.
    VIDEO_PROPERTY(double, Time, time)    ///< in seconds
    VIDEO_PROPERTY(int64_t, Frame, frame) ///< -1 before the first
    VIDEO_GETTER(double, ClockTime, clockTime)
    VIDEO_GETTER(uint64_t, FrameCount, frameCount)
    VIDEO_GETTER(double, Length, length)
    VIDEO_GETTER(uint32_t, Width, width)
    VIDEO_GETTER(uint32_t, Height, height)
    VIDEO_PROPERTY(float, PlaybackSpeed, playbackSpeed)
    VIDEO_PROPERTY(VideoTimeUpdateMode, TimeUpdateMode, timeUpdateMode)
    VIDEO_PROPERTY(bool, IsLooping, isLooping)
    VIDEO_PROPERTY(bool, SkipOnDrop, skipOnDrop)
    VIDEO_PROPERTY(bool, PlayOnAwake, playOnAwake)
    VIDEO_PROPERTY(bool, SendFrameReadyEvents, sendFrameReadyEvents)

    VIDEO_PROPERTY(VideoRenderMode, RenderMode, renderMode)
    VIDEO_PROPERTY(RenderTexture*, TargetTexture, targetTexture)
    VIDEO_PROPERTY(Camera*, TargetCamera, targetCamera)
    VIDEO_PROPERTY(Renderer*, TargetMaterialRenderer, targetMaterialRenderer)
    VIDEO_GETTER(Texture*, Texture, texture)

    VIDEO_PROPERTY(VideoAudioOutputMode, AudioOutputMode, audioOutputMode)
    void SetTargetAudioSource(uint16_t track, AudioSource* source)
    {
        CallEngine<CALL "SetTargetAudioSource">(this, track, source);
    }
    void SetDirectAudioVolume(uint16_t track, float volume)
    {
        CallEngine<CALL "SetDirectAudioVolume">(this, track, volume);
    }

    // Each event is one function: assigning another replaces the first, it doesn't add to it. The
    // callbacks registered in Video.cpp reach these fields through pointers to members, so
    // renaming one or changing its arguments means changing the registration too.
    std::function<void()> prepareCompleted;
    std::function<void()> started;
    std::function<void(int64_t frame)> frameReady;
    std::function<void()> loopPointReached;
    std::function<void()> seekCompleted;
    std::function<void()> frameDropped;
    std::function<void(double seconds)> clockResyncOccurred;
    // The message comes as the script's own string object, not as a std::string, since Raise
    // passes on what the player gave.
    std::function<void(System::String* message)> errorReceived;
};
#undef CALL

/// A film in a playable graph:
///
///     TexturePlayableOutput::Create(graph, "screen", screen)
///         .SetSourcePlayable(VideoClipPlayable::Create(graph, clip, true));
#define CALL "QuarnEngine.Experimental.Video.VideoClipPlayable::"
// Passed to the engine by value as *this, unlike the objects above, which pass a pointer. Its
// methods are const because they change the film in the graph and not the handle, so they also
// work on a temporary.
struct VideoClipPlayable : PlayableHandle
{
    static VideoClipPlayable Create(PlayableGraph graph, VideoClip* clip, bool looping)
    {
        VideoClipPlayable playable;
        // The engine writes the new handle through the last argument. The bool it returns isn't
        // passed on: the caller gets the handle as the call left it.
        CallEngine<CALL "InternalCreateVideoClipPlayable", bool>(graph, clip, looping, &playable);
        return playable;
    }

    VideoClip* GetClip() const { return CallEngine<CALL "GetClipInternal", VideoClip*>(*this); }
    bool IsPlaying() const { return CallEngine<CALL "GetIsPlayingInternal", bool>(*this); }
    /// Has the film begin in so many seconds from now.
    void SetStartDelay(double seconds) const { CallEngine<CALL "SetStartDelayInternal">(*this, seconds); }
    void SetPauseDelay(double seconds) const { CallEngine<CALL "SetPauseDelayInternal">(*this, seconds); }
};
#undef CALL

#undef VIDEO_PROPERTY
#undef VIDEO_GETTER
} // namespace QuarnEngine

/// Films without a player, for those who do everything else by themselves.
namespace QuarnEngineInternal
{
using namespace QuarnEngine;

// Lets a C++ function stand where the engine wants a script delegate: the engine finds Invoke by
// the name registered in Video.cpp. Give it a function that isn't empty, as calling an empty
// std::function throws std::bad_function_call. For no callback, pass a null VideoDelegate*
// instead, as the defaults of CreateVideoPlayback do.
struct VideoDelegate : System::Delegate
{
    explicit VideoDelegate(std::function<void()> function) : run(std::move(function)) {}
    void Invoke() { run(); }

    std::function<void()> run;
};

struct VideoMessageDelegate : System::Delegate
{
    explicit VideoMessageDelegate(std::function<void(System::String* message)> function) : run(std::move(function)) {}
    void Invoke(System::String* message) { run(message); }

    std::function<void(System::String* message)> run;
};

#define CALL "QuarnEngineInternal.Video.VideoPlayback::"
// Comes from VideoPlaybackMgr::CreateVideoPlayback and goes back through ReleaseVideoPlayback of a
// manager.
struct VideoPlayback : System::Object
{
    void StartPlayback() { CallEngine<CALL "StartPlayback">(this); }
    void PausePlayback() { CallEngine<CALL "PausePlayback">(this); }
    bool IsReady() { return CallEngine<CALL "IsReady", bool>(this); }
    uint32_t GetStatus() { return CallEngine<CALL "GetStatus", uint32_t>(this); }
    uint32_t GetWidth() { return CallEngine<CALL "GetWidth", uint32_t>(this); }
    uint64_t GetFrameCount() { return CallEngine<CALL "GetFrameCount", uint64_t>(this); }
    void SeekToFrame(int64_t frame, VideoDelegate* completed)
    {
        CallEngine<CALL "SeekToFrame">(this, frame, completed);
    }
    /// Returns false if there is no frame.
    bool GetTexture(Texture* target, int64_t& frame)
    {
        // The script method has an out parameter here, so the reference is handed on as a pointer.
        // Use the frame only if the result is true.
        return CallEngine<CALL "GetTexture", bool>(this, target, &frame);
    }

    void* m_Ptr = nullptr; ///< null again when it has been released
};
#undef CALL

#define CALL "QuarnEngineInternal.Video.VideoPlaybackMgr::"
struct VideoPlaybackMgr : System::Object
{
    VideoPlaybackMgr() : m_Ptr(CallEngine<CALL "Internal_Create", void*>()) {}
    // The exchange empties m_Ptr before the call is made, so the field is null already while the
    // engine destroys the manager. No destructor here does this, so whoever made the manager has
    // to call Dispose.
    void Dispose() { CallEngine<CALL "Internal_Destroy">(std::exchange(m_Ptr, nullptr)); }

    /// Opens a film. Returns null if there is none. Whether it can be shown turns out later.
    VideoPlayback* CreateVideoPlayback(std::string_view file, VideoDelegate* ready = nullptr,
                                       VideoDelegate* reachedEnd = nullptr, VideoMessageDelegate* failed = nullptr)
    {
        // The engine wants the failure delegate first, whereas this method takes it last so that
        // it can be left out. Keep the order in mind when changing either list: ready and
        // reachedEnd have the same type, so the compiler wouldn't notice if they were swapped.
        return CallEngine<CALL "CreateVideoPlayback", VideoPlayback*>(this, file, failed, ready, reachedEnd, false);
    }
    void ReleaseVideoPlayback(VideoPlayback* playback) { CallEngine<CALL "ReleaseVideoPlayback">(this, playback); }
    uint32_t GetVideoPlaybackCount() { return CallEngine<CALL "get_videoPlaybackCount", uint32_t>(this); }
    void Update() { CallEngine<CALL "Update">(this); }

    // Belongs to this object from the constructor until Dispose.
    void* m_Ptr;
};
#undef CALL
} // namespace QuarnEngineInternal
