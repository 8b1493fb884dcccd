#include "Modules/Tilemap/Collider/TilemapCollider2D.h"

#include "Modules/Physics2D/Colliders/PathDecomposition2D.h"
#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/Sprite.h"

#include <cstdlib>

REGISTER_NATIVE_CLASS(TilemapCollider2D, "Tilemap", {.initialize = &TilemapCollider2D::InitializeClass})

void TilemapCollider2D::InitializeClass()
{
    GetMessageHandler().Register<TilemapCollider2D, &TilemapCollider2D::TilemapChanged>(kOnTilemapChanged);
    RegisterTileMessage<TilemapCollider2D, &TilemapCollider2D::TileWillChange>(kOnTilemapTilePreChange);
    RegisterTileMessage<TilemapCollider2D, &TilemapCollider2D::TileChanged>(kOnTilemapTileChanged);
}

template <class TransferFunction>
void TilemapCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_MaximumTileChangeCount, "m_MaximumTileChangeCount", kMetaNotAnimatable);
    transfer.Transfer(m_ExtrusionFactor, "m_ExtrusionFactor", kMetaNotAnimatable);
    transfer.Transfer(m_UseDelaunayMesh, "m_UseDelaunayMesh", kMetaNotAnimatable);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(TilemapCollider2D)

void TilemapCollider2D::AwakeFromLoad(AwakeFromLoadMode mode)
{
    if (mode == kAwakeDefault) // others may have taken the place of its sprites
    {
        m_Outlines.Clear();
        m_Squares.clear();
    }
    Super::AwakeFromLoad(mode);
}

void TilemapCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_ExtrusionFactor = m_ExtrusionFactor > 0 ? m_ExtrusionFactor : 0;
}

void TilemapCollider2D::Reset()
{
    Super::Reset();
    m_MaximumTileChangeCount = 1000;
    m_ExtrusionFactor = 0;
    m_UseDelaunayMesh = false;
    m_Outlines.Clear();
}

void TilemapCollider2D::AddToManager()
{
    constexpr int32_t kBeforeScripts = -1;
    Super::AddToManager();
    GetLateBehaviourManager().AddBehaviour(m_LateUpdateNode, kBeforeScripts);
}

void TilemapCollider2D::RemoveFromManager()
{
    GetLateBehaviourManager().RemoveBehaviour(m_LateUpdateNode);
    Super::RemoveFromManager();
}

const Tilemap* TilemapCollider2D::GetTilemap() const
{
    return GetGameObjectPtr() ? GetGameObject().GetComponent<Tilemap>() : nullptr;
}

void TilemapCollider2D::SetUseDelaunayMesh(bool use)
{
    if (use == m_UseDelaunayMesh)
        return;
    m_UseDelaunayMesh = use;
    ReportObjectChanged(this);
    m_Outlines.ClearPieces();
    RecreateShapes();
}

void TilemapCollider2D::SetMaximumTileChangeCount(uint32_t count)
{
    m_MaximumTileChangeCount = count;
    ReportObjectChanged(this);
}

void TilemapCollider2D::SetExtrusionFactor(float factor)
{
    if (factor == m_ExtrusionFactor)
        return;
    m_ExtrusionFactor = factor;
    ReportObjectChanged(this);
    m_Outlines.Clear();
    m_Squares.clear();
    RecreateShapes();
}

// --- Changes of the map ---

bool TilemapCollider2D::TileShape::operator==(const TileShape& other) const
{
    return type == other.type && sprite == other.sprite && AreSameTileValues(matrix, other.matrix);
}

TilemapCollider2D::TileShape TilemapCollider2D::GetTileShape(const int3_storage& cell) const
{
    const TileStorage& tiles = GetTilemap()->GetTiles();
    const Tile* tile = tiles.Find(cell);
    if (!tile || tile->matrix == Tile::kNone16 || tile->GetColliderType() == kTileNeverCollides)
        return {};
    const bool isSprite = tile->GetColliderType() == kTileSpriteCollides;
    return {tile->GetColliderType(), isSprite ? tiles.GetCollidingSprite(tile).GetInstanceID() : 0,
            tiles.GetMatrix(tile)};
}

void TilemapCollider2D::TilemapChanged(int32_t changes)
{
    m_IsDirty |= (changes & kTilemapGeometryChanged) != 0;
}

void TilemapCollider2D::TileWillChange(const TileChangeRecord& record)
{
    if (record.changes & kTileShapeChanges)
        m_ChangedCells.Insert(record.cell, GetTileShape(record.cell));
}

