#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

class MetalContext;
struct RenderSurfaceMetal;
struct RenderTargetSetup;

/// Elements of arrays, and faces of cubes.
uint32_t GetSliceCount(const Gpu::Texture& texture);
Gpu::Extent GetLevelSize(const Gpu::Texture& texture, uint32_t level);

/// What is copied, and where to.
struct TextureCopyRegion
{
    struct Place
    {
        uint32_t slice = 0;
        uint32_t level = 0;
        Gpu::Origin origin; ///< in that level. It halves with each further one.
    };
    Place source;
    Place destination;
    uint32_t sliceCount = 1;
    uint32_t levelCount = 1;
    Gpu::Extent size; ///< in the first source level
};

// For the GPU to do. Whoever has a blit encoder has ended the render pass.

/// Between textures of one format.
void CopyTextureRegion(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, Gpu::Texture* destination,
                       const TextureCopyRegion& region);
/// All slices and levels.
void CopyWholeTexture(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, Gpu::Texture* destination);
/// Between any two formats whose pixels or blocks are of one size: the bytes stay as they are. The destination may be
/// replaced under its number, if it has one.
void CopyTextureConverting(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, TextureID destinationID,
                           Gpu::Texture* destination, const TextureCopyRegion& region);

/// Which part of a target is drawn into. The plane of a volume is in the origin.
TextureCopyRegion::Place GetTargetPlace(const RenderTargetSetup& setup, const RenderSurfaceMetal& surface);

/// Makes the smaller levels from the first. False when it has none, or the GPU can't.
bool GenerateSurfaceMipmaps(MetalContext& context, const RenderSurfaceMetal& surface);
/// Of targets that want their mip levels to follow what was drawn into the first. Returns whether there were any.
bool GenerateAutoMipmaps(MetalContext& context, const RenderTargetSetup& setup);
