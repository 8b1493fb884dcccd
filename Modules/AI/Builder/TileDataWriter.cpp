/*
 * Turns Recast's polygon mesh and detail mesh into one block of bytes: a header, then arrays that
 * the layout finds inside the same block. The counts go into the header first, because they decide
 * the size of the block and where its arrays lie. The arrays are then filled in place, and on the
 * way each polygon yields a leaf box. The leaves are sorted into a bounding volume tree at the
 * end, when the vertices and detail heights that they depend on are known.
 */
#include "Modules/AI/Builder/TileDataWriter.h"

#include "Modules/AI/NavMesh/NavMeshTileFormat.h"

#include <Recast.h>
#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{
constexpr uint16_t kNoVertex = RC_MESH_NULL_IDX;

// Unused places at the end of a polygon hold kNoVertex. A full polygon has none, so the search
// ends at kNavMeshVertsPerPoly, which is then the right count.
int CountVertices(const uint16_t* polygon)
{
    return std::find(polygon, polygon + kNavMeshVertsPerPoly, kNoVertex) - polygon;
}

/// A polygon has its vertices, then what its edges lead to.
const uint16_t* GetPolygon(const rcPolyMesh& mesh, int32_t index)
{
    // The stride is right only if mesh.nvp equals kNavMeshVertsPerPoly, which CreateTileData
    // checks first.
    return mesh.polys + 2 * kNavMeshVertsPerPoly * index;
}

// Adds to detailVertCount, so it needs a fresh header. The counts must match what CreateTileData
// writes later, or its loops would run past their arrays.
void Describe(const rcPolyMesh& mesh, const rcPolyMeshDetail& detail, NavMeshTileHeader& header)
{
    header.polyCount = header.detailMeshCount = mesh.npolys;
    header.vertCount = mesh.nverts;
    for (int32_t i = 0; i < mesh.npolys; ++i) // the detail repeats the polygon's own vertices
        header.detailVertCount += detail.meshes[4 * i + 1] - CountVertices(GetPolygon(mesh, i));
    header.detailTriCount = detail.ntris;
    // A binary tree with n leaves has 2n - 1 nodes, so one place stays zero: 3 polygons use 5 of
    // 6.
    header.bvNodeCount = 2 * mesh.npolys;
    header.bmin = Vector3f(mesh.bmin[0], mesh.bmin[1], mesh.bmin[2]);
    header.bmax = Vector3f(mesh.bmax[0], mesh.bmax[1], mesh.bmax[2]);
    header.bvQuantFactor = 1 / mesh.cs;
}

/// Converts Recast's code for what an edge leads to.
uint16_t GetNeighbour(uint16_t code)
{
    // Without the border bit the code is a polygon's index. It is stored one higher, as 0 means no
    // neighbour.
    if (!(code & kNavMeshBorder))
        return code + 1;
    switch (code & 0xF)
    {
    case 0:
        return kNavMeshBorder | kSideMinusX;
    case 1:
        return kNavMeshBorder | kSidePlusZ;
    case 2:
        return kNavMeshBorder | kSidePlusX;
    case 3:
        return kNavMeshBorder | kSideMinusZ;
    default:
        // An edge that leads nowhere is 0xFFFF in Recast: it has the border bit, but its low four
        // bits are 15, so it ends here.
        return 0;
    }
}

