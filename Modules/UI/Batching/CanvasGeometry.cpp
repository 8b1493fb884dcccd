#include "Modules/UI/Batching/CanvasGeometry.h"

#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <array>
#include <cstring>

static ProfilerMarker s_GeometryJob("Canvas.GeometryJob", kProfilerRender);

bool CanWriteSubMesh(const SharedMeshData& mesh, uint32_t subMesh)
{
    constexpr uint32_t kMostVertices = 65535;
    if (subMesh >= mesh.subMeshes.size() || !mesh.vertices.GetData())
        return false;
    const SubMesh& part = mesh.subMeshes[subMesh];
    return part.vertexCount > 0 && part.vertexCount <= kMostVertices && part.indexCount > 0 &&
           uint64_t(part.baseVertex) + part.firstVertex + part.vertexCount <= mesh.vertices.GetVertexCount() &&
           part.indexCount == mesh.GetSubMeshIndices(part).GetCount();
}

namespace
{
/// An attribute of a mesh, or none.
struct Source
{
    Source(const VertexData& vertices, uint32_t channelIndex, uint32_t firstVertex)
        : channel(vertices.GetChannel(channelIndex))
    {
        if (!channel.IsPresent())
            return;
        stride = vertices.GetStreamOfChannel(channelIndex).stride;
        data = vertices.GetData() + vertices.GetChannelOffset(channelIndex) + size_t(firstVertex) * stride;
    }
    bool Has(uint8_t format, uint32_t leastDimension) const
    {
        return data && channel.format == format && channel.dimension >= leastDimension;
    }
    template <class T>
    const T& Get(uint32_t vertex) const
    {
        return *reinterpret_cast<const T*>(data + size_t(vertex) * stride);
    }

    const ChannelInfo& channel;
    const uint8_t* data = nullptr;
    uint32_t stride = 0;
};

/// Where the attribute of a part's first vertex goes.
struct Destination
{
    template <class T>
    T& Get(uint32_t vertex) const
    {
        return *reinterpret_cast<T*>(data + size_t(vertex) * stride);
    }

