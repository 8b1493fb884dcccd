// Vertices as scripts set them.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/VertexAttributes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <array>
#include <cstring>

namespace
{
ProfilerMarker s_SetVertexBufferParams("Mesh.SetVertexBufferParams", kProfilerOther);
ProfilerMarker s_SetVertexBufferData("Mesh.SetVertexBufferData", kProfilerOther);

// Indexed by channel number, so the order has to follow that of the kChannel constants. The error
// messages use these names.
constexpr const char* kScriptNames[kShaderChannelCount] = {
    "vertices", "normals", "tangents", "colors", "uv",  "uv2",           "uv3",
    "uv4",      "uv5",     "uv6",      "uv7",    "uv8", "blend weights", "blend indices"};

template <class T>
void CopyChannel(VertexData& vertices, uint32_t channel, const T* values, size_t count)
{
    // Copies sizeof(T) bytes to each vertex without looking at the channel's format. The channel
    // must therefore have been given the layout of T before, which is why callers run
    // FormatVertices first.
    const StrideIterator<T> data = vertices.GetChannelData<T>(channel);
    for (size_t i = 0; i < count; ++i)
        memcpy(&data[i], &values[i], sizeof(T));
}
} // namespace

// Replaces one channel for all vertices at once. The order matters: unshare, so that other users
// of the data don't see the change, then give the channel its format, copy, and mark it as
// changed.
template <class T>
void Mesh::SetChannel(uint32_t channel, const T* values, size_t count, VertexAttributeFormats::Attribute attribute,
                      uint32_t options)
{
    VertexData& vertices = UnshareMeshData().vertices;
    const uint32_t mask = 1 << channel;
    // No values means that the channel goes away; this is no error, and the count isn't compared.
    if (!values || count == 0)
    {
        RemoveVertexChannels(mask);
        return SetChannelsDirty(mask, kSameIndices, options);
    }
    if (count != GetVertexCount())
        return LogError(
            "Mesh.%s is out of bounds. The supplied array needs to be the same size as the Mesh.vertices array.",
            kScriptNames[channel]);
    // The mask limits the new format to this channel, so the defaults for the others in `formats`
    // are only there to fill the structure.
    VertexAttributeFormats formats = kDefaultVertexChannelFormats;
    formats.channels[channel] = attribute;
    FormatVertices(mask, formats);
    CopyChannel(vertices, channel, values, count);
    SetChannelsDirty(mask, kSameIndices, options);
}

// The one setter here that takes its vertex count from the array it is given; SetChannel instead
// demands that the count already matches.
void Mesh::SetVertices(const Vector3f* positions, size_t count, uint32_t options)
{
    constexpr uint32_t kPosition = 1 << kChannelPosition;
    const uint32_t oldCount = GetVertexCount();
    if (count > UINT32_MAX)
        return;
    const auto newCount = uint32_t(count);
    // Only shrinking can leave indices without a vertex. With 100 vertices and an index of 60, an
    // array of 50 is refused and the mesh stays as it was.
    if (newCount < oldCount && !IndicesFitVertexCount(newCount))
        return LogError("Mesh.vertices is too small. The supplied vertex array has less vertices than are referenced "
                        "by the triangles array.");
    VertexData& vertices = UnshareMeshData().vertices;
    const uint32_t others = GetAvailableChannels() & ~kPosition;
    ResizeVertices(newCount, GetAvailableChannels() | kPosition);
    // The caller brings positions only, so the other channels of added vertices need values.
    // Growing from 4 to 6 gives defaults to vertices 4 and 5 and leaves the first four alone.
    if (oldCount != 0 && newCount > oldCount)
        vertices.InitChannelsToDefault(oldCount, newCount - oldCount, others);
    FormatVertices(kPosition);
    CopyChannel(vertices, kChannelPosition, positions, count);
    SetChannelsDirty(kPosition, kSameIndices, options);
    // With an unchanged count the bounds stay as they are, even if the positions moved; the caller
    // then has to recalculate them.
    if (!(options & kMeshEditKeepBounds) && newCount != oldCount)
        RecalculateBounds(options);
}

void Mesh::SetNormals(const Vector3f* normals, size_t count, uint32_t options)
{
    SetChannel(kChannelNormal, normals, count, {kVertexFloat, 3}, options);
}

