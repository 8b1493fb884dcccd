#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/Shaders/Batching/ShaderBatching.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

/// The buffers that batches bind, in the order of BatchedDraws::bindings.
enum BatchedBuffer
{
    kBatchedPerDraw,
    kBatchedInstances,
    kBatchedPerMaterial,
    kBatchedMetadata, ///< and two more, as InstancingMetadata::BufferKind
    kBatchedInstanceData = kBatchedMetadata + int(InstancingMetadata::kBufferCount),
    kBatchedBufferCount
};
/// Returns kBatchedBufferCount for other names.
BatchedBuffer GetBatchedBuffer(FastPropertyName name);

/// The textures that come with the object, not with its material.
enum PerDrawTexture
{
    kPerDrawDynamicLightmap,
    kPerDrawDynamicDirectionality,
    kPerDrawLightmap,
    kPerDrawLightmapDirectionality,
    kPerDrawProbeVolumeTexture,
    kPerDrawReflectionCube0,
    kPerDrawReflectionCube1,
    kPerDrawShadowMask,
    kPerDrawTextureCount
};
/// Returns kPerDrawTextureCount for other names.
PerDrawTexture GetPerDrawTexture(FastPropertyName name);

/// Where the programs of a pass look for what batches bind.
struct BatchBindings
{
    struct MaterialTexture
    {
        int32_t number; ///< among ShaderBatching::textures
        GfxTextureParam place;
    };

    /// `variants` are those that the pass was applied with. Returns false when one has a buffer where batches can't
    /// bind it.
    bool Read(const ShaderVariants& variants, const ShaderBatching& shader);

    uint64_t buffers[kBatchedBufferCount]; ///< see BatchedDraws::bindings
    GfxTextureParam perDrawTextures[kPerDrawTextureCount];
    dynamic_array<MaterialTexture> materialTextures{kMemTempAlloc}; ///< stage by stage
    uint8_t materialTextureCounts[kShaderTypeCount - 1];            ///< from kShaderVertex on
};
