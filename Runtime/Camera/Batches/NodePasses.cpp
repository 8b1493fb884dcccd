#include "Runtime/Camera/Batches/NodePasses.h"

#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/RenderLoopContext.h"
#include "Runtime/Camera/RenderLoops/DrawOrder.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

static ProfilerMarker s_DepthJob("DepthPass.Job", kProfilerRender);
static ProfilerMarker s_ReplacementJob("ReplacementPass.Job", kProfilerRender);

// --- Finding passes ---

static bool IsOpaque(const RenderNodeMaterial& material)
{
    const int32_t queue =
        material.renderQueue >= 0 ? material.renderQueue : material.data->shader->GetRuntimeShader()->GetRenderQueue();
    return queue <= kRenderQueueLastOpaque;
}

/// Adds the passes of one of the node's materials.
static void AddMaterialPasses(const RenderNodeQueue& nodes, uint32_t nodeIndex, uint32_t materialIndex,
                              const ReplacementShader& replacement, NodePassKind kind, dynamic_array<NodePass>& passes)
{
    const RenderNode& node = nodes.GetNode(nodeIndex);
    const RenderNodeMaterial& material = node.materials[materialIndex];
    if (!material.data || !material.data->shader || (kind == kPassesForDepth && !IsOpaque(material)) ||
        (kind == kPassesForShadows && !material.data->IsPassEnabled(kShaderTagShadowCaster)))
        return;
    NodePass pass = {.material = material.data,
                     .node = nodeIndex,
                     .subMesh = node.GetSubMesh(materialIndex),
                     .layer = GetMaterialLayer(node, materialIndex)};
    pass.shader = replacement.shader ? const_cast<Shader*>(replacement.shader) : material.data->shader;
    pass.subShader = GetReplacementSubShaderIndex(*material.data->shader, replacement, *material.data);
    if (pass.subShader == -1)
        return;
    if (kind != kPassesForReplacement)
    {
        pass.pass = pass.shader->GetShadowCasterPass(pass.subShader, pass.passIndex, pass.subShader);
        if (pass.pass)
            passes.push_back(pass);
        return;
    }
    const SubShader& subShader = pass.shader->GetRuntimeShader()->GetSubShader(pass.subShader);
    for (uint32_t number = 0; number < subShader.GetPassCount(); ++number)
    {
        pass.pass = &subShader.GetPass(number);
        pass.passIndex = int32_t(number);
        passes.push_back(pass);
    }
}

void AddNodePasses(const RenderNodeQueue& nodes, const ReplacementShader& replacement, NodePassKind kind,
                   dynamic_array<NodePass>& passes)
{
    passes.reserve(passes.size() + nodes.GetNodeCount()); // most have one
    for (uint32_t i = 0; i < nodes.GetNodeCount(); ++i)
    {
        const RenderNode& node = nodes.GetNode(i);
        if (kind == kPassesForDepth && node.flags.shadowCastingMode == kShadowCastingShadowsOnly)
            continue;
        for (uint32_t material = 0; material < node.materialCount; ++material)
            AddMaterialPasses(nodes, i, material, replacement, kind, passes);
    }
}

bool HasPassForShadows(const BaseRenderer& renderer, const ReplacementShader& replacement)
{
    for (int32_t i = 0; i < renderer.GetMaterialCount(); ++i)
    {
        Material* material = renderer.FindMaterial(i);
        if (!material)
            material = Material::GetDefaultMaterial();
        if (!material)
            continue;
        const SharedMaterialData& data = material->GetSharedMaterialData();
        if (!data.shader || !data.IsPassEnabled(kShaderTagShadowCaster))
            continue;
        const Shader& shader = replacement.shader ? *replacement.shader : *data.shader;
        int32_t subShader = GetReplacementSubShaderIndex(*data.shader, replacement, data), pass;
        if (subShader != -1 && shader.GetShadowCasterPass(subShader, pass, subShader))
            return true;
    }
    return false;
}

// --- Their order ---

