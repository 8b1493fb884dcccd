#pragma once

#include <cstdint>

class GfxDevice;
class RenderTexture;

// On OpenGL a frame begins with what the screen has shown before, and cameras clear only what they fill. Around them,
// and on displays without one, earlier pictures and traces of menus would be seen. Such displays are cleared between
// two frames, so that what scripts draw before the cameras stays; only one that was filled until then is cleared when
// its cameras begin.
//
//     BeginDisplay(display);
//     ...                    // cameras
//     BeginOverlay();        // whoever draws above them says so
//     ...
//     EndDisplay();
//     ...                    // the frame is shown
//     ClearUncoveredDisplays(device);
//
// A display without a camera on which nobody else draws keeps its last picture.

void BeginDisplay(int32_t display);
void BeginOverlay();
void EndDisplay();
void ClearUncoveredDisplays(GfxDevice& device);
/// Called before a frame's displays are drawn once more. All devices need it.
void ClearUncoveredDisplaysForRedraw(GfxDevice& device);

/// Whether a camera draws on the display.
bool HasCamera(int32_t display);

// Textures of headsets hold what an earlier frame has shown, too, on all devices. Their owner clears them when a frame
// begins, if it needs that.

/// Whether cameras clear only a part of what the eyes see.
bool HasUncoveredEyes();
/// Clears the whole texture, and its depth. The present target stays.
void ClearEyeTexture(RenderTexture* texture);
