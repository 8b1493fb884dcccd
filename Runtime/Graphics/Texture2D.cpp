/*
 * Keeps a texture's pixels in reference-counted shared memory and gets them onto the graphics
 * device by one of two ways. Pixels in memory go through UploadTexture, which hands the device a
 * reference and then drops the texture's own one if scripts may not read it. Pixels in a resource
 * file go through RequestStreamedMipLevel, which starts a load, and CompleteStreamedLoad, which
 * waits for it; AwakeFromLoad tries this way first. The layout is held both in the texture's
 * fields and in the shared data, so whatever replaces the pixels has to set both. The streaming
 * manager tracks the texture by these fields, which is why InitTexture and ForgetStoredPixels take
 * it out before changing them and add it again afterwards.
 */
#include "Runtime/Graphics/Texture2D.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Files/AsyncTextureLoad.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/TextureCreateRequest.h"
#include "Runtime/GfxDevice/TextureUpload.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/ConvertTextureData.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/SwapBytes.h"

#include <algorithm>
#include <bit>

// The name conversion lets files that store the limit flag as "m_IgnoreMasterTextureLimit" fill
// the field that Transfer calls "m_IgnoreMipmapLimit".
REGISTER_NATIVE_CLASS(
    Texture2D, "Core",
    {.initialize = []
     { RegisterAllowNameConversionInDerivedTypes("Texture2D", "m_IgnoreMasterTextureLimit", "m_IgnoreMipmapLimit"); },
     .postInitialize = &InitializeBuiltinTextures,
     .cleanup = &ResetBuiltinTextures})

namespace
{
constexpr int kLargestSize = 16384;

// Zero has no bit set, so an empty texture doesn't count: 256 x 64 passes, 256 x 100 and 0 x 64
// don't.
bool IsPowerOfTwo(int width, int height)
{
    return std::has_single_bit(uint32_t(width)) && std::has_single_bit(uint32_t(height));
}

// Anything less than full support for other sizes leaves mip levels to powers of two.
// ChooseMipCount and TakeStoredData both cut the chain to one level by this rule.
bool MayHaveMipMaps(int width, int height)
{
    return GetGraphicsCaps().m_NPOTSupport == kNPOTFull || IsPowerOfTwo(width, height);
}

/// Devices that lack them fail in ways of their own.
bool MustBeAsked(GraphicsFormat format)
{
    // These two pass before the general test for float formats, so CheckFormat accepts them
    // without asking the device.
    if (format == kFormatARGB32_SFloat || format == kFormatRGB32_SFloat)
        return false;
    return IsFloatFormat(format) || IsHalfFormat(format) || format == kFormatYUV || format == kFormatRGB9E5_UFloat;
}

// Pixels go under the texture's own label only by request; otherwise the texture cache keeps its
// label and all others share kMemTexture. Memory has to be freed under the label it was allocated
// with, so both places must come here with the same arguments.
MemLabelId GetPixelLabel(MemLabelId ownLabel, uint32_t creationFlags)
{
    if (creationFlags & kTextureCreateUnderOwnLabel)
        return ownLabel;
    return ownLabel == kMemTextureCache ? kMemTextureCache : kMemTexture;
}
} // namespace

// --- Life ---

