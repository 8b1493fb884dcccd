#include "Runtime/Graphics/BatchRendering.h"

#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace
{
ProfilerMarker s_DrawStatic("Batch.DrawStatic", kProfilerRender);
ProfilerMarker s_DrawDynamic("Batch.DrawDynamic", kProfilerRender);
ProfilerMarker s_ProcessGeometryJob("Batch.ProcessGeometryJob", kProfilerRender);

// Of one mesh. Larger ones are quicker on their own.
constexpr uint32_t kMostMeshVertices = 300;
constexpr uint32_t kMostMeshChannelValues = 900; // vertices times channels
constexpr uint32_t kMostMeshIndices = 31999;
// Of a batch.
constexpr uint32_t kMostDynamicVertices = 65535;
constexpr uint32_t kMostDynamicIndices = 32000;
constexpr uint32_t kMostStaticIndices = 0x60000;
// Of a job.
constexpr uint32_t kMostJobItems = 64;
constexpr uint32_t kLeastJobVertices = 4000;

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

// Static batches

bool CanJoinStaticBatch(const Part& first, const Part& next, uint32_t channels)
{
    const uint32_t differences =
        first.mesh->geometry->vertices.GetChannelMask() ^ next.mesh->geometry->vertices.GetChannelMask();
    return next.node->staticBatchSubMeshCount > 0 && next.node->meshID == first.node->meshID &&
           next.subMesh->topology == first.subMesh->topology && next.mesh->streamCount == first.mesh->streamCount &&
           (differences & channels) == 0;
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
    device.SetWorldMatrixAndType(parts[0].node->worldMatrix, 0, parts[0].node);
    DrawVertexBuffers(device, mesh, channels).Draw(ranges.data(), uint32_t(ranges.size()));
}

// Dynamic batches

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

bool CanBeMoved(const Part& part, uint32_t channels)
{
    const SubMesh& subMesh = *part.subMesh;
    const SharedMeshData& geometry = *part.mesh->geometry;
    const uint32_t joinIndices = subMesh.topology == kPrimitiveTriangleStrip ? 1 : 0;
    const XRRenderInterface* xr = GetXRRenderInterface();
    return part.node->staticBatchSubMeshCount == 0 && part.mesh->streamCount > 0 &&
           part.mesh->streamCount == geometry.vertices.GetChannels().GetStreamCount() && // no others' streams
           (part.node->transformType & 4) == 0 && subMesh.topology != kPrimitiveLineStrip && subMesh.baseVertex == 0 &&
           subMesh.indexCount + joinIndices <= kMostMeshIndices && subMesh.vertexCount <= kMostMeshVertices &&
           subMesh.vertexCount * std::popcount(channels) <= kMostMeshChannelValues &&
           subMesh.indexCount == geometry.GetSubMeshIndices(subMesh).GetCount() && // scripts may say what they like
           uint64_t(subMesh.firstVertex) + subMesh.vertexCount <= geometry.vertices.GetVertexCount() &&
           HasMovableVertices(geometry, channels) &&
           (!xr || !xr->IsLateLatchingEnabled() || part.node->lateLatchIndex == RendererData::kNoLateLatchIndex);
}

bool CanJoinDynamicBatch(const Part& first, const Part& next, uint32_t channels)
{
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

/// Everything that the jobs of a batch need, in one block of memory.
struct DynamicBatch
{
    struct Item
    {
        Matrix4x4f worldMatrix;
        const SharedMeshData* geometry;
        SubMesh subMesh;
    };
    struct Job
    {
        uint32_t firstItem;
        uint32_t itemCount;
        uint32_t firstVertex;
    };

    VertexChannelLayout format; // of the moved vertices
    uint32_t stride;
    GeometryJobShare* shares;
    Job* jobs;
    Item* items;
};

uint32_t CopyIndices(const DynamicBatch::Item& item, uint16_t* destination, uint32_t newFirst)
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

void MoveVertices(const DynamicBatch& batch, const DynamicBatch::Item& item, uint8_t* destination)
{
    const SharedMeshData& geometry = *item.geometry;
    const int count = int(item.subMesh.vertexCount);
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& to = batch.format.channels[i];
        if (!to.IsPresent())
            continue;
        const uint32_t sourceStride = geometry.vertices.GetStreamOfChannel(i).stride;
        const uint8_t* source = geometry.vertices.GetData() + geometry.vertices.GetChannelOffset(i) +
                                size_t(item.subMesh.firstVertex) * sourceStride;
        uint8_t* target = destination + to.offset;
        const auto* sourceVectors = reinterpret_cast<const Vector3f*>(source);
        auto* targetVectors = reinterpret_cast<Vector3f*>(target);
        if (i == kChannelPosition)
            TransformPoints3x4Strided(item.worldMatrix, sourceVectors, sourceStride, targetVectors, batch.stride,
                                      count);
        else if (i == kChannelNormal)
        {
            Matrix4x4f normalMatrix; // stays upright on surfaces that are scaled unevenly
            Matrix4x4f::Invert3DAffine(item.worldMatrix, normalMatrix);
            normalMatrix.Transpose();
            TransformVectorsStrided(normalMatrix, sourceVectors, sourceStride, targetVectors, batch.stride, count);
        }
        else
        {
            const uint32_t size = to.GetSize();
            for (int vertex = 0; vertex < count; ++vertex)
                memcpy(target + size_t(vertex) * batch.stride, source + size_t(vertex) * sourceStride, size);
            if (i == kChannelTangent) // the fourth component is no part of the direction
                TransformVectorsStrided(item.worldMatrix, sourceVectors, sourceStride, targetVectors, batch.stride,
                                        count);
        }
    }
}

void ProcessGeometryJob(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_ProcessGeometryJob);
    const DynamicBatch& batch = *static_cast<DynamicBatch*>(userData);
    const DynamicBatch::Job& job = batch.jobs[index];
    auto* vertices = static_cast<uint8_t*>(batch.shares[index].vertices);
    auto* indices = static_cast<uint16_t*>(batch.shares[index].indices);
    if (!vertices || !indices)
        return;
    // Strips of different jobs are drawn apart, each from its own first vertex on.
    const bool isStrip = batch.items[job.firstItem].subMesh.topology == kPrimitiveTriangleStrip;
    uint32_t newFirst = isStrip ? 0 : job.firstVertex;
    for (uint32_t i = job.firstItem; i < job.firstItem + job.itemCount; ++i)
    {
        const DynamicBatch::Item& item = batch.items[i];
        indices += CopyIndices(item, indices, newFirst);
        MoveVertices(batch, item, vertices);
        vertices += size_t(item.subMesh.vertexCount) * batch.stride;
        newFirst += item.subMesh.vertexCount;
    }
}

