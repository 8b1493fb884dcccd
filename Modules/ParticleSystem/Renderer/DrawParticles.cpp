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

/// As many as 16-bit indices can count go together.
void AddQuads(const ParticleDrawData& draw, dynamic_array<DrawBuffersRange>& ranges)
{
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
    if (draw.spriteTexture == kNoTextureID)
        return;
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

/// Either the trails among the items, or all others.
void DrawItems(GfxDevice& device, const RenderNodeQueue& queue, std::span<const RenderItem> items, uint32_t channels,
               bool areTrails)
{
    constexpr uint32_t kTrailMaterial = 1;
    dynamic_array<DrawBuffersRange> ranges(kMemTempAlloc);
    const ParticleDrawData* run = nullptr;
    const auto flush = [&]
    {
        if (ranges.empty())
            return;
        const ParticleDrawData::Triangles& triangles = GetTriangles(*run, areTrails);
        const auto count = uint32_t(ranges.size());
        if (triangles.format)
            run->buffers->Draw(device, *triangles.format, triangles.vertexSize, channels, triangles.indexSize,
                               ranges.data(), count);
        else
            run->buffers->Draw(device, *run->quadFormat, run->quadVertexSize, channels, sizeof(uint16_t), ranges.data(),
                               count, device.GetProceduralQuadIndexBuffer(1));
        ranges.clear();
    };
    for (const RenderItem& item : items)
    {
        if ((item.subMesh == kTrailMaterial) != areTrails)
            continue;
        const ParticleDrawData& draw = GetDraw(queue, item);
        if (draw.instances && !areTrails)
        {
            draw.instances->Draw(device, channels);
            continue;
        }
        const ParticleDrawData::Triangles& triangles = GetTriangles(draw, areTrails);
        if (run && (draw.buffers != run->buffers || triangles.indexSize != GetTriangles(*run, areTrails).indexSize))
            flush();
        run = &draw;
        if (triangles.range.indexCount > 0)
            ranges.push_back(triangles.range);
        else if (!areTrails)
            AddQuads(draw, ranges);
    }
    flush();
}

/// With equal batch keys, and so with equal vertices and textures. Materials may be equal, too: then trails and
/// particles come together.
void DrawBatch(const RenderNodeQueue& queue, std::span<const RenderItem> items, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_Draw);
    GfxDevice& device = *GetGfxDevice();
    const ParticleDrawData& first = GetDraw(queue, items[0]);
    if (first.maskInteraction != kSpriteIgnoresMasks)
        SetMaskInteractionStencilState(device, first.maskInteraction);
    ApplyRenderNodeProperties(device, queue.GetNode(items[0].node), items[0].subMesh);
    const bool hadBackfaceMode = device.GetUserBackfaceMode();
    if (first.rendersCubemap)
        device.SetUserBackfaceMode(false); // they face the camera anyhow
    DrawItems(device, queue, items, channels, true);
    SetSpriteTexture(device, first);
    DrawItems(device, queue, items, channels, false);
    if (first.rendersCubemap)
        device.SetUserBackfaceMode(hadBackfaceMode);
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

void ReleaseNode(RenderNode& node)
{
    const auto& draw = *static_cast<const ParticleDrawData*>(node.drawData);
    if (draw.buffers)
        draw.buffers->Release();
    if (draw.instances)
        draw.instances->Release();
}
} // namespace

void ParticleDrawData::AttachTo(RenderNode& node, void* block) const
{
    if (buffers)
        buffers->AddRef();
    if (instances)
        instances->AddRef();
    node.drawData = new (block) ParticleDrawData(*this);
    node.draw = &DrawNode;
    node.drawBatch = &DrawNodes;
    node.cleanup = &ReleaseNode;
    node.capabilities = RenderNode::kCanBeBatched;
    if (instances)
        node.capabilities |= RenderNode::kCanBeInstancedProcedurally | RenderNode::kIsAlwaysInstanced;
    // Those that are drawn together have the same vertices, texture and masks.
    node.geometryFlags = uint32_t(maskInteraction) + 4 * uint32_t(spriteTexture);
    for (const VertexFormat* format : {quadFormat, meshes.format, trails.format})
        node.geometryFlags = node.geometryFlags * 33 ^ uint32_t(reinterpret_cast<uintptr_t>(format) >> 4);
    node.propertiesLayoutHash += uint32_t(maskInteraction); // a state of the pass: others apply it anew
    // The vertices lie in the world.
    node.worldMatrix = node.previousWorldMatrix = Matrix4x4f::identity;
    node.transformType = 0;
}
