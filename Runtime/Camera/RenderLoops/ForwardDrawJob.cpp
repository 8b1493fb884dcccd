#include "Runtime/Camera/RenderLoops/ForwardDrawJob.h"

#include "Runtime/Core/Prefetch.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Lighting/Culling/LightScissor.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Lighting/Projectors/ProjectorNodes.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"

#include <algorithm>
#include <tuple>

static ProfilerMarker s_RenderLoopJob("RenderForward.RenderLoopJob", kProfilerRender);

namespace
{
/// The projectors that this job draws, by their render queues: each before the first pass of its queue or a later one.
/// Their nodes follow those of the renderers.
class ProjectorCursor
{
public:
    ProjectorCursor(const RenderNodeQueue& nodes, GlobalShaderProperties& properties)
        : m_Nodes(nodes), m_Properties(properties), m_Next(nodes.GetRendererNodeCount())
    {
    }

    bool IsAtEnd() const { return m_Next == m_Nodes.GetNodeCount(); }
    bool HasNext(int32_t lastQueue) const
    {
        return !IsAtEnd() && GetProjectorRenderQueue(m_Nodes.GetNode(m_Next)) <= lastQueue;
    }
    void Skip(int32_t lastQueue)
    {
        while (HasNext(lastQueue))
            ++m_Next;
    }
    void Draw(int32_t lastQueue)
    {
        while (HasNext(lastQueue))
            RenderProjectorNode(m_Nodes, m_Nodes.GetNode(m_Next++), m_Properties);
    }

private:
    const RenderNodeQueue& m_Nodes;
    GlobalShaderProperties& m_Properties;
    uint32_t m_Next;
};

bool IsLit(ShaderLightMode mode)
{
    return mode == kLightModeVertex || mode == kLightModeVertexLM || mode == kLightModeForwardBase;
}
} // namespace

/// Sets what a loop's passes are drawn with, and draws them.
class ForwardDrawJob::Drawer
{
public:
    Drawer(ForwardRenderLoop& loop, GlobalShaderProperties& properties);

    void Draw(const ForwardPass& pass);
    void Flush()
    {
        DrawAddedLights();
        m_Drawer.Flush();
    }

private:
    /// The state that passes must share, besides that of their nodes, to be drawn without a further look.
    struct PassLook
    {
        bool operator==(const PassLook&) const = default;

        const ShaderPass* pass = nullptr;
        uint32_t lighting = 0;
        bool receivesShadows = false;
        bool hasReflectionProbes = false; ///< of its own
    };

    /// A pass that is drawn for a light.
    struct AddedLight
    {
        const ForwardPass* pass;
        uint32_t number; ///< among those of the object, the most important first
        ForwardLight light;
    };

    MaterialPass GetMaterialPass(const ForwardPass& pass) const;
    void SetConstants(const ForwardPass& pass, const RenderNode& node, const ForwardObjectLighting& lighting);
    void SetLights(const ForwardPass& pass, const RenderNode& node, const ForwardObjectLighting& lighting);
    void AddLights(const ForwardPass& pass);
    void DrawAddedLights();
    void DrawAddedLight(const AddedLight& added, LightScissor& scissor);

    ForwardRenderLoop& m_Loop;
    const RenderLoopContext& m_Context;
    const SharedRendererScene& m_Scene;
    GfxDevice& m_Device;
    const LightShaderContext m_Lights;
    NodePassDrawer m_Drawer;
    ObjectConstants& m_Constants;
    const ForwardObjectLighting* m_LastLighting = nullptr;
    PassLook m_LastLook;
    dynamic_array<AddedLight> m_AddedLights{kMemTempAlloc}; // for passes of one material that follow each other
};

ForwardDrawJob::Drawer::Drawer(ForwardRenderLoop& loop, GlobalShaderProperties& properties)
    : m_Loop(loop)
    , m_Context(*loop.m_Context)
    , m_Scene(*m_Context.m_Scene)
    , m_Device(*GetGfxDevice())
    , m_Lights{m_Device.GetBuiltinParams(), properties, m_Context.m_WorldToCamera, m_Context.m_SpotCookie}
    , m_Drawer(m_Device, m_Context.m_RenderNodes, properties,
               {.allowsDynamicBatching = loop.m_Options.batchesDynamically && IsDynamicBatchingEnabled()})
    , m_Constants(m_Drawer.GetConstants())
{
}

