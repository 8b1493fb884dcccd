#pragma once

#include "Runtime/GfxDevice/GfxBuffer.h"

/// The channels of a mesh's vertices, besides positions, for the compute shaders that move them.
enum GpuSkinningChannels : uint32_t
{
    kGpuSkinningPositions = 1, ///< always
    kGpuSkinningNormals = 2,
    kGpuSkinningTangents = 4
};

/// Moves a mesh's vertices by its bones.
struct SkinningDispatch
{
    GfxBuffer* vertices;
    GfxBuffer* boneWeights;
    GfxBuffer* bones; ///< their matrices, and perhaps those for normals
    GfxBuffer* output;
    uint32_t firstNormalMatrix; ///< 0: there are none
    uint32_t vertexCount;
    uint32_t bonesPerVertex; ///< 1, 2, 4, or 255 when it varies
    uint32_t channels;       ///< GpuSkinningChannels
};

/// Moves vertices towards those of a blend shape.
struct BlendShapeDispatch
{
    GfxBuffer* vertices;
    GfxBuffer* blendShapeVertices;
    uint32_t firstVertex;
    uint32_t vertexCount;
    uint32_t channels;
    float weight;
};

/// The kernel in the engine's own compute shader. -1 when there is none.
int32_t GetSkinningKernel(uint32_t bonesPerVertex, uint32_t channels);
int32_t GetBlendShapeKernel(uint32_t channels);

// Whether the shader is there, and the device can run that kernel. Main thread only.
bool IsSkinningKernelSupported(uint32_t bonesPerVertex, uint32_t channels);
bool IsBlendShapeKernelSupported(uint32_t channels);
