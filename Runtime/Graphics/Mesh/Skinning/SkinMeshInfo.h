#pragma once

#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <atomic>

class SharedMeshData;
struct BlendShapeData;

/// All that it takes to deform a mesh on a job's thread: first by its blend shapes, then by its bones. The bones'
/// places and the shapes' weights lie in the same block of memory.
///
///     SkinMeshInfo* info = AllocateSkinMeshInfo(boneCount, blendShapeCount);
///     ...                                       // whoever prepares it fills in all else
///     DeformSkinnedMesh(*info);
///     ReleaseSkinMeshInfo(info);
///
/// One thread prepares it, and one deforms, once. Any may drop the last reference.
///
/// As a geometry job it writes where the device says, in place of outputVertices.
struct SkinMeshInfo : GeometryJobOutput
{
    /// Of the mesh's first stream: positions, then normals and tangents, all of floats.
    const uint8_t* sourceVertices = nullptr;
    uint8_t* outputVertices = nullptr; ///< null: there is nothing to do
    int32_t stride = 0;                ///< of both
    int32_t vertexCount = 0;
    bool hasNormals = false;
    bool hasTangents = false; ///< only with normals

    const void* boneInfluences = nullptr;       ///< see SharedMeshData::GetBoneWeights
    int32_t bonesPerVertex = 0;                 ///< 1, 2, 4, or SharedMeshData::kVariableBoneCount
    int32_t boneCount = 0;                      ///< 0: only blend shapes move it
    Matrix4x4f* skinMatrices = nullptr;         ///< one for each bone. Without bones a single one, or null.
    const Matrix4x4f* normalMatrices = nullptr; ///< null: normals turn as the surface does

    const BlendShapeData* blendShapeData = nullptr;
    float* blendShapeWeights = nullptr;
    uint32_t blendShapeWeightCount = 0;
    float minBlendShapeWeight = 0;
    float maxBlendShapeWeight = 0;

    JobFence matricesFence; ///< of the job that works out the matrices
    bool releaseAfterDeform = true;
    SharedMeshData* sharedMeshData = nullptr; ///< a reference, for as long as the geometry is read
    std::atomic<uint32_t> referenceCount{1};
};

/// The first matrix is the identity.
SkinMeshInfo* AllocateSkinMeshInfo(int32_t boneCount, int32_t blendShapeCount);
/// Does nothing for null.
void ReleaseSkinMeshInfo(SkinMeshInfo* info);
/// Does the work on this thread.
void DeformSkinnedMesh(SkinMeshInfo& info);
/// DeformSkinnedMesh as a function for GfxDevice::ScheduleGeometryJobs.
void DeformSkinnedMeshJob(void* info);
