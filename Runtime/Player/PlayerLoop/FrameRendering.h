#pragma once

#include <cstdint>

// How the cameras' pictures come to the screen. A frame is drawn at its end. The graphics device tells whether it is
// shown right then, or only when the next frame begins; the first one is shown at once in any case.

/// Draws what the cameras of all displays see, and what lies above it.
void PlayerRenderFrame();
/// Does the same for one display, within a frame.
void RenderDisplay(int32_t display);
/// Draws what canvases and the UI toolkit show above a display's cameras. Render pipelines of the game's own may ask
/// for it.
void RenderUIOverlays(int32_t display);

/// Lets scripts run that wait for the end of the frame.
void PlayerEndOfFrame();

void PresentBeforeUpdate();
void PresentAfterDraw();

/// Cleared once the first frame has been shown.
inline bool s_PresentAfterDrawPending = true;
inline bool GetPresentAfterDrawPending()
{
    return s_PresentAfterDrawPending;
}
inline void SetPresentAfterDrawPending(bool pending)
{
    s_PresentAfterDrawPending = pending;
}

/// Set while a frame is drawn but not yet shown.
inline bool s_FrameAwaitingPresent = true;
inline bool GetFrameAwaitingPresent()
{
    return s_FrameAwaitingPresent;
}
inline void SetFrameAwaitingPresent(bool awaiting)
{
    s_FrameAwaitingPresent = awaiting;
}
