#include "Runtime/Camera/RenderLoops/ForwardDrawJob.h"

#include "Runtime/Camera/Batches/ObjectConstants.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Lighting/Culling/LightScissor.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Lighting/Projectors/ProjectorNodes.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Transform/TransformHierarchy.h"

static ProfilerMarker s_RenderLoopJob("RenderForward.RenderLoopJob", kProfilerRender);

namespace
{
/// What must be equal for passes to be drawn without applying the shader's pass again.
struct PassState
{
    bool operator==(const PassState&) const = default;

    const SharedMaterialData* material = nullptr;
    const ShaderPass* pass = nullptr;
    uint32_t lightmaps = 0;
    uint32_t subShader = 0;
    bool isMirrored = false;
    bool receivesShadows = false;
    bool isCrossFading = false;
};

PassState GetState(const ForwardPass& pass, const RenderObjectData& object, const RenderNode& node)
{
    PassState state;
    state.material = node.materials[object.GetMaterialIndex()].data;
    state.pass = pass.pass;
    state.lightmaps = uint32_t(node.lightmapIndex[kStaticLightmap]) << 16 | node.lightmapIndex[kDynamicLightmap];
    state.subShader = object.subShaderIndex;
    state.isMirrored = (node.transformType & kTransformTypeNegativeScale) != 0;
    state.isCrossFading = node.lodFadeMode == kLODFadeDetailed || node.lodFadeMode == kLODFadeCoarse;
    return state;
}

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

void ForwardDrawJob::Run(SharedObject* jobObject, SharedObject* loopObject)
{
    const ProfilerMarker::AutoSample sample(s_RenderLoopJob);
    auto& job = static_cast<ForwardDrawJob&>(*jobObject);
    auto& loop = static_cast<ForwardRenderLoop&>(*loopObject);
    const RenderNodeQueue& nodes = loop.m_Context->m_RenderNodes;
    GfxDevice& device = *GetGfxDevice();
    const LightShaderContext lights = {device.GetBuiltinParams(), job.properties, loop.m_Context->m_WorldToCamera,
                                       loop.m_Context->m_SpotCookie};
    const SharedRendererScene& scene = *loop.m_Context->m_Scene;
    const LightmapState& lightmaps = *scene.lightmaps;
    BatchRenderer batches(device, nodes, loop.m_Options.batchesDynamically && GetBuildSettings().enableDynamicBatching);
    ObjectConstants constants(batches, job.properties);

    constexpr int32_t kLastOpaqueQueue = 2500, kLastQueue = 4999;
    ProjectorCursor projectors(nodes, job.properties);
    if (!loop.m_Options.isOpaque)
        projectors.Skip(kLastOpaqueQueue);
    for (uint32_t i = 0; i < job.firstPass && !projectors.IsAtEnd(); ++i)
        projectors.Skip(loop.m_Objects[loop.m_Passes[i].object].renderQueue); // other jobs draw these

    PassState lastState;
    const ForwardObjectLighting* lastLighting = nullptr;
    for (uint32_t i = job.firstPass; i < job.endPass; ++i)
    {
        const ForwardPass& pass = loop.m_Passes[i];
        const RenderObjectData& object = loop.m_Objects[pass.object];
        const RenderNode& node = nodes.GetNode(pass.node);
        const ForwardObjectLighting& lighting = loop.m_Lighting[pass.object];
        const ShaderLightMode mode = pass.pass->GetLightMode();
        const RenderItem item = {pass.node, object.subMeshIndex};

        if (projectors.HasNext(object.renderQueue))
        {
            batches.Flush();
            projectors.Draw(object.renderQueue);
            lastState = PassState();
        }
        constants.SetLightmaps(node);
        constants.SetLODFade(node);
        constants.SetReflectionProbes(BlendReflectionProbes(scene.defaultReflection, scene.reflectionProbes,
                                                            scene.reflectionProbesOfNodes.Get(pass.node), node, true));
        if (mode == kLightModeForwardBase)
            constants.SetLightProbe(lighting.probe, lighting.probeMode != kLightProbesLightmapped);
        else
            constants.SetNoLightProbe();

        if (mode != kLightModeForwardAdd)
            constants.SetProbeVolume(scene.probeVolumes, node.proxyVolume, lighting.probeMode);

        MaterialPass materialPass = {};
        materialPass.material = node.materials[object.GetMaterialIndex()].data;
        materialPass.shader = const_cast<Shader*>(object.shader);
        materialPass.pass = pass.pass;
        materialPass.subShader = object.subShaderIndex;
        materialPass.passIndex = pass.index;
        materialPass.item = item;
        materialPass.isForOneItem = mode == kLightModeForwardAdd;
        materialPass.isOneOfSeveral = pass.isOneOfSeveral;
        materialPass.grabRecords = &loop.m_GrabTextures;

        PassState state = GetState(pass, object, node);
        state.receivesShadows = loop.m_ReceivesShadows[pass.object];
        if (mode == kLightModeForwardAdd)
        {
            // Each light adds to what is there.
            LightScissor scissor(device, loop.m_Context->m_RenderRect);
            constants.SetPassState(node);
            for (uint32_t light = 0; light < lighting.pixelLightCount; ++light)
            {
                const ForwardLight& each = loop.m_Lights[lighting.firstLight + light];
                const float fade = light == lighting.pixelLightCount - 1 ? lighting.lastPixelLightFade : 1;
                batches.Flush();
                scissor.Set(*each.light);
                const bool hasShadows = each.light->lightData->m_Shadows.m_Type != kShadowNone;
                constants.SetProbeVolume(scene.probeVolumes, hasShadows ? node.proxyVolume : RenderNode::kNoProbe,
                                         lighting.probeMode);
                SetupForwardLight(*each.light->lightData, each.occlusion * fade, lights);
                SetupLightShadowMask(each.light->lightData.Get(), loop.m_HasPlainShadowMasks, lightmaps,
                                     node.lightmapIndex, lights);
                loop.m_Shadows.Apply(state.receivesShadows ? each.light : nullptr, lights);
                if (batches.ApplyPass(materialPass, job.properties))
                    batches.Add(item);
            }
            batches.Flush();
            lastState = PassState();
            continue;
        }

        const bool isSame = state == lastState && batches.CanFollow(item) &&
                            (!IsLit(mode) || (lastLighting && lighting.IsSame(*lastLighting, loop.m_Lights)));
        if (!isSame)
        {
            batches.Flush();
            lastState = state;
            lastLighting = &lighting;
            constants.SetPassState(node);
            if (mode == kLightModeForwardBase)
            {
                SetupForwardBaseLights(lighting, loop.m_Lights, lights);
                SetupLightShadowMask(lighting.mainLight ? lighting.mainLight->lightData.Get() : nullptr,
                                     loop.m_HasPlainShadowMasks, lightmaps, node.lightmapIndex, lights);
            }
            else if (mode == kLightModeVertex || mode == kLightModeVertexLM)
                SetupVertexLights(lighting, loop.m_Lights, lights);
            else
                SetupNoLight(lights);
            loop.m_Shadows.Apply(mode == kLightModeForwardBase && state.receivesShadows ? lighting.mainLight : nullptr,
                                 lights);
            SetupLightmaps(lightmaps, node.lightmapIndex, lights);
            if (mode == kLightModeVertexLM)
                constants.SetLightmapMatrix(node);
            batches.ApplyPass(materialPass, job.properties);
        }
        batches.Add(item);
    }
    batches.Flush();
    if (job.isLast)
        projectors.Draw(loop.m_Options.isOpaque ? kLastOpaqueQueue : kLastQueue);
    device.SetOddNegativeScale(false);
}
