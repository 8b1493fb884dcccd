#pragma once

#include "Host/Window.h"

/// Where the game is seen: it fills the window. What the user does there goes to the application's delegate, and what
/// is typed also to the immediate-mode GUI.
// Provisional: no graphics device draws into it yet, and the text that an input method is composing is not shown.
class PlayerWindowView final : public Host::View
{
protected:
    void Draw() override;
    void HandleEvent(const Host::Event& event) override;
    void SizeChanged() override;
    void LiveResizeChanged(bool isResizing) override;
};
