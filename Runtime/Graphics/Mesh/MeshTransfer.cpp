// A mesh as files hold it.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/CompressedMesh.h"
#include "Runtime/Graphics/Mesh/SubMeshParams.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cstring>

template <class TransferFunction>
void SubMesh::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(firstIndexByte, "firstByte");
    transfer.Transfer(indexCount, "indexCount");
    auto storedTopology = int32_t(topology);
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        uint32_t isTriStrip = 0;
        transfer.Transfer(isTriStrip, "isTriStrip");
        storedTopology = isTriStrip ? kPrimitiveTriangleStrip : kPrimitiveTriangles;
    }
    else
        transfer.Transfer(storedTopology, "topology");
    topology = GfxPrimitiveType(storedTopology);
    transfer.Transfer(baseVertex, "baseVertex");
    transfer.Transfer(firstVertex, "firstVertex");
    transfer.Transfer(vertexCount, "vertexCount");
    transfer.Transfer(localAABB, "localAABB");
}
// Sprites have them, too.
template void SubMesh::Transfer(StreamedBinaryWrite&);
template void SubMesh::Transfer(StreamedBinaryRead&);
template void SubMesh::Transfer(PPtrRemapTransfer&);
template void SubMesh::Transfer(TypeTreeGenerator&);
template void SubMesh::Transfer(SafeBinaryRead&);

template <class TransferFunction>
void MeshBlendShapeChannel::Transfer(TransferFunction& transfer)
{
    core::string text(name.c_str(), kMemTempAlloc);
    transfer.Transfer(text, "name");
    if constexpr (TransferFunction::kIsReading)
        name.Assign(text, kMemGeometry);
    transfer.Transfer(nameHash, "nameHash");
    transfer.Transfer(frameIndex, "frameIndex");
    transfer.Transfer(frameCount, "frameCount");
}

template <class TransferFunction>
void BlendShapeData::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(vertices, "vertices");
    transfer.Transfer(shapes, "shapes");
    transfer.Transfer(channels, "channels");
    transfer.Transfer(fullWeights, "fullWeights");
}

namespace
{
void SwapIndices(SharedMeshData& data)
{
    const uint32_t size = data.GetIndexSize();
    for (uint8_t* index = data.indices.begin(); index + size <= data.indices.end(); index += size)
        std::reverse(index, index + size);
}

/// Vertices of version 5 and before: an array for each channel.
template <class TransferFunction>
void ReadSeparateChannels(Mesh& mesh, TransferFunction& transfer)
{
    dynamic_array<Vector3f> positions(kMemTempAlloc), normals(kMemTempAlloc);
    dynamic_array<Vector2f> texCoords(kMemTempAlloc), secondTexCoords(kMemTempAlloc);
    dynamic_array<Vector4f> tangents(kMemTempAlloc);
    dynamic_array<ColorRGBA32> colors(kMemTempAlloc);
    transfer.Transfer(positions, "m_Vertices");
    transfer.Transfer(texCoords, "m_UV");
    transfer.Transfer(secondTexCoords, "m_UV1");
    transfer.Transfer(tangents, "m_Tangents");
    transfer.Transfer(normals, "m_Normals");
    transfer.Transfer(colors, "m_Colors");

    uint32_t channels = 0;
    const auto forEach = [&](auto function)
    {
        function(kChannelPosition, positions);
        function(kChannelNormal, normals);
        function(kChannelTangent, tangents);
        function(kChannelColor, colors);
        function(kChannelTexCoord0, texCoords);
        function(kChannelTexCoord0 + 1, secondTexCoords);
    };
    forEach([&](uint32_t channel, const auto& values) { channels |= uint32_t(!values.empty()) << channel; });
    mesh.ResizeVertices(uint32_t(positions.size()), channels, channels);
    VertexData& vertices = mesh.UnshareMeshData().vertices;
    forEach(
        [&]<class T>(uint32_t channel, const dynamic_array<T>& values)
        {
            const StrideIterator<T> data = vertices.GetChannelData<T>(channel);
            for (size_t i = 0; i < std::min(values.size(), positions.size()); ++i)
                data[i] = values[i];
        });
}
} // namespace

/// The index buffer and the vertices, either as they are or in few bits.
template <class TransferFunction>
void Mesh::TransferGeometry(TransferFunction& transfer)
{
    constexpr bool kIsReading = TransferFunction::kIsReading;
    SharedMeshData& data = *m_SharedData;
    const bool isCompressed = m_MeshCompression != 0 && !transfer.HasFlag(kTransferWithoutHierarchy);
    auto indexFormat = int32_t(data.indexFormat);
    transfer.Transfer(indexFormat, "m_IndexFormat", kMetaHidden);
    if (kIsReading && isCompressed && transfer.IsVersionSmallerOrEqual(10) && indexFormat > kMeshIndices32)
        indexFormat = kMeshIndices16;
    data.indexFormat = MeshIndexFormat(indexFormat);

    dynamic_array<uint8_t> noIndices(kMemTempAlloc);
    transfer.Transfer(isCompressed ? noIndices : data.indices, "m_IndexBuffer", kMetaHidden);
    dynamic_array<BoneWeights4> bones(kMemTempAlloc);
    if (transfer.IsVersionSmallerOrEqual(8))
        transfer.Transfer(bones, "m_Skin", kMetaHidden);
    const bool hasSeparateChannels = !isCompressed && transfer.IsVersionSmallerOrEqual(5);
    VertexData noVertices;
    if (hasSeparateChannels)
        ReadSeparateChannels(*this, transfer);
    else
        transfer.Transfer(isCompressed ? noVertices : data.vertices, "m_VertexData", kMetaHidden);
    transfer.Align();

    if constexpr (kIsReading)
    {
        if (!isCompressed && transfer.HasFlag(kTransferSwapBytes))
        {
            SwapIndices(data);
            if (!hasSeparateChannels)
                data.vertices.SwapByteOrder();
        }
        if (!isCompressed && transfer.IsVersionSmallerOrEqual(8))
        {
            if (bones.size() == GetVertexCount())
                WriteBoneWeights4(bones.data());
            else if (!bones.empty())
                LogError("Serialized bone weights have unexpected size");
        }
    }
    CompressedMesh compressed;
    if constexpr (TransferFunction::kIsWriting)
        if (isCompressed)
            compressed.Compress(*this, m_MeshCompression);
    transfer.Transfer(compressed, "m_CompressedMesh", kMetaHidden);
    if constexpr (kIsReading)
        if (isCompressed && transfer.DidReadLastField())
            compressed.Decompress(*this);
}

