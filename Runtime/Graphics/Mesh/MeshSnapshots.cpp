// Geometry and buffers that scripts hold apart from the mesh.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshBufferWrapper.h"
#include "Runtime/Graphics/Mesh/SubMeshParams.h"

void Mesh::ApplyMeshData(SharedMeshData& data, uint32_t options, ScriptingExceptionPtr* exception)
{
    if (!(options & kMeshEditSkipIndexChecks) &&
        (*exception = CheckIndexValues(data.GetIndices(), data.vertices.GetVertexCount())))
        return;
    data.IncludeIndices(0, data.indices.size());
    SetSharedMeshData(data);
    SetChannelsDirty(GetAvailableChannels(), kIndicesChanged, options);
}

GraphicsBuffer* WrapBuffer(SharedMeshRenderingData& data, int32_t stream)
{
    data.AddRef(); // the wrapper's
    void* memory = AllocateWithLabel(sizeof(GraphicsBuffer), alignof(GraphicsBuffer), kMemUtility);
    return new (memory) GraphicsBuffer(GraphicsBuffer::WrapMeshBuffer(data, stream));
}

GraphicsBuffer* Mesh::GetGraphicsBuffer(int32_t stream, ScriptingExceptionPtr* exception)
{
    if (stream >= int32_t(SharedMeshRenderingData::kMaxStreams) || stream < -1)
    {
        *exception = CreateArgumentException("Invalid buffer index %i for Mesh '%s'", stream, GetName());
        return nullptr;
    }
    CreateMesh();
    const GfxBuffer* buffer = stream < 0 ? m_RenderingData->indexBuffer : m_RenderingData->vertexBuffers[stream];
    if (buffer)
        return WrapBuffer(*m_RenderingData, stream);
    *exception = stream < 0 ? CreateArgumentException("Mesh '%s' index buffer is null", GetName())
                            : CreateArgumentException("Mesh '%s' vertex buffer #%i is null", GetName(), stream);
    return nullptr;
}
