#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Rectf.h"

#include <cstdint>

class Material;
class Texture;

/// Draws a texture into a rectangle, as GUIs need it: y goes down, so that in pixels the height is negative. Without a
/// material there is one for this; pass -1 is all of them. A colour of 128 leaves the texture as it is.
// Provisional: there is no shader for it.
inline void DrawGUITexture(const Rectf& rect, const Texture& texture, ColorRGBA32 color, Material* material,
                           int32_t pass)
{
}
