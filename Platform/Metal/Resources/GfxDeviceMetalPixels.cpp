/*
 * Copies pixels of the current render target into an image or into another texture. Both ways
 * first end the pass, choose the texture with single samples, and turn y around, since a texture's
 * rows count from above. ReadPixels refuses a range outside of the surface and waits for the GPU.
 * A grab clamps its range instead and takes the cheapest way that fits: a plain copy for equal
 * formats, else a draw by the blitter, else a round trip through the CPU.
 */
#include "Platform/Metal/Draws/MetalBlitter.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureUpload.h"
#include "Runtime/GfxDevice/MemorylessDepth.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
/// The texture that has the surface's pixels: with several samples, the one into which they are resolved.
Gpu::Texture* GetPixels(const RenderSurfaceMetal& surface)
{
    // A blit can't copy samples into a plain buffer, so the resolved pixels are wanted. If the
    // resolve surface has no texture record, the line below decides.
    if (surface.samples > 1 && surface.resolveSurface)
        if (const MetalTextureRecord* const record = GetTextureRecord(surface.resolveSurface->textureID))
            return record->texture;
    return surface.resolveTexture ? surface.resolveTexture : surface.texture;
}

bool CheckReadable(const Gpu::Texture& texture)
{
    // Metal lets a framebuffer-only texture be drawn into, but not be the source of a blit.
    if (texture.IsFramebufferOnly())
        LogError("Metal: Cannot read pixels from write-only backbuffer. Uncheck 'Metal Write-Only Backbuffer' in "
                 "PlayerSettings.");
    return !texture.IsFramebufferOnly();
}

/// Some of a texture's pixels in the processor's memory.
struct ReadPixelsData
{
    // The image points into this buffer's memory, so keep the two together for as long as the
    // pixels are used.
    Gpu::Ref<Gpu::Buffer> buffer;
    ImageReference image;
};

/// Waits for the GPU. Without a buffer when there is no memory.
ReadPixelsData ReadSurfacePixels(MetalContext& context, Gpu::Texture* texture, const TextureCopyRegion::Place& place,
                                 const Gpu::Extent& size)
{
    const GraphicsFormat format = GetGraphicsFormatFromMetal(texture->GetPixelFormat());
    const int rowBytes = ComputeTextureRowBytes(int(size.width), format);
    // Widened before multiplying, so that a large image doesn't overflow an int. Rows of 400 bytes
    // and a height of 50 give 20000.
    const uint64_t imageBytes = uint64_t(rowBytes) * size.height;
    ReadPixelsData data;
    if (imageBytes == 0)
        return data;
    data.buffer = NewMetalBuffer(nullptr, imageBytes, Gpu::kStorageModeManaged);
    if (!data.buffer)
        return data;
    Gpu::BlitCommandEncoder* const encoder = context.GetBlitEncoder();
    encoder->Copy(texture, place.slice, place.level, place.origin, size, data.buffer, 0, uint64_t(rowBytes),
                  imageBytes);
    // The memory is managed, so without this the CPU would not see what the GPU copied.
    encoder->Synchronize(data.buffer);
    context.Commit(MetalWait::Completed);
    data.image = ImageReference(int(size.width), int(size.height), rowBytes, format, data.buffer->GetContents());
    return data;
}
} // namespace

void GfxDeviceMetalBase::EndPassForReading()
{
    const RenderTargetSetup& targets = m_Context.state.targets;
    const GfxLoadAction* const colorActions = targets.colorLoadActions;
    // If a clear is due but nothing was drawn yet, no pass has begun and the texture still has its
    // old pixels. Opening an encoder and ending it carries out the clear before the copy.
    if (std::find(colorActions, colorActions + targets.colorCount, kGfxLoadClear) !=
            colorActions + targets.colorCount ||
        (targets.depth && targets.depthLoadAction == kGfxLoadClear))
        EnsureRenderEncoder(); // a pass clears as it begins
    EndRenderEncoding();
}

