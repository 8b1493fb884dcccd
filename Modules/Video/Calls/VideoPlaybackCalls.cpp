/*
 * Connects the script side of video playback to VideoPlaybackMgr and the playbacks it creates. A
 * script creates a manager, asks it for playbacks, drives it through Update and finally destroys
 * it. Calls on a playback arrive with a NativeReceiver in front, which MemberOf turns into a plain
 * member call. Lambdas are used where a result needs converting, a field is picked from a struct
 * or a delegate has to be stored first.
 */
#include "Host/SystemInformation.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Video/Calls/VideoCalls.h"
#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture.h"

#define MANAGER "QuarnEngineInternal.Video.VideoPlaybackMgr::"
#define PLAYBACK "QuarnEngineInternal.Video.VideoPlayback::"

namespace
{
using Manager = NativeReceiver<VideoPlaybackMgr>;
using Playback = NativeReceiver<VideoPlayback>;

// Returns null to the script when no playback could be created, and the three delegates are then
// left unused. Otherwise they are stored in members of the playback itself, and what Set returns
// for two of them is registered as the callback.
ScriptingObjectPtr Create(Manager self, const core::string& file, ScriptingObjectPtr failed,
                          ScriptingObjectPtr prepared, ScriptingObjectPtr loopPoint, bool splitAlpha)
{
    VideoError error;
    // Fields of the description that aren't named here keep their defaults.
    VideoMediaPlayback* playback = self->CreatePlayback({.path = file, .splitAlpha = splitAlpha}, true, error);
    if (!playback)
        return nullptr;
    playback->m_ErrorDelegate.Set(failed);
    playback->SetPreparedCallback(playback->m_PreparedDelegate.Set(prepared));
    playback->SetLoopPointCallback(playback->m_LoopPointDelegate.Set(loopPoint));
    return playback->CreateScriptingObject();
}

// Turns a member function of VideoPlayback into a static one that takes the receiver first, the
// form in which BindInternalCall gets it. The primary template stays undefined, so anything but
// such a member function fails to compile.
template <class Signature>
struct MemberOf;
template <class Result, class... A>
struct MemberOf<Result (VideoPlayback::*)(A...)>
{
    // The function is a template argument, not a runtime one, so each bound member gets a Call of
    // its own whose address can be registered.
    template <auto kFunction>
    static Result Call(Playback self, A... arguments)
    {
        return ((*self).*kFunction)(arguments...);
    }
};
// A const member function has a different pointer type and needs its own match. It can inherit
// Call unchanged, because kFunction is `auto` and keeps the const type.
template <class Result, class... A>
struct MemberOf<Result (VideoPlayback::*)(A...) const> : MemberOf<Result (VideoPlayback::*)(A...)>
{
};

// The type of kFunction selects the MemberOf, so a binding needs just the member and its name. An
// overloaded member can't be passed this way, as `auto` has no single type to deduce; it needs a
// lambda.
template <auto kFunction>
void Bind(const char* name)
{
    BindInternalCall<&MemberOf<decltype(kFunction)>::template Call<kFunction>>(name);
}

void BindFilm()
{
    Bind<&VideoPlayback::IsReady>(PLAYBACK "IsReady");
    Bind<&VideoPlayback::GetFrameRate>(PLAYBACK "GetFrameRate");
    Bind<&VideoPlayback::GetFrameCount>(PLAYBACK "GetFrameCount");
    Bind<&VideoPlayback::GetAudioTrackCount>(PLAYBACK "GetAudioTrackCount");
    // The status crosses over as a plain number, so the values of the native enum have to agree
    // with those the script expects.
    BindInternalCall(PLAYBACK "GetStatus", [](Playback self) { return uint32_t(self->GetStatus()); });
    BindInternalCall(PLAYBACK "GetWidth", [](Playback self) { return self->GetInfo().width; });
    BindInternalCall(PLAYBACK "GetHeight", [](Playback self) { return self->GetInfo().height; });
    // The script side takes a float, so the duration is narrowed here.
    BindInternalCall(PLAYBACK "GetDuration", [](Playback self) { return float(self->GetDuration()); });
    BindInternalCall(PLAYBACK "GetPixelAspectRatioNumerator",
                     [](Playback self) { return self->GetInfo().pixelAspectNumerator; });
    BindInternalCall(PLAYBACK "GetPixelAspectRatioDenominator",
                     [](Playback self) { return self->GetInfo().pixelAspectDenominator; });
    // The format is just the alpha flag as a number: 0 without alpha, 1 with it.
    BindInternalCall(PLAYBACK "GetPixelFormat", [](Playback self) { return uint32_t(self->HasAlpha()); });
    BindInternalCall(PLAYBACK "GetAudioChannelCount",
                     [](Playback self, uint16_t track) { return self->GetAudioTrackInfo(track).channelCount; });
    BindInternalCall(PLAYBACK "GetAudioSampleRate",
                     [](Playback self, uint16_t track) { return self->GetAudioTrackInfo(track).sampleRate; });
}

void BindPlaying()
{
    Bind<&VideoPlayback::StartPlayback>(PLAYBACK "StartPlayback");
    Bind<&VideoPlayback::PausePlayback>(PLAYBACK "PausePlayback");
    Bind<&VideoPlayback::StopPlayback>(PLAYBACK "StopPlayback");
    Bind<&VideoPlayback::IsPlaying>(PLAYBACK "IsPlaying");
    Bind<&VideoPlayback::Step>(PLAYBACK "Step");
    // A constant: stepping is offered for every playback, so the receiver isn't looked at.
    BindInternalCall(PLAYBACK "CanStep", [](Playback) { return true; });
    // Set runs first, as its result is an argument of the seek, so the delegate is in place before
    // seeking starts. SeekToTime stores its delegate in the same m_SeekDelegate.
    BindInternalCall(PLAYBACK "SeekToFrame", [](Playback self, int64_t frame, ScriptingObjectPtr completed)
                     { self->SeekToFrame(frame, self->m_SeekDelegate.Set(completed)); });
    BindInternalCall(PLAYBACK "SeekToTime", [](Playback self, double seconds, ScriptingObjectPtr completed)
                     { self->SeekToTime(seconds, self->m_SeekDelegate.Set(completed)); });

    Bind<&VideoPlayback::GetPlaybackSpeed>(PLAYBACK "GetPlaybackSpeed");
    Bind<&VideoPlayback::SetPlaybackSpeed>(PLAYBACK "SetPlaybackSpeed");
    Bind<&VideoPlayback::GetLoop>(PLAYBACK "GetLoop");
    Bind<&VideoPlayback::SetLoop>(PLAYBACK "SetLoop");
    Bind<&VideoPlayback::SetSkipOnDrop>(PLAYBACK "SetSkipOnDrop");
    BindInternalCall(PLAYBACK "CanNotSkipOnDrop", [](Playback) { return true; });
}

void BindOutputs()
{
    Bind<&VideoPlayback::SetAdjustToLinearSpace>(PLAYBACK "SetAdjustToLinearSpace");
    // `frameIndex` is a reference, so the script gets the frame's number back along with the
    // result.
    BindInternalCall(PLAYBACK "GetTexture", [](Playback self, Texture* target, int64_t& frameIndex)
                     { return self->GetTexture(target, frameIndex); });
    // Audio targets belong to the outputs object of the playback, not to the playback itself,
    // hence the extra step here and in the next call.
    BindInternalCall(PLAYBACK "SetAudioTarget",
                     [](Playback self, uint16_t track, bool isEnabled, bool apiOnly, AudioSource* source)
                     { self->GetAudioOutputs().SetTarget(track, isEnabled, apiOnly, source); });
    BindInternalCall(PLAYBACK "GetAudioSampleProviderId",
                     [](Playback self, uint16_t track) { return self->GetAudioOutputs().GetSampleProviderID(track); });
    BindInternalCall(PLAYBACK "PlatformSupportsH265",
                     []
                     {
                         const auto version = Host::SystemInformation::Get().GetOperatingSystemVersion();
                         // True from macOS 10.13 on: 10.12 fails the minor test, while 11.0 passes
                         // by its major number although its minor is 0.
                         return version.major > 10 || (version.major == 10 && version.minor >= 13);
                     });
}
} // namespace

void BindVideoPlaybackCalls()
{
    // The script holds the manager as a bare pointer and owns it: nothing here frees it until that
    // pointer is handed to Internal_Destroy, which must happen just once.
    BindInternalCall(MANAGER "Internal_Create", [] { return static_cast<void*>(new VideoPlaybackMgr); });
    BindInternalCall(MANAGER "Internal_Destroy", [](VideoPlaybackMgr* manager) { delete manager; });
    BindInternalCall<&Create>(MANAGER "CreateVideoPlayback");
    // A playback goes back through the manager that is passed along, so the script has to name the
    // one that created it.
    BindInternalCall(MANAGER "ReleaseVideoPlayback",
                     [](Manager self, Held<VideoPlayback> playback) { self->Release(playback); });
    BindInternalCall(MANAGER "get_videoPlaybackCount", [](Manager self) { return uint32_t(self->GetPlaybackCount()); });
    BindInternalCall(MANAGER "Update", [](Manager self) { self->Update(); });
    // Does nothing, but the name has to be bound for a script that calls it.
    BindInternalCall(MANAGER "ProcessOSMainLoopMessagesForTesting", [] {});
    BindFilm();
    BindPlaying();
    BindOutputs();
}
