/*
 * Draws sprites from render nodes, alone or many at once. SpriteDraw::Create makes the data,
 * AttachTo hangs it on a node together with the two draw functions, and those cast it back. A
 * batch goes to instancing, or is cut into runs of neighbours with the same vertex layout. Jobs
 * write the vertices of a run in world space into one buffer, which is then drawn with an identity
 * matrix. A sprite outside a run is drawn by DrawSprite from its mesh's own buffers, or from
 * vertices written in its own space, which need the world matrix on the device.
 */
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/BatchRendering.h"
#include "Runtime/Graphics/BatchVertices.h"
#include "Runtime/Graphics/GeometryBatch.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Sprites/SpriteRenderData.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <span>

namespace
{
ProfilerMarker s_Render("SpriteRenderer.Render", kProfilerRender);
ProfilerMarker s_RenderMultiple("SpriteRenderer.RenderMultiple", kProfilerRender);

// The limits of one draw.
constexpr uint32_t kMostVertices = 65535;
constexpr uint32_t kMostIndices = 31999;

/// The channels that the pass reads, and the position, which is always written. Among colours and texture coordinates
/// also what lies between them, so that they can be copied as one block. A texture coordinate that is missing is read
/// from the one before it.
uint32_t GetCopiedChannels(uint32_t channels)
{
    constexpr uint32_t kTexCoords = 0xFF << kChannelTexCoord0;
    // A missing coordinate falls back on the one before it, and that chain ends at the first, so
    // reading a later one needs the first as well.
    if (channels & kTexCoords)
        channels |= 1 << kChannelTexCoord0;
    const uint32_t block = channels & (kTexCoords | 1 << kChannelColor);
    // Fills the gaps: with bits 3 and 6 set, the block is 72, and 128 - 8 = 120 sets bits 3 to 6.
    // Zero is kept apart, as it has no lowest bit.
    const uint32_t filled = block ? (1U << std::bit_width(block)) - (1U << std::countr_zero(block)) : 0;
    return 1 << kChannelPosition | (channels & (1 << kChannelNormal | 1 << kChannelTangent)) | filled;
}

/// The layout of a sprite's vertices for a pass.
struct SpriteVertexLayout
{
    SpriteVertexLayout(GfxDevice& device, const VertexData& vertices, uint32_t channels)
    {
        const uint32_t own = GetCopiedChannels(channels) & vertices.GetChannelMask();
        const uint32_t made = GetMissingVertexChannels(channels, vertices.GetChannelMask());
        const auto select = [](uint32_t mask, uint32_t channel, uint32_t flag)
        { return mask >> channel & 1 ? flag : 0; };
        flags |= select(own, kChannelNormal, kBatchHasNormal) | select(own, kChannelTangent, kBatchHasTangent) |
                 select(made, kChannelNormal, kBatchMakesNormal) | select(made, kChannelTangent, kBatchMakesTangent) |
                 select(own | made, kChannelNormal, kBatchScalesUnevenly) |
                 select(made, kChannelColor, kBatchMakesColor) | select(made, kChannelTexCoord0, kBatchMakesTexCoord);
        // Runs downwards so that the last hit is the lowest channel, where the block starts. The
        // sizes add up to one block: 4 bytes of colour and 8 of coordinates make 12.
        for (uint32_t i = kChannelTexCoord7; i >= kChannelColor; --i)
            if (own >> i & 1)
            {
                firstCopied = i;
                copiedSize += vertices.GetChannel(i).GetSize();
            }
        VertexChannelLayout layout;
        stride = BuildSingleStreamChannels(layout, vertices.GetAttributeFormats(), own, made, 0);
        declaration =
            device.GetVertexDeclaration(BuildChannelLayout(layout, channels, 1, usesDefaultStream), kSpriteVertices);
    }

