/*
 * Collects draws for as long as they can use the same applied shader pass, then hands them to the
 * device in one call. Add goes through UsePass, which applies a pass only if NeedsPass finds a
 * difference that matters; applying first flushes what was collected for the pass before. Flush
 * allocates once for the worst case, writes the entries behind m_End, and marks on each batch only
 * the state that differs from the batch before. Parts of static batches are joined on the way.
 * What is left over is flushed on destruction, so the device and the nodes must live until then.
 */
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

static ProfilerMarker s_Flush("SRPBatcher.Flush", kProfilerRender);

SRPBatcher::SRPBatcher(GfxDevice& device, const RenderNodeQueue& nodes, GlobalShaderProperties& shaderContext,
                       const PerDrawBlockWriter::Source& source)
    : m_Device(device), m_Nodes(nodes), m_ShaderContext(shaderContext), m_Source(source), m_Objects(source)
{
}

SRPBatcher::~SRPBatcher()
{
    Flush();
    // ApplyPass leaves the keyword as the last variant needed it, and whoever uses the shader
    // context next would inherit it.
    m_ShaderContext.keywords.Disable(kBuiltinKeywordLodFadeCrossfade);
}

bool SRPBatcher::IsNodePassBatcherCompatible(const RenderNode& node, uint32_t subMesh,
                                             const SharedMaterialData& material, const Shader& shader,
                                             int32_t subShader)
{
    // WriteDraw depends on these tests: it casts the node's data to DrawMeshData because node.draw
    // is DrawMeshNode. Nodes with properties of their own are turned away, since a batch takes its
    // constants from the material's buffer.
    const SubShaderBatching& batching = shader.GetRuntimeShader()->GetSubShader(uint32_t(subShader)).GetBatching();
    return batching.IsCompatible() && batching.perDraw.size > 0 && !material.needsBatchUpdate &&
           material.shader == &shader && node.draw == &DrawMeshNode && !node.GetProperties(subMesh) &&
           node.flags.lightProbeUsage != kLightProbesCustom;
}

// --- The pass ---

LightProbeMode SRPBatcher::GetLightProbeMode(const RenderNode& node) const
{
    // The mode is only evaluated if something will read it. Otherwise kLightProbesLightmapped
    // stands in, for which GetVariant sets no probe bit.
    constexpr uint32_t kNeedsMode = kPerObjectLightProbe | kPerObjectProbeVolume | kPerObjectProbeOcclusion;
    return m_Source.settings && m_Source.settings->perObjectData & kNeedsMode
               ? EvaluateLightProbeMode(m_Source.scene->lightProbes, node)
               : kLightProbesLightmapped;
}

uint32_t SRPBatcher::GetVariant(const RenderNode& node, LightProbeMode probeMode) const
{
    uint32_t variant = 0;
    const auto set = [&variant](Variant bit, bool isSet) { variant |= isSet ? uint32_t(bit) : 0; };
    set(kCrossFades, node.lodFadeMode == kLODFadeDetailed || node.lodFadeMode == kLODFadeCoarse);
    const uint32_t data = m_Source.settings ? m_Source.settings->perObjectData : 0;
    // Differences that the settings don't ask about must not count, as each new variant ends the
    // collected batch.
    if (data & kPerObjectLightmaps)
    {
        set(kHasStaticLightmap, node.HasLightmap(kStaticLightmap));
        set(kHasDynamicLightmap, node.HasLightmap(kDynamicLightmap));
    }
    set(kHasLightProbe, data & kPerObjectLightProbe && probeMode != kLightProbesLightmapped);
    return variant;
}

/// Whether scripts have given it buffers. Batches have no place for them.
static bool HasBuffers(const SharedMaterialData& material)
{
    return material.properties->GetPropertyCount(kShaderPropConstantBuffer) != 0 ||
           material.properties->GetPropertyCount(kShaderPropBuffer) != 0;
}