/// One stream with the channels that the pass reads and the meshes have.
void BuildBatchFormat(const VertexChannelLayout& source, uint32_t channels, DynamicBatch& batch)
{
    batch.format = {};
    batch.stride = 0;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& channel = source.channels[i];
        if (!(channels >> i & 1) || !channel.IsPresent())
            continue;
        batch.format.channels[i] = {0, uint8_t(batch.stride), channel.format, channel.dimension};
        batch.stride += channel.GetSize();
    }
}

/// Divides the parts among the jobs. Returns how many jobs there are.
uint32_t FillJobs(const dynamic_array<Part>& parts, DynamicBatch& batch)
{
    const uint32_t workers = uint32_t(std::max(GetJobQueueWorkerCount(), 1));
    const uint32_t mostVertices = std::max(kLeastJobVertices, kMostDynamicIndices / workers);
    uint32_t jobCount = 0;
    uint32_t firstVertex = 0;
    for (uint32_t i = 0; i < parts.size(); ++i)
    {
        const SubMesh& subMesh = *parts[i].subMesh;
        batch.items[i] = {parts[i].node->worldMatrix, parts[i].mesh->geometry, subMesh};
        const auto isFull = [&](const DynamicBatch::Job& job, const GeometryJobShare& share)
        {
            return job.itemCount == kMostJobItems || share.vertexCount >= mostVertices ||
                   share.indexCount + GetBatchedIndexCount(subMesh, false) > kMostMeshIndices;
        };
        const bool isFirst = jobCount == 0 || isFull(batch.jobs[jobCount - 1], batch.shares[jobCount - 1]);
        if (isFirst)
        {
            batch.jobs[jobCount] = {i, 0, firstVertex};
            batch.shares[jobCount++] = {nullptr, nullptr, 0, 0, batch.stride, sizeof(uint16_t)};
        }
        ++batch.jobs[jobCount - 1].itemCount;
        batch.shares[jobCount - 1].vertexCount += subMesh.vertexCount;
        batch.shares[jobCount - 1].indexCount += GetBatchedIndexCount(subMesh, isFirst);
        firstVertex += subMesh.vertexCount;
    }
    return jobCount;
}

