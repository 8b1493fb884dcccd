#include "Runtime/Camera/Batches/ObjectConstants.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Lighting/Culling/PerObjectLists.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/ScriptableRendering/PreparedRendererList.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

static ProfilerMarker s_Draw("RenderLoop.Draw", kProfilerRender);

namespace
{
/// What shaders of render pipelines read of the lights and reflection probes that reach the object: the first ones, and
/// where all of them stand in a buffer that the pipeline has filled.
class ObjectIndices
{
public:
    ObjectIndices(BatchRenderer& batches, const SharedRendererScene& scene, const RendererDrawingSettings& settings)
        : m_Batches(batches), m_Scene(scene), m_Settings(settings)
    {
    }

    void SetLights(const RenderNode& node, uint32_t nodeIndex)
    {
        constexpr size_t kDirectlyKnown = 8;
        const std::span<const PerObjectLight> lights = m_Scene.lightsOfNodes.Get(nodeIndex);
        const bool isLitByMainLight = IsLitByMainLight(node);
        const auto isSame = [](const PerObjectLight& a, const PerObjectLight& b) { return a.light == b.light; };
        if (m_HasLights && isLitByMainLight == m_IsLitByMainLight &&
            std::ranges::equal(lights, m_Lights, isSame)) // elsewhere in the buffer stands the same
            return;
        m_HasLights = true;
        m_IsLitByMainLight = isLitByMainLight;
        m_Lights = lights;
        const auto start = float(lights.data() - m_Scene.lightsOfNodes.entries.data());
        m_Batches.SetConstant(kShaderVecLightData,
                              Vector4f(lights.empty() ? 0 : start, float(lights.size()), isLitByMainLight, 0));
        if ((m_Settings.perObjectData & kPerObjectLightIndices) == 0)
            return;
        float indices[kDirectlyKnown] = {};
        for (size_t i = 0; i < std::min(lights.size(), kDirectlyKnown); ++i)
            indices[i] = float(lights[i].light);
        m_Batches.SetConstant(kShaderVecLightIndices0, Vector4f(indices[0], indices[1], indices[2], indices[3]));
        m_Batches.SetConstant(kShaderVecLightIndices1, Vector4f(indices[4], indices[5], indices[6], indices[7]));
    }

    void SetReflectionProbes(uint32_t nodeIndex)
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
    bool IsLitByMainLight(const RenderNode& node) const
    {
        const dynamic_array<ActiveLight>& lights = m_Scene.activeLights.lights;
        const int32_t index = m_Settings.mainLightIndex >= 0      ? m_Settings.mainLightIndex
                              : m_Scene.activeLights.hasMainLight ? 0
                                                                  : -1;
        return index >= 0 && size_t(index) < lights.size() &&
               !IsLightExcludedFromObject(lights[index], node.layer, node.HasLightmap(kStaticLightmap));
    }

    BatchRenderer& m_Batches;
    const SharedRendererScene& m_Scene;
    const RendererDrawingSettings& m_Settings;
    bool m_HasLights = false;
    bool m_IsLitByMainLight = false;
    std::span<const PerObjectLight> m_Lights;
    bool m_HasProbes = false;
    std::span<const uint32_t> m_Probes;
};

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
    const Matrix4x4f& previous = node.previousMatrixFrame == frame ? node.previousWorldMatrix : node.worldMatrix;
    Matrix4x4f inverse;
    Matrix4x4f::Invert3DAffine(previous, inverse);
    batches.SetConstant(kShaderMatMatrixPreviousM, previous);
    batches.SetConstant(kShaderMatMatrixPreviousMI, inverse);
    constexpr float kDepthBias = -0.001F;
    batches.SetConstant(kShaderVecMotionVectorsParams,
                        Vector4f(0, node.flags.motionVectorMode != kMotionVectorsForceNone, kDepthBias, 1));
}

/// What must be equal for items to be drawn without applying the pass again.
struct PassState
{
    bool operator==(const PassState&) const = default;

