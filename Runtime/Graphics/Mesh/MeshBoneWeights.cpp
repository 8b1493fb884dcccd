// The bones that move a mesh.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshBufferWrapper.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace
{
// Stores the bone weights of a mesh in the form that suits the largest number of bones at a
// vertex, and derives lists, boxes and buffers from them. Up to four bones lie in the blend
// channels of the vertex data. Longer lists lie in variableBoneWeights, with a four-bone copy in
// the channels, so readers look at variableBoneWeights first. The derived lists, boxes and largest
// index are built when first asked for and kept until a change drops them. The setters unshare the
// data before they write, and report the changed channels at the end.
ProfilerMarker s_CalcBoneBounds("Mesh.CalcBoneBounds", kProfilerRender);

/// Calls the function with the vertex and the bone wherever a bone has a share.
template <class Function>
void ForEachInfluence(const SharedMeshData& data, Function function)
{
    // With neither form of weights present, the function is never called.
    const uint32_t vertexCount = data.vertices.GetVertexCount();
    if (!data.variableBoneWeights.IsEmpty())
    {
        // The array starts with offsets into itself, one per vertex and one more for the end. With
        // two vertices and the words 3, 8, 10 in front, vertex 0 owns words 3 to 7 and vertex 1
        // owns words 8 and 9. The low 16 bits of such a word are the bone.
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

uint32_t Mesh::GetBonesPerVertex() const
{
    // This has to come first: the channels then hold a copy with four bones, and their dimension
    // would hide the longer lists.
    if (!m_SharedData->variableBoneWeights.IsEmpty())
        return SharedMeshData::kVariableBoneCount;
    // Three bones are reported as four, other dimensions as they are.
    const uint32_t dimension = m_SharedData->vertices.GetChannel(kChannelBlendIndices).dimension;
    return dimension == 3 ? 4 : dimension;
}

// --- Setting them ---

/// Their stream holds nothing else.
void Mesh::WriteBoneStream(const void* weights, size_t size)
{
    // The layout must be set with FormatVertices() beforehand, and `size` must cover the whole
    // stream in exactly that layout. One 32-bit index for each of 100 vertices makes 400 bytes.
    // Without vertex data nothing is written.
    VertexData& vertices = m_SharedData->vertices;
    if (vertices.GetData())
        memcpy(vertices.GetData() + vertices.GetStreamOfChannel(kChannelBlendIndices).offset, weights, size);
}

// Expects one record per vertex and data that is already unshared, since it writes in place.
// Announcing the change is left to the caller.
void Mesh::WriteBoneWeights4(const BoneWeights4* weights)
{
    FormatVertices(kBlendChannels);
    WriteBoneStream(weights, GetVertexCount() * sizeof(*weights));
}

// Takes one record per vertex, or a count of 0 to remove the weights. A wrong count is refused
// before anything changes.
bool Mesh::SetBoneWeights4(const BoneWeights4* weights, size_t vertexCount)
{
    if (vertexCount != 0 && vertexCount != GetVertexCount())
    {
        LogError("Mesh.boneWeights is out of bounds. The supplied array needs to be the same size as the Mesh.vertices "
                 "array.");
        return false;
    }
    // Old lists would win over the new channels in every reader that checks them first, so they go
    // in both cases below.
    UnshareMeshData().variableBoneWeights.Clear();
    if (vertexCount == 0)
    {
        RemoveVertexChannels(kBlendChannels);
        SetChannelsDirty(kBlendChannels, kSameIndices);
        return true;
    }
    WriteBoneWeights4(weights);
    SetChannelsDirty(kBlendChannels, kSameIndices);
    return true;
}

/// Logs an error for vertices without bones, and when all vertices together don't have `weightCount` weights.
static bool AreComplete(const uint8_t* bonesPerVertex, size_t vertexCount, size_t weightCount)
{
    // Only the first vertex without bones is reported. Passing this check also means that the
    // largest count in SetBoneWeights() is at least 1.
    const uint8_t* const end = bonesPerVertex + vertexCount;
    if (const uint8_t* none = std::find(bonesPerVertex, end, 0); none != end)
    {
        LogError("Mesh.SetBoneWeights() failed: Vertex %d has zero weights.", int(none - bonesPerVertex));
        return false;
    }
    // The counts 1, 4 and 2 call for exactly 7 weights. The start value makes the sum run in
    // size_t, not in the narrow type of the elements.
    const size_t expected = std::accumulate(bonesPerVertex, end, size_t(0));
    if (expected != weightCount)
    {
        LogError("Mesh.SetBoneWeights() failed: Expected %zu bone weights (sum of the elements in bonesPerVertex) but "
                 "got %zu.",
                 expected, weightCount);
        return false;
    }
    return true;
}

// The weights of all vertices follow each other without gaps: with the counts 1 and 3, vertex 1
// owns weights[1] to weights[3]. All checks come before the data is unshared, so a refused call
// changes nothing.
bool Mesh::SetBoneWeights(const uint8_t* bonesPerVertex, size_t vertexCount, const BoneWeight1* weights,
                          size_t weightCount)
{
    if (vertexCount == 0)
        return SetBoneWeights4(nullptr, 0);
    if (vertexCount != GetVertexCount())
    {
        LogError("Mesh.SetBoneWeights() failed: The size of the bonesPerVertex argument must match the size of "
                 "Mesh.vertices (%d) or zero but was %d.",
                 int(GetVertexCount()), int(vertexCount));
        return false;
    }
    if (!AreComplete(bonesPerVertex, vertexCount, weightCount))
        return false;

    SharedMeshData& data = UnshareMeshData();
    VertexAttributeFormats formats = kDefaultVertexChannelFormats;
    // Changes the local table only, so it must run before the FormatVertices() call that is to use
    // it.
    const auto setFormats = [&](VertexAttributeFormat weight, VertexAttributeFormat index, uint8_t dimension)
    {
        formats.channels[kChannelBlendWeight] = {weight, dimension};
        formats.channels[kChannelBlendIndices] = {index, dimension};
    };
    // The argument only picks the record type, whose layout must agree with `formats`. This moves
    // the captured `weights` pointer forward, so it can run just once per call.
    const auto writeFixed = [&]<class Weights>(Weights)
    {
        data.variableBoneWeights.Clear();
        FormatVertices(kBlendChannels, formats);
        dynamic_array<Weights> records(vertexCount, kMemTempAlloc);
        // The step adds the count of the vertex just done and then moves to the next one. With the
        // counts 2 and 1, `weights` advances by 2, and vertex 1 finds its weight at weights[0].
        for (size_t vertex = 0; vertex < vertexCount; weights += bonesPerVertex[vertex++])
            for (uint32_t i = 0; i < bonesPerVertex[vertex]; ++i)
            {
                records[vertex].weight[i] = weights[i].weight;
                records[vertex].boneIndex[i] = weights[i].boneIndex;
            }
        WriteBoneStream(records.data(), vertexCount * sizeof(Weights));
    };
    // The vertex with the most bones decides for the whole mesh. Three bones take the form with
    // four, which uses the default formats.
    const uint8_t most = *std::max_element(bonesPerVertex, bonesPerVertex + vertexCount);
    if (most == 1)
    {
        // A single bone needs no weight, so that channel is removed and the weights passed in are
        // not kept.
        data.variableBoneWeights.Clear();
        RemoveVertexChannels(1 << kChannelBlendWeight);
        setFormats(kVertexFloat, kVertexUInt32, 1);
        FormatVertices(1 << kChannelBlendIndices, formats);
        dynamic_array<int32_t> bones(vertexCount, kMemTempAlloc);
        // Each vertex has exactly one bone here, so there are as many weights as vertices and both
        // arrays run in step.
        std::transform(weights, weights + vertexCount, bones.begin(),
                       [](const BoneWeight1& bone) { return bone.boneIndex; });
        WriteBoneStream(bones.data(), vertexCount * sizeof(int32_t));
    }
    else if (most == 2)
    {
        setFormats(kVertexFloat, kVertexUInt32, 2);
        writeFixed(BoneWeights2());
    }
    else if (most <= 4)
        writeFixed(BoneWeights4());
    else if (data.variableBoneWeights.Set(bonesPerVertex, weights, uint32_t(vertexCount)))
    {
        RemoveVertexChannels(kBlendChannels); // floats can't become UNorm16
        // The channels get four bones per vertex with 16-bit weights and indices, while
        // variableBoneWeights keeps the longer lists.
        setFormats(kVertexUNorm16, kVertexUInt16, 4);
        FormatVertices(kBlendChannels, formats);
        // The record type must match the formats set above, because the stream is filled by a
        // plain copy of bytes.
        dynamic_array<QuantizedBoneWeights4> records(vertexCount, kMemTempAlloc);
        data.variableBoneWeights.ConvertTo(records.data(), uint32_t(vertexCount));
        WriteBoneStream(records.data(), vertexCount * sizeof(QuantizedBoneWeights4));
    }
    SetChannelsDirty(kBlendChannels, kSameIndices);
    return true;
}

// The bone boxes are measured through the bind poses, so they must be built again. The largest
// bone index depends on the weights alone and stays.
void Mesh::SetBindposes(const Matrix4x4f* bindPoses, size_t count)
{
    UnshareMeshData().bindPoses.assign(bindPoses, bindPoses + count);
    m_BonesAABB.clear_dealloc();
    ReportChange();
}

void Mesh::SetBoneNameHashes(const dynamic_array<uint32_t>& bones, uint32_t rootBone)
{
    m_BoneNameHashes = bones;
    m_RootBoneNameHash = rootBone;
}

// --- What follows from them ---

void Mesh::DropSkinCaches()
{
    m_BonesAABB.clear_dealloc();
    // -1 stands for not known yet, and makes GetMaxBoneIndex() search again.
    m_MaxBoneIndex = -1;
    m_BonesPerVertex.clear_dealloc();
    m_AllBoneWeights.clear_dealloc();
    // While other meshes hold the same data, its caches are left for them.
    if (m_SharedData->IsOnlyReference())
        m_SharedData->ClearBoneWeightCaches();
    m_BoneWeightBuffers.Release();
}

// Fills both lists at once from whichever form the mesh has. Without weights in either form the
// lists stay as they are.
void Mesh::BuildBoneWeight1Lists()
{
    if (!m_SharedData->variableBoneWeights.IsEmpty())
        return m_SharedData->variableBoneWeights.ConvertTo(m_BonesPerVertex, m_AllBoneWeights, GetVertexCount());
    const auto* weights = m_SharedData->GetBoneWeights<BoneWeights4>();
    if (!weights)
        return;
    m_BonesPerVertex.resize(GetVertexCount());
    m_AllBoneWeights.clear();
    for (uint32_t vertex = 0; vertex < GetVertexCount(); ++vertex)
    {
        const BoneWeights4& four = weights[vertex];
        // The weights are scaled to add up to 1, and slots without a positive weight are left out.
        // 0.5, 0.25, 0, 0 becomes 2/3 and 1/3 with a count of 2. The division is only reached with
        // a positive weight, so the sum can't be zero there.
        float sum = 0;
        for (const float weight : four.weight)
            sum += std::max(weight, 0.0F);
        for (int i = 0; i < 4; ++i)
            if (four.weight[i] > 0)
            {
                m_AllBoneWeights.push_back({four.weight[i] / sum, four.boneIndex[i]});
                ++m_BonesPerVertex[vertex];
            }
    }
}

// An empty list counts as not built, so a mesh without weights tries again at each call. The
// reference shows the cached list itself, which DropSkinCaches() empties.
const dynamic_array<uint8_t>& Mesh::GetBonesPerVertexArray()
{
    if (m_BonesPerVertex.empty())
        BuildBoneWeight1Lists();
    return m_BonesPerVertex;
}

const dynamic_array<BoneWeight1>& Mesh::GetAllBoneWeightsArray()
{
    if (m_AllBoneWeights.empty())
        BuildBoneWeight1Lists();
    return m_AllBoneWeights;
}

// Returns the dimension of the index channel, the marker for variable lists, or 0 if there is no
// stream that can serve as a bone buffer.
uint32_t Mesh::GetBoneWeightBufferLayout() const
{
    if (!m_SharedData->variableBoneWeights.IsEmpty())
        return SharedMeshData::kVariableBoneCount;
    const VertexData& vertices = m_SharedData->vertices;
    const ChannelInfo& bones = vertices.GetChannel(kChannelBlendIndices);
    if (!bones.IsPresent())
        return 0;
    // The stream may hold blend channels only. If positions share it, for example, an error is
    // logged and the result is 0.
    if ((vertices.GetStream(bones.stream).channelMask & ~kBlendChannels) == 0)
        return bones.dimension;
    LogError("Invalid data in stream %i on Mesh: '%s', Bone Weigths and Indices can not be mixed with other data",
             bones.stream, GetName());
    return 0;
}

GraphicsBuffer* Mesh::GetBoneWeightBuffer(int32_t bonesPerVertex, ScriptingExceptionPtr* exception)
{
    // Numbers from scripts are mapped to stored forms: -2 becomes 0, 3 becomes 4, and 5 or more
    // becomes the variable form. 1, 2 and 4 stay.
    const uint32_t form = bonesPerVertex < 1    ? 0
                          : bonesPerVertex == 3 ? 4
                          : bonesPerVertex > 4  ? SharedMeshData::kVariableBoneCount
                                                : uint32_t(bonesPerVertex);
    if (SharedMeshRenderingData* buffer = m_BoneWeightBuffers.Get(*m_SharedData, form))
        return WrapBuffer(*buffer, 0);
    *exception =
        CreateArgumentException("Bone Weight buffer for %i bones per vertex on %s is null", bonesPerVertex, GetName());
    return nullptr;
}

// Takes the form itself, without the mapping done for scripts, and returns null in place of an
// exception.
GfxBuffer* Mesh::GetBoneWeightGfxBuffer(uint32_t bonesPerVertex)
{
    const SharedMeshRenderingData* buffer = m_BoneWeightBuffers.Get(*m_SharedData, bonesPerVertex);
    return buffer ? buffer->vertexBuffers[0] : nullptr;
}

// The result is cached. A mesh without weights gives 0, the same as one that uses only bone 0.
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
                // All four slots are looked at, even those with zero weight, so a negative index
                // in an unused slot counts too.
                if (bone < 0)
                    return m_MaxBoneIndex = kHasNegativeBoneIndex;
                m_MaxBoneIndex = std::max(m_MaxBoneIndex, bone);
            }
    return m_MaxBoneIndex;
}

const dynamic_array<MinMaxAABB>& Mesh::GetBonesAABB()
{
    if (!IsBonesAABBKnown())
        UpdateBonesAABB();
    return m_BonesAABB;
}

void Mesh::UpdateBonesAABB()
{
    const ProfilerMarker::AutoSample sample(s_CalcBoneBounds);
    const SharedMeshData& data = *m_SharedData;
    m_BonesAABB.clear();
    const int32_t maxBone = GetMaxBoneIndex();
    // This check lets the loop at the end index both the boxes and the bind poses without a test
    // of its own. On failure the list of boxes stays empty.
    if (maxBone < 0 || size_t(maxBone) >= data.bindPoses.size())
        return LogErrorObject(GetInstanceID(), "Bone index is not within the number of bones.");
    m_BonesAABB.resize(data.bindPoses.size());
    if (!data.HasBoneWeights())
        return;

    // Between which points blend shapes may move each vertex.
    dynamic_array<Vector3f> positions(kMemTempAlloc), low(kMemTempAlloc), high(kMemTempAlloc);
    positions.resize_uninitialized(GetVertexCount());
    ExtractVertexArray(positions.data());
    low = positions;
    high = positions;
    // Goes through the moved vertices of all frames, adding each delta alone to the resting
    // position. At x = 1, deltas of 2 and -0.5 give a low of 0.5 and a high of 3.
    for (const BlendShapeVertex& moved : data.blendShapes.vertices)
    {
        const Vector3f place = positions[moved.index] + moved.vertex;
        low[moved.index] = Min(low[moved.index], place);
        high[moved.index] = Max(high[moved.index], place);
    }
    ForEachInfluence(data,
                     [&](uint32_t vertex, uint32_t bone)
                     {
                         // The bind pose takes a point from the space of the mesh to that of the
                         // bone, so each box is relative to its own bone.
                         m_BonesAABB[bone].Encapsulate(data.bindPoses[bone].MultiplyPoint3(low[vertex]));
                         m_BonesAABB[bone].Encapsulate(data.bindPoses[bone].MultiplyPoint3(high[vertex]));
                     });
}