bool GfxDeviceMetal::ReadPixels(ImageReference& destination, int x, int y, int width, int height, int destinationX,
                                int destinationY)
{
    auto* const surface = GetMetal(GetActiveRenderColorSurface(0));
    if (!surface || !surface->HasTextures())
    {
        LogError("Reading pixels from the depth-only render texture");
        return false;
    }
    if (surface->flags & kSurfaceCreateMemoryless)
    {
        LogError("Reading pixels from the memoryless render texture");
        return false;
    }
    TextureCopyRegion::Place place = GetTargetPlace(m_Context.state.targets, *surface);
    // Bounds are those of the mip level that is drawn into: a width of 1024 at level 3 is 128, and
    // small levels stop at 1.
    const int64_t surfaceWidth = std::max(surface->width >> place.level, 1);
    const int64_t surfaceHeight = std::max(surface->height >> place.level, 1);
    // The sums are made in 64 bits, since x + width could overflow an int and slip through.
    if (x < 0 || y < 0 || int64_t(x) + width > surfaceWidth || int64_t(y) + height > surfaceHeight)
    {
        LogError("Reading pixels out of bounds of the current active render texture");
        return false;
    }
    if (width < 0 || height < 0)
    {
        LogError("Trying a to read a negative amount of pixels");
        return false;
    }
    // Must come before GetPixels, which looks at the surface's textures.
    PickUpDrawableTexture(*surface);
    Gpu::Texture* const texture = GetPixels(*surface);
    if (!texture || !CheckReadable(*texture))
        return false;
    EndPassForReading();

    // Dynamic resolution may have made the texture smaller than the surface says.
    const Gpu::Extent all = GetLevelSize(*texture, place.level);
    // Cuts the size down to the real texture. With nothing left, the call still succeeds and the
    // destination stays as it was.
    const int readWidth = std::min(width, int(all.width) - x);
    const int readHeight = std::min(height, int(all.height) - y);
    if (readWidth < 1 || readHeight < 1)
        return true;
    // Rows lie from above, unless they were drawn upside down. The caller knows about that, and turns them around.
    place.origin.x = uint32_t(x);
    // In a texture 100 high, 20 rows from y = 10 begin at 100 - (10 + 20) = 70 from above.
    place.origin.y = uint32_t(m_InvertProjectionMatrix ? y : int(all.height) - (y + readHeight));
    // If 50 rows were asked for and 30 exist, the image moves by 20, so that the missing rows are
    // at the right end after the caller has turned it around.
    if (m_InvertProjectionMatrix)
        destinationY += height - readHeight;
    const ReadPixelsData pixels =
        ReadSurfacePixels(m_Context, texture, place, {uint32_t(readWidth), uint32_t(readHeight)});
    destination.ClipImage(destinationX, destinationY, readWidth, readHeight)
        .BlitImage(0, 0, pixels.image, kBlitCopy, true);
    return true;
}

bool GfxDeviceMetal::ReadbackImage(int x0, int y0, int x1, int y1, ImageReference& destination)
{
    // Takes corners, with the second one outside: 0, 0 to 64, 64 reads 64 by 64 pixels.
    return ReadPixels(destination, x0, y0, x1 - x0, y1 - y0, 0, 0);
}

// --- Grabs ---

/// Copies into a slice of the destination.
static void GrabIntoTexture(GfxDeviceMetalBase& device, const RenderSurfaceMetal& source, Gpu::Texture* destination,
                            uint32_t slice, const TextureCopyRegion::Place& place, const Gpu::Extent& size)
{
    MetalContext& context = device.GetContext();
    Gpu::Texture* const texture = GetPixels(source);
    // A blit copies bytes without converting them, so it serves only equal formats.
    if (texture->GetPixelFormat() == destination->GetPixelFormat())
        return CopyTextureRegion(*context.GetBlitEncoder(), texture, destination,
                                 {.source = place, .destination = {.slice = slice}, .size = size});

    MetalBlitter& blitter = GetMainMetalDevice()->GetBlitter();
    // The blitter is given slices and a level but no rectangle, so it can be used only when a
    // whole level fills the whole destination.
    const bool isWhole = place.origin == Gpu::Origin() && size == GetLevelSize(*texture, place.level) &&
                         size == GetLevelSize(*destination, 0);
    if (isWhole && blitter.PrepareBlitter(destination))
        return blitter.BlitTexture(&device, nullptr, texture,
                                   {.sourceSlice = place.slice, .sourceLevel = place.level, .targetSlice = slice});

    // The slow way: it commits the frame's commands and waits, for each slice anew.
    const ReadPixelsData pixels = ReadSurfacePixels(context, texture, place, size);
    if (!pixels.buffer)
        return;
    const auto rowBytes = size_t(pixels.image.GetRowBytes());
    // The encoder is asked for again, because ReadSurfacePixels has committed the commands to
    // which the earlier one belonged.
    UploadTextureRegion(*context.GetBlitEncoder(), destination, 0, {{}, size},
                        {pixels.image.GetPixels(), rowBytes * size.height, rowBytes, pixels.image.GetFormat()}, slice);
}

