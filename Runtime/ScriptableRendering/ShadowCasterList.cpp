/*
 * Draws what throws a light's shadow into the parts of its shadow map. Prepare gathers the render
 * nodes and starts a job that turns them into filtered, sorted passes; Draw waits for that job,
 * culls the passes against one split and hands them to device jobs. Those try the SRP batcher
 * first and draw the remainder one by one. Batch renderer groups take another way: they are culled
 * and drawn inside Draw itself, after the nodes. Draw leaves the passes as they are, so one list
 * serves several splits.
 */
#include "Runtime/ScriptableRendering/ShadowCasterList.h"

#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Lighting/Culling/ShadowSplits.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/ScriptableRendering/Batches/GroupCommands.h"
#include "Runtime/Shaders/Batching/BatcherActivity.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

static ProfilerMarker s_Draw("Shadows.Draw", kProfilerRender);
static ProfilerMarker s_DrawBatches("Shadows.DrawSRPBatcher", kProfilerRender);

// Checks nothing: the cull results must be there and the index must be that of a visible light.
// Prepare makes sure of both before it gets here or constructs the list.
static const SharedLightData& GetLight(const ShadowDrawingSettings& settings)
{
    return *settings.cullResults->GetCullResults().activeLights.lights[settings.lightIndex].lightData;
}

SharedObjectRef<ShadowCasterList> ShadowCasterList::Prepare(const ShadowDrawingSettings& settings)
{
    if (!settings.cullResults)
    {
        LogError("A valid CullResults must be assigned to DrawShadows");
        return {};
    }
    // This also waits for the job that fills the caster lists, which are read from here on.
    const ShadowedLight* const light = settings.cullResults->FindShadowedLight(settings.lightIndex);
    if (!light)
    {
        LogError("Light index must be a valid shadow casting light");
        return {};
    }
    const bool hasCasters =
        std::ranges::any_of(light->casterLists, [](const IndexList& list) { return list.size != 0; });
    // What groups contribute is only known when Draw culls them. While any group is alive, a light
    // with empty caster lists is therefore not an error, and neither is an empty node queue below.
    const bool hasGroups = IsAnyBatchRendererGroupAlive();
    if (!hasCasters && !hasGroups)
    {
        LogError("No valid shadow casters, use CullResults.GetShadowCasterBounds to determine if there are visible "
                 "shadow caster for the light");
        return {};
    }
    const CullResults& cull = settings.cullResults->GetCullResults();
    InvokeShadowCasterCallbacks(light->casterLists, *cull.shadowCullData, GetLight(settings), {});

    auto list = Adopt(NewWithLabel<ShadowCasterList>(kMemTempJobAlloc, settings));
    JobBatchDispatcher dispatcher;
    RenderQueueExtractionContext* extraction = BeginRenderQueueExtraction(
        list->m_Nodes, {light->casterLists, cull.parameters.sceneNodeLists, cull.lodData, light->batchRendererGroups},
        0, dispatcher);
    // The extraction has to end before terrains add their nodes to the same queue and before the
    // nodes are counted.
    EndRenderQueueExtraction(extraction, dispatcher);
    if (TerrainModuleInterface* const terrains = GetTerrainModuleInterface(); terrains && cull.terrainCulling)
        terrains->AddShadowCasters(*cull.terrainCulling, light->casterLists[kTerrainNodes], {}, list->m_Nodes);
    // The lists had casters, yet none became a node. That is no mistake of the script, so null is
    // returned without an error.
    if (list->m_Nodes.GetNodeCount() == 0 && !hasGroups)
        return {};
    // The job gets a bare pointer, which holds no reference. The list stays valid for it because
    // the destructor waits for m_Prepared. From here until that fence, nodes and passes belong to
    // the job.
    ScheduleJob(
        list->m_Prepared, [](void* self) { static_cast<ShadowCasterList*>(self)->CollectPasses(); }, list.Get());
    return list;
}

