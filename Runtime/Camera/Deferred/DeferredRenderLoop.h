#pragma once

#include "Runtime/Camera/RenderLoopContext.h"

class Camera;
struct CullResults;

/// Draws opaque objects by what their surfaces are like, and lights them all together afterwards: every further light
/// costs as much as it has pixels, however many objects there are. Gives what must be drawn by the forward loop
/// instead, by which fog comes on top of it. Main thread; render jobs do the drawing.
dynamic_array<RenderObjectData> RenderDeferred(RenderLoopContext& context, const CullResults& cull);

/// Lets shaders read the depth of what has been drawn so far. The camera's own depth texture has only what throws
/// shadows, and not as the G-buffer's passes place it.
void CopyDepthOfDeferredCamera(const Camera& camera);
