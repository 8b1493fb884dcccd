#pragma once

#include "Host/Application.h"

/// The player with a window.
class PlayerApplication final : public Host::Application
{
public:
    using Application::Application;

    /// Whether somebody can play: not while the window is miniaturized.
    bool IsActive() const override;
};

/// Runs the game in a window, until it ends the process. Without a display server that is at once, with exit code 1.
void RunPlayerApplication(int argumentCount, const char* const* arguments);