    uint8_t* data;
    uint32_t stride;
};

void WriteVectors(const Source& source, const Destination& out, uint32_t count, const Matrix4x4f& matrix,
                  const Vector3f& missing)
{
    const bool isThere = source.Has(kVertexFloat, 3);
    for (uint32_t i = 0; i < count; ++i)
        out.Get<Vector3f>(i) = isThere ? matrix.MultiplyVector3(source.Get<Vector3f>(i)) : missing;
}

void WriteTangents(const Source& source, const Destination& out, uint32_t count, const Matrix4x4f& matrix)
{
    WriteVectors(source, out, count, matrix, Vector3f::kXAxis);
    const bool isThere = source.Has(kVertexFloat, 4);
    for (uint32_t i = 0; i < count; ++i)
        out.Get<Vector4f>(i).w = isThere ? source.Get<Vector4f>(i).w : -1;
}

/// Linear values of what a channel can have.
const std::array<float, 256>& GetLinearBytes()
{
    static const std::array<float, 256> s_Values = []
    {
        std::array<float, 256> values;
        for (uint32_t i = 0; i < values.size(); ++i)
            values[i] = GammaToLinearSpace(float(i) / 255);
        return values;
    }();
    return s_Values;
}

void WriteColors(const Source& source, const Destination& out, uint32_t count, const ColorRGBAf& tint,
                 bool convertsColors)
{
    const std::array<float, 256>& linear = GetLinearBytes();
    const auto toFloat = [&](uint8_t value) { return convertsColors ? linear[value] : float(value) / 255; };
    const bool hasBytes = source.Has(kVertexUNorm8, 4), hasFloats = source.Has(kVertexFloat, 4);
    ColorRGBA32 previous(0, 0, 0, 0), tinted = previous; // neighbours mostly have the same
    for (uint32_t i = 0; i < count; ++i)
    {
        ColorRGBA32 own(255, 255, 255, 255);
        if (hasBytes)
            own = source.Get<ColorRGBA32>(i);
        else if (hasFloats)
            own = ColorRGBA32(source.Get<ColorRGBAf>(i));
        if (own != previous)
            tinted = ColorRGBA32(ColorRGBAf(toFloat(own.r) * tint.r, toFloat(own.g) * tint.g, toFloat(own.b) * tint.b,
                                            float(own.a) / 255 * tint.a));
        previous = own;
        out.Get<ColorRGBA32>(i) = tinted;
    }
}

void WriteTexCoords(const Source& source, const Destination& out, uint32_t count, uint32_t dimension)
{
    const uint32_t copied = source.Has(kVertexFloat, 1) ? std::min<uint32_t>(source.channel.dimension, dimension) : 0;
    for (uint32_t i = 0; i < count; ++i)
        for (uint32_t axis = 0; axis < dimension; ++axis)
            (&out.Get<float>(i))[axis] = axis < copied ? (&source.Get<float>(i))[axis] : 0;
}

void WriteVertices(const CanvasGeometryJob& job, const CanvasGeometryInstruction& instruction, uint8_t* vertices)
{
    const VertexData& mesh = instruction.mesh->vertices;
    const SubMesh& part = instruction.mesh->subMeshes[instruction.subMesh];
    const uint32_t first = part.baseVertex + part.firstVertex, count = part.vertexCount;
    for (uint32_t channel = 0; channel < kShaderChannelCount; ++channel)
    {
        const ChannelInfo& format = job.layout.channels[channel];
        if (!format.IsPresent())
            continue;
        const Source source(mesh, channel, first);
        const Destination out = {vertices + format.offset, job.stride};
        if (channel == kChannelPosition)
        {
            const bool isThere = source.Has(kVertexFloat, 3);
            for (uint32_t i = 0; i < count; ++i)
                out.Get<Vector3f>(i) =
                    instruction.toCanvas.MultiplyPoint3(isThere ? source.Get<Vector3f>(i) : Vector3f::kZero);
        }
        else if (channel == kChannelNormal)
            WriteVectors(source, out, count, instruction.toCanvas, -Vector3f::kZAxis);
        else if (channel == kChannelTangent)
            WriteTangents(source, out, count, instruction.toCanvas);
        else if (channel == kChannelColor)
            WriteColors(source, out, count, instruction.color, job.convertsColors);
        else
            WriteTexCoords(source, out, count, format.dimension);
    }
}

/// Parts whose indices lead elsewhere become triangles without an area.
void WriteIndices(const CanvasGeometryInstruction& instruction, uint16_t* indices)
{
    const SubMesh& part = instruction.mesh->subMeshes[instruction.subMesh];
    const bool isSound = instruction.mesh->GetSubMeshIndices(part).Visit(
        [&](const auto* source, size_t count)
        {
            uint32_t largest = 0;
            for (size_t i = 0; i < count; ++i)
            {
                const uint32_t index = source[i] - part.firstVertex;
                largest = std::max(largest, index);
                indices[i] = uint16_t(instruction.firstIndex + index);
            }
            return largest < part.vertexCount;
        });
    if (!isSound)
        std::fill_n(indices, part.indexCount, uint16_t(instruction.firstIndex));
}

void WriteBlock(const CanvasGeometryJob& job, CanvasGeometryJob::Block& block)
{
    for (const CanvasGeometryInstruction& instruction : block.instructions)
    {
        const SubMesh& part = instruction.mesh->subMeshes[instruction.subMesh];
        const size_t vertexOffset = size_t(instruction.vertexPlace) * job.stride;
        const size_t indexOffset = size_t(instruction.indexPlace) * sizeof(uint16_t);
        if (vertexOffset + size_t(part.vertexCount) * job.stride > job.vertexSize ||
            indexOffset + size_t(part.indexCount) * sizeof(uint16_t) > job.indexSize) // the totals were wrong
            continue;
        WriteVertices(job, instruction, static_cast<uint8_t*>(job.vertices) + vertexOffset);
        WriteIndices(instruction, static_cast<uint16_t*>(job.indices) + instruction.indexPlace);
    }
    block.instructions.clear_dealloc();
}
} // namespace

void CanvasGeometryJob::Run(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_GeometryJob);
    auto* const job = static_cast<CanvasGeometryJob*>(static_cast<GeometryJobOutput*>(userData));
    if (job->vertices && job->indices && job->blockCount == 1)
        WriteBlock(*job, job->blocks[0]);
    else if (job->vertices && job->indices)
        ForEachJobBlock(job->blockCount, 1,
                        [job](size_t first, size_t end)
                        {
                            for (size_t i = first; i < end; ++i)
                                WriteBlock(*job, job->blocks[i]);
                        });
    DeleteWithLabel(job, kMemTempJobAlloc);
}
