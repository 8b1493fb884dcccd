#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

class MetalContext;
struct RenderSurfaceMetal;
struct RenderTargetSetup;

/// How many slices it has: elements of an array, or faces of cubes.
uint32_t GetSliceCount(const Gpu::Texture& texture);
Gpu::Extent GetLevelSize(const Gpu::Texture& texture, uint32_t level);

/// The source and the destination of a copy.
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

// The GPU does these copies. A blit encoder exists only after the render pass has ended.

/// Copies between textures of one format.
void CopyTextureRegion(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, Gpu::Texture* destination,
                       const TextureCopyRegion& region);
/// Copies all slices and levels.
void CopyWholeTexture(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, Gpu::Texture* destination);
/// Copies between any two formats whose pixels or blocks are of one size: the bytes stay as they are. The destination
/// may be replaced under its number, if it has one.
void CopyTextureConverting(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, TextureID destinationID,
                           Gpu::Texture* destination, const TextureCopyRegion& region);

/// Returns the part of a target that is drawn into. The plane of a volume is in the origin.
TextureCopyRegion::Place GetTargetPlace(const RenderTargetSetup& setup, const RenderSurfaceMetal& surface);

/// Makes the smaller levels from the first. Returns false when the surface has none, or the GPU can't.
bool GenerateSurfaceMipmaps(MetalContext& context, const RenderSurfaceMetal& surface);
/// Does so for all targets that want to follow what was drawn into their first level. Returns whether there were any.
bool GenerateAutoMipmaps(MetalContext& context, const RenderTargetSetup& setup);
