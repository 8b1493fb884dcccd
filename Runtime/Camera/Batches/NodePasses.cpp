/*
 * Collects shader passes for nodes drawn without regard to lights, sorts them, and draws them in
 * device jobs. A pass list is built from whole nodes or from single objects, and both ways end in
 * SortAndDraw. The list lives in a shared run object, which has to be complete and sorted before
 * the jobs start, because each job draws a range of indices from it. The check for shadow passes
 * on a renderer applies the same tests to materials that the collecting code applies to nodes, so
 * the two must change together.
 */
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
    // A negative queue on the material means that it has none of its own, and the shader's counts.
    // The shader must not be null here; AddMaterialPasses tests that first.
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
    // The order of the tests matters: IsOpaque and IsPassEnabled go through pointers that the
    // first two tests have checked.
    if (!material.data || !material.data->shader || (kind == kPassesForDepth && !IsOpaque(material)) ||
        (kind == kPassesForShadows && !material.data->IsPassEnabled(kShaderTagShadowCaster)))
        return;
    // The replacement takes the place of the shader only. The pass still carries the node's own
    // material, so the replacement draws with that material's properties.
    Shader* const shader = replacement.shader ? const_cast<Shader*>(replacement.shader) : material.data->shader;
    int32_t subShader = GetReplacementSubShaderIndex(*material.data->shader, replacement, *material.data);
    if (subShader == -1)
        return;
    // Captures subShader by reference, so a pass is recorded with the value the variable has when
    // add is called, after the search for a shadow caster below.
    const auto add = [&](ShaderPass* pass, int32_t passIndex)
    {
        passes.emplace_back(material.data, shader, pass, subShader, passIndex, nodeIndex,
                            node.GetSubMesh(materialIndex), GetMaterialLayer(node, materialIndex));
    };
    // Shadows and depth take at most one pass per material, the shadow caster. A material whose
    // shader has none adds nothing.
    if (kind != kPassesForReplacement)
    {
        int32_t passIndex;
        if (ShaderPass* const pass = shader->GetShadowCasterPass(subShader, passIndex, subShader))
            add(pass, passIndex);
        return;
    }
    const SubShader& chosen = shader->GetRuntimeShader()->GetSubShader(subShader);
    for (uint32_t number = 0; number < chosen.GetPassCount(); ++number)
        add(&chosen.GetPass(number), int32_t(number));
}

void AddPassesOfNode(const RenderNodeQueue& nodes, uint32_t nodeIndex, const ReplacementShader& replacement,
                     NodePassKind kind, dynamic_array<NodePass>& passes)
{
    const RenderNode& node = nodes.GetNode(nodeIndex);
    if (kind == kPassesForDepth && node.flags.shadowCastingMode == kShadowCastingShadowsOnly)
        return;
    for (uint32_t material = 0; material < node.materialCount; ++material)
        AddMaterialPasses(nodes, nodeIndex, material, replacement, kind, passes);
}

void AddNodePasses(const RenderNodeQueue& nodes, const ReplacementShader& replacement, NodePassKind kind,
                   dynamic_array<NodePass>& passes)
{
    // With 10 nodes, node 0 prefetches node 8 and node 1 prefetches node 9; after that the test
    // stops reads past the end.
    constexpr uint32_t kPrefetchDistance = 8;             // jobs have just written the nodes, on other processors
    passes.reserve(passes.size() + nodes.GetNodeCount()); // most have one
    for (uint32_t i = 0; i < nodes.GetNodeCount(); ++i)
    {
        if (i + kPrefetchDistance < nodes.GetNodeCount())
            nodes.GetNode(i + kPrefetchDistance).PrefetchForLoops();
        AddPassesOfNode(nodes, i, replacement, kind, passes);
    }
}

