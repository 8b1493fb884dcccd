#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

/// Further displays, for a game that shows something else on each. The main one is 0; Screen::GetDisplayLayout tells
/// how many there are.
///
///     Display::Activate(1);
///     mapCamera->SetTargetDisplay(1);
struct Display
{
    /// Opens a window that covers the display, for as long as the game runs.
    static void Activate(int32_t display)
    {
        constexpr int32_t kOwnSize = 0;
        CallEngine<"QuarnEngine.Display::ActivateDisplayImpl_Injected">(intptr_t(display), kOwnSize, kOwnSize,
                                                                        RefreshRate());
    }
    static bool IsActive(int32_t display)
    {
        return CallEngine<"QuarnEngine.Display::GetActiveImpl", bool>(intptr_t(display));
    }
    /// Finds the place of Input::GetMousePosition on its display: z is the display, x and y are pixels from its lower
    /// left corner.
    static Vector3 RelativeMouseAt(const Vector3& mouse)
    {
        int32_t x = 0, y = 0;
        const int32_t display =
            CallEngine<"QuarnEngine.Display::RelativeMouseAtImpl", int32_t>(int32_t(mouse.x), int32_t(mouse.y), &x, &y);
        return {float(x), float(y), float(display)};
    }
};

} // namespace QuarnEngine