void TilemapCollider2D::TileChanged(const TileChangeRecord& record)
{
    const TileShape* before = m_ChangedCells.Find(record.cell);
    if (before && *before == GetTileShape(record.cell))
        m_ChangedCells.Erase(record.cell);
}

void TilemapCollider2D::ProcessTilemapChanges()
{
    if (!HasTilemapChanges() || !IsActiveAndEnabled() || !GetPhysicsScene())
        return;
    // Without shapes, nothing tells when the collider comes to another body.
    if (m_IsDirty || m_ChangedCells.size() > m_MaximumTileChangeCount || IsUsedByComposite() || GetShapes().empty())
        RecreateShapes();
    else
        ReplaceChangedTiles();
}

void TilemapCollider2D::Forget()
{
    if (std::exchange(m_IsDirty, false))
        m_Outlines.ClearCell();
    m_ChangedCells.clear();
    m_ShapeCells.clear();
}

// --- Shapes ---

/// Places the shape of a tile on the body.
class TilemapCollider2D::Placement
{
public:
    Placement(const Tilemap& tilemap, const Matrix4x4f& shapeSpace, const Vector2f& offset)
        : m_Tilemap(tilemap), m_ShapeSpace(shapeSpace), m_Anchor(tilemap.GetLocalTileAnchor())
    {
        m_ShapeSpace.Get(0, 3) += offset.x;
        m_ShapeSpace.Get(1, 3) += offset.y;
    }

    Matrix4x4f GetMatrix(const int3_storage& cell, const Tile& tile) const
    {
        Matrix4x4f matrix = m_Tilemap.GetTiles().GetMatrix(&tile);
        const Vector3f place = m_Tilemap.GetCells().CellToLocal(cell) + m_Anchor;
        for (int axis = 0; axis < 3; ++axis)
            matrix.Get(axis, 3) += place[axis];
        return m_ShapeSpace * matrix;
    }

private:
    const Tilemap& m_Tilemap;
    Matrix4x4f m_ShapeSpace;
    const Vector3f m_Anchor;
};

/// A tile that nothing is known of yet has none.
int32_t TilemapCollider2D::FindOutline(const Tile& tile)
{
    return tile.matrix != Tile::kNone16 ? m_Outlines.Find(*GetTilemap(), tile, m_ExtrusionFactor)
                                        : TileOutlines::kNothing;
}

void TilemapCollider2D::AddTileShapes(const Placement& placement, const int3_storage& cell, const Tile& tile,
                                      PreparedShapes2D& shapes, dynamic_array<int3_storage>& cells)
{
    const int32_t outline = FindOutline(tile);
    if (outline == TileOutlines::kNothing)
        return;
    AddConvexShapes(m_Outlines.GetPieces(outline, m_UseDelaunayMesh), {.transform = placement.GetMatrix(cell, tile)},
                    shapes);
    cells.resize(shapes.GetCount(), cell);
}

bool TilemapCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    Forget();
    m_Squares.clear();
    const Tilemap* tilemap = GetTilemap();
    if (!tilemap)
        return false;
    const Placement placement(*tilemap, shapeSpace, GetOffset());
    for (const auto& [cell, tile] : tilemap->GetTiles().tiles)
        AddTileShapes(placement, cell, tile, shapes, m_ShapeCells);
    return !shapes.IsEmpty();
}

void TilemapCollider2D::ReplaceChangedTiles()
{
    dynamic_array<size_t> removed(kMemTempAlloc);
    size_t count = 0;
    for (size_t i = 0; i < m_ShapeCells.size(); ++i)
        if (m_ChangedCells.Contains(m_ShapeCells[i]))
            removed.push_back(i);
        else
            m_ShapeCells[count++] = m_ShapeCells[i];
    m_ShapeCells.resize(count);

    const Tilemap& tilemap = *GetTilemap();
    const Placement placement(tilemap, GetShapeSpace(), GetOffset());
    PreparedShapes2D added(GetPhysicsScene()->GetWorld()->GetBlockAllocator());
    dynamic_array<int3_storage> addedCells(kMemTempAlloc);
    for (const auto& [cell, before] : m_ChangedCells)
        if (const Tile* tile = tilemap.GetTiles().Find(cell))
            AddTileShapes(placement, cell, *tile, added, addedCells);
    ReplaceShapes(removed, added);
    m_ShapeCells.insert(m_ShapeCells.end(), addedCells.begin(), addedCells.end());
    m_ChangedCells.clear();
}

// --- For composites ---

