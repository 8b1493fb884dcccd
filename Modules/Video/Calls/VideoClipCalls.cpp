/*
 * Makes video clips and their playables reachable from scripts by tying script names to native
 * functions. What a clip knows of itself is bound for reading only, while the playable also gets
 * setters and a call that creates it. Member functions are bound directly where they fit, and
 * lambdas fill in where the script expects another signature.
 */
#include "Modules/Video/Calls/VideoCalls.h"
#include "Modules/Video/Player/VideoClipPlayable.h"
#include "Modules/Video/VideoScriptingClasses.h"
#include "Runtime/Director/PlayableArguments.h"
#include "Runtime/Graphics/RenderTexture.h"

// Has no "::" at its end, unlike PLAYABLE, because BindProperty takes the class and the property
// as two names. The method calls add the "::" themselves.
#define CLIP "QuarnEngine.Video.VideoClip"
#define PLAYABLE "QuarnEngine.Experimental.Video.VideoClipPlayable::"

static void BindClip()
{
    BindProperty<&VideoClip::GetOriginalPath>(CLIP, "originalPath");
    BindProperty<&VideoClip::GetFrameCount>(CLIP, "frameCount");
    BindProperty<&VideoClip::GetFrameRate>(CLIP, "frameRate");
    BindProperty<&VideoClip::GetLength>(CLIP, "length");
    BindProperty<&VideoClip::GetWidth>(CLIP, "width");
    BindProperty<&VideoClip::GetHeight>(CLIP, "height");
    BindProperty<&VideoClip::GetPixelAspectRatioNumerator>(CLIP, "pixelAspectRatioNumerator");
    BindProperty<&VideoClip::GetPixelAspectRatioDenominator>(CLIP, "pixelAspectRatioDenominator");
    BindProperty<&VideoClip::GetSRGB>(CLIP, "sRGB");
    BindProperty<&VideoClip::GetAudioTrackCount>(CLIP, "audioTrackCount");
    BindInternalCall<&VideoClip::GetAudioChannelCount>(CLIP "::GetAudioChannelCount");
    BindInternalCall<&VideoClip::GetAudioSampleRate>(CLIP "::GetAudioSampleRate");
    BindInternalCall<&VideoClip::GetAudioLanguage>(CLIP "::GetAudioLanguage");
}

void BindVideoClipCalls()
{
    BindClip();
    // The script gets the playable through `handle`, which is written once the clip and looping
    // are set. The result is a constant true, so it tells nothing about the clip.
    BindInternalCall(PLAYABLE "InternalCreateVideoClipPlayable",
                     [](PlayableGraph& graph, VideoClip* clip, bool looping, PlayableHandle* handle)
                     {
                         auto& playable = graph.CreatePlayable<VideoClipPlayable>();
                         playable.SetClip(clip);
                         playable.SetLooped(looping);
                         *handle = playable.GetHandle();
                         return true;
                     });
    // Tests for exactly this scripting type, so that a handle to another kind of playable gives
    // false.
    BindInternalCall(PLAYABLE "ValidateType", [](Playable& playable)
                     { return playable.GetScriptingType() == GetVideoScriptingClasses().VideoClipPlayable; });
    // From here on the names must match the script's private "Internal" methods letter by letter,
    // as they are plain strings that the compiler can't check.
    BindInternalCall<&VideoClipPlayable::GetClip>(PLAYABLE "GetClipInternal");
    BindInternalCall<&VideoClipPlayable::SetClip>(PLAYABLE "SetClipInternal");
    BindInternalCall<&VideoClipPlayable::GetLooped>(PLAYABLE "GetLoopedInternal");
    BindInternalCall<&VideoClipPlayable::SetLooped>(PLAYABLE "SetLoopedInternal");
    BindInternalCall<&VideoClipPlayable::IsPlaying>(PLAYABLE "GetIsPlayingInternal");
    BindInternalCall<&VideoClipPlayable::GetStartDelay>(PLAYABLE "GetStartDelayInternal");
    BindInternalCall<&VideoClipPlayable::SetStartDelay>(PLAYABLE "SetStartDelayInternal");
    BindInternalCall<&VideoClipPlayable::GetPauseDelay>(PLAYABLE "GetPauseDelayInternal");
    BindInternalCall<&VideoClipPlayable::SetPauseDelay>(PLAYABLE "SetPauseDelayInternal");
}
