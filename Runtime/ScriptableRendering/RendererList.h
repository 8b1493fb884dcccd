#pragma once

#include <cstdint>

class ScriptableRenderContext;

enum RendererListType : uint32_t
{
    kRendererListRenderers,
    kRendererListShadows,
    kRendererListSkybox
};

/// The objects that a scripted render pipeline wants to draw, once, in the frame in which the list was made. Scripts
/// have the same record.
struct RendererList
{
    ScriptableRenderContext* context = nullptr; ///< may be gone by now. Null: there is nothing to draw.
    uint32_t index = 0;
    uint32_t generation = 0;
    uint32_t type = kRendererListRenderers;
};
static_assert(sizeof(RendererList) == 24);

/// The name for messages.
const char* GetRendererListTypeName(uint32_t type);

/// Draws the list for a command buffer. If it can't be drawn any more, the log says so.
void ExecuteRendererList(const RendererList& list);