// When rendering layers aren't used, the mask has all bits set, so a caster passes with any layer
// at all. m_Layers keeps only the layers that are in both the camera's mask and the light's.
ShadowCasterList::ShadowCasterList(const ShadowDrawingSettings& settings)
    : SharedObject(kMemTempJobAlloc)
    , m_RenderingLayers(settings.usesRenderingLayers ? GetLight(settings).m_RenderingLayerMask : ~0U)
    , m_CasterFilter(settings.casterFilter)
    , m_LightToWorld(GetLight(settings).localToWorld)
    , m_IsDirectional(GetLight(settings).m_Type == kLightDirectional)
    , m_WorldToClip(settings.split.cullingMatrix)
    , m_UsesBatcher(IsSRPBatcherActive())
    , m_CameraLOD(settings.cullResults->GetCullResults().parameters.lodParameters)
    , m_SceneCullingMask(settings.cullResults->GetCullResults().parameters.sceneCullingMask)
    , m_Layers(settings.cullResults->GetCullResults().parameters.cullingMask & GetLight(settings).m_CullingMask.m_Bits)
{
}

// A caster without a single rendering layer is refused even by the full mask. Of the casters left,
// kMovingCasters drops the static ones, kStaticCasters keeps only those, and any other filter
// value keeps both kinds.
bool ShadowCasterList::IsWanted(uint32_t renderingLayers, bool isStatic) const
{
    return (renderingLayers & m_RenderingLayers) != 0 &&
           (m_CasterFilter != ShadowDrawingSettings::kMovingCasters || !isStatic) &&
           (m_CasterFilter != ShadowDrawingSettings::kStaticCasters || isStatic);
}

void ShadowCasterList::CollectPasses()
{
    AddNodePasses(m_Nodes, {}, kPassesForShadows, m_Passes);
    // Filtering goes before sorting, so that no time is spent on ordering passes that are dropped.
    erase_if(m_Passes,
             [this](const NodePass& pass)
             {
                 const RenderNode& node = m_Nodes.GetNode(pass.node);
                 return !IsWanted(node.renderingLayerMask, node.flags.isStaticShadowCaster);
             });
    // Sorted once, by the matrix of the split given to Prepare. Draw keeps this order for whatever
    // split it is given.
    SortNodePasses(m_Nodes, m_WorldToClip, m_Passes);
}

/// Draws some of the casters.
struct ShadowCasterList::Job final : SharedObject
{
    // Copies its passes, from first up to but not including end, so that DrawBatches can shrink
    // the job's own list while the caller's stays whole.
    Job(uint32_t first, uint32_t end, const dynamic_array<NodePass>& all)
        : SharedObject(kMemTempJobAlloc)
        , passes(all.data() + first, all.data() + end, kMemTempJobAlloc)
        , properties(kMemTempJobAlloc)
    {
        properties.CopyFrom(GetGlobalShaderProperties());
    }

    static void Run(SharedObject* jobObject, SharedObject* listObject)
    {
        auto& job = static_cast<Job&>(*jobObject);
        const auto& list = static_cast<const ShadowCasterList&>(*listObject);
        GfxDevice& device = *GetGfxDevice();
        // The order matters: DrawBatches leaves in the job's passes only what it couldn't take,
        // and DrawPasses draws whatever is there. Without the batcher that is everything.
        if (list.m_UsesBatcher)
            job.DrawBatches(device, list);
        job.DrawPasses(device, list);
        // Either way of drawing may have forced a cull mode for two-sided casters, and later draws
        // on the device would inherit it.
        device.SetForceCullMode(kCullUnknown);
    }

