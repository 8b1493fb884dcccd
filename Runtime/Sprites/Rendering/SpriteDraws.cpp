/*
 * Turns the draw data carried by render nodes into draws on the graphics device, working colour,
 * flips and missing channels into newly written vertices unless the sprite's own buffers will do.
 * AttachTo hangs the functions for a single draw, a batch and the cleanup on a node. A batch is
 * cut into runs of neighbours that fit together: jobs write a longer run in world space for one
 * draw, while a lone sprite goes through its node's own draw function. Both ways use
 * SpriteVertexLayout and WriteVertices. Jobs may read meshes after scheduling has returned, so a
 * batch takes references to them.
 */
#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/BatchRendering.h"
#include "Runtime/Graphics/BatchVertices.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Sprites/SpriteRenderData.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

namespace
{
ProfilerMarker s_Render("SpriteRenderer.Render", kProfilerRender);
ProfilerMarker s_RenderMultiple("SpriteRenderer.RenderMultiple", kProfilerRender);

// Of one draw.
constexpr uint32_t kMostVertices = 65535;
constexpr uint32_t kMostIndices = 31999;
// Of one of its jobs.
constexpr uint32_t kMostJobItems = 64;
constexpr uint32_t kLeastJobIndices = 4000;

/// Those that the pass reads, and among colours and texture coordinates also what lies between them, so that they can
/// be copied as one block. A texture coordinate that is missing is read from the one before it.
uint32_t GetCopiedChannels(uint32_t channels)
{
    constexpr uint32_t kTexCoords = 0xFF << kChannelTexCoord0;
    // Asking for any texture coordinate also asks for the first one, so that there is one to fall
    // back on.
    if (channels & kTexCoords)
        channels |= 1 << kChannelTexCoord0;
    const uint32_t block = channels & (kTexCoords | 1 << kChannelColor);
    // With lowest bit 4 and highest bit 6 this is 128 - 16 = 112, which sets bit 5 too. An empty
    // mask is caught first, because std::countr_zero then gives 32, and shifting a 32-bit value
    // that far is undefined.
    const uint32_t filled = block ? (1U << std::bit_width(block)) - (1U << std::countr_zero(block)) : 0;
    return (channels & (1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent)) | filled;
}

/// What the vertices of a sprite become for a pass.
struct SpriteVertexLayout
{
    // `own` is what gets copied out of the vertices, `made` what the pass reads and they lack. A
    // batch builds this once, from its first sprite, so the others have to agree with it in the
    // copied channels; HaveSameLayout sees to that.
    SpriteVertexLayout(GfxDevice& device, const VertexData& vertices, uint32_t channels)
    {
        const uint32_t own = GetCopiedChannels(channels) & vertices.GetChannelMask();
        const uint32_t made = GetMissingVertexChannels(channels, vertices.GetChannelMask());
        const auto select = [](uint32_t mask, uint32_t channel, uint32_t flag)
        { return mask >> channel & 1 ? flag : 0; };
        flags |= select(own, kChannelNormal, kBatchHasNormal) | select(own, kChannelTangent, kBatchHasTangent) |
                 select(made, kChannelNormal, kBatchMakesNormal) | select(made, kChannelTangent, kBatchMakesTangent) |
                 select(made, kChannelColor, kBatchMakesColor) | select(made, kChannelTexCoord0, kBatchMakesTexCoord);
        // Runs downwards, so that firstCopied ends at the lowest channel present. The sizes add up
        // to one block that begins there. Without such a channel copiedSize stays 0, and
        // WriteVertices sets no second source.
        for (uint32_t i = kChannelTexCoord7; i >= kChannelColor; --i)
            if (own >> i & 1)
            {
                firstCopied = i;
                copiedSize += vertices.GetChannel(i).GetSize();
            }
        VertexChannelLayout layout;
        // The new vertices lie in a single stream, however many the mesh has. This call fills
        // `layout`, from which the declaration is built next, so the two can't change places.
        stride = BuildSingleStreamChannels(layout, vertices.GetAttributeFormats(), own, made, 0);
        declaration = device.GetVertexDeclaration(BuildChannelLayout(layout, channels, 1, usesDefaultStream), 2);
    }

