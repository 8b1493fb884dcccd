#include "Runtime/Graphics/BatchRendering.h"

#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GeometryBatch.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace
{
ProfilerMarker s_DrawStatic("Batch.DrawStatic", kProfilerRender);
ProfilerMarker s_DrawDynamic("Batch.DrawDynamic", kProfilerRender);
ProfilerMarker s_ProcessGeometryJob("Batch.ProcessGeometryJob", kProfilerRender);

// The most vertices of one mesh. Larger meshes are quicker on their own.
constexpr uint32_t kMostMeshVertices = 300;
constexpr uint32_t kMostMeshChannelValues = 900; // vertices times channels
constexpr uint32_t kMostMeshIndices = 31999;
// The most vertices of a batch.
constexpr uint32_t kMostDynamicVertices = 65535;
constexpr uint32_t kMostDynamicIndices = 32000;
constexpr uint32_t kMostStaticIndices = 0x60000;

/// An item of the batch, with what is asked for again and again.
struct Part
{
    const RenderItem* item;
    const RenderNode* node;
    const DrawMeshData* mesh;
    const SubMesh* subMesh;
};

Part GetPart(const RenderNodeQueue& queue, const RenderItem& item)
{
    const RenderNode& node = queue.GetNode(item.node);
    const auto* mesh = static_cast<const DrawMeshData*>(node.drawData);
    const auto& subMeshes = mesh->geometry->subMeshes;
    return {&item, &node, mesh, &subMeshes[std::min<size_t>(item.subMesh, subMeshes.size() - 1)]};
}

/// Shaders read texture coordinates without gaps.
uint32_t FillTexCoords(uint32_t channels)
{
    const uint32_t texCoords = channels >> kChannelTexCoord0 & 0xFF;
    return channels | ((1U << std::bit_width(texCoords)) - 1) << kChannelTexCoord0;
}

// --- Static batches ---

bool CanJoinStaticBatch(const Part& first, const Part& next, uint32_t channels)
{
    const uint32_t differences =
        first.mesh->geometry->vertices.GetChannelMask() ^ next.mesh->geometry->vertices.GetChannelMask();
    // Clones of a batch have its mesh, but a place of their own.
    return next.node->staticBatchSubMeshCount > 0 && next.node->meshID == first.node->meshID &&
           next.node->worldMatrix == first.node->worldMatrix && next.subMesh->topology == first.subMesh->topology &&
           next.mesh->streamCount == first.mesh->streamCount && (differences & channels) == 0;
}

void DrawStaticBatch(GfxDevice& device, const dynamic_array<Part>& parts, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_DrawStatic);
    const DrawMeshData& mesh = *parts[0].mesh;
    const uint32_t indexSize = mesh.geometry->GetIndexSize();
    const bool isTessellated = IsTessellationActive(device);
    dynamic_array<DrawBuffersRange> ranges(kMemTempAlloc);
    for (const Part& part : parts)
    {
        const DrawBuffersRange next = GetDrawRange(*part.subMesh, isTessellated);
        DrawBuffersRange* last = ranges.empty() ? nullptr : &ranges.back();
        const bool isList = next.topology == kPrimitiveTriangles || next.topology == kPrimitiveQuads;
        const bool follows = last && isList && last->topology == next.topology && last->baseVertex == next.baseVertex &&
                             last->firstIndexByte + last->indexCount * indexSize == next.firstIndexByte;
        if (!follows)
        {
            ranges.push_back(next);
            continue;
        }
        const uint32_t end = std::max(last->firstVertex + last->vertexCount, next.firstVertex + next.vertexCount);
        last->indexCount += next.indexCount;
        last->firstVertex = std::min(last->firstVertex, next.firstVertex);
        last->vertexCount = end - last->firstVertex;
    }
    device.SetWorldMatrixAndType(parts[0].node->worldMatrix, parts[0].node->transformType, parts[0].node);
    DrawVertexBuffers(device, mesh, channels).Draw(ranges.data(), uint32_t(ranges.size()));
}

// --- Dynamic batches ---

