#include "Runtime/ScriptableRendering/Batches/SRPBatcher.h"

#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

static constexpr size_t kMostBatches = 256; ///< so that their rows stay in the processor's cache until they are drawn

static ProfilerMarker s_Flush("SRPBatcher.Flush", kProfilerRender);

SRPBatcher::SRPBatcher(GfxDevice& device, const RenderNodeQueue& nodes, GlobalShaderProperties& shaderContext,
                       const PerDrawBlockWriter::Source& source)
    : m_Device(device), m_Nodes(nodes), m_ShaderContext(shaderContext), m_Source(source), m_Objects(source)
{
}

SRPBatcher::~SRPBatcher()
{
    Flush();
    m_ShaderContext.keywords.Disable(kBuiltinKeywordLodFadeCrossfade);
}

bool SRPBatcher::IsNodePassBatcherCompatible(const RenderNode& node, uint32_t subMesh,
                                             const SharedMaterialData& material, const Shader& shader,
                                             int32_t subShader)
{
    const SubShaderBatching& batching = shader.GetRuntimeShader()->GetSubShader(uint32_t(subShader)).GetBatching();
    return batching.IsCompatible() && batching.perDraw.size > 0 && !material.needsBatchUpdate &&
           material.shader == &shader && node.draw == &DrawMeshNode && !node.GetProperties(subMesh) &&
           node.flags.lightProbeUsage != kLightProbesCustom;
}

// --- The pass ---

uint32_t SRPBatcher::GetVariant(const RenderNode& node) const
{
    uint32_t variant = 0;
    const auto set = [&variant](Variant bit, bool isSet) { variant |= isSet ? uint32_t(bit) : 0; };
    set(kCrossFades, node.lodFadeMode == kLODFadeDetailed || node.lodFadeMode == kLODFadeCoarse);
    const uint32_t data = m_Source.settings ? m_Source.settings->perObjectData : 0;
    if (data & kPerObjectLightmaps)
    {
        set(kHasStaticLightmap, node.HasLightmap(kStaticLightmap));
        set(kHasDynamicLightmap, node.HasLightmap(kDynamicLightmap));
    }
    if (data & kPerObjectLightProbe)
        set(kHasLightProbe, EvaluateLightProbeMode(m_Source.scene->lightProbes, node) != kLightProbesLightmapped);
    return variant;
}

static bool HasSameKeywords(const SharedMaterialData& a, const SharedMaterialData& b, const ShaderPass& pass)
{
    if (&a == &b || (a.keywordHash == b.keywordHash && a.keywords == b.keywords))
        return true;
    if (a.shader != pass.GetOwner())
        return false;
    ShaderKeywordSet first(a.keywords, kMemTempAlloc), second(b.keywords, kMemTempAlloc);
    first.And(pass.GetKeywordMask());
    second.And(pass.GetKeywordMask());
    return first == second;
}

/// Given by scripts. Batches have no place for them.
static bool HasBuffers(const SharedMaterialData& material)
{
    return material.properties->GetPropertyCount(kShaderPropConstantBuffer) != 0 ||
           material.properties->GetPropertyCount(kShaderPropBuffer) != 0;
}

bool SRPBatcher::NeedsPass(const MaterialPass& pass, uint32_t variant) const
{
    return pass.pass != m_Pass.pass || pass.shader != m_Pass.shader || pass.subShader != m_Pass.subShader ||
           pass.stateOverride != m_Pass.stateOverride || variant != m_Variant ||
           (pass.material != m_Pass.material && (pass.material->stateKey != m_Pass.material->stateKey ||
                                                 !HasSameKeywords(*pass.material, *m_Pass.material, *pass.pass) ||
                                                 HasBuffers(*pass.material) || HasBuffers(*m_Pass.material)));
}

void SRPBatcher::SetTwoSided(bool isTwoSided)
{
    if (std::exchange(m_IsTwoSided, isTwoSided) == isTwoSided)
        return;
    Flush();
    m_Device.SetForceCullMode(isTwoSided ? kCullOff : kCullUnknown);
    m_Pass = {}; // it is applied anew for that
}