    uint32_t flags = kBatchFacesBackward;
    uint32_t stride;
    uint32_t firstCopied = kShaderChannelCount; ///< of the colours and texture coordinates
    uint32_t copiedSize = 0;
    VertexDeclaration* declaration;
    // Comes from BuildChannelLayout together with the declaration, and has to be passed on with it
    // at the draw.
    bool usesDefaultStream;
};

void WriteVertices(void* out, const SpriteDraw& draw, const void* deformedVertices, const Matrix4x4f& matrix,
                   const SpriteVertexLayout& layout, ColorRGBA32 color)
{
    const VertexData& vertices = draw.geometry->vertices;
    const StreamInfo& surface = vertices.GetStream(0);
    // Deformed vertices replace the data but not the stride, so they must be laid out just like
    // the first stream.
    BatchVertexSource source = {deformedVertices ? deformedVertices : vertices.GetData() + surface.offset,
                                surface.stride};
    // Offset and stride are looked up in this mesh, because the sprites of a batch agree in the
    // formats of their channels, not in where these lie.
    if (layout.copiedSize > 0)
    {
        source.rest = vertices.GetData() + vertices.GetChannelOffset(layout.firstCopied);
        source.restStride = vertices.GetStreamOfChannel(layout.firstCopied).stride;
        source.restSize = layout.copiedSize;
    }
    // Whether a normal is there to skip depends on this mesh and not on the pass. It can't be part
    // of the shared layout, since a batch may mix sprites with and without a normal that the pass
    // doesn't read.
    uint32_t flags = layout.flags;
    // The mirror test below is the determinant of the matrix's x and y part. A scale of (-1, 1)
    // gives -1 and counts as mirrored; (-1, -1) gives 1 and doesn't, as it equals a half turn.
    const auto set = [&](bool isSet, uint32_t flag) { flags |= isSet ? flag : 0; };
    set(vertices.HasChannel(kChannelNormal), kBatchSkipsNormal);
    set(draw.flipX, kBatchFlipsX);
    set(draw.flipY, kBatchFlipsY);
    set(matrix.Get(0, 0) * matrix.Get(1, 1) - matrix.Get(0, 1) * matrix.Get(1, 0) < 0, kBatchMatrixMirrors);
    TransformBatchVertices(out, matrix, vertices.GetVertexCount(), source, flags, color);
}

// The cast is unchecked: the item's node must have been filled by SpriteDraw::AttachTo.
const SpriteDraw& GetDraw(const RenderNodeQueue& queue, const RenderItem& item)
{
    return *static_cast<const SpriteDraw*>(queue.GetNode(item.node).drawData);
}

// --- Many sprites as one ---

bool CanBeBatched(const SpriteDraw& draw, uint32_t mostVertices, uint32_t channelCount)
{
    constexpr uint32_t kMostValues = 3; // times that limit
    const uint32_t vertexCount = draw.geometry->vertices.GetVertexCount();
    // With a limit of 300 and 5 channels, 300 * 3 / 5 allows 180 vertices; with up to 3 channels
    // the plain limit decides. That one is tested first, which also keeps the product small enough
    // not to overflow.
    return vertexCount <= mostVertices && vertexCount * channelCount <= mostVertices * kMostValues &&
           draw.geometry->GetIndexCount() <= kMostIndices;
}

// Tells whether `next` may join the batch that `first` opens. Formats must match because one
// SpriteVertexLayout serves the whole batch, and the mask interaction because its stencil state is
// set once for the draw.
bool HaveSameLayout(const SpriteDraw& first, const SpriteDraw& next, uint32_t channels)
{
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& a = first.geometry->vertices.GetChannel(i);
        const ChannelInfo& b = next.geometry->vertices.GetChannel(i);
        if (channels >> i & 1 && (a.format != b.format || a.dimension != b.dimension))
            return false;
    }
    return first.maskInteraction == next.maskInteraction;
}

/// Everything that the jobs of a batch need, in one block of memory.
struct SpriteBatch
{
    struct Item
    {
        // Copied by value, so that the jobs needn't look into the queue. Its own deformedVertices
        // still points there, which is why they use the item's pointer instead.
        SpriteDraw draw;
        Matrix4x4f worldMatrix;
        ColorRGBA32 color;
        const void* deformedVertices; ///< in the same block, or null
    };
    struct Job
    {
        uint32_t firstItem;
        uint32_t endItem;
        // How many vertices of the batch come before this job's.
        uint32_t firstVertex;
    };

