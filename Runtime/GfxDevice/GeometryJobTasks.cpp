/*
 * Lends geometry jobs mapped buffer memory and ends the buffer writes once the jobs are done. A
 * fence is a pointer to a record plus the version the record had at that moment. Scheduling
 * completes the record's earlier jobs, maps the buffers, starts the new jobs and then publishes
 * them in the record, which puts it on the used stack. PutFence completes one record early;
 * PutAllFences completes the rest, raises their versions and returns them to the unused stack.
 */
#include "Runtime/GfxDevice/GeometryJobTasks.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/AtomicStack.h"
#include "Runtime/Threads/SimpleLock.h"

#include <utility>

/// Used again and again, so that old fences always find one. Graphics jobs that draw with devices of their own may need
/// the same geometry at once, also while the frame ends.
struct GeometryJobRecord : AtomicNode
{
    // Atomic because IsPending compares it without taking the lock.
    std::atomic<uint64_t> version{1}; // grows at the end of the frame
    SimpleLock lock;                  // guards what follows; never held while somebody waits for the jobs
    // True while the record is on the used stack. A node has one link, so it must not be pushed
    // twice.
    bool isUsed = false;
    JobFence jobs;
    GeometryJobTarget vertices; // mapped until the jobs are done
    GeometryJobTarget indices;
};