    uint32_t flags = kBatchFacesBackward;
    uint32_t stride;
    uint32_t firstCopied = kShaderChannelCount; ///< the first channel that is copied: a colour or texture coordinate
    uint32_t copiedSize = 0;
    VertexDeclaration* declaration;
    bool usesDefaultStream;
};

/// The data that vertices are made from. Jobs that write them outlast the sprite's node.
struct DrawnSprite
{
    DrawnSprite(const SpriteDraw& draw, const Matrix4x4f& matrix)
        : geometry(draw.mesh->geometry)
        , deformedVertices(draw.deformedVertices)
        , color(draw.color)
        , pixelsPerUnit(draw.pixelsPerUnit)
        , flipX(draw.flipX)
        , flipY(draw.flipY)
        , isMirrored(draw.isMirrored)
        , worldMatrix(matrix)
    {
    }

    // Carries no reference of its own: DrawSpriteRun adds one for the jobs, and DrawSprite
    // finishes writing before it returns.
    SharedMeshData* geometry;
    const void* deformedVertices; ///< see SpriteDraw
    ColorRGBAf color;
    float pixelsPerUnit;
    bool flipX;
    bool flipY;
    bool isMirrored;
    Matrix4x4f worldMatrix;
};

/// `shaderMatrix` is what the shader will do to them.
void WriteVertices(void* out, const DrawnSprite& sprite, const SpriteVertexLayout& layout,
                   const Matrix4x4f& shaderMatrix = Matrix4x4f::identity)
{
    const VertexData& vertices = sprite.geometry->vertices;
    const Matrix4x4f& matrix = sprite.worldMatrix;
    const StreamInfo& surface = vertices.GetStream(0);
    // Deformed vertices take the place of stream 0 only and must have its stride. Colours and
    // texture coordinates still come from the mesh.
    BatchVertexSource source = {sprite.deformedVertices ? sprite.deformedVertices : vertices.GetData() + surface.offset,
                                surface.stride};
    if (layout.copiedSize > 0)
    {
        source.rest = vertices.GetData() + vertices.GetChannelOffset(layout.firstCopied);
        source.restStride = vertices.GetStreamOfChannel(layout.firstCopied).stride;
        source.restSize = layout.copiedSize;
    }
    constexpr float kGridLinesPerPixel = 8; // makers also scale them by a half or a quarter
    // The grid is used only when the shader's matrix neither turns nor scales x and y, as its
    // shift can then be allowed for through the origin. With 100 pixels per unit there are 800
    // lines per unit.
    if (shaderMatrix.GetAxis(0) == Vector3f::kXAxis && shaderMatrix.GetAxis(1) == Vector3f::kYAxis) // else it rounds
    {
        source.gridLinesPerUnit = sprite.pixelsPerUnit * kGridLinesPerPixel;
        source.gridOrigin = shaderMatrix.GetPosition();
    }
    uint32_t flags = layout.flags;
    const auto set = [&](bool isSet, uint32_t flag) { flags |= isSet ? flag : 0; };
    set(vertices.HasChannel(kChannelNormal), kBatchSkipsNormal);
    set(sprite.flipX, kBatchFlipsX);
    set(sprite.flipY, kBatchFlipsY);
    set(sprite.isMirrored, kBatchMatrixMirrors);
    TransformBatchVertices(out, matrix, vertices.GetVertexCount(), source, flags,
                           ToActiveColorSpaceRGBA32(sprite.color));
}

/// The front stays the front: of what is mirrored, the triangles run the other way round. Returns the end.
uint16_t* WriteIndices(uint16_t* out, const DrawnSprite& sprite, uint32_t firstVertex)
{
    const auto* const source = reinterpret_cast<const uint16_t*>(sprite.geometry->indices.data());
    const auto count = uint32_t(sprite.geometry->GetIndexCount());
    // Each flip or mirroring turns the triangles round, so two cancel out. An odd number swaps the
    // last two corners: with firstVertex 4, the triangle 0, 1, 2 is written as 4, 6, 5.
    const bool runsBackward = sprite.flipX ^ sprite.flipY ^ sprite.isMirrored;
    const uint32_t turned = runsBackward ? count - count % 3 : 0;
    for (uint32_t i = 0; i < turned; i += 3)
        for (const uint32_t corner : {0, 2, 1})
            *out++ = uint16_t(source[i + corner] + firstVertex);
    return out + CopyIndicesWithVertexOffset(out, source + turned, count - turned, 0, firstVertex, false);
}

const SpriteDraw& GetDraw(const RenderNodeQueue& queue, const RenderItem& item)
{
    return *static_cast<const SpriteDraw*>(queue.GetNode(item.node).drawData);
}

// --- Many sprites as one ---

bool CanBeBatched(const SpriteDraw& draw, uint32_t mostVertices, uint32_t channelCount)
{
    // Many channels lower the limit: at 300 vertices the product may reach 900, so 3 channels
    // allow 300 vertices and 6 allow 150.
    constexpr uint32_t kMostValues = 3; // for each vertex of the limit
    const SharedMeshData& geometry = *draw.mesh->geometry;
    const uint32_t vertexCount = geometry.vertices.GetVertexCount();
    return vertexCount <= mostVertices && vertexCount * channelCount <= mostVertices * kMostValues &&
           geometry.GetIndexCount() <= kMostIndices;
}

bool HaveSameLayout(const SpriteDraw& first, const SpriteDraw& next, uint32_t channels)
{
    if (first.maskInteraction != next.maskInteraction)
        return false;
    const SharedMeshData &firstMesh = *first.mesh->geometry, &nextMesh = *next.mesh->geometry;
    // Sprites that share a mesh need no comparison. For others, only the channels that are copied
    // count, because the layout of the first sprite is used to read them all.
    for (uint32_t i = 0; i < kShaderChannelCount && &firstMesh != &nextMesh; ++i)
    {
        const ChannelInfo& a = firstMesh.vertices.GetChannel(i);
        const ChannelInfo& b = nextMesh.vertices.GetChannel(i);
        if (channels >> i & 1 && (a.format != b.format || a.dimension != b.dimension))
            return false;
    }
    return true;
}

/// Sprites that follow each other and fit into one draw.
struct SpriteRun
{
    dynamic_array<const SpriteDraw*> draws{kMemTempAlloc};
    size_t deformedSize = 0; ///< of their own vertices, together
};

size_t GetDeformedSize(const SpriteDraw& draw)
{
    // Only stream 0 is deformed, so 4 vertices with a stride of 24 take 96 bytes. The result 0
    // means that the mesh's own vertices are used.
    const VertexData& vertices = draw.mesh->geometry->vertices;
    return draw.deformedVertices ? size_t(vertices.GetVertexCount()) * vertices.GetStream(0).stride : 0;
}

/// Begins with the first item.
void FindRun(const RenderNodeQueue& queue, std::span<const RenderItem> items, uint32_t channels, SpriteRun& run)
{
    constexpr size_t kPrefetchDistance = 12; // caches don't hold all that a camera sees
    size_t vertexCount = 0, indexCount = 0;
    for (size_t i = 0; i < items.size(); ++i)
    {
        // Fetches in two steps: the pointer 24 items ahead, then what it points to 12 items ahead,
        // when the pointer has had time to arrive. The last 24 turns go without.
        if (i + 2 * kPrefetchDistance < items.size())
        {
            Prefetch<sizeof(void*)>(&queue.GetNode(items[i + 2 * kPrefetchDistance].node).drawData);
            Prefetch<sizeof(SpriteDraw)>(&GetDraw(queue, items[i + kPrefetchDistance]));
        }
        const SpriteDraw& draw = GetDraw(queue, items[i]);
        vertexCount += draw.mesh->geometry->vertices.GetVertexCount();
        indexCount += draw.mesh->geometry->GetIndexCount();
        // The sums already include this sprite, which stays out if they are too high. The first
        // sprite is compared with itself, since the run is still empty; CanBeBatched has made sure
        // that it fits.
        if (vertexCount > kMostVertices || indexCount > kMostIndices ||
            !HaveSameLayout(i == 0 ? draw : *run.draws[0], draw, channels))
            return;
        run.draws.push_back(&draw);
        run.deformedSize += GetDeformedSize(draw);
    }
}

void WriteSprites(const SpriteVertexLayout& layout, const DrawnSprite* sprites, const GeometryBatchPart& part)
{
    auto* vertices = static_cast<uint8_t*>(part.vertices);
    uint16_t* indices = part.indices;
    uint32_t firstVertex = part.firstVertex;
    // Indices count from the start of the whole batch, so after a sprite with 4 vertices those of
    // the next are 4 higher. The pointers already stand at this part's own place.
    for (uint32_t i = part.firstItem; i < part.endItem; ++i)
    {
        indices = WriteIndices(indices, sprites[i], firstVertex);
        WriteVertices(vertices, sprites[i], layout);
        const uint32_t count = sprites[i].geometry->vertices.GetVertexCount();
        vertices += size_t(count) * layout.stride;
        firstVertex += count;
    }
}

/// The items are those of the run.
void DrawSpriteRun(GfxDevice& device, const RenderNodeQueue& queue, const RenderItem* items, const SpriteRun& run,
                   uint32_t channels)
{
    const size_t count = run.draws.size();
    const SpriteVertexLayout layout(device, run.draws[0]->mesh->geometry->vertices, channels);
    GeometryBatch<DrawnSprite, SpriteVertexLayout> batch(kPrimitiveTriangles, layout.stride, uint32_t(count), layout,
                                                         64, run.deformedSize);
    uint8_t* deformed = batch.GetData();
    dynamic_array<SharedMeshData*> held(kMemTempAlloc); // once for neighbours that share it
    for (size_t i = 0; i < count; ++i)
    {
        constexpr size_t kPrefetchDistance = 12;
        if (i + kPrefetchDistance < count)
        {
            Prefetch<sizeof(Matrix4x4f)>(&queue.GetNode(items[i + kPrefetchDistance].node).worldMatrix);
            Prefetch<sizeof(SpriteDraw)>(run.draws[i + kPrefetchDistance]);
        }
        const SpriteDraw& draw = *run.draws[i];
        DrawnSprite sprite(draw, queue.GetNode(items[i].node).worldMatrix);
        // The reference keeps the mesh alive while jobs read it. Meshes A, A, B, A are held as A,
        // B, A, and each entry is released once below.
        if (held.empty() || held.back() != sprite.geometry)
        {
            sprite.geometry->AddRef();
            held.push_back(sprite.geometry);
        }
        if (const size_t size = GetDeformedSize(draw))
        {
            // The sprite's own vertices may be gone before the jobs read them, so these get a copy
            // in the batch's memory. The pointer has to change before the sprite is added.
            sprite.deformedVertices = memcpy(deformed, draw.deformedVertices, size);
            deformed += size;
        }
        batch.Add(sprite, sprite.geometry->vertices.GetVertexCount(), uint32_t(sprite.geometry->GetIndexCount()));
    }
    batch.Schedule(device, &WriteSprites);
    // The vertices are written in world space, so the shader must not move them again.
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);
    batch.Draw(device, layout.declaration, layout.usesDefaultStream);
    for (SharedMeshData* const geometry : held)
        device.ReleaseSharedMeshData(geometry);
}

