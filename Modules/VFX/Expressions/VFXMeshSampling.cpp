/*
 * Reads indices and vertex attributes from a mesh's shared data in memory, and finds the device's
 * buffers behind buffer values. A caller asks for a channel's stride, offset and packed info,
 * works out a word position from the first two, and hands the position and the info to the fetch
 * functions. Missing data travels as kNoMeshData, which the next call in the chain turns away, so
 * no checks are needed in between. For buffers, the kind stored with the value decides between a
 * held buffer, one of a mesh and one of a skinned mesh renderer.
 */
#include "Modules/VFX/Expressions/VFXMeshSampling.h"

#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/ColorSpace.h"

#include <algorithm>
#include <cstring>

// --- Indices ---

uint32_t VFXMeshGetIndexFormat(const Mesh* mesh)
{
    return mesh && mesh->CanAccess() ? uint32_t(mesh->GetIndexFormat()) : kNoMeshData;
}

uint32_t VFXMeshGetIndexCount(const Mesh* mesh)
{
    return mesh ? mesh->GetTotalIndexCount() : 0;
}

uint32_t VFXMeshGetIndex(const Mesh* mesh, uint32_t position, uint32_t indexFormat)
{
    // An unreadable mesh has kNoMeshData as its format. That is above kMeshIndices32, so this test
    // ends such a lookup too.
    if (!mesh || indexFormat > kMeshIndices32)
        return kNoMeshData;
    const dynamic_array<uint8_t>& bytes = mesh->GetSharedMeshData().indices;
    const size_t size = indexFormat == kMeshIndices16 ? sizeof(uint16_t) : sizeof(uint32_t);
    // The division drops an incomplete index at the end: 10 bytes hold two 32-bit indices, so
    // position 2 is already outside.
    if (position >= bytes.size() / size)
        return kNoMeshData;
    // Starts at 0 because a 16-bit index fills only two of the four bytes.
    uint32_t index = 0;
    std::memcpy(&index, bytes.data() + position * size, size);
    return index;
}

// --- Vertices ---

static const ChannelInfo* FindChannel(const Mesh* mesh, uint32_t channel)
{
    const bool isThere = mesh && mesh->CanAccess() && channel < kShaderChannelCount &&
                         mesh->GetSharedMeshData().vertices.HasChannel(channel);
    return isThere ? &mesh->GetSharedMeshData().vertices.GetChannel(channel) : nullptr;
}

uint32_t VFXMeshGetVertexCount(const Mesh* mesh)
{
    return mesh ? mesh->GetVertexCount() : 0;
}

uint32_t VFXMeshGetVertexStride(const Mesh* mesh, uint32_t channel)
{
    return FindChannel(mesh, channel) ? mesh->GetSharedMeshData().vertices.GetStreamOfChannel(channel).stride / 4
                                      : kNoMeshData;
}

uint32_t VFXMeshGetChannelOffset(const Mesh* mesh, uint32_t channel)
{
    const ChannelInfo* const info = FindChannel(mesh, channel);
    return info ? info->offset / 4 : kNoMeshData;
}

uint32_t VFXMeshGetChannelInfo(const Mesh* mesh, uint32_t channel)
{
    const ChannelInfo* const info = FindChannel(mesh, channel);
    // Stream 1, dimension 3 and format 0 give 0x010300. kNoMeshData unpacks to stream 255, which
    // VFXMeshFetchVector4 rejects.
    return info ? uint32_t(info->stream) << 16 | uint32_t(info->dimension) << 8 | info->format : kNoMeshData;
}