void SRPBatcher::ApplyPass(const MaterialPass& pass, const RendererData& lightmaps, uint32_t variant)
{
    Flush();
    m_Pass = pass;
    m_Variant = variant;
    GlobalKeywordState& keywords = m_ShaderContext.keywords;
    const bool isInstanced = (variant & kIsInstanced) != 0;
    SetInstancingKeywords(keywords, isInstanced ? kInstancingWeld : kInstancingOff);
    keywords.Set(kBuiltinKeywordLodFadeCrossfade, (variant & kCrossFades) != 0);
    if (m_Source.settings && m_Source.settings->perObjectData & kPerObjectLightmaps)
        SetLightmapKeywords(*m_Source.scene->lightmaps, lightmaps.lightmapIndex, keywords);
    if (m_Source.settings)
        keywords.Set(kBuiltinKeywordLightProbeSH, (variant & kHasLightProbe) != 0);

    ShaderVariants variants = {};
    m_Channels = ApplyShaderPassWithKeywords(*pass.material, m_ShaderContext, *pass.shader, *pass.pass, pass.subShader,
                                             pass.passIndex, pass.stateOverride, pass.grabRecords, &variants);
    m_IsUsable = m_Channels != ShaderPass::kCannotBeApplied && m_Bindings.Read(variants, pass.shader->GetBatching());
    SetInstancingKeywords(keywords, kInstancingOff);
    if (isInstanced && (m_Bindings.buffers[kBatchedPerDraw] != 0 || m_Bindings.buffers[kBatchedInstances] == 0))
        m_IsUsable = false; // there is no such variant
    m_IsTessellated = variants[kShaderHull] || IsTessellationActive(m_Device);
    m_MeshOfRange = nullptr;
    m_Objects.BeginPass(pass.shader->GetRuntimeShader()->GetSubShader(uint32_t(pass.subShader)).GetBatching().perDraw,
                        m_Bindings);
}

// --- The draws ---

bool SRPBatcher::Add(const MaterialPass& pass)
{
    const RenderNode& node = m_Nodes.GetNode(pass.item.node);
    const uint32_t variant = GetVariant(node);
    if (!m_Pass.pass || NeedsPass(pass, variant))
        ApplyPass(pass, node, variant);
    m_Pass.material = pass.material; // which looks the same to the pass
    if (m_IsUsable)
        AddDraw(pass, node);
    return m_IsUsable;
}

bool SRPBatcher::Add(const MaterialPass& pass, const InstancedDraw& draw)
{
    const uint32_t variant = kIsInstanced | (draw.isCrossFading ? uint32_t(kCrossFades) : 0);
    if (!m_Pass.pass || NeedsPass(pass, variant))
        ApplyPass(pass, RendererData(), variant);
    m_Pass.material = pass.material;
    if (!m_IsUsable)
        return false;

    if (!FindRange(draw.mesh, draw.subMesh))
        return true;
    AddInstances(draw, AddBatch(draw.mesh, *pass.material, draw.isMirrored));
    return true;
}

/// One draw more, of what FindRange has found.
DrawBatch& SRPBatcher::AddBatch(const DrawMeshData& mesh, const SharedMaterialData& material, bool isMirrored)
{
    DrawBatch& batch = m_Batches.emplace_back();
    batch.rangeCount = 1;
    batch.flags = isMirrored ? DrawBatch::kMirrored : 0;
    m_Ranges.push_back(m_Range);
    if (&mesh != m_Mesh && !(m_Mesh && mesh.HasSameBuffers(*m_Mesh)))
        AddStreams(mesh, batch);
    if (&material != m_Material)
        AddMaterial(material, batch);
    m_Mesh = &mesh;
    m_Material = &material;
    return batch;
}

