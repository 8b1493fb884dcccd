#pragma once

#include "Modules/Tilemap/CellMap.h"
#include "Modules/Tilemap/Tile.h"

#include <span>

class GameObject;
class Tilemap;
class TilemapRenderer;

/// The change of a cell's tile to another one.
struct TileAssetChange
{
    int3_storage cell;
    PPtr<Object> oldAsset;
    PPtr<Object> newAsset;
};

/// The scripts of tile assets, and those that follow a map's changes. An exception goes into the log, and the call has
/// failed. Scripts may change the map meanwhile, and any other. Main thread only.
namespace TilemapScripting
{
/// Asks the tile which cells its coming or going concerns. Each becomes a call to Tilemap::RefreshTile.
bool RefreshTile(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset);
/// Does the same for many changes at once.
bool FindAllRefreshPositions(Tilemap& tilemap, std::span<const TileAssetChange> changes);

/// False also for tiles that have no data of their own.
bool GetTileData(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, TileDataNative& data);
bool GetAllTileData(Tilemap& tilemap, const dynamic_array<int3_storage>& cells,
                    const dynamic_array<PPtr<Object>>& assets, dynamic_array<TileDataNative>& data);
/// False when it doesn't move.
bool GetTileAnimationData(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, TileAnimationData& animation);
/// The tile is in its cell, and so is its game object, if it has one.
void StartUp(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, GameObject* instance);

/// Tells scripts of cells that have changed, if they listen. False: they want to hear of them later, all at once.
bool SendSyncTiles(Tilemap& tilemap, const CellSet& cells, bool deliversNow);

// The renderer enters the scene, or leaves it: scripts tell it of atlases as they come.
void RegisterSpriteAtlasRegistered(TilemapRenderer& renderer);
void UnregisterSpriteAtlasRegistered(TilemapRenderer& renderer);

void Initialize();
void Cleanup();
} // namespace TilemapScripting
