#pragma once

#include <cstdint>

// Frames go at the pace of the screen. Whenever it shows a new picture, the windows' finished frames are copied there,
// and with vertical sync the main thread may begin another one: see FramesInFlightSemaphore.

// Called with the first window's surface, and after the last one's.
void CreateDisplayLink();
void DestroyDisplayLink();
/// Call it when the window has moved to another display.
void UpdateDisplayLinkDisplay();

/// Sets for how many of the screen's pictures each frame stays, as the quality settings say. With 0, frames don't wait.
void SetDisplayLinkInterval(int32_t interval);

/// Whether the screen gives a frame's count back when it shows the frame. Otherwise the GPU does so when it has drawn
/// it.
bool IsPacedByDisplayLink();
/// Waits until another frame may begin, so that it gets the latest input. Returns false if the screen doesn't pace the
/// frames, or if this one isn't drawn: then the frame keeps the time by itself.
bool WaitForDisplayLink();
/// Call it for each frame that the GPU is about to get.
void AddPendingDisplayLinkSignal();
/// Call it when the GPU is done with one of these frames. Any thread.
void NoteDisplayLinkFrameDrawn();

/// When a frame was last given back, in seconds since start-up.
double GetLastDisplayLinkSignal();
/// Seconds between two of the screen's pictures.
double GetDisplayLinkRefreshPeriod();

/// Called whenever the screen shows a new picture.
void OnDisplayRefresh();
