/*
 * Draws the render nodes of particle systems, with as few device calls as their order allows.
 * AttachTo gives a node its copy of the draw data and the keys that decide which nodes may share a
 * batch. DrawNode and DrawNodes both end in DrawBatch, which sets the state of the first item and
 * hands the items on in groups. ParticleDraws gathers their index ranges, and its Flush sends them
 * to the device as soon as something differs, or at the end.
 */
#include "Modules/ParticleSystem/Renderer/ParticleInstances.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/ViewGeometryBuffers.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <new>
#include <span>

static ProfilerMarker s_Draw("ParticleSystem.Draw", kProfilerRender);

namespace
{
const ParticleDrawData& GetDraw(const RenderNodeQueue& queue, const RenderItem& item)
{
    return *static_cast<const ParticleDrawData*>(queue.GetNode(item.node).drawData);
}

/// Adds the quads in ranges, each with as many quads as 16-bit indices can count.
void AddQuads(const ParticleDrawData& draw, dynamic_array<DrawBuffersRange>& ranges)
{
    // 16384 quads have 65536 vertices, which uses up the indices 0 to 65535. A draw of 40000 quads
    // becomes ranges of 16384, 16384 and 7232 quads, and each starts again at index 0 with a base
    // vertex that is 65536 higher than the last.
    constexpr uint32_t kMostQuads = 16384;
    for (uint32_t first = 0; first < draw.quadCount; first += kMostQuads)
    {
        const uint32_t count = std::min(draw.quadCount - first, kMostQuads);
        ranges.push_back(
            {.indexCount = 6 * count, .baseVertex = draw.firstQuadVertex + 4 * first, .vertexCount = 4 * count});
    }
}

void SetSpriteTexture(GfxDevice& device, const ParticleDrawData& draw)
{
    static const FastPropertyName s_MainTex("_MainTex"), s_BaseMap("_BaseMap"), s_TexelSize("_MainTex_TexelSize"),
        s_IsMasked("_MaskInteractionEnabled");
    // The texture is set under both names, so shaders that read either of them get it.
    ShaderPropertySheet properties(kMemTempAlloc);
    properties.SetFloat(s_IsMasked, draw.maskInteraction != kSpriteIgnoresMasks);
    properties.SetVector(s_TexelSize, draw.spriteTexelSize);
    properties.SetTextureBinding(s_MainTex, draw.spriteTexture, kTexDim2D);
    properties.SetTextureBinding(s_BaseMap, draw.spriteTexture, kTexDim2D);
    device.SetShaderPropertiesCopied(properties);
}

const ParticleDrawData::Triangles& GetTriangles(const ParticleDrawData& draw, bool areTrails)
{
    return areTrails ? draw.trails : draw.meshes;
}

/// Draws what comes one after the other at once, as far as it lies together.
class ParticleDraws
{
public:
    ParticleDraws(GfxDevice& device, uint32_t channels) : m_Device(device), m_Channels(channels) {}

    void Add(const ParticleDrawData& draw, bool areTrails)
    {
        if (draw.instances && !areTrails)
        {
            // Instances are drawn at once and not gathered. What was added before has to be drawn
            // first, or the order of the systems would change.
            Flush();
            draw.instances->Draw(m_Device, m_Channels);
            return;
        }
        const ParticleDrawData::Triangles& triangles = GetTriangles(draw, areTrails);
        // Has to happen before m_Run changes, as Flush takes buffers and formats from it. Vertex
        // formats aren't compared, because AttachTo has put them into the batch key.
        if (m_Run && (areTrails != m_AreTrails || draw.buffers != m_Run->buffers ||
                      triangles.indexSize != GetTriangles(*m_Run, areTrails).indexSize))
            Flush();
        m_Run = &draw;
        m_AreTrails = areTrails;
        // Triangles with their own indices take precedence over quads. Trails without indices add
        // nothing.
        if (triangles.range.indexCount > 0)
            m_Ranges.push_back(triangles.range);
        else if (!areTrails)
            AddQuads(draw, m_Ranges);
    }