static constexpr int32_t kSquareBits = 4; // of 16 x 16 cells

static int3_storage GetSquare(const int3_storage& cell)
{
    return {cell.x >> kSquareBits, cell.y >> kSquareBits, 0};
}

/// Puts corners that should be one point into one place: they are rounded, the more the farther out they lie. What that
/// leaves between tiles would be gaps and slivers, and closing those takes most of the time.
static void SnapCorners(IntPath2D& path)
{
    constexpr int64_t kNear = 32 * int64_t(kIntsPerUnit), kStep = 100, kFarStep = 1000;
    const auto snap = [](int64_t place)
    {
        const int64_t step = std::abs(place) < kNear ? kStep : kFarStep;
        return (place + (place < 0 ? -step : step) / 2) / step * step;
    };
    for (IntPoint2D& corner : path)
        corner = {snap(corner.X), snap(corner.Y)};
}

/// A square whose outline is merged again. Jobs look at nothing else, except for the outlines themselves.
struct TilemapCollider2D::SquareWork
{
    void Merge(const TileOutlines& outlines)
    {
        IntPathList2D placed(kMemTempJobAlloc);
        for (const auto& [outline, placement] : tiles)
            for (IntPath2D& path : ToIntPaths(outlines.Get(outline), placement, Vector2f::kZero))
            {
                SnapCorners(path);
                placed.push_back(std::move(path));
            }
        const IntPathList2D* const lists[] = {&placed};
        paths = UniteIntPaths(lists, kFillNonZero);
    }

    int3_storage square;
    dynamic_array<std::pair<int32_t, Matrix4x4f>> tiles{kMemTempJobAlloc};
    IntPathList2D paths{kMemPhysics2D};
};

void TilemapCollider2D::FindDirtySquares(const Matrix4x4f& shapeSpace)
{
    if (m_IsDirty || m_SquareSpace != shapeSpace || m_SquareOffset != GetOffset())
        m_Squares.clear();
    m_SquareSpace = shapeSpace;
    m_SquareOffset = GetOffset();
    if (m_Squares.empty())
    {
        int3_storage last = {INT32_MIN, 0, 0}; // none lies there
        for (const auto& [cell, tile] : GetTilemap()->GetTiles().tiles)
            if (const int3_storage square = GetSquare(cell); square != last)
                m_Squares[last = square].isDirty = true;
    }
    for (const auto& [cell, before] : m_ChangedCells)
        m_Squares[GetSquare(cell)].isDirty = true;
}

void TilemapCollider2D::MergeDirtySquares(const Placement& placement)
{
    const Tilemap& tilemap = *GetTilemap();
    const CellMap<Tile>& tiles = tilemap.GetTiles().tiles;
    dynamic_array<SquareWork> works(kMemTempAlloc);
    for (const auto& [square, state] : m_Squares)
    {
        if (!state.isDirty)
            continue;
        SquareWork& work = works.emplace_back();
        work.square = square;
        const int32_t firstX = square.x << kSquareBits, firstY = square.y << kSquareBits;
        for (int32_t y = 0; y < 1 << kSquareBits; ++y)
            for (auto tile = tiles.GetLowerBound({firstX, firstY + y, INT32_MIN});
                 tile != tiles.end() && tile->cell.y == firstY + y && GetSquare(tile->cell) == square; ++tile)
            {
                const int32_t outline = FindOutline(tile->value);
                if (outline != TileOutlines::kNothing)
                    work.tiles.emplace_back(outline, placement.GetMatrix(tile->cell, tile->value));
            }
    }
    if (works.empty())
        return;
    ForEachJobBlock(works.size(), 1,
                    [&](size_t first, size_t end)
                    {
                        for (size_t i = first; i < end; ++i)
                            works[i].Merge(m_Outlines);
                    });
    for (SquareWork& work : works)
        m_Squares[work.square] = {std::move(work.paths), false};
}

IntPathList2D TilemapCollider2D::PrepareCompositePaths(const Matrix4x4f& shapeSpace)
{
    const Tilemap* tilemap = GetTilemap();
    if (!tilemap)
        return IntPathList2D(kMemPhysics2D);
    FindDirtySquares(shapeSpace);
    Forget();
    MergeDirtySquares(Placement(*tilemap, shapeSpace, GetOffset()));
    dynamic_array<const IntPathList2D*> lists(kMemTempAlloc);
    for (const auto& [square, state] : m_Squares)
        lists.push_back(&state.paths);
    return UniteIntPaths(lists, kFillNonZero);
}
