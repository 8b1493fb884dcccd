#include "Runtime/Graphics/InstancedDraws.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"

// Provisional: the instances are drawn one by one. Shaders learn where each is, but none of its other properties.

void DrawInstancedRenderNodes(GfxDevice& device, const InstancingLayout&, const RenderNodeQueue& queue,
                              const RenderBatch& batch, uint32_t channels, PrepareInstancedDraw prepare)
{
    for (uint32_t i = 0; i < batch.count; ++i)
    {
        const RenderNode& node = queue.GetNode(batch.items[i].node);
        const auto& mesh = *static_cast<const DrawMeshData*>(node.drawData);
        const DrawBuffersRange range = prepare(device, mesh, batch.items[i].subMesh);
        device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
        DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
    }
}

void DrawMeshInstancedFromPropertyArrays(GfxDevice& device, const RenderNode& node, const DrawMeshData& mesh,
                                         uint32_t subMesh, uint32_t channels)
{
    static const FastPropertyName s_ObjectToWorld("quarn_ObjectToWorldArray");
    uint32_t count = 0;
    const void* places = node.properties ? node.properties->Find(s_ObjectToWorld, kShaderPropMatrix, count) : nullptr;
    const DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, subMesh);
    for (uint32_t i = 0; places && i < count; ++i)
    {
        device.SetWorldMatrixAndType(static_cast<const Matrix4x4f*>(places)[i], node.transformType, &node);
        DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
    }
}