Vector4f VFXMeshFetchVector4(const Mesh* mesh, uint32_t wordPosition, uint32_t channelInfo)
{
    Vector4f result = Vector4f::kZero;
    const uint32_t stream = VFXMeshChannelInfoGetStream(channelInfo);
    if (!mesh || !mesh->CanAccess() || stream >= VertexData::kMaxStreams)
        return result;
    const VertexData& vertices = mesh->GetSharedMeshData().vertices;
    const auto format = VertexAttributeFormat(channelInfo & 0xFF);
    // More than four components would be written past the end of `result`.
    const auto dimension = uint8_t(std::min(channelInfo >> 8 & 0xFF, 4U));
    const StreamInfo& info = vertices.GetStream(stream);
    // 64 bits keep a huge position from wrapping: 0x40000000 * 4 would be 0 in 32 bits and pass
    // the test below. With a stride of 32 and 100 vertices, three floats at word 797 end at byte
    // 3200 and are read; at word 798 they are not.
    const uint64_t offset = uint64_t(wordPosition) * 4, end = offset + dimension * GetVertexFormatSize(format);
    if (!vertices.GetData() || end == offset || end > uint64_t(info.stride) * vertices.GetVertexCount())
        return result;
    const uint8_t* const source = vertices.GetData() + info.offset + offset;
    if (format == kVertexFloat)
        std::memcpy(&result.x, source, dimension * sizeof(float));
    else
        ConvertVertexAttributes(1, {source, info.stride, format, dimension},
                                {reinterpret_cast<uint8_t*>(&result), sizeof(result), kVertexFloat, dimension}, 0);
    return result;
}

Vector4f VFXMeshFetchColor(const Mesh* mesh, uint32_t wordPosition, uint32_t channelInfo)
{
    const Vector4f color = VFXMeshFetchVector4(mesh, wordPosition, channelInfo);
    return Vector4f(SignedGammaToLinearSpace(color.x), SignedGammaToLinearSpace(color.y),
                    SignedGammaToLinearSpace(color.z), color.w);
}

// --- The device's buffers ---

/// Drops the caller's reference.
static GfxBufferID TakeBufferID(GraphicsBuffer* buffer)
{
    // Read before the release, which may destroy the buffer.
    const GfxBufferID id = GetBufferID(buffer);
    if (buffer)
        buffer->Release();
    return id;
}

static GfxBufferID GetMeshBufferID(const Mesh* mesh, uint32_t kind)
{
    if (!mesh || !mesh->CanAccess())
        return kNoGfxBufferID;
    const SharedMeshRenderingData& buffers = mesh->GetSharedMeshRenderingData();
    if (kind == VFXValueContainer::kMeshIndices)
        return GetBufferID(buffers.indexBuffer);
    // A kind below the first stream wraps to a huge number here, so the range test below turns it
    // away as well.
    const uint32_t stream = kind - VFXValueContainer::kFirstMeshVertexStream;
    return stream < SharedMeshRenderingData::kMaxStreams ? GetBufferID(buffers.vertexBuffers[stream]) : kNoGfxBufferID;
}

GfxBufferID GetVFXBufferSourceHandle(const VFXValueContainer& values, uint32_t valueIndex)
{
    const uint32_t* const words = values.GetWords(valueIndex);
    const uint32_t kind = words[2];
    if (kind == VFXValueContainer::kHeldBuffer)
        return values.GetGraphicsBuffer(valueIndex).GetBufferID();
    Object* const object = Object::IDToPointerThreadSafe(int32_t(words[0]));
    if (kind != VFXValueContainer::kSkinnedVertices && kind != VFXValueContainer::kPreviousSkinnedVertices)
        return GetMeshBufferID(dynamic_object_cast<Mesh>(object), kind);

    auto* const renderer = dynamic_object_cast<SkinnedMeshRenderer>(object);
    if (!renderer)
        return kNoGfxBufferID;
    renderer->SkinForReaders(); // particles may show a mesh whose renderer isn't visible itself
    // The getters hand over a reference, which TakeBufferID gives back once it has the ID.
    const GfxBufferID moved =
        TakeBufferID(kind == VFXValueContainer::kPreviousSkinnedVertices ? renderer->GetPreviousVertexBuffer()
                                                                         : renderer->GetVertexBuffer());
    // Without a buffer of its own, the renderer is shown by the first stream of its mesh,
    // whichever of the two kinds was asked for.
    if (moved != kNoGfxBufferID)
        return moved;
    Object* const mesh = Object::IDToPointerThreadSafe(renderer->GetMesh().GetInstanceID());
    return GetMeshBufferID(dynamic_object_cast<Mesh>(mesh), VFXValueContainer::kFirstMeshVertexStream);
}
