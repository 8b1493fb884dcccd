#pragma once

#include "Modules/Tilemap/CellMap.h"
#include "Modules/Tilemap/SharedTileValues.h"

/// The tiles of a map, and the values that they share. It counts the tiles that share a value, but tells nobody of
/// changes: that is the Tilemap's part.
///
/// Reading takes null for a cell without a tile, and gives the same for it as for a tile that lacks the value.
struct TileStorage
{
    const Tile* Find(const int3_storage& cell) const { return tiles.Find(cell); }
    PPtr<Object> GetAsset(const Tile* tile) const;
    PPtr<Sprite> GetSprite(const Tile* tile) const;          ///< the one that the tile shows now
    PPtr<Sprite> GetCollidingSprite(const Tile* tile) const; ///< the one that gives the collider its shape
    const ColorRGBAf& GetColor(const Tile* tile) const;
    const Matrix4x4f& GetMatrix(const Tile* tile) const;
    PPtr<GameObject> GetObjectToInstantiate(const Tile* tile) const;

    // Null takes the value away. If there is no place for a value, that is an error in the log, and the tile keeps its
    // old one.
    void SetAsset(Tile& tile, PPtr<Object> asset);
    void SetSprite(Tile& tile, PPtr<Sprite> sprite);
    void SetFrameSprite(Tile& tile, PPtr<Sprite> sprite);
    void SetColor(Tile& tile, const ColorRGBAf& color);
    void SetMatrix(Tile& tile, const Matrix4x4f& matrix);
    void SetObjectToInstantiate(Tile& tile, PPtr<GameObject> object);

    /// Takes all values from the tile but its asset.
    void ReleaseData(Tile& tile);
    void Erase(const int3_storage& cell);
    void Clear();
    /// Frees the memory of values that no tile has any more.
    void Compress();

    CellMap<Tile> tiles{kMemTilemap};
    SharedTileValues<PPtr<Object>, uint32_t> assets;
    SharedTileValues<PPtr<Sprite>, uint32_t> sprites;
    SharedTileValues<Matrix4x4f, uint16_t> matrices;
    SharedTileValues<ColorRGBAf, uint16_t> colors;
    SharedTileValues<PPtr<GameObject>, uint16_t> objectsToInstantiate;
    SharedTileValues<PPtr<Sprite>, uint32_t> frameSprites; ///< sprites that animations show
};
