#pragma once

#include "Runtime/Math/Vector2f.h"

class Texture2D;

/// What the cursor looks like unless scripts say otherwise. Without a texture it is the system's arrow.
inline void SetDefaultCursor(Texture2D* texture, Vector2f hotspot)
{
    // Provisional: textures have no pixels yet, so the cursor stays the arrow.
}
