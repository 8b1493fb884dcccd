/*
 * Draws trees whose prefabs have an LOD group, with one scene node and one renderer for each
 * usable part of the prefab at each tree. The constructor collects the parts of the prototypes
 * before it adds trees, since the renderers keep references to those parts. Prepare brings LOD
 * settings, light probes and layers up to date ahead of culling. AddAsRenderNode then looks up the
 * prefab's renderer again and draws its present mesh or billboard. The renderers of a tree share
 * one Wind, which the first of them in a frame advances for the others.
 */
#include "Modules/Terrain/Trees/LODTrees.h"

#include "Modules/Terrain/Terrain.h"
#include "Modules/Terrain/Trees/TreePlace.h"
#include "Modules/Terrain/Trees/TreeRenderer.h"
#include "Modules/Terrain/Wind/SpeedTreeWindAsset.h"
#include "Modules/Terrain/Wind/Tree.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/BatchRendering.h"
#include "Runtime/Graphics/Billboards/BillboardDraws.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/IntermediateRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <new>

static FastPropertyName s_WindQuality("_WindQuality");
static FastPropertyName s_GlobalWindTime("_GlobalWindTime");

// --- One renderer of one tree ---

/// Draws what the prefab's renderer would draw there. Without that there is nothing.
class LODTreeRenderer final : public IntermediateRenderer
{
public:
    // The prefab's flags and layer mask are copied here once, so a later change to them doesn't
    // reach the tree. The mesh, billboard and materials are looked up at each use.
    LODTreeRenderer(LODTrees& trees, const LODTrees::Part& part, uint32_t tree, std::shared_ptr<LODTrees::Wind> wind,
                    const Matrix4x4f& matrix, const AABB& localBounds, const AABB& worldBounds,
                    const BillboardPose& pose, int32_t motionVectorMode)
        : IntermediateRenderer({.reflectionProbeUsage = kReflectionProbesBlend}, matrix, localBounds, worldBounds)
        , m_Trees(trees)
        , m_Part(part)
        , m_Tree(tree)
        , m_Wind(std::move(wind))
        , m_Pose(pose)
    {
        const RendererData& prefab = static_cast<Renderer*>(part.renderer)->GetRendererData();
        m_Data.flags.shadowCastingMode = prefab.flags.shadowCastingMode;
        m_Data.flags.receivesShadows = prefab.flags.receivesShadows;
        m_Data.flags.reflectionProbeUsage = prefab.flags.reflectionProbeUsage;
        m_Data.flags.lightProbeUsage = prefab.flags.lightProbeUsage != kLightProbesOff;
        m_Data.flags.motionVectorMode = motionVectorMode == TerrainSettings::kPrefabsMotionVectorMode
                                            ? prefab.flags.motionVectorMode
                                            : uint32_t(motionVectorMode);
        m_Data.renderingLayerMask = prefab.renderingLayerMask;
    }

    uint32_t GetLayer() const override
    {
        const Renderer* const prefab = m_Trees.m_PreservesPrototypeLayers ? FindPrefab() : nullptr;
        return prefab ? prefab->GetLayer() : m_Trees.m_Layer;
    }
    int32_t GetMaterialCount() const override
    {
        const Renderer* const prefab = FindPrefab();
        return prefab ? prefab->GetMaterialCount() : 0;
    }
    int32_t GetMaterial(int32_t index) const override { return FindPrefab()->GetMaterial(index); }

    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

private:
    Renderer* FindPrefab() const { return static_cast<Renderer*>(Object::FindLoaded(m_Part.renderer.GetInstanceID())); }
    bool WantsWind() const;
    /// Whether it moves.
    bool UpdateWind();
    int32_t AddNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args);

    const LODTrees& m_Trees;
    // Points into the m_Prototypes of the LODTrees, whose part arrays must not grow once a
    // renderer exists.
    const LODTrees::Part& m_Part;
    const uint32_t m_Tree;
    const std::shared_ptr<LODTrees::Wind> m_Wind; // null: it stands still
    BillboardPose m_Pose;
};

