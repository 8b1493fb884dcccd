#pragma once

#include "Modules/AI/Data/NavMeshData.h"
#include "Runtime/Math/MinMaxAABB.h"

struct NavMeshTileLayout;

/// Builds the exact ground of a navigation mesh: the triangles of its sources that lie near the tiles.
///
///     HeightMeshBuilder builder(tolerance);
///     builder.AddSourceMesh(vertices, triangles);       // of each source, in the space of the tiles
///     builder.MarkTileTriangles(tile);                  // of each tile
///     builder.BuildHeightMesh(data.m_HeightMeshes);     // at most one
///
/// For one job.
class HeightMeshBuilder
{
public:
    /// Makes a builder. The tolerance tells how far above or below a tile its ground may lie.
    explicit HeightMeshBuilder(float verticalTolerance) : m_VerticalTolerance(verticalTolerance) {}

    void AddSourceMesh(const dynamic_array<Vector3f>& vertices, const dynamic_array<int32_t>& triangles);
    void MarkTileTriangles(const NavMeshTileLayout& tile);
    void BuildHeightMesh(dynamic_array<HeightMeshData>& meshes) const;

private:
    struct HeightMeshSource
    {
        using bitwise_movable = HeightMeshSource;

        template <class Visit>
        void QueryTriangles(const MinMaxAABB& box, const Visit& visit) const;
        template <class Ground>
        void Cover(const Ground& ground, float tolerance);

        dynamic_array<Vector3f> vertices{kMemAI};
        dynamic_array<int32_t> indices{kMemAI};
        dynamic_array<bool> covered{kMemAI}; // by a tile, of each triangle
        dynamic_array<HeightMeshBVNode> nodes{kMemAI};
        MinMaxAABB bounds;
    };

    float m_VerticalTolerance;
    dynamic_array<HeightMeshSource> m_Sources{kMemAI};
};