    SpriteVertexLayout layout;
    // Goes with the job of the same index. Both arrays have room for one entry per sprite, which
    // is the most that can be needed.
    GeometryJobShare* shares;
    Job* jobs;
    Item* items;
    uint8_t* deformed;
};

// Fills one share of the two buffers. It changes nothing in the batch, so the jobs can run side by
// side.
void FillSpriteBatchJob(void* userData, uint32_t index)
{
    const SpriteBatch& batch = *static_cast<SpriteBatch*>(userData);
    const SpriteBatch::Job& job = batch.jobs[index];
    auto* vertices = static_cast<uint8_t*>(batch.shares[index].vertices);
    auto* indices = static_cast<uint16_t*>(batch.shares[index].indices);
    if (!vertices || !indices)
        return;
    // Indices count through the whole batch, because one draw covers all shares. If 100 vertices
    // come before this job and its first sprite has 4, that sprite uses 100 to 103 and the next
    // one starts at 104.
    uint32_t firstVertex = job.firstVertex;
    for (uint32_t i = job.firstItem; i < job.endItem; ++i)
    {
        const SpriteBatch::Item& item = batch.items[i];
        const SharedMeshData& mesh = *item.draw.geometry;
        const auto* source = reinterpret_cast<const uint16_t*>(mesh.indices.data());
        indices += CopyIndicesWithVertexOffset(indices, source, uint32_t(mesh.GetIndexCount()), 0, firstVertex, false);
        WriteVertices(vertices, item.draw, item.deformedVertices, item.worldMatrix, batch.layout, item.color);
        const uint32_t count = mesh.vertices.GetVertexCount();
        vertices += size_t(count) * batch.layout.stride;
        firstVertex += count;
    }
}

