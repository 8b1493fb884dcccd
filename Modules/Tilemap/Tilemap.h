#pragma once

#include "Modules/Grid/GridLayout.h"
#include "Modules/Tilemap/TileStorage.h"
#include "Modules/Tilemap/TilemapScripting.h"
#include "Runtime/Math/Quaternionf.h"

#include <span>

struct TilemapSettings
{
    float animationFrameRate = 1;
    ColorRGBAf color = ColorRGBAf(1, 1, 1, 1);
    Vector3f tileAnchor = Vector3f(0.5F, 0.5F, 0); ///< where a tile lies in its cell
    int32_t orientation = 0;                       ///< one of six, or kCustomOrientation
    Matrix4x4f customOrientation = Matrix4x4f::identity;
};

/// A box of cells that somebody sees, both corners included.
struct TilemapRegion
{
    int32_t minX, minY, maxX, maxY;
};

/// Has a tile in each cell of the grid above it, or none.
///
///     tilemap.SetTileAsset({3, 4, 0}, stone);
///
/// A tile is an asset with a script. The map holds what the script says a cell shows, and asks again when the script
/// wants to: at once, or when a batch of changes ends. The renderer and the collider beside the map hear of each change
/// (TilemapMessages.h).
///
/// Its bounds are a box of cells. They grow around new tiles, and shrink when they are told to. Main thread only.
class Tilemap final : public GridLayout
{
    DECLARE_NATIVE_CLASS(Tilemap, GridLayout, 1839735485)
    DECLARE_OBJECT_TRANSFER()

public:
    Tilemap(MemLabelId label, ObjectCreationMode mode) : GridLayout(label, mode, true) {}
    static void InitializeClass();
    static void CleanupClass();

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void AddToManager() override;
    void RemoveFromManager() override;
    void Update() override;

    const Grid* GetGrid() const override;
    void FindGrid();

    // --- The whole map ---

    const TilemapSettings& GetSettings() const { return m_Settings; }
    void SetAnimationFrameRate(float rate);
    void SetColor(const ColorRGBAf& color);
    void SetTileAnchor(const Vector3f& anchor);
    void SetOrientation(int32_t orientation);
    void SetCustomOrientation(const Matrix4x4f& matrix);
    static constexpr int32_t kCustomOrientation = 6;
    const Matrix4x4f& GetOrientationMatrix() const; ///< turns each tile
    /// Returns the way from the corner of a cell to its tile, in the local space.
    Vector3f GetLocalTileAnchor() const { return GetCells().GetPlaceInCell(m_Settings.tileAnchor); }

    const int3_storage& GetOrigin() const { return m_Origin; }
    const int3_storage& GetSize() const { return m_Size; }
    void SetOrigin(const int3_storage& origin) { SetBounds(origin, m_Size); }
    void SetSize(const int3_storage& size) { SetBounds(m_Origin, size); }
    AABB GetLocalBounds() const { return GetCells().GetBoundsLocal(ToVector3f(m_Origin), ToVector3f(m_Size)); }
    void ResizeBounds();   ///< removes the tiles outside the bounds
    void CompressBounds(); ///< shrinks the bounds to the tiles

    // --- Cells ---

    const TileStorage& GetTiles() const { return m_Tiles; }
    TileDataNative GetTileData(const int3_storage& cell) const;
    PPtr<GameObject> GetInstantiatedObject(const int3_storage& cell) const;
    /// Returns the tiles of a block of cells: the layers of a cell follow one another, then x grows, then y. Returns
    /// nothing if the block is no box, or too large.
    dynamic_array<PPtr<Object>> GetTileAssetsBlock(const int3_storage& position, const int3_storage& size) const;

    /// Puts a tile into the cell. Null takes it away.
    void SetTileAsset(const int3_storage& cell, PPtr<Object> asset);
    void SetTileAssets(std::span<const int3_storage> cells, std::span<const PPtr<Object>> assets);
    /// Sets the tiles in the order of GetTileAssetsBlock. A negative size goes the other way.
    void SetTileAssetsBlock(const int3_storage& position, const int3_storage& size,
                            std::span<const PPtr<Object>> assets);
    void SetTiles(std::span<const TileChangeData> changes, bool ignoresLocks);

    // Nothing happens if the cell has no tile. Tiles may lock their colour and matrix.
    void SetTileColor(const int3_storage& cell, const ColorRGBAf& color);
    void SetTileMatrix(const int3_storage& cell, const Matrix4x4f& matrix);
    void SetTileFlags(const int3_storage& cell, uint32_t flags);
    void AddTileFlags(const int3_storage& cell, uint32_t flags);
    void RemoveTileFlags(const int3_storage& cell, uint32_t flags);
    void SetTileColliderType(const int3_storage& cell, TileColliderType type);

    // --- Many cells ---