Texture2D::Texture2D(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

Texture2D::~Texture2D()
{
    // Gives up the pixels only. The device's texture is dealt with earlier, in MainThreadCleanup.
    SetTextureData(nullptr);
}

Texture2D* Texture2D::Create()
{
    return CreateEngineObject<Texture2D>();
}

void Texture2D::Reset()
{
    // Has to come before the streaming fields are reset below, so that the manager lets go of the
    // texture while they still have their old values.
    GetTextureStreamingManager().RemoveTexture(*this);
    Super::Reset();
    m_TextureSettings.Reset();
    m_StreamingMipmaps = false;
    m_StreamingMipmapsPriority = 0;
    m_IgnoreMipmapLimit = false;
}

void Texture2D::MainThreadCleanup()
{
    GetTextureStreamingManager().RemoveTexture(*this);
    // FillAsyncUploadDesc sets m_IsUploaded before the load has finished. Without this check the
    // device would be told to delete a texture whose upload is still under way.
    if (!IsAsyncUploadPending())
        ReleaseDeviceTexture();
    Super::MainThreadCleanup();
}

// --- Pixels in memory ---

void Texture2D::SetTextureData(SharedTextureData* data)
{
    // Takes over the caller's reference and adds none, so the result of Create, Clone or Adopt can
    // be passed straight in. The old data is released first: to pass the block that is already
    // held, the caller needs a reference of its own to it.
    if (m_TexData)
        m_TexData->Release();
    m_TexData = data;
}

// The caller owns the reference it gets and has to release it. Returns null when no pixels are in
// memory.
SharedTextureData* Texture2D::AcquireSharedTextureData() const
{
    if (m_TexData)
        m_TexData->AddRef();
    return m_TexData;
}

void Texture2D::UnshareTextureData()
{
    // Copies on write: whoever else holds the block, such as a device that has yet to read it,
    // keeps the old pixels. The clone is made before SetTextureData releases the shared block.
    if (m_TexData && !m_TexData->IsOnlyReference())
        SetTextureData(m_TexData->Clone());
}

void* Texture2D::LendImageData(int image)
{
    // As an unsigned number a negative index becomes huge, so one comparison refuses both ends of
    // the range.
    if (!m_TexData || uint32_t(image) >= uint32_t(m_TexData->GetImageCount()))
        return nullptr;
    void* data = GetElementData(image, kToWrite).data;
    // Marked only after GetElementData, which may have put a clone in place of m_TexData. The mark
    // must be on the block whose address the scripts get, because AcquireDataForDevice looks for
    // it there.
    m_TexData->isLentToScripts = true;
    return data;
}

SharedTextureData* Texture2D::AcquireDataForDevice() const
{
    // A threaded device reads the pixels after the call has returned. A reference is enough
    // against writers that come through GetElementData, as they unshare first, but scripts with a
    // lent address write without asking, so lent data is cloned. Needs m_TexData; the caller owns
    // the result.
    const bool isReadLater = g_GfxThreadingMode >= kGfxThreadingModeThreaded;
    return isReadLater && m_TexData->isLentToScripts ? m_TexData->Clone() : AcquireSharedTextureData();
}

TextureElementData Texture2D::GetElementData(int element, bool isWritten)
{
    if (!m_TexData || !m_TexData->GetImageData())
        return {};
    // Crunched images share one stream, so the element is ignored and the whole stream returned.
    // It isn't unshared either, even for writing.
    if (m_TexData->IsCrunched())
        return {.data = m_TexData->GetImageData(), .size = m_TexData->GetDataSize(), .isCrunched = true};
    // Must happen before the address is taken below, since a clone lies elsewhere in memory.
    if (isWritten)
        UnshareTextureData();
    // Images lie one after the other at equal distances: with 1000 bytes each, element 2 starts at
    // byte 2000. The element has to be below the image count, which LendImageData checks before it
    // calls.
    const uint64_t size = m_TexData->GetImageSize();
    return {.data = m_TexData->GetImageData() + element * size, .size = size};
}

TextureDataLayout Texture2D::GetLayout() const
{
    return {m_Width, m_Height, m_Format, m_CrunchKind, m_CompleteImageSize, m_ImageCount, m_MipCount};
}

void Texture2D::SetLayout(const TextureDataLayout& layout)
{
    m_Width = layout.width;
    m_Height = layout.height;
    m_Format = layout.format;
    m_CrunchKind = layout.crunchKind;
    m_CompleteImageSize = layout.imageSize;
    m_ImageCount = layout.imageCount;
    m_MipCount = layout.mipCount;
    // An empty side gets 1 instead of a division by zero: 256 x 0 gives 0.00390625 and 1.
    m_TexelSizeX = m_Width > 0 ? 1.0F / m_Width : 1.0F;
    m_TexelSizeY = m_Height > 0 ? 1.0F / m_Height : 1.0F;
}

GraphicsFormat Texture2D::GetStoredGraphicsFormat() const
{
    // The format of the pixels in memory goes before the field, which stands in when there are
    // none.
    return m_TexData ? m_TexData->GetFormat() : m_Format;
}

void Texture2D::ReleaseDeviceTexture()
{
    // What was uploaded is deleted; of a native texture, which others made, only the resource is
    // released. IsNativeTexture reads m_CreationFlags, so call this before the flags are
    // overwritten.
    GfxDevice* device = GetUncheckedGfxDevice();
    if (device && m_IsUploaded)
        device->DeleteTexture(GetTextureID());
    else if (device && IsNativeTexture())
        device->ReleaseTextureResource(GetTextureID());
    m_IsUploaded = false;
}

void Texture2D::ReleaseTextureData()
{
    SetTextureData(nullptr);
    ReleaseDeviceTexture();
}

// --- Making it ---

bool Texture2D::CheckFormat(int width, int height, GraphicsFormat format, int32_t colorSpace,
                            TextureCrunchKind crunchKind) const
{
    // Serves the messages only. The tests below go by the format as it is stored.
    const GraphicsFormat deviceFormat = GetTextureColorSpaceFormat(format, colorSpace != 0, true);
    // Negative sizes turn into huge unsigned ones and fail here too. Zero and 16384 both pass.
    if (uint32_t(width) > kLargestSize || uint32_t(height) > kLargestSize)
    {
        LogErrorObject(GetInstanceID(), "Texture has out of range width / height");
        return false;
    }
    if (!IsValidGraphicsFormat(format) || format == kFormatNone)
    {
        LogErrorObject(GetInstanceID(), "Invalid TextureFormat (%d)/GraphicsFormat (%d) for Texture2D",
                       GetTextureFormatFromDesc(format), deviceFormat);
        return false;
    }
    if (MustBeAsked(format) && !GetGraphicsCaps().IsFormatSupported(format, kUsageSample))
    {
        LogErrorObject(GetInstanceID(), "GraphicsFormat %d is not supported on this platform", deviceFormat);
        return false;
    }
    // With blocks of 4, 12 x 8 passes and 10 x 8 fails, as 10 leaves a remainder of 2.
    // TakeStoredData meets such sizes in files and decompresses them instead.
    const int multiple = GetDecompressionBlockDimension(format);
    if (width % multiple != 0 || height % multiple != 0)
    {
        LogErrorObject(GetInstanceID(), "%s TextureFormat %s requires a texture size that is a multiple of %d",
                       crunchKind == kTextureCrunched ? "Crunched" : "Compressed",
                       GetTextureFormatString(GetTextureFormat(format, crunchKind == kTextureCrunched)), multiple);
        return false;
    }
    return true;
}

bool Texture2D::ChooseMipCount(int width, int height, GraphicsFormat format, const TextureCreationOptions& options,
                               int& mipCount) const
{
    // Suppose the full chain has 9 levels. A count of 0 gives 9 with kTextureCreateMipChain and 1
    // without it, 4 gives 4, and 10 is refused.
    const int most = std::max(CalculateMipMapCount3D(width, height, 1), 1);
    const bool wantsAll = options.mipCount < 1 && options.flags & kTextureCreateMipChain;
    mipCount = wantsAll ? most : std::max(options.mipCount, 1);
    if (mipCount > most)
    {
        LogErrorObject(GetInstanceID(), "Invalid mip count (%i) for %i by %i Texture2D with a max mip count of %d.",
                       mipCount, width, height, most);
        return false;
    }
    // Unlike a count that is too high, this is no failure: the texture is still made, with one
    // level and a warning.
    if ((mipCount > 1 || wantsAll) && !MayHaveMipMaps(width, height))
    {
        LogWarningObject(GetInstanceID(),
                         "NPOT Textures are not supported on the current graphics API. Mipmapping is disabled for %i "
                         "by %i Texture2D.",
                         width, height);
        mipCount = 1;
    }
    return true;
}

bool Texture2D::InitTexture(int width, int height, GraphicsFormat format, int32_t colorSpace,
                            TextureCrunchKind crunchKind, const TextureCreationOptions& options)
{
    // Whatever can make this return false is done on local values first, so a refused call leaves
    // the old texture as it was.
    int mipCount;
    if (!CheckFormat(width, height, format, colorSpace, crunchKind) ||
        !ChooseMipCount(width, height, format, options, mipCount))
        return false;
    // The sRGB curve is kept apart from the format, in m_ColorSpace, so the layout holds the
    // linear variant.
    format = GetLinearFormat(format);
    // That of crunched data is known when they come.
    const uint64_t imageSize =
        crunchKind == kTextureCrunched ? 0 : ComputeMipChainSize2D(width, height, format, mipCount);
    uint64_t size;
    // Only the overflow matters here, not the product. A negative count is taken as 0, since the
    // cast would make it enormous.
    if (__builtin_mul_overflow(imageSize, uint64_t(std::max(options.imageCount, 0)), &size))
        return false;

    // The manager gets the texture back at the end, with its new layout.
    GetTextureStreamingManager().RemoveTexture(*this);
    if (IsAsyncUploadPending())
        CompleteAsyncUpload(); // else the old pixels would come after the new ones
    SetTextureData(nullptr);
    // Comes before m_CreationFlags is replaced, as the release depends on whether the old texture
    // was native.
    if (!(options.flags & kTextureCreateKeepDeviceTexture))
        ReleaseDeviceTexture();

    // Either a handle or the flag makes the texture native. It then also gets
    // kTextureCreateWithoutData, so no pixels are allocated for it below.
    const bool isNative = options.nativeTexture || options.flags & kTextureCreateNative;
    m_CreationFlags = options.flags | (isNative ? kTextureCreateNative | kTextureCreateWithoutData : 0);
    m_FirstLoadedLevel = 0;
    m_TextureDimension = options.dimension;
    m_ColorSpace = colorSpace;
    m_IgnoreMipmapLimit |= (options.flags & kTextureCreateIgnoreMipmapLimit) != 0; // new pixels keep the setting
    SetLayout({width, height, format, crunchKind, imageSize, options.imageCount, mipCount});
    if (isNative)
    {
        // The device counts a cube's faces apart from its depth, which is 1 here in any case.
        const uint32_t faceCount = options.dimension == kTexDimCube ? 6 : 1;
        if (GfxDevice* device = GetUncheckedGfxDevice())
            device->UpdateNativeTexture(GetTextureID(), options.nativeTexture, options.dimension, GetGraphicsFormat(),
                                        mipCount, width, height, 1, faceCount, 0);
        // UploadTexture turns native textures away, so the registering and the settings that
        // FinishUpload sees to for uploaded ones are done here.
        RegisterTextureID();
        ApplySettings();
    }
    if (!(m_CreationFlags & kTextureCreateWithoutData))
    {
        // Unless the caller asks for uninitialized memory, the pixels start out as kMarked
        // contents.
        const auto contents = options.flags & kTextureCreateUninitialized ? SharedTextureData::kUninitialized
                                                                          : SharedTextureData::kMarked;
        SetTextureData(
            SharedTextureData::Create(GetLayout(), contents, GetPixelLabel(GetMemoryLabel(), options.flags)));
    }
    GetTextureStreamingManager().AddTexture(*this);
    ReportObjectChanged(this);
    return true;
}

bool Texture2D::InitTexture(int width, int height, TextureFormat format, const TextureCreationOptions& options)
{
    // This format says nothing about the sRGB curve, so the texture keeps its present colour
    // space. The `::` is needed because the member GetGraphicsFormat hides the global function.
    return InitTexture(width, height, ::GetGraphicsFormat(format, false), m_ColorSpace,
                       IsCrunchedTextureFormat(format) ? kTextureCrunched : kTexturePlain, options);
}

bool Texture2D::InitTextureFromGraphicsFormat(int width, int height, GraphicsFormat format,
                                              const TextureCreationOptions& options)
{
    if (!IsValidTextureFormat(GetTextureFormatFromDesc(format)))
    {
        LogErrorObject(GetInstanceID(), "Invalid texture format (%d) for Texture2D", format);
        return false;
    }
    // Here the format does decide the colour space: an sRGB format is split into its linear
    // variant and a colour space of 1.
    return InitTexture(width, height, GetLinearFormat(format), IsSRGBFormat(format), kTexturePlain, options);
}

bool Texture2D::Reinitialize(int width, int height, GraphicsFormat format, int32_t colorSpace,
                             TextureCrunchKind crunchKind, uint32_t flags)
{
    if (!m_IsReadable)
    {
        LogErrorObject(GetInstanceID(), "Texture is not readable.");
        return false;
    }
    if (crunchKind != kTexturePlain)
    {
        LogErrorObject(GetInstanceID(), "Can't reinitialize to a crunched texture format");
        return false;
    }
    // Only the flags are passed on. Image count, dimension and the other options go to their
    // defaults, not to what the texture had before.
    return InitTexture(width, height, GetLinearFormat(format), colorSpace, kTexturePlain, {.flags = flags});
}

void Texture2D::ForgetStoredPixels()
{
    // The manager looks at both.
    GetTextureStreamingManager().RemoveTexture(*this);
    m_StreamData = StreamingInfo();
    m_IsPreProcessed = false;
    // Without the stored pixels, a texture that isn't readable has nothing left to be uploaded
    // from again. CanReload and UploadToGfxDevice respect the mark.
    m_IsUnreloadable |= !m_IsReadable;
    GetTextureStreamingManager().AddTexture(*this);
}

// --- Upload ---

bool Texture2D::HasDataToUpload(const char* message) const
{
    // Asked first, because a native texture has no pixels in memory by design and would otherwise
    // get the caller's error instead of this warning.
    if (IsNativeTexture())
    {
        LogWarningObject(GetInstanceID(),
                         "Texture '%s' is a native texture. For this reason, scripts cannot access the memory "
                         "allocated to it.",
                         GetName());
        return false;
    }
    if (m_TexData && m_TexData->GetImageData())
        return true;
    LogErrorObject(GetInstanceID(), "%s", message);
    return false;
}

uint32_t Texture2D::GetUploadFlags(bool withoutPixels) const
{
    // The flags tell the device what it may do with the data. FillAsyncUploadDesc uses them as
    // well, but takes kUploadTakeOverData out again.
    uint32_t flags = withoutPixels ? kUploadWithoutData : kUploadTakeOverData;
    if (m_IsReadable)
        flags |= kUploadReadable;
    if (m_IsPreProcessed)
        flags |= kUploadPreProcessed;
    if (m_IsAlphaChannelOptional)
        flags |= kUploadAlphaIsOptional;
    return flags;
}

void Texture2D::UploadTexture(bool withoutPixels)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    // Pixels must be in memory even with `withoutPixels`, as the crunch kind is read from their
    // layout below. The data is checked before the device, so its messages are logged without a
    // device too.
    if (!HasDataToUpload("No texture data is available to upload.") || !device)
        return;
    // Has to come before GetMipmapLimitSkipCount, which skips no levels unless the dimension is
    // kTexDim2D.
    if (m_TextureDimension == kTexDimAny)
        m_TextureDimension = kTexDim2D;
    // This extra reference keeps the pixels alive for the device, even if FinishUpload drops the
    // texture's own before they have been read.
    SharedTextureData* data = AcquireDataForDevice();
    m_FirstLoadedLevel = GetMipmapLimitSkipCount();
    const bool success = UploadFromRequest(*device, {.textureID = GetTextureID(),
                                                     .name = GetName(),
                                                     .data = withoutPixels ? nullptr : data->GetImageData(),
                                                     .dataSize = withoutPixels ? 0 : data->GetDataSize(),
                                                     .dimension = m_TextureDimension,
                                                     .width = m_Width,
                                                     .height = m_Height,
                                                     .mipCount = m_MipCount,
                                                     .format = GetGraphicsFormat(),
                                                     .crunchKind = data->GetLayout().crunchKind,
                                                     .flags = GetUploadFlags(withoutPixels),
                                                     .mipmapLimit = m_FirstLoadedLevel});
    // Hands the reference over to the device, whether or not the upload succeeded. `data` must not
    // be used after this.
    device->ReleaseSharedObject(data);
    // After a failure nothing is registered and the pixels stay in memory.
    if (success)
        FinishUpload();
}

