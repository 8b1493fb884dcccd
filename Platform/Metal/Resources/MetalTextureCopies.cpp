/*
 * Records texture copies and mipmap generation into blit encoders, and works out which slice,
 * level and depth a render target setup means. CopyTextureConverting is the entry for textures
 * whose formats may differ: it clips the region, then copies directly, through a view in the
 * source's format, or through a buffer. All three ways walk the region with ForEachImage. A
 * region's origins and size are in pixels of its first level, and are halved for each level after
 * it. The copies are only recorded here, in an order that matters where one reads what another
 * wrote.
 */
#include "Platform/Metal/Resources/MetalTextureCopies.h"

#include "Platform/Metal/MetalContext.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Platform/Metal/Resources/MetalTextureUpload.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

namespace
{
Gpu::Origin Shift(const Gpu::Origin& origin, uint32_t levels)
{
    return {origin.x >> levels, origin.y >> levels, origin.z >> levels};
}

/// Small levels of compressed textures still have a whole block.
Gpu::Extent Shift(const Gpu::Extent& size, uint32_t levels, uint32_t blockEdge)
{
    // This lifts sizes below one block but doesn't round others up: with blocks of 4, a width of
    // 20 gives 10 at level 1, and 4 rather than 2 at level 3.
    return {std::max(size.width >> levels, blockEdge), std::max(size.height >> levels, blockEdge),
            std::max(size.depth >> levels, 1U)};
}

uint32_t CountBlocks(uint32_t pixels, uint32_t blockEdge)
{
    return DivideUp(pixels, blockEdge);
}

template <class Function>
void ForEachImage(const TextureCopyRegion& region, Function function)
{
    // Slice and level count from 0 within the region, so the callbacks add the first slice and
    // level of each place.
    for (uint32_t slice = 0; slice < region.sliceCount; ++slice)
        for (uint32_t level = 0; level < region.levelCount; ++level)
            function(slice, level);
}

/// The bytes are brought to where the other texture expects them.
void CopyThroughBuffer(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, Gpu::Texture* destination,
                       const TextureCopyRegion& region)
{
    const uint32_t blockBytes = GetMetalFormatBlockBytes(source->GetPixelFormat());
    const uint32_t sourceEdge = GetMetalFormatBlockEdge(source->GetPixelFormat());
    const uint32_t destinationEdge = GetMetalFormatBlockEdge(destination->GetPixelFormat());
    // Bytes can only be reinterpreted when a block of one format takes as many as a block of the
    // other. Otherwise nothing is copied, and the caller isn't told.
    if (blockBytes == 0 || blockBytes != GetMetalFormatBlockBytes(destination->GetPixelFormat()))
        return;
    const auto getBlocks = [&](uint32_t level)
    {
        const Gpu::Extent size = Shift(region.size, level, sourceEdge);
        return Gpu::Extent{CountBlocks(size.width, sourceEdge), CountBlocks(size.height, sourceEdge), size.depth};
    };
    // The first level is the largest, so a buffer of its size serves every image. The 64-bit
    // product matters: 16384 x 16384 blocks of 16 bytes make 4 GiB, which would wrap to 0 in 32
    // bits.
    const Gpu::Extent most = getBlocks(0);
    const Gpu::Ref<Gpu::Buffer> buffer =
        NewMetalBuffer(nullptr, uint64_t(most.width) * most.height * most.depth * blockBytes, Gpu::kStorageModePrivate);
    if (!buffer)
        return;
    ForEachImage(region,
                 [&](uint32_t slice, uint32_t level)
                 {
                     const Gpu::Extent blocks = getBlocks(level);
                     const uint64_t rowBytes = uint64_t(blocks.width) * blockBytes;
                     const uint64_t imageBytes = rowBytes * blocks.height;
                     // Each image is read back out of the buffer before the next one overwrites it
                     // at offset 0, so these two copies must stay paired.
                     encoder.Copy(source, region.source.slice + slice, region.source.level + level,
                                  Shift(region.source.origin, level), Shift(region.size, level, sourceEdge), buffer, 0,
                                  rowBytes, imageBytes);
                     // The size is given in the destination's pixels. A 64 x 64 source with 4 x 4
                     // blocks of 16 bytes has 16 x 16 blocks, in rows of 256 bytes, and fills 16 x
                     // 16 pixels of an uncompressed format with 16 bytes each. In the other
                     // direction, 16 x 16 pixels fill 64 x 64.
                     encoder.Copy(buffer, 0, rowBytes, imageBytes,
                                  {blocks.width * destinationEdge, blocks.height * destinationEdge, blocks.depth},
                                  destination, region.destination.slice + slice, region.destination.level + level,
                                  Shift(region.destination.origin, level));
                 });
}
} // namespace

