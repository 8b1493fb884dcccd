/*
 * Ties the script class for the video player to the native VideoPlayer, in four groups: what is
 * played, how it runs, where the picture goes and where the sound goes. Properties are bound as a
 * getter with an optional setter, methods by their full name. No playback state is kept here;
 * calls go to the VideoPlayer they are made on, apart from a few that answer with a constant.
 * BindVideoPlayerCalls is the one entry point and runs the groups in turn.
 */
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Video/Calls/VideoCalls.h"
#include "Modules/Video/Player/VideoPlayer.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"

// The bare class name, as BindProperty wants it. Method names are joined to it at compile time by
// placing string literals side by side, so "::" has to begin the second one.
#define PLAYER "QuarnEngine.Video.VideoPlayer"

static void BindWhatIsPlayed()
{
    // Where two functions are given, the first reads and the second writes. A property with one
    // function, such as frameCount below, can't be set from a script.
    BindProperty<&VideoPlayer::GetSource, &VideoPlayer::SetSource>(PLAYER, "source");
    BindProperty<&VideoPlayer::GetClip, &VideoPlayer::SetClip>(PLAYER, "clip");
    BindProperty<&VideoPlayer::GetURL, &VideoPlayer::SetURL>(PLAYER, "url");
    BindProperty<&VideoPlayer::GetFrameCount>(PLAYER, "frameCount");
    BindProperty<&VideoPlayer::GetFrameRate>(PLAYER, "frameRate");
    BindProperty<&VideoPlayer::GetLength>(PLAYER, "length");
    BindProperty<&VideoPlayer::GetWidth>(PLAYER, "width");
    BindProperty<&VideoPlayer::GetHeight>(PLAYER, "height");
    BindProperty<&VideoPlayer::GetPixelAspectRatioNumerator>(PLAYER, "pixelAspectRatioNumerator");
    BindProperty<&VideoPlayer::GetPixelAspectRatioDenominator>(PLAYER, "pixelAspectRatioDenominator");
}

static void BindPlaying()
{
    BindInternalCall<&VideoPlayer::Prepare>(PLAYER "::Prepare");
    // The lambda fixes the signature to no arguments and no result, whatever else Play may accept
    // or return. Pause is wrapped in the same way.
    BindInternalCall(PLAYER "::Play", [](VideoPlayer& self) { self.Play(); });
    BindInternalCall(PLAYER "::Pause", [](VideoPlayer& self) { self.Pause(); });
    BindInternalCall<&VideoPlayer::Stop>(PLAYER "::Stop");
    BindInternalCall<&VideoPlayer::StepForward>(PLAYER "::StepForward");
    BindProperty<&VideoPlayer::IsPrepared>(PLAYER, "isPrepared");
    BindProperty<&VideoPlayer::IsPlaying>(PLAYER, "isPlaying");
    BindProperty<&VideoPlayer::IsPaused>(PLAYER, "isPaused");

    BindProperty<&VideoPlayer::GetTime, &VideoPlayer::SetTime>(PLAYER, "time");
    BindProperty<&VideoPlayer::GetFrame, &VideoPlayer::SetFrame>(PLAYER, "frame");
    // Has no setter, unlike time and frame: a script can read this clock but not move it.
    BindProperty<&VideoPlayer::GetClockTime>(PLAYER, "clockTime");
    BindProperty<&VideoPlayer::GetPlaybackSpeed, &VideoPlayer::SetPlaybackSpeed>(PLAYER, "playbackSpeed");
    BindProperty<&VideoPlayer::IsLooping, &VideoPlayer::SetLooping>(PLAYER, "isLooping");
    BindProperty<&VideoPlayer::GetSkipOnDrop, &VideoPlayer::SetSkipOnDrop>(PLAYER, "skipOnDrop");
    BindProperty<&VideoPlayer::GetTimeUpdateMode, &VideoPlayer::SetTimeUpdateMode>(PLAYER, "timeUpdateMode");
    BindProperty<&VideoPlayer::GetTimeReference, &VideoPlayer::SetTimeReference>(PLAYER, "timeReference");
    // The script supplies this time itself, so it needs the setter as well as the getter.
    BindProperty<&VideoPlayer::GetExternalReferenceTime, &VideoPlayer::SetExternalReferenceTime>(
        PLAYER, "externalReferenceTime");
    BindProperty<&VideoPlayer::GetPlayOnAwake, &VideoPlayer::SetPlayOnAwake>(PLAYER, "playOnAwake");
    BindProperty<&VideoPlayer::GetWaitForFirstFrame, &VideoPlayer::SetWaitForFirstFrame>(PLAYER, "waitForFirstFrame");
    BindProperty<&VideoPlayer::GetSendFrameReadyEvents, &VideoPlayer::SetSendFrameReadyEvents>(PLAYER,
                                                                                               "sendFrameReadyEvents");

    // Every film can do these, once it is open
    for (const char* const name : {PLAYER "::get_canSetTime", PLAYER "::get_canStep", PLAYER "::get_canSetSkipOnDrop",
                                   PLAYER "::get_canSetDirectAudioVolume"})
        BindInternalCall(name, [](VideoPlayer& self) { return self.GetPlayback() != nullptr; });
    // Unlike the four above, these are true even while GetPlayback() is null, so speed and update
    // mode can be set before a film is open.
    for (const char* const name : {PLAYER "::get_canSetPlaybackSpeed", PLAYER "::get_canSetTimeUpdateMode"})
        BindInternalCall(name, [](VideoPlayer&) { return true; });
    // These three belong together: the time source is fixed at 1, a script is told that it can't
    // be changed, and the setter ignores its value. After setting 0, reading still gives 1. If one
    // of them changes, the others have to follow.
    BindInternalCall(PLAYER "::get_canSetTimeSource", [](VideoPlayer&) { return false; });
    BindInternalCall(PLAYER "::get_timeSource", [](VideoPlayer&) { return 1; });
    BindInternalCall(PLAYER "::set_timeSource", [](VideoPlayer&, int32_t) {});
}

