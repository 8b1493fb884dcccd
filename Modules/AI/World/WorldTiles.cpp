/*
 * Swaps single tiles of a surface between the baked bytes in its data and tiles built elsewhere.
 * Each NavMeshDataInstance has m_TileRefs parallel to the tiles of its data, with 0 where nothing
 * is attached. AttachTile lends baked bytes to the mesh, while ReplaceTile gives bytes away.
 * UpdateNavMeshData brings a surface in line with changed data: it matches the attached tiles to
 * the data first, then renews the heights and carves again.
 */
#include "Modules/AI/Carving/NavMeshCarving.h"
#include "Modules/AI/World/NavMeshWorld.h"

#include <algorithm>

// For those who put other tiles into the mesh: obstacles that carve, and builds.

void NavMeshManager::ApplyCarveResults()
{
    if (m_Carving)
        m_Carving->ApplyCarveResults();
}

// Appends to the list without clearing it. Tiles without bytes or with an unreadable layout are
// left out, but the stored index still counts them, so it can be passed to GetTileData.
void NavMeshManager::CollectTileBounds(dynamic_array<TileBoundsEntry>& tiles) const
{
    for (const NavMeshDataInstance& instance : m_Instances)
    {
        const dynamic_array<NavMeshTileData>& data = instance.m_Data->m_NavMeshTiles;
        for (size_t i = 0; i < data.size(); ++i)
        {
            NavMeshTileLayout layout;
            if (!data[i].m_MeshData.empty() && GetTileDataLayout(data[i].m_MeshData.data(), layout))
                tiles.push_back(
                    {MinMaxAABB(layout.m_Header->bmin, layout.m_Header->bmax), instance.m_SurfaceId, int32_t(i)});
        }
    }
}

// Null means an unknown surface. The tile index isn't checked and must be within the data's tiles.
const NavMeshTileData* NavMeshManager::GetTileData(int32_t surfaceId, int32_t tileIndex) const
{
    const NavMeshDataInstance* instance = FindInstance(surfaceId);
    return instance ? &instance->m_Data->m_NavMeshTiles[tileIndex] : nullptr;
}

// The surface must exist, as there is no empty result to return.
const NavMeshBuildSettings& NavMeshManager::GetSurfaceBuildSettings(int32_t surfaceId) const
{
    return FindInstance(surfaceId)->m_Data->m_NavMeshBuildSettings;
}

void NavMeshManager::RemoveTileAt(int32_t surfaceId, int32_t tileIndex)
{
    NavMeshDataInstance* instance = FindInstance(surfaceId);
    // The cast turns a negative index into a huge one, which fails the same test as an index past
    // the end. The ref is zeroed as it is handed over, so it can't be removed twice.
    if (instance && uint32_t(tileIndex) < instance->m_TileRefs.size())
        m_World->navMesh.RemoveTile(std::exchange(instance->m_TileRefs[tileIndex], 0), surfaceId);
}

void NavMeshManager::RemoveTiles(int32_t surfaceId, const dynamic_array<int32_t>& tileIndices)
{
    for (const int32_t tile : tileIndices)
        RemoveTileAt(surfaceId, tile);
}

// Passes no kTileFreeData, so the bytes still belong to the instance's data and must outlive the
// tile in the mesh. Empty or refused data leaves ref at 0.
void NavMeshManager::AttachTile(NavMeshDataInstance& instance, int32_t tileIndex)
{
    const dynamic_array<uint8_t>& data = instance.m_Data->m_NavMeshTiles[tileIndex].m_MeshData;
    NavMeshPolyRef& ref = instance.m_TileRefs[tileIndex];
    if (data.empty() || !NavMeshSucceeded(m_World->navMesh.AddTile(const_cast<uint8_t*>(data.data()), data.size(), 0,
                                                                   instance.m_SurfaceId, &ref)))
        ref = 0;
}

