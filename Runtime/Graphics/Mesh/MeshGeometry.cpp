// The layout of a mesh's vertices, and what follows from its triangles.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Graphics/Mesh/VertexNormals.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

namespace
{
// Arranges the vertex channels of a mesh in streams, resizes and clears its data, and computes
// normals and tangents from its triangles. ResizeVertices() unshares the data, marks it dirty and
// drops what was derived from it. FormatVertices() and RemoveVertexChannels() work in place, so
// their callers must unshare first and report the change. Meshes with bones or blend shapes get an
// order with separate streams, chosen by ChooseChannelOrder(). The normal and tangent code first
// gathers a plain triangle list, then sets the formats, and only then takes pointers into the
// vertex data.
ProfilerMarker s_RecalculateNormals("Mesh.RecalculateNormals", kProfilerOther);

constexpr uint32_t kSurfaceChannels = 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent;
// The mask 0xFF covers eight texture coordinate channels in a row.
constexpr uint32_t kColorChannels = 1 << kChannelColor | 0xFF << kChannelTexCoord0;

/// The channels that skinning and blend shapes write lie in a stream of their own, and so do the bones.
VertexChannelOrder GetSkinnedOrder(uint32_t channels)
{
    // Without colors or texture coordinates their stream is left out, and the bones move up from
    // stream 2 to stream 1.
    const uint32_t colorStream = channels & kColorChannels ? 1 : 0;
    VertexChannelOrder order;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const uint32_t stream = kSurfaceChannels >> i & 1 ? 0 : kColorChannels >> i & 1 ? colorStream : 1 + colorStream;
        // The upper four bits hold the stream and the lower four the channel: channel 3 in stream
        // 1 is 0x13.
        order[i] = uint8_t(stream << 4 | i);
    }
    return order;
}

bool WantsSkinnedOrder(const SharedMeshData& mesh, uint32_t channels)
{
    // Each of the three is enough. The lists and shapes are checked as well because they may be
    // there while the index channel is not.
    return channels >> kChannelBlendIndices & 1 || !mesh.variableBoneWeights.IsEmpty() || !mesh.blendShapes.IsEmpty();
}

/// Whether these channels are all there, in these formats.
bool HasChannels(const VertexData& vertices, uint32_t mask, const VertexAttributeFormats& formats)
{
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (mask >> i & 1 && (!vertices.HasChannel(i) || vertices.GetChannel(i).format != formats.channels[i].format ||
                              vertices.GetChannel(i).dimension != formats.channels[i].dimension))
            return false;
    // Without vertex data the answer is no, even if all formats match.
    return vertices.GetData();
}
} // namespace

// Meshes without bones or blend shapes keep the order they have.
VertexChannelOrder Mesh::ChooseChannelOrder(uint32_t channels) const
{
    return WantsSkinnedOrder(*m_SharedData, channels) ? GetSkinnedOrder(channels)
                                                      : m_SharedData->vertices.GetChannelOrder();
}

void Mesh::WarnIfTooLarge() const
{
    if (m_SharedData->vertices.GetDataSize() >> 32 != 0)
        LogWarningObject(GetInstanceID(), "Mesh '%s' data size is too large (>4GB), the mesh might not work properly",
                         GetName());
}

void Mesh::ResizeVertices(uint32_t vertexCount, uint32_t channels, uint32_t changedFormats,
                          const VertexAttributeFormats& formats)
{
    ResizeVertices(vertexCount, channels, changedFormats, formats, ChooseChannelOrder(channels));
}

