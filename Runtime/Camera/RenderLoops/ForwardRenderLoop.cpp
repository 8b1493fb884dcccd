#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderLoops/DrawOrder.h"
#include "Runtime/Camera/RenderLoops/ForwardDrawJob.h"
#include "Runtime/Camera/RenderLoops/TransparentOrder.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/GrabPass.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

namespace
{
ProfilerMarker s_RenderOpaque("RenderForwardOpaque.Render", kProfilerRender);
ProfilerMarker s_RenderAlpha("RenderForwardAlpha.Render", kProfilerRender);

/// Baked shadows take over where drawn ones end. Returns how much of the baked ones is still left out, from 0 to 1.
float GetMissingOcclusion(const RenderNode& node, const RenderLoopContext& context, bool hasDistantShadowMask)
{
    if (node.proxyVolume != RenderNode::kNoProbe)
        return 1; // shaders find the shadows in the volume
    if (!hasDistantShadowMask)
        return 0;
    constexpr float kFading = 0.2F; // of the distance
    const ShadowCullData& view = context.m_ShadowCullData;
    const float end = GetShadowCullingRadius(view), fading = kFading * view.shadowDistance;
    if (!(end > 0))
        return 0;
    const float distance = Magnitude(node.worldBounds.m_Center - context.m_CameraPosition);
    return std::clamp((end - distance) / fading, 0.0F, 1.0F);
}

/// What an object's lighting is worked out from. Objects for which it is equal share the result, unless places matter.
class LightingSource
{
public:
    LightingSource() = default;
    LightingSource(const ForwardLightSettings& settings, uint32_t layer, std::span<const PerObjectLight> candidates,
                   const ActiveLights& lights)
        : m_CanBeShared(settings.probeMode <= kLightProbesAmbient &&
                        std::ranges::all_of(candidates, [&](const PerObjectLight& candidate)
                                            { return lights.lights[candidate.light].type == kLightDirectional; }))
        , m_Settings(settings)
        , m_Layer(layer)
        , m_Candidates(candidates)
    {
    }

    bool HasSameLightingAs(const LightingSource& other) const
    {
        return m_CanBeShared && other.m_CanBeShared && m_Layer == other.m_Layer && m_Settings == other.m_Settings &&
               std::ranges::equal(m_Candidates, other.m_Candidates,
                                  [](const PerObjectLight& a, const PerObjectLight& b)
                                  { return a.light == b.light && a.score == b.score; });
    }

private:
    bool m_CanBeShared = false;
    ForwardLightSettings m_Settings;
    uint32_t m_Layer = 0;
    std::span<const PerObjectLight> m_Candidates;
};
} // namespace

void RunForwardRenderLoop(RenderLoopContext& context, dynamic_array<RenderObjectData>& objects,
                          const ForwardRenderOptions& options)
{
    auto* loop = NewWithLabel<ForwardRenderLoop>(kMemTempJobAlloc, context, objects, options);
    loop->Prepare();
    loop->Render();
    GetGfxDevice()->ReleaseSharedObject(loop);
}

ForwardRenderLoop::ForwardRenderLoop(RenderLoopContext& context, dynamic_array<RenderObjectData>& objects,
                                     const ForwardRenderOptions& options)
    : SharedObject(kMemTempJobAlloc)
    , m_Context(&context)
    , m_Options(options)
    , m_Objects(objects)
    , m_Shadows(context, options.cull)
{
}

// --- Lights and passes ---

