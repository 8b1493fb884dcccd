/*
 * Brings images from the CPU into Metal textures. For a whole texture, PrepareTextureUpload picks
 * the format and level count and writes the pixels, either straight into the texture or into a
 * twin that the CPU can reach. FinishTextureUpload then has the GPU copy the twin, and needs an
 * upload for which the first step returned true. UploadTexture runs both and enters the result in
 * the texture table. Parts of a texture take another way: their rows are packed, converted if need
 * be, put into scratch memory and copied from there by the blit encoder.
 */
#include "Platform/Metal/Resources/MetalTextureUpload.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalHeapManager.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/TextureImages.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

Gpu::TextureDescriptor MakeTextureDescriptor(const MetalTextureSize& size, Gpu::PixelFormat format, uint32_t usage,
                                             Gpu::ResourceOptions options)
{
    using enum Gpu::TextureType;
    const bool hasSamples = size.samples > 1;
    // Decides what size.depth means. Four cubes in an array give a depth of 1 and an array length
    // of 4, while a volume with 4 planes gives a depth of 4 and a length of 1.
    const bool isArray = size.dimension == kTexDim2DArray || size.dimension == kTexDimCubeArray;
    Gpu::TextureDescriptor descriptor;
    // Several samples change the type of flat textures and their arrays only. Cubes and volumes
    // keep theirs.
    switch (size.dimension)
    {
    case kTexDim3D:
        descriptor.type = Type3D;
        break;
    case kTexDimCube:
        descriptor.type = Cube;
        break;
    case kTexDim2DArray:
        descriptor.type = hasSamples ? Type2DMultisampleArray : Type2DArray;
        break;
    case kTexDimCubeArray:
        descriptor.type = CubeArray;
        break;
    default:
        descriptor.type = hasSamples ? Type2DMultisample : Type2D;
    }
    descriptor.pixelFormat = format;
    descriptor.width = size.width;
    descriptor.height = size.height;
    descriptor.depth = isArray ? 1 : size.depth;
    descriptor.arrayLength = isArray ? size.depth : 1;
    descriptor.mipmapLevelCount = size.mipCount;
    descriptor.sampleCount = size.samples;
    descriptor.usage = usage;
    descriptor.resourceOptions = options;
    return descriptor;
}

Gpu::Ref<Gpu::Texture> CreateTextureLike(const Gpu::Texture& texture, uint32_t extraUsage, Gpu::ResourceOptions options)
{
    Gpu::TextureDescriptor descriptor = texture.GetDescriptor();
    // The usage of the other texture stays; extraUsage can only add to it. The options, however,
    // replace the old ones.
    descriptor.usage |= extraUsage;
    descriptor.resourceOptions = options;
    return texture.GetHeap() ? GetMainMetalDevice()->GetHeaps().AllocateHeapTexture(descriptor, false)
                             : GetMetalDevice()->NewTexture(descriptor);
}

// --- Whole textures ---

