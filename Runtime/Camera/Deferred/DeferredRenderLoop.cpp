#include "Runtime/Camera/Deferred/DeferredRenderLoop.h"

#include "Runtime/Camera/Camera.h"

// Provisional: leaves everything to the forward loop.
dynamic_array<RenderObjectData> RenderDeferred(RenderLoopContext& context)
{
    context.m_Camera.Clear();
    return context.m_OpaqueObjects;
}
