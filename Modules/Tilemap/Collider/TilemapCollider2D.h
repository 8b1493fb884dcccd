#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Tilemap/Collider/TileOutlines.h"
#include "Modules/Tilemap/TilemapMessages.h"

/// Gives the tiles of the Tilemap beside it their shapes.
///
/// Changes wait for the end of the frame. Then only the changed cells get new shapes, unless there are too many of
/// them. For a composite, the map's outline is merged in squares of cells, on several threads, and only those with
/// changes are merged again.
class TilemapCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(TilemapCollider2D, Collider2D, 19719996)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider2D::Collider2D;
    static void InitializeClass();

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void LateUpdate() override { ProcessTilemapChanges(); }
    void AddToManager() override;
    void RemoveFromManager() override;
    bool IsCompositeCapable() const override { return true; }

    bool GetUseDelaunayMesh() const { return m_UseDelaunayMesh; }
    void SetUseDelaunayMesh(bool use);
    uint32_t GetMaximumTileChangeCount() const { return m_MaximumTileChangeCount; }
    void SetMaximumTileChangeCount(uint32_t count);
    float GetExtrusionFactor() const { return m_ExtrusionFactor; }
    void SetExtrusionFactor(float factor); ///< the distance by which tiles grow, so that no gaps are left

    bool HasTilemapChanges() const { return m_IsDirty || !m_ChangedCells.empty(); }
    void ProcessTilemapChanges();

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;
    IntPathList2D PrepareCompositePaths(const Matrix4x4f& shapeSpace) override;

private:
    /// Everything that the shapes of a tile depend on.
    struct TileShape
    {
        using bitwise_movable = TileShape;
        bool operator==(const TileShape& other) const;

        TileColliderType type = kTileNeverCollides;
        int32_t sprite = 0;
        Matrix4x4f matrix = Matrix4x4f::identity;
    };
    /// A square of cells whose outlines are merged.
    struct Square
    {
        using bitwise_movable = Square;
        IntPathList2D paths{kMemPhysics2D};
        bool isDirty = true;
    };
    class Placement;
    struct SquareWork;

    const Tilemap* GetTilemap() const;
    TileShape GetTileShape(const int3_storage& cell) const;
    void TilemapChanged(int32_t changes);
    void TileWillChange(const TileChangeRecord& record);
    void TileChanged(const TileChangeRecord& record);
    void AddTileShapes(const Placement& placement, const int3_storage& cell, const Tile& tile, PreparedShapes2D& shapes,
                       dynamic_array<int3_storage>& cells);
    int32_t FindOutline(const Tile& tile);
    void ReplaceChangedTiles();
    void FindDirtySquares(const Matrix4x4f& shapeSpace);
    void MergeDirtySquares(const Placement& placement);
    void Forget();

    uint32_t m_MaximumTileChangeCount = 1000;
    float m_ExtrusionFactor = 0;
    bool m_UseDelaunayMesh = false;

    BehaviourListNode m_LateUpdateNode{this};
    TileOutlines m_Outlines;
    dynamic_array<int3_storage> m_ShapeCells{kMemPhysics2D}; // the cell of each shape
    CellMap<TileShape> m_ChangedCells{kMemPhysics2D};        // with what their shapes depended on before
    bool m_IsDirty = false;                                  // all shapes have to be rebuilt
    CellMap<Square> m_Squares{kMemPhysics2D};                // merged outlines, for a composite
    Matrix4x4f m_SquareSpace = Matrix4x4f::identity;
    Vector2f m_SquareOffset = Vector2f::kZero;
};