void SRPBatcher::AddInstances(const InstancedDraw& draw, DrawBatch& batch)
{
    DrawBatchInstances instances = {.count = draw.instances.size(),
                                    .indices = nullptr,
                                    .flags = draw.flags,
                                    .buffer = draw.buffer,
                                    .offset = draw.offset,
                                    .size = draw.size};
    if (draw.metadata)
        std::copy_n(draw.metadata, std::size(instances.metadata), instances.metadata);
    const DrawBatchInstances* const last = m_Instances.empty() ? nullptr : &m_Instances.back();
    if (!last || !std::ranges::equal(last->metadata, instances.metadata))
        batch.flags |= DrawBatch::kNewMetadata;
    if (!last || last->buffer != instances.buffer || last->offset != instances.offset || last->size != instances.size)
        batch.flags |= DrawBatch::kNewInstanceBuffer;
    m_Instances.push_back(instances);
    m_InstanceIndices.insert(m_InstanceIndices.end(), draw.instances.data(),
                             draw.instances.data() + draw.instances.size());
}

/// False when there is nothing to draw. Neighbours often share their mesh.
bool SRPBatcher::FindRange(const DrawMeshData& mesh, uint32_t subMesh)
{
    if (m_MeshOfRange == &mesh && m_SubMeshOfRange == subMesh)
        return m_HasRange;
    m_MeshOfRange = &mesh;
    m_SubMeshOfRange = subMesh;
    m_HasRange = mesh.CanBeDrawn();
    if (!m_HasRange)
        return false;
    const dynamic_array<SubMesh>& subMeshes = mesh.geometry->subMeshes;
    m_Range = GetDrawRange(subMeshes[std::min<size_t>(subMesh, subMeshes.size() - 1)], m_IsTessellated);
    return m_HasRange = FitRangeIntoIndices(mesh.indexBuffer, m_Range);
}

void SRPBatcher::AddDraw(const MaterialPass& pass, const RenderNode& node)
{
    const auto& mesh = *static_cast<const DrawMeshData*>(node.drawData);
    if (!FindRange(mesh, pass.item.subMesh))
        return;
    if (m_Batches.size() == kMostBatches)
        Flush();

    const size_t firstTexture = m_Textures.size();
    m_Rows.resize_uninitialized(m_Rows.size() + m_Objects.GetBlockSize());
    m_Objects.FillPerDrawBlock(node, pass.item.node, m_Rows.end() - m_Objects.GetBlockSize(), m_Textures);
    const size_t textureCount = m_Textures.size() - firstTexture;
    if (node.staticBatchSubMeshCount > 0 && textureCount == 0 && JoinStaticBatch(mesh, *pass.material, m_Range))
        return;

    if (node.lateLatchIndex != RendererData::kNoLateLatchIndex)
        AddLateLatch(node.lateLatchIndex);
    const bool isMirrored = (node.transformType & kTransformTypeNegativeScale) != 0;
    AddBatch(mesh, *pass.material, isMirrored).objectTextureCount = uint8_t(textureCount);
    m_Node = &node;
    m_IndexCount = m_Range.indexCount;
}

/// Parts of static batches are drawn as one when shaders see no difference between them.
bool SRPBatcher::JoinStaticBatch(const DrawMeshData& mesh, const SharedMaterialData& material,
                                 const DrawBuffersRange& range)
{
    constexpr uint32_t kMostIndices = 0x60000;
    const uint32_t size = m_Objects.GetBlockSize();
    if (m_Batches.empty() || m_Node->staticBatchSubMeshCount == 0 || &material != m_Material ||
        !mesh.HasSameBuffers(*m_Mesh) || m_IndexCount + range.indexCount > kMostIndices || m_Variant & kCrossFades ||
        range.topology != m_Ranges.back().topology || !m_Objects.AreEqual(m_Rows.end() - size, m_Rows.end() - 2 * size))
        return false;
    m_Rows.resize_uninitialized(m_Rows.size() - size);
    m_IndexCount += range.indexCount;

    DrawBuffersRange& last = m_Ranges.back();
    const uint32_t indexSize = mesh.indexBuffer ? mesh.indexBuffer->GetDesc().stride : 0;
    const bool isList = range.topology == kPrimitiveTriangles || range.topology == kPrimitiveQuads;
    if (!isList || indexSize == 0 || last.baseVertex != range.baseVertex ||
        last.firstIndexByte + last.indexCount * indexSize != range.firstIndexByte)
    {
        m_Ranges.push_back(range);
        ++m_Batches.back().rangeCount;
        return true;
    }
    const uint32_t end = std::max(last.firstVertex + last.vertexCount, range.firstVertex + range.vertexCount);
    last.indexCount += range.indexCount;
    last.firstVertex = std::min(last.firstVertex, range.firstVertex);
    last.vertexCount = end - last.firstVertex;
    return true;
}