static bool HaveSameKeywords(const SharedMaterialData& a, const SharedMaterialData& b, const ShaderPass& pass)
{
    // The hashes settle most differences quickly; the sets are compared as well, because different
    // sets may share a hash.
    if (a.keywordHash == b.keywordHash && a.keywords == b.keywords)
        return true;
    if (a.shader != pass.GetOwner())
        return false;
    ShaderKeywordSet first(a.keywords, kMemTempAlloc), second(b.keywords, kMemTempAlloc);
    // Keywords that the pass doesn't know make no difference to it: if its mask holds only A, then
    // {A, X} and {A, Y} are the same.
    first.And(pass.GetKeywordMask());
    second.And(pass.GetKeywordMask());
    return first == second;
}

/// Whether a pass that was applied for one material is good for the other, too.
static bool CanShare(const ShaderPass& pass, const SharedMaterialData& a, const SharedMaterialData& b)
{
    return a.stateKey == b.stateKey && HaveSameKeywords(a, b, pass) && !HasBuffers(a) && !HasBuffers(b);
}

bool SRPBatcher::NeedsPass(const MaterialPass& pass, uint32_t variant) const
{
    // An empty m_Pass already differs in its pass, so the last test never reaches a null material.
    // Another material alone is no reason to apply the pass again if CanShare agrees.
    return pass.pass != m_Pass.pass || pass.shader != m_Pass.shader || pass.subShader != m_Pass.subShader ||
           pass.stateOverride != m_Pass.stateOverride || variant != m_Variant ||
           (pass.material != m_Pass.material && !CanShare(*pass.pass, *pass.material, *m_Pass.material));
}

void SRPBatcher::SetTwoSided(bool isTwoSided)
{
    if (std::exchange(m_IsTwoSided, isTwoSided) == isTwoSided)
        return;
    // The collected draws belong to the old cull mode and have to go out before it changes.
    Flush();
    m_Device.SetForceCullMode(isTwoSided ? kCullOff : kCullUnknown);
    m_Pass = {}; // so that the pass is applied again
}

void SRPBatcher::ApplyPass(const MaterialPass& pass, const RendererData& lightmaps, uint32_t variant)
{
    // Has to come first: the collected entries are written with the bindings, channels and block
    // layout that are replaced below.
    Flush();
    m_Pass = pass;
    m_Variant = variant;
    GlobalKeywordState& keywords = m_ShaderContext.keywords;
    const bool isInstanced = (variant & kIsInstanced) != 0;
    // The instancing keywords are on only while the variants are chosen, and are turned off again
    // right after. The cross-fade keyword stays until the next pass or the destructor.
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
    // An instanced variant reads the instance buffer and no per-draw block. If the bindings show
    // otherwise, the shader has fallen back to a variant that can't draw instances.
    if (isInstanced && (m_Bindings.buffers[kBatchedPerDraw] != 0 || m_Bindings.buffers[kBatchedInstances] == 0))
        m_IsUsable = false; // there is no such variant
    // FindRange needs this for the draw range, so it has to be known before anything is written.
    m_IsTessellated = variants[kShaderHull] || IsTessellationActive(m_Device);
    m_Objects.BeginPass(pass.shader->GetRuntimeShader()->GetSubShader(uint32_t(pass.subShader)).GetBatching().perDraw,
                        m_Bindings);
}

/// Returns false when batches can't be drawn with it.
bool SRPBatcher::UsePass(const MaterialPass& pass, const RendererData& lightmaps, uint32_t variant)
{
    // A pass that turned out unusable is remembered like any other, so further draws with it are
    // refused without applying it again.
    if (NeedsPass(pass, variant))
        ApplyPass(pass, lightmaps, variant);
    m_Pass.material = pass.material; // another one, perhaps, but to the pass it looks the same
    return m_IsUsable;
}

// --- Collecting ---

bool SRPBatcher::Add(const MaterialPass& pass)
{
    const RenderNode& node = m_Nodes.GetNode(pass.item.node);
    const LightProbeMode probeMode = GetLightProbeMode(node);
    // Comes before the entry is added, since it may flush: the new entry would otherwise go out
    // with the old pass. On false nothing is kept, and the caller has to draw the node in another
    // way.
    if (!UsePass(pass, node, GetVariant(node, probeMode)))
        return false;
    m_Entries.push_back({pass.material, pass.item, probeMode});
    return true;
}

