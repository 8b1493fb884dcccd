#pragma once

/// All renderers, as culling and drawing see them. Main thread only.
// Provisional: no renderer enters it.
class RendererScene
{
public:
    /// Tells those that no camera has seen since the last time.
    void NotifyInvisible() {}
    /// Draws that scripts asked for, for one frame.
    void ClearIntermediateRenderers() {}
};

inline RendererScene& GetRendererScene()
{
    static RendererScene s_Scene;
    return s_Scene;
}
