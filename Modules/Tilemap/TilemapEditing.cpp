#include "Modules/Tilemap/TilemapBatch.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstdlib>

// --- One cell ---

TileDataNative Tilemap::GetTileData(const int3_storage& cell) const
{
    TileDataNative data;
    if (const Tile* tile = m_Tiles.Find(cell))
        data = {.sprite = m_Tiles.GetSprite(tile),
                .color = m_Tiles.GetColor(tile),
                .transform = m_Tiles.GetMatrix(tile),
                .gameObject = m_Tiles.GetObjectToInstantiate(tile),
                .flags = tile->flags & ~Tile::kColliderTypeMask,
                .colliderType = tile->GetColliderType()};
    return data;
}

void Tilemap::SetTileAsset(const int3_storage& cell, PPtr<Object> asset)
{
    if (!static_cast<Object*>(asset) && !m_Tiles.Find(cell))
        return;
    const Batch batch(*this);
    if (ReplaceAsset(cell, asset))
        GrowBounds(cell);
}

/// Returns false when it is there already.
bool Tilemap::ReplaceAsset(const int3_storage& cell, PPtr<Object> asset)
{
    const Tile* tile = m_Tiles.Find(cell);
    const PPtr<Object> oldAsset = m_Tiles.GetAsset(tile);
    if (tile && oldAsset == asset)
        return false;
    if (static_cast<Object*>(asset))
        m_Tiles.SetAsset(m_Tiles.tiles[cell], asset);
    else
        EraseTile(cell);
    ReportObjectChanged(this);
    m_AssetChanges.push_back({cell, oldAsset, asset});
    return true;
}

/// Removes all that belongs to a tile but its asset.
void Tilemap::ReleaseTileData(const int3_storage& cell)
{
    RemoveInstantiatedObject(cell); // whose scripts may change the map
    Tile* tile = m_Tiles.tiles.Find(cell);
    if (!tile)
        return;
    const TileEdit edit(*this, cell, kTileDataChanged);
    m_Tiles.ReleaseData(*tile);
}

void Tilemap::EraseTile(const int3_storage& cell)
{
    ReleaseTileData(cell);
    m_Tiles.Erase(cell);
    m_AnimatedTiles.Erase(cell);
}

void Tilemap::SetTileColor(const int3_storage& cell, const ColorRGBAf& color)
{
    Tile* tile = m_Tiles.tiles.Find(cell);
    if (!tile || tile->flags & kTileLockColor || (tile->color != Tile::kNone16 && m_Tiles.GetColor(tile) == color))
        return;
    {
        const TileEdit edit(*this, cell, kTileColorChanged);
        m_Tiles.SetColor(*tile, color);
    }
    SyncCell(cell);
}

void Tilemap::SetTileMatrix(const int3_storage& cell, const Matrix4x4f& matrix)
{
    Tile* tile = m_Tiles.tiles.Find(cell);
    if (!tile || tile->flags & kTileLockTransform ||
        (tile->matrix != Tile::kNone16 && AreSameTileValues(m_Tiles.GetMatrix(tile), matrix)))
        return;
    {
        const TileEdit edit(*this, cell, kTileMatrixChanged);
        m_Tiles.SetMatrix(*tile, matrix);
    }
    SyncCell(cell);
}

void Tilemap::ReplaceTileFlags(const int3_storage& cell, uint32_t flags, uint32_t changes)
{
    Tile* tile = m_Tiles.tiles.Find(cell);
    if (!tile || tile->flags == flags)
        return;
    if ((tile->flags ^ flags) & Tile::kFrameCollides) // its own sprite collides again
        changes |= kTileCollidingFrameChanged;
    {
        const TileEdit edit(*this, cell, changes);
        tile->flags = flags;
    }
    SyncCell(cell);
}

static uint32_t GetFlags(const Tile* tile)
{
    return tile ? tile->flags : 0;
}

/// The tile shows its own sprite until the next frame of its animation.
void Tilemap::SetTileFlags(const int3_storage& cell, uint32_t flags)
{
    const uint32_t colliderType = GetFlags(m_Tiles.Find(cell)) & Tile::kColliderTypeMask;
    ReplaceTileFlags(cell, colliderType | (flags & kAllTileFlags), kTileFlagsChanged);
}

void Tilemap::AddTileFlags(const int3_storage& cell, uint32_t flags)
{
    ReplaceTileFlags(cell, GetFlags(m_Tiles.Find(cell)) | (flags & kAllTileFlags), kTileFlagsChanged);
}

void Tilemap::RemoveTileFlags(const int3_storage& cell, uint32_t flags)
{
    ReplaceTileFlags(cell, GetFlags(m_Tiles.Find(cell)) & ~(flags & kAllTileFlags), kTileFlagsChanged);
}

