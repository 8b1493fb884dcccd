/*
 * Draws the visible patches of a terrain as instances of a few shared meshes. Adding a batch
 * writes its draw data to the cull's memory, holds the batch and the geometry there, and sets the
 * callbacks of the node. When the node is drawn, the patches are handed to the shader as an
 * instanced property, chunk by chunk, and each chunk takes one draw for each edge mask in it. If
 * the shader lacks that property, nothing is drawn and the geometry is told, which is why callers
 * can ask about a shader beforehand.
 */
#include "Modules/Terrain/Ground/QuadTreeBatchedNodeRenderer.h"

#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/Instancing/InstanceWriters.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

static ProfilerMarker s_Render("QuadTreeBatchNode.Render", kProfilerRender);
static FastPropertyName s_BaseInstance("quarn_BaseInstanceID");
static FastPropertyName s_RecipSize("_TerrainHeightmapRecipSize");
static FastPropertyName s_Scale("_TerrainHeightmapScale");
static FastPropertyName s_InstanceData("_TerrainPatchInstanceData");

namespace
{
struct DrawData
{
    TerrainPatchBatch* batch;       // as the next one, a reference
    TerrainPatchGeometry* geometry; // keeps the buffers
    DrawMeshData mesh;              // without geometry: only its buffers count
    // One for each edge mask, null where the batch has no patch with that mask.
    GfxBuffer* indexBuffers[kAllPatchEdges + 1];
    Vector4f heightmapRecipSize;
    Vector4f heightmapScale;
};

/// Tells the shader which instance of the chunk is the first one to draw.
void SetBaseInstance(GfxDevice& device, uint32_t base)
{
    ShaderPropertySheet sheet(kMemTempAlloc);
    // The half keeps the number away from the next whole one, so rounding down gives 3 for 3.5
    // even if the value is slightly off.
    sheet.SetFloat(s_BaseInstance, float(base) + 0.5F);
    device.SetShaderPropertiesCopied(sheet);
}

/// Draws the chunk's part of the batch. Patches with the same edges are one draw.
void DrawChunk(GfxDevice& device, const DrawData& draw, uint32_t channels, uint32_t first, uint32_t count)
{
    // Instances are sorted by edges, so each mask owns one run of them, and the draw takes what
    // the run shares with the chunk. Say the first two masks have 3 and 5 patches and the chunk
    // has 4 from index 2 on. Then the first mask draws 1 instance from base 0, and the second
    // draws 3 from base 1.
    uint32_t begin = 0;
    for (uint32_t edges = 0; edges <= kAllPatchEdges; ++edges)
    {
        const uint32_t end = begin + draw.batch->counts[edges];
        const uint32_t firstDrawn = std::max(begin, first), endDrawn = std::min(end, first + count);
        // Moves on before the run may be skipped, as the next mask's run starts here in either
        // case.
        begin = end;
        if (firstDrawn >= endDrawn)
            continue;
        // Counted from the start of the chunk, because its blocks hold only its own instances.
        SetBaseInstance(device, firstDrawn - first);
        DrawMeshData mesh = draw.mesh;
        mesh.indexBuffer = draw.indexBuffers[edges];
        DrawBuffersRange range;
        // Indices have 16 bits, so a buffer of 600 bytes has 300 of them.
        range.indexCount = uint32_t(mesh.indexBuffer->GetDesc().size / sizeof(uint16_t));
        range.vertexCount = PatchTree::kSamples * PatchTree::kSamples;
        range.instanceCount = endDrawn - firstDrawn;
        DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
    }
}

/// Whether a shader knows how to find a patch. Others find their instances by matrices, which patches don't have.
bool KnowsPatches(const InstancingLayout& layout)
{
    return std::ranges::any_of(layout.GetAttributes().GetEntries(), [](const InstancedAttributeLayout::Entry& entry)
                               { return entry.name == s_InstanceData; });
}

/// Doesn't draw the node. From the next frame on, its patches are drawn one by one. Mostly the shader is that of an
/// effect: the ground's own was asked before.
void LeaveOut(const RenderNode& node)
{
    // Without material data there is no shader to report, and the node is just not drawn.
    if (const SharedMaterialData* const material = node.materials[0].data)
        static_cast<const DrawData*>(node.drawData)->geometry->SetUnsuited(material->shader->GetInstanceID());
}

void DrawPatches(const RenderNode& node, const RenderItem& item, const InstancingLayout& layout, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_Render);
    GfxDevice& device = *GetGfxDevice();
    const auto& draw = *static_cast<const DrawData*>(node.drawData);
    const dynamic_array<TerrainPatchInstance>& instances = draw.batch->instances;
    ApplyRenderNodeProperties(device, node, item.subMesh);
    ShaderPropertySheet sheet(kMemTempAlloc);
    sheet.SetVector(s_RecipSize, draw.heightmapRecipSize);
    sheet.SetVector(s_Scale, draw.heightmapScale);
    device.SetShaderPropertiesCopied(sheet);
    device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
    device.SetOddNegativeScale(false);
    // Both functions get the same range: the first writes the patches of a chunk to its blocks,
    // the second draws them.
    DrawInstancedChunks(
        device, layout, uint32_t(instances.size()),
        [&](uint32_t first, uint32_t count, uint8_t* const* blocks)
        {
            FillInstancePropertiesFromArray(
                layout.GetAttributes(), blocks, first, count, *layout.GetMaterial()->properties,
                {s_InstanceData, kShaderPropVector, instances.data(), uint32_t(instances.size())});
            // The blocks are filled by now, so there is no job to wait for.
            return JobFence();
        },
        [&](uint32_t first, uint32_t count) { DrawChunk(device, draw, channels, first, count); });
}
} // namespace