// `channels` is the full set wanted afterwards, not just the additions. When nothing differs, the
// call ends before the data is unshared.
void Mesh::ResizeVertices(uint32_t vertexCount, uint32_t channels, uint32_t changedFormats,
                          const VertexAttributeFormats& formats, const VertexChannelOrder& order)
{
    // The old channels and count are read first, since the steps after the resize still compare
    // with them.
    const uint32_t oldChannels = GetAvailableChannels();
    const uint32_t oldCount = GetVertexCount();
    if (vertexCount == oldCount && channels == oldChannels && changedFormats == 0)
        return;
    SharedMeshData& data = UnshareMeshData();
    // With old channels 0111 and new ones 1011, 1000 is added and 0100 removed. Channels with
    // changed formats are passed along with the added ones.
    data.vertices.Resize(vertexCount, (channels & ~oldChannels) | changedFormats, oldChannels & ~channels, order,
                         formats);
    WarnIfTooLarge();
    if (oldChannels & ~channels & 1 << kChannelBlendIndices)
        data.variableBoneWeights.Clear(); // the channel has the same bones, for the device
    if (vertexCount != oldCount)
    {
        if (!data.variableBoneWeights.IsEmpty())
            data.variableBoneWeights.Resize(oldCount, vertexCount);
        // Blend shape entries name vertices by index and would point past the end of a shorter
        // mesh. The buffers were made for the old count, so they go too.
        data.blendShapes.DropVertices(vertexCount);
        m_BlendShapeBuffers.Release();
    }
    DropSkinCaches();
    m_State |= kVerticesDirty;
}

// Adds the channels or brings them to the given formats, and keeps the others. It sets no dirty
// flag.
void Mesh::FormatVertices(uint32_t channels, const VertexAttributeFormats& formats)
{
    const uint32_t all = GetAvailableChannels() | channels;
    // A mesh with bones or blend shapes doesn't stop here even if the formats match, because its
    // channels may still lie in the wrong streams.
    if (HasChannels(m_SharedData->vertices, channels, formats) && !WantsSkinnedOrder(*m_SharedData, all))
        return; // the usual case when scripts write a mesh in each frame
    m_SharedData->vertices.Resize(GetVertexCount(), channels, 0, ChooseChannelOrder(all), formats);
    WarnIfTooLarge();
}

// Leaves variableBoneWeights alone, unlike ResizeVertices(), so that SetBoneWeights() can replace
// the channels right after filling the lists.
void Mesh::RemoveVertexChannels(uint32_t channels)
{
    m_SharedData->vertices.Resize(GetVertexCount(), 0, channels, ChooseChannelOrder(GetAvailableChannels() & ~channels),
                                  kDefaultVertexChannelFormats);
}

// --- The whole mesh ---

void Mesh::Clear(bool keepLayout)
{
    m_State |= kClearing;
    // Remembered for SetChannelsDirty() below, as the layout may be gone by then.
    const uint32_t channels = GetAvailableChannels();
    SharedMeshData& data = UnshareMeshData();
    data.subMeshes.clear();
    // A cleared mesh still has one part, an empty one.
    data.subMeshes.emplace_back();
    m_BlendShapeBuffers.Release();
    data.blendShapes.Clear();
    data.indices.clear_dealloc();
    if (keepLayout)
        ResizeVertices(0, channels);
    else if (GetVertexCount() != 0 || channels != 0)
    {
        VertexData none;
        // The old vertex data ends up in the local object and is freed with it at the end of this
        // block.
        data.vertices.Swap(none);
        data.variableBoneWeights.Clear();
        m_State |= kVerticesDirty;
    }
    DropSkinCaches();
    SetChannelsDirty(channels, kIndicesChanged);
    // The flag is lowered before the users of the mesh are told, so they don't find it in the
    // middle of clearing.
    m_State &= ~kClearing;
    SendToUsers(kOnDidModifyMesh);
}

void Mesh::ClearBlendShapes()
{
    // Must come first, or the shapes would also vanish from other meshes that share the data.
    UnshareMeshData();
    GetWritableBlendShapeData().Clear();
    SendToUsers(kOnDidModifyMesh);
}

BlendShapeData& Mesh::GetWritableBlendShapeData()
{
    // Callers unshare the data first, since the reference goes straight into it. The buffers were
    // made from the old shapes and can't outlive the change.
    m_BlendShapeBuffers.Release();
    m_BonesAABB.clear_dealloc(); // these boxes have room for all shapes
    return m_SharedData->blendShapes;
}

