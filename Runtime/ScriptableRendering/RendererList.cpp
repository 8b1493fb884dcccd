#include "Runtime/ScriptableRendering/RendererList.h"

#include "Runtime/Logging/LogEntry.h"

#include <iterator>

static const char* GetRendererListTypeName(uint32_t type)
{
    static constexpr const char* kNames[] = {"Renderer", "Shadows", "Skybox"};
    return type < std::size(kNames) ? kNames[type] : "unknown";
}

// Provisional: there are no contexts, so that no list belongs to a living one.
void ExecuteRendererList(const RendererList& list)
{
    LogError("Trying to execute an invalid RendererList (type %s). RendererList can only be executed once, in the same "
             "frame as they are created and using the same ScriptableRenderContext they were created.",
             GetRendererListTypeName(list.type));
}
