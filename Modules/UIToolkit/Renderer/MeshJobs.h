#pragma once

#include "Modules/UIToolkit/Shapes/UIRVertex.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <cstddef>

// Copies finished meshes to where the graphics device reads them, on all threads at once. Scripts fill an array of
// records, whose destinations don't overlap, and leave it alone until the fence is done:
//
//     JobFence fence = UIRJobs::ScheduleConvertMeshJobs(records, count);

/// The job for an element that only moved. Both lists have their texture coordinates between the same vertices moved
/// along.
struct NudgeJobData
{
    const UIRVertex* source;
    UIRVertex* destination;
    int32_t count;
    const UIRVertex* secondSource;
    UIRVertex* secondDestination;
    int32_t secondCount;
    Matrix4x4f transform;
    int32_t uvBegin;
    int32_t uvEnd;
};
static_assert(sizeof(NudgeJobData) == 120 && offsetof(NudgeJobData, transform) == 44, "scripts have the same struct");

/// The job that brings an element's new mesh into a buffer that it shares with others.
struct ConvertMeshJobData
{
    const UIRVertex* source;
    UIRVertex* destination;
    int32_t vertexCount;
    Matrix4x4f transform;
    uint32_t transformsUV;
    uint32_t pageData;
    std::array<uint8_t, 4> ids; ///< the last one counts only if it overrides the shape's
    uint8_t addedFlag;
    std::array<uint8_t, 3> reserved;
    std::array<uint8_t, 4> pageIds; ///< two of them, and two that are not read
    std::array<uint8_t, 4> shapePageIds;
    uint32_t overridesShapeIds;
    float textureSlot;
    const uint16_t* sourceIndices;
    uint16_t* destinationIndices;
    int32_t indexCount;
    uint32_t indexOffset;
    uint32_t flipsWinding;
};
static_assert(sizeof(ConvertMeshJobData) == 152 && offsetof(ConvertMeshJobData, sourceIndices) == 120,
              "scripts have the same struct");

/// The job for a mesh that is drawn a second time from behind, to take a mask away again.
struct CopyClosingMeshJobData
{
    const UIRVertex* source;
    UIRVertex* destination;
    int32_t vertexCount;
    const uint16_t* sourceIndices;
    uint16_t* destinationIndices;
    int32_t indexCount;
    uint16_t indexOffset;
};
static_assert(sizeof(CopyClosingMeshJobData) == 48, "scripts have the same struct");

namespace UIRJobs
{
JobFence ScheduleNudgeJobs(NudgeJobData* jobs, int32_t count);
JobFence ScheduleConvertMeshJobs(ConvertMeshJobData* jobs, int32_t count);
JobFence ScheduleCopyClosingMeshJobs(CopyClosingMeshJobData* jobs, int32_t count);
} // namespace UIRJobs