void Texture2D::FinishUpload()
{
    RegisterTextureID();
    ApplySettings();
    m_IsUploaded = true;
    GetUncheckedGfxDevice()->SetTextureName(GetTextureID(), GetName());
    // Pixels that scripts may not read are dropped once the device has them. Another upload then
    // needs the resource file or the stored object.
    if (!m_IsReadable)
        SetTextureData(nullptr);
}

void Texture2D::ApplySettings()
{
    const GraphicsFormat format = GetGraphicsFormat();
    // Changes the texture's own settings, so the filter mode may afterwards differ from the one
    // that was set. The format on the device decides, not the stored one.
    m_TextureSettings.RestrictFilterModeForFormat(format);
    m_TextureSettings.Apply(GetTextureID(), GetDimension(), HasMipMap(), IsSRGBFormat(format), GetShadowSamplingMode(),
                            !IsPowerOfTwo(m_Width, m_Height));
}

bool Texture2D::UpdateFromImage(const ImageReference& image, uint32_t flags)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    // Meant for textures that keep no pixels in memory, with an image of exactly their size and
    // format. False means that nothing was sent; true means that the image fitted, even if the
    // device then refuses the request.
    if (m_TexData || !device || image.GetWidth() != m_Width || image.GetHeight() != m_Height ||
        image.GetFormat() != m_Format)
        return false;
    if (m_IsAlphaChannelOptional)
        flags |= kUploadAlphaIsOptional;
    // Counts the rows as they are spaced in the image: 64 rows of 512 bytes make 32768, however
    // many of those bytes are pixels.
    const uint64_t size = uint64_t(image.GetRowBytes()) * image.GetHeight();
    // A texture that the device already has gets its pixels replaced from the corner 0, 0.
    // Otherwise the device makes it now, with a single level.
    if (m_IsUploaded)
        device->UploadTextureSubData2D(GetTextureID(), image.GetPixels(), size, 0, 0, 0, m_Width, m_Height,
                                       GetGraphicsFormat(), flags);
    else if (UploadFromRequest(*device, {.textureID = GetTextureID(),
                                         .name = GetName(),
                                         .data = image.GetPixels(),
                                         .dataSize = size,
                                         .dimension = kTexDim2D,
                                         .width = m_Width,
                                         .height = m_Height,
                                         .mipCount = 1,
                                         .format = GetGraphicsFormat(),
                                         .flags = flags}))
        FinishUpload();
    return true;
}