/// A polygon's leaf of the tree: the cells that it lies in, and how high.
struct Leaf
{
    /// `vertex` counts in cells.
    void AddCell(const uint16_t* vertex)
    {
        // Height is left out, because the detail vertices can lie above or below the polygon's
        // corners. AddHeight takes both.
        for (const int axis : {0, 2})
        {
            node.m_BMin[axis] = std::min(node.m_BMin[axis], vertex[axis]);
            node.m_BMax[axis] = std::max(node.m_BMax[axis], vertex[axis]);
        }
    }
    void AddHeight(float height)
    {
        lowest = std::min(lowest, height);
        highest = std::max(highest, height);
    }
    /// Heights are stored in cells, too.
    const NavMeshBVNode& Finish(float bottom, float cellSize)
    {
        // Divides by the horizontal cell size, to agree with bvQuantFactor, which is one factor
        // for all axes. The clamp comes before the cast, as converting a float outside uint16_t's
        // range is undefined.
        const auto toCells = [&](float height) { return uint16_t(std::clamp(height / cellSize, 0.0F, 65535.0F)); };
        node.m_BMin[1] = toCells(std::floor(lowest - bottom));
        node.m_BMax[1] = toCells(std::ceil(highest - bottom));
        return node;
    }

    NavMeshBVNode node;
    float lowest = __FLT_MAX__, highest = -__FLT_MAX__;
};

// Writes the tree depth first, a parent right before its children. `nodes` needs room for 2n - 1
// nodes.
struct TreeWriter
{
    NavMeshBVNode* nodes;
    int32_t count = 0;

    // Needs at least one leaf, and reorders the leaves in place. That does no harm, since m_Index
    // says which polygon a leaf belongs to.
    void Subdivide(NavMeshBVNode* first, NavMeshBVNode* last)
    {
        NavMeshBVNode& node = nodes[count++];
        if (last - first == 1)
        {
            node = *first;
            return;
        }
        // Kept for the end: `count` moves on while the children are written.
        const int32_t index = &node - nodes;
        node = *first;
        for (const NavMeshBVNode* item = first; item != last; ++item)
            for (int i = 0; i < 3; ++i)
            {
                node.m_BMin[i] = std::min(node.m_BMin[i], item->m_BMin[i]);
                node.m_BMax[i] = std::max(node.m_BMax[i], item->m_BMax[i]);
            }
        int32_t size[3];
        for (int i = 0; i < 3; ++i)
            size[i] = node.m_BMax[i] - node.m_BMin[i];
        // Splits along the longest side. On a tie the lower axis wins: sizes 10, 4, 10 give x.
        const int axis = size[2] > std::max(size[0], size[1]) ? 2 : size[1] > size[0] ? 1 : 0;
        std::sort(first, last,
                  [=](const NavMeshBVNode& a, const NavMeshBVNode& b) { return a.m_BMin[axis] < b.m_BMin[axis]; });
        // Halving by number rather than by position leaves neither half empty, even if all boxes
        // are the same, so the recursion ends.
        NavMeshBVNode* middle = first + (last - first) / 2;
        Subdivide(first, middle);
        Subdivide(middle, last);
        // Inner nodes are negative, leaves are not. The amount is the size of the subtree with its
        // root, so a search that misses the box can skip that far. Three leaves give -5 at the
        // root and -3 at the inner node in place 2.
        node.m_Index = -(count - index);
    }
};
} // namespace

void CreateEmptyTileData(dynamic_array<uint8_t>& data, int32_t agentTypeID, int32_t tileX, int32_t tileZ)
{
    const NavMeshTileHeader header = {.x = tileX, .y = tileZ, .agentTypeId = agentTypeID};
    data.resize(sizeof(header));
    memcpy(data.data(), &header, sizeof(header));
}