    /// Takes those that it draws out of `passes`.
    void DrawBatches(GfxDevice& device, const ShadowCasterList& list)
    {
        const DeviceSample sample(device, s_DrawBatches);
        SRPBatcher batcher(device, list.m_Nodes, properties, {});
        dynamic_array<NodePass> rest(kMemTempJobAlloc);
        for (const NodePass& pass : passes)
        {
            const RenderNode& node = list.m_Nodes.GetNode(pass.node);
            if (!SRPBatcher::IsNodePassBatcherCompatible(node, pass.subMesh, *pass.material, *pass.shader,
                                                         pass.subShader))
            {
                rest.push_back(pass);
                continue;
            }
            // Set before Add, as it describes the pass about to be added.
            batcher.SetTwoSided(IsTwoSided(node));
            // A compatible pass can still be turned down here. It joins the rest, or its shadow
            // would be missing.
            if (!batcher.Add(pass.GetMaterialPass()))
                rest.push_back(pass);
        }
        passes.swap(rest);
    }

    void DrawPasses(GfxDevice& device, const ShadowCasterList& list)
    {
        if (passes.empty())
            return;
        const DeviceSample sample(device, s_Draw);
        NodePassDrawer drawer(device, list.m_Nodes, properties);
        for (const NodePass& pass : passes)
        {
            const bool isTwoSided = IsTwoSided(list.m_Nodes.GetNode(pass.node));
            drawer.Draw(pass.GetMaterialPass(), {.value = isTwoSided},
                        [&] { device.SetForceCullMode(isTwoSided ? kCullOff : kCullUnknown); });
        }
    }

    static bool IsTwoSided(const RenderNode& node) { return node.flags.shadowCastingMode == kShadowCastingTwoSided; }

    dynamic_array<NodePass> passes;
    GlobalShaderProperties properties;
};

/// The shadow of a caster is as wide as the caster, and ends at the side of the sphere that the light reaches last.
static bool ReachesSphere(const AABB& caster, const Vector4f& sphere, const Matrix4x4f& lightToWorld)
{
    // Treats the caster as a ball around its box. With an extent of (2, 3, 6) its radius is 7, and
    // a split sphere of radius 5 makes the reach 12: an offset of 12 to the side still counts, 13
    // doesn't. Along the light's direction only casters more than 12 beyond the centre are
    // dropped; one 100 before it stays, since its shadow falls towards the sphere.
    const float reach = Magnitude(caster.GetExtent()) + sphere.w;
    const Vector3f offset = caster.GetCenter() - sphere.GetXYZ();
    const float x = Dot(offset, lightToWorld.GetAxis(0)), y = Dot(offset, lightToWorld.GetAxis(1));
    return x * x + y * y <= reach * reach && Dot(offset, lightToWorld.GetAxis(2)) <= reach;
}

void ShadowCasterList::Draw(const ShadowSplitData& split)
{
    constexpr uint32_t kPassesPerJob = 256;
    // Until this returns, the job may still be writing m_Passes.
    SyncFence(m_Prepared);
    // The count comes from a script, and it is used to walk an array of kMaximumPlanes planes.
    const int planeCount = std::clamp(split.cullingPlaneCount, 0, ShadowSplitData::kMaximumPlanes);
    dynamic_array<NodePass> passes(kMemTempAlloc);
    for (const NodePass& pass : m_Passes)
    {
        const AABB& bounds = m_Nodes.GetNode(pass.node).worldBounds;
        // The sphere only narrows things down for directional lights, and a radius that isn't
        // above 0 means there is none. Written as a negation, the test also takes a radius that is
        // not a number as "no sphere".
        if (IntersectAABBPlaneBounds(bounds, split.cullingPlanes, planeCount) &&
            (!m_IsDirectional || !(split.cullingSphere.w > 0) ||
             ReachesSphere(bounds, split.cullingSphere, m_LightToWorld)))
            passes.push_back(pass);
    }
    GetGfxDevice()->AddShadowCasterStat(uint32_t(passes.size()));
    RunDeviceJobs<Job>(uint32_t(passes.size()), kPassesPerJob, *this, passes);
    // Groups are drawn by the batcher alone, so without it scripts aren't even asked.
    if (m_UsesBatcher && IsAnyBatchRendererGroupAlive())
        DrawGroups(split, planeCount);
}

