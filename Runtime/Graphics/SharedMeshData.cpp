#include "Runtime/Graphics/SharedMeshData.h"

#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

SharedMeshData::SharedMeshData(MemLabelId label)
    : SharedObject(label)
    , indices(label)
    , subMeshes(label)
    , bindPoses(label)
    , variableBoneWeights(label)
    , blendShapes(label)
    , m_OneBoneWeights(label)
    , m_TwoBoneWeights(label)
    , m_FourBoneWeights(label)
{
}

SharedMeshData::SharedMeshData(const SharedMeshData& source, MemLabelId label, bool copyVertices, bool copyIndices)
    : SharedObject(label)
    , vertices(source.vertices, copyVertices)
    , indices(label)
    , indexFormat(source.indexFormat)
    , subMeshes(source.subMeshes, label)
    , bindPoses(source.bindPoses, label)
    , variableBoneWeights(source.variableBoneWeights, label)
    , blendShapes(source.blendShapes, label)
    , m_OneBoneWeights(label)
    , m_TwoBoneWeights(label)
    , m_FourBoneWeights(label)
{
    if (copyIndices)
        indices = source.indices;
}

MeshIndices SharedMeshData::GetSubMeshIndices(const SubMesh& subMesh) const
{
    if (subMesh.firstIndexByte >= indices.size())
        return {};
    const size_t available = (indices.size() - subMesh.firstIndexByte) / GetIndexSize();
    return {indices.data() + subMesh.firstIndexByte, std::min<size_t>(subMesh.indexCount, available), indexFormat};
}

bool SharedMeshData::IsSound() const
{
    const uint32_t vertexCount = vertices.GetVertexCount();
    const auto isSoundSubMesh = [&](const SubMesh& subMesh)
    {
        const uint64_t end = subMesh.firstIndexByte + uint64_t(subMesh.indexCount) * GetIndexSize();
        return subMesh.topology <= kPrimitivePoints && subMesh.firstIndexByte % GetIndexSize() == 0 &&
               (indices.empty() || end <= indices.size());
    };
    return !vertices.IsDamaged() && (indexFormat == kMeshIndices16 || indexFormat == kMeshIndices32) &&
           std::ranges::all_of(subMeshes, isSoundSubMesh) && variableBoneWeights.IsSound(vertexCount) &&
           blendShapes.IsSound(vertexCount);
}

void SharedMeshData::ExtractChannelToArray(uint32_t channel, VertexAttributeFormat format, uint32_t dimension,
                                           void* out) const
{
    const uint32_t count = vertices.GetVertexCount();
    VertexDataLayout layout;
    layout.InitSingleChannelLayout(count, channel, {format, uint8_t(dimension)});
    auto* bytes = static_cast<uint8_t*>(out);
    if (vertices.HasChannel(channel) && vertices.GetData())
        CopyVertexChannel(count, {vertices, vertices.GetData(), channel}, {layout, bytes, channel});
    else
        memset(bytes, 0, layout.GetDataSize());
}

// --- Bone weights ---

void SharedMeshData::ClearBoneWeightCaches()
{
    m_OneBoneWeights.clear_dealloc();
    m_TwoBoneWeights.clear_dealloc();
    m_FourBoneWeights.clear_dealloc();
}