// --- For RenderNode::draw and the functions beside it ---

void DrawSpriteNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_Render);
    GfxDevice& device = *GetGfxDevice();
    const SpriteDraw& draw = GetDraw(queue, item);
    if (draw.secondaryTextures)
        device.SetShaderPropertiesShared(*draw.secondaryTextures);
    ApplyRenderNodeProperties(device, queue.GetNode(item.node), item.subMesh);
    SetMaskInteractionStencilState(device, draw.maskInteraction);
    SetNeutralSpriteProperties(device);
    // DrawSprite reads the world matrix from the device, so the caller must have set it, as
    // DrawSpriteNodes does before node.draw.
    DrawSprite(device, draw, channels);
}

void DrawSpriteNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_RenderMultiple);
    GfxDevice& device = *GetGfxDevice();
    const SpriteDraw& first = GetDraw(queue, batch.items[0]);
    if (first.secondaryTextures)
        device.SetShaderPropertiesShared(*first.secondaryTextures);
    ApplyRenderNodeProperties(device, queue.GetNode(batch.items[0].node), batch.items[0].subMesh);
    if (batch.instancing)
    {
        SetMaskInteractionStencilState(device, first.maskInteraction);
        return DrawInstancedRenderNodes(device, queue, batch, channels,
                                        [](const RenderNode& node) -> const DrawMeshData&
                                        { return *static_cast<const SpriteDraw*>(node.drawData)->mesh; });
    }
    SetNeutralSpriteProperties(device);

    constexpr int32_t kLeastLimit = 300, kGreatestLimit = 8000;
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    // Without settings the limit is 300; a setting of 100 also gives 300, and one of 20000 gives
    // 8000. So the first sprite of a run stays far below 65535 vertices.
    const auto mostVertices = uint32_t(
        std::clamp(settings ? settings->m_SpriteBatchVertexThreshold : kLeastLimit, kLeastLimit, kGreatestLimit));
    const uint32_t copied = GetCopiedChannels(channels);
    const uint32_t channelCount = uint32_t(std::popcount(copied));
    SpriteRun run;
    run.draws.reserve(batch.count);
    // Each turn moves i on by the sprites it has drawn: a whole run, or one.
    for (uint32_t i = 0; i < batch.count;)
    {
        const SpriteDraw& first = GetDraw(queue, batch.items[i]);
        run.draws.clear();
        run.deformedSize = 0;
        if (batch.allowsDynamicBatching && CanBeBatched(first, mostVertices, channelCount))
            FindRun(queue, {batch.items + i, batch.count - i}, copied, run);
        if (run.draws.size() > 1)
        {
            // Runs of one batch may differ in their mask interaction, so the state is set for
            // each.
            SetMaskInteractionStencilState(device, first.maskInteraction);
            DrawSpriteRun(device, queue, batch.items + i, run, channels);
            i += uint32_t(run.draws.size());
        }
        else
        {
            const RenderNode& node = queue.GetNode(batch.items[i].node);
            device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
            node.draw(queue, batch.items[i], channels);
            ++i;
        }
    }
}
} // namespace

