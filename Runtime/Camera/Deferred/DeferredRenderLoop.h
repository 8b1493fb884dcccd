#pragma once

#include "Runtime/Camera/RenderLoopContext.h"

struct CullResults;

/// Draws opaque objects by what their surfaces are like, and lights them all together afterwards: every further light
/// costs as much as it has pixels, however many objects there are. Gives what must be drawn by the forward loop
/// instead, by which fog comes on top of it. Main thread; render jobs do the drawing.
dynamic_array<RenderObjectData> RenderDeferred(RenderLoopContext& context, const CullResults& cull);