namespace
{
struct Records
{
    AtomicStack unused;
    AtomicStack used; // in this frame
};
Records s_Records;

InitializeCleanupRecord s_Cleanup(nullptr,
                                  [](void*)
                                  {
                                      for (AtomicStack* records : {&s_Records.unused, &s_Records.used})
                                          while (AtomicNode* node = records->Pop())
                                              DeleteWithLabel(static_cast<GeometryJobRecord*>(node), kMemGfxDevice);
                                  });

// Null for a missing buffer, an empty size or a failed mapping; callers treat all three as nothing
// to write.
void* Map(GfxDevice& device, const GeometryJobTarget& target)
{
    return target.buffer && target.size > 0 ? device.BeginBufferWrite(target.buffer, target.offset, target.size)
                                            : nullptr;
}

// Copies the fence under the lock, so that the wait itself can happen without it.
JobFence GetJobs(GeometryJobRecord& record)
{
    SimpleLock::AutoLock lock(record.lock);
    return record.jobs;
}

// Several threads may get here for the same record. All of them wait, but only the first to take
// the lock afterwards ends the writes.
void Complete(GfxDevice& device, GeometryJobRecord& record)
{
    const JobFence jobs = GetJobs(record);
    // A device that completes such fences itself is handed the jobs, and this thread does not
    // block.
    if (device.DeviceCompletesGeometryJobFences())
        device.HandOverGeometryJobFence(jobs, 0);
    else
        WaitForFence(jobs);

    SimpleLock::AutoLock lock(record.lock);
    // A different group means that the jobs were completed meanwhile, and perhaps new ones
    // published, whose buffers must stay mapped.
    if (record.jobs.group != jobs.group)
        return; // another thread was quicker
    record.jobs = {};
    // The exchange empties each target, so that a mapping is ended just once.
    for (GeometryJobTarget* target : {&record.vertices, &record.indices})
        if (const GeometryJobTarget mapped = std::exchange(*target, {}); mapped.buffer)
            device.EndBufferWrite(mapped.buffer, mapped.size);
}

/// The caller holds the record's lock.
void ReuseAfterFrame(GeometryJobRecord& record)
{
    if (!std::exchange(record.isUsed, true))
        s_Records.used.Push(&record);
}

/// The fence's record, or a new one when the frame's end was quicker than the caller.
GeometryJobRecord& Prepare(GfxDevice& device, GeometryJobFence fence)
{
    // The new fence stays in here. The caller's own is still void, so its jobs are completed at
    // the end of the frame.
    if (!fence.IsPending())
        fence = CreateGeometryJobFence();
    // Publish overwrites the targets, so buffers of earlier jobs would otherwise stay mapped.
    Complete(device, *fence.record); // it may have been scheduled before
    return *fence.record;
}

/// From here on, others may complete the job.
void Publish(GeometryJobRecord& record, const JobFence& jobs, const GeometryJobTarget& vertices,
             const GeometryJobTarget& indices)
{
    // Jobs and targets change under one lock, so Complete cannot see the one without the other.
    SimpleLock::AutoLock lock(record.lock);
    record.jobs = jobs;
    record.vertices = vertices;
    record.indices = indices;
    ReuseAfterFrame(record);
}

/// The first place for the elements from the offset on.
uint32_t Align(uint32_t offset, uint32_t stride)
{
    // Offset 100 with stride 16 gives 112. Stride 0 means no elements and must not reach the
    // division.
    return stride > 0 ? RoundUp(offset, stride) : offset;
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
    // Reading an old fence's record is possible because records are recycled, not deleted, until
    // cleanup.
    return record && record->version == version;
}

void GeometryJobTasks::ScheduleJobs(GfxDevice& device, JobFunction function, const GeometryJobEntry& entry)
{
    GeometryJobRecord& record = Prepare(device, entry.fence);
    *entry.userData = {Map(device, entry.vertices), Map(device, entry.indices), entry.vertices.size,
                       entry.indices.size};
    // A target that could not be mapped is dropped, or Complete would end a write that never
    // began.
    const GeometryJobTarget vertices = entry.userData->vertices ? entry.vertices : GeometryJobTarget();
    const GeometryJobTarget indices = entry.userData->indices ? entry.indices : GeometryJobTarget();
    JobFence jobs;
    // The output is filled in before this, since the job may start at once.
    ScheduleJobDepends(jobs, function, entry.userData, entry.dependsOn);
    Publish(record, jobs, vertices, indices);
}

void GeometryJobTasks::ScheduleSharedJobs(GfxDevice& device, const GeometryJobDesc& desc,
                                          const GeometryBufferReference& vertices,
                                          const GeometryBufferReference& indices)
{
    // Runs twice: first to learn the total sizes, then, with the buffers mapped, to give each
    // share its place.
    const auto forEachShare = [&](auto function)
    {
        uint32_t vertexEnd = 0;
        uint32_t indexEnd = 0;
        for (GeometryJobShare* share = desc.shares; share < desc.shares + desc.count; ++share)
        {
            // Ten vertices of stride 12 end at 120; a following share of stride 32 then begins at
            // 128, a whole number of its own vertices.
            const uint32_t vertexBegin = Align(vertexEnd, share->vertexStride);
            const uint32_t indexBegin = Align(indexEnd, share->indexStride);
            vertexEnd = vertexBegin + share->vertexCount * share->vertexStride;
            indexEnd = indexBegin + share->indexCount * share->indexStride;
            function(*share, vertexBegin, indexBegin);
        }
        return std::pair(vertexEnd, indexEnd);
    };
    const auto [vertexSize, indexSize] = forEachShare([](GeometryJobShare&, uint32_t, uint32_t) {});

    GeometryJobRecord& record = Prepare(device, desc.fence);
    GeometryJobTarget mappedVertices;
    GeometryJobTarget mappedIndices;
    const auto map = [&](const GeometryBufferReference& buffer, uint32_t size, GeometryJobTarget& mapped) -> uint8_t*
    {
        // This memory is mapped already. The target is still recorded, so that Complete ends the
        // write.
        if (buffer.writePointer)
        {
            mapped = {buffer.buffer, 0, size};
            return static_cast<uint8_t*>(buffer.writePointer);
        }
        const DynamicVBO::Range range = DynamicVBO::Resolve(device, buffer);
        // When the shares need more than the range holds, nothing is mapped and their pointers
        // become null, but the jobs still run.
        const bool hasRoom = size <= range.end - range.begin;
        const GeometryJobTarget target = {hasRoom ? range.buffer : nullptr, range.begin, size};
        void* const pointer = Map(device, target);
        mapped = pointer ? target : GeometryJobTarget();
        return static_cast<uint8_t*>(pointer);
    };
    uint8_t* const vertexMemory = map(vertices, vertexSize, mappedVertices);
    uint8_t* const indexMemory = map(indices, indexSize, mappedIndices);
    forEachShare(
        [&](GeometryJobShare& share, uint32_t vertexBegin, uint32_t indexBegin)
        {
            share.vertices = vertexMemory && share.vertexCount > 0 ? vertexMemory + vertexBegin : nullptr;
            share.indices = indexMemory && share.indexCount > 0 ? indexMemory + indexBegin : nullptr;
        });
    JobFence jobs;
    ScheduleJobForEach(jobs, desc.function, desc.userData, desc.count, desc.cleanup);
    Publish(record, jobs, mappedVertices, mappedIndices);
    if (desc.scheduled)
        desc.scheduled(jobs);
}

void GeometryJobTasks::PutFence(GfxDevice& device, const GeometryJobFence& fence)
{
    if (!fence.IsPending())
        return;
    Complete(device, *fence.record);
    SimpleLock::AutoLock lock(fence.record->lock);
    // The frame may have ended since the first check. Versions change under this lock, so the
    // answer now holds until it is released.
    if (fence.IsPending())
        ReuseAfterFrame(*fence.record); // there may have been no jobs
}

void GeometryJobTasks::PutAllFences(GfxDevice& device)
{
    for (AtomicNode* next = s_Records.used.PopAll(); next;)
    {
        auto* const record = static_cast<GeometryJobRecord*>(next);
        // Read before the record is pushed again, which changes its link.
        next = next->GetNext();
        Complete(device, *record);
        {
            SimpleLock::AutoLock lock(record->lock);
            record->isUsed = false;
            ++record->version;
        }
        // Pushed only with the new version in place, so whoever pops it makes a fence for the new
        // frame.
        s_Records.unused.Push(record);
    }
}
