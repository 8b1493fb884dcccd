#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"

#include <span>

/// What lies around a polygon, in its tile's space.
struct PolyGeometry
{
    static constexpr int kNeighborsPerEdge = 4;

    PolyGeometry(const NavMesh& navMesh, NavMeshPolyRef ref)
        : count(navMesh.GetPolyGeometry(ref, vertices, neighbors, kNeighborsPerEdge))
    {
    }

    /// The edge before vertex 0 comes first: function(start, end, the polygons behind it).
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

    Vector3f vertices[kNavMeshVertsPerPoly];
    NavMeshPolyRef neighbors[kNavMeshVertsPerPoly * kNeighborsPerEdge]; ///< of each edge, up to the first 0
    int count;
};