/// The vertices must be there, and such that a matrix can move them.
bool HasMovableVertices(const SharedMeshData& geometry, uint32_t channels)
{
    constexpr uint8_t kDimensions[] = {3, 3, 4};
    for (uint32_t i = kChannelPosition; i <= kChannelTangent; ++i)
    {
        const ChannelInfo& channel = geometry.vertices.GetChannel(i);
        if (channels >> i & 1 && channel.IsPresent() &&
            (channel.format != kVertexFloat || channel.dimension != kDimensions[i]))
            return false;
    }
    return geometry.vertices.GetData() && geometry.indexFormat == kMeshIndices16;
}

/// Whether the indices make whole primitives: otherwise the next mesh would begin in the middle of one. Without any
/// indices, the batch would be drawn as if it had none.
bool HasWholePrimitives(const SubMesh& subMesh)
{
    constexpr uint32_t kIndexCounts[] = {3, 1, 4, 2, 1, 1}; // by GfxPrimitiveType
    return subMesh.indexCount > 0 && subMesh.indexCount % kIndexCounts[subMesh.topology] == 0;
}

bool CanBeMoved(const RenderNode& node)
{
    const XRRenderInterface* xr = GetXRRenderInterface();
    return node.staticBatchSubMeshCount == 0 && (node.transformType & kTransformTypeNegativeScale) == 0 &&
           (!xr || !xr->IsLateLatchingEnabled() || node.lateLatchIndex == RendererData::kNoLateLatchIndex);
}

bool CanBeMoved(const DrawMeshData& mesh, const SubMesh& subMesh, uint32_t channels)
{
    const SharedMeshData& geometry = *mesh.geometry;
    const uint32_t joinIndices = subMesh.topology == kPrimitiveTriangleStrip ? 1 : 0;
    return mesh.streamCount > 0 &&
           mesh.streamCount == geometry.vertices.GetChannels().GetStreamCount() && // no others' streams
           subMesh.topology != kPrimitiveLineStrip && subMesh.baseVertex == 0 && HasWholePrimitives(subMesh) &&
           subMesh.indexCount + joinIndices <= kMostMeshIndices && subMesh.vertexCount <= kMostMeshVertices &&
           subMesh.vertexCount * std::popcount(channels) <= kMostMeshChannelValues &&
           subMesh.indexCount == geometry.GetSubMeshIndices(subMesh).GetCount() && // scripts may say what they like
           uint64_t(subMesh.firstVertex) + subMesh.vertexCount <= geometry.vertices.GetVertexCount() &&
           HasMovableVertices(geometry, channels);
}

bool CanBeMoved(const Part& part, uint32_t channels)
{
    return CanBeMoved(*part.node) && CanBeMoved(*part.mesh, *part.subMesh, channels);
}

bool CanJoinDynamicBatch(const Part& first, const Part& next, uint32_t channels)
{
    if (next.subMesh == first.subMesh && next.mesh->streamCount == first.mesh->streamCount)
        return CanBeMoved(*next.node); // its mesh is that of the first
    if (!CanBeMoved(next, channels) || next.subMesh->topology != first.subMesh->topology)
        return false;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& a = first.mesh->geometry->vertices.GetChannel(i);
        const ChannelInfo& b = next.mesh->geometry->vertices.GetChannel(i);
        if (channels >> i & 1 && (a.format != b.format || a.dimension != b.dimension))
            return false;
    }
    return true;
}

/// How many indices the part takes in a batch: strips are joined, and get an even length.
uint32_t GetBatchedIndexCount(const SubMesh& subMesh, bool isFirst)
{
    if (subMesh.topology == kPrimitiveQuads)
        return subMesh.indexCount / 4 * 6;
    if (subMesh.topology == kPrimitiveTriangleStrip)
        return (subMesh.indexCount + 1) / 2 * 2 + (isFirst ? 0 : 2);
    return subMesh.indexCount;
}

struct MovedMesh
{
    Matrix4x4f worldMatrix;
    const SharedMeshData* geometry;
    SubMesh subMesh;
};

/// The layout of the moved vertices: one stream with the channels that the pass reads and the meshes have.
struct MovedFormat
{
    MovedFormat(const VertexChannelLayout& source, uint32_t channelMask)
    {
        for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        {
            const ChannelInfo& channel = source.channels[i];
            if (!(channelMask >> i & 1) || !channel.IsPresent())
                continue;
            layout.channels[i] = {0, uint8_t(stride), channel.format, channel.dimension};
            stride += channel.GetSize();
        }
    }

    VertexChannelLayout layout;
    uint32_t stride = 0;
};