static void BindPicture()
{
    // What is set in this group is stored by the player through ordinary setters, so a script may
    // change a target without touching the playing calls above.
    BindProperty<&VideoPlayer::GetRenderMode, &VideoPlayer::SetRenderMode>(PLAYER, "renderMode");
    BindProperty<&VideoPlayer::GetAspectRatio, &VideoPlayer::SetAspectRatio>(PLAYER, "aspectRatio");
    BindProperty<&VideoPlayer::GetTargetCamera, &VideoPlayer::SetTargetCamera>(PLAYER, "targetCamera");
    BindProperty<&VideoPlayer::GetTargetCameraAlpha, &VideoPlayer::SetTargetCameraAlpha>(PLAYER, "targetCameraAlpha");
    BindProperty<&VideoPlayer::GetTargetCamera3DLayout, &VideoPlayer::SetTargetCamera3DLayout>(PLAYER,
                                                                                               "targetCamera3DLayout");
    BindProperty<&VideoPlayer::GetTargetTexture, &VideoPlayer::SetTargetTexture>(PLAYER, "targetTexture");
    BindProperty<&VideoPlayer::GetTargetMaterialRenderer, &VideoPlayer::SetTargetMaterialRenderer>(
        PLAYER, "targetMaterialRenderer");
    BindProperty<&VideoPlayer::GetTargetMaterialProperty, &VideoPlayer::SetTargetMaterialProperty>(
        PLAYER, "targetMaterialProperty");
    // Read only: the player provides this texture, whereas targetTexture is the one that a script
    // chooses.
    BindProperty<&VideoPlayer::GetTexture>(PLAYER, "texture");
}

static void BindSound()
{
    BindProperty<&VideoPlayer::GetAudioOutputMode, &VideoPlayer::SetAudioOutputMode>(PLAYER, "audioOutputMode");
    // The lambda has no receiver because the limit is a constant of the class, the same for all
    // players.
    BindInternalCall(PLAYER "::get_controlledAudioTrackMaxCount", [] { return VideoPlayer::kMostAudioTracks; });
    // The count is bound as a pair of methods rather than a property, so its names carry no "get_"
    // or "set_", unlike the limit above.
    BindInternalCall<&VideoPlayer::GetControlledAudioTrackCount>(PLAYER "::GetControlledAudioTrackCount");
    BindInternalCall<&VideoPlayer::SetControlledAudioTrackCount>(PLAYER "::SetControlledAudioTrackCount");
    // The calls from here to SetDirectAudioMute come in pairs that write and read one setting, so
    // a change to the parameters of one usually concerns its partner too.
    BindInternalCall<&VideoPlayer::EnableAudioTrack>(PLAYER "::EnableAudioTrack");
    BindInternalCall<&VideoPlayer::IsAudioTrackEnabled>(PLAYER "::IsAudioTrackEnabled");
    BindInternalCall<&VideoPlayer::GetTargetAudioSource>(PLAYER "::GetTargetAudioSource");
    BindInternalCall<&VideoPlayer::SetTargetAudioSource>(PLAYER "::SetTargetAudioSource");
    BindInternalCall<&VideoPlayer::GetDirectAudioVolume>(PLAYER "::GetDirectAudioVolume");
    BindInternalCall<&VideoPlayer::SetDirectAudioVolume>(PLAYER "::SetDirectAudioVolume");
    BindInternalCall<&VideoPlayer::GetDirectAudioMute>(PLAYER "::GetDirectAudioMute");
    BindInternalCall<&VideoPlayer::SetDirectAudioMute>(PLAYER "::SetDirectAudioMute");

    // Tells of the tracks in the film, not of the controlled ones counted above; the two numbers
    // are bound separately and needn't agree.
    BindProperty<&VideoPlayer::GetAudioTrackCount>(PLAYER, "audioTrackCount");
    BindInternalCall<&VideoPlayer::GetAudioLanguageCode>(PLAYER "::GetAudioLanguageCode");
    BindInternalCall<&VideoPlayer::GetAudioChannelCount>(PLAYER "::GetAudioChannelCount");
    BindInternalCall<&VideoPlayer::GetAudioSampleRate>(PLAYER "::GetAudioSampleRate");
    // This one lives in another script class, so its full name is written out instead of starting
    // with PLAYER.
    BindInternalCall<&VideoPlayer::GetAudioSampleProviderId>(
        "QuarnEngine.Experimental.Video.VideoPlayerExtensions::InternalGetAudioSampleProviderId");
}

void BindVideoPlayerCalls()
{
    // The groups bind separate names and don't build on each other, so their order is free.
    BindWhatIsPlayed();
    BindPlaying();
    BindPicture();
    BindSound();
}
