/*
 * Copies pixels between textures as a whole, by element, by level or by rectangle, both in main
 * memory and on the device. The copy functions run their checks first and return false at the
 * first refusal; then they copy what pixels there are in memory, and last those on the device. A
 * source being drawn into is resolved before the device reads it, and a multisampled destination
 * gets the copy drawn into its samples afterwards. The device may lack the largest levels, so
 * regions have one set of coordinates for memory and another for the device.
 */
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"

#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTextureChecks.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"
#include "Runtime/Graphics/TextureStreamingManager.h"

#include <algorithm>
#include <cstring>

// --- Checks ---

static bool IsOnDevice(Texture* texture)
{
    // This check has a side effect: a render texture without surfaces gets them now, so one that
    // was never drawn into can still be copied from or to.
    return !texture->IsRenderTexture() || static_cast<RenderTexture*>(texture)->Create();
}

// Once this has returned true, both pointers may be followed and render textures have their
// surfaces. The other checks take that for granted.
bool CheckCopyTextureArguments(Texture* source, Texture* destination)
{
    if (!source)
        return RefuseTextureCopy(nullptr, "Graphics.CopyTexture called with null source texture");
    if (!destination)
        return RefuseTextureCopy(nullptr, "Graphics.CopyTexture called with null destination texture");
    if (!IsOnDevice(source))
        return RefuseTextureCopy(source, "Graphics.CopyTexture source render texture could not be created.");
    if (!IsOnDevice(destination))
        return RefuseTextureCopy(destination, "Graphics.CopyTexture destination render texture could not be created.");
    return true;
}

// Runs the argument checks itself, so callers that start with this one need no other test for
// null.
bool CheckCopyTextureElements(const TextureLevel& source, const TextureLevel& destination)
{
    if (!CheckCopyTextureArguments(source.texture, destination.texture))
        return false;
    const struct
    {
        const TextureLevel& level;
        const char* name;
    } sides[] = {{source, "source"}, {destination, "destination"}};
    // The unsigned casts let one comparison catch both ends: mip -1 becomes 4294967295, which is
    // above any mip count. The elements below are tested in the same way.
    for (const auto& [level, name] : sides)
        if (uint32_t(level.mip) >= uint32_t(level.texture->GetMipmapCount()))
            return RefuseTextureCopy(level.texture,
                                     "Graphics.CopyTexture called with invalid %s mip level (got %i, have %i mips)",
                                     name, level.mip, level.texture->GetMipmapCount());
    // For a volume the element is a slice of its largest level, whatever the mip. GetDevicePlace
    // scales it down later.
    for (const auto& [level, name] : sides)
        if (uint32_t(level.element) >= uint32_t(level.texture->GetSliceCount()))
            return RefuseTextureCopy(
                level.texture,
                "Graphics.CopyTexture called with invalid %s element index (got %i, have %i elements/layers)", name,
                level.element, level.texture->GetSliceCount());
    // Copies within one texture are fine between different elements or levels. Within one level
    // they are refused even if the regions do not overlap, because CopyTextureRegion runs this
    // check as well and it knows nothing of rectangles.
    if (source.texture == destination.texture && source.element == destination.element && source.mip == destination.mip)
        return RefuseTextureCopy(source.texture,
                                 "Graphics.CopyTexture called with identical source and destination element "
                                 "(srcElement %i, srcMip %i, dstElement %i, dstMip %i).",
                                 source.element, source.mip, destination.element, destination.mip);
    return true;
}

