#include "Modules/AI/NavMesh/NavMesh.h"

#include "Modules/AI/NavMesh/NavMeshQuery.h"

#include <algorithm>
#include <atomic>

// How tiles are joined stands in NavMeshLinks.cpp, what lies in a box in NavMeshOverlap.cpp, and connections have
// OffMeshConnections.cpp.

static bool IsSurfaceBefore(const NavMeshSurfaceData& surface, int32_t id)
{
    return surface.m_Id < id;
}

NavMesh::~NavMesh()
{
    CompleteDependencies();
    for (NavMeshQuery* query : m_Queries)
        query->m_NavMesh = nullptr;
    for (uint32_t i = 0; i < m_Tiles.GetCapacity(); ++i)
    {
        FreeWithLabel(m_Tiles[i].m_PolyFirstLink, kMemAI);
        FreeWithLabel(m_Tiles[i].m_PolyOutlines, kMemAI);
        if (m_Tiles[i].m_Flags & kTileFreeData)
            FreeWithLabel(m_Tiles[i].m_Data, kMemAI);
    }
}

void NavMesh::PurgeCompletedDependencies()
{
    erase_if(m_Dependencies, [](const JobFence& fence) { return IsFenceDone(fence); });
}

void NavMesh::CompleteDependencies()
{
    SyncFences(m_Dependencies.data(), m_Dependencies.size());
    m_Dependencies.clear();
}

int32_t NavMesh::AddSurface(int32_t tileCountHint, const NavMeshBuildSettings& settings, const Vector3f& position,
                            const Quaternionf& rotation)
{
    CompleteDependencies();
    // Of all meshes: an ID that somebody kept never names another surface. Builds have meshes of their own.
    static std::atomic<uint32_t> s_NextSurfaceId{1};
    int32_t id;
    do
        id = int32_t(s_NextSurfaceId++);
    while (id == 0 || FindSurface(id));

    NavMeshSurfaceData& surface = FindOrCreateSurface(id);
    surface.m_Settings = settings;
    surface.m_Position = position;
    surface.m_Rotation = rotation;
    surface.m_Tiles.reserve(std::max(tileCountHint, 0));
    return id;
}

bool NavMesh::RemoveSurface(int32_t surfaceId)
{
    CompleteDependencies();
    const NavMeshSurfaceData* surface = FindSurface(surfaceId);
    if (surface)
        m_Surfaces.erase(surface);
    return surface != nullptr;
}

void NavMesh::SetSurfaceSettings(int32_t surfaceId, const NavMeshBuildSettings& settings)
{
    CompleteDependencies();
    FindOrCreateSurface(surfaceId).m_Settings = settings;
}

const NavMeshSurfaceData* NavMesh::FindSurface(int32_t surfaceId) const
{
    const auto found = std::lower_bound(m_Surfaces.begin(), m_Surfaces.end(), surfaceId, IsSurfaceBefore);
    return found != m_Surfaces.end() && found->m_Id == surfaceId ? found : nullptr;
}

NavMeshSurfaceData& NavMesh::FindOrCreateSurface(int32_t surfaceId)
{
    auto place = std::lower_bound(m_Surfaces.begin(), m_Surfaces.end(), surfaceId, IsSurfaceBefore);
    if (place == m_Surfaces.end() || place->m_Id != surfaceId)
    {
        place = m_Surfaces.emplace(place);
        place->m_Id = surfaceId;
    }
    return *place;
}

NavMeshStatus NavMesh::GetSurfaceTransform(int32_t surfaceId, Vector3f& position, Quaternionf& rotation) const
{
    const NavMeshSurfaceData* surface = FindSurface(surfaceId);
    if (!surface)
        return kNavMeshFailure;
    position = surface->m_Position;
    rotation = surface->m_Rotation;
    return kNavMeshSuccess;
}

NavMeshPolyRef NavMesh::GetTileRef(const NavMeshTile* tile) const
{
    return tile ? EncodeTileRef(tile->m_Salt, tile - &m_Tiles[0]) : 0;
}

int32_t NavMesh::GetPolyAgentTypeId(NavMeshPolyRef ref) const
{
    if (const OffMeshConnection* connection = GetOffMeshConnectionByRef(ref))
        return connection->m_AgentTypeId;
    const NavMeshTile* tile;
    const NavMeshPoly* poly;
    return NavMeshSucceeded(GetTileAndPolyByRef(ref, tile, poly)) ? tile->m_Header->agentTypeId : -1;
}

int32_t NavMesh::GetPolySurfaceId(NavMeshPolyRef ref) const
{
    const NavMeshTile* tile = GetTileByRef(ref);
    return tile ? tile->m_SurfaceId : 0;
}

int NavMesh::GetPolyGeometry(NavMeshPolyRef ref, Vector3f* vertices, NavMeshPolyRef* neighbors,
                             int neighborsPerEdge) const
{
    const NavMeshTile* tile;
    const NavMeshPoly* poly;
    if (!NavMeshSucceeded(GetTileAndPolyByRef(ref, tile, poly)))
        return 0;
    const int count = poly->m_VertCount;
    if (vertices)
        for (int i = 0; i < count; ++i)
            vertices[i] = tile->m_Verts[poly->m_Verts[i]];
    if (!neighbors)
        return count;

    std::fill_n(neighbors, count * neighborsPerEdge, 0);
    for (uint32_t i = GetFirstLink(ref); i != kNavMeshNone; i = m_Links[i].m_Next)
    {
        const NavMeshPolyLink& link = m_Links[i];
        if (IsOffMeshRef(link.m_Ref) || link.m_Edge >= count)
            continue;
        NavMeshPolyRef* first = neighbors + link.m_Edge * neighborsPerEdge;
        NavMeshPolyRef* free = std::find(first, first + neighborsPerEdge, 0);
        if (free != first + neighborsPerEdge)
            *free = link.m_Ref;
    }
    return count;
}
