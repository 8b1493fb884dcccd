#pragma once

#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Sprites/SpriteRenderData.h"

class ShaderPropertySheet;
class Sprite;

/// All that it takes to draw a sprite shape: its triangles in parts, each with a texture of its own. A job writes one,
/// then it belongs to the renderer, and to the render nodes that draw it. New triangles go into a new one.
class SpriteShapeRenderData final : public SharedObject
{
public:
    SpriteShapeRenderData() : SharedObject(kMemSprites) {}
    ~SpriteShapeRenderData() override { ReleaseProperties(); }

    void ReleaseProperties();

    SpriteRenderData triangles;
    // One for each part of the triangles, which shows the sprite's texture. The inside comes first, and has no sprite.
    dynamic_array<PPtr<Sprite>> sprites{kMemSprites};
    dynamic_array<ShaderPropertySheet*> properties{kMemSprites}; ///< references
    bool hasFill = false;
    AABB bounds = AABB::kZero;
};