void NavMeshManager::RestoreBakedTile(int32_t surfaceId, int32_t tileIndex)
{
    NavMeshDataInstance* instance = FindInstance(surfaceId);
    if (!instance)
        return;
    const NavMeshTile* tile = m_World->navMesh.GetTileByRef(instance->m_TileRefs[tileIndex]);
    // Comparing addresses is enough to tell that the baked tile is already attached, since a
    // replaced tile has its own buffer. Returning here avoids a needless removal and notification.
    if (tile && tile->m_Data == instance->m_Data->m_NavMeshTiles[tileIndex].m_MeshData.data())
        return;
    RemoveTileAt(surfaceId, tileIndex);
    AttachTile(*instance, tileIndex);
    if (instance->m_TileRefs[tileIndex] != 0)
        NotifyNavMeshAdded();
}

// Takes ownership of data: the mesh frees it with the tile, or it is freed here if the tile is
// refused. The old ref is overwritten without removing its tile, so RemoveTileAt must come first.
void NavMeshManager::ReplaceTile(int32_t surfaceId, int32_t tileIndex, uint8_t* data, int32_t size)
{
    NavMeshPolyRef ref = 0;
    if (!NavMeshSucceeded(m_World->navMesh.AddTile(data, size, kTileFreeData, surfaceId, &ref)))
    {
        FreeWithLabel(data, kMemAI);
        ref = 0;
    }
    FindInstance(surfaceId)->m_TileRefs[tileIndex] = ref;
    if (ref != 0)
        NotifyNavMeshAdded();
}

void NavMeshManager::UpdateNavMeshData(int32_t surfaceId, const NavMeshBuildSettings& settings)
{
    NavMeshDataInstance* instance = FindInstance(surfaceId);
    if (!instance)
        return;
    m_World->navMesh.SetSurfaceSettings(surfaceId, GetSurfaceSettings(settings)); // links look for the new tiles by it
    SyncTileIndices(*instance);

    Vector3f position;
    Quaternionf rotation;
    m_World->navMesh.GetSurfaceTransform(surfaceId, position, rotation);
    m_World->heights.AddSurface(surfaceId, *instance->m_Data, position, rotation, settings.cellSize,
                                settings.agentClimb);
    // Has to follow SyncTileIndices, which drops the carved tiles and puts the baked ones back.
    CarveSurface(surfaceId);
    NotifyNavMeshAdded();
}

/// Tiles whose bytes are still among those of the data stay, with all that leads to them. Others go, also those that
/// obstacles had carved: they are carved again.
void NavMeshManager::SyncTileIndices(NavMeshDataInstance& instance)
{
    struct Attached
    {
        const uint8_t* data;
        NavMeshPolyRef ref;
    };
    // Collected before m_TileRefs is reset below, which would lose the refs. Sorting by address
    // allows a binary search for each tile of the data.
    dynamic_array<Attached> attached(kMemTempAlloc);
    for (const NavMeshPolyRef ref : instance.m_TileRefs)
        if (const NavMeshTile* tile = m_World->navMesh.GetTileByRef(ref))
            attached.push_back({tile->m_Data, ref});
    const auto isBefore = [](const Attached& a, const uint8_t* data) { return a.data < data; };
    std::sort(attached.begin(), attached.end(), [&](const Attached& a, const Attached& b) { return a.data < b.data; });

    const dynamic_array<NavMeshTileData>& tiles = instance.m_Data->m_NavMeshTiles;
    instance.m_TileRefs.assign(tiles.size(), 0);
    for (size_t i = 0; i < tiles.size(); ++i)
    {
        const uint8_t* data = tiles[i].m_MeshData.data();
        Attached* found = std::lower_bound(attached.begin(), attached.end(), data, isBefore);
        // lower_bound gives the first address that isn't lower, so equality must still be tested.
        // If bytes attached from index 3 are now at index 1, their ref moves to 1 and the tile
        // stays in the mesh. Zeroing the entry marks it as kept.
        if (!tiles[i].m_MeshData.empty() && found != attached.end() && found->data == data)
            instance.m_TileRefs[i] = std::exchange(found->ref, 0);
    }
    // Entries with a ref left have no match in the data. They go before the missing tiles are
    // attached, so an outdated tile isn't in the mesh together with its successor.
    for (const Attached& tile : attached)
        if (tile.ref != 0)
            m_World->navMesh.RemoveTile(tile.ref, instance.m_SurfaceId);
    for (size_t i = 0; i < tiles.size(); ++i)
        if (instance.m_TileRefs[i] == 0)
            AttachTile(instance, i);
}
