#pragma once

#include "Runtime/CommandBuffers/CommandBufferEvents.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"

/// Makes a new script object for each buffer that is attached to the event. Scripts release them one by one.
inline ScriptingArrayPtr CreateScriptingCommandBuffers(const CommandBufferEvents& events, int32_t event)
{
    const ScriptingClassPtr scriptClass = GetCoreScriptingClasses().CommandBuffer;
    const dynamic_array<RenderingCommandBuffer*> buffers = events.GetCommandBuffers(event);
    const ScriptingArrayPtr array = scripting_array_new(scriptClass, buffers.size());
    for (size_t i = 0; i < buffers.size(); ++i)
    {
        const ScriptingObjectPtr holder = scripting_object_new(scriptClass);
        buffers[i]->AddRef();
        GetScriptingObjectData<RenderingCommandBuffer*>(holder) = buffers[i];
        SetScriptingArrayElement(array, uint32_t(i), holder);
    }
    return array;
}