    void ClearAllTiles();
    void SwapTileAsset(PPtr<Object> oldAsset, PPtr<Object> newAsset);
    /// Fills the cells between the corners that have the same tile as `cell` and are connected to it by their sides.
    void BoxFill(const int3_storage& cell, PPtr<Object> asset, int32_t minX, int32_t minY, int32_t maxX, int32_t maxY);
    void FloodFill(const int3_storage& cell, PPtr<Object> asset);
    /// Makes room for `counts` cells by moving all tiles from the cell on. A negative count moves those before the
    /// cell.
    void InsertCells(const int3_storage& cell, const int3_storage& counts);
    void DeleteCells(const int3_storage& cell, const int3_storage& counts);

    // --- What tiles say of their cells ---

    /// Asks the tile again what the cell shows. During a batch, this happens when the batch ends.
    void RefreshTile(const int3_storage& cell);
    void RefreshTiles(std::span<const int3_storage> cells);
    void RefreshAllTiles();
    /// Tells scripts that follow the map of the changes that they wanted to hear of later.
    void SendAndClearSyncTileBuffer();

    // --- Animations ---

    const TileAnimationData* FindAnimation(const int3_storage& cell) const { return m_AnimatedTiles.Find(cell); }
    const CellMap<TileAnimationData>& GetAnimations() const { return m_AnimatedTiles; }
    void SetAnimationFlags(const int3_storage& cell, uint32_t flags);
    void SetAnimationFrame(const int3_storage& cell, int32_t frame);
    void SetAnimationTime(const int3_storage& cell, float time);
    float GetAnimationTime(const int3_storage& cell) const;
    /// Runs the animations of the region. They stand still where nobody looks, so this has to be called in each frame.
    void AnimateRegion(const TilemapRegion& region);

private:
    class Batch;
    class SyncBatch;
    class TileEdit;

    void SendTileMessage(const MessageIdentifier& message, const int3_storage& cell, uint32_t changes);
    void SendChange(uint32_t changes);
    void GridChanged();
    bool IsWithinBounds(const int3_storage& cell) const;
    void SetBounds(const int3_storage& origin, const int3_storage& size);
    void GrowBounds(const int3_storage& cell);

    bool ReplaceAsset(const int3_storage& cell, PPtr<Object> asset);
    void ReleaseTileData(const int3_storage& cell);
    void EraseTile(const int3_storage& cell);
    void ReplaceTileFlags(const int3_storage& cell, uint32_t flags, uint32_t changes);
    struct CellRange
    {
        bool Contains(int32_t place) const { return place >= first && place < end; }
        int32_t first = 0;
        int32_t end = 0;
    };
    void ShiftTiles(int axis, const CellRange& removed, const CellRange& moved, int32_t distance);

    void Flush();
    void FindCellsToRefresh(std::span<const TileAssetChange> changes);
    void RefreshNow(const CellSet& cells);
    void RefreshCell(const int3_storage& cell, const TileDataNative* known);
    void ApplyTileData(const int3_storage& cell, const TileDataNative& data);
    void ReportChangedCells();
    void SyncCell(const int3_storage& cell);
    void InstantiateObject(const int3_storage& cell);
    void RemoveInstantiatedObject(const int3_storage& cell);
    static void DestroyObjectOfTile(GameObject* object);

    void SetAnimation(const int3_storage& cell, const TileAnimationData& animation);
    void AdvanceAnimation(const int3_storage& cell, TileAnimationData& animation, double now);
    void ShowFrameAtTime(const int3_storage& cell, TileAnimationData& animation);
    void ShowFrame(const int3_storage& cell, TileAnimationData& animation, int32_t frame);

    // Stored
    TileStorage m_Tiles;
    CellMap<TileAnimationData> m_AnimatedTiles{kMemTilemap};
    TilemapSettings m_Settings;
    int3_storage m_Origin;
    int3_storage m_Size = {0, 0, 1};

    const Grid* m_Grid = nullptr; // while the game object is active
    BehaviourListNode m_UpdateNode{this};
    CellMap<PPtr<GameObject>> m_InstantiatedObjects{kMemTilemap};
    double m_AnimationStart = 0;                                 // when those that go on for ever began, all together
    dynamic_array<TilemapRegion> m_AnimatedRegions{kMemTilemap}; // regions in which animations run in this frame

    int32_t m_BatchDepth = 0;                                   // tiles are asked when the outermost batch ends
    dynamic_array<TileAssetChange> m_AssetChanges{kMemTilemap}; // made during the batch
    CellSet m_CellsToRefresh{kMemTilemap};                      // when the batch ends
    uint32_t m_RefreshCount = 0;                                // how often tiles were asked
    int32_t m_SyncBatchDepth = 0;                               // scripts hear of changes when the outermost batch ends
    CellSet m_ChangedCells{kMemTilemap};                        // cells of whose changes scripts have not heard yet
    CellSet m_SyncTileBuffer{kMemTilemap};                      // cells of whose changes scripts want to hear later
};