void GfxDeviceMetalBase::GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle, int x, int y, int width,
                                               int height)
{
    const RenderSurfaceBase* const depth = GetActiveRenderDepthSurface();
    // Memoryless depth exists only during its pass and would be lost if the pass ended for the
    // copy, so this grab is given up.
    if (depth && depth->flags & kSurfaceCreateMemoryless)
    {
        if (IsMemorylessDepthForced())
            LogWarning("Metal: Cannot grab pixels into RenderTexture if current render target is framebuffer with "
                       "memoryless depth, because this would require depth store (In PlayerSettings change Memoryless "
                       "Depth to 'Unused' or 'Automatic')");
        SetMemorylessDepthSwitch(false);
        return;
    }
    const auto* const source = GetMetal(GetActiveRenderColorSurface(0));
    auto* const destination = GetMetal(color);
    if (!source || !destination || !GetPixels(*source) || !destination->texture || !CheckReadable(*GetPixels(*source)))
        return;
    const MetalCaps& caps = GetMetalCaps();
    if (source->samples > 1 && !caps.supportsDeferredStoreActions && !caps.supportsStoreAndMultisampleResolve)
        LogWarning("Metal: GrabPass was requested with MSAA RenderTarget and MTLStoreActionStoreAndMultisampleResolve "
                   "not supported.\nThis will result in MSAA rt being resolved but not stored, hence rendering to it "
                   "after GrabPass will be broken.");
    EndPassForReading();

    TextureCopyRegion::Place place = GetTargetPlace(m_Context.state.targets, *source);
    const Gpu::Extent all = GetLevelSize(*GetPixels(*source), place.level);
    const Gpu::Extent room = GetLevelSize(*destination->texture, 0);
    const int top = m_InvertProjectionMatrix ? y : int(all.height) - (y + height);
    // Clamping the origin to the texture's size keeps the unsigned subtractions below from
    // wrapping. With a width of 100, x = 90 and a width of 20 give 100 - 90 = 10 pixels, or fewer
    // if the destination is narrower.
    place.origin.x = uint32_t(std::clamp(x, 0, int(all.width)));
    place.origin.y = uint32_t(std::clamp(top, 0, int(all.height)));
    const Gpu::Extent size = {uint32_t(std::clamp(width, 0, int(std::min(all.width - place.origin.x, room.width)))),
                              uint32_t(std::clamp(height, 0, int(std::min(all.height - place.origin.y, room.height))))};
    if (size.width == 0 || size.height == 0)
        return;
    const bool hasBothEyes = m_Context.state.targets.depthSlice == kAllDepthSlices; // each in a slice
    // The smaller count of slices keeps both textures in range. Source and destination slices
    // advance together in the loop.
    const uint32_t count =
        hasBothEyes ? std::min(GetSliceCount(*GetPixels(*source)), GetSliceCount(*destination->texture)) : 1;
    for (uint32_t slice = 0; slice < count; ++slice, ++place.slice)
        GrabIntoTexture(*this, *source, destination->texture, slice, place, size);
    EndRenderEncoding();
    // The next pass into the destination has to load the grabbed pixels; a clear would wipe them
    // out.
    destination->loadAction = kGfxLoad;
}
