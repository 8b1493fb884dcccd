/*
 * Turns procedural draw requests into device calls, choosing between plain and indexed, direct and
 * indirect, and with or without default vertices. A direct draw is first copied and, where the
 * device can't take quads, rewritten as indexed triangles; only then does it go to the device. An
 * indirect draw can't be rewritten so, because its counts lie in a buffer that is not read here.
 * Both refuse what the platform lacks before they touch the device, and both build the default
 * vertex stream only when shader channels ask for it.
 */
#include "Runtime/Graphics/ProceduralDraws.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Logging/LogEntry.h"

/// Devices draw quads by themselves, or patches of four corners; else each becomes two triangles.
static bool CanDrawQuads(GfxDevice& device)
{
    // Tessellation depends on what is active on the device at the time of the draw, so the answer
    // can't be kept from one draw to the next.
    return GetGraphicsCaps().m_HasHardwareQuadTopology || IsTessellationActive(device);
}

/// Returns false when there is nothing to draw.
static bool ReplaceQuads(GfxDevice& device, ProceduralDraw& draw)
{
    // Vertices that don't fill a quad are dropped: 10 vertices make 2 quads, and 3 make none.
    const uint32_t quadCount = draw.count / 4;
    if (quadCount == 0)
        return false;
    // Indices of 16 bits reach vertex 65535, which is the last corner of quad 16384. One quad more
    // needs 32 bits.
    if (quadCount > 65536 / 4 && !GetGraphicsCaps().m_Has32BitIndexBuffer)
    {
        LogError("Too much quads for DrawProcedural (platform does not support 32bits index buffer)");
        return false;
    }
    const GfxBuffer* indices = device.GetProceduralQuadIndexBuffer(quadCount);
    if (!indices)
    {
        LogError("Unable to create ProceduralQuad Index Buffer");
        return false;
    }
    // From here on the draw is an indexed one. The index size must come from the same buffer,
    // since it turns a first index into bytes later.
    draw.topology = kPrimitiveTriangles;
    draw.indexBuffer = indices->GetDesc().id;
    draw.indexSize = indices->GetDesc().stride;
    // Each quad has six indices for its two triangles, so 8 vertices become 2 quads and 12
    // indices.
    draw.count = quadCount * 6;
    return true;
}

namespace
{
/// The values of vertices that have none of their own.
struct DefaultVertices
{
    DefaultVertices(GfxDevice& device, uint32_t channels) : streams{device.GetDefaultVertexBuffer(0)}
    {
        // Set by GetVertexDeclaration. When the declaration doesn't use the default stream, the
        // count stays 0 and the device is told of no streams, though the array still holds one.
        bool usesDefaultStream;
        declaration = GetMeshVertexFormatManager()
                          .GetVertexFormat(VertexChannelLayout())
                          ->GetVertexDeclaration(device, channels, usesDefaultStream);
        streamCount = usesDefaultStream ? 1 : 0;
    }

    GfxBuffer* const streams[1];
    uint16_t streamCount;
    VertexDeclaration* declaration;
};
} // namespace

/// Scripts can make any number into one.
static bool IsTopology(GfxPrimitiveType topology)
{
    // Relies on kPrimitivePoints being the last topology that may be drawn; a new one behind it
    // would be dropped silently.
    return topology <= kPrimitivePoints;
}

static void DrawDefaultVertices(GfxDevice& device, const ProceduralDraw& draw, uint32_t channels)
{
    const DefaultVertices vertices(device, channels);
    DrawBuffersRange range;
    range.topology = draw.topology;
    range.instanceCount = draw.instanceCount;
    // The range counts vertices or indices, depending on the index buffer. Quads that were
    // replaced come here with an index buffer and take the second way.
    if (draw.indexBuffer == kNoGfxBufferID)
    {
        range.vertexCount = draw.count;
        device.DrawBuffersWithArgs(nullptr, 0, vertices.streams, nullptr, vertices.streamCount, &range, 1,
                                   vertices.declaration);
        return;
    }
    // The range wants bytes: first index 6 with indices of 2 bytes starts at byte 12.
    range.firstIndexByte = draw.firstIndex * draw.indexSize;
    range.indexCount = draw.count;
    device.DrawBuffersWithArgsByID(draw.indexBuffer, 0, vertices.streams, nullptr, vertices.streamCount, &range, 1,
                                   vertices.declaration);
}

void DrawProcedural(GfxDevice& device, const ProceduralDraw& wanted, uint32_t channels)
{
    // ReplaceQuads changes the draw, and the caller's must stay as it is.
    ProceduralDraw draw = wanted;
    if (draw.instanceCount >= 2 && !IsGPUInstancingEnabled())
    {
        LogError("Can't do instanced Graphics.DrawProcedural");
        return;
    }
    // Quads with their own index buffer are passed on as quads. Only counted vertices can be
    // replaced by the shared indices.
    const bool isIndexed = draw.indexBuffer != kNoGfxBufferID;
    if (draw.topology == kPrimitiveQuads && !isIndexed && !CanDrawQuads(device) && !ReplaceQuads(device, draw))
        return;
    if (draw.count == 0 || !IsTopology(draw.topology)) // devices take no vertices for something else
        return;
    // The index buffer is looked at again below rather than through isIndexed, because
    // ReplaceQuads may have set one since.
    if (channels != 0)
        DrawDefaultVertices(device, draw, channels);
    else if (draw.indexBuffer == kNoGfxBufferID)
        device.DrawProcedural(draw.topology, draw.count, draw.instanceCount);
    else
        device.DrawProceduralIndexed(draw.topology, draw.indexBuffer, draw.count, draw.instanceCount, draw.firstIndex);
}

static void DrawDefaultVerticesIndirect(GfxDevice& device, const ProceduralIndirectDraw& draw, uint32_t channels)
{
    const DefaultVertices vertices(device, channels);
    device.DrawBuffersIndirectByID(draw.indexBuffer, 0, vertices.streams, nullptr, vertices.streamCount,
                                   vertices.declaration, draw.topology, draw.arguments, draw.argumentsOffset);
}

void DrawProceduralIndirect(GfxDevice& device, const ProceduralIndirectDraw& draw, uint32_t channels)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isIndexed = draw.indexBuffer != kNoGfxBufferID;
    if (!IsTopology(draw.topology))
        return;
    // The order matters: what the platform can't do is said first, then a lack of arguments, and
    // only then is a way of drawing chosen. Channels without an index buffer fall through to the
    // plain draw.
    if (!IsGPUInstancingEnabled() || !caps.m_HasIndirectArgumentsBuffer)
        LogError("Can't do indirect Graphics.DrawProcedural");
    else if (draw.arguments == kNoGfxBufferID)
        LogError("Graphics.DrawProceduralIndirect with invalid buffer");
    else if (isIndexed && channels != 0)
        DrawDefaultVerticesIndirect(device, draw, channels);
    else if (isIndexed)
        device.DrawProceduralIndexedIndirect(draw.topology, draw.indexBuffer, draw.arguments, draw.argumentsOffset);
    else if (draw.topology == kPrimitiveQuads && !caps.m_HasHardwareQuadTopology)
        LogError("DrawProceduralIndirect can't draw quads if platform does not support quad topology");
    else
        device.DrawProceduralIndirect(draw.topology, draw.arguments, draw.argumentsOffset);
}
