// The bones that move a mesh.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

namespace
{
/// Calls the function with the vertex and the bone wherever a bone has a share.
template <class Function>
void ForEachInfluence(const SharedMeshData& data, Function function)
{
    const uint32_t vertexCount = data.vertices.GetVertexCount();
    if (!data.variableBoneWeights.IsEmpty())
    {
        const uint32_t* words = data.variableBoneWeights.GetWords().data();
        for (uint32_t vertex = 0; vertex < vertexCount; ++vertex)
            for (uint32_t i = words[vertex]; i < words[vertex + 1]; ++i)
                function(vertex, words[i] & 0xFFFF);
    }
    else if (const auto* weights = data.GetBoneWeights<BoneWeights4>())
        for (uint32_t vertex = 0; vertex < vertexCount; ++vertex)
            for (int i = 0; i < 4; ++i)
                if (weights[vertex].weight[i] > 0)
                    function(vertex, uint32_t(weights[vertex].boneIndex[i]));
}
} // namespace

int32_t Mesh::GetMaxBoneIndex()
{
    if (m_MaxBoneIndex != -1)
        return m_MaxBoneIndex;
    m_MaxBoneIndex = 0;
    if (!m_SharedData->variableBoneWeights.IsEmpty())
        m_MaxBoneIndex = int32_t(m_SharedData->variableBoneWeights.GetMaxBoneIndex());
    else if (const auto* weights = m_SharedData->GetBoneWeights<BoneWeights4>())
        for (const BoneWeights4* vertex = weights; vertex < weights + GetVertexCount(); ++vertex)
            for (const int32_t bone : vertex->boneIndex)
            {
                if (bone < 0)
                    return m_MaxBoneIndex = kHasNegativeBoneIndex;
                m_MaxBoneIndex = std::max(m_MaxBoneIndex, bone);
            }
    return m_MaxBoneIndex;
}

const dynamic_array<MinMaxAABB>& Mesh::GetBonesAABB()
{
    if (m_BonesAABB.size() != m_SharedData->bindPoses.size())
        UpdateBonesAABB();
    return m_BonesAABB;
}

void Mesh::UpdateBonesAABB()
{
    const SharedMeshData& data = *m_SharedData;
    m_BonesAABB.clear();
    const int32_t maxBone = GetMaxBoneIndex();
    if (maxBone < 0 || size_t(maxBone) >= data.bindPoses.size())
        return LogErrorObject(GetInstanceID(), "Bone index is not within the number of bones.");
    m_BonesAABB.resize(data.bindPoses.size());

    // Between which points blend shapes may move each vertex.
    dynamic_array<Vector3f> positions(kMemTempAlloc), low(kMemTempAlloc), high(kMemTempAlloc);
    positions.resize_uninitialized(GetVertexCount());
    ExtractVertexArray(positions.data());
    low = positions;
    high = positions;
    for (const BlendShapeVertex& moved : data.blendShapes.vertices)
    {
        const Vector3f place = positions[moved.index] + moved.vertex;
        low[moved.index] = Min(low[moved.index], place);
        high[moved.index] = Max(high[moved.index], place);
    }
    ForEachInfluence(data,
                     [&](uint32_t vertex, uint32_t bone)
                     {
                         m_BonesAABB[bone].Encapsulate(data.bindPoses[bone].MultiplyPoint3(low[vertex]));
                         m_BonesAABB[bone].Encapsulate(data.bindPoses[bone].MultiplyPoint3(high[vertex]));
                     });
}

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
    m_MaxBoneIndex = -1;
    if (m_SharedData->IsOnlyReference())
        m_SharedData->ClearBoneWeightCaches();
    m_BoneWeightBuffers.Release();
}
