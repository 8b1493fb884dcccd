#pragma once

#include "Runtime/Camera/RenderLoopContext.h"

/// Draws opaque objects by what their surfaces are like, and lights them all together afterwards. Gives what must be
/// drawn by the forward loop instead, by which fog comes on top of it.
dynamic_array<RenderObjectData> RenderDeferred(RenderLoopContext& context);