void Texture2D::UpdateImageData()
{
    UploadTexture(false);
    ReportObjectChanged(this);
}

void Texture2D::UpdateImageDataAndMips()
{
    // The smaller levels must be rebuilt first: the upload sends the whole chain, and may drop the
    // pixels afterwards.
    RebuildMipMap();
    UpdateImageData();
}

void Texture2D::Apply(bool updateMipMaps, bool makeNoLongerReadable)
{
    if (IsNativeTexture())
    {
        LogErrorObject(GetInstanceID(), "Apply not allowed on native textures.");
        return;
    }
    // Set before the upload, which reads m_IsReadable twice: for the flags it gives the device,
    // and in FinishUpload to free the pixels. From then on there is nothing to reload from, hence
    // the second flag.
    if (makeNoLongerReadable)
    {
        m_IsReadable = false;
        m_IsUnreloadable = true;
    }
    // Levels of crunched or block-compressed pixels aren't computed anew; they are uploaded as
    // they stand.
    if (updateMipMaps && !IsCrunched() && !IsCompressedFormat(GetStoredGraphicsFormat()))
        UpdateImageDataAndMips();
    else
        UpdateImageData();
}

// --- Reloading ---

bool Texture2D::CanReload() const
{
    if (m_IsUnreloadable || IsNativeTexture())
        return false;
    // A reload needs a source: pixels in memory, the permission to keep them there, or a stored
    // object to read again.
    return m_TexData || m_IsReadable || IsPersistentReloadable();
}

