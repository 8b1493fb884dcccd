#pragma once

#include <cstdint>

class ScriptableRenderContext;

enum RendererListType : uint32_t
{
    kRendererListRenderers,
    kRendererListShadows,
    kRendererListSkybox
};

/// What a scripted render pipeline wants to draw, once, in the frame in which it was made. Scripts have the same
/// record.
struct RendererList
{
    ScriptableRenderContext* context = nullptr; ///< may be gone by now. Null: there is nothing to draw.
    uint32_t index = 0;
    uint32_t generation = 0;
    uint32_t type = kRendererListRenderers;
};
static_assert(sizeof(RendererList) == 24);

/// For messages.
const char* GetRendererListTypeName(uint32_t type);

/// Draws it, for a command buffer. A list that can't be drawn any more is told in the log.
void ExecuteRendererList(const RendererList& list);