/// The weights are used in place when the vertices hold just that.
const BoneWeights4* SharedMeshData::GetFourBoneWeights() const
{
    const ChannelInfo& weights = vertices.GetChannel(kChannelBlendWeight);
    const ChannelInfo& bones = vertices.GetChannel(kChannelBlendIndices);
    const StreamInfo& stream = vertices.GetStreamOfChannel(kChannelBlendIndices);
    constexpr uint32_t kBothChannels = 1 << kChannelBlendWeight | 1 << kChannelBlendIndices;
    if (stream.channelMask == kBothChannels && weights == ChannelInfo{bones.stream, 0, kVertexFloat, 4} &&
        bones == ChannelInfo{bones.stream, 16, kVertexUInt32, 4})
        return reinterpret_cast<const BoneWeights4*>(vertices.GetData() + stream.offset);
    if (!m_FourBoneWeights.empty())
        return m_FourBoneWeights.data();

    const uint32_t count = vertices.GetVertexCount();
    m_FourBoneWeights.resize(count);
    VertexDataLayout layout;
    layout.SetLayout(count, kBothChannels, 0, layout.GetChannelOrder(), kDefaultVertexChannelFormats);
    auto* out = reinterpret_cast<uint8_t*>(m_FourBoneWeights.data());
    CopyVertexChannel(count, {vertices, vertices.GetData(), kChannelBlendIndices}, {layout, out, kChannelBlendIndices});
    if (weights.IsPresent())
        CopyVertexChannel(count, {vertices, vertices.GetData(), kChannelBlendWeight},
                          {layout, out, kChannelBlendWeight});
    else
        for (BoneWeights4& vertex : m_FourBoneWeights)
            vertex.weight[0] = 1;
    return m_FourBoneWeights.data();
}

const void* SharedMeshData::GetBoneWeights(uint32_t bonesPerVertex, size_t& size) const
{
    const uint32_t count = vertices.GetVertexCount();
    size = 0;
    if (bonesPerVertex == kVariableBoneCount)
    {
        size = variableBoneWeights.GetWords().size() * sizeof(uint32_t);
        return size ? variableBoneWeights.GetWords().data() : nullptr;
    }
    if (!HasBoneWeights() || (variableBoneWeights.IsEmpty() && !vertices.GetData()))
        return nullptr;

    /// Makes them from the variable weights, or else vertex by vertex from four.
    const auto build = [&](auto& cache, auto convert) -> const void*
    {
        size = count * sizeof(cache[0]);
        if (!cache.empty())
            return cache.data();
        cache.resize(count);
        if (variableBoneWeights.IsEmpty())
            std::transform(GetFourBoneWeights(), GetFourBoneWeights() + count, cache.data(), convert);
        else
            variableBoneWeights.ConvertTo(cache.data(), count);
        return cache.data();
    };
    const ChannelInfo& weights = vertices.GetChannel(kChannelBlendWeight);
    const ChannelInfo& bones = vertices.GetChannel(kChannelBlendIndices);
    const StreamInfo& stream = vertices.GetStreamOfChannel(kChannelBlendIndices);
    switch (bonesPerVertex)
    {
    case 1:
        if (variableBoneWeights.IsEmpty() && bones == ChannelInfo{bones.stream, 0, kVertexUInt32, 1} &&
            stream.channelMask == 1 << kChannelBlendIndices)
        {
            size = count * sizeof(uint32_t);
            return vertices.GetData() + stream.offset;
        }
        return build(m_OneBoneWeights, [](const BoneWeights4& four) { return uint32_t(four.boneIndex[0]); });
    case 2:
        if (variableBoneWeights.IsEmpty() && weights == ChannelInfo{bones.stream, 0, kVertexFloat, 2} &&
            bones == ChannelInfo{bones.stream, 8, kVertexUInt32, 2} && stream.stride == sizeof(BoneWeights2))
        {
            size = count * sizeof(BoneWeights2);
            return vertices.GetData() + stream.offset;
        }
        return build(m_TwoBoneWeights,
                     [](const BoneWeights4& four)
                     {
                         const float sum = four.weight[0] + four.weight[1];
                         const float scale = sum != 0 ? 1 / sum : 0;
                         return BoneWeights2{{four.weight[0] * scale, four.weight[1] * scale},
                                             {four.boneIndex[0], four.boneIndex[1]}};
                     });
    case 4:
        if (!variableBoneWeights.IsEmpty())
            return build(m_FourBoneWeights, std::identity());
        size = count * sizeof(BoneWeights4);
        return GetFourBoneWeights();
    default:
        LogError("Unknown bonesPerVertex in GetBoneWeights()");
        return nullptr;
    }
}

