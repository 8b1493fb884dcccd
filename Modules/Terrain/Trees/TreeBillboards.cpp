/*
 * Shows distant trees of a single mesh as pictures, and finds the nearer ones that need their mesh
 * or a billboard of their own. The constructor divides the trees by place into a binary tree of
 * groups, each a continuous range of m_Trees. Cull walks it for a camera: a leaf beyond the mesh
 * distance is shown as one mesh, built when it comes into view and dropped when it leaves, while
 * in nearer leaves each tree is judged by itself. UpdateTree discards the meshes that a changed
 * tree was part of.
 */
#include "Modules/Terrain/Trees/TreeBillboards.h"

#include "Modules/Terrain/Trees/TreeImposter.h"
#include "Modules/Terrain/Trees/TreePlace.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Plane.h"

#include <algorithm>
#include <cmath>

// --- Groups ---

TreeBillboards::TreeBillboards(const TerrainData& data, const Vector3f& terrainPosition)
    : m_TerrainPosition(terrainPosition)
{
    const TreeDatabase& trees = data.GetTreeDatabase();
    for (uint32_t i = 0; i < trees.m_TreeInstances.size(); ++i)
        if (trees.m_PreparedPrototypes[size_t(trees.m_TreeInstances[i].index)].kind == kTreeMesh)
            m_Trees.push_back(i);
    if (m_Trees.empty())
        return;
    Node& root = m_Nodes.emplace_back();
    root.first = 0;
    root.end = uint32_t(m_Trees.size());
    Split(0, data);
}

// Fits the node's bounds to its trees, then divides it at the middle of the longer side of the
// area they cover, down to 500 trees or fewer. Nodes are reached by index, since adding children
// may move the array.
void TreeBillboards::Split(uint32_t index, const TerrainData& data)
{
    constexpr uint32_t kMostTrees = 500;
    const dynamic_array<TreeInstance>& trees = data.GetTreeDatabase().m_TreeInstances;
    MinMaxAABB bounds, places;
    const uint32_t first = m_Nodes[index].first, end = m_Nodes[index].end;
    for (uint32_t i = first; i < end; ++i)
    {
        const TreePlace place(data, m_TerrainPosition, trees[m_Trees[i]]);
        bounds.Encapsulate(MinMaxAABB(place.bounds));
        places.Encapsulate(place.position);
    }
    m_Nodes[index].bounds = bounds;
    const AABB area = places.ToAABB();
    const int axis = area.GetExtent().x > area.GetExtent().z ? 0 : 2;
    if (end - first <= kMostTrees)
        return;
    // Trees beyond the middle come first: places 0, 10, 60 and 100 with the middle at 50 become
    // 60, 100, 0, 10. The two parts may differ in count.
    const uint32_t* const middle = std::stable_partition(
        m_Trees.begin() + first, m_Trees.begin() + end,
        [&](uint32_t tree)
        { return TreePlace(data, m_TerrainPosition, trees[tree]).position[axis] > area.GetCenter()[axis]; });
    const auto split = uint32_t(middle - m_Trees.begin());
    if (split == first || split == end) // all trees are at one place
        return;
    // Both children are added before either is split, because CullNode expects the second right
    // after the first. Index 0 can mean no children, since the root is nobody's child.
    const auto children = uint32_t(m_Nodes.size());
    m_Nodes[index].children = children;
    for (const auto& [begin, last] : {std::pair(first, split), std::pair(split, end)})
    {
        Node& child = m_Nodes.emplace_back();
        child.first = begin;
        child.end = last;
    }
    Split(children, data);
    Split(children + 1, data);
}

bool TreeBillboards::UpdateTree(uint32_t tree, const TerrainData& data)
{
    const uint32_t* const found = std::ranges::find(m_Trees, tree);
    if (found == m_Trees.end())
        return false;
    const auto index = uint32_t(found - m_Trees.begin());
    const TreePlace place(data, m_TerrainPosition, data.GetTreeDatabase().m_TreeInstances[tree]);
    // A parent's range contains those of its children, so this reaches the leaf and the nodes
    // above it. The bounds only grow, and the tree stays in its group even if it has moved away.
    for (Node& node : m_Nodes)
        if (node.first <= index && index < node.end)
        {
            node.bounds.Encapsulate(MinMaxAABB(place.bounds));
            node.mesh.Reset();
        }
    return true;
}

// --- What a camera sees ---

struct TreeBillboards::Culling
{
    const TerrainData& data;
    const TreeImposter& imposter;
    const Vector3f& camera;
    Plane planes[6];
    float squaredBillboardStart;
    float squaredMeshDistance;
    float squaredTreeDistance;
    Vector3f lean;
    InSight& found;

