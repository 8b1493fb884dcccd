// Forms that a mesh can take.

#include "Runtime/Core/CRC32.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshBufferWrapper.h"

#include <algorithm>

namespace
{
/// Vertices that move no farther stay where they are.
constexpr float kLeastSqrDistance = 1e-10F;

/// Adds the vertices that move to the last frame.
void BuildFrame(BlendShapeData& data, std::span<const Vector3f> vertices, std::span<const Vector3f> normals,
                std::span<const Vector3f> tangents)
{
    // Goes to the newest frame, so the caller must have appended one already. The reference stays
    // valid in the loop because only the vertex list grows there, not the list of frames.
    MeshBlendShape& frame = data.shapes.back();
    frame = {uint32_t(data.vertices.size())};
    const auto moves = [](const Vector3f& delta) { return SqrMagnitude(delta) > kLeastSqrDistance; };
    for (uint32_t i = 0; i < vertices.size(); ++i)
    {
        // An array that was not given has a null data pointer and counts as zero deltas, which
        // leaves its flag in the frame false.
        const BlendShapeVertex vertex = {i, vertices[i], normals.data() ? normals[i] : Vector3f::kZero,
                                         tangents.data() ? tangents[i] : Vector3f::kZero};
        frame.hasNormals |= moves(vertex.normal);
        frame.hasTangents |= moves(vertex.tangent);
        // One moving attribute is enough to keep a vertex, so one whose normal alone turns is
        // stored too. The squared length is compared: a delta of 0.0001 gives 1e-8 and stays, one
        // of 0.000005 gives 2.5e-11 and is dropped.
        if (moves(vertex.vertex) || moves(vertex.normal) || moves(vertex.tangent))
            data.vertices.push_back(vertex);
    }
    // All frames share one vertex list, and each owns a run of it. If the list held 40 entries
    // before and 52 now, this frame starts at 40 and has 12.
    frame.vertexCount = uint32_t(data.vertices.size()) - frame.firstVertex;
}

/// Arrays that are not given always fit.
bool HaveSize(size_t count, std::span<const Vector3f> vertices, std::span<const Vector3f> normals,
              std::span<const Vector3f> tangents)
{
    // A null pointer marks an array as not given. The vertex deltas have no such way out and must
    // match the count.
    return vertices.size() == count && (!normals.data() || normals.size() == count) &&
           (!tangents.data() || tangents.size() == count);
}
} // namespace

// On failure this returns null and sets the exception. The result points into the array of frames,
// so don't keep it while frames are added.
const MeshBlendShape* Mesh::FindBlendShapeFrame(int32_t shape, int32_t frame, ScriptingExceptionPtr* exception) const
{
    // The cast turns a negative shape into a huge number, so one comparison covers both ends. The
    // frames of a channel lie side by side: with frameIndex 5, frame 2 is shapes[7].
    const BlendShapeData& data = m_SharedData->blendShapes;
    if (uint32_t(shape) >= data.channels.size())
        *exception = CreateArgumentException("Blend shape index out of range.");
    else if (frame < 0 || frame >= data.channels[shape].frameCount)
        *exception = CreateArgumentException("Blend shape frame index out of range.");
    else
        return &data.shapes[data.channels[shape].frameIndex + frame];
    return nullptr;
}

// Expands the stored run of moved vertices into full arrays with one entry per mesh vertex. Both
// checks come before the first write, so the output is untouched on failure.
void Mesh::GetBlendShapeFrameVertices(int32_t shape, int32_t frame, std::span<Vector3f> vertices,
                                      std::span<Vector3f> normals, std::span<Vector3f> tangents,
                                      ScriptingExceptionPtr* exception) const
{
    const MeshBlendShape* found = FindBlendShapeFrame(shape, frame, exception);
    if (!found)
        return;
    if (!HaveSize(GetVertexCount(), vertices, normals, tangents))
    {
        *exception =
            CreateArgumentException("GetBlendShapeFrameVertices() output arrays size must match mesh vertex count");
        return;
    }
    // Vertices that don't move have no entry, so their zeros must come from here.
    for (const std::span<Vector3f> values : {vertices, normals, tangents})
        std::ranges::fill(values, Vector3f::kZero);
    const BlendShapeVertex* const first = m_SharedData->blendShapes.vertices.begin() + found->firstVertex;
    for (const BlendShapeVertex* moved = first; moved < first + found->vertexCount; ++moved)
    {
        vertices[moved->index] = moved->vertex;
        if (normals.data())
            normals[moved->index] = moved->normal;
        if (tangents.data())
            tangents[moved->index] = moved->tangent;
    }
}

