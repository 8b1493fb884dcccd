#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"

void ApplyRenderNodeProperties(GfxDevice& device, const RenderNode& node, uint32_t subMesh)
{
    if (const ShaderPropertySheet* properties = node.GetProperties(subMesh))
        device.SetShaderPropertiesShared(*properties);
}

void DrawMeshNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const auto& mesh = *static_cast<const DrawMeshData*>(node.drawData);
    if (mesh.geometry->subMeshes.empty() || mesh.streamCount == 0)
        return;
    const DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, item.subMesh);
    ApplyRenderNodeProperties(device, node, item.subMesh);
    DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
}

void ReleaseMeshNode(RenderNode& node)
{
    static_cast<const DrawMeshData*>(node.drawData)->ReleaseSharedMeshData();
}

// Provisional: passes that read vertex channels get none, and quads are drawn only where the device can.

void DrawProceduralNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t)
{
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const auto& draw = *static_cast<const ProceduralDraw*>(node.drawData);
    ApplyRenderNodeProperties(device, node, item.subMesh);
    if (draw.indexBuffer == kNoGfxBufferID)
        device.DrawProcedural(draw.topology, draw.count, draw.instanceCount);
    else
        device.DrawProceduralIndexed(draw.topology, draw.indexBuffer, draw.count, draw.instanceCount, draw.firstIndex);
}

void DrawProceduralIndirectNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t)
{
    static const FastPropertyName s_BaseCommand("quarn_BaseCommandID");
    static const FastPropertyName s_DrawArguments("quarn_IndirectDrawArgs");
    if (!GetGraphicsCaps().m_HasIndirectArgumentsBuffer)
    {
        LogError("Can't do indirect Graphics.DrawProcedural");
        return;
    }
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const auto& draw = *static_cast<const ProceduralIndirectDraw*>(node.drawData);
    ApplyRenderNodeProperties(device, node, item.subMesh);
    ShaderPropertySheet sheet(kMemTempAlloc);
    sheet.SetBuffer(s_DrawArguments, draw.arguments);
    for (uint32_t i = 0; i < draw.commandCount; ++i)
    {
        sheet.SetInt(s_BaseCommand, int32_t(draw.firstCommand + i));
        device.SetShaderPropertiesCopied(sheet);
        const uint32_t offset = draw.argumentsOffset + i * draw.GetCommandSize();
        if (draw.indexBuffer == kNoGfxBufferID)
            device.DrawProceduralIndirect(draw.topology, draw.arguments, offset);
        else
            device.DrawProceduralIndexedIndirect(draw.topology, draw.indexBuffer, draw.arguments, offset);
    }
}
