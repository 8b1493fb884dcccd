#include "Runtime/Camera/Deferred/GBufferPass.h"

#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/RenderLoops/DrawOrder.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/Lighting/Culling/ForwardLights.h"
#include "Runtime/Lighting/Culling/PerObjectLists.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

// --- Layers ---

DeferredLayers::DeferredLayers(const ActiveLights& lights)
{
    uint32_t excluded = 0;
    for (const ActiveLight& light : lights.lights)
        excluded |= light.cullingMask != 0 ? ~light.cullingMask : 0;
    uint32_t bit = kStencilLayers + 1;
    for (uint32_t layer = 0; layer < std::size(m_Bits) && bit > 1; ++layer)
        if (excluded >> layer & 1)
            m_Bits[layer] = uint8_t(bit /= 2);
}

uint32_t DeferredLayers::GetExcludedBits(uint32_t cullingMask) const
{
    uint32_t bits = 0;
    for (uint32_t layer = 0; layer < std::size(m_Bits); ++layer)
        if (!(cullingMask >> layer & 1))
            bits |= m_Bits[layer];
    return bits;
}

// --- Sorting out ---

GBufferPass::GBufferPass(RenderLoopContext& context)
    : SharedObject(kMemTempJobAlloc), m_Context(&context), m_Objects(context.m_OpaqueObjects, kMemTempJobAlloc)
{
}

void GBufferPass::Prepare(const CullResults& cull, const DeferredLayers& layers, bool reflectsLater,
                          dynamic_array<RenderObjectData>& rest)
{
    m_ReflectsLater = reflectsLater;
    SharedRendererScene& scene = *m_Context->m_Scene;
    SyncFence(scene.reflectionProbesOfNodes.fence);
    for (uint32_t i = 0; i < m_Objects.size(); ++i)
    {
        const RenderObjectData& object = m_Objects[i];
        const RenderNode& node = m_Context->m_RenderNodes.GetNode(object.nodeIndex);
        if (node.flags.receivesShadows && IsBoxInShadowRange(m_Context->m_ShadowCullData, node.worldBounds))
            m_Receivers.Encapsulate(MinMaxAABB(node.worldBounds));
        const bool isDeferred = object.subShaderIndex == RenderObjectData::kNoSubShader &&
                                object.shader->GetRuntimeShader()->GetSubShaderForPath(kPathGroupDeferred) != -1 &&
                                !NeedsForwardLight(node, scene.lightProbes, cull.activeLights);
        if (isDeferred)
            AddDraws(i, layers);
        else
            rest.push_back(object);
    }

    dynamic_array<DrawOrderKey> keys(kMemTempAlloc);
    keys.reserve(m_Draws.size());
    for (const GBufferDraw& draw : m_Draws)
    {
        const RenderObjectData& object = m_Objects[draw.object];
        keys.push_back(
            GetOpaqueOrder({object, m_Context->m_RenderNodes.GetNode(object.nodeIndex), draw.passIndex, true},
                           m_Context->m_SortsOpaqueByDistance));
    }
    const dynamic_array<GBufferDraw> unsorted(m_Draws, kMemTempAlloc);
    const dynamic_array<uint32_t> order = DrawOrderKey::Sort(keys);
    std::transform(order.begin(), order.end(), m_Draws.begin(), [&](uint32_t draw) { return unsorted[draw]; });
}

void GBufferPass::AddDraws(uint32_t index, const DeferredLayers& layers)
{
    const RenderObjectData& object = m_Objects[index];
    const RenderNode& node = m_Context->m_RenderNodes.GetNode(object.nodeIndex);
    const RuntimeShader& shader = *object.shader->GetRuntimeShader();
    const SubShader& subShader = shader.GetSubShader(shader.GetSubShaderForPath(kPathGroupDeferred));
    if (!object.material->IsPassEnabled(kLightModeTags[kLightModeDeferred]))
        return;
    uint32_t stencil = kStencilSurface | layers.GetBit(node.layer);
    if (!node.HasLightmap(kStaticLightmap) &&
        EvaluateLightProbeMode(m_Context->m_Scene->lightProbes, node) < kLightProbesBaked)
        stencil |= kStencilWithoutBaked;
    for (uint32_t i = 0; i < subShader.GetPassCount(); ++i)
        if (ShaderPass& pass = subShader.GetPass(i); pass.GetLightMode() == kLightModeDeferred)
            m_Draws.push_back({&pass, index, uint16_t(i), uint8_t(stencil)});
}

