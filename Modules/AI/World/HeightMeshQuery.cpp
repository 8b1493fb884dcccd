/*
 * Finds the height of the ground near a point from the detailed triangles and terrains of a
 * surface. GetHeight takes the point into the space of the surface, asks both sources for the
 * highest ground that is still below what the agent can climb, and puts the result back into the
 * world. Surfaces are kept sorted by their id, which FindOrNext relies on. BuildHeightMeshBVTree
 * makes the tree of boxes that the search in the triangles walks through, and reorders the
 * triangles to suit it.
 */
#include "Modules/AI/World/HeightMeshQuery.h"

#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Runtime/Modules/TerrainModuleInterface.h"

#include <algorithm>

// Loses every comparison with a real height, so that "nothing found" needs no flag of its own.
constexpr float kNoHeight = -__builtin_inff();

bool IsRotated(const Quaternionf& rotation)
{
    // A quaternion and its opposite stand for the same rotation, so both signs of the identity
    // count as not rotated. A NaN fails both comparisons and counts as rotated.
    const Quaternionf difference = rotation - Quaternionf::kIdentity, opposite = rotation + Quaternionf::kIdentity;
    constexpr float kToleranceSqr = 1e-10F;
    return !(Dot(difference, difference) <= kToleranceSqr || Dot(opposite, opposite) <= kToleranceSqr);
}

HeightMeshQuery::Surface* HeightMeshQuery::FindOrNext(int32_t surfaceId)
{
    return std::lower_bound(m_Surfaces.begin(), m_Surfaces.end(), surfaceId,
                            [](const Surface& surface, int32_t id) { return surface.id < id; });
}

// Replaces a surface that has the same id. Only the address of the data is kept, so the data must
// outlive the entry. Data without a height mesh just removes the old entry, and GetHeight then
// fails for that id.
void HeightMeshQuery::AddSurface(int32_t surfaceId, const NavMeshData& data, const Vector3f& position,
                                 const Quaternionf& rotation, float cellSize, float agentClimb)
{
    RemoveSurface(surfaceId);
    constexpr float kMinCellSize = 0.001F;
    if (data.HasHeightMeshData())
        m_Surfaces.insert(FindOrNext(surfaceId),
                          {surfaceId, &data, position, rotation, cellSize > kMinCellSize ? cellSize : kMinCellSize,
                           agentClimb, IsRotated(rotation)});
}

void HeightMeshQuery::RemoveSurface(int32_t surfaceId)
{
    Surface* surface = FindOrNext(surfaceId);
    if (surface != m_Surfaces.end() && surface->id == surfaceId)
        m_Surfaces.erase(surface);
}

bool HeightMeshQuery::GetHeight(Vector3f& position, int32_t surfaceId) const
{
    // FindOrNext is not const because it returns a pointer through which one may write. Here it is
    // only read.
    const Surface* surface = const_cast<HeightMeshQuery*>(this)->FindOrNext(surfaceId);
    if (surface == m_Surfaces.end() || surface->id != surfaceId)
        return false;
    Vector3f local = position - surface->position;
    if (surface->isRotated)
        local = RotateVectorByQuat(Conjugate(surface->rotation), local);
    const float height = std::max(GetHeightOfMeshes(*surface, local), GetHeightOfTerrains(*surface, local));
    // The position is still as the caller passed it: it is written only on success.
    if (height == kNoHeight)
        return false;
    // Only the height above the surface changes. On a rotated surface this can move the point in
    // all three world coordinates.
    local.y = height;
    position = (surface->isRotated ? RotateVectorByQuat(surface->rotation, local) : local) + surface->position;
    return true;
}

namespace
{
/// A column around a point, up to what an agent can climb.
struct Column
{
    Vector3f point;
    float reach;
    float ceiling;