/// All have the same layout, and fit into one draw.
void DrawSpriteBatch(GfxDevice& device, const RenderNodeQueue& queue, const RenderItem* items, uint32_t count,
                     uint32_t channels)
{
    const auto getDeformedSize = [](const SpriteDraw& draw)
    {
        const VertexData& vertices = draw.geometry->vertices;
        return draw.deformedVertices ? size_t(vertices.GetVertexCount()) * vertices.GetStream(0).stride : 0;
    };
    // Neighbours with the same mesh share one reference. For the meshes A, A, B, A this holds for
    // the first, third and fourth sprite. The loop at the end asks the same question, so that
    // references taken and given back match.
    const auto isFirstWithGeometry = [&](uint32_t i)
    { return i == 0 || GetDraw(queue, items[i]).geometry != GetDraw(queue, items[i - 1]).geometry; };
    size_t deformedSize = 0;
    for (uint32_t i = 0; i < count; ++i)
        deformedSize += getDeformedSize(GetDraw(queue, items[i]));

    SpriteBatch* batch;
    BatchAllocator memory;
    // The arrays are reached through pointers in the batch, which can be used only after Commit.
    // Their sizes must be known before it, hence the sum above. As all lies in one block,
    // freeBatch needs a single call.
    const int32_t root = memory.Add(&batch, 1);
    memory.AddInside<GeometryJobShare>(root, offsetof(SpriteBatch, shares), count);
    memory.AddInside<SpriteBatch::Job>(root, offsetof(SpriteBatch, jobs), count);
    memory.AddInside<SpriteBatch::Item>(root, offsetof(SpriteBatch, items), count);
    memory.AddInside<uint8_t>(root, offsetof(SpriteBatch, deformed), deformedSize);
    memory.Commit(kMemTempJobAlloc);
    batch->layout = SpriteVertexLayout(device, GetDraw(queue, items[0]).geometry->vertices, channels);

    const uint32_t workers = uint32_t(std::max(GetJobQueueWorkerCount(), 1));
    // Splits the greatest possible draw among the workers, but not too finely: 4 workers give 7999
    // indices, while 16 would give 1999 and get 4000. A job takes sprites until it has reached
    // this, so its last one may carry it beyond.
    const uint32_t mostJobIndices = std::max(kMostIndices / workers, kLeastJobIndices);
    uint8_t* deformed = batch->deformed;
    uint32_t jobCount = 0, vertexCount = 0, indexCount = 0;
    for (uint32_t i = 0; i < count; ++i)
    {
        const RenderNode& node = queue.GetNode(items[i].node);
        const SpriteDraw& draw = GetDraw(queue, items[i]);
        if (isFirstWithGeometry(i))
            draw.geometry->AddRef();
        SpriteBatch::Item& item = batch->items[i];
        item = {draw, node.worldMatrix, ToActiveColorSpaceRGBA32(draw.color), nullptr};
        if (const size_t size = getDeformedSize(draw))
        {
            item.deformedVertices = memcpy(deformed, draw.deformedVertices, size);
            deformed += size;
        }
        // The limit on items matters for small sprites: with 4 workers, 1000 quads have 6000
        // indices and would all go to one job, but at 64 each they become 16 jobs.
        if (jobCount == 0 || batch->shares[jobCount - 1].indexCount >= mostJobIndices ||
            i - batch->jobs[jobCount - 1].firstItem == kMostJobItems)
        {
            // Here vertexCount covers just the sprites of earlier jobs, which makes it the first
            // vertex of this one.
            batch->jobs[jobCount] = {i, i, vertexCount};
            batch->shares[jobCount++] = {nullptr, nullptr, 0, 0, batch->layout.stride, sizeof(uint16_t)};
        }
        batch->jobs[jobCount - 1].endItem = i + 1;
        GeometryJobShare& share = batch->shares[jobCount - 1];
        share.vertexCount += draw.geometry->vertices.GetVertexCount();
        share.indexCount += uint32_t(draw.geometry->GetIndexCount());
        vertexCount += draw.geometry->vertices.GetVertexCount();
        indexCount += uint32_t(draw.geometry->GetIndexCount());
    }

    const GeometryBufferReference vertices = {nullptr, false, kGfxBufferVertex};
    const GeometryBufferReference indices = {nullptr, false, kGfxBufferIndex};
    const SpriteVertexLayout layout = batch->layout; // the jobs may be done, and the batch gone, before the draw
    DrawBuffersRange range;
    range.indexCount = indexCount;
    range.vertexCount = vertexCount;
    device.AllocateTransientGeometry(kGfxBufferVertex, vertexCount, layout.stride);
    device.AllocateTransientGeometry(kGfxBufferIndex, indexCount, sizeof(uint16_t));
    GeometryJobFence fence = CreateGeometryJobFence();
    const auto freeBatch = [](void* userData) { FreeWithLabel(userData, kMemTempJobAlloc); };
    // From here on the block belongs to the jobs, and freeBatch gives it back. That is why the
    // loop at the end goes through the queue and not through the batch's items.
    device.ScheduleGeometryJobsWithFence({fence, &FillSpriteBatchJob, freeBatch, batch, batch->shares, jobCount},
                                         vertices, indices);
    // WriteVertices applies each sprite's world matrix, so the device must not apply another.
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);
    // Stands between scheduling and drawing, so that the draw waits for what the jobs write.
    device.PutGeometryJobFence(fence);
    device.DrawVertexStreams(indices, sizeof(uint16_t), vertices, layout.stride, &range, 1, layout.declaration,
                             layout.usesDefaultStream ? 0 : -1);
    for (uint32_t i = 0; i < count; ++i)
        if (isFirstWithGeometry(i))
            device.ReleaseSharedMeshData(GetDraw(queue, items[i]).geometry);
}

// --- For RenderNode::draw and the functions beside it ---

void DrawSpriteNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    // The world matrix isn't set here: DrawSpriteNodes sets it before it calls this through
    // node.draw.
    const ProfilerMarker::AutoSample sample(s_Render);
    GfxDevice& device = *GetGfxDevice();
    const SpriteDraw& draw = GetDraw(queue, item);
    if (draw.secondaryTextures)
        device.SetShaderPropertiesShared(*draw.secondaryTextures);
    ApplyRenderNodeProperties(device, queue.GetNode(item.node), item.subMesh);
    SetMaskInteractionStencilState(device, draw.maskInteraction);
    // Comes after the node's own properties, so that a "_RendererColor" or "_Flip" among them
    // doesn't act on the vertices a second time.
    SetNeutralSpriteProperties(device);
    DrawSprite(device, draw, channels);
}