bool SRPBatcher::Add(const MaterialPass& pass, const InstancedDraw& draw)
{
    // GetVariant never sets kIsInstanced, so changing between nodes and instances applies a pass
    // and thereby flushes. One flush thus holds entries of one kind only.
    if (!UsePass(pass, RendererData(), kIsInstanced | (draw.isCrossFading ? uint32_t(kCrossFades) : 0)))
        return false;
    m_InstancedEntries.push_back({pass.material, draw});
    return true;
}

void SRPBatcher::Flush()
{
    if (m_Entries.empty() && m_InstancedEntries.empty())
        return;
    const ProfilerMarker::AutoSample sample(s_Flush);
    // Without memory the entries are dropped undrawn; they are cleared below in either case.
    if (Allocate())
    {
        for (const Entry& entry : m_Entries)
            WriteDraw(entry);
        for (const InstancedEntry& entry : m_InstancedEntries)
            WriteInstances(entry);

        // m_Begin holds the starts of the arrays and m_End how far they were written, so their
        // differences are the counts.
        BatchedDraws draws = {uint32_t(m_End.batches - m_Begin.batches),
                              m_Begin.batches,
                              m_InstancedEntries.empty() ? nullptr : m_Begin.instances,
                              m_Begin.ranges,
                              m_Begin.textures,
                              m_Begin.streams,
                              m_Begin.rows,
                              m_Begin.lateLatches,
                              uint64_t(m_End.lateLatches - m_Begin.lateLatches)};
        std::ranges::copy(m_Bindings.buffers, draws.bindings);
        if (!draws.instances)
        {
            // The stride is what was written for each object, the size what the shader declares.
            // Groups that nobody wants can make the two differ.
            draws.rowStride = m_Objects.GetBlockSize();
            draws.rowSize = m_Objects.GetBufferSize();
        }
        // FindRange may have turned down all entries, which leaves no batch. The arrays lie in one
        // allocation that starts with the batches, so freeing these frees them all.
        if (draws.batchCount > 0)
            m_Device.DrawBuffers(draws);
        else
            FreeWithLabel(draws.batches, kMemTempJobAlloc);
    }
    m_Entries.clear();
    m_InstancedEntries.clear();
}

// --- Writing ---

/// Makes room for as much as the entries may need. Returns false without memory.
bool SRPBatcher::Allocate()
{
    // Counts the worst case, in which nothing is joined and every batch brings new streams and
    // textures. Ten nodes with blocks of 208 bytes reserve 2080 bytes of rows. The writers below
    // advance without checks and depend on this.
    const size_t count = m_Entries.size() + m_InstancedEntries.size();
    size_t instanceCount = 0;
    for (const InstancedEntry& entry : m_InstancedEntries)
        instanceCount += entry.draw.instances.size();
    BatchAllocator memory;
    memory.Add(&m_Begin.batches, count);
    memory.Add(&m_Begin.ranges, count);
    memory.AlignNextToCacheLine();
    memory.Add(&m_Begin.rows, m_Entries.size() * m_Objects.GetBlockSize());
    memory.Add(&m_Begin.textures, count * (kPerDrawTextureCount + m_Bindings.materialTextures.size()));
    memory.Add(&m_Begin.streams, count);
    memory.Add(&m_Begin.lateLatches, m_Entries.size());
    memory.Add(&m_Begin.instances, m_InstancedEntries.size());
    memory.Add(&m_Begin.instanceIndices, instanceCount);
    if (!memory.Commit(kMemTempJobAlloc, true))
        return false;
    m_End = m_Begin;
    // Forgetting the mesh and the material makes the first batch of each flush carry its complete
    // state.
    m_Mesh = nullptr;
    m_Material = nullptr;
    return true;
}

