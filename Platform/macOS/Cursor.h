#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>

class Texture2D;

enum CursorMode : int32_t
{
    kCursorAuto,          ///< drawn by the system where it can
    kCursorForceSoftware, ///< drawn by the player
};

/// The hotspot counts from the texture's upper left corner. Without a texture it is the default cursor again.
inline void SetCursor(Texture2D* texture, Vector2f hotspot, CursorMode mode)
{
    // Provisional: as below.
}

/// What the cursor looks like unless scripts say otherwise. Without a texture it is the system's arrow.
inline void SetDefaultCursor(Texture2D* texture, Vector2f hotspot)
{
    // Provisional: textures have no pixels yet, so the cursor stays the arrow.
}
