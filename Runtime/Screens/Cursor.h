#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>

class Texture2D;

// What the pointer looks like over the game. A cursor is made once for each texture, and kept until its pixels change.
// Main thread only.

enum CursorMode : int32_t
{
    kCursorAuto,          ///< drawn by the system
    kCursorForceSoftware, ///< drawn by the player, while the system's is invisible
};

/// The hotspot counts from the texture's upper left corner, and may lie outside. Without a texture it is the default
/// cursor again.
void SetCursor(Texture2D* texture, Vector2f hotspot, CursorMode mode);

/// What the cursor looks like unless scripts say otherwise. Without a texture it is the system's arrow.
void SetDefaultCursor(Texture2D* texture, Vector2f hotspot);

/// What the player has to draw. Null while the system does it.
Texture2D* GetSoftwareCursorTexture();
Vector2f GetCurrentCursorHotspot();

/// Before the desktop goes.
void ReleaseCursorRegistry();