/// One variant answers for all. It has to be made: some devices only know then what a program reads.
bool KnowsPatches(const Shader& shader)
{
    const RuntimeShader* const runtime = shader.GetRuntimeShader();
    if (!runtime)
        return false;
    for (const SubShader::PassEntry& entry : runtime->GetActiveSubShader().GetPasses())
    {
        const ShaderProgram* const program = entry.pass->GetState().GetProgram(kShaderVertex);
        if (!program || !entry.pass->HasInstancingVariant())
            continue;
        // The keyword is tested first, so that no program is made for a variant without
        // instancing. The first variant that passes both tests settles the answer, even if it is
        // no.
        for (ShaderSubProgram* variant : program->GetVariants())
            if (variant->GetKeywords().IsEnabled(program->GetInstancingKeyword()) && variant->EnsureGpuProgram())
            {
                InstancingLayout layout;
                layout.Build({variant});
                return KnowsPatches(layout);
            }
    }
    return false;
}

// Takes the world bounds from the last patch, so the terrain must have at least one. A resolution
// of 513 gives 1 / 513 and 1 / 512 as reciprocals. The height scale is stretched so that a sample
// read as a fraction of 65535 reaches the full scale at kMaxHeight.
QuadTreeBatchedNodeRenderer::QuadTreeBatchedNodeRenderer(TerrainRenderer& terrain, TerrainPatchGeometry& geometry,
                                                         const Heightmap& heightmap, const RenderParams& params,
                                                         std::span<const PPtr<Material>> materials)
    : IntermediateRenderer(params, terrain.GetLocalToWorld(), heightmap.GetBounds(), terrain.GetPatches().back().bounds)
    , m_Geometry(&geometry)
    , m_Materials(materials.data(), materials.data() + materials.size(), kMemTerrain)
    , m_HeightmapRecipSize(1.0F / float(heightmap.GetResolution()), 1.0F / float(heightmap.GetResolution()),
                           1.0F / float(heightmap.GetResolution() - 1), 1.0F / float(heightmap.GetResolution() - 1))
    , m_HeightmapScale(heightmap.GetScale().x, heightmap.GetScale().y * 65535 / Heightmap::kMaxHeight,
                       heightmap.GetScale().z, PatchTree::kCells)
    , m_ProbeAnchor(params.probeAnchor)
{
    m_Data.flags.type = kRendererQuadTreeBatchedNode;
    for (int kind = 0; kind < kLightmapKindCount; ++kind)
    {
        m_Data.lightmapIndex[kind] = terrain.lightmapIndex[kind];
        m_Data.lightmapScaleOffset[kind] = terrain.lightmapScaleOffset[kind];
    }
    m_Data.flags.isStaticShadowCaster = terrain.isStaticShadowCaster;
    SetSharedProperties(terrain.properties.Get());
    // The destructor removes the anchor again, so the two calls must stay a pair with the same
    // value.
    ReflectionProbeAnchorManager::AddAnchor(m_ProbeAnchor);
}

QuadTreeBatchedNodeRenderer::~QuadTreeBatchedNodeRenderer()
{
    ReflectionProbeAnchorManager::RemoveAnchor(m_ProbeAnchor);
}

void QuadTreeBatchedNodeRenderer::AddBatch(TerrainPatchBatch& batch, RenderNodeQueue& queue,
                                           const AddRenderNodeArgs& args)
{
    auto* data = static_cast<DrawData*>(args.memory.Allocate(sizeof(DrawData)));
    *data = {&batch, m_Geometry.Get(), {}, {}, m_HeightmapRecipSize, m_HeightmapScale};
    // The draw data has plain pointers and is read only when the queue is drawn, after this call.
    // These references keep the batch and the buffers until then.
    args.memory.Hold(*data->batch);
    args.memory.Hold(*data->geometry);
    data->mesh.streams[0] = data->geometry->GetVertexBuffer();
    data->mesh.streamCount = 1;
    data->mesh.format = &data->geometry->GetVertexFormat();
    // Masks without patches can stay null, since DrawChunk finds their runs empty and never reads
    // their buffer.
    for (uint32_t edges = 0; edges <= kAllPatchEdges; ++edges)
        if (batch.counts[edges] > 0)
            data->indexBuffers[edges] = data->geometry->GetIndexBuffer(edges);

    // Names the base class because this class's own override adds nothing and returns kNoNode.
    const int32_t index = IntermediateRenderer::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    // Replaces the bounds from the constructor, which don't depend on what this cull has found.
    node.worldBounds = batch.worldBounds; // of the visible patches
    node.localBounds = {batch.worldBounds.GetCenter() - node.worldMatrix.GetPosition(), batch.worldBounds.GetExtent()};
    node.drawData = data;
    node.capabilities = RenderNode::kCanBeInstanced | RenderNode::kIsAlwaysInstanced;
    // Called for a single item without an instancing layout. There is no way to pass the patches
    // then, so the node is left out.
    node.draw = [](const RenderNodeQueue& drawnQueue, const RenderItem& item, uint32_t)
    { LeaveOut(drawnQueue.GetNode(item.node)); };
    node.drawBatch = [](const RenderNodeQueue& drawnQueue, const RenderBatch& items, uint32_t channels)
    {
        // The layout belongs to the whole batch of items, so either all are drawn or none, and the
        // first node is enough to report the shader.
        if (!items.instancing || !KnowsPatches(*items.instancing))
            return LeaveOut(drawnQueue.GetNode(items.items[0].node));
        for (uint32_t i = 0; i < items.count; ++i)
            DrawPatches(drawnQueue.GetNode(items.items[i].node), items.items[i], *items.instancing, channels);
    };
}