/// Scripts are asked for each part of the shadow map.
void ShadowCasterList::DrawGroups(const ShadowSplitData& split, int planeCount)
{
    // The view below only points to this split, to the caller's planes and to the list's LOD
    // parameters, so they all have to outlive the culling call.
    BatchCullingSplit part;
    part.sphereCenter = split.cullingSphere.GetXYZ();
    part.sphereRadius = split.cullingSphere.w;
    part.planeCount = planeCount;
    part.cascadeBlend = split.cascadeBlendCullingFactor;
    part.nearPlane = split.cullingNearPlane;
    part.cullingMatrix = split.cullingMatrix;
    BatchCullingView view;
    // One split per call, whichever part of the map it is. Its bit in the visibility masks is
    // therefore bit 0, which DrawCommand tests.
    view.splits = {&part, 1};
    view.planes = {split.cullingPlanes, size_t(planeCount)};
    view.lodParameters = &m_CameraLOD;
    view.sceneCullingMask = m_SceneCullingMask;
    view.layerMask = m_Layers;
    view.localToWorld = m_LightToWorld;
    view.viewType = BatchCullingView::kLight;
    view.projection = m_IsDirectional ? BatchCullingView::kOrthographic : BatchCullingView::kPerspective;
    BatchRendererCullingOutputs* const outputs = CullBatchRendererGroups(view);
    if (!outputs)
        return;
    dynamic_array<GroupCommand> commands(kMemTempAlloc);
    // Slots can be empty. The serial number goes along with the slot's index to tell which group
    // is meant.
    for (uint32_t i = 0; i < GetBatchRendererGroupSlotCount(); ++i)
        if (const BatchRendererGroup* group = BatchRendererGroup::GetSlots()[i])
            CollectGroupCommands({outputs, i, group->GetSerialNumber()}, commands);

    GfxDevice& device = *GetGfxDevice();
    GlobalShaderProperties properties(kMemTempAlloc);
    properties.CopyFrom(GetGlobalShaderProperties());
    {
        // The inner block destroys the batcher before the cull mode is reset and the culling
        // outputs are released.
        SRPBatcher batcher(device, m_Nodes, properties, {});
        for (GroupCommand& command : commands)
            DrawCommand(command, batcher);
    }
    device.SetForceCullMode(kCullUnknown);
    // Comes last, because the commands were collected from these outputs and are in use until the
    // batcher is gone.
    outputs->Release();
}

void ShadowCasterList::DrawCommand(GroupCommand& command, SRPBatcher& batcher) const
{
    const BatchDrawRange& range = *command.range;
    // Bit 0 stands for the only split of the view: a mask of 5 is drawn, a mask of 6 is not. The
    // filters for layers and static casters are the same as for nodes, but they are applied here
    // because groups never pass through CollectPasses.
    if (range.shadowCastingMode == kShadowCastingOff || !(command.command->splitMask & 1) ||
        !IsWanted(range.renderingLayerMask, range.isStaticShadowCaster))
        return;
    MaterialPass pass = {};
    pass.material = command.material->data;
    pass.shader = pass.material->shader;
    pass.subShader = pass.shader->GetRuntimeShader()->GetActiveSubShaderIndex();
    pass.pass = pass.shader->GetShadowCasterPass(pass.subShader, pass.passIndex, pass.subShader);
    // The pass is tested for null first. A command that fails here is left out altogether; there
    // is no drawer to fall back on as there is for nodes.
    if (!pass.pass || !pass.material->IsPassEnabled(kShaderTagShadowCaster) || pass.material->needsBatchUpdate ||
        ReportSRPBatcherIncompatibility(command, *pass.shader, pass.subShader))
        return;
    // The metadata is prepared for this shader before GetDraw makes the draw that goes to the
    // batcher.
    command.PrepareMetadata(*pass.shader);
    batcher.SetTwoSided(range.shadowCastingMode == kShadowCastingTwoSided);
    batcher.Add(pass, command.GetDraw(false));
}
