#pragma once

// Games may bring a render pipeline of their own, written in scripts, in the place of the engine's.
//
// Provisional: the engine cannot run one.

inline bool IsScriptableRenderPipelineActive()
{
    return false;
}

/// Draws that scripts asked for, for single cameras and one frame.
inline void ClearAllCameraIntermediateRenderers() {}
