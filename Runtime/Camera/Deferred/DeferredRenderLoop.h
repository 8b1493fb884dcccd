#pragma once

#include "Runtime/Camera/RenderLoopContext.h"

class RenderTexture;
struct CullResults;

struct DeferredRenderResult
{
    dynamic_array<RenderObjectData> rest{kMemTempAlloc}; ///< must be drawn by the forward loop
    RenderTexture* depthNormals = nullptr;               ///< for shaders that ask; null: the camera wants none
};

/// Draws opaque objects by what their surfaces are like, and lights them all together afterwards: the cost of a light
/// depends on the pixels that it reaches, not on the number of objects. Fog comes on top of it. Main thread; render
/// jobs do the drawing.
DeferredRenderResult RenderDeferred(RenderLoopContext& context, const CullResults& cull);

/// Lets shaders read depth and normals of what the forward loop has drawn since. With `changesDepth`, these objects
/// have changed the depth, which is copied again.
void RenderForwardObjectsIntoDepth(RenderLoopContext& context, const dynamic_array<RenderObjectData>& objects,
                                   RenderTexture* depthNormals, bool changesDepth);
