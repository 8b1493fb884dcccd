#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Colliders/SpriteTilingLink.h"
#include "Runtime/Sprites/Polygon2D.h"

/// Covers the area that closed paths enclose. Where they overlap, there is a hole. It can follow a tiled sprite.
class PolygonCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(PolygonCollider2D, Collider2D, 60)
    DECLARE_OBJECT_TRANSFER()

public:
    PolygonCollider2D(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;

    const Polygon2D& GetPolygon() const { return m_Polygon; }
    /// Changes the paths. Points that are nowhere go to the origin.
    template <class Function>
    void Edit(const Function& change)
    {
        change(m_Polygon);
        PathsChanged();
    }
    void CreatePrimitive(int32_t sides, const Vector2f& scale, const Vector2f& offset, bool refresh);
    bool GetUseDelaunayMesh() const { return m_UseDelaunayMesh; }
    void SetUseDelaunayMesh(bool use); ///< fewer long and thin pieces
    bool GetAutoTiling() const { return m_Tiling.GetAutoTiling(); }
    void SetAutoTiling(bool automatic);

    bool IsCompositeCapable() const override { return true; }

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;
    IntPathList2D PrepareCompositePaths(const Matrix4x4f& shapeSpace) override;

private:
    void PathsChanged();
    void TakeFirstPath(Polygon2D* polygon);
    bool HasFirstPath();
    PathList2D GetTiledPaths() const;

    Polygon2D m_Polygon;
    SpriteTilingLink m_Tiling;
    bool m_UseDelaunayMesh = false;
};
