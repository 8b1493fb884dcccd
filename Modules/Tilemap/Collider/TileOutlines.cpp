#include "Modules/Tilemap/Collider/TileOutlines.h"

#include "Modules/Physics2D/Colliders/CompositePaths2D.h"
#include "Modules/Physics2D/Colliders/PathDecomposition2D.h"
#include "Runtime/Sprites/Sprite.h"

/// The outline of a cell around its centre.
static PathList2D GetCellOutline(const GridCells& cells)
{
    const Vector3f center = cells.GetPlaceInCell(cells.GetCellCenter());
    PathList2D paths(kMemPhysics2D);
    Path2D& path = paths.emplace_back(kMemPhysics2D);
    for (const Vector3f& corner : cells.GetCellShape())
    {
        const Vector3f point = SwizzleGridVector(cells.swizzle, Scale(corner, cells.cellSize)) - center;
        path.emplace_back(point.x, point.y);
    }
    return paths;
}

static PathList2D GetSpriteOutline(const Sprite& sprite)
{
    PathList2D paths(sprite.GetPhysicsShapes(), kMemPhysics2D);
    constexpr int32_t kAsStored = -1; // keeps the sprite's own extrusion
    if (paths.empty())
        sprite.GeneratePhysicsShape(Sprite::kPhysicsAlphaTolerance, true, paths, kAsStored, Sprite::kPhysicsDetail);
    return paths;
}

int32_t TileOutlines::Find(const Tilemap& tilemap, const Tile& tile, float extrusion)
{
    const bool isSprite = tile.GetColliderType() == kTileSpriteCollides;
    const PPtr<Sprite> reference = tilemap.GetTiles().GetCollidingSprite(&tile);
    const int32_t key = isSprite ? reference.GetInstanceID() : kCell;
    if (isSprite ? key == 0 : tile.GetColliderType() != kTileCellCollides || !tilemap.GetGrid())
        return kNothing;
    if (m_Outlines.contains(key))
        return key;
    const Sprite* sprite = reference;
    if (isSprite && !sprite)
        return kNothing;
    PathList2D paths = isSprite ? GetSpriteOutline(*sprite) : GetCellOutline(tilemap.GetCells());
    if (extrusion > 0)
    {
        IntPathList2D grown = ToIntPaths(paths, Matrix4x4f::identity, Vector2f::kZero);
        GrowIntPaths(grown, extrusion);
        ToPaths(grown, Vector2f::kZero, paths);
    }
    m_Outlines.insert(key, std::move(paths));
    return key;
}

const PathList2D& TileOutlines::GetPieces(int32_t outline, bool useDelaunay)
{
    const auto [entry, isNew] = m_Pieces.insert(outline, PathList2D(kMemPhysics2D));
    if (isNew)
        DecomposePaths(Get(outline), {}, useDelaunay, entry->second);
    return entry->second;
}

void TileOutlines::Clear()
{
    m_Outlines.clear();
    m_Pieces.clear();
}

void TileOutlines::ClearCell()
{
    m_Outlines.erase(kCell);
    m_Pieces.erase(kCell);
}