uint32_t GetSliceCount(const Gpu::Texture& texture)
{
    const bool isCube = texture.GetType() == Gpu::TextureType::Cube || texture.GetType() == Gpu::TextureType::CubeArray;
    // Metal counts whole cubes in the array length, while copies address single faces: an array of
    // 4 cubes has 24 slices.
    return texture.GetArrayLength() * (isCube ? 6 : 1);
}

Gpu::Extent GetLevelSize(const Gpu::Texture& texture, uint32_t level)
{
    return Shift(Gpu::Extent{texture.GetWidth(), texture.GetHeight(), texture.GetDepth()}, level, 1);
}

void CopyTextureRegion(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, Gpu::Texture* destination,
                       const TextureCopyRegion& region)
{
    const uint32_t edge = GetMetalFormatBlockEdge(source->GetPixelFormat());
    ForEachImage(region,
                 [&](uint32_t slice, uint32_t level)
                 {
                     encoder.Copy(source, region.source.slice + slice, region.source.level + level,
                                  Shift(region.source.origin, level), Shift(region.size, level, edge), destination,
                                  region.destination.slice + slice, region.destination.level + level,
                                  Shift(region.destination.origin, level));
                 });
    // The GPU has changed only its own copy of a managed texture. Without this, the CPU would go
    // on reading the old pixels.
    if (destination->GetStorageMode() == Gpu::StorageMode::Managed)
        encoder.Synchronize(destination);
}

// The source decides how many slices and levels are copied, so the destination needs at least as
// many, and the same size.
void CopyWholeTexture(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, Gpu::Texture* destination)
{
    CopyTextureRegion(encoder, source, destination,
                      {.sliceCount = GetSliceCount(*source),
                       .levelCount = source->GetMipmapLevelCount(),
                       .size = GetLevelSize(*source, 0)});
}

/// Cuts the size off where the texture ends: dynamic resolution may have made it smaller than the caller knows.
static void ClipSize(Gpu::Extent& size, const Gpu::Texture& texture, const TextureCopyRegion::Place& place)
{
    const Gpu::Extent level = GetLevelSize(texture, place.level);
    // The inner minimum keeps the subtraction from wrapping when the origin lies outside. In a
    // level 256 wide, a width of 100 at x = 200 becomes 56, and at x = 300 it becomes 0. Depth
    // isn't clipped.
    size.width = std::min(size.width, level.width - std::min(place.origin.x, level.width));
    size.height = std::min(size.height, level.height - std::min(place.origin.y, level.height));
}