// --- Drawing ---

struct GBufferJob final : NodePassJob
{
    using NodePassJob::NodePassJob;
    static void Run(SharedObject* job, SharedObject* pass);
};

static const DeviceStencilState* CreateWritingStencil(GfxDevice& device)
{
    constexpr uint8_t kWritten = kStencilSurface | kStencilWithoutBaked | kStencilLayers;
    GfxStencilState stencil;
    stencil.enabled = true;
    stencil.writeMask = kWritten;
    stencil.front.passOp = stencil.back.passOp = kStencilOpReplace;
    return device.CreateStencilState(stencil);
}

void GBufferJob::Run(SharedObject* jobObject, SharedObject* passObject)
{
    auto& job = static_cast<GBufferJob&>(*jobObject);
    const auto& gBuffer = static_cast<const GBufferPass&>(*passObject);
    const RenderNodeQueue& nodes = gBuffer.m_Context->m_RenderNodes;
    const SharedRendererScene& scene = *gBuffer.m_Context->m_Scene;
    GfxDevice& device = *GetGfxDevice();
    RenderStateOverride stencil;
    stencil.mask = RenderStateOverride::kStencil;
    stencil.states.stencil = CreateWritingStencil(device);
    job.properties.setsStencilState = true;
    const LightShaderContext lights = {device.GetBuiltinParams(), job.properties, gBuffer.m_Context->m_WorldToCamera};
    SetupNoLight(lights);
    job.properties.keywords.Set(kBuiltinKeywordShadowsShadowmask, gBuffer.m_HasShadowMasks);
    NodePassDrawer drawer(device, nodes, job.properties);
    ObjectConstants& constants = drawer.GetConstants();
    dynamic_array<ForwardLight> noLights(kMemTempAlloc);
    for (uint32_t i = job.first; i < job.end; ++i)
    {
        const GBufferDraw& draw = gBuffer.m_Draws[i];
        const RenderObjectData& object = gBuffer.m_Objects[draw.object];
        const RenderNode& node = nodes.GetNode(object.nodeIndex);

        ForwardLightSettings settings;
        settings.probeMode = EvaluateLightProbeMode(scene.lightProbes, node);
        settings.isLightmapped = node.HasLightmap(kStaticLightmap);
        settings.isLitByVolume = node.proxyVolume != RenderNode::kNoProbe;
        const ForwardObjectLighting lighting =
            BuildForwardLighting(settings, node, {}, scene.activeLights, scene.lightProbes,
                                 node.GetProperties(object.subMeshIndex), noLights);
        constants.SetLightmaps(node);
        constants.SetLightProbe(lighting.probe, lighting.probeMode != kLightProbesLightmapped);
        constants.SetProbeVolume(scene.probeVolumes, node.proxyVolume, lighting.probeMode);
        if (!gBuffer.m_ReflectsLater)
            constants.SetReflectionProbes(scene, object.nodeIndex);
        if (gBuffer.m_HasShadowMasks)
            constants.SetProbeOcclusion(settings.probeMode >= kLightProbesBaked && scene.lightProbes.HasOcclusion()
                                            ? scene.lightProbes.GetInterpolatedProbeOcclusion(node.lightProbe)
                                            : Vector4f(1, 1, 1, 1));

        MaterialPass pass = {};
        pass.material = object.material;
        pass.shader = const_cast<Shader*>(object.shader);
        pass.pass = draw.pass;
        pass.subShader = object.shader->GetRuntimeShader()->GetSubShaderForPath(kPathGroupDeferred);
        pass.passIndex = draw.passIndex;
        pass.item = {object.nodeIndex, object.subMeshIndex};
        pass.stateOverride = &stencil;
        drawer.Draw(pass, {.lightmaps = GetLightmapKey(node), .value = draw.stencil},
                    [&]
                    {
                        stencil.stencilRef = draw.stencil;
                        SetupLightmaps(*scene.lightmaps, node.lightmapIndex, lights);
                        if (gBuffer.m_HasShadowMasks)
                            SetupShadowMaskTexture(*scene.lightmaps, node.lightmapIndex, lights);
                    });
    }
}

void GBufferPass::Render(bool hasShadowMasks)
{
    m_HasShadowMasks = hasShadowMasks;
    RunDeviceJobs<GBufferJob>(uint32_t(m_Draws.size()), GetGfxDevice()->GetDeviceCountLimit(), *this);
}