namespace
{
bool CheckMipmapLimits(const Texture& source, const Texture& destination)
{
    // The limit is the first level that the device has. Copies of whole levels need it to be equal
    // on both sides; CopyTextureRegion leaves this check out, since it scales each side by its own
    // limit.
    const int sourceLimit = GetFirstLevelOnDevice(source);
    const int destinationLimit = GetFirstLevelOnDevice(destination);
    return sourceLimit == destinationLimit ||
           RefuseTextureCopy(&source,
                             "Graphics.CopyTexture source and destination have different mipmap limits. Source %i, "
                             "Destination %i",
                             sourceLimit, destinationLimit);
}

/// The device may lack the largest levels.
bool CheckLevelIsOnDevice(const TextureLevel& level, const char* name)
{
    const int limit = GetFirstLevelOnDevice(*level.texture);
    const int depth = level.texture->GetDimension() == kTexDim3D ? level.texture->GetSliceCount() : 0;
    // Joining the sides with OR gives a number with the same highest bit as the largest side, so
    // both reach zero after as many shifts. For 256x64 it is 320: limit 2 and mip 6 leave 320 >> 2
    // >> 6 = 1, while mip 7 leaves 0 and is refused. Volumes add their depth, as it shrinks with
    // each level; the element count of arrays does not.
    const int size = level.texture->GetDataWidth() | level.texture->GetDataHeight() | depth;
    return size >> limit >> level.mip >= 1 ||
           RefuseTextureCopy(level.texture,
                             "Graphics.CopyTexture %s mipmap size invalid when taking into account its current mipmap "
                             "limit (%i)",
                             name, limit);
}

/// How many samples each pixel has on the device.
int GetSampleCount(const Texture& texture)
{
    if (!texture.IsRenderTexture())
        return 1;
    const RenderTextureDesc& desc = static_cast<const RenderTexture&>(texture).GetDescriptor();
    // A render texture can be drawn with 4 samples and still count as 1 here, because what others
    // read is the resolved surface. The samples show only if there is no such surface or if they
    // are bound themselves. HasHiddenSamples finds the textures left out by this.
    const bool keepsSamples = desc.flags & (kRTFlagNoResolvedColorSurface | kRTFlagBindMS);
    return keepsSamples ? std::max(desc.antiAliasing, 1) : 1;
}

bool CheckSampleCounts(const Texture& source, const Texture& destination)
{
    return GetSampleCount(source) == GetSampleCount(destination) ||
           RefuseTextureCopy(&source, "CopyTexture called with mismatching sample count per pixel (src %i dst %i).",
                             GetSampleCount(source), GetSampleCount(destination));
}

bool CheckMipCounts(const Texture& source, const Texture& destination)
{
    // Copies of all levels use one mip index for both textures, so neither may run out before the
    // other.
    return source.GetMipmapCount() == destination.GetMipmapCount() ||
           RefuseTextureCopy(&source, "Graphics.CopyTexture called with mismatching mip counts (src %i dst %i)",
                             source.GetMipmapCount(), destination.GetMipmapCount());
}

size_t GetLevelSize(const TextureLevel& level)
{
    // Measures a single slice: the depth of a volume and the elements of an array are not counted.
    return ComputeMipLevelSize(level.texture->GetDataWidth(), level.texture->GetDataHeight(),
                               level.texture->GetGraphicsFormat(), level.mip);
}

/// Compressed textures may become plain pixels as large as their blocks.
bool CheckLevelSizes(const TextureLevel& source, const TextureLevel& destination)
{
    const GraphicsFormat sourceFormat = source.texture->GetGraphicsFormat();
    const GraphicsFormat destinationFormat = destination.texture->GetGraphicsFormat();
    const size_t sourceSize = GetLevelSize(source), destinationSize = GetLevelSize(destination);
    // Sizes may differ if just one side is compressed. That makes this a coarse test for such
    // pairs; CopyTextureSlice compares their bytes and blocks exactly afterwards.
    return sourceSize == destinationSize || IsCompressedFormat(sourceFormat) != IsCompressedFormat(destinationFormat) ||
           RefuseTextureCopy(source.texture,
                             "Graphics.CopyTexture called for entire mipmaps with different memory size (source (%s) "
                             "is %i bytes and destination (%s) is %i bytes)",
                             GetFormatString(sourceFormat).c_str(), int(sourceSize),
                             GetFormatString(destinationFormat).c_str(), int(destinationSize));
}

// --- Pixels in memory ---

/// `data` is null when there are no pixels.
TextureElementData GetElementData(const TextureLevel& level, bool isWritten)
{
    // Indexed by the texture's dimension below, so the entries have to stay in the order of that
    // enum.
    constexpr const char* kNames[] = {"textures",
                                      "textures",
                                      "textures",
                                      "3D textures",
                                      "cubemap textures",
                                      "texture arrays",
                                      "cubemap array textures"};
    const bool isVolume = level.texture->GetDimension() == kTexDim3D; // a volume's slices are no elements
    // For a volume this fetches the data of all its slices, and GetLevelImage finds the right one
    // in it.
    TextureElementData element = level.texture->GetElementData(isVolume ? 0 : level.element, isWritten);
    if (!element.isCrunched)
        return element;
    // The result of the refusal is not used. Callers get empty data, take it as a texture without
    // pixels in memory and go on, so the device still makes its copy.
    RefuseTextureCopy(level.texture,
                      "Crunch compressed %s are not supported with CopyTexture. The destination asset's CPU data will "
                      "be corrupted.",
                      kNames[level.texture->GetDimension()]);
    return {};
}

// Describes pixels that belong to the texture without copying them, so the image must not outlive
// them. The element's data must not be null.
ImageReference GetLevelImage(const TextureLevel& level, const TextureElementData& element)
{
    const Texture& texture = *level.texture;
    const GraphicsFormat format = texture.GetGraphicsFormat();
    // Levels never get thinner than one pixel: 256x16 at mip 6 is 4x1, although 16 >> 6 is 0.
    const int width = std::max(texture.GetDataWidth() >> level.mip, 1);
    const int height = std::max(texture.GetDataHeight() >> level.mip, 1);
    uint8_t* pixels = element.data + texture.GetPixelDataOffset(level.mip);
    if (texture.GetDimension() == kTexDim3D) // each level has fewer slices than the one before
        pixels += ComputeSliceOffset3D(level.element, texture.GetDataWidth(), texture.GetDataHeight(),
                                       texture.GetSliceCount(), level.mip, format);
    return ImageReference(width, height, ComputeTextureRowBytes(width, format), format, pixels);
}

void WarnOfCompressedRegion(const Texture& texture, const char* name)
{
    LogWarningObject(texture.GetInstanceID(),
                     "Graphics.CopyTexture with a region will not copy readable texture data for compressed formats "
                     "(%s texture format %i)",
                     name, int(texture.GetGraphicsFormat()));
}

/// Returns false, with a warning, when one of them is compressed.
bool CanConvertPixels(const Texture& source, const Texture& destination)
{
    const bool isSourceCompressed = IsCompressedFormat(source.GetGraphicsFormat());
    if (!isSourceCompressed && !IsCompressedFormat(destination.GetGraphicsFormat()))
        return true;
    // If both are compressed, only the source is named in the warning.
    if (isSourceCompressed)
        WarnOfCompressedRegion(source, "source");
    else
        WarnOfCompressedRegion(destination, "destination");
    return false;
}

bool CopyLevelInMemory(const TextureLevel& source, const TextureLevel& destination)
{
    const TextureElementData from = GetElementData(source, Texture::kToRead);
    // The destination is asked for its pixels only when the source has some, so it is not opened
    // for writing in vain.
    const TextureElementData to = from.data ? GetElementData(destination, Texture::kToWrite) : TextureElementData();
    // Having no pixels in memory is normal and no failure. True lets the caller go on to the
    // device.
    if (!from.data || !to.data)
        return true;
    const ImageReference sourceImage = GetLevelImage(source, from), image = GetLevelImage(destination, to);
    const size_t size = GetLevelSize(source);
    // Levels of equal size are moved byte for byte, whatever their formats are. Only levels of
    // different sizes are converted pixel by pixel.
    if (size == GetLevelSize(destination))
    {
        memmove(image.GetPixels(), sourceImage.GetPixels(), size);
        return true;
    }
    // False ends the whole copy before the device is touched. CopyRegionInMemory treats the same
    // case more mildly and merely leaves the memory alone.
    if (!CanConvertPixels(*source.texture, *destination.texture))
        return false;
    image.SetImage(sourceImage);
    return true;
}

/// Copies all images at once. Only textures of one kind have the same layout.
bool CopyAllInMemory(Texture& source, Texture& destination)
{
    // A volume keeps all its slices in one element, so counting them would read past it.
    const int count = source.GetDimension() == kTexDim3D ? 1 : source.GetSliceCount();
    for (int element = 0; element < count; ++element)
    {
        const TextureElementData from = GetElementData({&source, element}, Texture::kToRead);
        const TextureElementData to =
            from.data ? GetElementData({&destination, element}, Texture::kToWrite) : TextureElementData();
        if (!from.data || !to.data)
            return true;
        // The size covers the element with all its levels, so a difference in format or in any
        // level shows here.
        if (from.size != to.size)
            return RefuseTextureCopy(&source,
                                     "Graphics.CopyTexture called with mismatching texture data sizes, perhaps formats "
                                     "are incompatible? (srcsize=%i dstsize=%i)",
                                     int(from.size), int(to.size));
        // The two blocks cannot overlap, because CopyTexture has already refused a texture as its
        // own destination.
        memcpy(to.data, from.data, from.size);
    }
    return true;
}
} // namespace

