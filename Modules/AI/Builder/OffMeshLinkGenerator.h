#pragma once

#include "Modules/AI/Builder/NavMeshBuildState.h"
#include "Modules/AI/Builder/RecastObjects.h"
#include "Modules/AI/NavMesh/NavMeshQuery.h"

/// Finds ways between the edges of the ground: down a ledge, and across a gap. Each tile of a build leaves its voxels
/// and polygons here; when all are there, Generate looks at one after the other.
///
///     generator.SetTile({2, 3}, std::move(voxels), std::move(mesh), std::move(detail));     // jobs, each its own
///     generator.Generate(data.m_OffMeshLinks);                                              // one job
class OffMeshLinkGenerator
{
public:
    /// Whether the settings ask for any links.
    static bool IsWanted(const NavMeshBuildSettings& settings);

    OffMeshLinkGenerator(const NavMeshBuildSettings& settings, const VoxelConfig& voxels, BuildTileCoord first,
                         BuildTileCoord last);

    void SetTile(BuildTileCoord tile, Heightfield solid, PolyMesh mesh, PolyMeshDetail detail);
    void Generate(dynamic_array<AutoOffMeshLinkData>& links);

private:
    struct OffMeshLinkTileCell
    {
        Heightfield heightfield;
        PolyMesh polyMesh;
        PolyMeshDetail detailMesh;
        dynamic_array<uint8_t> tileData; // the mesh reads these bytes
        NavMeshPolyRef tileRef = 0;
    };
    struct WallEdge
    {
        Vector3f start, end;
        Vector3f normal; // points away from the ground
    };
    struct LinkCandidate
    {
        Vector3f start, end;
    };
    /// The heights between which nothing may be in the way.
    struct Band
    {
        float low, high;
    };

    OffMeshLinkTileCell* GetCell(int32_t x, int32_t z);
    const rcHeightfield* GetHeightfieldAt(const Vector3f& point) const;
    void AddWindowTile(int32_t x, int32_t z);
    void GenerateTileLinks(int32_t x, int32_t z, dynamic_array<AutoOffMeshLinkData>& links);
    void ReleaseCell(int32_t x, int32_t z);

    void CollectWallEdges(const OffMeshLinkTileCell& cell, dynamic_array<WallEdge>& edges) const;
    void CollectDropDownLinks(const WallEdge& edge, dynamic_array<LinkCandidate>& links) const;
    void CollectJumpAcrossLinks(const WallEdge& edge, dynamic_array<LinkCandidate>& links) const;
    float FindDropBelow(const Vector3f& point, float depth) const;
    template <class GetBand>
    bool IsPathBlocked(const Vector3f& start, const Vector3f& end, const GetBand& getBand) const;
    bool IsDropDownPathBlocked(const Vector3f& start, const Vector3f& landing) const;
    bool IsJumpPathBlocked(const Vector3f& start, const Vector3f& landing) const;
    float GetSampleSpacing() const;

    const NavMeshBuildSettings m_Settings;
    const VoxelConfig m_Voxels;
    const BuildTileCoord m_First;
    const int32_t m_Width, m_Height;
    std::unique_ptr<OffMeshLinkTileCell[]> m_Cells; // rows along x
    NavMesh m_NavMesh;                              // of this build alone
    NavMeshQuery m_Query;
    int32_t m_SurfaceId = 0;
};