    bool Meets(const Vector3f& min, const Vector3f& max) const
    {
        // There is no lower end: ground far below the point counts too. Boxes that merely touch
        // the column do as well.
        return point.x - reach <= max.x && min.x <= point.x + reach && point.z - reach <= max.z &&
               min.z <= point.z + reach && min.y <= ceiling;
    }
    /// The highest point of the triangle in the column.
    float GetHeight(const Vector3f& a, const Vector3f& b, const Vector3f& c) const
    {
        // Four upright planes around the column. For point.x = 5 and reach = 0.5 the first two
        // stand at x = 4.5 and x = 5.5.
        const struct
        {
            Vector3f normal;
            float offset;
        } sides[] = {{Vector3f::kXAxis, reach - point.x},
                     {-Vector3f::kXAxis, reach + point.x},
                     {Vector3f::kZAxis, reach - point.z},
                     {-Vector3f::kZAxis, reach + point.z}};
        // Each of the four planes adds at most one corner to the triangle, so 3 + 4 = 7 are
        // enough. The two arrays take turns as source and result.
        Vector3f polygons[2][7] = {{a, b, c}};
        int count = 3, current = 0;
        for (const auto& side : sides)
        {
            count = ClipPolygonByPlane(polygons[current], count, polygons[1 - current], side.normal, side.offset);
            current = 1 - current;
            if (count < 3)
                return kNoHeight;
        }
        float height = kNoHeight;
        // The piece is flat, so its highest point is one of its corners.
        for (int i = 0; i < count; ++i)
            height = std::max(height, polygons[current][i].y);
        return height;
    }
};
} // namespace

float HeightMeshQuery::GetHeightOfMeshes(const Surface& surface, const Vector3f& point)
{
    const Column column = {point, surface.cellSize, point.y + surface.agentClimb};
    float best = kNoHeight;
    for (const HeightMeshData& mesh : surface.data->m_HeightMeshes)
    {
        const auto testTriangles = [&](int32_t first, int32_t count)
        {
            for (const int32_t* i = &mesh.m_Indices[3 * first]; count > 0; --count, i += 3)
            {
                const float height =
                    column.GetHeight(mesh.m_Vertices[i[0]], mesh.m_Vertices[i[1]], mesh.m_Vertices[i[2]]);
                // A triangle that rises to the ceiling inside the column is left out, not cut off.
                // With point.y = 2 and a climb of 0.5, a height of 2.4 counts and 2.6 does not.
                if (height > best && height < column.ceiling)
                    best = height;
            }
        };
        // A box whose top is below the best height so far cannot improve it, so the search gets
        // faster as it finds something.
        const auto isOfUse = [&](const Vector3f& min, const Vector3f& max)
        { return best <= max.y && column.Meets(min, max); };

        if (mesh.m_Indices.empty() || !isOfUse(mesh.m_Bounds.GetMin(), mesh.m_Bounds.GetMax()))
            continue;
        const int32_t nodeCount = mesh.m_Nodes.size();
        // Without a tree all triangles are tested.
        if (nodeCount == 0)
            testTriangles(0, mesh.m_Indices.size() / 3);
        for (int32_t i = 0; i < nodeCount;)
        {
            const HeightMeshBVNode& node = mesh.m_Nodes[i];
            const bool isLeaf = node.i >= 0, isInside = isOfUse(node.min, node.max);
            if (isInside && isLeaf && node.n > 0)
                testTriangles(node.i, node.n);
            // Nodes stand with each parent before its children, so one step leads into a subtree
            // or past a leaf. A missed inner node with i = -2 leads two nodes on, to its last
            // leaf, whose box lies within the missed one and is turned down as well.
            i += isInside || isLeaf ? 1 : -node.i;
        }
    }
    return best;
}

