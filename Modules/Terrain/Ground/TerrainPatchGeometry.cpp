#include "Modules/Terrain/Ground/TerrainPatchGeometry.h"

#include "Modules/Terrain/Patches/PatchTree.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Math/Vector2f.h"

#include <utility>

static GfxBuffer* CreateBuffer(const void* data, size_t size, uint32_t stride, GfxBufferTarget target)
{
    GfxBufferDesc desc = {size, stride, target};
    desc.id = AllocateGfxResourceID();
    return GetGfxDevice()->CreateAndInitBuffer(desc, data);
}

const VertexFormat& TerrainPatchGeometry::GetVertexFormat()
{
    if (!m_VertexFormat)
    {
        VertexChannelLayout layout;
        layout.channels[kChannelPosition] = {.format = kVertexFloat, .dimension = 2};
        m_VertexFormat = GetMeshVertexFormatManager().GetVertexFormat(layout);
    }
    return *m_VertexFormat;
}

GfxBuffer* TerrainPatchGeometry::GetVertexBuffer()
{
    if (!m_VertexBuffer)
    {
        constexpr int32_t kSamples = PatchTree::kSamples;
        Vector2f vertices[kSamples * kSamples];
        for (int32_t i = 0; i < kSamples * kSamples; ++i)
            vertices[i] = {float(i % kSamples), float(i / kSamples)};
        m_VertexBuffer = CreateBuffer(vertices, sizeof(vertices), sizeof(Vector2f), kGfxBufferVertex);
    }
    return m_VertexBuffer;
}

GfxBuffer* TerrainPatchGeometry::GetIndexBuffer(uint32_t edges)
{
    GfxBuffer*& buffer = m_IndexBuffers[edges & kAllPatchEdges];
    if (!buffer)
    {
        const std::span<const uint16_t> indices = GetPatchIndices(edges);
        buffer = CreateBuffer(indices.data(), indices.size_bytes(), sizeof(uint16_t), kGfxBufferIndex);
    }
    return buffer;
}

TerrainPatchGeometry::~TerrainPatchGeometry()
{
    RenderBufferManager::ReleaseGraphicsBufferDeferred(m_VertexBuffer);
    for (GfxBuffer* buffer : m_IndexBuffers)
        RenderBufferManager::ReleaseGraphicsBufferDeferred(buffer);
}
