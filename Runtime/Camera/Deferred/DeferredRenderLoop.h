#pragma once

#include "Runtime/Camera/RenderLoopContext.h"

class RenderTexture;
struct CullResults;

struct DeferredRenderResult
{
    dynamic_array<RenderObjectData> rest{kMemTempAlloc}; ///< must be drawn by the forward loop
    RenderTexture* depthNormals = nullptr;               ///< for shaders that ask; null: the camera wants none
};

/// Draws opaque objects by what their surfaces are like, and lights them all together afterwards: every further light
/// costs as much as it has pixels, however many objects there are. Fog comes on top of it. Main thread; render jobs do
/// the drawing.
DeferredRenderResult RenderDeferred(RenderLoopContext& context, const CullResults& cull);

/// Lets shaders read depth and normals of what the forward loop has drawn since. `changesDepth` says that the depth
/// alone has changed, too.
void RenderForwardObjectsIntoDepth(RenderLoopContext& context, const dynamic_array<RenderObjectData>& objects,
                                   RenderTexture* depthNormals, bool changesDepth);
