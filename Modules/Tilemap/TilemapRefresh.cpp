#include "Modules/Tilemap/TilemapBatch.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

// With fewer cells, one call for all of them doesn't pay.
static constexpr size_t kFewestCellsAtOnce = 5;

// --- Which cells to refresh ---

/// Tells tiles that were placed or removed. They name the cells that this concerns, which are then refreshed.
void Tilemap::Flush()
{
    while (!m_AssetChanges.empty() || !m_CellsToRefresh.empty()) // scripts may add more
    {
        const dynamic_array<TileAssetChange> changes(
            std::exchange(m_AssetChanges, dynamic_array<TileAssetChange>(kMemTilemap)));
        ++m_BatchDepth;
        FindCellsToRefresh(changes);
        --m_BatchDepth;
        RefreshNow(std::exchange(m_CellsToRefresh, CellSet(kMemTilemap)));
    }
}

void Tilemap::FindCellsToRefresh(std::span<const TileAssetChange> changes)
{
    if (changes.size() >= kFewestCellsAtOnce && TilemapScripting::FindAllRefreshPositions(*this, changes))
        return;
    for (const TileAssetChange& change : changes)
    {
        TilemapScripting::RefreshTile(*this, change.cell, change.oldAsset);
        TilemapScripting::RefreshTile(*this, change.cell, change.newAsset);
    }
}

void Tilemap::RefreshTile(const int3_storage& cell)
{
    RefreshTiles({&cell, 1});
}

void Tilemap::RefreshTiles(std::span<const int3_storage> cells)
{
    CellSet unique(kMemTempAlloc);
    CellSet& added = m_BatchDepth > 0 ? m_CellsToRefresh : unique;
    for (const int3_storage& cell : cells)
        added[cell];
    if (m_BatchDepth == 0)
        RefreshNow(unique);
}

void Tilemap::RefreshAllTiles()
{
    CellSet cells(kMemTempAlloc);
    for (const auto& [cell, tile] : m_Tiles.tiles)
        cells[cell];
    RefreshNow(cells);
}

// --- What they show ---

void Tilemap::RefreshNow(const CellSet& cells)
{
    const ComponentInUse inUse(*this);
    const uint32_t refresh = ++m_RefreshCount;
    dynamic_array<int3_storage> positions(kMemTempAlloc);
    dynamic_array<PPtr<Object>> assets(kMemTempAlloc);
    for (const auto& [cell, nothing] : cells)
    {
        if (m_SyncBatchDepth > 0)
            m_ChangedCells[cell];
        positions.push_back(cell);
        assets.push_back(m_Tiles.GetAsset(m_Tiles.Find(cell)));
    }
    dynamic_array<TileDataNative> data(kMemTempAlloc);
    const bool hasAll =
        positions.size() >= kFewestCellsAtOnce && TilemapScripting::GetAllTileData(*this, positions, assets, data);
    for (size_t i = 0; i < positions.size(); ++i)
        RefreshCell(positions[i], hasAll && refresh == m_RefreshCount ? &data[i] : nullptr);
}

/// `known` is what the tile wants to show. If it is null, the tile is asked. Each script that runs here may change the
/// map, and so what tiles want to show.
void Tilemap::RefreshCell(const int3_storage& cell, const TileDataNative* known)
{
    const auto getAsset = [&] { return m_Tiles.GetAsset(m_Tiles.Find(cell)); };
    PPtr<Object> asset = getAsset();
    TileDataNative data;
    const auto ask = [&] { return TilemapScripting::GetTileData(*this, cell, asset, data); };
    const auto isReplaced = [&] { return getAsset() != asset; }; // by another tile, which is refreshed already

    // The tile still finds its game object when it is asked. It is asked again if that object's end changes the map.
    const bool isKnown = known && static_cast<Object*>(asset);
    if (isKnown)
        data = *known;
    bool hasData = isKnown || ask();
    if (isReplaced())
        return;
    const uint32_t lastRefresh = m_RefreshCount;
    RemoveInstantiatedObject(cell);
    if (lastRefresh != m_RefreshCount)
    {
        asset = getAsset();
        hasData = ask();
        if (isReplaced())
            return;
    }
    if (hasData)
        ApplyTileData(cell, data);
    else
        ReleaseTileData(cell);
    if (isReplaced())
        return;
    TileAnimationData animation;
    if (TilemapScripting::GetTileAnimationData(*this, cell, asset, animation))
        SetAnimation(cell, animation);
    else
        m_AnimatedTiles.Erase(cell);
}

