#pragma once

#include "Runtime/GfxDevice/RenderSurface.h"

/// A surface to draw into, as scripts have it: `RenderBuffer`. They may keep it for longer than it lives: ask
/// GetLivingSurface before following the pointer.
struct ScriptingRenderBuffer
{
    int32_t renderTexture; ///< instance ID; 0: the screen's
    RenderSurfaceHandle surface;
};
static_assert(sizeof(ScriptingRenderBuffer) == 16);

/// Returns null when the surface has gone, and for a buffer that nobody has filled in.
RenderSurfaceHandle GetLivingSurface(const ScriptingRenderBuffer& buffer);

// These give the surfaces to draw into. When the texture has been made again, they are its present ones: an old address
// may be another surface's by now.

RenderSurfaceHandle GetColorTarget(const ScriptingRenderBuffer& buffer);
RenderSurfaceHandle GetDepthTarget(const ScriptingRenderBuffer& buffer);