// Adds a frame to a new channel or to the last one. Earlier channels can't grow, because their
// frames must stay side by side in the shared list. Everything is checked before the mesh changes.
void Mesh::AddBlendShapeFrame(core::string_ref name, float weight, std::span<const Vector3f> vertices,
                              std::span<const Vector3f> normals, std::span<const Vector3f> tangents,
                              ScriptingExceptionPtr* exception)
{
    const BlendShapeData& old = m_SharedData->blendShapes;
    const int32_t existing = old.FindChannelByName(name);
    const bool isNew = existing < 0;
    // Weights must strictly rise within a channel: after a frame at 50, another at 50 is refused
    // and one at 100 is taken. This may only be called when the channel exists, since it indexes
    // with `existing`.
    const auto isHeavier = [&]
    {
        const MeshBlendShapeChannel& last = old.channels[existing];
        return last.frameCount == 0 || old.fullWeights[last.frameIndex + last.frameCount - 1] < weight;
    };
    if (!HaveSize(GetVertexCount(), vertices, normals, tangents))
        *exception = CreateArgumentException("AddBlendShape() input arrays size must match mesh vertex count");
    else if (!isNew && existing != int32_t(old.channels.size()) - 1)
        *exception = CreateArgumentException("Blend shape name already exists");
    else if (!isNew && !isHeavier())
        *exception = CreateArgumentException("Blend shape frame weight must be greater than previous frame weight");
    // An exception that was already set on entry also ends the call here.
    if (*exception)
        return;

    // Must be read before the frame is added, as the list is never empty afterwards.
    const bool isFirst = old.IsEmpty();
    // Unsharing comes first, because GetWritableBlendShapeData() returns whatever data the mesh
    // holds at that moment.
    SharedMeshData& shared = UnshareMeshData();
    BlendShapeData& data = GetWritableBlendShapeData();
    data.packedWords.clear_dealloc();
    if (isNew)
    {
        MeshBlendShapeChannel& channel = data.channels.emplace_back();
        channel.name.Assign(name, kMemGeometry);
        channel.nameHash = CRC32End(CRC32Update(CRC32Begin(), name.data(), name.size()));
        // This is the index of the frame appended just below, so it has to be taken before that.
        channel.frameIndex = int32_t(data.shapes.size());
    }
    ++data.channels.back().frameCount;
    // Frames and full weights grow together, so one index serves both lists.
    data.shapes.emplace_back();
    data.fullWeights.push_back(weight);
    BuildFrame(data, vertices, normals, tangents);
    if (!isFirst)
        return;

    // From now on, positions, normals and tangents are written again for each pose.
    const VertexDataLayout layout = shared.vertices;
    // Only surface channels that the mesh already has are asked for, so none is added. As the mesh
    // now has blend shapes, FormatVertices() puts them in a stream of their own.
    constexpr uint32_t kSurface = 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent;
    FormatVertices(GetAvailableChannels() & kSurface);
    if (!shared.vertices.HasSameChannels(layout))
        m_State |= kVerticesDirty;
    ConvertToDeviceVertexFormats();
}

// An empty set of shapes and a layout that yields no buffer end in the same exception.
GraphicsBuffer* Mesh::GetBlendShapeBuffer(int32_t layout, ScriptingExceptionPtr* exception)
{
    BlendShapeData& data = m_SharedData->blendShapes;
    if (!data.IsEmpty())
        if (SharedMeshRenderingData* buffer = m_BlendShapeBuffers.Get(data, uint32_t(layout), GetVertexCount()))
            return WrapBuffer(*buffer, 0);
    *exception = CreateArgumentException("Can not access blend shape buffer on %s", GetName());
    return nullptr;
}

// Uses layout 0 and reports nothing on failure, so callers must be ready for null.
GfxBuffer* Mesh::GetBlendShapeGfxBuffer()
{
    const SharedMeshRenderingData* buffer = m_BlendShapeBuffers.Get(m_SharedData->blendShapes, 0, GetVertexCount());
    return buffer ? buffer->vertexBuffers[0] : nullptr;
}