namespace
{
/// Older systems have no volumes of such blocks.
bool MustUnpackVolume(TextureDimension dimension, GraphicsFormat format)
{
    // On Apple GPUs either an old family or an old system is enough. For other GPUs this is false,
    // and ChooseFormat relies on the general check of format support.
    const MetalCaps& caps = GetMetalCaps();
    return dimension == kTexDim3D && IsASTCFormat(format) && caps.isAppleGpu &&
           (caps.appleGPUFamily < 2 || caps.systemVersionLevel < kMetalSystem10_15);
}

/// The GPU has no levels that are smaller than a block.
int ChooseMipCount(TextureDimension dimension, const TextureImages& images, GraphicsFormat dataFormat)
{
    // Volumes keep their count as it is; the limit below is for flat images and cubes.
    if (dimension == kTexDim3D)
        return images.mipCount;
    const bool isCube = dimension == kTexDimCube || dimension == kTexDimCubeArray;
    const bool isPVRTC4 = (dataFormat >= kFormatRGB_PVRTC_4BPP_SRGB && dataFormat <= kFormatRGB_PVRTC_4BPP_UNorm) ||
                          (dataFormat >= kFormatRGBA_PVRTC_4BPP_SRGB && dataFormat <= kFormatRGBA_PVRTC_4BPP_UNorm);
    // Cubes in these formats are held to a limit of 16 pixels instead of the block's own width, so
    // they end up with fewer levels.
    const int block = isCube && isPVRTC4 ? 16 : GetBlockWidth(dataFormat);
    if (block > images.width || block > images.height)
        return 1;
    // For 256 x 256 pixels and blocks of 4 this is 9 - 3 + 1 = 7 levels, the last of them 4 x 4.
    // The test above guarantees at least 1, as clamp needs an upper bound that isn't below the
    // lower one.
    const int most =
        CalculateMipMapCount3D(images.width, images.height, 1) - CalculateMipMapCount3D(block, block, 1) + 1;
    return std::clamp(images.mipCount, 1, most);
}

bool IsAsBefore(const Gpu::Texture& texture, const Gpu::TextureDescriptor& descriptor)
{
    // Compares what the images decide: type, format, size and levels. Usage and resource options
    // play no part.
    const Gpu::TextureDescriptor& before = texture.GetDescriptor();
    return before.type == descriptor.type && before.pixelFormat == descriptor.pixelFormat &&
           before.width == descriptor.width && before.height == descriptor.height && before.depth == descriptor.depth &&
           before.arrayLength == descriptor.arrayLength && before.mipmapLevelCount == descriptor.mipmapLevelCount;
}

void WriteImages(Gpu::Texture& texture, const TextureImages& images, GraphicsFormat dataFormat)
{
    // Goes by the texture's level count, not the images', so levels that ChooseMipCount dropped
    // are never written.
    images.ForEach(dataFormat, int(texture.GetMipmapLevelCount()),
                   [&](int layer, int mip, int width, int height, int depth, size_t size, const uint8_t* pixels)
                   {
                       // The rows of these formats lie intertwined.
                       const bool hasRows = !IsPVRTCFormat(dataFormat);
                       // The bytes of one plane. A level of 64 x 64 x 8 pixels with 4 bytes each
                       // has 131072 bytes, so a plane has 16384 and a row 256. Formats without
                       // rows pass 0 for both, as Metal asks for.
                       const size_t imageBytes = hasRows ? size / size_t(depth) : 0;
                       const int rowBytes = hasRows ? ComputeBlockRowBytes(width, dataFormat) : 0;
                       texture.ReplaceRegion({{}, {uint32_t(width), uint32_t(height), uint32_t(depth)}}, uint32_t(mip),
                                             uint32_t(layer), pixels, uint64_t(rowBytes), imageBytes);
                   });
}

/// The texture's format on this card. Invalid when it can't have it.
Gpu::PixelFormat ChooseFormat(TextureDimension dimension, GraphicsFormat format, uint32_t flags,
                              GraphicsFormat& dataFormat)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isUnpacked = MustUnpackVolume(dimension, format);
    if (isUnpacked || (IsCompressedFormat(format) && !caps.IsFormatSupported(format, kUsageSample)))
        PrintfConsole("WARNING: %s format is not supported, decompressing texture\n", GetFormatString(format).c_str());
    // The search starts from the format itself, or from its uncompressed fallback for volumes that
    // must be unpacked. It also sets dataFormat, the layout in which the pixels have to be
    // written, which can differ from the format of the images.
    const Gpu::PixelFormat metalFormat = GetMetalPixelFormat(
        caps.FindFormatWithUsageMaskAndAlpha(isUnpacked ? GetUncompressedFallbackFormat(format) : format,
                                             1 << kUsageSample, (flags & kUploadAlphaIsOptional) != 0),
        dataFormat);
    if (metalFormat == Gpu::PixelFormat::Invalid)
        PrintfConsole("No supported upload format found for format %s (%d)\n", GetFormatString(format).c_str(), format);
    return metalFormat;
}