    void Flush()
    {
        // Also covers the time before the first Add, when m_Run is still null.
        if (m_Ranges.empty())
            return;
        const ParticleDrawData::Triangles& triangles = GetTriangles(*m_Run, m_AreTrails);
        const auto count = uint32_t(m_Ranges.size());
        // Without a format of its own, the run consists of quads. They use the device's quad
        // indices, which have 16 bits; hence the limit in AddQuads.
        if (triangles.format)
            m_Run->buffers->Draw(m_Device, *triangles.format, triangles.vertexSize, m_Channels, triangles.indexSize,
                                 m_Ranges.data(), count);
        else
            m_Run->buffers->Draw(m_Device, *m_Run->quadFormat, m_Run->quadVertexSize, m_Channels, sizeof(uint16_t),
                                 m_Ranges.data(), count, m_Device.GetProceduralQuadIndexBuffer(1));
        m_Ranges.clear();
    }

private:
    GfxDevice& m_Device;
    const uint32_t m_Channels;
    dynamic_array<DrawBuffersRange> m_Ranges{kMemTempAlloc};
    // The draw added last, not owned. It has to live until the next Flush.
    const ParticleDrawData* m_Run = nullptr;
    bool m_AreTrails = false;
};

/// The trails among the items, and then all others.
void DrawItems(ParticleDraws& draws, GfxDevice& device, const RenderNodeQueue& queue, std::span<const RenderItem> items)
{
    constexpr uint32_t kTrailMaterial = 1;
    for (const RenderItem& item : items)
        if (item.subMesh == kTrailMaterial)
            draws.Add(GetDraw(queue, item), true);
    // There has to be at least one item.
    const ParticleDrawData& first = GetDraw(queue, items[0]);
    if (first.spriteTexture != kNoTextureID)
    {
        // The ranges of the trails are only gathered so far. Without this they would be drawn
        // after the properties change, with the sprite's texture.
        draws.Flush();
        SetSpriteTexture(device, first);
    }
    for (const RenderItem& item : items)
        if (item.subMesh != kTrailMaterial)
            draws.Add(GetDraw(queue, item), false);
}

/// Draws items with equal batch keys, which thus have equal vertices and textures. Trails and particles come together
/// when their materials are equal, too.
void DrawBatch(const RenderNodeQueue& queue, std::span<const RenderItem> items, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_Draw);
    GfxDevice& device = *GetGfxDevice();
    const ParticleDrawData& first = GetDraw(queue, items[0]);
    if (first.maskInteraction != kSpriteIgnoresMasks)
        SetMaskInteractionStencilState(device, first.maskInteraction);
    ApplyRenderNodeProperties(device, queue.GetNode(items[0].node), items[0].subMesh);
    // Each system has its own place in the order. Those with a sprite's texture have no trails, or come alone.
    ParticleDraws draws(device, channels);
    while (!items.empty())
    {
        // Without a sprite's texture, the items go node by node: nodes 3, 3, 5 make a group of two
        // and a group of one, so each system's trails come right before its own particles. With a
        // texture the whole batch is one group, and the texture is set once. Ranges can still join
        // across groups, since draws outlives them.
        size_t count = items.size();
        if (first.spriteTexture == kNoTextureID)
            for (count = 1; count < items.size() && items[count].node == items[0].node;)
                ++count;
        DrawItems(draws, device, queue, items.first(count));
        items = items.subspan(count);
    }
    draws.Flush();
}

void DrawNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    DrawBatch(queue, {&item, 1}, channels);
}

void DrawNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    GetGfxDevice()->SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);
    DrawBatch(queue, {batch.items, batch.count}, channels);
}
} // namespace

void ParticleDrawData::AttachTo(RenderNode& node, void* block, RenderNodeMemory& memory) const
{
    // The copy below has bare pointers. The references go to the node's memory, which keeps the
    // buffers and instances for the draw.
    if (buffers)
        memory.Hold(*buffers);
    if (instances)
        memory.Hold(*instances);
    // The block has to be large enough and aligned for ParticleDrawData.
    node.drawData = new (block) ParticleDrawData(*this);
    node.draw = &DrawNode;
    node.drawBatch = &DrawNodes;
    node.capabilities = RenderNode::kCanBeBatched;
    if (instances)
        node.capabilities |= RenderNode::kCanBeInstancedProcedurally | RenderNode::kIsAlwaysInstanced;
    // Those that are drawn together have the same vertices, texture and masks.
    node.geometryFlags = uint32_t(maskInteraction) + 4 * uint32_t(spriteTexture);
    // Mask 2 with texture 5 starts as 2 + 4 * 5 = 22, and a null format makes that 22 * 33 = 726.
    // Multiplying at each step makes the result depend on which of the three a format belongs to.
    for (const VertexFormat* format : {quadFormat, meshes.format, trails.format})
        node.geometryFlags = node.geometryFlags * 33 ^ uint32_t(reinterpret_cast<uintptr_t>(format) >> 4);
    // Blocks of different nodes have different addresses, which sets this node's key apart.
    // DrawBatch relies on it: it takes a batch with a sprite's texture as one group and would draw
    // all its trails before all its particles.
    if (spriteTexture != kNoTextureID && trails.range.indexCount > 0) // the next one's trails don't have the texture
        node.geometryFlags += uint32_t(reinterpret_cast<uintptr_t>(block) >> 4);
    node.propertiesLayoutHash += uint32_t(maskInteraction); // a state of the pass: a change applies it again
    // The vertices lie in the world.
    node.worldMatrix = node.previousWorldMatrix = Matrix4x4f::identity;
    node.transformType = 0;
}