/// Call it before reading the source: it may be what is drawn into.
static void ResolveSource(const Texture& source)
{
    // The device copies from the resolved surface, so what was drawn into the samples so far has
    // to get there first.
    if (source.IsRenderTexture())
        static_cast<const RenderTexture&>(source).ResolveAAIfActive();
}

static bool HasHiddenSamples(const Texture& texture)
{
    // True for textures whose samples nobody else sees: with 4 samples and neither flag that shows
    // them, GetSampleCount gives 1 and the test below finds antiAliasing above 1. Depth-only
    // textures, integer formats and dimensions other than 2D and 2D arrays are left out.
    if (!texture.IsRenderTexture() || GetSampleCount(texture) > 1)
        return false;
    const RenderTextureDesc& desc = static_cast<const RenderTexture&>(texture).GetDescriptor();
    return desc.antiAliasing > 1 && desc.HasColor() && !IsIntegerFormat(texture.GetGraphicsFormat()) &&
           (desc.dimension == kTexDim2D || desc.dimension == kTexDim2DArray);
}

/// The device has copied pixels, but the next draw into the texture goes on from its samples. So the copy is drawn into
/// these, too.
static void DrawCopyIntoSamples(const TextureLevel& copied, const RectInt& rect)
{
    if (copied.mip != 0 || !HasHiddenSamples(*copied.texture))
        return;
    auto& texture = static_cast<RenderTexture&>(*copied.texture);
    // The pixels take a detour through a second texture, because a texture cannot be read while it
    // is being drawn into.
    RenderTextureDesc desc;
    desc.width = rect.width;
    desc.height = rect.height;
    desc.colorFormat = texture.GetGraphicsFormat();
    desc.depthStencilFormat = kFormatNone;
    desc.flags = texture.GetDescriptor().flags & kRTFlagAllowVerticalFlip; // the same way up
    RenderTexture* part = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    // The device's copy is already in place at this point; only the samples stay as they are.
    if (!part)
        return;
    GfxDevice& device = *GetGfxDevice();
    // Reads the region back from the resolved surface, where the device has just put it, into the
    // corner of the temporary.
    const TextureSlice whole = {texture.GetTextureID(), copied.element, 0, texture.GetMipmapCount()};
    device.CopyTextureRegion({{whole, rect.x, rect.y}, rect.width, rect.height}, {{part->GetTextureID()}});
    // Blits change the render targets and this one also needs its own sRGB setting. A copy must
    // not disturb what the caller is drawing, so both are put back at the end.
    const SavedRenderTargets saved(device);
    const bool writesSRGB = device.GetSRGBWrite();
    // Reading an sRGB texture decodes its colors, so writing has to encode them again for the
    // values to stay the same.
    device.SetSRGBWrite(IsSRGBFormat(desc.colorFormat));
    const auto width = float(texture.GetDataWidth()), height = float(texture.GetDataHeight());
    // Blits turn pictures over where the device wants it, but not those for eyes.
    const bool isTurnedHere =
        !GetGraphicsCaps().m_UVStartsAtBottom && texture.GetDescriptor().HasFlag(kRTFlagEyeTexture);
    // The source rectangle (0, 1, 1, -1) starts at the far edge and runs backwards, which turns
    // the picture over. The destination is given in fractions of the texture: x 64 and width 128
    // in a texture 256 wide become 0.25 and 0.5.
    Graphics::BlitRegion({.source = part,
                          .sourceRect = isTurnedHere ? Rectf(0, 1, 1, -1) : Rectf(0, 0, 1, 1),
                          .destination = &texture,
                          .destinationRect = {float(rect.x) / width, float(rect.y) / height, float(rect.width) / width,
                                              float(rect.height) / height},
                          .destinationSlice = copied.element},
                         kBlitMaterialCopy);
    device.SetSRGBWrite(writesSRGB);
    saved.Restore();
    // The temporary goes back only after the old targets are restored, when the draw that reads it
    // has been issued.
    RenderBufferManager::Get()->ReleaseTempBuffer(part);
}

