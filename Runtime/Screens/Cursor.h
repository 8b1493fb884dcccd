#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>

class Texture2D;

// The look of the pointer over the game. A cursor is made once for each texture, and kept until its pixels change. Main
// thread only.

enum CursorMode : int32_t
{
    kCursorAuto,          ///< drawn by the system
    kCursorForceSoftware, ///< drawn by the player, while the system's is invisible
};

/// The hotspot counts from the texture's upper left corner, and may lie outside. Without a texture, the default cursor
/// comes back.
void SetCursor(Texture2D* texture, Vector2f hotspot, CursorMode mode);

/// Sets what the cursor looks like unless scripts say otherwise. Without a texture, it is the system's arrow.
void SetDefaultCursor(Texture2D* texture, Vector2f hotspot);

/// The cursor that the player has to draw. Null while the system does it.
Texture2D* GetSoftwareCursorTexture();
Vector2f GetCurrentCursorHotspot();

/// Call it before the desktop goes.
void ReleaseCursorRegistry();