void ForwardDrawJob::Drawer::SetConstants(const ForwardPass& pass, const RenderNode& node,
                                          const ForwardObjectLighting& lighting)
{
    const ShaderLightMode mode = pass.pass->GetLightMode();
    m_Constants.SetLightmaps(node);
    m_Constants.SetReflectionProbes(m_Scene, pass.node);
    if (mode == kLightModeForwardBase)
        m_Constants.SetLightProbe(lighting.probe, lighting.probeMode != kLightProbesLightmapped);
    else
        m_Constants.SetNoLightProbe();
    const bool hasMask = lighting.mainLight && HasShadowMask(*lighting.mainLight->lightData);
    if (mode != kLightModeForwardAdd)
        m_Constants.SetProbeVolume(m_Scene.probeVolumes, node.proxyVolume, lighting.probeMode, hasMask);
}

MaterialPass ForwardDrawJob::Drawer::GetMaterialPass(const ForwardPass& pass) const
{
    const RenderObjectData& object = m_Loop.m_Objects[pass.object];
    MaterialPass result = {};
    result.material = object.material;
    result.shader = const_cast<Shader*>(object.shader);
    result.pass = pass.pass;
    result.subShader = object.subShaderIndex;
    result.passIndex = pass.index;
    result.item = {pass.node, object.subMeshIndex};
    result.isOneOfSeveral = pass.isOneOfSeveral;
    result.grabRecords = &m_Loop.m_GrabTextures;
    return result;
}

void ForwardDrawJob::Drawer::Draw(const ForwardPass& pass)
{
    const ShaderLightMode mode = pass.pass->GetLightMode();
    if (mode == kLightModeForwardAdd)
        return AddLights(pass);
    DrawAddedLights();
    const RenderObjectData& object = m_Loop.m_Objects[pass.object];
    const RenderNode& node = m_Context.m_RenderNodes.GetNode(pass.node);
    const bool receivesShadows = m_Loop.m_ReceivesShadows[pass.object];
    const PassLook look = {pass.pass, pass.lighting, receivesShadows,
                           !m_Scene.reflectionProbesOfNodes.Get(pass.node).empty()};
    if (look == m_LastLook && !look.hasReflectionProbes &&
        m_Drawer.GetBatches().AddAlike({pass.node, object.subMeshIndex}, object.material))
        return;
    m_LastLook = look;

    const ForwardObjectLighting& lighting = m_Loop.m_Lighting[pass.lighting];
    SetConstants(pass, node, lighting);
    if (IsLit(mode) && &lighting != m_LastLighting &&
        !(m_LastLighting && lighting.HasSameBaseLights(*m_LastLighting, m_Loop.m_Lights)))
    {
        m_Drawer.Flush();
        m_LastLighting = &lighting;
    }
    m_Drawer.Draw(GetMaterialPass(pass), {.lightmaps = GetLightmapKey(node), .value = receivesShadows},
                  [&] { SetLights(pass, node, lighting); });
}

/// Sets the lights for all passes that are drawn together.
void ForwardDrawJob::Drawer::SetLights(const ForwardPass& pass, const RenderNode& node,
                                       const ForwardObjectLighting& lighting)
{
    const LightmapState& lightmaps = *m_Scene.lightmaps;
    const ShaderLightMode mode = pass.pass->GetLightMode();
    const ActiveLight* shadowed = nullptr;
    if (mode == kLightModeForwardBase)
    {
        SetupForwardBaseLights(lighting, m_Loop.m_Lights, m_Lights);
        SetupLightShadowMask(lighting.mainLight ? lighting.mainLight->lightData.Get() : nullptr,
                             m_Loop.m_HasPlainShadowMasks, lightmaps, node.lightmapIndex, m_Lights);
        shadowed = m_Loop.m_ReceivesShadows[pass.object] ? lighting.mainLight : nullptr;
    }
    else if (mode == kLightModeVertex || mode == kLightModeVertexLM)
        SetupVertexLights(lighting, m_Loop.m_Lights, m_Lights);
    else
        SetupNoLight(m_Lights);
    m_Loop.m_Shadows.Apply(shadowed, m_Lights);
    SetupLightmaps(lightmaps, node.lightmapIndex, m_Lights);
    if (mode == kLightModeVertexLM)
        m_Constants.SetLightmapMatrix(node);
}

/// Each light adds to what is there. Solid objects of one material wait for each other: what a light adds to all of
/// them is then drawn with the same state. The lights of an object keep their order.
void ForwardDrawJob::Drawer::AddLights(const ForwardPass& pass)
{
    const auto getMaterial = [this](const ForwardPass& each) { return m_Loop.m_Objects[each.object].material; };
    if (!m_AddedLights.empty())
        if (const ForwardPass& last = *m_AddedLights.back().pass;
            !m_Loop.m_Options.isOpaque || pass.pass != last.pass || getMaterial(pass) != getMaterial(last))
            DrawAddedLights();
    const ForwardObjectLighting& lighting = m_Loop.m_Lighting[pass.lighting];
    for (uint32_t i = 0; i < lighting.pixelLightCount; ++i)
    {
        ForwardLight light = m_Loop.m_Lights[lighting.firstLight + i];
        light.occlusion *= i == lighting.pixelLightCount - 1 ? lighting.lastPixelLightFade : 1;
        m_AddedLights.push_back({&pass, i, light});
    }
}