// Goes through the elements at level 0 and redraws each in full. For textures without hidden
// samples the helper returns at once, so callers need not test for them.
void Graphics::DrawIntoSamples(RenderTexture& texture)
{
    for (int element = 0; element < texture.GetSliceCount(); ++element)
        DrawCopyIntoSamples({&texture, element}, RectInt(0, 0, texture.GetDataWidth(), texture.GetDataHeight()));
}

// --- Whole textures ---

bool Graphics::CopyTexture(Texture* source, Texture* destination)
{
    // The order matters: the first check makes it possible to pass the textures on as references.
    if (!CheckCopyTextureArguments(source, destination) || !CheckMipmapLimits(*source, *destination) ||
        !CheckSampleCounts(*source, *destination))
        return false;
    if (source->GetDimension() != destination->GetDimension())
        return RefuseTextureCopy(source, "Graphics.CopyTexture called with mismatching texture types (src=%i dst=%i)",
                                 int(source->GetDimension()), int(destination->GetDimension()));
    if (source->GetDataWidth() != destination->GetDataWidth() ||
        source->GetDataHeight() != destination->GetDataHeight() ||
        source->GetSliceCount() != destination->GetSliceCount())
        return RefuseTextureCopy(source,
                                 "Graphics.CopyTexture called with mismatching texture sizes (src %ix%ix%i dst "
                                 "%ix%ix%i)",
                                 source->GetDataWidth(), source->GetDataHeight(), source->GetSliceCount(),
                                 destination->GetDataWidth(), destination->GetDataHeight(),
                                 destination->GetSliceCount());
    if (!CheckMipCounts(*source, *destination))
        return false;
    if (source == destination)
        return RefuseTextureCopy(source, "Graphics.CopyTexture(Texture, Texture) called with identical source and "
                                         "destination texture.");
    // Comes before the device's part because it can still refuse: data sizes that do not match are
    // found only here.
    if (!CopyAllInMemory(*source, *destination))
        return false;
    ResolveSource(*source);
    GetGfxDevice()->CopyTexture(source->GetTextureID(), destination->GetTextureID());
    // The device has written the resolved surface only. Without this the next draw would go on
    // from the old samples and resolve them over the copy.
    if (destination->IsRenderTexture())
        DrawIntoSamples(static_cast<RenderTexture&>(*destination));
    return true;
}