void SRPBatcher::WriteDraw(const Entry& entry)
{
    const RenderNode& node = m_Nodes.GetNode(entry.item.node);
    if (!FindRange(*static_cast<const DrawMeshData*>(node.drawData), entry.item.subMesh))
        return;
    GfxTextureParam* const textures = m_End.textures;
    // The block is written at the end of the rows, but m_End.rows moves on only if the draw isn't
    // joined. Otherwise the next entry overwrites it.
    m_End.textures = m_Objects.FillPerDrawBlock(node, entry.item.node, entry.probeMode, m_End.rows, textures);
    const auto textureCount = uint8_t(m_End.textures - textures);
    if (node.staticBatchSubMeshCount > 0 && textureCount == 0 && JoinStaticBatch(*entry.material))
        return;

    m_End.rows += m_Objects.GetBlockSize();
    // Must come before WriteBatch, since it records the number of written batches as the index of
    // the one that follows.
    if (node.lateLatchIndex != RendererData::kNoLateLatchIndex)
        WriteLateLatch(node.lateLatchIndex);
    const bool isMirrored = (node.transformType & kTransformTypeNegativeScale) != 0;
    // The object's textures already stand in the array, and those of a new material are added
    // behind them. The count tells the device where the one kind ends.
    WriteBatch(*entry.material, isMirrored).objectTextureCount = textureCount;
    // Together with the index count, this describes the last batch for JoinStaticBatch.
    m_Node = &node;
    m_IndexCount = m_Range.indexCount;
}

void SRPBatcher::WriteInstances(const InstancedEntry& entry)
{
    const InstancedDraw& draw = entry.draw;
    if (!FindRange(draw.mesh, draw.subMesh))
        return;
    DrawBatch& batch = WriteBatch(*entry.material, draw.isMirrored);
    // Taken before m_End.instances advances. The first draw has none before it, and so gets both
    // flags.
    const DrawBatchInstances* const last = m_End.instances == m_Begin.instances ? nullptr : m_End.instances - 1;
    DrawBatchInstances& instances = *m_End.instances++ = {.count = draw.instances.size(),
                                                          .indices = m_End.instanceIndices,
                                                          .flags = draw.flags,
                                                          .buffer = draw.buffer,
                                                          .offset = draw.offset,
                                                          .size = draw.size};
    if (draw.metadata)
        std::copy_n(draw.metadata, std::size(instances.metadata), instances.metadata);
    if (!last || !std::ranges::equal(last->metadata, instances.metadata))
        batch.flags |= DrawBatch::kNewMetadata;
    if (!last || last->buffer != instances.buffer || last->offset != instances.offset || last->size != instances.size)
        batch.flags |= DrawBatch::kNewInstanceBuffer;
    // The indices are copied here, so the caller's instances have to last until the flush, not
    // only until Add returns.
    m_End.instanceIndices = std::ranges::copy(draw.instances, m_End.instanceIndices).out;
}

/// Returns false when there is nothing to draw. Neighbours often share their mesh.
bool SRPBatcher::FindRange(const DrawMeshData& mesh, uint32_t subMesh)
{
    // For the same submesh of the same buffers, m_Range and m_HasRange still hold the earlier
    // answer, even if it was no.
    const bool isSameMesh = m_Mesh && (m_Mesh == &mesh || m_Mesh->HasSameBuffers(mesh));
    if (isSameMesh && m_SubMesh == subMesh)
        return m_HasRange;
    // Stays set until WriteBatch has dealt with it. A mesh may be new here but have nothing to
    // draw, and its next submesh, though of the same mesh, still needs the streams.
    m_NeedsStreams |= !isSameMesh;
    m_Mesh = &mesh;
    m_SubMesh = subMesh;
    m_HasRange = mesh.CanBeDrawn();
    if (!m_HasRange)
        return false;
    const dynamic_array<SubMesh>& subMeshes = mesh.geometry->subMeshes;
    // An index past the end gets the last submesh: 5 of 3 gives number 2.
    m_Range = GetDrawRange(subMeshes[std::min<size_t>(subMesh, subMeshes.size() - 1)], m_IsTessellated);
    return m_HasRange = FitRangeIntoIndices(mesh.indexBuffer, m_Range);
}

