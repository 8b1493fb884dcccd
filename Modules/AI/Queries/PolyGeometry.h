#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"

#include <span>

/// The outline of a polygon in its tile's space.
struct PolyCorners
{
    PolyCorners(const NavMesh& navMesh, NavMeshPolyRef ref, NavMeshPolyRef* neighbors = nullptr,
                int neighborsPerEdge = 0)
        : count(navMesh.GetPolyGeometry(ref, vertices, neighbors, neighborsPerEdge))
    {
    }

    Vector3f vertices[kNavMeshVertsPerPoly];
    int count;
};

/// A polygon's corners, and the polygons that lie around it.
struct PolyGeometry : PolyCorners
{
    static constexpr int kNeighborsPerEdge = 4;

    PolyGeometry(const NavMesh& navMesh, NavMeshPolyRef ref) : PolyCorners(navMesh, ref, neighbors, kNeighborsPerEdge)
    {
    }

    /// Calls function(start, end, the polygons behind it) for each edge. The edge before vertex 0 comes first.
    template <class Function>
    void ForEachEdge(const Function& function) const
    {
        for (int i = 0, j = count - 1; i < count; j = i++)
        {
            const NavMeshPolyRef* const first = neighbors + j * kNeighborsPerEdge;
            size_t neighborCount = 0;
            while (neighborCount < kNeighborsPerEdge && first[neighborCount])
                ++neighborCount;
            function(vertices[j], vertices[i], std::span(first, neighborCount));
        }
    }

    NavMeshPolyRef neighbors[kNavMeshVertsPerPoly * kNeighborsPerEdge]; ///< of each edge, up to the first 0
};
