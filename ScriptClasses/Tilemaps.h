#pragma once

#include "ScriptClasses/Events.h"
#include "ScriptClasses/Physics2D.h"
#include "ScriptClasses/Sprites.h"

#include <vector>

namespace QuarnEngine
{

enum class CellLayout : int32_t
{
    kRectangle,
    kHexagon,       ///< with a corner at the top. Swizzled by kYXZ, with a side
    kIsometric,     ///< cells twice as wide as high are usual
    kIsometricZAsY, ///< the same, and each z raises a cell by half its height
};

/// The axes of the grid's space along which the cells' x, y and z run.
enum class CellSwizzle : int32_t
{
    kXYZ,
    kXZY, ///< on the ground
    kYXZ,
    kYZX,
    kZXY,
    kZYX,
};

/// Knows where cells are: a Grid, and a Tilemap below it.
struct GridLayout : Behaviour
{
    GridLayout() {}

    /// The position is the corner of a rectangle, or the centre of a hexagon.
    Vector3 CellToWorld(const Vector3Int& cell)
    {
        return CallEngine<"QuarnEngine.GridLayout::CellToWorld_Injected", Vector3>(this, cell);
    }
    Vector3Int WorldToCell(const Vector3& position)
    {
        return CallEngine<"QuarnEngine.GridLayout::WorldToCell_Injected", Vector3Int>(this, position);
    }
    Vector3 GetCellCenterWorld(const Vector3Int& cell)
    {
        const auto center = CallEngine<"QuarnEngine.GridLayout::GetLayoutCellCenter_Injected", Vector3>(this);
        const Vector3 place = {float(cell.x) + center.x, float(cell.y) + center.y, float(cell.z)};
        return CallEngine<"QuarnEngine.GridLayout::LocalToWorld_Injected", Vector3>(
            this, CallEngine<"QuarnEngine.GridLayout::CellToLocalInterpolated_Injected", Vector3>(this, place));
    }
};

struct Grid : GridLayout
{
    Grid() {}

    void SetCellSize(const Vector3& size) { CallEngine<"QuarnEngine.Grid::set_cellSize_Injected">(this, size); }
    void SetCellGap(const Vector3& gap) { CallEngine<"QuarnEngine.Grid::set_cellGap_Injected">(this, gap); }
    void SetCellLayout(CellLayout layout) { CallEngine<"QuarnEngine.Grid::set_cellLayout">(this, layout); }
    void SetCellSwizzle(CellSwizzle swizzle) { CallEngine<"QuarnEngine.Grid::set_cellSwizzle">(this, swizzle); }
};

struct ITilemap;
struct Tilemap;

enum TileFlags : uint32_t
{
    kTileLockColor = 1,
    kTileLockTransform = 2,
    kTileKeepObject = 8,
};

enum class TileColliderType : uint32_t
{
    kNone,
    kSprite,
    kGrid,
};

/// The look of a cell. The numbers are the instance IDs of a sprite, and of a game object that the cell gets a copy of.
struct TileData
{
    int32_t sprite = 0;
    Color color = {1, 1, 1, 1};
    Matrix4x4 transform;
    int32_t gameObject = 0;
    uint32_t flags = 0;
    TileColliderType colliderType = TileColliderType::kNone;
};

struct TileAnimationData
{
    Array<Sprite*>* sprites = nullptr;
    float speed = 1;
    float startTime = 0;
    uint32_t flags = 0; ///< 1: once; 2: paused; 4: what collides changes, too
};

/// The parent of tiles: assets with a script that decides what their cells show.
///
///     struct Water : TileBase
///     {
///         void GetTileData(const Vector3Int& cell, ITilemap* tilemap, TileData& data) override { ... }
///     };
///     static const auto s_Water = Class<Water, TileBase>("Game.Water").Method("GetTileData", &Water::GetTileData);
///
/// The player calls only what a tile's class declares.
struct TileBase : ScriptableObject
{
    TileBase() {}

    /// Called when the tile comes or goes. It names the cells whose tiles want to know: its own, and perhaps those
    /// around.
    virtual void RefreshTile(const Vector3Int& cell, ITilemap* tilemap);
    virtual void GetTileData(const Vector3Int& cell, ITilemap* tilemap, TileData& data) {}
    virtual bool GetTileAnimationData(const Vector3Int& cell, ITilemap* tilemap, TileAnimationData& data)
    {
        return false;
    }
    /// Called when the tile is in its cell. So is the cell's game object, `instance`, if it has one.
    virtual bool StartUp(const Vector3Int& cell, ITilemap* tilemap, GameObject* instance) { return false; }
};

/// Shows the same sprite everywhere.
struct Tile : TileBase
{
    Tile() {}

