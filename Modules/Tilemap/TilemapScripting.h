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
/// Asks the tile which cells are concerned when it comes or goes. Each of them becomes a call to Tilemap::RefreshTile.
bool RefreshTile(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset);
/// Does the same for many changes at once.
bool FindAllRefreshPositions(Tilemap& tilemap, std::span<const TileAssetChange> changes);

/// Returns false also for tiles that have no data of their own.
bool GetTileData(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, TileDataNative& data);
bool GetAllTileData(Tilemap& tilemap, const dynamic_array<int3_storage>& cells,
                    const dynamic_array<PPtr<Object>>& assets, dynamic_array<TileDataNative>& data);
/// Returns false if the tile isn't animated.
bool GetTileAnimationData(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, TileAnimationData& animation);
/// Tells the tile that it is in its cell, and so is its game object, if it has one.
void StartUp(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, GameObject* instance);

/// Tells scripts that listen of cells that have changed. Returns false if they want to hear of them later, all at once.
bool SendSyncTiles(Tilemap& tilemap, const CellSet& cells, bool deliversNow);

// These are called when the renderer enters the scene, and when it leaves. In between, scripts tell it of atlases as
// they are loaded.
void RegisterSpriteAtlasRegistered(TilemapRenderer& renderer);
void UnregisterSpriteAtlasRegistered(TilemapRenderer& renderer);

void Initialize();
void Cleanup();
} // namespace TilemapScripting