// Lets the base class fill the node, then puts the tree's own light probe in it. With a first
// probe of 100, tree 7 gets probe 107. A negative first probe, or a tree number at or past the
// count, leaves the node as the base class made it.
int32_t LODTreeRenderer::AddNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    constexpr uint32_t kOneLightProbe = 3; // the node names the probe
    const bool hasOwnProbe = m_Data.flags.lightProbeUsage != kLightProbesOff && m_Trees.m_FirstLightProbe >= 0 &&
                             int32_t(m_Tree) < m_Trees.m_LightProbeCount;
    const int32_t index = IntermediateRenderer::AddAsRenderNode(queue, args);
    if (hasOwnProbe)
    {
        RenderNode& node = queue.GetNode(uint32_t(index));
        node.flags.lightProbeUsage = kOneLightProbe;
        node.lightProbe = {};
        node.lightProbe.index = m_Trees.m_FirstLightProbe + int32_t(m_Tree);
    }
    return index;
}

// Each test that can fail comes before AddNode, so kNoNode is returned only while this renderer
// has added nothing to the queue.
int32_t LODTreeRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    Renderer* const prefab = FindPrefab();
    if (!prefab)
        return kNoNode;
    if (auto* const billboard = dynamic_object_cast<BillboardRenderer>(prefab))
    {
        const BillboardAsset* const asset = billboard->GetBillboard();
        if (!asset || billboard->GetMaterialCount() == 0)
            return kNoNode;
        // Has to come before the pose is handed on, since it sets the pose's wind time. The result
        // matters only to meshes, whose capabilities depend on it.
        UpdateWind();
        const int32_t index = AddNode(queue, args);
        AttachBillboardDraw(queue.GetNode(uint32_t(index)), asset->GetData(), m_Pose, args.memory);
        return index;
    }

    // The cast holds because FindParts takes only mesh and billboard renderers, and billboards
    // have returned above.
    Mesh* const mesh = static_cast<MeshRenderer*>(prefab)->GetSharedMesh();
    DrawMeshData data;
    if (!mesh || !mesh->GetDrawData(data) || !data.CanBeDrawn())
        return kNoNode;
    DrawMeshData* const kept = KeepMesh(data, args.memory);
    if (!kept)
        return kNoNode;
    const bool sways = UpdateWind();
    const int32_t index = AddNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    node.drawData = kept;
    node.meshID = mesh->GetMeshID();
    node.draw = &DrawMeshNode;
    node.drawBatch = &DrawBatchedRenderNodes;
    node.capabilities = sways ? RenderNode::kCanBeInstanced : RenderNode::kCanBeInstanced | RenderNode::kCanBeBatched;
    return index;
}

bool LODTreeRenderer::WantsWind() const
{
    const Material* const material = GetMaterialCount() > 0 ? FindMaterial(0) : nullptr;
    return material && material->HasProperty(s_WindQuality) && material->GetFloat(s_WindQuality) != 0;
}

// Works at two levels, each at most once a frame: the wind's state for the whole tree, and a
// property sheet for each of the two layouts. If three mesh parts and one billboard of a swaying
// tree are drawn in a frame, the four calls advance the wind once and fill two sheets.
bool LODTreeRenderer::UpdateWind()
{
    SpeedTreeWindAsset* const asset = m_Wind && WantsWind() ? m_Wind->asset : PPtr<SpeedTreeWindAsset>();
    if (!asset)
    {
        // A sheet set earlier must not stay behind when the material has since turned its wind
        // off.
        SetSharedProperties(nullptr);
        return false;
    }
    LODTrees::Wind& wind = *m_Wind;
    SpeedTreeWindManager& manager = SpeedTreeWindManager::Get();
    const WindPropertyLayout layout = {.isBillboard = m_Part.isBillboard, .hasHistory = wind.hasHistory};
    const int32_t frame = GetTimeManager().GetRenderFrameCount();
    if (wind.lastFrame != frame)
    {
        // Last drawn in frame 10 and now in 12, the tree asks to be synced, since 10 isn't 11. The
        // |= keeps a request that was already there.
        wind.times.syncsFromWind |= wind.lastFrame != frame - 1; // it has just come into sight
        wind.current = manager.GetLocalWind(wind.bounds, wind.local, asset->m_Wind);
        if (wind.current)
            manager.AdvanceWindState(wind.times, *wind.current, true);
        wind.lastFrame = frame;
    }
    LODTrees::Wind::Sheet& sheet = wind.sheets[layout.isBillboard];
    if (std::exchange(sheet.frame, frame) != frame)
    {
        ShaderPropertySheet& properties = ShaderPropertySheet::GetWritable(sheet.properties, kMemTerrain);
        if (!HasWindProperties(properties, layout))
            InitWindProperties(properties, layout);
        if (wind.current)
            SetWindProperties(properties, layout, *wind.current, wind.times);
        else
            ClearWindProperties(properties, layout);
        properties.SetFloat(s_GlobalWindTime, wind.times.times[0]);
        properties.ComputeHashes();
    }
    // Outside the test above, because each renderer has a pose of its own even when another one
    // filled the sheet.
    m_Pose.windTime = SpeedTreeWindConstants::ReadClock(wind.times.times[0]);
    SetSharedProperties(sheet.properties);
    return wind.current != nullptr;
}

