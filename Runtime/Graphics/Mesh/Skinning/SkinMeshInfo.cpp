/*
 * Allocates, runs and frees the description of one mesh deformation, which holds its matrices and
 * weights in the same block. DeformSkinnedMesh waits for the matrices, then applies the shapes and
 * the bones, with a scratch buffer between them when it needs both. The job's variant only
 * redirects the output first and may drop a reference at the end.
 */
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Graphics/Mesh/Skinning/BlendShapes.h"
#include "Runtime/Graphics/Mesh/Skinning/NormalMatrices.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinVertices.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{
constexpr size_t kCacheLine = 64;
constexpr size_t kHeaderSize = RoundUp(sizeof(SkinMeshInfo), kCacheLine);
} // namespace

SkinMeshInfo* AllocateSkinMeshInfo(int32_t boneCount, int32_t blendShapeCount)
{
    // Even without bones there is room for one matrix, as PlaceVertices and BakeMesh use the
    // first. For 0 bones and 3 shapes, 64 + 12 bytes follow the header.
    const size_t matricesSize = std::max(boneCount, 1) * sizeof(Matrix4x4f);
    const size_t size = kHeaderSize + matricesSize + blendShapeCount * sizeof(float);
    auto* block = static_cast<uint8_t*>(AllocateWithLabel(size, kCacheLine, kMemTempJobAlloc));
    auto* info = new (block) SkinMeshInfo();
    info->skinMatrices = reinterpret_cast<Matrix4x4f*>(block + kHeaderSize);
    info->skinMatrices[0] = Matrix4x4f::identity;
    if (blendShapeCount > 0)
        info->blendShapeWeights = reinterpret_cast<float*>(block + kHeaderSize + matricesSize);
    return info;
}

void ReleaseSkinMeshInfo(SkinMeshInfo* info)
{
    if (!info || info->referenceCount.fetch_sub(1, std::memory_order_acq_rel) != 1)
        return;
    // The matrices' job may still write into this block, also when nobody deformed the mesh, so it
    // must end before the memory goes.
    SyncFence(info->matricesFence);
    if (info->sharedMeshData)
        info->sharedMeshData->Release();
    info->~SkinMeshInfo();
    FreeWithLabel(info, kMemTempJobAlloc);
}

/// Moves vertices that have no bones.
static void PlaceVertices(const SkinMeshInfo& info, size_t size)
{
    if (!info.skinMatrices)
        return;
    for (size_t offset = 0; offset < size; offset += uint32_t(info.stride))
    {
        auto* vectors = reinterpret_cast<Vector3f*>(info.outputVertices + offset);
        vectors[0] = info.skinMatrices->MultiplyPoint3(vectors[0]);
        // The flags count as 0 or 1, so with both the loop turns vectors 1 and 2, the normal and
        // the tangent's first three floats. The tangent's fourth stays as it is.
        for (int i = 1; i <= info.hasNormals + info.hasTangents; ++i)
            vectors[i] = info.skinMatrices->MultiplyVector3(vectors[i]);
    }
}

static void MoveByBones(SkinMeshInfo& info)
{
    const std::span<const Matrix4x4f> bones(info.skinMatrices, size_t(info.boneCount));
    dynamic_array<Matrix4x4f> normalMatrices(kMemTempAlloc);
    if (info.hasNormals && NeedNormalMatrices(bones))
    {
        normalMatrices.resize_uninitialized(bones.size());
        GetNormalMatrices(bones, normalMatrices.data());
        info.normalMatrices = normalMatrices.data();
    }
    SkinVertices(info);
    // The array dies with this call, so the pointer to it must not outlive it.
    info.normalMatrices = nullptr;
}

void DeformSkinnedMesh(SkinMeshInfo& info)
{
    SyncFence(info.matricesFence);
    if (!info.outputVertices)
        return;
    const size_t size = size_t(uint32_t(info.stride)) * uint32_t(info.vertexCount);
    if (info.boneCount == 0)
    {
        if (info.blendShapeWeightCount == 0)
            memcpy(info.outputVertices, info.sourceVertices, size);
        else
            ApplyBlendShapes(info, info.outputVertices);
        return PlaceVertices(info, size);
    }
    if (info.blendShapeWeightCount == 0)
        return MoveByBones(info);

    constexpr size_t kReadBehindLast = 16;
    dynamic_array<uint8_t> moved(kMemTempAlloc);
    moved.resize_uninitialized(size + kReadBehindLast);
    ApplyBlendShapes(info, moved.data());
    // The bones read the shaped vertices from the scratch buffer. The old pointer is put back
    // below, because the buffer is gone after the return.
    const uint8_t* source = std::exchange(info.sourceVertices, moved.data());
    MoveByBones(info);
    info.sourceVertices = source;
}

void DeformSkinnedMeshJob(void* userData)
{
    SkinMeshInfo& info = *static_cast<SkinMeshInfo*>(userData);
    if (info.vertices)
        info.outputVertices = static_cast<uint8_t*>(info.vertices);
    DeformSkinnedMesh(info);
    // This may free the block, so nothing may touch info afterwards.
    if (info.releaseAfterDeform)
        ReleaseSkinMeshInfo(&info);
}
