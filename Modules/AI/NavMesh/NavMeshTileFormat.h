#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cstddef>

// A tile of a navigation mesh, as it is stored and built: one run of bytes, with the header in front and the sections
// behind it, in the order of NavMeshTileLayout and without gaps. A mesh uses the bytes as they are: see NavMesh.h.

constexpr uint32_t kNavMeshMagic = 0x444E4156;
constexpr int32_t kNavMeshVersion = 16;
constexpr int kNavMeshVertsPerPoly = 6;
constexpr uint8_t kNotWalkableArea = 1; ///< the built-in area "Not Walkable"

struct NavMeshTileHeader
{
    uint32_t magic = kNavMeshMagic;
    int32_t version = kNavMeshVersion;
    int32_t x = 0; ///< the column in the surface's grid
    int32_t y = 0; ///< the row, along z
    int32_t agentTypeId = 0;
    int32_t polyCount = 0;
    int32_t vertCount = 0;
    int32_t detailMeshCount = 0; ///< one for each polygon
    int32_t detailVertCount = 0;
    int32_t detailTriCount = 0;
    int32_t bvNodeCount = 0; ///< 0: no tree. The last slot is not used
    Vector3f bmin = Vector3f::kZero;
    Vector3f bmax = Vector3f::kZero;
    float bvQuantFactor = 0; ///< from metres to units of the tree: 1 / the size of a cell
};
static_assert(sizeof(NavMeshTileHeader) == 72);

// What an edge leads to: 0 a wall, else polygon - 1 of the same tile, or the tile's border on one side.
constexpr uint16_t kNavMeshBorder = 0x8000;
enum NavMeshSide : uint8_t
{
    kSidePlusX = 0,
    kSidePlusZ = 2,
    kSideMinusX = 4,
    kSideMinusZ = 6,
    kSideInternal = 0xFF
};
constexpr uint8_t OppositeSide(uint8_t side)
{
    return (side + 4) & 7;
}

/// A polygon, convex and clockwise as seen from above. Edge i runs from vertex i to the next.
struct NavMeshPoly
{
    uint16_t m_Verts[kNavMeshVertsPerPoly] = {};
    uint16_t m_Neis[kNavMeshVertsPerPoly] = {};
    uint32_t m_Flags = 0; ///< bit `a` for area `a`
    uint8_t m_VertCount = 0;
    uint8_t m_Area = 0;
    uint8_t m_Unused[2] = {};
};
static_assert(sizeof(NavMeshPoly) == 32);

/// The triangles that tell a polygon's exact height.
struct NavMeshPolyDetail
{
    uint32_t m_VertBase = 0;
    uint32_t m_TriBase = 0;
    uint16_t m_VertCount = 0;
    uint16_t m_TriCount = 0;
};
static_assert(sizeof(NavMeshPolyDetail) == 12);

struct NavMeshDetailTriangle
{
    /// Whether an edge of the triangle lies on the polygon's outline. Edge i runs from corner i to the next.
    bool IsOutline(int edge) const { return (m_EdgeFlags >> (2 * edge) & 3) != 0; }

    uint16_t m_Verts[3] = {}; ///< first the polygon's vertices, then the detail's own
    uint16_t m_EdgeFlags = 0; ///< two bits an edge, set on the polygon's outline
};
static_assert(sizeof(NavMeshDetailTriangle) == 8);

/// A box around polygons, in units of the tree above the tile's least corner. Nodes stand depth first.
struct NavMeshBVNode
{
    uint16_t m_BMin[3] = {};
    uint16_t m_BMax[3] = {};
    int32_t m_Index = 0; ///< the polygon; below 0, how many nodes to skip to leave the subtree
};
static_assert(sizeof(NavMeshBVNode) == 16);

/// The places of the sections of a tile.
struct NavMeshTileLayout
{
    const NavMeshPolyDetail& GetDetail(const NavMeshPoly& poly) const { return m_DetailMeshes[&poly - m_Polys]; }
    /// Reads the corners of a polygon's n-th triangle.
    void GetDetailTriangle(const NavMeshPoly& poly, int n, Vector3f (&corners)[3]) const
    {
        const NavMeshPolyDetail& detail = GetDetail(poly);
        for (int i = 0; i < 3; ++i)
        {
            const uint16_t index = m_DetailTris[detail.m_TriBase + n].m_Verts[i];
            corners[i] = index < poly.m_VertCount ? m_Verts[poly.m_Verts[index]]
                                                  : m_DetailVerts[detail.m_VertBase + index - poly.m_VertCount];
        }
    }

    struct DetailEdge
    {
        const Vector3f &start, &end;
        bool isOutline;
    };
    /// Calls the function for a polygon's triangles, with the last edge of each first.
    template <class Function>
    void ForEachDetailEdge(const NavMeshPoly& poly, const Function& function) const
    {
        const NavMeshPolyDetail& detail = GetDetail(poly);
        for (int n = 0; n < detail.m_TriCount; ++n)
        {
            Vector3f corners[3];
            GetDetailTriangle(poly, n, corners);
            for (int i = 0, j = 2; i < 3; j = i++)
                function(DetailEdge{corners[j], corners[i], m_DetailTris[detail.m_TriBase + n].IsOutline(j)});
        }
    }

    const NavMeshTileHeader* m_Header = nullptr;
    const Vector3f* m_Verts = nullptr;
    const NavMeshPoly* m_Polys = nullptr;
    const NavMeshPolyDetail* m_DetailMeshes = nullptr;
    const Vector3f* m_DetailVerts = nullptr;
    const NavMeshDetailTriangle* m_DetailTris = nullptr;
    const NavMeshBVNode* m_BVTree = nullptr; ///< null without nodes
};

/// Finds the sections of a tile. Returns false when the bytes don't begin like a tile. It looks at nothing else: see
/// IsTileDataConsistent.
bool GetTileDataLayout(const uint8_t* data, NavMeshTileLayout& layout);

/// The number of bytes that the header promises.
uint64_t GetTileDataSize(const NavMeshTileHeader& header);

/// Whether every index of the tile leads to something that is there. The size must be that of GetTileDataSize.
bool IsTileDataConsistent(const NavMeshTileLayout& tile);

// These swap the byte order in place. For data in the other order, swap the header first, and then the rest. They
// return false, and leave the bytes alone, when these are no tile.

bool NavMeshHeaderSwapEndian(uint8_t* data);
/// Swaps everything behind the header, which is in the machine's order already.
bool NavMeshDataSwapEndian(uint8_t* data, size_t size);
