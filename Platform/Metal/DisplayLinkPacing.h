#pragma once

#include <cstdint>

// Frames go at the pace of the screen. Whenever it shows a new picture, the windows' finished frames are copied there,
// and with vertical sync the main thread may begin another one: see FramesInFlightSemaphore.

// The first is called with the first window's surface, the second after the last one's
void CreateDisplayLink();
void DestroyDisplayLink();
/// The window is on another display.
void UpdateDisplayLinkDisplay();

/// How many of the screen's pictures each frame stays, as the quality settings say. 0: frames don't wait.
void SetDisplayLinkInterval(int32_t interval);

/// Whether the screen gives a frame's count back when it shows it. Else the GPU must, when it has drawn it.
bool IsPacedByDisplayLink();
/// Waits until another frame may begin, which then hears what the user did meanwhile. False when the screen doesn't
/// pace them, or hasn't got this one: it keeps time by itself.
bool WaitForDisplayLink();
/// Call it for each frame that the GPU is about to get.
void AddPendingDisplayLinkSignal();
/// The GPU is done with one of these frames. Any thread may tell.
void NoteDisplayLinkFrameDrawn();

/// When a frame was last given back, in seconds since start-up.
double GetLastDisplayLinkSignal();
/// Seconds between two of the screen's pictures.
double GetDisplayLinkRefreshPeriod();

/// Called whenever the screen shows a new picture.
void OnDisplayRefresh();