void Tilemap::SetTileColliderType(const int3_storage& cell, TileColliderType type)
{
    const uint32_t flags = GetFlags(m_Tiles.Find(cell)) & ~Tile::kColliderTypeMask;
    ReplaceTileFlags(cell, flags | uint32_t(type) << Tile::kColliderTypeShift, kTileColliderTypeChanged);
}

// --- Many cells ---

void Tilemap::SetTileAssets(std::span<const int3_storage> cells, std::span<const PPtr<Object>> assets)
{
    const Batch batch(*this);
    for (size_t i = 0; i < std::min(cells.size(), assets.size()); ++i)
        SetTileAsset(cells[i], assets[i]);
}

static int64_t CountCells(const int3_storage& size)
{
    // Three of the largest sizes would be too much for 64 bits.
    const int64_t area = std::abs(int64_t(size.x)) * std::abs(int64_t(size.y));
    return area > INT32_MAX && size.z != 0 ? INT64_MAX : area * std::abs(int64_t(size.z));
}

dynamic_array<PPtr<Object>> Tilemap::GetTileAssetsBlock(const int3_storage& position, const int3_storage& size) const
{
    dynamic_array<PPtr<Object>> assets;
    const int64_t count = CountCells(size);
    if (std::min({size.x, size.y, size.z}) <= 0 || count > INT32_MAX)
        return assets;
    assets.resize(size_t(count));
    for (int32_t y = 0; y < size.y; ++y)
    {
        const int3_storage first = {position.x, position.y + y, position.z};
        const auto end = m_Tiles.tiles.end();
        for (auto tile = m_Tiles.tiles.GetLowerBound(first); tile != end && tile->cell.y == first.y; ++tile)
        {
            const int64_t x = int64_t(tile->cell.x) - first.x, z = int64_t(tile->cell.z) - first.z;
            if (x >= size.x)
                break;
            if (z >= 0 && z < size.z)
                assets[size_t((y * int64_t(size.x) + x) * size.z + z)] = m_Tiles.GetAsset(&tile->value);
        }
    }
    return assets;
}

void Tilemap::SetTileAssetsBlock(const int3_storage& position, const int3_storage& size,
                                 std::span<const PPtr<Object>> assets)
{
    const int64_t count = CountCells(size);
    if (int64_t(assets.size()) < count)
        return LogError("Number of tiles passed in does not match block dimensions.");
    if (count == 0)
        return;
    const int32_t stepX = size.x > 0 ? 1 : -1, stepY = size.y > 0 ? 1 : -1, stepZ = size.z > 0 ? 1 : -1;
    const int3_storage end = {position.x + size.x, position.y + size.y, position.z + size.z};
    if (count > 1)
    {
        GrowBounds(position);
        GrowBounds({end.x - stepX, end.y - stepY, end.z - stepZ});
    }
    const Batch batch(*this);
    const PPtr<Object>* asset = assets.data();
    for (int32_t y = position.y; y != end.y; y += stepY)
        for (int32_t x = position.x; x != end.x; x += stepX)
            for (int32_t z = position.z; z != end.z; z += stepZ)
                SetTileAsset({x, y, z}, *asset++);
}

void Tilemap::SetTiles(std::span<const TileChangeData> changes, bool ignoresLocks)
{
    const SyncBatch batch(*this);
    ++m_BatchDepth;
    for (const TileChangeData& change : changes)
        SetTileAsset(change.position, change.tile);
    --m_BatchDepth;
    Flush(); // colours and matrices are for what the tiles say now
    for (const TileChangeData& change : changes)
    {
        const uint32_t flags = GetFlags(m_Tiles.Find(change.position));
        if (ignoresLocks)
            RemoveTileFlags(change.position, kTileLockColor | kTileLockTransform);
        SetTileColor(change.position, change.color);
        SetTileMatrix(change.position, change.transform);
        if (ignoresLocks)
            AddTileFlags(change.position, flags);
    }
}

void Tilemap::ClearAllTiles()
{
    const auto objects = std::exchange(m_InstantiatedObjects, CellMap<PPtr<GameObject>>(kMemTilemap));
    m_Tiles.Clear();
    m_AnimatedTiles.clear();
    m_AnimatedRegions.clear_dealloc();
    m_Origin = {};
    m_Size = {0, 0, 1};
    ReportObjectChanged(this);
    SendChange(kTilemapBoundsChanged | kTilemapLooksChanged | kTilemapGeometryChanged);
    for (const auto& [cell, object] : objects) // whose scripts may fill the map again
        DestroyObjectOfTile(object);
}

void Tilemap::SwapTileAsset(PPtr<Object> oldAsset, PPtr<Object> newAsset)
{
    if (!static_cast<Object*>(oldAsset))
        return LogError("Target for SwapTileAsset is null.");
    if (oldAsset == newAsset)
        return LogError("Target for SwapTileAsset is the same as swapped asset.");
    const uint32_t index = m_Tiles.assets.Find(oldAsset);
    if (index == Tile::kNone)
        return;
    dynamic_array<int3_storage> cells(kMemTempAlloc);
    for (const auto& [cell, tile] : m_Tiles.tiles)
        if (tile.asset == index)
            cells.push_back(cell);
    const Batch batch(*this);
    for (const int3_storage& cell : cells)
        ReplaceAsset(cell, newAsset);
}