/// Writes another draw, of what FindRange has found.
DrawBatch& SRPBatcher::WriteBatch(const SharedMaterialData& material, bool isMirrored)
{
    DrawBatch& batch = *m_End.batches++ = {.rangeCount = 1, .flags = uint8_t(isMirrored ? DrawBatch::kMirrored : 0)};
    *m_End.ranges++ = m_Range;
    if (std::exchange(m_NeedsStreams, false))
    {
        const VertexStreamSetup streams = DrawVertexBuffers(m_Device, *m_Mesh, m_Channels).GetStreams();
        // Another mesh may still lead to equal streams, which then need no change on the device.
        if (m_End.streams == m_Begin.streams || streams != m_End.streams[-1])
        {
            batch.flags |= DrawBatch::kNewStreams;
            *m_End.streams++ = streams;
        }
    }
    if (std::exchange(m_Material, &material) != &material)
        WriteMaterial(material, batch);
    return batch;
}

/// Parts of static batches are drawn as one when shaders see no difference between them.
bool SRPBatcher::JoinStaticBatch(const SharedMaterialData& material)
{
    constexpr uint32_t kMostIndices = 0x60000;
    // The batch count is tested first, because m_Node and the last range only mean something once
    // this flush has written a batch. AreEqual compares the new block, at the end of the rows,
    // with the last one that was kept. The joined part is drawn with the ID and the bounds of the
    // first. A batch of 300000 indices takes no further 100000, as 400000 is over 0x60000 =
    // 393216.
    if (m_End.batches == m_Begin.batches || m_Node->staticBatchSubMeshCount == 0 || &material != m_Material ||
        m_NeedsStreams || m_IndexCount + m_Range.indexCount > kMostIndices || m_Variant & kCrossFades ||
        m_Range.topology != m_End.ranges[-1].topology ||
        !m_Objects.AreEqual(m_End.rows, m_End.rows - m_Objects.GetBlockSize()))
        return false;
    m_IndexCount += m_Range.indexCount;

    DrawBuffersRange& last = m_End.ranges[-1];
    const uint32_t indexSize = m_Mesh->indexBuffer ? m_Mesh->indexBuffer->GetDesc().stride : 0;
    // Only lists can be lengthened by appending indices; in a strip the end of one part would
    // connect to the start of the next.
    const bool isList = m_Range.topology == kPrimitiveTriangles || m_Range.topology == kPrimitiveQuads;
    // The new indices must follow directly. If the last range starts at byte 600 with 30 indices
    // of 2 bytes, the next has to start at 660. Otherwise the batch gets one more range, which
    // still saves the change of state.
    if (!isList || indexSize == 0 || last.baseVertex != m_Range.baseVertex ||
        last.firstIndexByte + last.indexCount * indexSize != m_Range.firstIndexByte)
    {
        *m_End.ranges++ = m_Range;
        ++m_End.batches[-1].rangeCount;
        return true;
    }
    // The end is worked out before firstVertex changes. Vertices 0 to 99 joined with 80 to 199
    // give an end of 200, a start of 0 and a count of 200.
    const uint32_t end = std::max(last.firstVertex + last.vertexCount, m_Range.firstVertex + m_Range.vertexCount);
    last.indexCount += m_Range.indexCount;
    last.firstVertex = std::min(last.firstVertex, m_Range.firstVertex);
    last.vertexCount = end - last.firstVertex;
    return true;
}

void SRPBatcher::WriteMaterial(const SharedMaterialData& material, DrawBatch& batch)
{
    batch.flags |= DrawBatch::kNewMaterial;
    batch.constantBuffer = material.constantBuffer;
    std::ranges::copy(m_Bindings.materialTextureCounts, batch.materialTextureCounts);
    // The pass decides the slot of each texture, and the material supplies the ID by number, so
    // materials that share a pass differ only in the IDs.
    for (const BatchBindings::MaterialTexture& texture : m_Bindings.materialTextures)
    {
        *m_End.textures = texture.place;
        m_End.textures++->texture = material.textureIDs[texture.number];
    }
}

void SRPBatcher::WriteLateLatch(uint32_t index)
{
    const XRRenderInterface* const xr = GetXRRenderInterface();
    // Without late latching no record is written, and the matrices in the row are used as they
    // are.
    if (xr && xr->IsLateLatchingEnabled())
        *m_End.lateLatches++ = {uint32_t(m_End.batches - m_Begin.batches), xr->GetLateLatchKind(index),
                                xr->GetLateLatchSlot(index), index};
}