void ForwardDrawJob::Drawer::DrawAddedLights()
{
    if (m_AddedLights.empty())
        return;
    const auto getOrder = [](const AddedLight& added)
    { return std::tuple(added.number, added.light.light, added.pass); };
    std::ranges::sort(m_AddedLights, {}, getOrder);
    m_Drawer.Flush();
    {
        LightScissor scissor(m_Device, m_Context.m_RenderRect);
        const ForwardLight* last = nullptr;
        for (const AddedLight& added : m_AddedLights)
        {
            if (last && (last->light != added.light.light || last->occlusion != added.light.occlusion))
                m_Drawer.Flush();
            last = &added.light;
            DrawAddedLight(added, scissor);
        }
        m_Drawer.Flush();
    }
    m_AddedLights.clear();
}

void ForwardDrawJob::Drawer::DrawAddedLight(const AddedLight& added, LightScissor& scissor)
{
    const ForwardPass& pass = *added.pass;
    const RenderNode& node = m_Context.m_RenderNodes.GetNode(pass.node);
    const ForwardObjectLighting& lighting = m_Loop.m_Lighting[pass.lighting];
    const SharedLightData& light = *added.light.light->lightData;
    const bool receivesShadows = m_Loop.m_ReceivesShadows[pass.object];
    SetConstants(pass, node, lighting);
    // Of the volume, only the light's baked shadows matter. Lightmapped objects have them in their shadow mask.
    const bool needsVolume = HasShadowMask(light) && !node.HasLightmap(kStaticLightmap);
    m_Constants.SetProbeVolume(m_Scene.probeVolumes, needsVolume ? node.proxyVolume : RenderNode::kNoProbe,
                               lighting.probeMode);
    m_Drawer.Draw(GetMaterialPass(pass), {.lightmaps = GetLightmapKey(node), .value = receivesShadows},
                  [&]
                  {
                      scissor.Set(*added.light.light);
                      SetupForwardLight(light, added.light.occlusion, m_Lights);
                      SetupLightShadowMask(&light, m_Loop.m_HasPlainShadowMasks, *m_Scene.lightmaps, node.lightmapIndex,
                                           m_Lights);
                      m_Loop.m_Shadows.Apply(receivesShadows ? added.light.light : nullptr, m_Lights);
                  });
}

void ForwardDrawJob::Run(SharedObject* jobObject, SharedObject* loopObject)
{
    constexpr int32_t kLastQueue = 4999;
    const ProfilerMarker::AutoSample sample(s_RenderLoopJob);
    auto& job = static_cast<ForwardDrawJob&>(*jobObject);
    auto& loop = static_cast<ForwardRenderLoop&>(*loopObject);
    Drawer drawer(loop, job.properties);
    ProjectorCursor projectors(loop.m_Context->m_RenderNodes, job.properties);
    if (!loop.m_Options.isOpaque)
        projectors.Skip(kRenderQueueLastOpaque);
    // The passes of a node stay together: particles lie over their trails only if both are drawn at once.
    const auto skipRestOfNode = [&passes = loop.m_Passes](uint32_t pass)
    {
        while (pass > 0 && pass < passes.size() && passes[pass].node == passes[pass - 1].node)
            ++pass;
        return pass;
    };
    const uint32_t first = skipRestOfNode(job.first), end = skipRestOfNode(job.end);
    for (uint32_t i = 0; i < first && !projectors.IsAtEnd(); ++i)
        projectors.Skip(loop.m_Objects[loop.m_Passes[i].object].renderQueue); // other jobs draw these

    constexpr uint32_t kPrefetchDistance = 4;
    for (uint32_t i = first; i < end; ++i)
    {
        const ForwardPass& pass = loop.m_Passes[i];
        if (i + kPrefetchDistance < end)
        {
            const ForwardPass& soon = loop.m_Passes[i + kPrefetchDistance];
            Prefetch<sizeof(RenderObjectData)>(&loop.m_Objects[soon.object]);
            loop.m_Context->m_RenderNodes.GetNode(soon.node).PrefetchForLoops();
            Prefetch<sizeof(ForwardObjectLighting)>(&loop.m_Lighting[soon.lighting]);
        }
        const int32_t queue = loop.m_Objects[pass.object].renderQueue;
        if (projectors.HasNext(queue))
        {
            drawer.Flush();
            projectors.Draw(queue);
        }
        drawer.Draw(pass);
    }
    drawer.Flush();
    if (job.isLast)
        projectors.Draw(loop.m_Options.isOpaque ? kRenderQueueLastOpaque : kLastQueue);
}