// Secondary textures and properties are taken from the first item for the whole batch, so its
// nodes have to agree in them.
void DrawSpriteNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_RenderMultiple);
    GfxDevice& device = *GetGfxDevice();
    const SpriteDraw& first = GetDraw(queue, batch.items[0]);
    if (first.secondaryTextures)
        device.SetShaderPropertiesShared(*first.secondaryTextures);
    ApplyRenderNodeProperties(device, queue.GetNode(batch.items[0].node), batch.items[0].subMesh);
    // Instances leave before the neutral properties are set: their vertices don't pass through
    // WriteVertices, so nothing has coloured or flipped them yet.
    if (batch.instancing)
    {
        SetMaskInteractionStencilState(device, first.maskInteraction);
        return DrawInstancedRenderNodes(device, queue, batch, channels);
    }
    SetNeutralSpriteProperties(device);

    constexpr int32_t kLeastLimit = 300, kGreatestLimit = 8000;
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    // Without settings the limit is 300. A setting of 100 becomes 300 too, and one of 10000
    // becomes 8000.
    const auto mostVertices = uint32_t(
        std::clamp(settings ? settings->m_SpriteBatchVertexThreshold : kLeastLimit, kLeastLimit, kGreatestLimit));
    const uint32_t copied = GetCopiedChannels(channels);
    const uint32_t channelCount = uint32_t(std::popcount(copied));
    // Each turn draws the items from i up to `end`, which is at least i + 1, so the loop moves on.
    // Only neighbours are joined, which keeps the order of the items.
    for (uint32_t i = 0; i < batch.count;)
    {
        const SpriteDraw& run = GetDraw(queue, batch.items[i]);
        uint32_t end = i + 1;
        if (batch.allowsDynamicBatching && CanBeBatched(run, mostVertices, channelCount))
        {
            size_t vertexCount = run.geometry->vertices.GetVertexCount();
            size_t indexCount = run.geometry->GetIndexCount();
            // Stops before the first sprite that exceeds a limit or differs; that one opens the
            // next run. The sums include it by then, but aren't used again. Quads of 4 vertices
            // and 6 indices meet the index limit first: 5333 of them have 31998 indices and 21332
            // vertices.
            for (; end < batch.count; ++end)
            {
                const SpriteDraw& next = GetDraw(queue, batch.items[end]);
                vertexCount += next.geometry->vertices.GetVertexCount();
                indexCount += next.geometry->GetIndexCount();
                if (vertexCount > kMostVertices || indexCount > kMostIndices || !HaveSameLayout(run, next, copied))
                    break;
            }
        }
        if (end - i > 1)
        {
            SetMaskInteractionStencilState(device, run.maskInteraction);
            DrawSpriteBatch(device, queue, batch.items + i, end - i, channels);
        }
        else
        {
            const RenderNode& node = queue.GetNode(batch.items[i].node);
            // A run drawn before may have left the identity on the device. Stencil state and
            // properties are set by the node's draw function itself.
            device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
            node.draw(queue, batch.items[i], channels);
        }
        i = end;
    }
}

void ReleaseSpriteNode(RenderNode& node)
{
    const auto& draw = *static_cast<const SpriteDraw*>(node.drawData);
    // A draw that shares took no references in Create, so it must not give any back.
    if (!draw.sharesReferences)
        draw.ReleaseSharedMeshData();
    if (draw.secondaryTextures)
        draw.secondaryTextures->Release();
}
} // namespace

void DrawSprite(GfxDevice& device, const SpriteDraw& draw, uint32_t channels)
{
    const VertexData& vertices = draw.geometry->vertices;
    // The buffers on the device will do only if the colours are in them and the mesh has all that
    // the pass reads. A single missing channel sends the sprite the other way, where it is made.
    if (draw.hasOwnColors && GetMissingVertexChannels(channels, vertices.GetChannelMask()) == 0)
    {
        const DrawBuffersRange range = PrepareSubMeshDraw(device, draw, 0);
        return DrawVertexBuffers(device, draw, channels).Draw(&range, 1);
    }
    const uint32_t vertexCount = vertices.GetVertexCount();
    const uint32_t indexCount = uint32_t(draw.geometry->GetIndexCount());
    const SpriteVertexLayout layout(device, vertices, channels);
    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    // Without a chunk the sprite is left out of this pass.
    if (!vbo.GetChunk(layout.stride, vertexCount, sizeof(uint16_t), indexCount, kPrimitiveTriangles, chunk))
        return;
    // No offset is needed, as the chunk begins with this sprite's first vertex.
    memcpy(chunk.indices, draw.geometry->indices.data(), indexCount * sizeof(uint16_t));
    // The identity, because the device still applies the world matrix to these vertices.
    WriteVertices(chunk.vertices, draw, draw.deformedVertices, Matrix4x4f::identity, layout,
                  ToActiveColorSpaceRGBA32(draw.color));
    vbo.ReleaseChunk(vertexCount, indexCount);
    vbo.DrawChunk(layout.declaration, layout.usesDefaultStream);
}