bool Graphics::CopyTextureSliceAllMips(Texture* source, int sourceElement, Texture* destination, int destinationElement)
{
    const TextureLevel from = {source, sourceElement}, to = {destination, destinationElement};
    // Looks at the first level and at the mip counts before anything is copied, so that most
    // mismatches are found while the destination is still unchanged.
    if (!CheckCopyTextureElements(from, to) || !CheckLevelSizes(from, to) ||
        !CheckSampleCounts(*source, *destination) || !CheckMipCounts(*source, *destination))
        return false;
    // Each level passes through all the checks of CopyTextureSlice again, with its own size. The
    // loop ends at the first refusal, and the levels before it stay copied.
    for (int mip = 0; mip < source->GetMipmapCount(); ++mip)
        if (!CopyTextureSlice({source, sourceElement, mip}, {destination, destinationElement, mip}))
            return false;
    return true;
}

// --- Levels ---

namespace
{
/// Volumes have their slices in depth, all others as elements.
TexturePlace GetDevicePlace(const TextureLevel& level, int x, int y)
{
    const Texture& texture = *level.texture;
    TexturePlace place = {{texture.GetTextureID(), 0, level.mip, texture.GetMipmapCount()}, x, y};
    // A volume's element counts slices of the largest level and is scaled to this one: slice 20 of
    // 32 at mip 2 is slice 5 of 8. The upper bound is for odd depths: with 5 slices, slice 4 at
    // mip 1 gives 2, but that level has only slices 0 and 1, so 1 is taken.
    if (texture.GetDimension() == kTexDim3D)
        place.z = std::min(level.element >> level.mip, std::max(texture.GetSliceCount() >> level.mip, 1) - 1);
    else
        place.element = level.element;
    return place;
}

// The rectangle and the place are in pixels of the device's level, so callers have to apply the
// mipmap limits first.
void CopyOnDevice(const TextureLevel& source, const RectInt& rect, const TextureLevel& destination, int x, int y)
{
    ResolveSource(*source.texture);
    GetGfxDevice()->CopyTextureRegion({GetDevicePlace(source, rect.x, rect.y), rect.width, rect.height},
                                      GetDevicePlace(destination, x, y));
    DrawCopyIntoSamples(destination, RectInt(x, y, rect.width, rect.height));
}

// Copies the level as a whole, without a rectangle. Slices are named by element alone here, with
// no depth, so volumes have to go through CopyOnDevice.
void CopyLevelOnDevice(const TextureLevel& source, const TextureLevel& destination)
{
    ResolveSource(*source.texture);
    const auto getSlice = [](const TextureLevel& level) -> TextureSlice {
        return {level.texture->GetTextureID(), level.element, level.mip, level.texture->GetMipmapCount()};
    };
    GetGfxDevice()->CopyTextureSlice(getSlice(source), getSlice(destination));
    // This is the size of level 0 whatever the mip is, which does no harm: DrawCopyIntoSamples
    // returns at once for all other levels.
    DrawCopyIntoSamples(destination,
                        RectInt(0, 0, destination.texture->GetDataWidth(), destination.texture->GetDataHeight()));
}
} // namespace