void Mesh::SetSubMeshCount(uint32_t count, bool recalculateBounds)
{
    // Compared before the count changes. Only growth can lead to new bounds, so the box stays when
    // parts are removed.
    const bool grows = count > GetSubMeshCount();
    UnshareMeshData().SetSubMeshCount(count);
    m_CollisionMeshData.MarkDirty();
    if (grows && recalculateBounds)
        RecalculateBounds();
}

// --- Normals and tangents ---

void Mesh::CollectTriangles(dynamic_array<uint32_t>& triangles) const
{
    for (uint32_t i = 0; i < GetSubMeshCount(); ++i)
        ExtractSubMeshTriangles(triangles, i, *m_SharedData, true);
    // Triangles with a corner beyond the last vertex are squeezed out in place, as later code uses
    // the corners as indices unchecked. With 4 vertices, 0 1 2, 2 3 9, 1 2 3 becomes 0 1 2, 1 2 3.
    // The write position never passes the read position, so nothing unread is overwritten.
    uint32_t* end = triangles.begin();
    for (const uint32_t* corner = triangles.begin(); corner + 3 <= triangles.end(); corner += 3)
        if (std::max({corner[0], corner[1], corner[2]}) < GetVertexCount())
            end = std::copy_n(corner, 3, end);
    triangles.erase(end, triangles.end());
}

void Mesh::RecalculateNormals(uint32_t options)
{
    const ProfilerMarker::AutoSample sample(s_RecalculateNormals);
    VertexData& vertices = UnshareMeshData().vertices;
    if (GetVertexCount() != 0)
    {
        VertexAttributeFormats formats = kDefaultVertexChannelFormats;
        // The calculation needs three components. A channel with four keeps them, where the
        // default dimension might cut the last one off.
        for (const uint32_t i : {kChannelPosition, kChannelNormal})
            formats.channels[i].dimension = std::max<uint8_t>(3, vertices.GetChannel(i).dimension);
        FormatVertices(1 << kChannelPosition | 1 << kChannelNormal, formats);
        dynamic_array<uint32_t> triangles(kMemTempAlloc);
        CollectTriangles(triangles);
        // The pointers are taken only now because FormatVertices() may have moved the data.
        CalculateVertexNormals(std::as_const(vertices).GetChannelData<Vector3f>(kChannelPosition), triangles.data(),
                               GetVertexCount(), triangles.size() / 3,
                               vertices.GetChannelData<Vector3f>(kChannelNormal));
    }
    SetChannelsDirty(1 << kChannelNormal, kSameIndices, options);
}

void Mesh::RecalculateTangents(uint32_t options)
{
    VertexData& vertices = UnshareMeshData().vertices;
    dynamic_array<uint32_t> triangles(kMemTempAlloc);
    CollectTriangles(triangles);
    // Tangents follow the direction of the texture across triangles, so normals, the first texture
    // coordinates and at least one triangle are needed. Otherwise each vertex gets the same
    // tangent along x.
    if (vertices.HasChannel(kChannelNormal) && vertices.HasChannel(kChannelTexCoord0) && !triangles.empty())
    {
        VertexAttributeFormats formats = kDefaultVertexChannelFormats;
        // Takes the larger of the default and present dimensions, so the inputs have enough
        // components and lose none.
        for (const uint32_t i : {kChannelPosition, kChannelNormal, kChannelTexCoord0})
            formats.channels[i].dimension =
                std::max(formats.channels[i].dimension, uint8_t(vertices.GetChannel(i).dimension));
        FormatVertices(1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent | 1 << kChannelTexCoord0,
                       formats);
        const VertexData& source = vertices;
        CalculateVertexTangents(source.GetChannelData<Vector3f>(kChannelPosition),
                                source.GetChannelData<Vector3f>(kChannelNormal),
                                source.GetChannelData<Vector2f>(kChannelTexCoord0), triangles.data(), GetVertexCount(),
                                triangles.size() / 3, vertices.GetChannelData<Vector4f>(kChannelTangent));
    }
    else
    {
        FormatVertices(1 << kChannelTangent);
        const auto tangents = vertices.GetChannelData<Vector4f>(kChannelTangent);
        for (uint32_t i = 0; i < GetVertexCount(); ++i)
            tangents[i] = Vector4f(1, 0, 0, 1);
    }
    SetChannelsDirty(1 << kChannelTangent, kSameIndices, options);
}

