#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

class AsyncGPUReadbackData;
class Image;
class Material;
class MeshRenderer;
class Object;
class RenderTexture;

// Surfaces are drawn for global illumination by the "Meta" passes of their shaders: flat, as their lightmap has them,
// without any light. Main thread only.

enum MetaPassOutput
{
    kMetaAlbedo,  ///< four bytes a pixel, in gamma space
    kMetaEmission ///< four half-precision floats; of materials whose glow is real-time
};

struct MetaPassObject
{
    Vector4f lightmapScaleOffset;
    const MeshRenderer* renderer = nullptr; ///< null if a terrain is drawn, or nothing
    const Object* terrain = nullptr;        ///< null if a renderer is drawn, or nothing
    Vector4f terrainPart = {1, 1, 0, 0};    ///< the part of its texture
};

/// The last meta pass of the active subshader, or -1.
int32_t FindMetaPass(const Material& material);

/// Draws the objects, and waits for the picture. Its rows begin where the lightmap's do. Returns false without a device
/// that draws.
bool RenderMetaPass(MetaPassOutput output, const dynamic_array<MetaPassObject>& objects, Image& picture);

/// Does the same without waiting. The texture is to go back to the RenderBufferManager when the read-back is over.
/// Returns null when there is nothing to wait for.
RenderTexture* RenderMetaPassAsync(MetaPassOutput output, const dynamic_array<MetaPassObject>& objects, uint32_t width,
                                   uint32_t height, AsyncGPUReadbackData& readback);