void Tilemap::BoxFill(const int3_storage& cell, PPtr<Object> asset, int32_t minX, int32_t minY, int32_t maxX,
                      int32_t maxY)
{
    const PPtr<Object> newAsset = static_cast<Object*>(asset);
    const PPtr<Object> replaced = m_Tiles.GetAsset(m_Tiles.Find(cell));
    if (replaced == newAsset)
        return;
    const Batch batch(*this);
    // Cells that have been filled differ from the first one, so that none is filled twice.
    for (dynamic_array<int3_storage> open({cell}, kMemTempAlloc); !open.empty();)
    {
        const int3_storage next = open.back();
        open.pop_back();
        if (next.x < minX || next.x > maxX || next.y < minY || next.y > maxY ||
            m_Tiles.GetAsset(m_Tiles.Find(next)) != replaced)
            continue;
        SetTileAsset(next, newAsset);
        if (next.y > minY)
            open.push_back({next.x, next.y - 1, next.z});
        if (next.y < maxY)
            open.push_back({next.x, next.y + 1, next.z});
        if (next.x > minX)
            open.push_back({next.x - 1, next.y, next.z});
        if (next.x < maxX)
            open.push_back({next.x + 1, next.y, next.z});
    }
}

void Tilemap::FloodFill(const int3_storage& cell, PPtr<Object> asset)
{
    GrowBounds(cell);
    BoxFill(cell, asset, m_Origin.x, m_Origin.y, m_Origin.x + m_Size.x - 1, m_Origin.y + m_Size.y - 1);
}

// --- Rows, columns and layers ---

static constexpr int32_t int3_storage::*kAxes[] = {&int3_storage::x, &int3_storage::y, &int3_storage::z};

/// Within the bounds, and along one axis. What should go is in the first range, what should move in the second.
void Tilemap::ShiftTiles(int axis, const CellRange& removed, const CellRange& moved, int32_t distance)
{
    dynamic_array<int3_storage> cells(kMemTempAlloc);
    dynamic_array<TileChangeData> placed(kMemTempAlloc);
    for (const auto& [cell, tile] : m_Tiles.tiles)
    {
        const int32_t place = cell.*kAxes[axis];
        if (!IsWithinBounds(cell) || !(removed.Contains(place) || moved.Contains(place)))
            continue;
        cells.push_back(cell);
        if (!moved.Contains(place))
            continue;
        TileChangeData& change =
            placed.emplace_back(cell, m_Tiles.GetAsset(&tile), m_Tiles.GetColor(&tile), m_Tiles.GetMatrix(&tile));
        change.position.*kAxes[axis] += distance;
    }
    const SyncBatch batch(*this);
    {
        const Batch removal(*this);
        for (const int3_storage& cell : cells)
            SetTileAsset(cell, {});
    }
    SetTiles(placed, true);
}

void Tilemap::InsertCells(const int3_storage& cell, const int3_storage& counts)
{
    const SyncBatch batch(*this);
    for (int axis = 0; axis < 3; ++axis)
    {
        const int32_t place = cell.*kAxes[axis], count = counts.*kAxes[axis];
        int3_storage origin = m_Origin, size = m_Size;
        const int32_t first = origin.*kAxes[axis], end = first + size.*kAxes[axis];
        if (count == 0 || (count > 0 ? place >= end : place <= first))
            continue;
        ShiftTiles(axis, {},
                   count > 0 ? CellRange{std::max(place, first), end} : CellRange{first, std::min(place, end)}, count);
        origin.*kAxes[axis] += std::min(count, 0);
        size.*kAxes[axis] += std::abs(count);
        SetBounds(origin, size);
    }
}

void Tilemap::DeleteCells(const int3_storage& cell, const int3_storage& counts)
{
    const SyncBatch batch(*this);
    for (int axis = 0; axis < 3; ++axis)
    {
        const int32_t place = cell.*kAxes[axis], count = counts.*kAxes[axis];
        int3_storage origin = m_Origin, size = m_Size;
        const int32_t first = origin.*kAxes[axis], end = first + size.*kAxes[axis];
        const CellRange removed = {std::max(std::min(place, place + count), first),
                                   std::min(std::max(place, place + count), end)};
        const int32_t removedCount = removed.end - removed.first;
        if (removedCount <= 0)
            continue;
        if (count > 0)
            ShiftTiles(axis, removed, {removed.end, end}, -removedCount);
        else
            ShiftTiles(axis, removed, {first, removed.first}, removedCount);
        origin.*kAxes[axis] += count < 0 ? removedCount : 0;
        size.*kAxes[axis] -= removedCount;
        SetBounds(origin, size);
    }
}
