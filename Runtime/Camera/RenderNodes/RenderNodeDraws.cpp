/*
 * Draws nodes whose data are meshes or procedural vertices, and keeps the mesh data alive for
 * them. KeepMesh copies a mesh into the queue's memory and holds what it refers to; DrawMeshNode
 * later reads such data through the node's untyped pointer. The draw functions apply the node's
 * own properties before they issue the draw.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/ProceduralDraws.h"

void ApplyRenderNodeProperties(GfxDevice& device, const RenderNode& node, uint32_t subMesh)
{
    if (const ShaderPropertySheet* properties = node.GetProperties(subMesh))
        device.SetShaderPropertiesShared(*properties);
}

void DrawMeshNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    // The cast is unchecked: whoever sets this function on a node must also give it a
    // DrawMeshData.
    const auto& mesh = *static_cast<const DrawMeshData*>(node.drawData);
    if (!mesh.CanBeDrawn())
        return;
    const DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, item.subMesh);
    ApplyRenderNodeProperties(device, node, item.subMesh);
    DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
}

void HoldMesh(const DrawMeshData& mesh, RenderNodeMemory& memory)
{
    memory.Hold(*mesh.geometry);
    if (mesh.renderingData)
        memory.Hold(*mesh.renderingData);
    for (const auto& other : mesh.additional)
        if (other.renderingData)
            memory.Hold(*other.renderingData);
}

DrawMeshData* KeepMesh(const DrawMeshData& mesh, RenderNodeMemory& memory)
{
    // Allocated before anything is held, so that a failure leaves no references behind.
    void* const block = memory.Allocate(sizeof(DrawMeshData));
    if (!block)
        return nullptr;
    HoldMesh(mesh, memory);
    return new (block) DrawMeshData(mesh);
}

void DrawProceduralNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    ApplyRenderNodeProperties(device, node, item.subMesh);
    DrawProcedural(device, *static_cast<const ProceduralDraw*>(node.drawData), channels);
}

void DrawProceduralIndirectNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t)
{
    static const FastPropertyName s_BaseCommand("quarn_BaseCommandID");
    static const FastPropertyName s_DrawArguments("quarn_IndirectDrawArgs");
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    // A copy, because the loop moves its offset on while the node's data must stay as they are for
    // other draws.
    ProceduralIndirectDraw draw = *static_cast<const ProceduralIndirectDraw*>(node.drawData);
    ApplyRenderNodeProperties(device, node, item.subMesh);
    ShaderPropertySheet sheet(kMemTempAlloc);
    sheet.SetBuffer(s_DrawArguments, draw.arguments);
    // One draw for each command, with its number handed to the shader: firstCommand 4 and
    // commandCount 3 give 4, 5 and 6, while the offset grows by one command size each time. A
    // count of 0 draws nothing.
    for (uint32_t i = 0; i < draw.commandCount; ++i)
    {
        sheet.SetInt(s_BaseCommand, int32_t(draw.firstCommand + i));
        device.SetShaderPropertiesCopied(sheet);
        DrawProceduralIndirect(device, draw);
        draw.argumentsOffset += draw.GetCommandSize();
    }
}
