#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Rectf.h"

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

protected:
    Rectf m_Rect{0, 0, 0, 0};
    float m_PixelsToUnits = 100;
    AABB m_Bounds = AABB::kZero;
};
