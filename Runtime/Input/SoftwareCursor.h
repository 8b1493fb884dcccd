#pragma once

#include <cstdint>

/// The pointer over the game, when scripts have the player draw it rather than the system.
void DrawSoftwareCursor(int32_t display);
