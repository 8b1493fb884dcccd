#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes and methods of scripts that the video module uses.
struct VideoScriptingClasses
{
    void Find();

    ScriptingClassPtr VideoClipPlayable;
    ScriptingClassPtr VideoPlayback;

    // These methods are static. Their first argument is the player.
    ScriptingMethodPtr VideoPlayer_InvokePrepareCompletedCallback_Internal;
    ScriptingMethodPtr VideoPlayer_InvokeStartedCallback_Internal;
    ScriptingMethodPtr VideoPlayer_InvokeFrameReadyCallback_Internal;
    ScriptingMethodPtr VideoPlayer_InvokeLoopPointReachedCallback_Internal;
    ScriptingMethodPtr VideoPlayer_InvokeSeekCompletedCallback_Internal;
    ScriptingMethodPtr VideoPlayer_InvokeFrameDroppedCallback_Internal;
    ScriptingMethodPtr VideoPlayer_InvokeClockResyncOccurredCallback_Internal;
    ScriptingMethodPtr VideoPlayer_InvokeErrorReceivedCallback_Internal;
};

inline const VideoScriptingClasses& GetVideoScriptingClasses()
{
    return ScriptingClassTable<VideoScriptingClasses>::Get();
}