void CopyTextureConverting(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* source, TextureID destinationID,
                           Gpu::Texture* destination, const TextureCopyRegion& given)
{
    TextureCopyRegion region = given;
    ClipSize(region.size, *source, region.source);
    const Gpu::PixelFormat format = source->GetPixelFormat();
    // The size is in source pixels, so it can be held against the destination only if both have
    // equal blocks. Otherwise 64 source pixels may well fit into 16 of the destination's.
    if (GetMetalFormatBlockEdge(format) == GetMetalFormatBlockEdge(destination->GetPixelFormat()))
        ClipSize(region.size, *destination, region.destination);
    if (region.size.width == 0 || region.size.height == 0)
        return;
    if (format == destination->GetPixelFormat())
        return CopyTextureRegion(encoder, source, destination, region);

    Gpu::Ref<Gpu::Texture> target = destination;
    const bool mayHaveViews = target->GetUsage() & Gpu::kTextureUsagePixelFormatView;
    // Replacing the texture object takes an ID under which to swap it, and isn't done for render
    // targets. Those without view usage go through the buffer instead.
    const bool isReplaceable = destinationID != kNoTextureID && !(target->GetUsage() & Gpu::kTextureUsageRenderTarget);
    if (!AreMetalFormatsViewCompatible(format, target->GetPixelFormat()) || !(mayHaveViews || isReplaceable))
        return CopyThroughBuffer(encoder, source, destination, region);
    if (!mayHaveViews)
    {
        target = CreateTextureLike(*destination, Gpu::kTextureUsagePixelFormatView, destination->GetOptions());
        if (!target)
            return;
        target->label = destination->label;
        // The region may cover only a part, so the old contents must be in the new texture before
        // the region is copied over them. From here on `target` is the one to write to, not
        // `destination`.
        CopyWholeTexture(encoder, destination, target);
        SwapTextureObject(destinationID, destination, target);
    }
    // The view spans all levels and slices, so the region's numbers hold for it unchanged. In the
    // source's format, the copy becomes one between equal formats, which moves the bits as they
    // are.
    const Gpu::Ref<Gpu::Texture> view = target->NewTextureView(
        format, target->GetType(), {0, target->GetMipmapLevelCount()}, {0, GetSliceCount(*target)});
    if (view)
        CopyTextureRegion(encoder, source, view, region);
    else
        CopyThroughBuffer(encoder, source, target, region);
}

bool GenerateSurfaceMipmaps(MetalContext& context, const RenderSurfaceMetal& surface)
{
    // A multisampled texture has no mipmaps in Metal, so the resolved one is preferred where there
    // is one.
    Gpu::Texture* const texture = surface.resolveTexture ? surface.resolveTexture : surface.texture;
    if (!(surface.flags & kSurfaceCreateMipmap) || !texture || texture->GetMipmapLevelCount() < 2 ||
        !IsMetalFormatFilterable(texture->GetPixelFormat()))
        return false;
    context.GetBlitEncoder()->GenerateMipmaps(texture);
    return true;
}

bool GenerateAutoMipmaps(MetalContext& context, const RenderTargetSetup& setup)
{
    bool hasGenerated = false;
    // A surface needs both flags: the automatic one here, and kSurfaceCreateMipmap in
    // GenerateSurfaceMipmaps. The |= calls that for each such surface, where a short-circuiting ||
    // would stop after the first success.
    for (uint32_t i = 0; i < setup.colorCount; ++i)
        if (setup.color[i] && setup.color[i]->flags & kSurfaceCreateAutoGenerateMips)
            hasGenerated |= GenerateSurfaceMipmaps(context, *GetMetal(setup.color[i]));
    return hasGenerated;
}

TextureCopyRegion::Place GetTargetPlace(const RenderTargetSetup& setup, const RenderSurfaceMetal& surface)
{
    TextureCopyRegion::Place place;
    const Gpu::Texture* const texture = surface.texture ? surface.texture : surface.resolveTexture;
    // Without a texture the only level is 0. With 5 levels, a requested level of 7 becomes 4, and
    // a negative one becomes 0.
    const int32_t lastLevel = texture ? int32_t(texture->GetMipmapLevelCount()) - 1 : 0;
    place.level = uint32_t(std::clamp(setup.mipLevel, 0, lastLevel));
    const auto element = uint32_t(std::max(setup.depthSlice, 0));
    // The depth slice means an array slice, or a z position in a 3D texture. For cube arrays it is
    // taken as the slice directly and cubeFace is ignored; only single cubes use the face. Other
    // dimensions keep the place's default slice and origin.
    if (surface.dimension == kTexDim2DArray || surface.dimension == kTexDimCubeArray)
        place.slice = element;
    else if (surface.dimension == kTexDim3D)
        place.origin.z = element;
    else if (surface.dimension == kTexDimCube)
        place.slice = uint32_t(std::clamp(setup.cubeFace, 0, 5));
    return place;
}