bool CreateTileData(dynamic_array<uint8_t>& data, const rcPolyMesh& mesh, const rcPolyMeshDetail& detail,
                    int32_t agentTypeID, int32_t tileX, int32_t tileZ)
{
    // Indices have 16 bits. With 65534 vertices the highest is 65533, which stays clear of
    // kNoVertex.
    constexpr int32_t kMaxVertices = 65534;
    if (mesh.nvp != kNavMeshVertsPerPoly || mesh.nverts <= 0 || mesh.nverts > kMaxVertices || mesh.npolys <= 0)
        return false;

    NavMeshTileHeader header = {.x = tileX, .y = tileZ, .agentTypeId = agentTypeID};
    Describe(mesh, detail, header);
    // resize() fills just the elements that it adds, so the old ones must go first. Unused vertex
    // places of polygons and the spare tree node then stay zero.
    data.clear();
    data.resize(GetTileDataSize(header), 0);
    // The header must be in the bytes before the layout is taken from them. From here on `data`
    // must not be resized, as the layout points into it.
    memcpy(data.data(), &header, sizeof(header));
    NavMeshTileLayout tile;
    GetTileDataLayout(data.data(), tile);

    auto* vertices = const_cast<Vector3f*>(tile.m_Verts);
    for (int32_t i = 0; i < mesh.nverts; ++i)
    {
        const uint16_t* vertex = mesh.verts + 3 * i;
        vertices[i] =
            header.bmin + Vector3f(float(vertex[0]) * mesh.cs, float(vertex[1]) * mesh.ch, float(vertex[2]) * mesh.cs);
    }

    auto* polygons = const_cast<NavMeshPoly*>(tile.m_Polys);
    auto* details = const_cast<NavMeshPolyDetail*>(tile.m_DetailMeshes);
    auto* detailVertices = const_cast<Vector3f*>(tile.m_DetailVerts);
    dynamic_array<NavMeshBVNode> leaves(kMemTempAlloc);
    // Where the next polygon's extra vertices go. It ends at header.detailVertCount.
    uint32_t detailBase = 0;
    for (int32_t i = 0; i < mesh.npolys; ++i)
    {
        const uint16_t* source = GetPolygon(mesh, i);
        const uint32_t* sourceDetail = detail.meshes + 4 * i; // vertices, their count, triangles, their count
        NavMeshPoly& polygon = polygons[i];
        polygon.m_VertCount = CountVertices(source);
        polygon.m_Area = DecodeArea(mesh.areas[i]);
        // One bit for an area. The codes 5 and 6 differ only in links: both are area 3, so the
        // flag is 8.
        polygon.m_Flags = 1u << polygon.m_Area;
        Leaf leaf = {{.m_BMin = {0xFFFF, 0xFFFF, 0xFFFF}, .m_Index = i}};
        for (int j = 0; j < polygon.m_VertCount; ++j)
        {
            polygon.m_Verts[j] = source[j];
            polygon.m_Neis[j] = GetNeighbour(source[kNavMeshVertsPerPoly + j]);
            leaf.AddCell(mesh.verts + 3 * source[j]);
            leaf.AddHeight(vertices[source[j]].y);
        }

        // The detail lists the polygon's own vertices first, and those are in m_Verts already.
        // With 5 corners and 7 detail vertices, 2 are stored, and a triangle's index 5 means the
        // first of them.
        const uint32_t extraCount = sourceDetail[1] - polygon.m_VertCount;
        details[i] = {detailBase, sourceDetail[2], uint16_t(extraCount), uint16_t(sourceDetail[3])};
        const float* extra = detail.verts + 3 * (sourceDetail[0] + polygon.m_VertCount);
        for (uint32_t j = 0; j < extraCount; ++j, extra += 3)
        {
            detailVertices[detailBase++] = Vector3f(extra[0], extra[1], extra[2]);
            leaf.AddHeight(extra[1]);
        }
        leaves.push_back(leaf.Finish(header.bmin.y, mesh.cs));
    }

    auto* triangles = const_cast<NavMeshDetailTriangle*>(tile.m_DetailTris);
    for (int32_t i = 0; i < detail.ntris; ++i)
    {
        const uint8_t* triangle = detail.tris + 4 * i;
        // The triangles keep Recast's order, so the first triangle noted in `details` stays valid.
        // The fourth byte holds the flags of the edges.
        triangles[i] = {{triangle[0], triangle[1], triangle[2]}, triangle[3]};
    }
    TreeWriter{const_cast<NavMeshBVNode*>(tile.m_BVTree)}.Subdivide(leaves.begin(), leaves.end());
    return true;
}
