#include "Runtime/GfxDevice/GeometryJobTasks.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Threads/AtomicStack.h"

#include <utility>

/// Used again and again, so that old fences always find one.
struct GeometryJobRecord : AtomicNode
{
    std::atomic<uint64_t> version{1}; // grows at the end of the frame
    JobFence jobs;
    GeometryJobTarget vertices; // mapped until the jobs are done
    GeometryJobTarget indices;
    bool isUsed = false;
};

namespace
{
struct Records
{
    AtomicStack unused;
    dynamic_array<GeometryJobRecord*> used{kMemGfxDevice}; // in this frame; of the thread that owns the device
};
Records s_Records;

InitializeCleanupRecord s_Cleanup(nullptr,
                                  [](void*)
                                  {
                                      while (AtomicNode* node = s_Records.unused.Pop())
                                          DeleteWithLabel(static_cast<GeometryJobRecord*>(node), kMemGfxDevice);
                                      s_Records.used.clear_dealloc();
                                  });

void* Map(GfxDevice& device, const GeometryJobTarget& target)
{
    return target.buffer && target.size > 0 ? device.BeginBufferWrite(target.buffer, target.offset, target.size)
                                            : nullptr;
}

void Complete(GfxDevice& device, GeometryJobRecord& record)
{
    if (device.DeviceCompletesGeometryJobFences())
        device.HandOverGeometryJobFence(std::exchange(record.jobs, {}), 0);
    else
        SyncFence(record.jobs);
    for (GeometryJobTarget* target : {&record.vertices, &record.indices})
        if (const GeometryJobTarget mapped = std::exchange(*target, {}); mapped.buffer)
            device.EndBufferWrite(mapped.buffer, mapped.size);
}

void ReuseAfterFrame(GeometryJobRecord& record)
{
    if (!std::exchange(record.isUsed, true))
        s_Records.used.push_back(&record);
}

/// The fence's record, or a new one when the frame's end was quicker than the caller.
GeometryJobRecord& Schedule(GfxDevice& device, GeometryJobFence fence)
{
    if (!fence.IsPending())
        fence = CreateGeometryJobFence();
    Complete(device, *fence.record); // it may have been scheduled before
    ReuseAfterFrame(*fence.record);
    return *fence.record;
}

/// The first place for the elements from the offset on.
uint32_t Align(uint32_t offset, uint32_t stride)
{
    return stride > 0 ? (offset + stride - 1) / stride * stride : offset;
}
} // namespace

GeometryJobFence CreateGeometryJobFence()
{
    auto* record = static_cast<GeometryJobRecord*>(s_Records.unused.Pop());
    if (!record)
        record = NewWithLabel<GeometryJobRecord>(kMemGfxDevice);
    return {record, record->version};
}

bool GeometryJobFence::IsPending() const
{
    return record && record->version == version;
}

void GeometryJobTasks::ScheduleJobs(GfxDevice& device, JobFunction function, const GeometryJobEntry& entry)
{
    GeometryJobRecord& record = Schedule(device, entry.fence);
    *entry.userData = {Map(device, entry.vertices), Map(device, entry.indices), entry.vertices.size,
                       entry.indices.size};
    record.vertices = entry.userData->vertices ? entry.vertices : GeometryJobTarget();
    record.indices = entry.userData->indices ? entry.indices : GeometryJobTarget();
    ScheduleJobDepends(record.jobs, function, entry.userData, entry.dependsOn);
}

void GeometryJobTasks::ScheduleSharedJobs(GfxDevice& device, const GeometryJobDesc& desc,
                                          const GeometryBufferReference& vertices,
                                          const GeometryBufferReference& indices)
{
    const auto forEachShare = [&](auto function)
    {
        uint32_t vertexEnd = 0;
        uint32_t indexEnd = 0;
        for (GeometryJobShare* share = desc.shares; share < desc.shares + desc.count; ++share)
        {
            const uint32_t vertexBegin = Align(vertexEnd, share->vertexStride);
            const uint32_t indexBegin = Align(indexEnd, share->indexStride);
            vertexEnd = vertexBegin + share->vertexCount * share->vertexStride;
            indexEnd = indexBegin + share->indexCount * share->indexStride;
            function(*share, vertexBegin, indexBegin);
        }
        return std::pair(vertexEnd, indexEnd);
    };
    const auto [vertexSize, indexSize] = forEachShare([](GeometryJobShare&, uint32_t, uint32_t) {});

    GeometryJobRecord& record = Schedule(device, desc.fence);
    const auto map = [&](const GeometryBufferReference& buffer, uint32_t size, GeometryJobTarget& mapped) -> uint8_t*
    {
        if (buffer.writePointer)
        {
            mapped = {buffer.buffer, 0, size};
            return static_cast<uint8_t*>(buffer.writePointer);
        }
        const DynamicVBO::Range range = DynamicVBO::Resolve(device, buffer);
        const bool hasRoom = size <= range.end - range.begin;
        const GeometryJobTarget target = {hasRoom ? range.buffer : nullptr, range.begin, size};
        void* const pointer = Map(device, target);
        mapped = pointer ? target : GeometryJobTarget();
        return static_cast<uint8_t*>(pointer);
    };
    uint8_t* const vertexMemory = map(vertices, vertexSize, record.vertices);
    uint8_t* const indexMemory = map(indices, indexSize, record.indices);
    forEachShare(
        [&](GeometryJobShare& share, uint32_t vertexBegin, uint32_t indexBegin)
        {
            share.vertices = vertexMemory && share.vertexCount > 0 ? vertexMemory + vertexBegin : nullptr;
            share.indices = indexMemory && share.indexCount > 0 ? indexMemory + indexBegin : nullptr;
        });
    ScheduleJobForEach(record.jobs, desc.function, desc.userData, desc.count, desc.cleanup);
    if (desc.scheduled)
        desc.scheduled(record.jobs);
}

void GeometryJobTasks::PutFence(GfxDevice& device, const GeometryJobFence& fence)
{
    if (!fence.IsPending())
        return;
    Complete(device, *fence.record);
    ReuseAfterFrame(*fence.record); // there may have been no jobs
}

void GeometryJobTasks::PutAllFences(GfxDevice& device)
{
    for (GeometryJobRecord* record : s_Records.used)
    {
        Complete(device, *record);
        record->isUsed = false;
        ++record->version;
        s_Records.unused.Push(record);
    }
    s_Records.used.clear();
}
