/*
 * Fills the vertex and index buffers of a canvas from a job. Run hands out the parts in blocks
 * that may go to several threads, and CopyPart writes each part to the place it was given
 * beforehand, so the threads need no lock as long as those places don't overlap.
 */
#include "Modules/UI/Batching/CanvasGeometry.h"

#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <cstring>

static ProfilerMarker s_GeometryJob("Canvas.GeometryJob", kProfilerRender);

static void CopyPart(const CanvasGeometryJob& job, const CanvasGeometryJob::Part& part)
{
    const size_t vertexOffset = size_t(part.vertexPlace) * job.vertexStride;
    const size_t vertexSize = size_t(part.vertexCount) * job.vertexStride;
    if (vertexOffset + vertexSize > job.vertexSize ||
        (size_t(part.indexPlace) + part.indexCount) * sizeof(uint16_t) > job.indexSize) // the totals were wrong
        return;
    memcpy(static_cast<uint8_t*>(job.vertices) + vertexOffset, part.vertices, vertexSize);
    uint16_t* const indices = static_cast<uint16_t*>(job.indices) + part.indexPlace;
    // The indices count from the part's own first vertex, so they are shifted to where its
    // vertices start in the draw: with firstIndex 4, index 2 becomes 6.
    for (uint32_t i = 0; i < part.indexCount; ++i)
        indices[i] = uint16_t(part.firstIndex + part.indices[i]);
}

void CanvasGeometryJob::Run(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_GeometryJob);
    constexpr size_t kLeastParts = 4096; // worth another thread
    auto* const job = static_cast<CanvasGeometryJob*>(static_cast<GeometryJobOutput*>(userData));
    if (job->vertices && job->indices && !job->parts.empty())
        ForEachJobBlock(job->parts.size(), kLeastParts,
                        [job](size_t first, size_t end)
                        {
                            for (size_t i = first; i < end; ++i)
                                CopyPart(*job, job->parts[i]);
                        });
    // The blocks that the parts point into are held by the job, so it can only go after the
    // copying.
    DeleteWithLabel(job, kMemTempJobAlloc);
}
