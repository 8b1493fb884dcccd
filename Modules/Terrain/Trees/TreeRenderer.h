#pragma once

#include "Modules/Terrain/Trees/LODTrees.h"
#include "Modules/Terrain/Trees/TreeBillboards.h"
#include "Modules/Terrain/Trees/TreeImposter.h"
#include "Runtime/GfxDevice/SharedObject.h"

class IntermediateRenderers;
class TerrainData;
class Material;
struct SceneCullingParameters;
struct TreeFade;

/// The settings of one cull for the trees of a terrain.
struct TreeView
{
    const SceneCullingParameters& parameters;
    IntermediateRenderers& renderers; ///< the cull's own
    uint32_t layer;
    bool preservesPrototypeLayers; ///< trees are in the layers of their prefabs
    float treeDistance;
    float billboardDistance;
    float crossFadeLength;
    float lodBias;           ///< beside that of the quality level
    int32_t firstLightProbe; ///< that was baked for the trees, one for each; -1: they have none
    int32_t lightProbeCount;
    const uint16_t* lightmapIndex; ///< one for each LightmapKind
};

/// Draws the trees of a terrain for one camera.
///
/// Those of a single mesh are meshes nearby, and pictures of trees farther away: many of them at once are one mesh of
/// billboards. Those with an LOD group have renderers of their own, among which the camera chooses as everywhere.
///
/// It shows the trees as they were when it was made: after a change there is a new one, while draws that are under way
/// go on with this one. Main thread only.
class TreeRenderer final : public SharedObject
{
public:
    /// Makes a renderer. `motionVectorMode` may be that of the prefabs: see TerrainSettings.
    TreeRenderer(const TerrainData& data, const Vector3f& terrainPosition, int32_t motionVectorMode);

    int32_t GetMotionVectorMode() const { return m_MotionVectorMode; }

    /// Shows a tree that has changed at its place. Nobody may draw meanwhile. Returns false when only a new renderer
    /// can show it.
    bool UpdateTree(uint32_t tree, const TerrainData& data) { return m_Billboards.UpdateTree(tree, data); }

    /// Adds everything that is drawn for this cull alone.
    void Render(const TreeView& view);
    /// The trees with levels of detail. They stay as they are while somebody holds a reference.
    SceneNodeList GetLODTreeNodes() const { return m_LODTrees.GetNodes(); }

private:
    ~TreeRenderer() override = default;

    /// Sets the properties of upright billboards, which shaders turn to the camera.
    void SetUprightProperties(const TreeView& view, const TreeFade& fade, bool areAlone,
                              ShaderPropertySheet& properties) const;
    void SetTurnedProperties(const TreeView& view, ShaderPropertySheet& properties) const;
    void DrawNearTrees(const TreeView& view, const TreeFade& fade,
                       const dynamic_array<TreeBillboards::TreeInSight>& trees);
    void DrawBillboards(const TreeView& view, const TreeLight& light);
    void DrawBillboardMesh(const TreeView& view, Mesh& mesh, ShaderPropertySheet& properties);
    Material* GetBillboardMaterial();

    const int32_t m_DataID;
    const Vector3f m_Position;
    const int32_t m_MotionVectorMode;
    const bool m_StandsUpright; ///< for head-mounted displays: see TreeImposter
    LODTrees m_LODTrees;
    TreeBillboards m_Billboards;
    TreeImposter m_Imposter;
    OwnedObject<Material> m_BillboardMaterial;
    OwnedObject<Mesh> m_SingleBillboards; // of this cull: those whose neighbours are near
};