    const SharedMaterialData* material = nullptr;
    const ShaderPass* pass = nullptr;
    uint32_t lightmaps = 0;
    bool isMirrored = false;
    bool isCrossFading = false;
};
} // namespace

struct PreparedRendererList::Job final : SharedObject
{
    Job(uint32_t firstItem, uint32_t endItem) : SharedObject(kMemTempJobAlloc), first(firstItem), end(endItem)
    {
        properties.CopyFrom(GetGlobalShaderProperties());
    }

    static void Run(SharedObject* job, SharedObject* list)
    {
        static_cast<Job*>(job)->Draw(static_cast<const PreparedRendererList&>(*list));
    }
    void Draw(const PreparedRendererList& list);

    const uint32_t first;
    const uint32_t end;
    GlobalShaderProperties properties{kMemTempJobAlloc};
};

void PreparedRendererList::Job::Draw(const PreparedRendererList& list)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Draw);
    const SharedRendererScene& scene = *list.m_Scene;
    const LightmapState& lightmaps = *scene.lightmaps;
    SetLightmapDecodeValues(lightmaps, properties.sheet);
    const Matrix4x4f worldToCamera = device.GetViewMatrix();
    const LightShaderContext lights = {device.GetBuiltinParams(), properties, worldToCamera};
    BatchRenderer batches(device, scene.renderNodes, list.m_Drawing.flags & RendererDrawingSettings::kDynamicBatching,
                          list.m_Frame);
    ObjectConstants constants(batches, properties);
    ObjectIndices indices(batches, scene, list.m_Drawing);

    const auto wants = [&](uint32_t data) { return (list.m_Drawing.perObjectData & data) != 0; };
    PassState lastState;
    for (uint32_t i = first; i < end; ++i)
    {
        const Item& item = list.m_Items[i];
        const RenderNode& node = scene.renderNodes.GetNode(item.node);
        const RenderItem renderItem = {item.node, item.subMesh};
        constants.SetLODFade(node);
        constants.SetRenderingLayer(node.renderingLayerMask);
        constants.SetRendererBounds(node.worldBounds);
        if (wants(kPerObjectLightData | kPerObjectLightIndices))
            indices.SetLights(node, item.node);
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
            constants.SetReflectionProbes(BlendReflectionProbes(scene.defaultReflection, scene.reflectionProbes,
                                                                scene.reflectionProbesOfNodes.Get(item.node), node,
                                                                true));
        else if (wants(kPerObjectReflectionProbeData))
            indices.SetReflectionProbes(item.node);
        if (wants(kPerObjectMotionVectors))
            SetMotion(node, list.m_Frame, batches);

        PassState state;
        state.material = item.material;
        state.pass = item.pass;
        state.lightmaps = uint32_t(node.lightmapIndex[kStaticLightmap]) << 16 | node.lightmapIndex[kDynamicLightmap];
        state.isMirrored = (node.transformType & kTransformTypeNegativeScale) != 0;
        state.isCrossFading = node.lodFadeMode == kLODFadeDetailed || node.lodFadeMode == kLODFadeCoarse;
        if (!(state == lastState) || !batches.CanFollow(renderItem))
        {
            batches.Flush();
            lastState = state;
            constants.SetPassState(node);
            if (wants(kPerObjectLightmaps))
                SetupLightmaps(lightmaps, node.lightmapIndex, lights);
            if (wants(kPerObjectShadowMask))
                SetupShadowMaskTexture(lightmaps, node.lightmapIndex, lights);
            MaterialPass pass = {};
            pass.material = item.material;
            pass.shader = item.shader;
            pass.pass = item.pass;
            pass.subShader = item.subShader;
            pass.passIndex = item.passIndex;
            pass.item = renderItem;
            pass.stateOverride = list.FindStates(item);
            batches.ApplyPass(pass, properties);
        }
        batches.Add(renderItem);
    }
    batches.Flush();
    device.SetOddNegativeScale(false);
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

    RunDeviceJobs<Job>(uint32_t(m_Items.size()), kItemsPerJob, *this);
}