    void GetTileData(const Vector3Int& cell, ITilemap* tilemap, TileData& data) override;

    Sprite* sprite = nullptr;
    Color color = {1, 1, 1, 1};
    Matrix4x4 transform;
    GameObject* gameObject = nullptr;
    uint32_t flags = kTileLockColor;
    TileColliderType colliderType = TileColliderType::kSprite;
};

/// The map as tiles see it.
struct ITilemap : System::Object
{
    TileBase* GetTile(const Vector3Int& cell);
    void RefreshTile(const Vector3Int& cell);

    static ITilemap* CreateInstance() { return New<ITilemap>(); }
    // For many cells at once.
    static void FindAllRefreshPositions(ITilemap* tilemap, int32_t count, void* oldTiles, void* newTiles, void* cells);
    static void GetAllTileData(ITilemap* tilemap, int32_t count, void* tiles, void* cells, void* data);

private:
    Tilemap* m_Tilemap = nullptr; // first: the player sets it
    std::vector<Vector3Int>* m_CellsToRefresh = nullptr;
};

struct TileChangeData
{
    Vector3Int cell;
    TileBase* tile = nullptr;
    Color color = {1, 1, 1, 1};
    Matrix4x4 transform;
};

/// The directions of a tile's x and y axes.
enum class TileOrientation : int32_t
{
    kXY,
    kXZ, ///< flat on the ground
    kYX,
    kYZ,
    kZX,
    kZY,
};

/// Has a tile in each cell of the Grid above it, or none.
struct Tilemap : GridLayout
{
    Tilemap() {}

    TileBase* GetTile(const Vector3Int& cell)
    {
        return CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetTileAsset_Injected", TileBase*>(this, cell);
    }
    /// Puts a tile into a cell. Null takes the tile away.
    void SetTile(const Vector3Int& cell, TileBase* tile)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::SetTileAsset_Injected">(this, cell, tile);
    }
    void SetTile(const TileChangeData& change, bool ignoreLocks = true)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::SetTile_Injected">(this, change, ignoreLocks);
    }
    /// Fills a box of cells. The tiles follow each other along x first, then along y.
    void SetTilesBlock(const BoundsInt& cells, Array<TileBase*>* tiles)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::INTERNAL_CALL_SetTileAssetsBlock_Injected">(this, cells.position,
                                                                                              cells.size, tiles);
    }
    void BoxFill(const Vector3Int& cell, TileBase* tile, int32_t minX, int32_t minY, int32_t maxX, int32_t maxY)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::BoxFillTileAsset_Injected">(this, cell, tile, minX, minY, maxX, maxY);
    }
    /// Fills the cell, and all cells with the same tile that touch it or each other, within the map's bounds.
    void FloodFill(const Vector3Int& cell, TileBase* tile)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::FloodFillTileAsset_Injected">(this, cell, tile);
    }
    void SwapTile(TileBase* oldTile, TileBase* newTile)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::SwapTileAsset">(this, oldTile, newTile);
    }
    /// Moves all tiles from the cell on apart, to make room for new cells. DeleteCells moves them together.
    void InsertCells(const Vector3Int& cell, int32_t columns, int32_t rows, int32_t layers = 0)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::InsertCells_Injected">(this, cell, columns, rows, layers);
    }
    void DeleteCells(const Vector3Int& cell, int32_t columns, int32_t rows, int32_t layers = 0)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::DeleteCells_Injected">(this, cell, columns, rows, layers);
    }
    void RefreshTile(const Vector3Int& cell)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::RefreshTile_Injected">(this, cell);
    }
    void ClearAllTiles() { CallEngine<"QuarnEngine.Tilemaps.Tilemap::ClearAllTiles">(this); }

    Sprite* GetSprite(const Vector3Int& cell)
    {
        return CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetSprite_Injected", Sprite*>(this, cell);
    }
    Color GetColor(const Vector3Int& cell)
    {
        return CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetColor_Injected", Color>(this, cell);
    }
    void SetColor(const Vector3Int& cell, const Color& color)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::SetColor_Injected">(this, cell, color);
    }
    /// The matrix moves, turns or enlarges what the cell shows, unless its tile has kTileLockTransform.
    Matrix4x4 GetTransformMatrix(const Vector3Int& cell)
    {
        return CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetTransformMatrix_Injected", Matrix4x4>(this, cell);
    }
    void SetTransformMatrix(const Vector3Int& cell, const Matrix4x4& matrix)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::SetTransformMatrix_Injected">(this, cell, matrix);
    }
    /// Replaces the flags of the cell's tile. With 0, scripts can colour and turn what a Tile shows.
    void SetTileFlags(const Vector3Int& cell, uint32_t flags)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::SetTileFlags_Injected">(this, cell, flags);
    }
    GameObject* GetInstantiatedObject(const Vector3Int& cell)
    {
        return CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetInstantiatedObject_Injected", GameObject*>(this, cell);
    }

    // --- The whole map ---

    /// Sets a colour with which all tiles are multiplied.
    void SetColor(const Color& color) { CallEngine<"QuarnEngine.Tilemaps.Tilemap::set_color_Injected">(this, color); }
    /// Sets the place of a tile in its cell, as a part of the cell. Hexagons want {0, 0, 0}.
    void SetTileAnchor(const Vector3& anchor)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::set_tileAnchor_Injected">(this, anchor);
    }
    void SetOrientation(TileOrientation orientation)
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::set_orientation">(this, orientation);
    }
    /// Returns the box of cells that has held tiles since it was compressed last.
    BoundsInt GetCellBounds()
    {
        return {CallEngine<"QuarnEngine.Tilemaps.Tilemap::get_origin_Injected", Vector3Int>(this),
                CallEngine<"QuarnEngine.Tilemaps.Tilemap::get_size_Injected", Vector3Int>(this)};
    }
    void CompressBounds() { CallEngine<"QuarnEngine.Tilemaps.Tilemap::CompressBounds">(this); }

    struct SyncTile
    {
        Vector3Int cell;
        TileBase* tile = nullptr;
        TileData data;
    };
    /// Called with all cells that change, in any map.
    static inline std::function<void(Tilemap* tilemap, Array<SyncTile>* tiles)> s_TilesChanged;

    struct SyncTileCallbackSettings
    {
        bool hasSyncTileCallback = false;
        bool hasPositionsChangedCallback = false;
        bool isBufferSyncTile = false;
    };
    void GetSyncTileCallbackSettings(SyncTileCallbackSettings& settings)
    {
        settings.hasSyncTileCallback = bool(s_TilesChanged);
    }
    void DoSyncTileCallback(Array<SyncTile>* tiles) { Tell(s_TilesChanged, this, tiles); }
};

