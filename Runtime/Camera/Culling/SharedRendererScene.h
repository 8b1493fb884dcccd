#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GfxDevice/SharedObject.h"

/// What one cull has found, for those who draw it: jobs may read it long after the cull and the renderers have gone.
///
///     SharedObjectRef<SharedRendererScene> scene(&cull.GetOrCreateSharedRendererScene());
///
/// Written while it is made, on the main thread; then everybody reads.
// Provisional: lights, probes and sorting groups are missing.
class SharedRendererScene final : public SharedObject
{
public:
    explicit SharedRendererScene(MemLabelId label) : SharedObject(label), renderNodes(label), commandBufferNodes(label) {}

    RenderNodeQueue renderNodes;        ///< the visible renderers, and projectors
    RenderNodeQueue commandBufferNodes; ///< of what command buffers draw meanwhile
};