bool Graphics::CopyTextureSlice(const TextureLevel& source, const TextureLevel& destination)
{
    // CheckLevelSizes computes sizes from the mip, so the mip has to be known to be valid by then.
    if (!CheckCopyTextureElements(source, destination) || !CheckMipmapLimits(*source.texture, *destination.texture) ||
        !CheckLevelIsOnDevice(source, "source") || !CheckLevelIsOnDevice(destination, "destination") ||
        !CheckLevelSizes(source, destination) || !CheckSampleCounts(*source.texture, *destination.texture))
        return false;
    const auto getSize = [](const TextureLevel& level)
    {
        return RectInt(0, 0, std::max(level.texture->GetDataWidth() >> level.mip, 1),
                       std::max(level.texture->GetDataHeight() >> level.mip, 1));
    };
    const RectInt from = getSize(source), to = getSize(destination);
    const GraphicsFormat fromFormat = source.texture->GetGraphicsFormat();
    const GraphicsFormat toFormat = destination.texture->GetGraphicsFormat();
    const size_t fromSize = ComputeTextureSize(from.width, from.height, fromFormat);
    const size_t toSize = ComputeTextureSize(to.width, to.height, toFormat);
    // The device copies no other shape, even if it has as many bytes.
    const auto countBlocks = [](const RectInt& size, GraphicsFormat format)
    {
        // Rounds up to whole blocks: 10 pixels in blocks of 4 are aligned to 12 and make 3 blocks.
        // For plain formats a block is one pixel.
        return std::pair(AlignToBlockWidth(size.width, format) / GetBlockWidth(format),
                         AlignToBlockHeight(size.height, format) / GetBlockHeight(format));
    };
    // A level of 16x16 in 4x4 blocks of 16 bytes matches 4x4 plain pixels of 16 bytes, with 256
    // bytes and 4x4 blocks on both sides. Plain 8x2 has 256 bytes as well, but its blocks are 8x2,
    // so it is refused.
    if (fromSize != toSize || countBlocks(from, fromFormat) != countBlocks(to, toFormat))
        return RefuseTextureCopy(source.texture,
                                 "Graphics.CopyTexture called with mismatching data size (src (%ix%i with format %i -> "
                                 "%i bytes) dst (%ix%i with format %i -> %i bytes))",
                                 from.width, from.height, int(fromFormat), int(fromSize), to.width, to.height,
                                 int(toFormat), int(toSize));
    // Done first because it can refuse, which must happen before the device's pixels change.
    if (!CopyLevelInMemory(source, destination))
        return false;
    // If either side is a volume the copy is made as a region that covers the level, since only a
    // region's place has a depth.
    if (source.texture->GetDimension() != kTexDim3D && destination.texture->GetDimension() != kTexDim3D)
        CopyLevelOnDevice(source, destination);
    else
        CopyOnDevice(source, from, destination, 0, 0);
    return true;
}

// --- Regions ---

namespace
{
/// Values may be as large as an int holds.
bool FitsInto(int start, int length, int size)
{
    // The sum is made in 64 bits: 2147483647 + 1 would overflow an int, while here it is simply
    // too large. A negative start is not caught, so callers test for that themselves.
    return int64_t(start) + length <= size;
}

GraphicsFormat GetDeviceFormat(const Texture& texture)
{
    // Depth-only textures keep their format in the depth-stencil field. The cast relies on only
    // render textures being depth-only.
    return texture.IsDepthOnly() ? static_cast<const RenderTexture&>(texture).GetDepthStencilFormat()
                                 : texture.GetGraphicsFormat();
}

core::string DescribeMipmapLimits(int source, int destination)
{
    // Limits 1 and 2 give "[source mipmap limit 1, destination mipmap limit 2]". A side with limit
    // 0 is left out, and with no limits the text is empty.
    core::string text = source > 0 ? core::Format("[source mipmap limit %i", source) : "[";
    if (source > 0 && destination > 0)
        text += ", ";
    if (destination > 0)
        text += core::Format("destination mipmap limit %i", destination);
    return source > 0 || destination > 0 ? text + "]" : core::string();
}

/// A level as the device has it, and the part of it that is copied.
struct RegionSide
{
    // Takes the place in pixels of the full texture and scales it to the device: with limit 1, a
    // texture 256 wide has 128 pixels at mip 0 and x 64 becomes 32. The size of the rectangle
    // starts as 0, and CopyTextureRegion has to fill it in before the methods below mean anything.
    RegionSide(const TextureLevel& level, int x, int y)
        : level(level)
        , format(GetDeviceFormat(*level.texture))
        , limit(GetFirstLevelOnDevice(*level.texture))
        , width(std::max(level.texture->GetDataWidth() >> limit >> level.mip, 1))
        , height(std::max(level.texture->GetDataHeight() >> limit >> level.mip, 1))
        , rect(x >> limit, y >> limit, 0, 0)
    {
    }
    bool IsInside() const { return FitsInto(rect.x, rect.width, width) && FitsInto(rect.y, rect.height, height); }
    // The last block of a level may be cut off by its edge, which is why CheckBlocks asks for
    // this: in a level 10 wide with blocks of 4, a region at x 8 with width 2 ends at the edge.
    bool EndsAtRight() const { return rect.x + rect.width == width; }
    bool EndsAtTop() const { return rect.y + rect.height == height; }