void SRPBatcher::AddStreams(const DrawMeshData& mesh, DrawBatch& batch)
{
    const VertexStreamSetup streams = DrawVertexBuffers(m_Device, mesh, m_Channels).GetStreams();
    if (!m_Streams.empty() && streams == m_Streams.back())
        return;
    batch.flags |= DrawBatch::kNewStreams;
    m_Streams.push_back(streams);
}

void SRPBatcher::AddMaterial(const SharedMaterialData& material, DrawBatch& batch)
{
    batch.flags |= DrawBatch::kNewMaterial;
    batch.constantBuffer = material.constantBuffer;
    std::ranges::copy(m_Bindings.materialTextureCounts, batch.materialTextureCounts);
    for (const BatchBindings::MaterialTexture& texture : m_Bindings.materialTextures)
    {
        m_Textures.push_back(texture.place);
        m_Textures.back().texture = material.textureIDs[texture.number];
    }
}

void SRPBatcher::AddLateLatch(uint32_t index)
{
    const XRRenderInterface* const xr = GetXRRenderInterface();
    if (xr && xr->IsLateLatchingEnabled())
        m_LateLatches.push_back(
            {uint32_t(m_Batches.size()), xr->GetLateLatchKind(index), xr->GetLateLatchSlot(index), index});
}

void SRPBatcher::Flush()
{
    if (m_Batches.empty())
        return;
    const ProfilerMarker::AutoSample sample(s_Flush);
    BatchedDraws draws = {};
    draws.batchCount = uint32_t(m_Batches.size());
    if (m_Instances.empty())
    {
        draws.rowStride = m_Objects.GetBlockSize();
        draws.rowSize = uint32_t(
            m_Pass.shader->GetRuntimeShader()->GetSubShader(uint32_t(m_Pass.subShader)).GetBatching().perDraw.size);
    }
    draws.lateLatchCount = m_LateLatches.size();
    std::ranges::copy(m_Bindings.buffers, draws.bindings);

    // The device frees all of it by the first array.
    BatchAllocator memory;
    memory.Add(&draws.batches, m_Batches.size(), m_Batches.data(), m_Batches.size());
    const auto copy = [&memory]<class T>(const T*& destination, const dynamic_array<T>& source)
    { memory.Add(const_cast<T**>(&destination), source.size(), source.data(), source.size()); };
    copy(draws.ranges, m_Ranges);
    copy(draws.textures, m_Textures);
    copy(draws.streamSetups, m_Streams);
    copy(draws.lateLatches, m_LateLatches);
    copy(draws.rows, m_Rows);
    const int32_t* indices = nullptr;
    if (!m_Instances.empty())
    {
        copy(draws.instances, m_Instances);
        copy(indices, m_InstanceIndices);
    }
    if (memory.Commit(kMemTempJobAlloc, true))
    {
        for (size_t i = 0; i < m_Instances.size(); indices += m_Instances[i++].count)
            const_cast<DrawBatchInstances*>(draws.instances)[i].indices = indices;
        m_Device.DrawBuffers(draws);
    }

    m_Batches.clear();
    m_Ranges.clear();
    m_Textures.clear();
    m_Streams.clear();
    m_LateLatches.clear();
    m_Rows.clear();
    m_Instances.clear();
    m_InstanceIndices.clear();
    m_Mesh = nullptr;
    m_Material = nullptr;
}
