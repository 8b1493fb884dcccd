#pragma once

#include "Modules/GlobalIllumination/Systems/GITextures.h"

class Object;
class Texture2D;

// These draw pictures of global illumination over that of the present camera. They draw nothing if their shaders are
// missing. Main thread only.

/// Draws the edges of the box around a renderer or a terrain, in the world.
void DrawGIDebugWireBox(Object& object);

/// Draws the texture into the lower left corner, with a border. A scale of 1 fills the target, and 0 shows the texture
/// in its own size. Terrains also show where their triangles lie.
void DrawGIDebugTexture(Texture2D& texture, const Object& object, GITextureType type, float scale);