void DrawSprite(GfxDevice& device, const SpriteDraw& draw, uint32_t channels)
{
    const SharedMeshData& geometry = *draw.mesh->geometry;
    const VertexData& vertices = geometry.vertices;
    if (draw.hasOwnColors && GetMissingVertexChannels(channels, vertices.GetChannelMask()) == 0)
    {
        const DrawBuffersRange range = PrepareSubMeshDraw(device, *draw.mesh, 0);
        return DrawVertexBuffers(device, *draw.mesh, channels).Draw(&range, 1);
    }
    const uint32_t vertexCount = vertices.GetVertexCount();
    const uint32_t indexCount = uint32_t(geometry.GetIndexCount());
    const SpriteVertexLayout layout(device, vertices, channels);
    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    if (!vbo.GetChunk(layout.stride, vertexCount, sizeof(uint16_t), indexCount, kPrimitiveTriangles, chunk))
        return;
    // The identity keeps the vertices in the sprite's own space. The shader applies the world
    // matrix, which WriteVertices gets only to line up its grid.
    const DrawnSprite sprite(draw, Matrix4x4f::identity);
    WriteIndices(static_cast<uint16_t*>(chunk.indices), sprite, 0);
    WriteVertices(chunk.vertices, sprite, layout, device.GetWorldMatrix());
    vbo.ReleaseChunk(vertexCount, indexCount);
    vbo.DrawChunk(layout.declaration, layout.usesDefaultStream);
}