void Texture2D::UnloadFromGfxDevice(bool force)
{
    // With `force` even a texture goes that UploadToGfxDevice won't bring back.
    if (!m_IsUnreloadable || force)
        ReleaseDeviceTexture();
}

void Texture2D::UploadToGfxDevice()
{
    // Uploads from memory only when ReloadFromPersistentStorage returns false. Otherwise the
    // object has been read again for its pixels, and there is nothing to send from here.
    if (!m_IsUnreloadable && !ReloadFromPersistentStorage(m_TexData != nullptr, m_IsReadable))
        UploadTexture(false);
}

bool Texture2D::SupportsNonPowerOfTwo() const
{
    // The mip levels matter only on a device that takes such sizes without them: there a single
    // level passes and a chain doesn't.
    return GetGraphicsCaps().m_NPOTSupport != kNPOTWithoutMipMaps || !HasMipMap();
}

// --- Mipmap limits ---

int Texture2D::GetMipmapLimitSkipCount() const
{
    if (m_IgnoreMipmapLimit || !HasMipMap() || m_TextureDimension != kTexDim2D)
        return 0;
    const int limit =
        m_MipmapLimitGroupName.empty() ? GetGlobalMipmapLimit() : GetMipmapLimitForGroup(m_MipmapLimitGroupName);
    // Levels that are already stripped count towards the limit: a limit of 2 with 1 stripped skips
    // 1 more, and a limit of 1 with 3 stripped gives -2, so 0. With 5 levels, a limit of 9 gives
    // 4, which leaves the smallest one.
    return CalculateFirstUploadMip(std::clamp(limit - m_MipsStripped, 0, m_MipCount - 1), m_MipCount, m_Width,
                                   m_Height);
}

void Texture2D::ChangeIgnoreMipmapLimit(bool ignore)
{
    if (!m_IsReadable)
    {
        LogErrorObject(GetInstanceID(),
                       "Texture '%s' is not readable, so Texture2D.ignoreMipmapLimit cannot be toggled. You can make "
                       "the texture readable in the Texture Import Settings.",
                       GetName());
        return;
    }
    // Compares what the flag brings about, not the flag itself. If the limit skips nothing anyway,
    // the count stays the same and the upload is saved.
    const int previous = GetMipmapLimitSkipCount();
    m_IgnoreMipmapLimit = ignore;
    if (GetMipmapLimitSkipCount() == previous)
        return;
    GetTextureStreamingManager().UpdateMipmapLimitLevel(*this);
    ReloadToGfxDevice();
}

// --- Data in a resource file ---

