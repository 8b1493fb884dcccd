#pragma once

#include "Modules/GlobalIllumination/Systems/GITextures.h"

class Object;
class Texture2D;

// Pictures of global illumination over that of the present camera. Without the shaders for them nothing is drawn. Main
// thread only.

/// The edges of a renderer's or a terrain's box, in the world.
void DrawGIDebugWireBox(Object& object);

/// Draws the texture into the lower left corner, with a border. 1 fills the target, 0 shows the texture as large as it
/// is. Terrains also show where their triangles lie.
void DrawGIDebugTexture(Texture2D& texture, const Object& object, GITextureType type, float scale);