void DrawDynamicBatch(GfxDevice& device, const dynamic_array<Part>& parts, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_DrawDynamic);
    DynamicBatch* batch;
    BatchAllocator memory;
    const int32_t root = memory.Add(&batch, 1);
    memory.AddInside<GeometryJobShare>(root, offsetof(DynamicBatch, shares), parts.size());
    memory.AddInside<DynamicBatch::Job>(root, offsetof(DynamicBatch, jobs), parts.size());
    memory.AddInside<DynamicBatch::Item>(root, offsetof(DynamicBatch, items), parts.size());
    memory.Commit(kMemTempJobAlloc);
    BuildBatchFormat(parts[0].mesh->geometry->vertices.GetChannels(), channels, *batch);
    const uint32_t jobCount = FillJobs(parts, *batch);
    for (const Part& part : parts)
        part.mesh->geometry->AddRef();

    // Lists are drawn as one, strips by their jobs.
    const GfxPrimitiveType topology = parts[0].subMesh->topology;
    const bool isStrip = topology == kPrimitiveTriangleStrip;
    dynamic_array<DrawBuffersRange> ranges(kMemTempAlloc);
    uint32_t vertexCount = 0;
    uint32_t indexCount = 0;
    for (uint32_t i = 0; i < jobCount; ++i)
    {
        if (isStrip || i == 0)
        {
            DrawBuffersRange& range = ranges.emplace_back();
            range.topology = topology == kPrimitiveQuads ? kPrimitiveTriangles : topology;
            range.firstIndexByte = indexCount * sizeof(uint16_t);
            range.baseVertex = vertexCount;
        }
        ranges.back().vertexCount += batch->shares[i].vertexCount;
        ranges.back().indexCount += batch->shares[i].indexCount;
        vertexCount += batch->shares[i].vertexCount;
        indexCount += batch->shares[i].indexCount;
    }

    const GeometryBufferReference vertices = {nullptr, false, kGfxBufferVertex};
    const GeometryBufferReference indices = {nullptr, false, kGfxBufferIndex};
    const uint32_t stride = batch->stride;
    bool usesDefaultStream;
    VertexDeclaration* declaration =
        device.GetVertexDeclaration(BuildChannelLayout(batch->format, channels, 1, usesDefaultStream), 1);
    device.AllocateTransientGeometry(kGfxBufferVertex, vertexCount, stride);
    device.AllocateTransientGeometry(kGfxBufferIndex, indexCount, sizeof(uint16_t));
    GeometryJobFence fence = CreateGeometryJobFence();
    const auto freeBatch = [](void* userData) { FreeWithLabel(userData, kMemTempJobAlloc); };
    device.ScheduleGeometryJobsWithFence({fence, &ProcessGeometryJob, freeBatch, batch, batch->shares, jobCount},
                                         vertices, indices);
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);
    device.PutGeometryJobFence(fence);
    device.DrawVertexStreams(indices, sizeof(uint16_t), vertices, stride, ranges.data(), ranges.size(), declaration,
                             usesDefaultStream ? 0 : -1);
    for (const Part& part : parts)
        device.ReleaseSharedMeshData(part.mesh->geometry);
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
