#pragma once

#include <cstdint>

class Camera;

/// A function that does nothing until somebody sets it.
template <class... Arguments>
class PlayerLoopHook
{
public:
    PlayerLoopHook& operator=(void (*function)(Arguments...))
    {
        m_Function = function;
        return *this;
    }
    void operator()(Arguments... arguments) const
    {
        if (m_Function)
            m_Function(arguments...);
    }

private:
    void (*m_Function)(Arguments...) = nullptr;
};

/// Where modules take part in a frame besides the steps of their own. A module sets its functions when it starts:
///
///     g_PlayerLoopHooks.xrEndOfFrame = &EndXRFrame;
///
/// Null takes one away. Main thread only.
struct PlayerLoopHooks
{
    // UI canvases
    PlayerLoopHook<> updateCanvasRectTransforms;
    PlayerLoopHook<> updateCanvasRectTransformsForStandalone; ///< when scripts have a camera render by itself
    PlayerLoopHook<> alignCameraCanvases;
    PlayerLoopHook<> willRenderCanvases;
    PlayerLoopHook<Camera&> emitCanvasGeometryForCamera;
    PlayerLoopHook<> emitOffscreenCanvasGeometry;
    PlayerLoopHook<> emitOnscreenCanvasGeometry;
    PlayerLoopHook<uint32_t> renderCanvasOverlays; ///< of a display

    // UI toolkit
    PlayerLoopHook<uint32_t, uint32_t> emitUIToolkitGeometry; ///< of a display, which is on the screen or not
    PlayerLoopHook<> renderUIToolkitOverlays;
    PlayerLoopHook<> renderUIToolkitOffscreen; ///< in frames without a window

    PlayerLoopHook<uint32_t> renderImmediateGUI; ///< of a display
    PlayerLoopHook<> cleanupCachedText;

    // The frame's scripts are through, and rendering begins.
    PlayerLoopHook<> xrFrameStarted;
    PlayerLoopHook<> inputBeforeRender;
    PlayerLoopHook<> beforeRender;

    PlayerLoopHook<> xrEndOfFrame;
    PlayerLoopHook<> xrAfterPresent;
};
inline PlayerLoopHooks g_PlayerLoopHooks;

/// Before anything renders: a frame, or a camera that scripts have render by itself.
inline void UpdateCanvasesForRendering(bool isStandalone)
{
    if (isStandalone)
        g_PlayerLoopHooks.updateCanvasRectTransformsForStandalone();
    else
        g_PlayerLoopHooks.updateCanvasRectTransforms();
    g_PlayerLoopHooks.alignCameraCanvases();
    g_PlayerLoopHooks.willRenderCanvases();
}
inline void EmitCanvasGeometry()
{
    g_PlayerLoopHooks.emitOffscreenCanvasGeometry();
    g_PlayerLoopHooks.emitOnscreenCanvasGeometry();
}