// Runs when the last renderer of the tree gives up its share. Sheets that were never filled are
// still null.
LODTrees::Wind::~Wind()
{
    SpeedTreeWindManager::Get().ReleaseLocalWind(local);
    for (const Sheet& sheet : sheets)
        if (sheet.properties)
            sheet.properties->Release();
}

// --- All of them ---

void LODTrees::FindParts(Prototype& prototype, const LODGroup& group)
{
    // Multiplied by a renderer's own matrix, this cancels the prefab's place in the world and
    // leaves the offset from the LOD group's object.
    const Matrix4x4f toRoot = group.GetTransform().GetWorldToLocalMatrix();
    const dynamic_array<LOD>& lods = group.GetLODs();
    for (size_t level = 0; level < lods.size(); ++level)
        for (const PPtr<Renderer>& reference : lods[level].renderers)
        {
            const Renderer* const renderer = reference;
            if (!renderer || (!renderer->Is<MeshRenderer>() && !renderer->Is<BillboardRenderer>()))
                continue;
            // One bit for each level: level 0 gives 1 and level 2 gives 4. A renderer listed in
            // levels 1 and 2 stays a single part with levels 6, so it isn't drawn by two
            // renderers.
            const auto bit = uint8_t(1U << level);
            Part* const known = std::ranges::find(prototype.parts, reference, &Part::renderer);
            if (known != prototype.parts.end())
                known->levels |= bit;
            else
                prototype.parts.push_back(
                    {reference, toRoot * renderer->GetTransform().GetLocalToWorldMatrix(), bit,
                     renderer->Is<BillboardRenderer>() || (level == lods.size() - 1 && group.GetLastLODIsBillboard())});
            if (const Tree* const tree = renderer->GetGameObject().GetComponent<Tree>();
                tree && !prototype.wind.GetInstanceID())
                prototype.wind = tree->GetSpeedTreeWindAsset();
        }
}

LODTrees::LODTrees(const TerrainData& data, const Vector3f& terrainPosition, int32_t motionVectorMode)
{
    const TreeDatabase& trees = data.GetTreeDatabase();
    const dynamic_array<PreparedTreePrototype>& prepared = trees.m_PreparedPrototypes;
    // Has an entry even for prototypes without an LOD group, so that a tree's index finds its own.
    // Those entries have no parts, and their trees are skipped below.
    m_Prototypes = std::make_unique<Prototype[]>(prepared.size());
    for (size_t i = 0; i < prepared.size(); ++i)
        if (const LODGroup* const group = prepared[i].lodGroup; group && prepared[i].kind == kTreeLODGroup)
            FindParts(m_Prototypes[i], *group);

    m_Groups.Reserve(trees.m_TreeInstances.size() + 1);
    for (uint32_t i = 0; i < trees.m_TreeInstances.size(); ++i)
    {
        const TreeInstance& tree = trees.m_TreeInstances[i];
        const Prototype& prototype = m_Prototypes[size_t(tree.index)];
        // The number passed on is the one in the database, not a count of the trees added, since
        // AddNode picks the light probe by it.
        if (!prototype.parts.empty() && tree.widthScale != 0 && tree.heightScale != 0)
            AddTree(tree, TreePlace(data, terrainPosition, tree), i, prototype, motionVectorMode);
    }
}

