#pragma once

#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"

/// Makes the script object of a buffer, which will destroy it. Returns null for null.
inline ScriptingObjectPtr CreateScriptingGraphicsBuffer(GraphicsBuffer* buffer)
{
    if (!buffer)
        return nullptr;
    const ScriptingObjectPtr holder = scripting_object_new(GetCoreScriptingClasses().GraphicsBuffer);
    GetScriptingObjectData<GraphicsBuffer*>(holder) = buffer;
    return holder;
}