enum class TilemapSortOrder : int32_t
{
    kBottomLeft, ///< is drawn first
    kBottomRight,
    kTopLeft,
    kTopRight, ///< for isometric maps
};

enum class TilemapRendererMode : int32_t
{
    kChunk,      ///< quick. Tiles that overlap need one texture, as in an atlas
    kIndividual, ///< tiles are sorted among other sprites, by their middle
};

/// Draws the Tilemap beside it.
struct TilemapRenderer : Renderer
{
    TilemapRenderer() {}

    void SetSortOrder(TilemapSortOrder order)
    {
        CallEngine<"QuarnEngine.Tilemaps.TilemapRenderer::set_sortOrder">(this, order);
    }
    void SetMode(TilemapRendererMode mode) { CallEngine<"QuarnEngine.Tilemaps.TilemapRenderer::set_mode">(this, mode); }
    void SetChunkSize(const Vector3Int& cells)
    {
        CallEngine<"QuarnEngine.Tilemaps.TilemapRenderer::set_chunkSize_Injected">(this, cells);
    }
    void SetMaskInteraction(SpriteMaskInteraction interaction)
    {
        CallEngine<"QuarnEngine.Tilemaps.TilemapRenderer::set_maskInteraction">(this, interaction);
    }

    // The renderer hears of atlases while it is in the scene.
    void RegisterSpriteAtlasRegistered();
    void UnregisterSpriteAtlasRegistered();
};

/// What collides of the Tilemap beside it. Changes of the map count at the end of the frame.
///
/// Balls and capsules hop a little where tiles meet. With a CompositeCollider2D beside it, and SetUsedByComposite,
/// there are no such seams.
struct TilemapCollider2D : Collider2D
{
    TilemapCollider2D() {}

    void ProcessTilemapChanges() { CallEngine<"QuarnEngine.Tilemaps.TilemapCollider2D::ProcessTilemapChanges">(this); }
};

} // namespace QuarnEngine