void SetNeutralSpriteProperties(GfxDevice& device)
{
    static const FastPropertyName s_RendererColor("_RendererColor");
    static const FastPropertyName s_Flip("_Flip");
    ShaderPropertySheet properties(kMemTempAlloc);
    properties.Reserve(2);
    // WriteVertices has put colour and flips into the vertices already. Factors of 1 keep a shader
    // that multiplies by these properties from applying them twice.
    properties.SetVector(s_RendererColor, Vector4f(1, 1, 1, 1));
    properties.SetVector(s_Flip, Vector4f(1, 1, 0, 0));
    device.SetShaderPropertiesCopied(properties);
}

SpriteDraw* SpriteDraw::Create(const SpriteRenderData& data, const ShaderPropertySheet* secondaryTextures,
                               const SpriteDraw* last, RenderNodeMemory& memory)
{
    if (!data.HasCompleteMesh())
        return nullptr;
    // Neighbours with the same mesh share the one already kept; KeepMesh runs only when the last
    // one doesn't fit.
    const DrawMeshData* const mesh =
        last && data.IsDrawnWith(*last->mesh) ? last->mesh : KeepMesh(data.GetDrawData(), memory);
    void* const block = mesh ? memory.Allocate(sizeof(SpriteDraw)) : nullptr;
    if (!block)
        return nullptr;
    auto* const draw = new (block) SpriteDraw{mesh};
    draw->pixelsPerUnit = data.uvTransform.x;
    if (secondaryTextures && !secondaryTextures->IsEmpty())
    {
        // The node memory takes hold of the sheet before its bare pointer is stored, so that it
        // lives as long as the draw needs it. An empty sheet counts as none.
        memory.Hold(*secondaryTextures);
        draw->secondaryTextures = secondaryTextures;
    }
    return draw;
}