void Mesh::SetTangents(const Vector4f* tangents, size_t count, uint32_t options)
{
    SetChannel(kChannelTangent, tangents, count, {kVertexFloat, 4}, options);
}

void Mesh::SetColors(const ColorRGBAf* colors, size_t count, uint32_t options)
{
    SetChannel(kChannelColor, colors, count, {kVertexFloat, 4}, options);
}

void Mesh::SetColors32(const ColorRGBA32* colors, size_t count, uint32_t options)
{
    SetChannel(kChannelColor, colors, count, {kVertexUNorm8, 4}, options);
}

void Mesh::SetUv(int32_t set, const float* coordinates, int32_t dimension, size_t count, uint32_t options)
{
    if (set < 0 || set > 7 || dimension < 1 || dimension > 4)
        return;
    // The array type carries the dimension into SetChannel, whose copy goes by the size of its
    // type: three coordinates make 12 bytes per vertex. `coordinates` therefore has to be tightly
    // packed, and `count` means vertices, not floats.
    const auto setAs = [&]<size_t kDimension>(std::array<float, kDimension>)
    {
        SetChannel(kChannelTexCoord0 + set, reinterpret_cast<const std::array<float, kDimension>*>(coordinates), count,
                   {kVertexFloat, uint8_t(kDimension)}, options);
    };
    if (dimension == 1)
        setAs(std::array<float, 1>());
    else if (dimension == 2)
        setAs(std::array<float, 2>());
    else if (dimension == 3)
        setAs(std::array<float, 3>());
    else
        setAs(std::array<float, 4>());
}

void Mesh::SetVertexData(const void* source, size_t elementSize, size_t count, size_t firstElement, uint32_t stream,
                         uint32_t options)
{
    const ProfilerMarker::AutoSample sample(s_SetVertexBufferData);
    if (stream >= VertexDataLayout::kMaxStreams)
        return LogErrorObject(GetInstanceID(), "Invalid stream index in SetVertexData");
    const VertexData& layout = m_SharedData->vertices;
    // Without vertex data nothing is available, so any copy of more than 0 bytes is refused below.
    const size_t available = layout.GetData() ? size_t(layout.GetStream(stream).stride) * GetVertexCount() : 0;
    size_t size, offset, end;
    // Each step is checked for overflow, since a product that wrapped around could look small
    // enough to pass the comparison with `available`.
    if (__builtin_mul_overflow(elementSize, count, &size) ||
        __builtin_mul_overflow(elementSize, firstElement, &offset) || __builtin_add_overflow(size, offset, &end) ||
        end > available)
        return LogErrorObject(GetInstanceID(),
                              "SetVertexData() with out-of-bounds arguments; would need to copy %zu bytes at offset "
                              "%zu into a %zu byte buffer",
                              elementSize * count, elementSize * firstElement, available);
    // Fetched anew, because unsharing can replace the data that `layout` refers to. It comes after
    // the checks, so a refused call makes no copy.
    VertexData& vertices = UnshareMeshData().vertices;
    memcpy(vertices.GetData() + vertices.GetStream(stream).offset + offset, source, size);
    // Marks all channels of the stream, even if the bytes written touch only some of them.
    SetChannelsDirty(vertices.GetStream(stream).channelMask, kSameIndices, options);
}

void Mesh::SetVertexBufferParams(uint32_t vertexCount, const VertexAttributeDescriptor* attributes,
                                 size_t attributeCount, ScriptingExceptionPtr* exception)
{
    const ProfilerMarker::AutoSample sample(s_SetVertexBufferParams);
    VertexBufferParams params;
    // The vertices are resized only if the whole description was accepted; otherwise the mesh
    // keeps its layout, and `exception` is there for the builder to report through.
    if (BuildVertexLayoutFromAttributes(attributes, attributeCount, vertexCount, params, exception))
        ResizeVertices(vertexCount, params.channels, params.channels, params.formats, params.order);
}

void Mesh::PrintErrorCantAccessChannel(uint32_t channel) const
{
    LogError("Not allowed to access %s on mesh '%s' (isReadable is false; Read/Write must be enabled in import "
             "settings)",
             kScriptNames[channel], GetName());
}
