/*
 * Tells a handle that was never filled from one whose object has gone, and gives the exception a
 * script call must raise for it, or null while the object lives.
 */
#include "Runtime/Director/PlayableHandle.h"

#define NEVER_CREATED " is invalid. It has either been Disposed or was never created."

ScriptingExceptionPtr PlayableHandle::CheckForScript() const
{
    return IsNull() ? CreateArgumentNullException("The Playable is null.") : CheckForScriptUnlessNull();
}

ScriptingExceptionPtr PlayableHandle::CheckForScriptUnlessNull() const
{
    // A null handle passes, for calls that accept no playable; one whose version no longer matches
    // its node doesn't.
    return IsNull() || Get() ? nullptr : CreateArgumentException("The Playable" NEVER_CREATED);
}

ScriptingExceptionPtr PlayableOutputHandle::CheckForScript() const
{
    if (Get())
        return nullptr;
    return IsNull() ? CreateNullReferenceExceptionFormat("The PlayableOutput is null.")
                    : CreateArgumentException("The PlayableOutput" NEVER_CREATED);
}

ScriptingExceptionPtr PlayableGraphHandle::CheckForScript() const
{
    if (Get())
        return nullptr;
    return IsNull() ? CreateNullReferenceExceptionFormat("The PlayableGraph is null.")
                    : CreateArgumentException("The PlayableGraph" NEVER_CREATED);
}
