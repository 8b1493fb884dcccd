#include "Modules/Video/VideoScriptingClasses.h"

static constexpr char kAssembly[] = "QuarnEngine.VideoModule.dll";

static ScriptingMethodPtr FindPlayerMethod(const char* method)
{
    return FindScriptingMethodOrError(kAssembly, "QuarnEngine.Video", "VideoPlayer", method);
}

void VideoScriptingClasses::Find()
{
    VideoClipPlayable = FindScriptingClassOrError(kAssembly, "QuarnEngine.Experimental.Video", "VideoClipPlayable");
    VideoPlayback = FindScriptingClassOrError(kAssembly, "QuarnEngineInternal.Video", "VideoPlayback");

    VideoPlayer_InvokePrepareCompletedCallback_Internal = FindPlayerMethod("InvokePrepareCompletedCallback_Internal");
    VideoPlayer_InvokeStartedCallback_Internal = FindPlayerMethod("InvokeStartedCallback_Internal");
    VideoPlayer_InvokeFrameReadyCallback_Internal = FindPlayerMethod("InvokeFrameReadyCallback_Internal");
    VideoPlayer_InvokeLoopPointReachedCallback_Internal = FindPlayerMethod("InvokeLoopPointReachedCallback_Internal");
    VideoPlayer_InvokeSeekCompletedCallback_Internal = FindPlayerMethod("InvokeSeekCompletedCallback_Internal");
    VideoPlayer_InvokeFrameDroppedCallback_Internal = FindPlayerMethod("InvokeFrameDroppedCallback_Internal");
    VideoPlayer_InvokeClockResyncOccurredCallback_Internal =
        FindPlayerMethod("InvokeClockResyncOccurredCallback_Internal");
    VideoPlayer_InvokeErrorReceivedCallback_Internal = FindPlayerMethod("InvokeErrorReceivedCallback_Internal");
}