MetalTextureSize GetTextureSize(TextureDimension dimension, const TextureImages& images)
{
    MetalTextureSize size;
    size.dimension = dimension;
    size.width = uint32_t(images.width);
    size.height = uint32_t(images.height);
    // Twelve layers of a cube array make 2 cubes. A single cube keeps a depth of 1, since its type
    // already implies the six faces. The level count stays at 1 until the caller sets it.
    size.depth = uint32_t(dimension == kTexDim3D          ? images.depth
                          : dimension == kTexDimCubeArray ? images.layerCount / 6
                          : dimension == kTexDim2DArray   ? images.layerCount
                                                          : 1);
    return size;
}
} // namespace

// Touches neither the context nor the texture table, which belong to the device's thread. After a
// false result the upload may be half filled and must not be finished.
bool PrepareTextureUpload(TextureDimension dimension, const TextureImages& images, uint32_t flags,
                          TextureUpload& upload)
{
    // The sizes become unsigned further on, where a negative one would turn into a huge number.
    if (images.width < 1 || images.height < 1 || images.depth < 1 || images.layerCount < 1)
        return false;
    // Without data there is nothing to measure, and the texture is made empty.
    if (images.data && images.layerSize < images.GetNeededLayerSize())
    {
        LogError("A texture has less data than its size, format and mip levels ask for.");
        return false;
    }
    GraphicsFormat dataFormat;
    const Gpu::PixelFormat format = ChooseFormat(dimension, images.format, flags, dataFormat);
    if (format == Gpu::PixelFormat::Invalid)
        return false;
    MetalTextureSize size = GetTextureSize(dimension, images);
    // Uses the layout of the data as it will be written, because a converted image can have
    // smaller blocks and so more levels than the source format would allow.
    size.mipCount = uint32_t(ChooseMipCount(dimension, images, dataFormat));
    // On GPUs that aren't Apple's, a texture goes to memory that the CPU can't reach, unless it
    // has to stay readable. Its pixels then need the twin.
    const bool isPrivate = !GetMetalCaps().isAppleGpu && !(flags & kUploadReadable);
    upload.texture = GetMetalDevice()->NewTexture(MakeTextureDescriptor(
        size, format, Gpu::kTextureUsageShaderRead, isPrivate ? Gpu::kStorageModePrivate : Gpu::kStorageModeManaged));
    if (upload.texture && images.data && isPrivate)
        upload.twin = CreateTextureLike(*upload.texture, 0, Gpu::kStorageModeManaged);
    Gpu::Texture* const written = isPrivate ? upload.twin : upload.texture;
    if (written && images.data)
        WriteImages(*written, images, dataFormat);
    // A private texture without data has no twin, and that is a success. With data, a missing twin
    // means the pixels were written nowhere.
    return upload.texture && (written || !images.data);
}

void FinishTextureUpload(MetalContext& context, const TextureUpload& upload)
{
    Gpu::BlitCommandEncoder* const encoder = context.GetUploadEncoder();
    // The copy has to be encoded before the optimization below, which is meant for the final
    // contents.
    if (upload.twin)
        CopyWholeTexture(*encoder, upload.twin, upload.texture);
    const GraphicsFormat format = GetGraphicsFormatFromMetal(upload.texture->GetPixelFormat());
    if (!IsPVRTCFormat(format) && !IsASTCFormat(format) && GetMetalCaps().systemVersionLevel >= kMetalSystem10_14)
        encoder->OptimizeContentsForGpuAccess(upload.texture);
    context.CountUpload();
}

