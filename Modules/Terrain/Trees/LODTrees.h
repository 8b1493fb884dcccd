#pragma once

#include "Modules/Terrain/Wind/SpeedTreeWindManager.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"

#include <memory>

class LODTreeRenderer;
class Renderer;
class SpeedTreeWindAsset;
class TerrainData;
struct TreeInstance;
struct TreePlace;
struct TreeView;

/// Draws the trees whose prefabs have an LOD group, with a renderer for each renderer of the prefab at the place of
/// each tree. The renderers of a tree sway together.
class LODTrees
{
public:
    LODTrees(const TerrainData& data, const Vector3f& terrainPosition, int32_t motionVectorMode);
    LODTrees(const LODTrees&) = delete;
    ~LODTrees();

    SceneNodeList GetNodes() const { return {m_Bounds.data(), m_Nodes.data(), m_Nodes.size()}; }
    /// Prepares the renderers. Called before they are culled.
    void Prepare(const TreeView& view);

private:
    friend class LODTreeRenderer;

    /// One of the renderers of a prefab.
    struct Part
    {
        PPtr<Renderer> renderer;
        Matrix4x4f toRoot; ///< from its own space to that of the prefab
        uint8_t levels;
        bool isBillboard; ///< or a mesh that stands for one
    };
    struct Prototype
    {
        dynamic_array<Part> parts{kMemTerrain};
        PPtr<SpeedTreeWindAsset> wind;
    };

    /// The wind in a tree that moves.
    struct Wind
    {
        Wind() = default;
        Wind(const Wind&) = delete;
        ~Wind();

        AABB bounds;
        PPtr<SpeedTreeWindAsset> asset;
        bool hasHistory = false; ///< some of the tree's renderers have motion vectors of their own
        SpeedTreeLocalWind* local = nullptr;
        SpeedTreeWindTimes times;
        int32_t lastFrame = -1; ///< in which some camera saw it, as the time manager counts
        const SpeedTreeWind* current = nullptr;
        struct Sheet
        {
            int32_t frame = -1;
            ShaderPropertySheet* properties = nullptr;
        };
        Sheet sheets[2]; ///< for meshes, and for billboards
    };

    static void FindParts(Prototype& prototype, const LODGroup& group);
    void AddTree(const TreeInstance& tree, const TreePlace& place, uint32_t index, const Prototype& prototype,
                 int32_t motionVectorMode);

    dynamic_array<SceneNode> m_Nodes{kMemTerrain}; // whose renderers are ours
    dynamic_array<AABB> m_Bounds{kMemTerrain};
    LODGroupManager m_Groups{kMemTerrain};
    std::unique_ptr<Prototype[]> m_Prototypes;

    // The settings that the terrain had last
    uint32_t m_Layer = ~0U;
    bool m_PreservesPrototypeLayers = false;
    int32_t m_FirstLightProbe = -1;
    int32_t m_LightProbeCount = 0;
};