/// The largest level that the settings let it have at first.
int Texture2D::ChooseFirstLevel() const
{
    const TextureStreamingManager& streaming = GetTextureStreamingManager();
    int level = GetMipmapLimitSkipCount();
    if (m_StreamingMipmaps && streaming.IsStreamingInEffect())
    {
        const QualitySettings* settings = GetQualitySettingsPtr();
        const int reduction = settings ? settings->GetCurrent().streamingMipmapsMaxLevelReduction : 0;
        // The allowed reduction also includes stripped levels: 3 allowed and 1 stripped leave 2.
        const int most = std::max(reduction - m_MipsStripped, 0);
        // -1 stands for a level that hasn't been determined. If neither is known, loading starts
        // with the smallest level that the reduction allows; otherwise with the loaded one, but
        // none smaller than that. Either takes the place of the level from the mipmap limit.
        const bool isUnknown =
            streaming.GetDesiredMipmapLevel(*this) == -1 && streaming.GetRequestedMipmapLevel(*this) == -1;
        level = isUnknown ? most : std::min(streaming.GetLoadedMipmapLevel(*this), most);
    }
    return std::clamp(level, 0, m_MipCount - 1);
}

void Texture2D::AwakeFromLoadThreaded()
{
    // Only starts the load, and ignores the result, as textures without a resource file return
    // false. AwakeFromLoad waits for it.
    RequestStreamedMipLevel(ChooseFirstLevel());
}

bool Texture2D::RequestStreamedMipLevel(int level)
{
    level = std::clamp(level, 0, m_MipCount - 1);
    // m_FirstLoadedLevel changes only if a load has really begun, so a refused request leaves the
    // level on record as it was.
    if (!StartAsyncUpload(level))
        return false;
    m_FirstLoadedLevel = level;
    return true;
}

void Texture2D::FillAsyncUploadDesc(AsyncTextureLoadData& load)
{
    load.hasMipMaps = HasMipMap();
    load.path = m_StreamData.path;
    load.fileOffset = m_StreamData.offset;
    load.format = GetGraphicsFormat();
    load.textureFormat = GetTextureFormat(load.format, m_CrunchKind == kTextureCrunched);
    // These pixels come from a file and not from a shared block that the device could take over.
    load.uploadFlags = GetUploadFlags(false) & ~kUploadTakeOverData;
    load.imageCount = m_ImageCount;
    load.dataSize = m_StreamData.size;
    // Levels of plain data can be left out by starting further into the file. Crunched data is one
    // stream and is read whole, from its own offset.
    if (m_CrunchKind == kTexturePlain)
    {
        // Preset for leaving nothing out: first level 0, full size, no bytes skipped.
        TextureUploadSizes sizes = {0, m_Width, m_Height, 0, 0};
        if (load.mipsToDrop != 0)
            CalculateTextureUploadLevels(kTexDim2D, load.format, load.mipsToDrop, m_MipCount, m_Width, m_Height, sizes);
        // The calculation may settle on another level than the one asked for, so its result
        // replaces the request.
        load.mipsToDrop = sizes.firstMip;
        load.width = sizes.width;
        load.height = sizes.height;
        load.mipCount = m_MipCount - sizes.firstMip;
        load.fileOffset += sizes.skippedSize;
        // The file is not to be trusted: what it has not got, the upload will miss.
        const uint64_t stored = m_StreamData.size - std::min<uint64_t>(sizes.skippedSize, m_StreamData.size);
        // Takes the smaller of what the levels need and what the file has per image. With 6000
        // bytes stored, 4000 skipped and one image, 2000 are left; if the chain needs 1364, 1364
        // are read. Skipping more than is stored leaves 0, as the subtraction above can't wrap,
        // and an image count of 0 divides by 1.
        load.dataSize = std::min(ComputeMipChainSize2D(load.width, load.height, load.format, load.mipCount),
                                 stored / std::max(m_ImageCount, 1));
    }
    GfxDevice* const device = GetRealGfxDevice();
    // Without a device both are false.
    load.createsEarly = load.createsAtOnce = device && device->CanCreateTextureEarly(GetDimension(), load.format);
    m_IsUploaded = true; // by the load
}

bool Texture2D::CompleteStreamedLoad()
{
    bool isComplete = CompleteAsyncUpload();
    // The settings may have changed while it came.
    if (isComplete && ChooseFirstLevel() != m_FirstLoadedLevel && RequestStreamedMipLevel(ChooseFirstLevel()))
        isComplete = CompleteAsyncUpload();
    // Done for textures with and without a resource file, and only after the load, when the level
    // on record is final.
    if (m_ImageCount > 0)
        GetTextureStreamingManager().AddTexture(*this);
    // Sends AwakeFromLoad on to the pixels in memory.
    if (m_StreamData.path.empty())
        return false;
    // The file is the source from here on, so pixels in memory are given up. If the load failed,
    // AwakeFromLoad finds neither pixels nor an empty path and does nothing more.
    SetTextureData(nullptr);
    return isComplete;
}

void Texture2D::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (CompleteStreamedLoad())
        return;
    // An instantiated copy that isn't readable typically arrives here without pixels, as
    // FinishUpload dropped those of the texture it was copied from. With no resource file either,
    // all that is left is the error.
    if (m_TexData)
        UploadTexture(m_CreationFlags & kTextureCreateWithoutUpload);
    else if (mode & kAwakeInstantiated && !m_IsReadable && m_StreamData.path.empty())
        LogErrorObject(GetInstanceID(),
                       "No texture data available. Please mark the texture readable or don't instantiate it.");
}

// --- Stored form ---

