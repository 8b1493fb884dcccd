#include "Runtime/Camera/Batches/NodePasses.h"

#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

// Finding passes

static bool IsOpaque(const RenderNodeMaterial& material)
{
    constexpr int32_t kLastOpaqueQueue = 2500;
    const int32_t queue =
        material.renderQueue >= 0 ? material.renderQueue : material.data->shader->GetRuntimeShader()->GetRenderQueue();
    return queue <= kLastOpaqueQueue;
}

void AddNodePasses(const RenderNodeQueue& nodes, const ReplacementShader& replacement, NodePassKind kind,
                   dynamic_array<NodePass>& passes)
{
    for (uint32_t i = 0; i < nodes.GetNodeCount(); ++i)
    {
        const RenderNode& node = nodes.GetNode(i);
        if (kind == kPassesForDepth && node.flags.shadowCastingMode == kShadowCastingShadowsOnly)
            continue;
        for (uint32_t index = 0; index < node.materialCount; ++index)
        {
            const RenderNodeMaterial& material = node.materials[index];
            if (!material.data || !material.data->shader || (kind == kPassesForDepth && !IsOpaque(material)))
                continue;
            NodePass pass = {.material = material.data, .node = i, .subMesh = node.GetSubMesh(index)};
            pass.shader = replacement.shader ? const_cast<Shader*>(replacement.shader) : material.data->shader;
            pass.subShader = GetReplacementSubShaderIndex(*material.data->shader, replacement, *material.data);
            if (pass.subShader == -1)
                continue;
            if (kind != kPassesForReplacement)
            {
                pass.pass = pass.shader->GetShadowCasterPass(pass.subShader, pass.passIndex, pass.subShader);
                if (pass.pass)
                    passes.push_back(pass);
                continue;
            }
            const SubShader& subShader = pass.shader->GetRuntimeShader()->GetSubShader(pass.subShader);
            for (uint32_t number = 0; number < subShader.GetPassCount(); ++number)
            {
                pass.pass = &subShader.GetPass(number);
                pass.passIndex = int32_t(number);
                passes.push_back(pass);
            }
        }
    }
}

// Their order

/// Two nodes with different ones need different states of the device, or other keywords.
static uint32_t GetNodeState(const RenderNode& node)
{
    const bool isTwoSided = node.flags.shadowCastingMode == kShadowCastingTwoSided;
    const bool isCrossFading = node.lodFadeMode == kLODFadeDetailed || node.lodFadeMode == kLODFadeCoarse;
    const bool isMirrored = (node.transformType & kTransformTypeNegativeScale) != 0;
    return uint32_t(isTwoSided) << 2 | uint32_t(isCrossFading) << 1 | uint32_t(isMirrored);
}

void SortNodePasses(const RenderNodeQueue& nodes, const Matrix4x4f& worldToClip, dynamic_array<NodePass>& passes)
{
    for (NodePass& pass : passes)
    {
        const RenderNode& node = nodes.GetNode(pass.node);
        const Vector4f place = worldToClip.MultiplyVector4(Vector4f(node.worldBounds.m_Center, 1));
        const float depth = place.w > 0 ? std::clamp(place.z / place.w, 0.0F, 1.0F) : 0; // of the far half
        // What shares a pass comes together, even if the materials differ.
        const uint64_t passBits = (reinterpret_cast<uintptr_t>(pass.pass) / alignof(ShaderPass)) & 0x3FF;
        const uint64_t material = passBits << 19 | ((reinterpret_cast<uintptr_t>(pass.material) >> 6) & 0x7FFFF);
        pass.order = uint64_t(GetNodeState(node)) << 61 | material << 32 | uint64_t(depth * 0xFFFF) << 16 |
                     (node.meshID & 0xFFFF);
    }
    std::stable_sort(passes.begin(), passes.end(),
                     [](const NodePass& a, const NodePass& b) { return a.order < b.order; });
}

// Drawing

NodePassDrawer::NodePassDrawer(GfxDevice& device, const RenderNodeQueue& nodes, GlobalShaderProperties& properties)
    : m_Nodes(nodes)
    , m_Properties(properties)
    , m_Batches(device, nodes, GetBuildSettings().enableDynamicBatching)
    , m_Constants(m_Batches, properties)
{
}

bool NodePassDrawer::IsSame(const NodePass& pass, const RenderNode& node, uint32_t state)
{
    return pass.material == m_Material && pass.pass == m_Pass && GetNodeState(node) == m_NodeState &&
           state == m_State && m_Batches.CanFollow({pass.node, pass.subMesh});
}

void NodePassDrawer::Apply(const NodePass& pass, const RenderNode& node, uint32_t state)
{
    m_Material = pass.material;
    m_Pass = pass.pass;
    m_NodeState = GetNodeState(node);
    m_State = state;
    m_Constants.SetPassState(node);
    m_Batches.ApplyPass(pass.GetMaterialPass(), m_Properties);
}

namespace
{
/// What the jobs of one run share.
struct NodePassRun final : SharedObject
{
    NodePassRun(SharedRendererScene& inScene, const Matrix4x4f& inWorldToCamera)
        : SharedObject(kMemTempJobAlloc), scene(&inScene), worldToCamera(inWorldToCamera)
    {
    }

    const SharedObjectRef<SharedRendererScene> scene;
    const Matrix4x4f worldToCamera;
    dynamic_array<NodePass> passes{kMemTempJobAlloc};
};

struct NodePassJob final : SharedObject
{
    NodePassJob(uint32_t firstPass, uint32_t endPass, const GlobalShaderProperties& source)
        : SharedObject(kMemTempJobAlloc), first(firstPass), end(endPass), properties(kMemTempJobAlloc)
    {
        properties.CopyFrom(source);
    }

    static void Run(SharedObject* jobObject, SharedObject* runObject)
    {
        auto& job = static_cast<NodePassJob&>(*jobObject);
        const auto& run = static_cast<const NodePassRun&>(*runObject);
        GfxDevice& device = *GetGfxDevice();
        device.SetViewMatrix(run.worldToCamera);
        {
            NodePassDrawer drawer(device, run.scene->renderNodes, job.properties);
            for (uint32_t i = job.first; i < job.end; ++i)
                drawer.Draw(run.passes[i]);
        }
        device.SetOddNegativeScale(false);
    }

    const uint32_t first;
    const uint32_t end;
    GlobalShaderProperties properties;
};
} // namespace

void DrawNodePasses(SharedRendererScene& scene, const ReplacementShader& replacement, NodePassKind kind,
                    const Matrix4x4f& worldToCamera, const GlobalShaderProperties& properties)
{
    constexpr uint32_t kPassesPerJob = 256;
    GfxDevice& device = *GetGfxDevice();
    auto* const run = NewWithLabel<NodePassRun>(kMemTempJobAlloc, scene, worldToCamera);
    AddNodePasses(scene.renderNodes, replacement, kind, run->passes);
    SortNodePasses(scene.renderNodes, device.GetProjectionMatrix() * worldToCamera, run->passes);

    RunDeviceJobs<NodePassJob>(uint32_t(run->passes.size()), kPassesPerJob, *run, properties);
    device.ReleaseSharedObject(run);
}