// --- Questions ---

bool Mesh::GetTriangle(uint32_t triangle, uint32_t (&vertices)[3]) const
{
    // Triangles are numbered across all parts. With parts of 10 and 5 triangles, number 12 passes
    // the first and becomes number 2 of the second.
    for (uint32_t i = 0; i < GetSubMeshCount(); ++i)
    {
        const uint32_t count = GetTrianglesCount(i);
        if (triangle >= count)
        {
            triangle -= count;
            continue;
        }
        const SubMesh& subMesh = m_SharedData->subMeshes[i];
        const MeshIndices indices = m_SharedData->GetSubMeshIndices(subMesh);
        if (subMesh.topology == kPrimitiveTriangleStrip)
        {
            // Strips are unrolled into a full list at each call, so asking for many triangles one
            // by one costs far more here than for other topologies.
            dynamic_array<uint32_t> triangles(kMemTempAlloc);
            ExtractSubMeshTriangles(triangles, i, *m_SharedData, false);
            std::copy_n(&triangles[triangle * 3], 3, vertices);
        }
        else
        {
            // A quad gives two triangles that share its first corner. Triangle 5 is the second
            // half of quad 2 and takes the indices at 8, 10 and 11, while triangle 4 takes those
            // at 8, 9 and 10.
            const bool isQuad = subMesh.topology == kPrimitiveQuads;
            const uint32_t first = isQuad ? triangle / 2 * 4 : triangle * 3;
            const uint32_t half = isQuad ? triangle % 2 : 0;
            vertices[0] = indices[first];
            vertices[1] = indices[first + 1 + half];
            vertices[2] = indices[first + 2 + half];
        }
        // The stored indices count from the base vertex of the part, the result from the start of
        // the mesh.
        for (uint32_t& vertex : vertices)
            vertex += subMesh.baseVertex;
        return true;
    }
    // The number lies past the last triangle, and the output was not written.
    return false;
}

// The base vertex counts too: index 5 in a part with base 10 needs at least 16 vertices. A mesh
// without indices fits any count.
bool Mesh::IndicesFitVertexCount(uint32_t vertexCount) const
{
    return std::ranges::all_of(m_SharedData->subMeshes,
                               [&](const SubMesh& subMesh)
                               {
                                   return m_SharedData->GetSubMeshIndices(subMesh).Visit(
                                       [&](auto* first, size_t count)
                                       {
                                           return std::all_of(first, first + count,
                                                              [&](uint32_t index)
                                                              { return index + subMesh.baseVertex < vertexCount; });
                                       });
                               });
}

bool Mesh::ValidateSubMeshIndices() const
{
    // Parts must lie in ascending order without overlap, though gaps are fine. With 2-byte
    // indices, a part of 6 at byte 0 ends at 12, so the next may start at 12 or 16 but not at 10.
    // The 64-bit type keeps the product from overflowing.
    uint64_t end = 0;
    for (const SubMesh& subMesh : m_SharedData->subMeshes)
    {
        if (subMesh.firstIndexByte < end)
            return false;
        end = subMesh.firstIndexByte + uint64_t(subMesh.indexCount) * m_SharedData->GetIndexSize();
        if (end > m_SharedData->indices.size())
            return false;
    }
    return true;
}

void Mesh::ExtractChannelToArray(uint32_t channel, VertexAttributeFormat format, uint32_t dimension, void* out) const
{
    m_SharedData->ExtractChannelToArray(channel, format, dimension, out);
}