struct Texture2D::StoredData
{
    TextureDataLayout layout;
    TextureFormat format;
    // Allocated by TransferImageData when reading. TakeStoredData then owns it, and either hands
    // it to the shared data or frees it.
    uint8_t* bytes = nullptr;
    uint32_t size = 0;

    /// Files are not to be trusted.
    bool HasAllPixels() const
    {
        if (layout.crunchKind == kTextureCrunched)
            return true; // the unpacking will find out
        // Divides rather than multiplies, so large values can't overflow: 1000 bytes for 3 images
        // allow 333 each, and an image size of 334 fails. The count is tested first, against a
        // division by zero. The levels must then fit into the image size, since they are read at
        // offsets within it.
        return layout.imageCount > 0 && layout.imageSize <= size / uint32_t(layout.imageCount) &&
               ComputeMipChainSize2D(layout.width, layout.height, layout.format, layout.mipCount) <= layout.imageSize;
    }
};

/// Call it after reading a file of the other byte order. It swaps what the pixels are made of, if that is more than a
/// byte.
static void SwapPixelBytes(uint8_t* pixels, uint32_t size, GraphicsFormat format)
{
    // The argument only chooses the word type. Bytes that don't fill a word stay as they are: 7
    // bytes hold three 16-bit words. With a size of 0 the loop ends at once.
    const auto swap = [=]<class Word>(Word)
    {
        for (Word *word = reinterpret_cast<Word*>(pixels), *end = word + size / sizeof(Word); word < end; ++word)
            *word = SwapBytes(*word);
    };
    if (format == kFormatRGBA4_UNorm || format == kFormatBGRA4_UNorm || format == kFormatB5G6B5_UNorm)
        swap(uint16_t());
    else if (format == kFormatARGB32_SFloat)
        swap(uint32_t());
}

template <class TransferFunction>
void Texture2D::Transfer(TransferFunction& transfer)
{
    // The same calls read and write, so their order and the Align calls are the stored form
    // itself: moving one makes existing files unreadable. The layout goes through the local
    // `stored`, filled from the pixels beforehand, and reaches the fields only when reading.
    Super::Transfer(transfer);
    transfer.SetVersion(2);

    StoredData stored;
    if (m_TexData)
        stored.layout = m_TexData->GetLayout();
    else
        stored.layout.mipCount = 1;
    stored.format = GetTextureFormat(stored.layout.format, stored.layout.crunchKind == kTextureCrunched);
    uint32_t imageSize = uint32_t(stored.layout.imageSize);
    int32_t mipsStripped = 0; // what is written has all that there is
    transfer.Transfer(stored.layout.width, "m_Width", kMetaNotEditable);
    transfer.Transfer(stored.layout.height, "m_Height", kMetaNotEditable);
    transfer.Transfer(imageSize, "m_CompleteImageSize", kMetaNotEditable);
    transfer.Transfer(mipsStripped, "m_MipsStripped", kMetaNotEditable);
    TransferEnum(transfer, stored.format, "m_TextureFormat", kMetaHidden);
    // Version 1 stored only whether there were mip levels, so their number is computed from the
    // size, which has to be read by then.
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        bool hasMipMap = false;
        transfer.Transfer(hasMipMap, "m_MipMap");
        stored.layout.mipCount = hasMipMap ? CalculateMipMapCount3D(stored.layout.width, stored.layout.height, 1) : 1;
    }
    else
    {
        transfer.Transfer(stored.layout.mipCount, "m_MipCount", kMetaNotEditable);
    }
    transfer.Transfer(m_IsReadable, "m_IsReadable");
    transfer.Transfer(m_IsPreProcessed, "m_IsPreProcessed", kMetaHidden);
    transfer.Transfer(m_IgnoreMipmapLimit, "m_IgnoreMipmapLimit");
    transfer.Align();
    transfer.Transfer(m_MipmapLimitGroupName, "m_MipmapLimitGroupName");
    transfer.Align();
    transfer.Transfer(m_StreamingMipmaps, "m_StreamingMipmaps");
    transfer.Align();
    transfer.Transfer(m_StreamingMipmapsPriority, "m_StreamingMipmapsPriority");
    transfer.Align();
    transfer.Transfer(stored.layout.imageCount, "m_ImageCount", kMetaNotEditable);
    TransferEnum(transfer, m_TextureDimension, "m_TextureDimension", kMetaHidden);
    transfer.Transfer(m_TextureSettings, "m_TextureSettings");
    transfer.Transfer(m_UsageMode, "m_LightmapFormat");
    transfer.Transfer(m_ColorSpace, "m_ColorSpace");
    // Brings what was read to 0 or 1: 3 becomes 1, and -1 becomes 0.
    m_ColorSpace = m_ColorSpace > 0;
    transfer.Transfer(m_PlatformBlob, "m_PlatformBlob");
    transfer.Align();

    stored.layout.imageSize = imageSize;
    TransferImageData(transfer, stored);
    if constexpr (TransferFunction::kIsReading)
    {
        m_MipsStripped = mipsStripped;
        TakeStoredData(stored);
    }
    transfer.Transfer(m_StreamData, "m_StreamData");
}
IMPLEMENT_OBJECT_TRANSFER(Texture2D)