uint32_t CopyIndices(const MovedMesh& item, uint16_t* destination, uint32_t newFirst)
{
    const SubMesh& subMesh = item.subMesh;
    const auto* source = reinterpret_cast<const uint16_t*>(item.geometry->indices.data() + subMesh.firstIndexByte);
    if (subMesh.topology != kPrimitiveQuads)
        return CopyIndicesWithVertexOffset(destination, source, subMesh.indexCount, subMesh.firstVertex, newFirst,
                                           subMesh.topology == kPrimitiveTriangleStrip);
    const uint16_t* const begin = destination;
    for (uint32_t quad = 0; quad < subMesh.indexCount / 4; ++quad)
        for (const uint32_t corner : {0, 1, 2, 0, 2, 3})
            *destination++ = uint16_t(source[quad * 4 + corner] - subMesh.firstVertex + newFirst);
    return uint32_t(destination - begin);
}

void MoveVertices(const MovedFormat& format, const MovedMesh& item, uint8_t* destination)
{
    const SharedMeshData& geometry = *item.geometry;
    const int count = int(item.subMesh.vertexCount);
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& to = format.layout.channels[i];
        if (!to.IsPresent())
            continue;
        const uint32_t sourceStride = geometry.vertices.GetStreamOfChannel(i).stride;
        const uint8_t* source = geometry.vertices.GetData() + geometry.vertices.GetChannelOffset(i) +
                                size_t(item.subMesh.firstVertex) * sourceStride;
        uint8_t* target = destination + to.offset;
        const auto* sourceVectors = reinterpret_cast<const Vector3f*>(source);
        auto* targetVectors = reinterpret_cast<Vector3f*>(target);
        if (i == kChannelPosition)
            TransformPoints3x4Strided(item.worldMatrix, sourceVectors, sourceStride, targetVectors, format.stride,
                                      count);
        else if (i == kChannelNormal)
        {
            // So that normals stay upright on surfaces that are scaled unevenly
            Matrix4x4f normalMatrix = GetWorldToObject(item.worldMatrix);
            normalMatrix.Transpose();
            TransformVectorsStrided(normalMatrix, sourceVectors, sourceStride, targetVectors, format.stride, count);
        }
        else
        {
            const uint32_t size = to.GetSize();
            for (int vertex = 0; vertex < count; ++vertex)
                memcpy(target + size_t(vertex) * format.stride, source + size_t(vertex) * sourceStride, size);
            if (i == kChannelTangent) // the fourth component is no part of the direction
                TransformVectorsStrided(item.worldMatrix, sourceVectors, sourceStride, targetVectors, format.stride,
                                        count);
        }
    }
}

void MoveMeshes(const MovedFormat& format, const MovedMesh* meshes, const GeometryBatchPart& part)
{
    const ProfilerMarker::AutoSample sample(s_ProcessGeometryJob);
    auto* vertices = static_cast<uint8_t*>(part.vertices);
    uint16_t* indices = part.indices;
    uint32_t newFirst = part.firstVertex;
    for (uint32_t i = part.firstItem; i < part.endItem; ++i)
    {
        const MovedMesh& mesh = meshes[i];
        indices += CopyIndices(mesh, indices, newFirst);
        MoveVertices(format, mesh, vertices);
        vertices += size_t(mesh.subMesh.vertexCount) * format.stride;
        newFirst += mesh.subMesh.vertexCount;
    }
}

