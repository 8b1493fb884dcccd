#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <span>

class Mesh;
class TerrainData;
class TreeImposter;
struct SceneCullingParameters;

/// Draws the trees of single meshes, in groups of neighbours. A group that is far away is drawn as one mesh of
/// billboards, which stays as long as the group is in sight.
class TreeBillboards
{
public:
    TreeBillboards(const TerrainData& data, const Vector3f& terrainPosition);

    bool IsEmpty() const { return m_Nodes.empty(); }
    /// Called when a tree looks different, or is of another size. Returns false when it is none of these trees.
    bool UpdateTree(uint32_t tree, const TerrainData& data);

    struct TreeInSight
    {
        uint32_t tree;
        float squaredDistance;
    };
    struct InSight
    {
        dynamic_array<TreeInSight> meshes{kMemTempAlloc};
        dynamic_array<TreeInSight> billboards{kMemTempAlloc}; ///< the farthest first
        dynamic_array<Mesh*> groups{kMemTempAlloc};
    };
    /// The distances at which trees are meshes and pictures. Those in between are both.
    struct Ranges
    {
        float billboardStart;
        float meshEnd;
        float treeEnd;
        Vector3f lean; ///< how far the tops of pictures lie beside their trunks, as parts of their height
    };
    void Cull(const SceneCullingParameters& parameters, const Ranges& ranges, const TreeImposter& imposter,
              const TerrainData& data, InSight& found);

    /// Makes a square for each tree, in this order.
    void BuildMesh(Mesh& mesh, std::span<const uint32_t> trees, const TreeImposter& imposter,
                   const TerrainData& data) const;

private:
    static constexpr int32_t kNotSorted = -1;

    struct Node
    {
        using bitwise_movable = Node;

        MinMaxAABB bounds;     // with the crowns
        uint32_t first, end;   // among the trees
        uint32_t children = 0; // the first of two; 0: it is a group
        OwnedObject<Mesh> mesh;
        int32_t sector = kNotSorted; // in which the camera was when the mesh was sorted
        bool isInSight = false;
    };
    struct Culling;

    void Split(uint32_t node, const TerrainData& data);
    void CullNode(Node& node, Culling& culling);
    void ShowGroup(Node& group, Culling& culling);
    void SortBillboards(Node& group, const Vector3f& camera, const TerrainData& data) const;

    const Vector3f m_TerrainPosition;
    dynamic_array<uint32_t> m_Trees{kMemTerrain}; // those of a group lie together
    dynamic_array<Node> m_Nodes{kMemTerrain};
};