// Stops at the first material that AddMaterialPasses would accept for kPassesForShadows. An empty
// slot counts as the default material, and is skipped only if there is no default either.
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
    // The widths of the fields add up to 64 bits: 1 + 2 + 2 + 8 + 19 + 16 + 16. A field can only
    // grow if another shrinks. They are appended in order of importance, so state that breaks
    // batches comes before depth.
    dynamic_array<DrawOrderKey> keys(kMemTempAlloc);
    keys.reserve(passes.size());
    for (const NodePass& pass : passes)
    {
        const RenderNode& node = nodes.GetNode(pass.node);
        const Vector4f place = worldToClip.MultiplyVector4(Vector4f(node.worldBounds.m_Center, 1));
        // A centre with w of 0 or less can't be divided sensibly and counts as nearest. A place
        // with z = 3 and w = 4 gives 0.75, which becomes 49151 in the 16 bits below.
        const float depth = place.w > 0 ? std::clamp(place.z / place.w, 0.0F, 1.0F) : 0; // 0 in all of the nearer half
        DrawOrderKey& key = keys.emplace_back();
        key.Append(node.flags.shadowCastingMode == kShadowCastingTwoSided, 1);
        key.Append(GetPassStateKey(node), 2);
        // Nodes that share a pass come together, even if the materials differ. But those that lie over others are drawn
        // later.
        key.Append(std::min(pass.layer, 3U), 2);
        // The division drops low bits that are zero in every aligned address. Eight bits can't
        // tell all passes apart, but a clash only affects the order: each NodePass keeps its own
        // pointer for drawing.
        key.Append(reinterpret_cast<uintptr_t>(pass.pass) / alignof(ShaderPass), 8);
        key.Append(reinterpret_cast<uintptr_t>(pass.material) >> 6, 19);
        key.Append(uint32_t(depth * 0xFFFF), 16);
        key.Append(node.meshID, 16);
    }
    // The copy is needed because passes is overwritten while it is being reordered. An order of
    // {2, 0, 1} puts the old third pass first.
    const dynamic_array<NodePass> unsorted(passes, kMemTempAlloc);
    const dynamic_array<uint32_t> order = DrawOrderKey::Sort(keys);
    for (size_t i = 0; i < order.size(); ++i)
        passes[i] = unsorted[order[i]];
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
    // Holds a reference, so the scene's nodes outlive the call that started the jobs.
    const SharedObjectRef<SharedRendererScene> scene;
    const bool hasReplacement;
    const Matrix4x4f worldToCamera;
    const bool allowsDynamicBatching;
    // Filled and sorted before the jobs start. They see the run as const, since several may read
    // it at once.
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
        // Each job sets the view itself and doesn't rely on what another job or the main thread
        // has set.
        device.SetViewMatrix(run.worldToCamera);
        job.properties.remapsMaterialKeywords |= run.hasReplacement; // a keyword cuts the terrain's holes
        NodePassDrawer drawer(device, run.scene->renderNodes, job.properties,
                              {.allowsDynamicBatching = run.allowsDynamicBatching});
        // The range is half open: the pass at end belongs to the next job.
        for (uint32_t i = job.first; i < job.end; ++i)
            drawer.Draw(run.passes[i].GetMaterialPass());
    }
};

// Takes over the caller's reference to the run, which must not be used afterwards. Sorting has to
// come first, since jobs are given ranges of indices.
void SortAndDraw(NodePassRun& run, const GlobalShaderProperties& properties)
{
    constexpr uint32_t kPassesPerJob = 256;
    GfxDevice& device = *GetGfxDevice();
    // The projection is the one the device has at this moment, so it must be set before the nodes
    // are drawn.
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
    // Adds only the one material that each object stands for, not the whole node, so other
    // materials of the same node aren't drawn again.
    for (const RenderObjectData& object : objects)
        AddMaterialPasses(scene.renderNodes, object.nodeIndex, object.GetMaterialIndex(), replacement,
                          kPassesForReplacement, run->passes);
    SortAndDraw(*run, properties);
}