void RestoreDepthOfSprites(RenderNode& node)
{
    if (RestoreDepth(node.worldMatrix))
        node.transformType = ComputeTransformTypeBits(node.worldMatrix);
}

void CenterOnPivot(RenderNode& node)
{
    const Vector3f center = node.localBounds.m_Center;
    // Makes a box around the origin that holds the old one, also when flipped: centre 2 and extent
    // 1 span 1 to 3, and the new extent 3 spans -3 to 3.
    node.localBounds = AABB(Vector3f::kZero, Max(center, -center) + node.localBounds.m_Extent);
    node.worldBounds = TransformAABB(node.localBounds, node.worldMatrix);
}

void SpriteDraw::AttachTo(RenderNode& node)
{
    Matrix4x4f& matrix = node.worldMatrix;
    RestoreDepth(matrix);
    // Negative when the axes form a mirrored set: with x scaled by -1, the cross product is (0, 0,
    // -1) and the result -1. RestoreDepth comes first because a depth axis of length 0 would give
    // 0, and no mirroring would show.
    isMirrored = Dot(Cross(matrix.GetAxis(0), matrix.GetAxis(1)), matrix.GetAxis(2)) < 0;
    node.drawData = this;
    node.draw = &DrawSpriteNode;
    node.drawBatch = &DrawSpriteNodes;
    node.capabilities = RenderNode::kCanBeBatched;
    // The mask takes the two lowest bits and the texture hash is added above them: mask 2 and hash
    // 5 give 2 + 20 = 22. Both fields must therefore be set before the draw is attached.
    node.geometryFlags = maskInteraction & 3;
    if (secondaryTextures)
        node.geometryFlags += 4 * secondaryTextures->GetValueHash();
}

const SpriteDraw* SpriteDraw::Find(const RenderNode& node)
{
    // The draw function serves as the mark of a sprite node; AttachTo sets it together with
    // drawData, which makes the cast valid.
    return node.draw == &DrawSpriteNode ? static_cast<const SpriteDraw*>(node.drawData) : nullptr;
}

void SetSpriteTexture(ShaderPropertySheet& properties, const Texture2D* texture)
{
    static const FastPropertyName s_MainTex("_MainTex");
    static const FastPropertyName s_TexelSize("_MainTex_TexelSize");
    // Both properties are written even without a texture, so that nothing of an earlier one stays
    // in the sheet.
    properties.SetTextureBinding(s_MainTex, texture ? texture->GetTextureID() : TextureID(), kTexDim2D);
    properties.SetVector(s_TexelSize, texture
                                          ? Vector4f(texture->GetTexelSizeX(), texture->GetTexelSizeY(),
                                                     float(texture->GetDataWidth()), float(texture->GetDataHeight()))
                                          : Vector4f(0, 0, 0, 0));
}

void SetSecondarySpriteTextures(ShaderPropertySheet& properties, const SpriteRenderData& data)
{
    properties.Clear();
    // Entries without a texture are skipped; if none is left, the sheet stays empty and Create
    // treats it as no sheet.
    for (const SecondarySpriteTexture& entry : data.secondaryTextures)
        if (const Texture2D* texture = entry.texture)
            properties.SetTextureBinding(FastPropertyName(entry.name.c_str()), texture->GetTextureID(), kTexDim2D);
    // AttachTo reads the value hash, so it has to be computed after the last change.
    properties.ComputeHashes();
}