void SetNeutralSpriteProperties(GfxDevice& device)
{
    static const FastPropertyName s_RendererColor("_RendererColor");
    static const FastPropertyName s_Flip("_Flip");
    ShaderPropertySheet properties(kMemTempAlloc);
    properties.Reserve(2);
    // White changes no colour that it is multiplied with, and a flip of 1 in x and y keeps the
    // sides as they are.
    properties.SetVector(s_RendererColor, Vector4f(1, 1, 1, 1));
    properties.SetVector(s_Flip, Vector4f(1, 1, 0, 0));
    // Copied, since the sheet is local and ends with this function.
    device.SetShaderPropertiesCopied(properties);
}

SpriteDraw* SpriteDraw::Create(const SpriteRenderData& data, PageAllocatorBlock& memory, const SpriteDraw* other)
{
    // An incomplete mesh and a failed allocation both end in null. The draw lies in the block's
    // memory, so ReleaseSpriteNode gives back references but deletes nothing.
    void* const block = data.HasCompleteMesh() ? memory.Allocate(sizeof(SpriteDraw)) : nullptr;
    if (!block)
        return nullptr;
    auto* const draw = new (block) SpriteDraw{data.GetDrawData()};
    // `other` may itself share, so a row of equal sprites can hang on the references of its first
    // draw. That one must last as long as the others are in use.
    draw->sharesReferences = other && other->geometry == draw->geometry && other->renderingData == draw->renderingData;
    if (!draw->sharesReferences)
        draw->AddRef();
    return draw;
}

void SpriteDraw::AttachTo(RenderNode& node)
{
    node.drawData = this;
    node.draw = &DrawSpriteNode;
    node.drawBatch = &DrawSpriteNodes;
    node.cleanup = &ReleaseSpriteNode;
    // Assigned, not added: what a node can do beyond this, like the instancing in
    // SpriteRenderer::FinishNode, must be set after this call.
    node.capabilities = RenderNode::kCanBeBatched;
    // The low two bits hold the mask interaction, and the hash goes above them: interaction 2 and
    // hash 5 give 2 + 4 * 5 = 22.
    node.geometryFlags = maskInteraction & 3;
    if (secondaryTextures)
        node.geometryFlags += 4 * secondaryTextures->GetValueHash();
    // Masked ones change a state of the pass: others apply it anew.
    node.propertiesLayoutHash += uint32_t(maskInteraction);
}

const SpriteDraw* SpriteDraw::Find(const RenderNode& node)
{
    // AttachTo sets this function, so it marks a node as a sprite's. A node that has been given
    // another draw function since is not found.
    return node.draw == &DrawSpriteNode ? static_cast<const SpriteDraw*>(node.drawData) : nullptr;
}

void SetSpriteTexture(ShaderPropertySheet& properties, const Texture2D* texture)
{
    static const FastPropertyName s_MainTex("_MainTex");
    static const FastPropertyName s_TexelSize("_MainTex_TexelSize");
    // Without a texture both properties are still set, to an empty ID and zeros, so that those of
    // an earlier texture don't stay.
    properties.SetTextureBinding(s_MainTex, texture ? texture->GetTextureID() : TextureID(), kTexDim2D);
    properties.SetVector(s_TexelSize, texture
                                          ? Vector4f(texture->GetTexelSizeX(), texture->GetTexelSizeY(),
                                                     float(texture->GetDataWidth()), float(texture->GetDataHeight()))
                                          : Vector4f(0, 0, 0, 0));
}

void SetSecondarySpriteTextures(ShaderPropertySheet& properties, const SpriteRenderData& data)
{
    properties.Clear();
    // An entry without a texture is skipped, and its name stays unset.
    for (const SecondarySpriteTexture& entry : data.secondaryTextures)
        if (const Texture2D* texture = entry.texture)
            properties.SetTextureBinding(FastPropertyName(entry.name.c_str()), texture->GetTextureID(), kTexDim2D);
    // Has to come after the last change, as AttachTo puts the sheet's value hash into the node's
    // geometryFlags.
    properties.ComputeHashes();
}
