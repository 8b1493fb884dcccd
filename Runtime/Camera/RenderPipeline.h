#pragma once

#include "Runtime/Core/DynamicArray.h"

class Camera;

// Games may bring a render pipeline of their own, written in scripts, in the place of the engine's. Its asset is a
// scriptable object: see GraphicsSettings::GetCurrentRenderPipeline.

// Provisional: the engine cannot run one.
inline bool IsScriptableRenderPipelineActive()
{
    return false;
}
/// Has the pipeline draw what the cameras see.
inline void ExecuteScriptableRenderLoop(const dynamic_array<Camera*>& cameras) {}

/// Scripts change to another pipeline when the asset is another one. Before each rendering.
void CallHandleRenderPipelineChange();