template <class TransferFunction>
void Texture2D::TransferImageData(TransferFunction& transfer, StoredData& stored)
{
    // The stored size has 32 bits. Data beyond that is written as if there were no pixels, with a
    // size of 0.
    const bool fits = m_TexData && m_TexData->GetDataSize() <= UINT32_MAX;
    stored.size = fits ? uint32_t(m_TexData->GetDataSize()) : 0;
    transfer.TransferTypelessData(stored.size, "image data", kMetaHidden);
    if constexpr (TransferFunction::kIsReading)
    {
        // With a size of 0 `bytes` stays null, by which TakeStoredData knows that no pixels came
        // with the object.
        if (stored.size != 0)
            stored.bytes = SharedTextureData::AllocatePixels(stored.size, GetPixelLabel(GetMemoryLabel(), 0));
        transfer.TransferTypelessDataData(stored.size, stored.bytes);
        if (transfer.HasFlag(kTransferSwapBytes))
            SwapPixelBytes(stored.bytes, stored.size, ::GetGraphicsFormat(stored.format, false));
    }
    else
    {
        transfer.TransferTypelessDataData(stored.size, m_TexData ? m_TexData->GetImageData() : nullptr);
    }
}

void Texture2D::TakeStoredData(StoredData& stored)
{
    ReleaseTextureData(); // when the object is read again

    // Must be the label that TransferImageData allocated `bytes` with; both pass 0 for the flags.
    const MemLabelId label = GetPixelLabel(GetMemoryLabel(), 0);
    TextureDataLayout& layout = stored.layout;
    stored.format = CanonicalizeTextureFormat(stored.format);
    layout.format = ::GetGraphicsFormat(stored.format, false);
    layout.crunchKind = IsCrunchedTextureFormat(stored.format) ? kTextureCrunched : kTexturePlain;
    // The count from the file is held within what the size allows: where 9 levels are possible, 20
    // becomes 9 and 0 becomes 1.
    const int most = MayHaveMipMaps(layout.width, layout.height)
                         ? std::max(CalculateMipMapCount3D(layout.width, layout.height, 1), 1)
                         : 1;
    layout.mipCount = std::clamp(layout.mipCount, 1, most);
    // Set even when no pixels follow, because a texture with a resource file needs its size,
    // format and level count for FillAsyncUploadDesc.
    SetLayout(layout);
    if (!stored.bytes)
        return;

    const int multiple = GetDecompressionBlockDimension(layout.format);
    const bool isEmpty = layout.width < 1 || layout.height < 1;
    const bool isWhole = stored.HasAllPixels();
    // An empty texture isn't reported, though its bytes are freed below just the same.
    if (!isEmpty && !isWhole)
        LogErrorObject(GetInstanceID(), "Texture '%s' has less data than its size, format and mip levels ask for.",
                       GetName());
    if (isEmpty || !isWhole)
    {
        FreeWithLabel(stored.bytes, label);
    }
    else if (layout.crunchKind == kTexturePlain && (layout.width % multiple != 0 || layout.height % multiple != 0))
    {
        // The result is a copy, so the stored bytes are freed here whether or not it worked. In
        // the last branch Adopt takes them over, and they must not be freed.
        SetTextureData(DecompressToFallbackFormat(stored));
        FreeWithLabel(stored.bytes, label);
    }
    else
    {
        SetTextureData(SharedTextureData::Adopt(layout, stored.bytes, stored.size, label));
    }
}

SharedTextureData* Texture2D::DecompressToFallbackFormat(const StoredData& stored)
{
    // Relies on HasAllPixels having passed, as the blocks are read at computed offsets without
    // another check. Returns a new reference for the caller, or null.
    constexpr GraphicsFormat kFallback = kFormatRGBA8_UNorm;
    const TextureDataLayout& from = stored.layout;
    LogWarningObject(GetInstanceID(),
                     "Texture '%s' has dimensions %d x %d which is not supported for format '%s' (requires "
                     "multiple-of-four dimensions). Falling back to '%s'.",
                     GetName(), from.width, from.height, GetTextureFormatString(stored.format),
                     GetTextureFormatString(GetTextureFormatFromDesc(kFallback)));
    TextureDataLayout layout = from;
    layout.format = kFallback;
    layout.imageSize = ComputeMipChainSize2D(from.width, from.height, kFallback, from.mipCount);
    SharedTextureData* data =
        SharedTextureData::Create(layout, SharedTextureData::kMarked, GetPixelLabel(GetMemoryLabel(), 0));
    for (int image = 0; image < from.imageCount; ++image)
        for (int mip = 0; mip < from.mipCount; ++mip)
        {
            // The size of the first `mip` levels is the offset of the next one. With images of
            // 1000 bytes and a first level of 700, level 1 of image 1 starts at 1000 + 700 = 1700;
            // level 0 adds nothing.
            const uint8_t* blocks = stored.bytes + image * from.imageSize +
                                    ComputeMipChainSize2D(from.width, from.height, from.format, mip);
            ImageReference level;
            data->GetImageReference(level, image, mip);
            if (!ConvertTextureDataTightlyPacked(from.format, blocks, kFallback, level.GetPixels(), level.GetWidth(),
                                                 level.GetHeight(), 1))
            {
                // One failed level gives up the whole copy. The texture's fields still have the
                // stored layout then, as they change only after the last level.
                LogErrorObject(GetInstanceID(), "Texture '%s' cannot be decompressed.", GetName());
                data->Release();
                return nullptr;
            }
        }
    // TakeStoredData has already set the compressed layout. It has to be replaced, or the fields
    // would no longer describe the pixels in memory.
    SetLayout(layout);
    return data;
}
