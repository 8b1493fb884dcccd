#pragma once

#include <cstdint>

/// Draws the pointer over the game, when scripts have the player draw it rather than the system.
void DrawSoftwareCursor(int32_t display);
