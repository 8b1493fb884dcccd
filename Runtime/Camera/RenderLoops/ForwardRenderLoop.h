#pragma once

#include "Runtime/Camera/RenderLoopContext.h"

/// How one run of the forward loop goes.
struct ForwardRenderOptions
{
    bool isOpaque;                  ///< near objects go first, and receive shadows
    bool batchesDynamically = true; ///< where the project allows it
    bool clearsTarget = false;      ///< after the shadow maps are drawn
    uint32_t setupFlags = 0;        ///< CameraRenderFlags with which the camera is set up again after shadow maps
};

/// Draws objects by their lights: each with its main lights at once, then again for every further light.
///
///     RunForwardRenderLoop(context, context.m_OpaqueObjects, {.isOpaque = true, .clearsTarget = true});
///
/// Main thread; render jobs do the drawing.
void RunForwardRenderLoop(RenderLoopContext& context, const dynamic_array<RenderObjectData>& objects,
                          const ForwardRenderOptions& options);
