/*
 * Ties the film types to their full script names through static objects, which are built as the
 * program loads. VideoPlayer also gets eight static callbacks by name: the player calls one with a
 * VideoPlayer first, and Raise passes the rest on to the matching std::function field of that
 * object. The two delegate types get an Invoke by name that runs the function they hold. Calls in
 * the other direction, from C++ into the player, stand in the header.
 */
#include "ScriptClasses/Video.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine
{
static constexpr char kAssembly[] = "QuarnEngine.VideoModule.dll";

// The event is a template argument, so each instantiation is a plain function whose address can be
// registered. An event with arguments names their types after it: Raise<&VideoPlayer::frameReady,
// int64_t> is a void(VideoPlayer*, int64_t). Change these types together with the field's
// signature in the header.
template <auto kEvent, class... A>
static void Raise(VideoPlayer* player, A... arguments)
{
    Tell(player->*kEvent, arguments...);
}

static const auto s_VideoClip = Class<VideoClip, Object>("QuarnEngine.Video.VideoClip", kAssembly).ConstructedAtBirth();

static const auto s_VideoPlayer =
    Class<VideoPlayer, Behaviour>("QuarnEngine.Video.VideoPlayer", kAssembly)
        .StaticMethod("InvokePrepareCompletedCallback_Internal", &Raise<&VideoPlayer::prepareCompleted>)
        .StaticMethod("InvokeStartedCallback_Internal", &Raise<&VideoPlayer::started>)
        .StaticMethod("InvokeFrameReadyCallback_Internal", &Raise<&VideoPlayer::frameReady, int64_t>)
        .StaticMethod("InvokeLoopPointReachedCallback_Internal", &Raise<&VideoPlayer::loopPointReached>)
        .StaticMethod("InvokeSeekCompletedCallback_Internal", &Raise<&VideoPlayer::seekCompleted>)
        .StaticMethod("InvokeFrameDroppedCallback_Internal", &Raise<&VideoPlayer::frameDropped>)
        .StaticMethod("InvokeClockResyncOccurredCallback_Internal", &Raise<&VideoPlayer::clockResyncOccurred, double>)
        .StaticMethod("InvokeErrorReceivedCallback_Internal", &Raise<&VideoPlayer::errorReceived, System::String*>)
        .ConstructedAtBirth();

static const auto s_VideoClipPlayable =
    Class<VideoClipPlayable>("QuarnEngine.Experimental.Video.VideoClipPlayable", kAssembly);
} // namespace QuarnEngine

namespace QuarnEngineInternal
{
static const auto s_VideoPlayback =
    Class<VideoPlayback, System::Object>("QuarnEngineInternal.Video.VideoPlayback", kAssembly);
static const auto s_VideoPlaybackMgr =
    Class<VideoPlaybackMgr, System::Object>("QuarnEngineInternal.Video.VideoPlaybackMgr", kAssembly);
// The slash names a type nested in VideoPlayback. This one carries a message and VideoDelegate
// carries nothing, hence two types.
static const auto s_VideoMessageDelegate =
    Class<VideoMessageDelegate, System::Delegate>("QuarnEngineInternal.Video.VideoPlayback/MessageCallback", kAssembly)
        .Method("Invoke", &VideoMessageDelegate::Invoke);
static const auto s_VideoDelegate =
    Class<VideoDelegate, System::Delegate>("QuarnEngineInternal.Video.VideoPlayback/Callback", kAssembly)
        .Method("Invoke", &VideoDelegate::Invoke);
} // namespace QuarnEngineInternal
