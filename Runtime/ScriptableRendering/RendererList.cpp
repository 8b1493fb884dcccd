#include "Runtime/ScriptableRendering/RendererList.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"

#include <iterator>

const char* GetRendererListTypeName(uint32_t type)
{
    static constexpr const char* kNames[] = {"Renderer", "Shadows", "Skybox"};
    return type < std::size(kNames) ? kNames[type] : "unknown";
}

void ExecuteRendererList(const RendererList& list)
{
    if (ScriptableRenderContext::IsValid(list))
        ScriptableRenderContext::FindContext(list)->DrawList(list);
    else
        LogError("Trying to execute an invalid RendererList (type %s). RendererList can only be executed once, in the "
                 "same frame as they are created and using the same ScriptableRenderContext they were created.",
                 GetRendererListTypeName(list.type));
}