void ForwardRenderLoop::Prepare()
{
    SharedRendererScene& scene = *m_Context->m_Scene;
    SyncFence(scene.lightsOfNodes.fence);
    SyncFence(scene.reflectionProbesOfNodes.fence);
    const QualitySetting& quality = GetQualitySettings().GetCurrent();
    const LightingSettings* const lighting = GetLightingSettings();
    m_HasPlainShadowMasks = quality.HasPlainShadowMasks();
    const bool hasDistantShadowMask = lighting && lighting->GetUsingShadowmask() && !m_HasPlainShadowMasks;

    const auto getLightSettings =
        [&](const RenderObjectData& object, const RenderNode& node, const SubShader& subShader, bool isVertexLit)
    {
        ForwardLightSettings settings;
        settings.probeMode = EvaluateLightProbeMode(scene.lightProbes, node);
        settings.isLightmapped = object.isLightmapped;
        settings.isLitByVolume =
            node.proxyVolume != RenderNode::kNoProbe && !scene.probeVolumes.samples[node.proxyVolume].needsOwnProbe;
        settings.isVertexLit = isVertexLit;
        settings.hasLightPasses = subShader.HasForwardAdd();
        settings.hasMainLightOnly = subShader.IsForwardBaseOnlyDirectional();
        settings.maximumPixelLights = m_Options.isVertexLit ? 0 : uint32_t(std::max(quality.pixelLightCount, 0));
        settings.missingOcclusion = GetMissingOcclusion(node, *m_Context, hasDistantShadowMask);
        return settings;
    };

    constexpr uint32_t kPrefetchDistance = 2;
    m_Lighting.emplace_back();
    m_ReceivesShadows.resize(m_Objects.size(), false);
    m_Passes.reserve(m_Objects.size());
    LightingSource lastSource;
    for (uint32_t i = 0; i < m_Objects.size(); ++i)
    {
        RenderObjectData& object = m_Objects[i];
        bool isVertexLit;
        if (!ChooseSubShader(object, isVertexLit))
            continue;

        const SubShader& subShader = object.shader->GetRuntimeShader()->GetSubShader(object.subShaderIndex);
        const bool isLit = subShader.IsVertexLitOrForward();
        const RenderNode& node = scene.renderNodes.GetNode(object.nodeIndex); // only to be read if lights matter
        if (isLit)
        {
            if (i + kPrefetchDistance < m_Objects.size())
                scene.renderNodes.GetNode(m_Objects[i + kPrefetchDistance].nodeIndex).PrefetchForLoops();
            const ForwardLightSettings settings = getLightSettings(object, node, subShader, isVertexLit);
            const std::span<const PerObjectLight> candidates = scene.lightsOfNodes.Get(object.nodeIndex);
            const LightingSource source(settings, node.layer, candidates, scene.activeLights);
            if (!source.HasSameLightingAs(lastSource))
                m_Lighting.push_back(BuildForwardLighting(settings, node, candidates, scene.activeLights,
                                                          scene.lightProbes, node.GetProperties(object.subMeshIndex),
                                                          m_Lights));
            lastSource = source;
        }
        if (m_Options.cull && isLit && !isVertexLit)
            m_ReceivesShadows[i] =
                m_Shadows.AddReceivers(m_Lighting.back(), m_Lights, node, subShader.HasForwardAddShadows());
        AddPasses(i, isLit ? uint32_t(m_Lighting.size() - 1) : 0, subShader, isVertexLit);
    }
    if (m_Options.cull)
        m_Shadows.Prepare();
    if (m_Passes.empty())
        return;
    m_WorldToClip = m_Context->m_Camera.GetWorldToClipMatrix();
    // The order is needed at once, unless shadow maps come first.
    if (m_Shadows.HasMapsToRender())
        ScheduleJob(
            m_SortFence, [](void* loop) { static_cast<ForwardRenderLoop*>(loop)->SortPasses(); }, this);
    else
        SortPasses();
}

bool ForwardRenderLoop::ChooseSubShader(RenderObjectData& object, bool& outIsVertexLit) const
{
    outIsVertexLit = false;
    const RuntimeShader* const shader = object.shader->GetRuntimeShader();
    if (object.subShaderIndex != RenderObjectData::kNoSubShader) // a replacement's
        return true;
    int32_t index = m_Options.isVertexLit ? -1 : shader->GetSubShaderForPath(kPathGroupForward);
    if (index == -1)
    {
        outIsVertexLit = true;
        index = shader->GetSubShaderForPath(object.isLightmapped ? kPathGroupVertexLM : kPathGroupVertexLit);
    }
    if (index != -1)
        object.subShaderIndex = uint16_t(index);
    return index != -1;
}

void ForwardRenderLoop::AddPasses(uint32_t objectIndex, uint32_t lighting, const SubShader& subShader, bool isVertexLit)
{
    const RenderObjectData& object = m_Objects[objectIndex];
    const SharedMaterialData* const material = object.material;
    const bool isLightmapped = object.isLightmapped;
    const size_t first = m_Passes.size();
    const bool hasPixelLights = m_Lighting[lighting].pixelLightCount > 0;
    const uint32_t light = uint32_t(isVertexLit) << 2 | uint32_t(isLightmapped) << 1 | uint32_t(hasPixelLights);
    const PassSource source = {material, &subShader, light};
    if (source == m_LastSource) // as most neighbours
    {
        for (size_t i = m_FirstOfLastSource; i < m_EndOfLastSource; ++i)
        {
            const ForwardPass& same = m_Passes[i];
            m_Passes.emplace_back(same.pass, objectIndex, object.nodeIndex, lighting, same.index, same.isFirst,
                                  same.isOneOfSeveral);
        }
        return;
    }
    const bool allowsSoftVegetation = GetQualitySettings().GetCurrent().softVegetation;
    const auto isWanted = [&](const ShaderPass& pass)
    {
        if ((pass.GetFlags() & ShaderPass::kSoftVegetation) != 0 && !allowsSoftVegetation)
            return false;
        if (!material->IsPassEnabled(kLightModeTags[pass.GetLightMode()]))
            return false;
        switch (pass.GetLightMode())
        {
        case kLightModeAlways:
            return true;
        case kLightModeVertex:
            return isVertexLit ? !isLightmapped : subShader.HasScreenShadows();
        case kLightModeVertexLM:
            return isVertexLit && isLightmapped;
        case kLightModeForwardBase:
        case kLightModeGrabPass:
            return !isVertexLit;
        case kLightModeForwardAdd:
            return !isVertexLit && hasPixelLights;
        default:
            return false;
        }
    };

    for (uint32_t i = 0; i < subShader.GetPassCount(); ++i)
    {
        ShaderPass& pass = subShader.GetPass(i);
        if (!isWanted(pass))
            continue;
        if (pass.GetType() == kPassTypeGrab)
            m_HasGrabPasses |= PrepareGrabPass(m_GrabTextures, pass, m_Context->m_Camera);
        m_Passes.push_back(
            {&pass, objectIndex, object.nodeIndex, lighting, uint16_t(i), m_Passes.size() == first, false});
    }
    for (size_t i = first; i < m_Passes.size(); ++i)
        m_Passes[i].isOneOfSeveral = m_Passes.size() > first + 1;
    m_LastSource = source;
    m_FirstOfLastSource = first;
    m_EndOfLastSource = m_Passes.size();
}

