#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/ScriptableRendering/Batches/GroupCommands.h"
#include "Runtime/ScriptableRendering/PreparedRendererList.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

static ProfilerMarker s_Draw("RenderLoop.Draw", kProfilerRender);
static ProfilerMarker s_DrawBatches("RenderLoop.DrawSRPBatcher", kProfilerRender);

namespace
{
/// Where the reflection probes of an object stand in a buffer that the pipeline has filled.
class ObjectProbeIndices
{
public:
    ObjectProbeIndices(BatchRenderer& batches, const SharedRendererScene& scene) : m_Batches(batches), m_Scene(scene) {}

    void Set(uint32_t nodeIndex)
    {
        const std::span<const uint32_t> probes = m_Scene.reflectionProbesOfNodes.Get(nodeIndex);
        if (m_HasProbes && std::ranges::equal(probes, m_Probes))
            return;
        m_HasProbes = true;
        m_Probes = probes;
        const auto start = float(probes.data() - m_Scene.reflectionProbesOfNodes.entries.data());
        m_Batches.SetConstant(kShaderVecReflectionProbeData,
                              Vector4f(probes.empty() ? 0 : start, float(probes.size()), 0, 0));
    }

private:
    BatchRenderer& m_Batches;
    const SharedRendererScene& m_Scene;
    bool m_HasProbes = false;
    std::span<const uint32_t> m_Probes;
};

void SetLights(const ObjectLights& lights, BatchRenderer& batches)
{
    for (uint32_t i = 0; i < ObjectLights::kVectorCount; ++i)
        batches.SetConstant(BuiltinShaderVector(kShaderVecLightData + i), lights.GetConstants()[i]);
}

void SetLightProbe(const LightProbeContext& probes, const RenderNode& node, uint32_t subMesh, LightProbeMode mode,
                   ObjectConstants& constants)
{
    if (mode == kLightProbesLightmapped)
    {
        constants.SetNoLightProbe();
        return;
    }
    ObjectConstants::LightProbeConstants values;
    (mode == kLightProbesAmbient ? probes.GetAmbientProbe() : probes.GetInterpolatedProbe(node.lightProbe, mode))
        .GetShaderConstants(values);
    if (mode == kLightProbesOwn)
        GetSHConstantsFromPropertySheet(node.GetProperties(subMesh), values);
    constants.SetLightProbe(values, true);
}

void SetMotion(const RenderNode& node, uint32_t frame, BatchRenderer& batches)
{
    if (node.flags.motionVectorMode == kMotionVectorsCamera)
        return;
    const MotionConstants motion(node, frame);
    batches.SetConstant(kShaderMatMatrixPreviousM, motion.previousMatrix);
    batches.SetConstant(kShaderMatMatrixPreviousMI, GetWorldToObject(motion.previousMatrix));
    batches.SetConstant(kShaderVecMotionVectorsParams, motion.params);
}
} // namespace

struct PreparedRendererList::Job final : NodePassJob
{
    using NodePassJob::NodePassJob;

    static void Run(SharedObject* job, SharedObject* list)
    {
        static_cast<Job*>(job)->Draw(static_cast<const PreparedRendererList&>(*list));
    }
    void Draw(const PreparedRendererList& list);
    void DrawItems(const PreparedRendererList& list, uint32_t begin, uint32_t end);
    uint32_t DrawBatches(const PreparedRendererList& list, uint32_t begin);
};

void PreparedRendererList::Job::Draw(const PreparedRendererList& list)
{
    SetLightmapDecodeValues(*list.m_Scene->lightmaps, properties.sheet);
    properties.remapsMaterialKeywords = list.m_OverrideShader != nullptr;
    for (uint32_t i = first; i < end;)
    {
        i = DrawBatches(list, i);
        if (i == end)
            break;
        const uint32_t begin = i;
        const Item& odd = list.m_Items[begin]; // may be one whose pass turned out not to suit batches
        while (i < end && list.m_Items[i].isBatched == odd.isBatched &&
               (!odd.isBatched || list.m_Items[i].pass == odd.pass))
            ++i;
        DrawItems(list, begin, i);
    }
    GetGfxDevice()->SetOddNegativeScale(false);
}

MaterialPass PreparedRendererList::GetPass(const Item& item) const
{
    MaterialPass pass = {};
    pass.material = item.material;
    pass.shader = item.shader;
    pass.pass = item.pass;
    pass.subShader = item.subShader;
    pass.passIndex = item.passIndex;
    pass.item = {item.node, item.subMesh};
    pass.stateOverride = FindStates(item);
    return pass;
}

/// Returns the first item that is to be drawn otherwise.
uint32_t PreparedRendererList::Job::DrawBatches(const PreparedRendererList& list, uint32_t begin)
{
    if (!list.m_Items[begin].isBatched)
        return begin;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_DrawBatches);
    SRPBatcher batcher(device, list.m_Scene->renderNodes, properties,
                       {list.m_Scene.Get(), &list.m_Drawing, list.m_Frame});
    const ObjectLights lights(*list.m_Scene, list.m_Drawing);
    const auto add = [&](const Item& item)
    {
        if (item.groupCommand < 0)
            return batcher.Add(list.GetPass(item));
        const GroupCommand& command = list.m_GroupCommands[item.groupCommand];
        batcher.Add(list.GetPass(item), command.GetDraw(lights.IsLitByMainLight(command.range->layer, false)));
        return true; // there is no other way to draw it
    };
    uint32_t i = begin;
    while (i < end && list.m_Items[i].isBatched && add(list.m_Items[i]))
        ++i;
    return i;
}

