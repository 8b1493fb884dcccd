#include "Runtime/Camera/RenderLoops/ForwardDrawJob.h"

#include "Runtime/Core/Prefetch.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Lighting/Culling/LightScissor.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Lighting/Projectors/ProjectorNodes.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"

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
    void Flush() { m_Drawer.Flush(); }

private:
    /// What passes must share, beside what their nodes do, to be drawn without a further look.
    struct PassLook
    {
        bool operator==(const PassLook&) const = default;

        const ShaderPass* pass = nullptr;
        uint32_t lighting = 0;
        bool receivesShadows = false;
        bool hasReflectionProbes = false; ///< of its own
    };

    void SetConstants(const ForwardPass& pass, const RenderNode& node, const ForwardObjectLighting& lighting);
    void SetLights(const ForwardPass& pass, const RenderNode& node, const ForwardObjectLighting& lighting);
    void AddLights(const MaterialPass& pass, const RenderNode& node, const ForwardObjectLighting& lighting,
                   bool receivesShadows);

    ForwardRenderLoop& m_Loop;
    const RenderLoopContext& m_Context;
    const SharedRendererScene& m_Scene;
    GfxDevice& m_Device;
    const LightShaderContext m_Lights;
    NodePassDrawer m_Drawer;
    ObjectConstants& m_Constants;
    const ForwardObjectLighting* m_LastLighting = nullptr;
    PassLook m_LastLook;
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
    if (mode != kLightModeForwardAdd)
        m_Constants.SetProbeVolume(m_Scene.probeVolumes, node.proxyVolume, lighting.probeMode);
}

void ForwardDrawJob::Drawer::Draw(const ForwardPass& pass)
{
    const RenderObjectData& object = m_Loop.m_Objects[pass.object];
    const RenderNode& node = m_Context.m_RenderNodes.GetNode(pass.node);
    const RenderItem item = {pass.node, object.subMeshIndex};
    const bool receivesShadows = m_Loop.m_ReceivesShadows[pass.object];
    const PassLook look = {pass.pass, pass.lighting, receivesShadows,
                           !m_Scene.reflectionProbesOfNodes.Get(pass.node).empty()};
    if (look == m_LastLook && !look.hasReflectionProbes && m_Drawer.GetBatches().AddAlike(item, object.material))
        return;
    m_LastLook = look;

    const ForwardObjectLighting& lighting = m_Loop.m_Lighting[pass.lighting];
    const ShaderLightMode mode = pass.pass->GetLightMode();
    SetConstants(pass, node, lighting);

    MaterialPass materialPass = {};
    materialPass.material = object.material;
    materialPass.shader = const_cast<Shader*>(object.shader);
    materialPass.pass = pass.pass;
    materialPass.subShader = object.subShaderIndex;
    materialPass.passIndex = pass.index;
    materialPass.item = item;
    materialPass.isOneOfSeveral = pass.isOneOfSeveral;
    materialPass.grabRecords = &m_Loop.m_GrabTextures;
    if (mode == kLightModeForwardAdd)
        return AddLights(materialPass, node, lighting, receivesShadows);

    if (IsLit(mode) && &lighting != m_LastLighting &&
        !(m_LastLighting && lighting.HasSameBaseLights(*m_LastLighting, m_Loop.m_Lights)))
    {
        m_Drawer.Flush();
        m_LastLighting = &lighting;
    }
    m_Drawer.Draw(materialPass, {.lightmaps = GetLightmapKey(node), .value = receivesShadows},
                  [&] { SetLights(pass, node, lighting); });
}

/// For all passes that are drawn together.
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

/// Draws the pass for each light, which adds to what is there.
void ForwardDrawJob::Drawer::AddLights(const MaterialPass& pass, const RenderNode& node,
                                       const ForwardObjectLighting& lighting, bool receivesShadows)
{
    LightScissor scissor(m_Device, m_Context.m_RenderRect);
    for (uint32_t i = 0; i < lighting.pixelLightCount; ++i)
    {
        const ForwardLight& light = m_Loop.m_Lights[lighting.firstLight + i];
        const SharedLightData& data = *light.light->lightData;
        const float fade = i == lighting.pixelLightCount - 1 ? lighting.lastPixelLightFade : 1;
        const bool hasShadows = data.m_Shadows.m_Type != kShadowNone;
        m_Drawer.DrawAlone(pass,
                           [&]
                           {
                               scissor.Set(*light.light);
                               m_Constants.SetProbeVolume(m_Scene.probeVolumes,
                                                          hasShadows ? node.proxyVolume : RenderNode::kNoProbe,
                                                          lighting.probeMode);
                               SetupForwardLight(data, light.occlusion * fade, m_Lights);
                               SetupLightShadowMask(&data, m_Loop.m_HasPlainShadowMasks, *m_Scene.lightmaps,
                                                    node.lightmapIndex, m_Lights);
                               m_Loop.m_Shadows.Apply(receivesShadows ? light.light : nullptr, m_Lights);
                           });
    }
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
        projectors.Skip(kLastOpaqueQueue);
    for (uint32_t i = 0; i < job.first && !projectors.IsAtEnd(); ++i)
        projectors.Skip(loop.m_Objects[loop.m_Passes[i].object].renderQueue); // other jobs draw these

    constexpr uint32_t kAhead = 4;
    for (uint32_t i = job.first; i < job.end; ++i)
    {
        const ForwardPass& pass = loop.m_Passes[i];
        if (i + kAhead < job.end)
        {
            const ForwardPass& soon = loop.m_Passes[i + kAhead];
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
        projectors.Draw(loop.m_Options.isOpaque ? kLastOpaqueQueue : kLastQueue);
}