void UploadTexture(GfxDeviceMetalBase& device, TextureID id, TextureDimension dimension, TextureImages images,
                   uint32_t flags)
{
    // The images were passed by value, so dropping the pointer doesn't affect the caller's.
    // Missing data without this flag means there is nothing to do.
    if (flags & kUploadWithoutData)
        images.data = nullptr;
    else if (!images.data)
        return;
    TextureUpload upload;
    if (!PrepareTextureUpload(dimension, images, flags, upload))
        return;
    const MetalTextureRecord* const before = GetTextureRecord(id);
    // An empty texture of the same shape would bring nothing new. The old one stays with its
    // contents, and the one just made is released on return.
    if (!images.data && before && before->texture && IsAsBefore(*before->texture, upload.texture->GetDescriptor()))
        return;
    if (images.data)
        FinishTextureUpload(device.GetContext(), upload);
    // Comes last, so the number gets the new texture only after its copy has been encoded.
    // Commands of earlier steps still find the old version.
    SetTexture(id, upload.texture);
}

// --- Parts ---

/// How a texture wants to be given pixels of a format.
static GraphicsFormat ChooseDataFormat(const Gpu::Texture& texture, GraphicsFormat format)
{
    // The formats are compared in their linear form, so an sRGB texture accepts linear pixels of
    // the same layout and the other way round. If they don't match, the pixels must be converted
    // to what the texture stores.
    const GraphicsFormat stored = GetGraphicsFormatFromMetal(texture.GetPixelFormat());
    GraphicsFormat dataFormat;
    const GraphicsFormat own = GetGraphicsFormatFromMetal(GetMetalPixelFormat(format, dataFormat));
    return GetLinearFormat(own) == GetLinearFormat(stored) ? dataFormat : stored;
}

void UploadTextureRegion(Gpu::BlitCommandEncoder& encoder, Gpu::Texture* texture, uint32_t level,
                         const Gpu::Region& region, const TextureRegionData& data, uint32_t slice)
{
    const int width = int(region.size.width);
    const int height = int(region.size.height);
    // Counts rows of blocks, not of pixels: a height of 10 with blocks of 4 is rounded up to 12
    // and gives 3 rows.
    const auto rows = size_t(AlignToBlockHeight(height, data.format) / GetBlockHeight(data.format));
    const auto usedRowBytes = size_t(ComputeBlockRowBytes(width, data.format));
    // The last row needs no padding after it. Three rows that are 64 bytes apart and use 40 each
    // need 2 * 64 + 40 = 168 bytes.
    if (data.rowBytes < usedRowBytes || data.size < (rows - 1) * data.rowBytes + usedRowBytes)
        return LogError("A part of a texture has less data than its size and format ask for.");

    const uint8_t* pixels = static_cast<const uint8_t*>(data.pixels);
    dynamic_array<uint8_t> packed(kMemTempAlloc);
    // Both the plain copy and the conversion below read the rows without gaps, so any padding has
    // to go first.
    if (data.rowBytes != usedRowBytes)
    {
        packed.resize(rows * usedRowBytes);
        for (size_t row = 0; row < rows; ++row)
            memcpy(packed.data() + row * usedRowBytes, pixels + row * data.rowBytes, usedRowBytes);
        pixels = packed.data();
    }
    const GraphicsFormat dataFormat = ChooseDataFormat(*texture, data.format);
    const size_t size = ComputeTextureSize(width, height, dataFormat);
    const MetalBufferSlice staging = GetMainMetalDevice()->GetScratch().AllocateScratch(size);
    // Without scratch memory the texture keeps its old pixels in this region.
    if (!staging.buffer)
        return;
    if (GetLinearFormat(dataFormat) == GetLinearFormat(data.format))
        memcpy(staging.GetContents(), pixels, size);
    else
        ConvertTextureDataTightlyPacked(data.format, pixels, dataFormat, staging.GetContents(), width, height, 1);
    // Metal has to be told what the CPU wrote into a managed buffer, or the GPU may read old
    // bytes. From here on the caller's pixels are no longer needed.
    staging.DidModifyRange(0, size);
    encoder.Copy(staging.buffer, staging.offset, uint64_t(ComputeBlockRowBytes(width, dataFormat)), size, region.size,
                 texture, slice, level, region.origin,
                 IsPVRTCFormat(dataFormat) ? Gpu::kBlitOptionRowLinearPVRTC : Gpu::kBlitOptionNone);
}