void DrawDynamicBatch(GfxDevice& device, const dynamic_array<Part>& parts, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_DrawDynamic);
    const MovedFormat format(parts[0].mesh->geometry->vertices.GetChannels(), channels);
    bool usesDefaultStream;
    VertexDeclaration* declaration =
        device.GetVertexDeclaration(BuildChannelLayout(format.layout, channels, 1, usesDefaultStream), kBatchVertices);
    const GfxPrimitiveType topology = parts[0].subMesh->topology;
    GeometryBatch<MovedMesh, MovedFormat> batch(topology == kPrimitiveQuads ? kPrimitiveTriangles : topology,
                                                format.stride, uint32_t(parts.size()), format);
    // Most have the same mesh. One reference for all of a kind spares the device the rest.
    const auto isFirstWithGeometry = [&](size_t i)
    { return i == 0 || parts[i].mesh->geometry != parts[i - 1].mesh->geometry; };
    for (size_t i = 0; i < parts.size(); ++i)
    {
        constexpr size_t kPrefetchDistance = 8;
        if (i + kPrefetchDistance < parts.size())
            Prefetch<sizeof(Matrix4x4f)>(&parts[i + kPrefetchDistance].node->worldMatrix);
        const Part& part = parts[i];
        if (isFirstWithGeometry(i))
            part.mesh->geometry->AddRef();
        batch.Add({part.node->worldMatrix, part.mesh->geometry, *part.subMesh}, part.subMesh->vertexCount,
                  GetBatchedIndexCount(*part.subMesh, batch.IsPartFull()));
    }
    batch.Schedule(device, &MoveMeshes);
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);
    batch.Draw(device, declaration, usesDefaultStream);
    for (size_t i = 0; i < parts.size(); ++i)
        if (isFirstWithGeometry(i))
            device.ReleaseSharedMeshData(parts[i].mesh->geometry);
}
} // namespace

uint32_t CopyIndicesWithVertexOffset(uint16_t* destination, const uint16_t* source, uint32_t count, uint32_t oldFirst,
                                     uint32_t newFirst, bool joinStrips)
{
    if (count == 0)
        return 0;
    const auto offset = uint16_t(newFirst - oldFirst);
    uint16_t* end = destination;
    if (joinStrips && newFirst > 0)
    {
        *end = end[-1];
        end[1] = uint16_t(source[0] + offset);
        end += 2;
    }
    for (uint32_t i = 0; i < count; ++i)
        end[i] = uint16_t(source[i] + offset);
    end += count;
    if (joinStrips && count % 2 != 0)
    {
        *end = end[-1];
        ++end;
    }
    return uint32_t(end - destination);
}

void DrawBatchedRenderNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    if (batch.instancing)
        return DrawInstancedRenderNodes(device, queue, batch, channels);
    // All have the same, or they would not be one batch.
    ApplyRenderNodeProperties(device, queue.GetNode(batch.items[0].node), batch.items[0].subMesh);
    channels = FillTexCoords(channels);
    dynamic_array<Part> parts(kMemTempAlloc);
    parts.reserve(batch.count);
    const auto prefetch = [&](size_t item) // caches don't hold all that a camera sees
    {
        constexpr size_t kPrefetchDistance = 12;
        if (item + kPrefetchDistance >= batch.count)
            return;
        const RenderNode& soon = queue.GetNode(batch.items[item + kPrefetchDistance].node);
        Prefetch<sizeof(Matrix4x4f)>(&soon.worldMatrix);
        Prefetch<sizeof(void*)>(&soon.transformType);
        Prefetch<sizeof(void*)>(&soon.drawData);
    };
    for (uint32_t i = 0; i < batch.count; i += uint32_t(parts.size()))
    {
        const Part first = GetPart(queue, batch.items[i]);
        const bool isStatic = first.node->staticBatchSubMeshCount > 0;
        const bool isDynamic = !isStatic && batch.allowsDynamicBatching && CanBeMoved(first, channels);
        uint32_t indexCount = first.subMesh->indexCount;
        uint32_t vertexCount = first.subMesh->vertexCount;
        parts.assign(&first, &first + 1);
        while ((isStatic || isDynamic) && i + parts.size() < batch.count)
        {
            prefetch(i + parts.size());
            const Part next = GetPart(queue, batch.items[i + parts.size()]);
            const uint32_t joinIndices = isDynamic && next.subMesh->topology == kPrimitiveTriangleStrip ? 3 : 0;
            indexCount += next.subMesh->indexCount + joinIndices;
            vertexCount += next.subMesh->vertexCount;
            const bool joins = isStatic ? CanJoinStaticBatch(first, next, channels) && indexCount <= kMostStaticIndices
                                        : CanJoinDynamicBatch(first, next, channels) &&
                                              indexCount <= kMostDynamicIndices && vertexCount <= kMostDynamicVertices;
            if (!joins)
                break;
            parts.push_back(next);
        }
        if (isStatic)
            DrawStaticBatch(device, parts, channels);
        else if (parts.size() > 1)
            DrawDynamicBatch(device, parts, channels);
        else
        {
            device.SetWorldMatrixAndType(first.node->worldMatrix, first.node->transformType, first.node);
            first.node->draw(queue, *first.item, channels);
        }
    }
}