    // A reference, so the level has to outlive this object.
    const TextureLevel& level;
    GraphicsFormat format;
    // Must stay declared before the sizes and the rectangle: members are initialized in this
    // order, and those are computed from the limit.
    int limit;
    int width;
    int height;
    RectInt rect;
};

/// Compressed regions can only be copied in whole blocks, unless they end with the textures.
bool CheckBlocks(const RegionSide& source, const RegionSide& destination)
{
    const Texture* texture = source.level.texture;
    // The device moves blocks as they are, so one block of each format must have the same number
    // of bytes.
    if (GetBlockSize(source.format) != GetBlockSize(destination.format))
        return RefuseTextureCopy(texture, "Graphics.CopyTexture called with incompatible formats (src=%s, dst=%s).",
                                 GetFormatString(source.format).c_str(), GetFormatString(destination.format).c_str());
    const auto checkPlace = [texture](const RegionSide& side, const char* name, const char* prefix)
    {
        // Each side is held to the blocks of its own format. With plain pixels the block is 1x1
        // and any place will do.
        const int blockWidth = GetBlockWidth(side.format), blockHeight = GetBlockHeight(side.format);
        return (side.rect.x % blockWidth == 0 && side.rect.y % blockHeight == 0) ||
               RefuseTextureCopy(texture,
                                 "Graphics.CopyTexture: %s texture offset (%sX=%i, %sY=%i) must be a multiple of the "
                                 "compression block size (width %i, height %i).",
                                 name, prefix, side.rect.x, prefix, side.rect.y, blockWidth, blockHeight);
    };
    if (!checkPlace(source, "source", "src"))
        return false;
    const int blockWidth = GetBlockWidth(source.format), blockHeight = GetBlockHeight(source.format);
    // With blocks of 4 a width of 8 is fine anywhere, but a width of 6 only if the region reaches
    // the right edge in both textures. The height follows the same rule at the top. The
    // destination's size needs no test of its own, as it was derived from the source's.
    if (source.rect.width % blockWidth != 0 && !(source.EndsAtRight() && destination.EndsAtRight()))
        return RefuseTextureCopy(texture,
                                 "Graphics.CopyTexture: region width (srcWidth=%i) must be a multiple of the "
                                 "compression block width (%i).",
                                 source.rect.width, blockWidth);
    if (source.rect.height % blockHeight != 0 && !(source.EndsAtTop() && destination.EndsAtTop()))
        return RefuseTextureCopy(texture,
                                 "Graphics.CopyTexture: region height (srcHeight=%i) must be a multiple of the "
                                 "compression block height (%i).",
                                 source.rect.height, blockHeight);
    return checkPlace(destination, "destination", "dst");
}

bool CheckRegionIsInside(const RegionSide& side, const char* fromOrTo, const char* name, const core::string& limits)
{
    // The numbers in the message are those of the device. The limits are added to explain why they
    // can be smaller than the ones the caller passed.
    return side.IsInside() ||
           RefuseTextureCopy(side.level.texture,
                             "Graphics.CopyTexture called with region not fitting in %s element: trying to copy %s "
                             "region (x:%i, y:%i, width:%i, height:%i) of mip %i (size: %ix%i) %s",
                             name, fromOrTo, side.rect.x, side.rect.y, side.rect.width, side.rect.height,
                             side.level.mip, side.width, side.height, limits.c_str());
}

// Returns nothing, because a region that cannot be copied in memory is no reason to stop the
// device. The coordinates are those of the full texture, without the mipmap limits, as the data in
// memory is addressed from its largest level.
void CopyRegionInMemory(const TextureLevel& source, const RectInt& rect, const TextureLevel& destination, int x, int y)
{
    const TextureElementData from = GetElementData(source, Texture::kToRead);
    const TextureElementData to = from.data ? GetElementData(destination, Texture::kToWrite) : TextureElementData();
    if (!from.data || !to.data)
        return;
    // Leaves without a word for compressed sources that scripts cannot read; the warning in
    // CanConvertPixels is meant for readable data.
    if (IsCompressedFormat(source.texture->GetGraphicsFormat()) && !source.texture->GetIsReadable())
        return;
    if (!CanConvertPixels(*source.texture, *destination.texture))
        return;
    // The destination is clipped to the size that was left of the source's part, not to the size
    // asked for, so both images have the same shape. SetImage then converts between the formats.
    const ImageReference part = GetLevelImage(source, from).ClipImage(rect.x, rect.y, rect.width, rect.height);
    GetLevelImage(destination, to).ClipImage(x, y, part.GetWidth(), part.GetHeight()).SetImage(part);
}
} // namespace

