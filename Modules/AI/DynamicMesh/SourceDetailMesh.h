#pragma once

#include "Modules/AI/DynamicMesh/PolygonClipping.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Vector2f.h"

/// The triangles that tell a tile's exact heights, relative to the tile's middle. The pieces of its polygons get their
/// heights from here.
class SourceDetailMesh
{
public:
    explicit SourceDetailMesh(const NavMeshTileLayout& tile);

    /// Calls `visit(corners)` for the triangles of a polygon that may lie over or under the box.
    template <class Visit>
    void QueryDetailTriangles(uint32_t poly, const Vector3f& min, const Vector3f& max, const Visit& visit) const
    {
        const auto visitTriangle = [&](int32_t triangle)
        {
            Vector3f corners[3];
            GetTriangle(poly, triangle, corners);
            visit(corners);
        };
        const Tree tree = m_Trees[poly];
        if (tree.count == 0)
        {
            const int32_t count = m_Tile.m_DetailMeshes[poly].m_TriCount;
            for (int32_t i = 0; i < count; ++i)
                visitTriangle(i);
        }
        for (int32_t i = 0; i < tree.count;)
        {
            const DetailBVNode& node = m_BVNodes[tree.first + i];
            const bool isNear = !(min.x > node.m_Bounds.m_Max.x || node.m_Bounds.m_Min.x > max.x ||
                                  min.z > node.m_Bounds.m_Max.z || node.m_Bounds.m_Min.z > max.z);
            const bool isLeaf = node.m_Index >= 0;
            if (isNear && isLeaf)
                visitTriangle(node.m_Index);
            i += isNear || isLeaf ? 1 : 1 - node.m_Index;
        }
    }

    /// The box around the polygon, with the corners that only its triangles have.
    MinMaxAABB GetPolyBounds(uint32_t poly) const;
    const NavMeshTileLayout& GetTile() const { return m_Tile; }
    const Vector3f& GetCenter() const { return m_Center; }

private:
    struct DetailBVNode
    {
        MinMaxAABB m_Bounds;
        int32_t m_Index; // the triangle; below 0, how many nodes lie below this one
    };
    struct Tree
    {
        int32_t first = 0, count = 0;
    };

    void GetTriangle(uint32_t poly, int32_t triangle, Vector3f (&corners)[3]) const
    {
        m_Tile.GetDetailTriangle(m_Tile.m_Polys[poly], triangle, corners);
        for (Vector3f& corner : corners)
            corner -= m_Center;
    }
    void BuildDetailBVTree(DetailBVNode* first, DetailBVNode* last);

    NavMeshTileLayout m_Tile;
    Vector3f m_Center;
    dynamic_array<Tree> m_Trees{kMemTempAlloc}; // of each polygon with many triangles
    dynamic_array<DetailBVNode> m_BVNodes{kMemTempAlloc};
};

/// Puts the corners of all pieces onto the ground from which they were cut.
void ProjectVertices(DynamicMesh& mesh, const SourceDetailMesh& source);

/// Adds the points of everything that lies inside the planes, as seen from above.
void CollectClippedSurface(dynamic_array<Vector2f>& points, const SourceDetailMesh& source, uint32_t poly,
                           const MinMaxAABB& box, const dynamic_array<Vector4f>& planes, float epsilon);

/// The triangles of a polygon's piece.
struct DetailMeshResult
{
    using bitwise_movable = DetailMeshResult;

    dynamic_array<Vector3f> m_Verts{kMemTempAlloc}; ///< where the tile has them
    dynamic_array<uint16_t> m_Indices{kMemTempAlloc};
};
/// Cuts the triangles of each polygon. The result is empty for polygons that were not cut, and where nothing is to be
/// had.
void ClipDetailMesh(dynamic_array<DetailMeshResult>& results, const DynamicMesh& mesh, const SourceDetailMesh& source);

/// Makes the bytes of a tile, in the AI's memory and without a tree. Returns null when there is no memory.
uint8_t* DynamicMeshToTile(const DynamicMesh& mesh, const SourceDetailMesh& source,
                           const dynamic_array<DetailMeshResult>& results, uint32_t& size);