    bool IsInView(const AABB& trees) const
    {
        // Stretches the box towards the lean. With a half height of 10 and a lean of 0.5 along x,
        // the shift is 5: a box from -3 to 3 gets center 5 and extent 8, and so runs from -3 to
        // 13.
        const Vector3f shift = lean * trees.GetExtent().y;
        return IntersectAABBPlaneBounds(AABB(trees.GetCenter() + shift, trees.GetExtent() + Max(shift, -shift)), planes,
                                        6);
    }
};

static float Square(float x)
{
    return x * x;
}

void TreeBillboards::Cull(const SceneCullingParameters& parameters, const Ranges& ranges, const TreeImposter& imposter,
                          const TerrainData& data, InSight& found)
{
    // A negative start has to become 0 before it is squared, or -5 would count as 25.
    Culling culling = {.data = data,
                       .imposter = imposter,
                       .camera = parameters.position,
                       .planes = {},
                       .squaredBillboardStart = Square(std::max(ranges.billboardStart, 0.0F)),
                       .squaredMeshDistance = Square(ranges.meshEnd),
                       .squaredTreeDistance = Square(ranges.treeEnd),
                       .lean = ranges.lean,
                       .found = found};
    ExtractProjectionPlanes(parameters.cullingMatrix, culling.planes);
    // ShowGroup sets the marks anew in each call, and groups left without one lose their mesh
    // below. A mesh therefore lasts only while successive calls see its group.
    for (Node& node : m_Nodes)
        node.isInSight = false;
    CullNode(m_Nodes.front(), culling);
    for (Node& node : m_Nodes)
        if (!node.isInSight)
            node.mesh.Reset();
    std::ranges::sort(found.billboards, std::greater<>(), &TreeInSight::squaredDistance);
}

void TreeBillboards::CullNode(Node& node, Culling& culling)
{
    // Trees are far enough away, however high the camera is.
    AABB area = node.bounds.ToAABB();
    // With the box at the camera's height only the horizontal distance counts, so a camera
    // straight above a group is at distance 0. The single trees below are measured with the height
    // included.
    area.m_Center.y = culling.camera.y;
    const float distance = area.SqrDistance(culling.camera);
    if (distance > culling.squaredTreeDistance)
        return;
    if (node.children != 0)
    {
        CullNode(m_Nodes[node.children], culling);
        CullNode(m_Nodes[node.children + 1], culling);
        return;
    }
    if (distance > culling.squaredMeshDistance)
        return ShowGroup(node, culling);
    for (uint32_t i = node.first; i < node.end; ++i)
    {
        const uint32_t tree = m_Trees[i];
        const TreePlace place(culling.data, m_TerrainPosition, culling.data.GetTreeDatabase().m_TreeInstances[tree]);
        const float toTree = SqrMagnitude(place.position - culling.camera);
        if (toTree >= culling.squaredTreeDistance)
            continue;
        // The two ranges may overlap. With a billboard start of 50 and a mesh end of 60, a tree at
        // 55 has 3025, between 2500 and 3600, and can go into both lists.
        if (toTree < culling.squaredMeshDistance)
            culling.found.meshes.push_back({tree, toTree}); // even behind the camera: its shadow may be in view
        if (toTree >= culling.squaredBillboardStart && culling.IsInView(place.bounds))
            culling.found.billboards.push_back({tree, toTree});
    }
}

void TreeBillboards::ShowGroup(Node& group, Culling& culling)
{
    if (!culling.IsInView(group.bounds.ToAABB()))
        return;
    group.isInSight = true;
    if (!group.mesh)
    {
        group.mesh = OwnedObject(Mesh::Create());
        group.mesh->SetHideFlags(kHiddenAndNeverSaved);
        group.mesh->SetName("tree billboard");
        BuildMesh(*group.mesh, {m_Trees.data() + group.first, m_Trees.data() + group.end}, culling.imposter,
                  culling.data);
        // BuildMesh lists the quads in the order of m_Trees, so the sort that follows must not be
        // skipped.
        group.sector = kNotSorted;
    }
    SortBillboards(group, culling.camera, culling.data);
    culling.found.groups.push_back(group.mesh);
}

// --- Meshes ---

static void SetQuads(Mesh& mesh, std::span<const uint32_t> order)
{
    // Corners 0 to 3 are bottom left, bottom right, top left and top right, and both triangles
    // wind the same way. Quad 5 becomes 20, 21, 22 and 22, 21, 23.
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    indices.reserve(order.size() * 6);
    for (const uint32_t quad : order)
        for (const uint32_t corner : {0, 1, 2, 2, 1, 3})
            indices.push_back(quad * 4 + corner);
    mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles, false);
}