void ForwardRenderLoop::SortPasses()
{
    dynamic_array<DrawOrderKey> keys(kMemTempAlloc);
    dynamic_array<uint32_t> nodes(kMemTempAlloc);
    keys.reserve(m_Passes.size());
    nodes.reserve(m_Passes.size());
    for (const ForwardPass& pass : m_Passes)
    {
        const ForwardDrawOrder draw = {m_Objects[pass.object], m_Context->m_RenderNodes.GetNode(pass.node), pass.index,
                                       pass.isFirst};
        keys.push_back(m_Options.isOpaque ? GetOpaqueOrder(draw, m_Context->m_SortsOpaqueByDistance)
                                          : GetTransparentOrder(draw));
        nodes.push_back(pass.node);
    }
    // Sorted in its place: the main thread may divide the passes among jobs meanwhile, by their count.
    const dynamic_array<ForwardPass> unsorted(m_Passes, kMemTempAlloc);
    const dynamic_array<uint32_t> order =
        m_Options.isOpaque ? DrawOrderKey::Sort(keys)
                           : SortTransparentDraws(keys, nodes, m_Context->m_RenderNodes, m_WorldToClip);
    for (size_t i = 0; i < order.size(); ++i)
        m_Passes[i] = unsorted[order[i]];
}

// --- Drawing ---

void ForwardRenderLoop::Render()
{
    ProfilerMarker& marker = m_Options.isOpaque ? s_RenderOpaque : s_RenderAlpha;
    const ProfilerMarker::AutoSample sample(marker);
    GfxDevice& device = *GetGfxDevice();
    device.BeginProfileEvent(&marker, 0);
    m_Shadows.Render(m_Options.setupFlags);
    SetLightmapDecodeValues(*m_Context->m_Scene->lightmaps, GetGlobalShaderProperties().sheet);
    device.SetViewMatrix(m_Context->m_WorldToCamera);
    if (m_Options.clearsTarget)
        m_Context->m_Camera.Clear();
    GetRenderSettings().SetupAmbient();
    if (m_Options.isOpaque && !(m_Options.setupFlags & kRenderFlagAfterDeferred))
        DrawOcclusionMesh(m_Context->m_Camera);
    RenderNodeQueue& nodes = m_Context->m_Scene->commandBufferNodes;
    m_Context->m_Camera.ExecuteCommandBuffers(m_Options.isOpaque ? kBeforeForwardOpaque : kBeforeForwardAlpha, nodes);
    ScheduleDrawJobs();
    device.SetViewMatrix(m_Context->m_WorldToCamera);
    m_Context->m_Camera.ExecuteCommandBuffers(m_Options.isOpaque ? kAfterForwardOpaque : kAfterForwardAlpha, nodes);
    device.EndProfileEvent(&marker);
}

void ForwardRenderLoop::ScheduleDrawJobs()
{
    const uint32_t count = uint32_t(m_Passes.size());
    const RenderNodeQueue& nodes = m_Context->m_RenderNodes;
    if (count == 0 && nodes.GetNodeCount() == nodes.GetRendererNodeCount())
        return;
    GfxDevice& device = *GetGfxDevice();
    // Other jobs would have to wait for the one that grabs from the screen.
    const uint32_t jobCount = m_HasGrabPasses ? 1 : std::max(device.GetGraphicsJobWorkerCount(), 1U);
    const uint32_t perJob = std::max(device.GetDeviceCountLimit(), count / jobCount + 1);
    dynamic_array<SharedObject*> jobs(kMemTempAlloc);
    for (uint32_t first = 0; first == 0 || first < count; first += perJob)
        jobs.push_back(NewWithLabel<ForwardDrawJob>(kMemTempJobAlloc, first, std::min(first + perJob, count),
                                                    first + perJob >= count));
    device.ExecuteDeviceJobs(int32_t(jobs.size()), &ForwardDrawJob::Run, jobs.data(), this, &m_SortFence);
    for (SharedObject* job : jobs)
        job->Release();
}
