#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/TextureDimension.h"

class GfxDeviceMetalBase;
class MetalContext;
struct TextureImages;

struct MetalTextureSize
{
    TextureDimension dimension = kTexDim2D;
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t depth = 1; ///< of arrays, their elements; of arrays of cubes, the cubes
    uint32_t mipCount = 1;
    uint32_t samples = 1;
};
Gpu::TextureDescriptor MakeTextureDescriptor(const MetalTextureSize& size, Gpu::PixelFormat format, uint32_t usage,
                                             Gpu::ResourceOptions options);

/// Makes an empty texture of the same size and format, in a heap if the other one is.
Gpu::Ref<Gpu::Texture> CreateTextureLike(const Gpu::Texture& texture, uint32_t extraUsage,
                                         Gpu::ResourceOptions options);

// These bring images to the GPU, and convert those whose format it can't read. The flags are TextureUploadFlags.

/// A texture on its way to the GPU.
struct TextureUpload
{
    Gpu::Ref<Gpu::Texture> texture;
    Gpu::Ref<Gpu::Texture> twin; ///< has the pixels, when the CPU can't write the other one
};
/// Makes the texture, and writes its pixels, if there are any. Any thread may call it.
bool PrepareTextureUpload(TextureDimension dimension, const TextureImages& images, uint32_t flags,
                          TextureUpload& upload);

// --- The device's thread ---

/// Completes the upload. Call it before anybody uses the texture.
void FinishTextureUpload(MetalContext& context, const TextureUpload& upload);
/// Does both at once. The number stands for the new texture from then on.
void UploadTexture(GfxDeviceMetalBase& device, TextureID id, TextureDimension dimension, TextureImages images,
                   uint32_t flags);

/// Replaces a part of a texture, for what is drawn from now on. The rows may have bytes between them.
struct TextureRegionData
{
    const void* pixels;
    size_t size;
    size_t rowBytes;
    GraphicsFormat format;
};
void UploadTextureRegion(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* texture, uint32_t level,
                         const Gpu::Region& region, const TextureRegionData& data, uint32_t slice = 0);