void Tilemap::ApplyTileData(const int3_storage& cell, const TileDataNative& data)
{
    Tile* tile = m_Tiles.tiles.Find(cell);
    if (!tile)
        return;
    {
        const TileEdit edit(*this, cell, kTileDataChanged);
        const bool wasFilled =
            tile->sprite != Tile::kNone && tile->matrix != Tile::kNone16 && tile->color != Tile::kNone16;
        m_Tiles.SetSprite(*tile, data.sprite);
        m_Tiles.SetFrameSprite(*tile, {});
        if (!wasFilled || data.flags & kTileLockTransform)
            m_Tiles.SetMatrix(*tile, data.transform);
        if (!wasFilled || data.flags & kTileLockColor)
            m_Tiles.SetColor(*tile, data.color);
        m_Tiles.SetObjectToInstantiate(*tile, data.gameObject);
        tile->flags = uint32_t(data.colliderType) << Tile::kColliderTypeShift | (data.flags & kAllTileFlags);
    }
    InstantiateObject(cell);
}

// --- Game objects of tiles ---

PPtr<GameObject> Tilemap::GetInstantiatedObject(const int3_storage& cell) const
{
    const PPtr<GameObject>* object = m_InstantiatedObjects.Find(cell);
    return object ? *object : PPtr<GameObject>();
}

void Tilemap::RemoveInstantiatedObject(const int3_storage& cell)
{
    const PPtr<GameObject>* instantiated = m_InstantiatedObjects.Find(cell);
    if (!instantiated)
        return;
    const PPtr<GameObject> object = *instantiated;
    m_InstantiatedObjects.Erase(cell);
    const Tile* tile = m_Tiles.Find(cell);
    if (!tile || !(tile->flags & kTileKeepObject))
        DestroyObjectOfTile(object);
}

void Tilemap::DestroyObjectOfTile(GameObject* object)
{
    if (object && GetExecutionRestrictions() & kNoDestruction)
        DestroyObjectDelayed(object, 0);
    else if (object)
        DestroyObjectImmediate(object);
}

/// The clone may hold tilemaps, which awake here and clone their own objects. Returns null if that would never end.
static GameObject* CloneObjectOfTile(GameObject& source, const Transform& map)
{
    constexpr int kMostMaps = 4;
    static int s_MapsAwaking = 0; // one inside the other
    if (s_MapsAwaking == kMostMaps || map.IsChildOf(*source.GetTransform()))
    {
        LogErrorObject(map.GetInstanceID(), "The tilemap '%s' can't instantiate '%s', which would hold it for ever.",
                       map.GetName(), source.GetName());
        return nullptr;
    }
    ++s_MapsAwaking;
    auto* instance = dynamic_object_cast<GameObject>(CloneObject(source));
    --s_MapsAwaking;
    return instance;
}

void Tilemap::InstantiateObject(const int3_storage& cell)
{
    RemoveInstantiatedObject(cell);
    if (m_InstantiatedObjects.Contains(cell))
        return; // scripts of the old object have refreshed the tile, which has a new one
    const Tile* tile = m_Tiles.Find(cell);
    const PPtr<Object> asset = m_Tiles.GetAsset(tile);
    GameObject* source = m_Tiles.GetObjectToInstantiate(tile);
    const bool isAsset = IsPersistent() && !IsAddedToManager();
    GameObject* instance = nullptr;
    if (source && !isAsset && (source->GetHideFlags() & kHiddenAndNeverSaved) != kHiddenAndNeverSaved)
        instance = CloneObjectOfTile(*source, GetTransform());
    if (instance)
    {
        const PPtr<GameObject> reference = m_InstantiatedObjects[cell] = instance;
        instance->GetTransform()->SetParent(GetGameObject().GetTransform());
        instance = reference; // null when one of its scripts has destroyed it
    }
    if (instance)
    {
        Transform& transform = *instance->GetTransform();
        transform.SetLocalPosition(GetCells().CellToLocal(cell) + GetLocalTileAnchor());
        transform.SetLocalRotation(GetOrientationMatrix().GetRotation());
    }
    TilemapScripting::StartUp(*this, cell, asset, instance);
}

// --- Scripts that follow the map ---

void Tilemap::SyncCell(const int3_storage& cell)
{
    m_ChangedCells[cell];
    if (m_SyncBatchDepth == 0)
        ReportChangedCells();
}

void Tilemap::ReportChangedCells()
{
    if (m_ChangedCells.empty())
        return;
    const ComponentInUse inUse(*this);
    const CellSet cells = std::exchange(m_ChangedCells, CellSet(kMemTilemap));
    if (!TilemapScripting::SendSyncTiles(*this, cells, false))
        for (const auto& [cell, nothing] : cells)
            m_SyncTileBuffer[cell];
}

void Tilemap::SendAndClearSyncTileBuffer()
{
    const ComponentInUse inUse(*this);
    TilemapScripting::SendSyncTiles(*this, std::exchange(m_SyncTileBuffer, CellSet(kMemTilemap)), true);
}
