#pragma once

#include "Modules/AI/Data/NavMeshData.h"

/// Knows the exact ground of the surfaces that have one: triangles that follow it closely, and terrains.
///
///     Vector3f position = ...;                       // on a polygon, which is flatter than the ground
///     heights.GetHeight(position, surfaceId);
///
/// Surfaces come and go on the main thread; jobs may ask meanwhile, as long as none does.
class HeightMeshQuery
{
public:
    bool IsEmpty() const { return m_Surfaces.empty(); }

    /// Uses the data as they lie there: they stay until the surface is removed. One that is there already is replaced.
    void AddSurface(int32_t surfaceId, const NavMeshData& data, const Vector3f& position, const Quaternionf& rotation,
                    float cellSize, float agentClimb);
    void RemoveSurface(int32_t surfaceId);

    /// Puts a position, which is in the world, onto the ground: the highest that an agent there could step on. Returns
    /// false, and changes nothing, where there is none.
    bool GetHeight(Vector3f& position, int32_t surfaceId) const;

private:
    struct Surface
    {
        int32_t id;
        const NavMeshData* data;
        Vector3f position;
        Quaternionf rotation;
        float cellSize;
        float agentClimb;
        bool isRotated;
    };

    Surface* FindOrNext(int32_t surfaceId);
    static float GetHeightOfMeshes(const Surface& surface, const Vector3f& point);
    static float GetHeightOfTerrains(const Surface& surface, const Vector3f& point);

    dynamic_array<Surface> m_Surfaces{kMemAI}; // by ID
};

/// Whether a rotation does anything. Also false for the opposite of the identity.
bool IsRotated(const Quaternionf& rotation);

/// Puts triangles into a tree, with at most `maxTrianglesPerLeaf` in a leaf, and into its order.
void BuildHeightMeshBVTree(const dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& indices,
                           dynamic_array<HeightMeshBVNode>& nodes, int32_t maxTrianglesPerLeaf);