float HeightMeshQuery::GetHeightOfTerrains(const Surface& surface, const Vector3f& point)
{
    const TerrainModuleInterface* terrains = GetTerrainModuleInterface();
    if (!terrains || surface.data->m_Heightmaps.empty())
        return kNoHeight;
    // Held from looking up the terrain objects until the last one has been sampled.
    const ObjectRegistryLock lock(ObjectRegistryLock::kRead);
    const float ceiling = point.y + surface.agentClimb;
    float best = kNoHeight;
    for (const HeightmapData& heightmap : surface.data->m_Heightmaps)
    {
        const Matrix4x4f& surfaceToTerrain = heightmap.surfaceToTerrain;
        // Asks from the height of the ceiling instead of that of the point.
        const Vector3f raised(point.x, ceiling, point.z);
        float height;
        if (!terrains->SampleHeight(Object::FindLoaded(heightmap.terrainData.GetInstanceID()), Vector3f::kZero,
                                    heightmap.isRotated ? surfaceToTerrain.MultiplyPoint3(raised)
                                                        : raised + surfaceToTerrain.GetPosition(),
                                    height))
            continue;
        // Takes off the shift in y that the point got above, so that the result can be compared
        // with the ceiling and with the heights of the meshes.
        height -= surfaceToTerrain.GetPosition().y;
        if (height > best && height < ceiling)
            best = height;
    }
    return best;
}

// --- The tree ---

namespace
{
struct Item
{
    MinMaxAABB bounds;
    // The place in the old order. Sorting moves the items only, while the old indices stay as they
    // are.
    int32_t triangle;
};

struct TreeBuilder
{
    const dynamic_array<int32_t>& oldIndices;
    dynamic_array<int32_t>& indices;
    dynamic_array<HeightMeshBVNode>& nodes;
    // Must be at least 1. With 0 a single triangle would be divided into nothing and itself
    // without end.
    int32_t maxTrianglesPerLeaf;

    void Subdivide(Item* first, Item* last)
    {
        MinMaxAABB bounds;
        for (const Item* item = first; item != last; ++item)
            bounds.Encapsulate(item->bounds);
        // A number and not a reference, because the calls below add nodes and may move the array.
        const int32_t index = nodes.size(), count = last - first;
        // The node goes in before its children. Its i is the first triangle in the new order,
        // which holds for a leaf and is replaced below for an inner node.
        nodes.push_back({bounds.m_Min, bounds.m_Max, int32_t(indices.size() / 3), count});
        if (count <= maxTrianglesPerLeaf)
        {
            for (const Item* item = first; item != last; ++item)
                indices.insert(indices.end(), &oldIndices[3 * item->triangle], &oldIndices[3 * item->triangle] + 3);
            return;
        }
        const Vector3f size = bounds.m_Max - bounds.m_Min;
        int axis = size.y > size.x ? 1 : 0;
        if (size.z > size[axis])
            axis = 2;
        std::sort(first, last,
                  [&](const Item& a, const Item& b) {
                      // The sum of both ends is twice the center, which sorts the same way without
                      // halving.
                      return a.bounds.m_Min[axis] + a.bounds.m_Max[axis] < b.bounds.m_Min[axis] + b.bounds.m_Max[axis];
                  });
        Subdivide(first, first + count / 2);
        Subdivide(first + count / 2, last);
        // The nodes below this one, negated. The sign marks an inner node, and the amount lets a
        // search pass over them.
        nodes[index].i = -int32_t(nodes.size() - index - 1);
    }
};
} // namespace

// Ten triangles with at most 4 in a leaf are divided into 5 and 5, and these into 2 and 3 each.
// That makes 7 nodes: the root has i = -6, both inner children have -2, and the leaves begin at
// triangles 0, 2, 5 and 7.
void BuildHeightMeshBVTree(const dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& indices,
                           dynamic_array<HeightMeshBVNode>& nodes, int32_t maxTrianglesPerLeaf)
{
    nodes.clear();
    const int32_t count = indices.size() / 3;
    dynamic_array<Item> items(kMemTempAlloc);
    items.resize(count);
    for (int32_t i = 0; i < count; ++i)
    {
        items[i].triangle = i;
        for (int corner = 0; corner < 3; ++corner)
            items[i].bounds.Encapsulate(vertices[indices[3 * i + corner]]);
    }
    // The leaves read the old order while they write the new one, so the two must not share an
    // array.
    const dynamic_array<int32_t> oldIndices = std::move(indices);
    indices.clear();
    indices.reserve(oldIndices.size());
    if (count > 0)
        TreeBuilder{oldIndices, indices, nodes, maxTrianglesPerLeaf}.Subdivide(items.begin(), items.end());
}
