#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"

#include "Runtime/Camera/Camera.h"

// Provisional: draws nothing yet.
void RunForwardRenderLoop(RenderLoopContext& context, const dynamic_array<RenderObjectData>&,
                          const ForwardRenderOptions& options)
{
    if (options.clearsTarget)
        context.m_Camera.Clear();
}
