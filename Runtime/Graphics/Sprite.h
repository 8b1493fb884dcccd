#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Rectf.h"

struct SpriteRenderData
{
    PPtr<Texture2D> texture;
    DrawMeshData mesh; ///< in the sprite's own units. There may be nothing to draw.
};

/// A part of a texture, ready to be drawn in 2D.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class Sprite : public NamedObject
{
    DECLARE_NATIVE_CLASS(Sprite, NamedObject, 213)

public:
    using NamedObject::NamedObject;

    const Rectf& GetRect() const { return m_Rect; } ///< in pixels of the texture
    float GetPixelsToUnits() const { return m_PixelsToUnits; }
    const AABB& GetBounds() const { return m_Bounds; } ///< around the pivot
    const SpriteRenderData& GetRenderData() const { return m_RD; }
    /// Before it is drawn: brings its mesh up to date, and to the graphics device if wanted. False without a texture.
    bool RefreshRenderData(bool uploadBuffers) { return static_cast<Texture2D*>(m_RD.texture); }

protected:
    Rectf m_Rect{0, 0, 0, 0};
    float m_PixelsToUnits = 100;
    AABB m_Bounds = AABB::kZero;
    SpriteRenderData m_RD;
};
