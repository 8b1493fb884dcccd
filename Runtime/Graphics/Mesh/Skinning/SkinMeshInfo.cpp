#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Graphics/SharedMeshData.h"

#include <algorithm>

namespace
{
constexpr size_t kCacheLine = 64;
constexpr size_t kHeaderSize = (sizeof(SkinMeshInfo) + kCacheLine - 1) / kCacheLine * kCacheLine;
} // namespace

SkinMeshInfo* AllocateSkinMeshInfo(int32_t boneCount, int32_t blendShapeCount)
{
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
    SyncFence(info->matricesFence);
    if (info->sharedMeshData)
        info->sharedMeshData->Release();
    info->~SkinMeshInfo();
    FreeWithLabel(info, kMemTempJobAlloc);
}
