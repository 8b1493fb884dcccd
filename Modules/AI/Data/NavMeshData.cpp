/*
 * Loads and saves navigation mesh assets, including those of older versions, and keeps their list
 * of tiles compact. The Transfer functions put tile bytes into the machine's order and carry old
 * fields over into today's. CheckConsistency drops height meshes whose indices or nodes point
 * outside their arrays. UpdateTiles treats a tile without bytes as removed, closes the gaps and
 * reports where the new tiles went.
 */
#include "Modules/AI/Data/NavMeshData.h"

#include "Modules/AI/NavMesh/NavMeshTileFormat.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(NavMeshData, "AI")

namespace
{
/// The settings of the oldest assets.
struct NavMeshParams
{
    static const char* GetTypeString() { return "NavMeshParams"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(walkableHeight, "walkableHeight");
        transfer.Transfer(walkableRadius, "walkableRadius");
        transfer.Transfer(walkableClimb, "walkableClimb");
        transfer.Transfer(cellSize, "cellSize");
    }

    // Filled by position in NavMeshData::Transfer, so the order here has to match the list there.
    float walkableHeight, walkableRadius, walkableClimb, cellSize;
};

void SwapTileEndian(dynamic_array<uint8_t>& data)
{
    if (data.empty())
        return;
    // Bytes too few for a header are left as they are: neither swap runs, and both errors are
    // logged.
    const bool hasHeader = data.size() >= sizeof(NavMeshTileHeader);
    if (!hasHeader || !NavMeshHeaderSwapEndian(&data[0]))
        LogError("!NavMeshHeaderSwapEndian(&data[0])");
    if (!hasHeader || !NavMeshDataSwapEndian(&data[0], data.size()))
        LogError("!NavMeshDataSwapEndian(&data[0], data.size())");
}
} // namespace

template <class TransferFunction>
void NavMeshTileData::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_MeshData, "m_MeshData");
    // For the transfer these are plain bytes, so it cannot swap the numbers inside; that is done
    // here once they are read.
    if (TransferFunction::kIsReading && transfer.HasFlag(kTransferSwapBytes))
        SwapTileEndian(m_MeshData);
    transfer.Transfer(m_Hash, "m_Hash");
}

template <class TransferFunction>
void HeightmapData::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(surfaceToTerrain, "surfaceToTerrain");
    transfer.Transfer(terrainData, "terrainData");
    transfer.Transfer(isRotated, "isRotated");
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        // Version 1 held a position in place of the matrix. Its negative becomes the translation:
        // (10, 0, 5) gives (-10, 0, -5), which takes that point to the origin. If the field was
        // not read, the matrix stays as it is.
        Vector3f position = Vector3f::kZero;
        transfer.Transfer(position, "position");
        if (transfer.DidReadLastField())
            surfaceToTerrain.SetTranslate(-position);
        isRotated = false;
    }
}

template <class TransferFunction>
void HeightMeshData::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Vertices, "m_Vertices");
    transfer.Transfer(m_Indices, "m_Indices");
    transfer.Transfer(m_Bounds, "m_Bounds");
    transfer.Transfer(m_Nodes, "m_Nodes");
}

template <class TransferFunction>
void NavMeshData::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_NavMeshTiles, "m_NavMeshTiles");
    transfer.Transfer(m_NavMeshBuildSettings, "m_NavMeshBuildSettings");
    transfer.Transfer(m_Heightmaps, "m_Heightmaps");
    transfer.Transfer(m_HeightMeshes, "m_HeightMeshes");
    transfer.Transfer(m_OffMeshLinks, "m_OffMeshLinks");
    transfer.Transfer(m_SourceBounds, "m_SourceBounds");
    transfer.Transfer(m_Rotation, "m_Rotation");
    transfer.Transfer(m_Position, "m_Position");
    transfer.Transfer(m_AgentTypeID, "m_AgentTypeID");
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        NavMeshBuildSettings& settings = m_NavMeshBuildSettings;
        // Starts from today's values, so what the old block lacks comes back unchanged.
        NavMeshParams old{settings.agentHeight, settings.agentRadius, settings.agentClimb, settings.cellSize};
        transfer.Transfer(old, "m_NavMeshParams");
        settings.agentHeight = old.walkableHeight;
        settings.agentRadius = old.walkableRadius;
        settings.agentClimb = old.walkableClimb;
        settings.cellSize = old.cellSize;
    }
}
IMPLEMENT_OBJECT_TRANSFER(NavMeshData)

void NavMeshData::CheckConsistency()
{
    Super::CheckConsistency();
    // Goes backwards, as erasing moves later elements down: going forwards would skip the one
    // after each erased mesh.
    for (size_t i = m_HeightMeshes.size(); i-- > 0;)
        if (!m_HeightMeshes[i].IsConsistent())
            m_HeightMeshes.erase(&m_HeightMeshes[i]);
}

void NavMeshData::MainThreadCleanup()
{
    GetNavMeshManager().OnNavMeshDataDestroyed(*this);
    Super::MainThreadCleanup();
}

void NavMeshData::UpdateTiles(const dynamic_array<int32_t>& removedTiles, dynamic_array<NavMeshTileData>& newTiles,
                              dynamic_array<int32_t>& newIndices)
{
    newIndices.clear_dealloc();
    // Removed tiles are just emptied for now. Erasing them one by one would shift the others and
    // make the remaining indices wrong.
    for (const int32_t index : removedTiles)
        m_NavMeshTiles[index].m_MeshData.clear_dealloc();

    size_t count = 0;
    for (NavMeshTileData& tile : m_NavMeshTiles)
        if (!tile.m_MeshData.empty())
        {
            // With tiles A, B, C and B removed, A stays at 0 and C moves to 1; the first new tile
            // gets 2. The test keeps a tile from being moved onto itself. Indices held from before
            // the call may now be wrong.
            if (&tile != &m_NavMeshTiles[count])
                m_NavMeshTiles[count] = std::move(tile);
            ++count;
        }
    m_NavMeshTiles.resize(count);

    for (NavMeshTileData& tile : newTiles)
    {
        newIndices.push_back(m_NavMeshTiles.size());
        m_NavMeshTiles.push_back(std::move(tile));
    }
    newTiles.clear_dealloc();
}

bool HeightMeshData::IsConsistent() const
{
    // As unsigned, a negative index becomes huge and fails the same test.
    for (const int32_t index : m_Indices)
        if (uint32_t(index) >= m_Vertices.size())
            return false;
    const size_t triangleCount = m_Indices.size() / 3;
    for (size_t i = 0; i < m_Nodes.size(); ++i)
    {
        const HeightMeshBVNode& node = m_Nodes[i];
        // Below 0, the skip may lead at most to just past the last node: with 5 nodes, node 2 may
        // hold -3 but not -4. Otherwise the triangles must lie within the mesh: of 4, first 3 and
        // count 1 pass, count 2 fails. 64 bits keep the negation and the sum from overflowing.
        const bool isInside = node.i < 0 ? -int64_t(node.i) <= int64_t(m_Nodes.size() - i)
                                         : node.n >= 0 && uint64_t(node.i) + node.n <= triangleCount;
        if (!isInside)
            return false;
    }
    // Rejects a last triangle that is cut short, as with 7 indices. A mesh without indices and
    // nodes passes.
    return m_Indices.size() % 3 == 0;
}