void PreparedRendererList::Job::DrawItems(const PreparedRendererList& list, uint32_t begin, uint32_t itemsEnd)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Draw);
    const SharedRendererScene& scene = *list.m_Scene;
    const LightmapState& lightmaps = *scene.lightmaps;
    const Matrix4x4f worldToCamera = device.GetViewMatrix();
    const LightShaderContext lights = {device.GetBuiltinParams(), properties, worldToCamera};
    const uint32_t flags = list.m_Drawing.flags;
    NodePassDrawer drawer(device, scene.renderNodes, properties,
                          {.allowsDynamicBatching = (flags & RendererDrawingSettings::kDynamicBatching) != 0,
                           .allowsInstancing = (flags & RendererDrawingSettings::kInstancing) != 0,
                           .previousMatrixFrame = list.m_Frame});
    BatchRenderer& batches = drawer.GetBatches();
    ObjectConstants& constants = drawer.GetConstants();
    ObjectLights objectLights(scene, list.m_Drawing);
    ObjectProbeIndices probeIndices(batches, scene);

    const auto wants = [&](uint32_t data) { return (list.m_Drawing.perObjectData & data) != 0; };
    for (uint32_t i = begin; i < itemsEnd; ++i)
    {
        const Item& item = list.m_Items[i];
        if (item.groupCommand >= 0)
            continue;
        const RenderNode& node = scene.renderNodes.GetNode(item.node);
        constants.SetRenderingLayer(node.renderingLayerMask);
        constants.SetRendererBounds(node.worldBounds);
        if (wants(kPerObjectLightData | kPerObjectLightIndices) && objectLights.Update(node, item.node))
            SetLights(objectLights, batches);
        if (wants(kPerObjectLightmaps))
            constants.SetLightmaps(node);
        const LightProbeMode probeMode = EvaluateLightProbeMode(scene.lightProbes, node);
        if (wants(kPerObjectLightProbe))
            SetLightProbe(scene.lightProbes, node, item.subMesh, probeMode, constants);
        if (wants(kPerObjectProbeVolume | kPerObjectProbeVolumeOcclusion))
            constants.SetProbeVolume(scene.probeVolumes, node.proxyVolume, probeMode);
        if (wants(kPerObjectProbeOcclusion))
            constants.SetProbeOcclusion(scene.lightProbes.HasOcclusion()
                                            ? scene.lightProbes.GetInterpolatedProbeOcclusion(node.lightProbe)
                                            : Vector4f(1, 1, 1, 1));
        if (wants(kPerObjectReflectionProbes))
            constants.SetReflectionProbes(scene, item.node);
        else if (wants(kPerObjectReflectionProbeData))
            probeIndices.Set(item.node);
        if (wants(kPerObjectMotionVectors))
            SetMotion(node, list.m_Frame, batches);

        drawer.Draw(list.GetPass(item), {.lightmaps = GetLightmapKey(node)},
                    [&]
                    {
                        if (wants(kPerObjectLightmaps))
                            SetupLightmaps(lightmaps, node.lightmapIndex, lights);
                        if (wants(kPerObjectShadowMask))
                            SetupShadowMaskTexture(lightmaps, node.lightmapIndex, lights);
                    });
    }
}

const RenderStateOverride* PreparedRendererList::FindStates(const Item& item) const
{
    if (m_States.empty())
        return nullptr;
    const ShaderTagMap& tags = m_IsPassTag
                                   ? item.pass->GetTags()
                                   : item.shader->GetRuntimeShader()->GetSubShader(uint32_t(item.subShader)).GetTags();
    const int32_t value = tags.Get(m_StateTag);
    for (size_t i = 0; i < m_States.size(); ++i)
        if (m_StateTagValues[i] == 0 || m_StateTagValues[i] == value)
            return &m_States[i];
    return nullptr;
}

static RenderStateOverride MakeStates(GfxDevice& device, const RenderStateBlock& block)
{
    RenderStateOverride result;
    result.mask = block.mask;
    result.stencilRef = block.stencilRef;
    if (block.mask & RenderStateOverride::kBlend)
        result.states.blend = device.CreateBlendState(block.blend);
    if (block.mask & RenderStateOverride::kRaster)
        result.states.raster = device.CreateRasterState(block.raster);
    if (block.mask & RenderStateOverride::kDepth)
        result.states.depth = device.CreateDepthState(block.depth);
    if (block.mask & RenderStateOverride::kStencil)
        result.states.stencil = device.CreateStencilState(block.stencil);
    return result;
}

void PreparedRendererList::Draw()
{
    constexpr uint32_t kItemsPerJob = 256;
    if (!HasItems())
        return;
    SyncFence(m_Scene->lightsOfNodes.fence);
    SyncFence(m_Scene->reflectionProbesOfNodes.fence);
    GfxDevice& device = *GetGfxDevice();
    for (const RenderStateBlock& block : m_StateBlocks)
        m_States.push_back(MakeStates(device, block));

    if (!m_GroupCommands.empty())
    {
        for (const Item& item : m_Items)
            if (item.groupCommand >= 0)
                m_GroupCommands[item.groupCommand].PrepareMetadata(*item.shader);
        SetBatchRendererGroupGlobalValues(GetGlobalShaderProperties().sheet, m_Scene->defaultReflection,
                                          m_Scene->lightProbes.GetAmbientProbe());
    }
    RunDeviceJobs<Job>(uint32_t(m_Items.size()), kItemsPerJob, *this);
}