// --- Sub-meshes ---

void SharedMeshData::SetSubMeshCount(uint32_t count)
{
    if (count < subMeshes.size())
    {
        // Sub-meshes that stay may share indices with those that go, and scripts may have set any first index.
        size_t end = count == 0 ? 0 : subMeshes[count].firstIndexByte;
        for (uint32_t i = 0; i < count; ++i)
            end = std::max(end, subMeshes[i].firstIndexByte + size_t(subMeshes[i].indexCount) * GetIndexSize());
        if (end < indices.size())
            indices.resize(end);
    }
    SubMesh added;
    added.firstIndexByte = uint32_t(indices.size());
    subMeshes.resize(count, added);
}

template <class Index>
static std::pair<uint32_t, uint32_t> FindLeastAndGreatest(const Index* indices, size_t count)
{
    Index least = indices[0], greatest = indices[0];
    for (size_t i = 1; i < count; ++i)
    {
        least = std::min(least, indices[i]);
        greatest = std::max(greatest, indices[i]);
    }
    return {least, greatest};
}

uint32_t SharedMeshData::RecalculateSubMeshVertexRange(uint32_t index)
{
    SubMesh& subMesh = subMeshes[index];
    const MeshIndices range = GetSubMeshIndices(subMesh);
    if (range.GetCount() == 0)
        return subMesh.baseVertex = subMesh.firstVertex = subMesh.vertexCount = 0;
    range.Visit(
        [&](auto* first, size_t count)
        {
            const auto [least, greatest] = FindLeastAndGreatest(first, count);
            subMesh.firstVertex = least;
            subMesh.vertexCount = greatest - least + 1;
        });
    return subMesh.vertexCount;
}

void SharedMeshData::IncludeIndices(size_t firstByte, size_t size)
{
    const size_t indexSize = GetIndexSize(), end = std::min(firstByte + size, indices.size());
    for (SubMesh& subMesh : subMeshes)
    {
        const size_t first = std::max<size_t>(firstByte / indexSize * indexSize, subMesh.firstIndexByte);
        const size_t last = std::min(end, subMesh.firstIndexByte + subMesh.indexCount * indexSize);
        if (first + indexSize > last)
            continue;
        MeshIndices(indices.data() + first, (last - first) / indexSize, indexFormat)
            .Visit(
                [&](auto* values, size_t count)
                {
                    const auto [least, greatest] = FindLeastAndGreatest(values, count);
                    const uint32_t oldEnd = subMesh.firstVertex + subMesh.vertexCount;
                    if (least >= subMesh.firstVertex && greatest < oldEnd)
                        return;
                    const bool isNew = subMesh.vertexCount == 0;
                    subMesh.firstVertex = isNew ? least : std::min(least, subMesh.firstVertex);
                    subMesh.vertexCount = std::max(greatest + 1, isNew ? 0 : oldEnd) - subMesh.firstVertex;
                });
    }
}

void SharedMeshData::RecalculateSubMeshBounds(uint32_t index, int32_t meshID)
{
    SubMesh& subMesh = subMeshes[index];
    subMesh.localAABB = AABB::kZero;
    const MeshIndices range = GetSubMeshIndices(subMesh);
    if (range.GetCount() == 0 || !vertices.GetData())
        return;
    const ChannelInfo& position = vertices.GetChannel(kChannelPosition);
    if (position.format != kVertexFloat || position.dimension < 3)
        return LogWarningObject(meshID,
                                "Can't recalculate bounds of a sub-mesh that does not have Float3 position format");
    const auto positions = vertices.GetChannelData<Vector3f>(kChannelPosition);
    MinMaxAABB box;
    range.Visit(
        [&](auto* first, size_t count)
        {
            for (size_t i = 0; i < count; ++i)
                if (const uint32_t vertex = first[i] + subMesh.baseVertex; vertex < vertices.GetVertexCount())
                    box.Encapsulate(positions[vertex]);
        });
    subMesh.localAABB = box.ToAABB();
}