/// Transfers the collision meshes that were made when the game was built.
template <class TransferFunction>
void Mesh::TransferCollisionMeshes(TransferFunction& transfer)
{
    auto options = int32_t(m_CollisionMeshData.GetCookingOptions());
    transfer.Transfer(options, "m_CookingOptions");
    dynamic_array<uint8_t> convex(kMemTempAlloc), triangles(kMemTempAlloc);
    transfer.Transfer(convex, "m_BakedConvexCollisionMesh", kMetaHidden);
    transfer.Transfer(triangles, "m_BakedTriangleCollisionMesh", kMetaHidden);
    if constexpr (TransferFunction::kIsReading)
    {
        m_CollisionMeshData.SetStored(uint32_t(options),
                                      (convex.empty() ? 0u : CollisionMeshData::kNeedsConvexMesh) |
                                          (triangles.empty() ? 0u : CollisionMeshData::kNeedsTriangleMesh));
    }
}

template <class TransferFunction>
void Mesh::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    if constexpr (TransferFunction::kIsRemapping)
        return; // there are no references in it
    transfer.SetVersion(11);
    if constexpr (TransferFunction::kIsReading)
    {
        UnshareMeshData();
        DropSkinCaches();
        m_BlendShapeBuffers.Release();
        m_State |= kVerticesDirty | kIndicesDirty; // it may have had others
    }
    if constexpr (TransferFunction::kIsWriting)
    {
        if (!IsBonesAABBKnown())
            UpdateBonesAABB();
        if (m_MeshCompression > CompressedMesh::kMaxLevel ||
            (m_MeshCompression != 0 && !CompressedMesh::CanCompress(*this)))
            m_MeshCompression = 0;
    }
    SharedMeshData& data = *m_SharedData;
    dynamic_array<SubMesh> written(kMemTempAlloc); // readers refuse what leads out of the indices
    const bool hasIndices = TransferFunction::kIsWriting && !data.indices.empty();
    if (hasIndices)
    {
        written = data.subMeshes;
        CutRangesToIndices(data, written);
    }
    transfer.Transfer(hasIndices ? written : data.subMeshes, "m_SubMeshes", kMetaHidden);
    transfer.Transfer(data.blendShapes, "m_Shapes", kMetaHidden);
    transfer.Transfer(data.bindPoses, "m_BindPose", kMetaHidden);
    transfer.Transfer(m_BoneNameHashes, "m_BoneNameHashes", kMetaHidden);
    transfer.Transfer(m_RootBoneNameHash, "m_RootBoneNameHash", kMetaHidden);
    transfer.Transfer(m_BonesAABB, "m_BonesAABB", kMetaHidden);
    transfer.Transfer(data.variableBoneWeights, "m_VariableBoneCountWeights", kMetaHidden);
    transfer.Transfer(m_MeshCompression, "m_MeshCompression", kMetaHidden);
    transfer.Transfer(m_IsReadable, "m_IsReadable", kMetaHidden);
    transfer.Transfer(m_KeepVertices, "m_KeepVertices", kMetaHidden);
    transfer.Transfer(m_KeepIndices, "m_KeepIndices", kMetaHidden);
    transfer.Align();
    TransferGeometry(transfer);
    transfer.Transfer(m_LocalAABB, "m_LocalAABB", kMetaHidden);
    auto usageFlags = int32_t(m_MeshUsageFlags);
    transfer.Transfer(usageFlags, "m_MeshUsageFlags", kMetaHidden);
    m_MeshUsageFlags = uint32_t(usageFlags);
    TransferCollisionMeshes(transfer);
    transfer.Transfer(m_MeshMetrics[0], "m_MeshMetrics[0]");
    transfer.Transfer(m_MeshMetrics[1], "m_MeshMetrics[1]");
    transfer.Align();
    transfer.Transfer(m_StreamData, "m_StreamData");
    if constexpr (TransferFunction::kIsReading)
    {
        const VertexData& vertices = m_SharedData->vertices;
        const bool mustHaveVertices = m_StreamData.path.empty() && !transfer.HasFlag(kTransferWithoutHierarchy);
        if (!m_SharedData->IsSound() || (mustHaveVertices && vertices.GetDataSize() > 0 && !vertices.GetData()))
            DropDamagedGeometry();
    }
}
IMPLEMENT_OBJECT_TRANSFER(Mesh)