void TreeBillboards::BuildMesh(Mesh& mesh, std::span<const uint32_t> trees, const TreeImposter& imposter,
                               const TerrainData& data) const
{
    constexpr size_t kMostWith16Bits = 65536 / 4;
    const size_t count = trees.size() * 4;
    dynamic_array<Vector3f> positions(kMemTempAlloc);
    dynamic_array<ColorRGBA32> colors(kMemTempAlloc);
    dynamic_array<Vector2f> pictures(kMemTempAlloc), offsets(kMemTempAlloc);
    dynamic_array<uint32_t> order(kMemTempAlloc);
    MinMaxAABB bounds;
    for (const uint32_t index : trees)
    {
        const TreeInstance& tree = data.GetTreeDatabase().m_TreeInstances[index];
        const TreePlace place(data, m_TerrainPosition, tree);
        const PreparedTreePrototype& prototype = place.prototype;
        // The billboards of mirrored trees aren't mirrored, since their pictures contain the light.
        const float width = std::abs(place.scale.x * prototype.scale.x), height = place.scale.y * prototype.scale.y;
        // Widens the vertical span to the tree's width if that is greater. With width 6, height 4
        // and top 4, size is 6 and margin 1, so at scale 1 the billboard reaches from -1 to 5 in
        // height.
        const float size = std::max(prototype.treeWidth, prototype.meshHeight);
        const float margin = (size - prototype.meshHeight) * 0.5F;
        const float reach = width * prototype.treeWidth * 0.5F;
        const float bottom = (prototype.meshTop - prototype.meshHeight - margin) * height;
        const float top = (prototype.meshTop + margin) * height;
        const Rectf& picture = imposter.GetPicture(size_t(tree.index));
        const ColorRGBA32 color(imposter.GetTreeColor(tree));
        for (int corner = 0; corner < 4; ++corner)
        {
            const bool isRight = corner & 1, isTop = corner & 2;
            // All four corners lie at the tree's place. What spreads them is in the second texture
            // coordinates, and their size from above is in the y of the first.
            positions.push_back(place.position);
            colors.push_back(color);
            // From above, a tree is as high as it is wide.
            pictures.push_back({isRight ? picture.GetRight() : picture.x, width * size * (isTop ? 0.5F : -0.5F)});
            offsets.push_back({isRight ? reach : -reach, isTop ? top : bottom});
        }
        const Vector3f center = place.position + Vector3f(0, (bottom + top) * 0.5F, 0);
        const float treeHeight = std::abs(height) * prototype.meshHeight, side = reach + treeHeight; // it may lean
        bounds.Encapsulate(MinMaxAABB(AABB(center, {side, treeHeight * 0.5F, side})));
        order.push_back(uint32_t(order.size()));
    }
    mesh.SuspendNotifications();
    mesh.Clear(true);
    mesh.SetIndexFormat(trees.size() > kMostWith16Bits ? kMeshIndices32 : kMeshIndices16);
    mesh.SetVertices(positions.data(), count);
    mesh.SetColors32(colors.data(), count);
    mesh.SetUv(0, &pictures[0].x, 2, count);
    mesh.SetUv(1, &offsets[0].x, 2, count);
    SetQuads(mesh, order);
    // Bounds taken from the vertices would cover only the places of the trees, without their size
    // or lean.
    mesh.SetBounds(bounds.ToAABB());
    mesh.ResumeNotifications();
}

/// The farthest first. That changes only when the camera comes to another side of the group.
void TreeBillboards::SortBillboards(Node& group, const Vector3f& camera, const TerrainData& data) const
{
    const auto getSide = [&](int axis) {
        return camera[axis] <= group.bounds.m_Min[axis] ? -1 : camera[axis] <= group.bounds.m_Max[axis] ? 0 : 1;
    };
    // Numbers the nine sides from 0 to 8: x = 1 and z = 0 give 3 + 1 + 1 = 5. A camera within the
    // group's area, at whatever height, gives 4.
    const int x = getSide(0), z = getSide(2), sector = 3 * (z + 1) + x + 1;
    if (std::exchange(group.sector, sector) == sector)
        return;
    const dynamic_array<TreeInstance>& trees = data.GetTreeDatabase().m_TreeInstances;
    dynamic_array<std::pair<float, uint32_t>> order(kMemTempAlloc);
    for (uint32_t i = group.first; i < group.end; ++i)
    {
        const Vector3f& place = trees[m_Trees[i]].position;
        // Ascending keys put far trees first: with the camera on the side of greater x, 0.2 comes
        // before 0.7. In sector 4 the keys are all 0, and the quad number decides.
        order.emplace_back(place.x * float(x) + place.z * float(z), i - group.first);
    }
    std::sort(order.begin(), order.end());
    dynamic_array<uint32_t> quads(kMemTempAlloc);
    for (const auto& [distance, quad] : order)
        quads.push_back(quad);
    SetQuads(*group.mesh, quads);
}
