#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/Jobs/JobFence.h"

class GfxDevice;

// Geometry jobs write vertices and indices straight into the device's buffers, on job threads. The thread that owns the
// device maps the buffers before, and waits for the jobs when the geometry is needed:
//
//     GeometryJobFence fence = CreateGeometryJobFence();
//     device->ScheduleGeometryJobs(&WriteParticles, &entry, 1);      // the entry holds the fence
//     ...
//     device->PutGeometryJobFence(fence);                            // draws from here on see the geometry
//
// At the end of the frame all that is left is completed, and the fences are void.

struct GeometryJobRecord;

/// Names geometry jobs until the end of their frame. May be copied. All zero names nothing.
struct GeometryJobFence
{
    GeometryJobRecord* record = nullptr;
    uint64_t version = 0;

    /// Whether the frame's end has not completed the jobs yet. Any thread may ask.
    bool IsPending() const;
};

/// Any thread may call it.
GeometryJobFence CreateGeometryJobFence();

/// A part of a buffer.
struct GeometryJobTarget
{
    GfxBuffer* buffer = nullptr; ///< null: none
    uint32_t offset = 0;
    uint32_t size = 0;
};

/// A job's own data begin with this, so that the job learns where to write. The pointers may be null: then there is
/// nothing to write to.
struct GeometryJobOutput
{
    void* vertices;
    void* indices;
    uint32_t vertexSize; ///< in bytes
    uint32_t indexSize;
};

/// A job with buffers of its own. The job function gets the user data.
struct GeometryJobEntry
{
    GeometryJobFence fence;
    GeometryJobOutput* userData;
    JobFence dependsOn; ///< the job begins when this one is done
    GeometryJobTarget vertices;
    GeometryJobTarget indices;
};
static_assert(sizeof(GeometryJobEntry) == 72);

/// A job's share of buffers that several jobs fill together. The device sets the pointers, as above.
struct GeometryJobShare
{
    void* vertices;
    void* indices;
    uint32_t vertexCount;
    uint32_t indexCount;
    uint32_t vertexStride;
    uint32_t indexStride;
};

/// Jobs that fill two buffers together. The function is called with the user data and the number of each job, the
/// cleanup once after all of them.
///
/// Wait for the jobs before you change what they read: `scheduled` tells their fence. It is called on the thread that
/// owns the device: behind a render thread only some time after the jobs were asked for.
struct GeometryJobDesc
{
    GeometryJobFence fence;
    JobForEachFunction function;
    JobFunction cleanup;
    void* userData;
    GeometryJobShare* shares;
    uint32_t count;
    void (*scheduled)(const JobFence& jobs) = nullptr;
};

/// The device's side, on the thread that owns it.
class GeometryJobTasks
{
public:
    static void ScheduleJobs(GfxDevice& device, JobFunction function, const GeometryJobEntry& entry);
    static void ScheduleSharedJobs(GfxDevice& device, const GeometryJobDesc& desc,
                                   const GeometryBufferReference& vertices, const GeometryBufferReference& indices);
    static void PutFence(GfxDevice& device, const GeometryJobFence& fence);
    static void PutAllFences(GfxDevice& device);
};