void SortNodePasses(const RenderNodeQueue& nodes, const Matrix4x4f& worldToClip, dynamic_array<NodePass>& passes)
{
    for (NodePass& pass : passes)
    {
        const RenderNode& node = nodes.GetNode(pass.node);
        const Vector4f place = worldToClip.MultiplyVector4(Vector4f(node.worldBounds.m_Center, 1));
        const float depth = place.w > 0 ? std::clamp(place.z / place.w, 0.0F, 1.0F) : 0; // 0 in all of the nearer half
        // Nodes that share a pass come together, even if the materials differ. But those that lie over others are drawn
        // later.
        const uint64_t passBits =
            std::min(pass.layer, 3U) << 8 | ((reinterpret_cast<uintptr_t>(pass.pass) / alignof(ShaderPass)) & 0xFF);
        const uint64_t material = passBits << 19 | ((reinterpret_cast<uintptr_t>(pass.material) >> 6) & 0x7FFFF);
        const bool isTwoSided = node.flags.shadowCastingMode == kShadowCastingTwoSided;
        const uint64_t state = uint64_t(isTwoSided) << 2 | GetPassStateKey(node);
        pass.order = state << 61 | material << 32 | uint64_t(depth * 0xFFFF) << 16 | (node.meshID & 0xFFFF);
    }
    std::stable_sort(passes.begin(), passes.end(),
                     [](const NodePass& a, const NodePass& b) { return a.order < b.order; });
}

// --- Drawing ---

namespace
{
/// The data that the jobs of one run share.
struct NodePassRun final : SharedObject
{
    NodePassRun(ProfilerMarker& inMarker, SharedRendererScene& inScene, const ReplacementShader& replacement,
                const Matrix4x4f& inWorldToCamera, bool inAllowsDynamicBatching)
        : SharedObject(kMemTempJobAlloc)
        , marker(inMarker)
        , scene(&inScene)
        , hasReplacement(replacement.shader != nullptr)
        , worldToCamera(inWorldToCamera)
        , allowsDynamicBatching(inAllowsDynamicBatching)
    {
    }

    ProfilerMarker& marker; ///< of its jobs
    const SharedObjectRef<SharedRendererScene> scene;
    const bool hasReplacement;
    const Matrix4x4f worldToCamera;
    const bool allowsDynamicBatching;
    dynamic_array<NodePass> passes{kMemTempJobAlloc};
};

struct NodePassRunJob final : NodePassJob
{
    using NodePassJob::NodePassJob;

    static void Run(SharedObject* jobObject, SharedObject* runObject)
    {
        auto& job = static_cast<NodePassRunJob&>(*jobObject);
        const auto& run = static_cast<const NodePassRun&>(*runObject);
        GfxDevice& device = *GetGfxDevice();
        const DeviceSample sample(device, run.marker);
        device.SetViewMatrix(run.worldToCamera);
        job.properties.remapsMaterialKeywords |= run.hasReplacement; // a keyword cuts the terrain's holes
        NodePassDrawer drawer(device, run.scene->renderNodes, job.properties,
                              {.allowsDynamicBatching = run.allowsDynamicBatching});
        for (uint32_t i = job.first; i < job.end; ++i)
            drawer.Draw(run.passes[i].GetMaterialPass());
    }
};

void SortAndDraw(NodePassRun& run, const GlobalShaderProperties& properties)
{
    constexpr uint32_t kPassesPerJob = 256;
    GfxDevice& device = *GetGfxDevice();
    SortNodePasses(run.scene->renderNodes, device.GetProjectionMatrix() * run.worldToCamera, run.passes);
    RunDeviceJobs<NodePassRunJob>(uint32_t(run.passes.size()), kPassesPerJob, run, properties);
    device.ReleaseSharedObject(&run);
}
} // namespace

void DrawNodePasses(SharedRendererScene& scene, const ReplacementShader& replacement, NodePassKind kind,
                    const Matrix4x4f& worldToCamera, const GlobalShaderProperties& properties)
{
    ProfilerMarker& marker = kind == kPassesForReplacement ? s_ReplacementJob : s_DepthJob;
    auto* const run = NewWithLabel<NodePassRun>(kMemTempJobAlloc, marker, scene, replacement, worldToCamera,
                                                IsDynamicBatchingEnabled());
    AddNodePasses(scene.renderNodes, replacement, kind, run->passes);
    SortAndDraw(*run, properties);
}

void DrawObjectsAgain(SharedRendererScene& scene, const dynamic_array<RenderObjectData>& objects,
                      const ReplacementShader& replacement, const Matrix4x4f& worldToCamera,
                      const GlobalShaderProperties& properties)
{
    // Batches would place the vertices a little beside where they were drawn.
    auto* const run =
        NewWithLabel<NodePassRun>(kMemTempJobAlloc, s_ReplacementJob, scene, replacement, worldToCamera, false);
    for (const RenderObjectData& object : objects)
        AddMaterialPasses(scene.renderNodes, object.nodeIndex, object.GetMaterialIndex(), replacement,
                          kPassesForReplacement, run->passes);
    SortAndDraw(*run, properties);
}
