#pragma once

#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Screens/DisplayServices.h"

/// The game's window on its way to another place. See ScreenManagerOSXStandalone::MoveMainWindow.
class MoveWindowOperation final : public AsyncOperation
{
public:
    using AsyncOperation::AsyncOperation;

    bool IsDone() const override { return isDone; }
    float GetProgress() const override { return isDone ? 1.0F : 0.0F; }

    bool isDone = false;
    bool hasLeftFullscreen = false; ///< and must go back to it
    WindowPosition position = {};   ///< of its upper left corner, from the display's, in pixels
    DisplayInfo display;
};

/// Where a window's upper left corner may lie so that the user can reach it. Rectangles begin with their upper left
/// corner; y grows downwards.
WindowPosition FitWindowToDisplays(const RectInt& window, const dynamic_array<RectInt>& displays);