LODTrees::~LODTrees()
{
    for (const SceneNode& node : m_Nodes)
        delete node.renderer;
}

void LODTrees::AddTree(const TreeInstance& tree, const TreePlace& place, uint32_t index, const Prototype& prototype,
                       int32_t motionVectorMode)
{
    LODGroup& group = *place.prototype.lodGroup;
    const Vector3f& prefabScale = place.prototype.scale;
    // The LOD size follows the larger of height and width. A tree scaled 2 high and 1 wide, with a
    // prefab scale of (1, 1, 3), gives max(2, 3) = 3, so a group of size 10 counts as 30.
    const float size =
        std::max(tree.heightScale * prefabScale.y, tree.widthScale * std::max(prefabScale.x, prefabScale.z));
    const uint32_t lodGroup = m_Groups.AddLODGroup(group, place.position, size * group.GetSize(), false);

    std::shared_ptr<Wind> wind;
    if (prototype.wind.GetInstanceID())
    {
        wind = std::make_shared<Wind>();
        wind->bounds = place.bounds;
        wind->asset = prototype.wind;
    }
    const Matrix4x4f matrix = place.prototype.GetInstanceMatrix(place.position, tree);
    const BillboardPose pose = {tree.widthScale * prefabScale.x, tree.heightScale * prefabScale.y, tree.rotation};
    for (const Part& part : prototype.parts)
    {
        Renderer& renderer = *part.renderer;
        // A billboard gets its rotation through the pose, so its matrix leaves the rotation out,
        // and the part's offset in the prefab too.
        const bool turnsToCamera = renderer.Is<BillboardRenderer>();
        const Matrix4x4f partMatrix =
            turnsToCamera ? place.prototype.GetUnrotatedInstanceMatrix(place.position, tree) : matrix * part.toRoot;
        AABB bounds;
        if (!renderer.GetAssetBounds(bounds))
            continue;
        auto* const drawn = new LODTreeRenderer(*this, part, index, wind, partMatrix, bounds,
                                                TransformAABB(bounds, partMatrix), pose, motionVectorMode);
        // One part with motion vectors of its own is enough to give the sheets of the whole tree
        // the layout with history.
        if (wind && drawn->GetRendererData().flags.motionVectorMode == kMotionVectorsObject)
            wind->hasHistory = true;
        // Nodes and bounds must grow in step, since GetNodes hands them out as parallel arrays.
        SceneNode& node = m_Nodes.emplace_back(drawn, 0U);
        node.lodManager = uint16_t(m_Groups.GetIndex());
        node.lodGroup = lodGroup & 0xFFFFFFF;
        node.lodMask = lodGroup ? part.levels : 0;
        node.shadowCastingMode = drawn->GetRendererData().flags.shadowCastingMode;
        m_Bounds.push_back(drawn->GetRendererData().worldBounds);
    }
}

void LODTrees::Prepare(const TreeView& view)
{
    // Without a main LOD manager the earlier settings stay. The biases multiply: 2 there and 0.5
    // for the terrain make 1.
    if (const LODGroupManager* const main = GetLODGroupManagerPtr())
    {
        m_Groups.lodBias = main->lodBias * view.lodBias;
        m_Groups.maximumLODLevel = main->maximumLODLevel;
        m_Groups.crossFadeAnimationDuration = main->crossFadeAnimationDuration;
    }
    m_FirstLightProbe = view.firstLightProbe;
    m_LightProbeCount = view.lightProbeCount;
    // Layers are written again only when a setting has changed. m_Layer starts as ~0, which no
    // ordinary layer equals, so the first call goes on and gives the nodes their layers.
    if (m_Layer == view.layer && m_PreservesPrototypeLayers == view.preservesPrototypeLayers)
        return;
    m_Layer = view.layer;
    m_PreservesPrototypeLayers = view.preservesPrototypeLayers;
    for (SceneNode& node : m_Nodes)
        node.layer = node.renderer->GetLayer();
}
