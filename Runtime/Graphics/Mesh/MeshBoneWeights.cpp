// The bones that move a mesh.

#include "Runtime/Graphics/Mesh.h"

#include <cstring>

void Mesh::SetBindposes(const Matrix4x4f* bindPoses, size_t count)
{
    UnshareMeshData().bindPoses.assign(bindPoses, bindPoses + count);
    ReportChange();
}

void Mesh::WriteBoneWeights4(const BoneWeights4* weights)
{
    FormatVertices(1 << kChannelBlendWeight | 1 << kChannelBlendIndices);
    VertexData& vertices = m_SharedData->vertices;
    if (vertices.GetData())
        memcpy(vertices.GetData() + vertices.GetStreamOfChannel(kChannelBlendWeight).offset, weights,
               GetVertexCount() * sizeof(*weights));
}

void Mesh::DropSkinCaches()
{
    m_BonesAABB.clear_dealloc();
    if (m_SharedData->IsOnlyReference())
        m_SharedData->ClearBoneWeightCaches();
    m_BoneWeightBuffers.Release();
}
