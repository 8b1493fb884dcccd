/*
 * Copies meshes in parallel jobs and adapts them on the way: positions are transformed, and
 * indices are shifted to where the vertices begin in the destination. Each scheduling function
 * pairs an array of records with one job function, and the index that a job receives picks its
 * record. Jobs take no locks, so the meshes as well as the records must stay valid until the
 * returned fence is done.
 */
#include "Modules/UIToolkit/Renderer/MeshJobs.h"

#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Runtime/Export/InternalCalls.h"

#include <algorithm>

#define JOBS "QuarnEngine.UIElements.UIR.JobProcessor"

static Vector2f TransformUV(const Matrix4x4f& transform, float x, float y)
{
    // The pair is transformed as a vector, not as a point like the positions, and the z of the
    // result is dropped.
    const Vector3f uv = transform.MultiplyVector3(Vector3f(x, y, 0.0F));
    return Vector2f(uv.x, uv.y);
}

static void CopyIndices(const uint16_t* source, uint16_t* destination, int32_t count, uint32_t offset)
{
    // The sum is made in 32 bits and cut to 16, so it has to stay below 65536. With an offset of
    // 100, index 5 becomes 105.
    for (int32_t i = 0; i < count; ++i)
        destination[i] = uint16_t(source[i] + offset);
}

/// Whole triangles, seen from the other side.
static void CopyIndicesFlipped(const uint16_t* source, uint16_t* destination, int32_t count, uint32_t offset)
{
    // An incomplete triangle at the end is left out: a count of 7 copies 6 indices.
    for (int32_t i = 0; i + 2 < count; i += 3)
    {
        // Exchanging the first two corners reverses the winding. With an offset of 10, the
        // triangle 0, 1, 2 becomes 11, 10, 12.
        destination[i] = uint16_t(source[i + 1] + offset);
        destination[i + 1] = uint16_t(source[i] + offset);
        destination[i + 2] = uint16_t(source[i + 2] + offset);
    }
}

static void NudgeVertices(const NudgeJobData& job, const UIRVertex* source, UIRVertex* destination, int32_t count)
{
    // The range from uvBegin to uvEnd is half open and counts from the start of the list: 4 and 8
    // select vertices 4 to 7, and equal values select none.
    for (int32_t i = 0; i < count; ++i)
    {
        const Vector3f position = job.transform.MultiplyPoint3(source[i].position);
        // The whole vertex is copied before the new position is stored, or the copy would
        // overwrite it.
        destination[i] = source[i];
        destination[i].position = position;
        if (i >= job.uvBegin && i < job.uvEnd) // these coordinates are places, too
            destination[i].uv = TransformUV(job.transform, position.x, position.y);
    }
}

static void NudgeJob(void* jobs, uint32_t index)
{
    const NudgeJobData& job = static_cast<const NudgeJobData*>(jobs)[index];
    NudgeVertices(job, job.source, job.destination, job.count);
    // If secondCount is 0, the pointers of the second list are not read.
    NudgeVertices(job, job.secondSource, job.secondDestination, job.secondCount);
}

static void ConvertMeshJob(void* jobs, uint32_t index)
{
    const ConvertMeshJobData& job = static_cast<const ConvertMeshJobData*>(jobs)[index];
    for (int32_t i = 0; i < job.vertexCount; ++i)
    {
        const UIRVertex& source = job.source[i];
        // Copying everything first lets the fields that are not replaced below keep the source's
        // values.
        UIRVertex& vertex = job.destination[i] = source;
        vertex.position = job.transform.MultiplyPoint3(source.position);
        if (job.transformsUV)
            vertex.uv = TransformUV(job.transform, source.uv.x, source.uv.y);
        vertex.pageData = job.pageData;
        std::copy_n(job.ids.begin(), job.overridesShapeIds ? 4 : 3, vertex.ids.begin());
        // The flag is added to that of the source, so 2 and 1 give 3. The sum has to fit into 8
        // bits.
        vertex.flags[0] = uint8_t(source.flags[0] + job.addedFlag);
        std::copy_n(job.pageIds.begin(), 2, vertex.pageIds.begin());
        // The same switch decides about the fourth id above, so the shape's id and page are
        // replaced together or not at all.
        if (job.overridesShapeIds)
            std::copy_n(job.shapePageIds.begin(), 2, vertex.pageIds.begin() + UIRVertex::kFirstShapePageId);
        vertex.textureSlot = job.textureSlot;
    }
    (job.flipsWinding ? CopyIndicesFlipped : CopyIndices)(job.sourceIndices, job.destinationIndices, job.indexCount,
                                                          job.indexOffset);
}

static void CopyClosingMeshJob(void* jobs, uint32_t index)
{
    const CopyClosingMeshJobData& job = static_cast<const CopyClosingMeshJobData*>(jobs)[index];
    std::copy_n(job.source, std::max(job.vertexCount, 0), job.destination);
    CopyIndicesFlipped(job.sourceIndices, job.destinationIndices, job.indexCount, job.indexOffset);
}

static JobFence Schedule(JobForEachFunction function, void* jobs, int32_t count)
{
    JobFence fence;
    // The check has to come before the cast, which would turn -1 into 4294967295 jobs. Without
    // jobs the caller gets a fence for which nothing was scheduled.
    if (count > 0)
        ScheduleJobForEach(fence, function, jobs, uint32_t(count));
    return fence;
}

JobFence UIRJobs::ScheduleNudgeJobs(NudgeJobData* jobs, int32_t count)
{
    return Schedule(&NudgeJob, jobs, count);
}

JobFence UIRJobs::ScheduleConvertMeshJobs(ConvertMeshJobData* jobs, int32_t count)
{
    return Schedule(&ConvertMeshJob, jobs, count);
}

JobFence UIRJobs::ScheduleCopyClosingMeshJobs(CopyClosingMeshJobData* jobs, int32_t count)
{
    return Schedule(&CopyClosingMeshJob, jobs, count);
}

void BindMeshJobCalls()
{
    BindInternalCall<&UIRJobs::ScheduleNudgeJobs>(JOBS "::ScheduleNudgeJobs_Injected");
    BindInternalCall<&UIRJobs::ScheduleConvertMeshJobs>(JOBS "::ScheduleConvertMeshJobs_Injected");
    BindInternalCall<&UIRJobs::ScheduleCopyClosingMeshJobs>(JOBS "::ScheduleCopyClosingMeshJobs_Injected");
}