bool Graphics::CopyTextureRegion(const TextureLevel& source, const RectInt& sourceRect, const TextureLevel& destination,
                                 int destinationX, int destinationY)
{
    // The mipmap limits may differ here, unlike in CopyTextureSlice, because each side is scaled
    // by its own from now on.
    if (!CheckCopyTextureElements(source, destination) || !CheckSampleCounts(*source.texture, *destination.texture))
        return false;
    RegionSide from(source, sourceRect.x, sourceRect.y), to(destination, destinationX, destinationY);
    // A region narrower than one pixel of the device still copies one: width 3 with limit 2 gives
    // 0 and is raised to 1.
    from.rect.width = std::max(sourceRect.width >> from.limit, 1);
    from.rect.height = std::max(sourceRect.height >> from.limit, 1);
    // Has to look at the caller's numbers, because the scaled ones were just raised to at least 1
    // and no longer show a sign.
    if (sourceRect.width < 0 || sourceRect.height < 0)
        return RefuseTextureCopy(source.texture,
                                 "Graphics.CopyTexture called with negative region size (width on cpu %i, on gpu %i ; "
                                 "height on cpu %i, on gpu %i) .",
                                 sourceRect.width, from.rect.width, sourceRect.height, from.rect.height);
    const auto checkPlace = [&](const RegionSide& side, int x, int y, const char* name)
    {
        // Negative places must be refused before CheckRegionIsInside, which only compares the far
        // ends of the region with the level.
        return (x >= 0 && y >= 0) ||
               RefuseTextureCopy(side.level.texture,
                                 "Graphics.CopyTexture called with negative %s coordinate (x on cpu %i , on gpu %i ; y "
                                 "on cpu %i, on gpu %i) .",
                                 name, x, std::max(side.rect.x, 0), y, std::max(side.rect.y, 0));
    };
    if (!checkPlace(from, sourceRect.x, sourceRect.y, "source") ||
        !checkPlace(to, destinationX, destinationY, "destination"))
        return false;

    const core::string limits = DescribeMipmapLimits(from.limit, to.limit);
    if (!CheckRegionIsInside(from, "from", "source", limits))
        return false;
    // Gives the destination's rectangle its size, counted in blocks of the source: 16x16 pixels in
    // 4x4 blocks become 4x4 plain pixels. So the destination can only be tested for its bounds
    // after this.
    ConvertBlockDimensions(from.format, from.rect.width, from.rect.height, to.format, to.rect.width, to.rect.height);
    if (!CheckRegionIsInside(to, "to", "destination", limits))
        return false;
    // Plain formats skip the block rules, since any place and size is a multiple of 1. Whether
    // their pixels are equally large shows in the comparison of bytes below.
    if ((IsCompressedFormat(from.format) || IsCompressedFormat(to.format)) && !CheckBlocks(from, to))
        return false;
    const size_t fromSize = ComputeTextureSize(from.rect.width, from.rect.height, from.format);
    const size_t toSize = ComputeTextureSize(to.rect.width, to.rect.height, to.format);
    if (fromSize != toSize)
        return RefuseTextureCopy(source.texture,
                                 "Graphics.CopyTexture can only copy memory with the same size (src=%i bytes dst=%i "
                                 "bytes), maybe the size (src=%i * %i dst=%i * %i) or format (src=%s dst=%s) are not "
                                 "compatible",
                                 int(fromSize), int(toSize), from.rect.width, from.rect.height, to.rect.width,
                                 to.rect.height, GetFormatString(from.format).c_str(),
                                 GetFormatString(to.format).c_str());

    const bool isDepth = source.texture->IsDepthOnly();
    // Whole means that the source's region covers its level on the device and lands in the corner
    // of the destination. Depth textures can be copied in no other way here.
    const bool isWhole =
        from.rect.width == from.width && from.rect.height == from.height && to.rect.x == 0 && to.rect.y == 0;
    if (isDepth && !isWhole)
        return RefuseTextureCopy(source.texture, "Graphics.CopyTexture called with depth resource with region not "
                                                 "fitting whole subresource");
    // Memory gets the caller's coordinates, the device the scaled ones: with limit 1 on the
    // source, x 64 is read at 64 in memory and at 32 on the device.
    CopyRegionInMemory(source, sourceRect, destination, destinationX, destinationY);
    // A depth copy covers the whole level by now, so it goes by slice and needs no rectangle.
    if (isDepth)
        CopyLevelOnDevice(source, destination);
    else
        CopyOnDevice(source, from.rect, destination, to.rect.x, to.rect.y);
    return true;
}
