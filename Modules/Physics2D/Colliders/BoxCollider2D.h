#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Colliders/SpriteTilingLink.h"
#include "Runtime/Sprites/Polygon2D.h"

/// A rectangle, or one for each tile of a tiled sprite.
class BoxCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(BoxCollider2D, Collider2D, 61)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider2D::Collider2D;
    static void InitializeClass();

    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;

    const Vector2f& GetSize() const { return m_Size; }
    void SetSize(const Vector2f& size);
    float GetEdgeRadius() const { return m_EdgeRadius; } ///< rounds the corners, and adds to the size
    void SetEdgeRadius(float radius);
    bool GetAutoTiling() const { return m_Tiling.GetAutoTiling(); }
    void SetAutoTiling(bool automatic);

    bool IsCompositeCapable() const override { return true; }

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;
    IntPathList2D PrepareCompositePaths(const Matrix4x4f& shapeSpace) override;

private:
    void FitAround(Polygon2D* polygon);
    PathList2D PlaceBoxes(const Matrix4x4f& shapeSpace);

    SpriteTilingLink m_Tiling;
    Vector2f m_Size = Vector2f::kOne;
    float m_EdgeRadius = 0;
};
