#include "Runtime/Graphics/Volumes/LayeredTexture.h"

#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Files/AsyncTextureLoad.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/Image/PixelAccess.h"
#include "Runtime/Graphics/SharedTextureData.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

// --- Life ---

LayeredTexture::~LayeredTexture()
{
    SetImageData(nullptr, 0);
}

void LayeredTexture::MainThreadCleanup()
{
    if (!IsAsyncUploadPending())
        ReleaseDeviceTexture();
    Super::MainThreadCleanup();
}

void LayeredTexture::Reset()
{
    Super::Reset();
    m_TextureSettings.Reset();
}

void LayeredTexture::SetImageData(uint8_t* data, uint64_t size)
{
    FreeWithLabel(m_ImageData, GetMemoryLabel());
    m_ImageData = data;
    m_DataSize = size;
}

bool LayeredTexture::CheckRange(const char* className, const char* what, int value, int64_t most) const
{
    if (value >= 1 && value <= most)
        return true;
    LogErrorObject(GetInstanceID(), "%s has out of range %s (got %i max supported %i)", className, what, value,
                   int(most));
    return false;
}

bool LayeredTexture::CheckFormat(const char* className, GraphicsFormat format) const
{
    if (!IsValidGraphicsFormat(format))
        LogErrorObject(GetInstanceID(), "Invalid texture format (%i) for %s", format, className);
    else if (format == kFormatYUV && GetGfxDeviceRendererType() == kGfxDeviceMetal)
        LogErrorObject(GetInstanceID(), "Metal does not support YUV2 texture format for %s", className);
    else
        return true;
    return false;
}

uint64_t LayeredTexture::ComputeElementSize(const Size& size, int mipCount) const
{
    const int depth = GetDimension() == kTexDim3D ? size.depth : 1;
    return ComputeMipChainSize(size.width, size.height, depth, size.format, mipCount);
}

bool LayeredTexture::InitPixels(const char* className, const Size& size, uint32_t flags, int mostMips, uint8_t filling,
                                bool isFormatFinal)
{
    const int depth = GetDimension() == kTexDim3D ? size.depth : 1;
    int mipCount = flags & kTextureCreateMipChain ? CalculateMipMapCount3D(size.width, size.height, depth) : 1;
    if (mostMips > 0)
        mipCount = std::min(mipCount, mostMips);
    mipCount = std::max(mipCount, 1);
    const uint64_t elementSize = ComputeElementSize(size, mipCount);
    const int32_t oldDepth = std::exchange(m_Depth, size.depth);
    const uint64_t byteCount = elementSize * uint32_t(GetElementCount());
    const bool hasPixels = !(flags & kTextureCreateNative);
    if (hasPixels && byteCount > INT32_MAX)
    {
        if (GetDimension() == kTexDim3D)
            LogErrorObject(GetInstanceID(), "Texture3D (%dx%dx%d) is too large, currently up to 2GB is allowed",
                           size.width, size.height, size.depth);
        else
            LogErrorObject(GetInstanceID(), "%s is too large; only support up to 2GB sizes", className);
        m_Depth = oldDepth;
        return false;
    }
    uint8_t* data = hasPixels ? SharedTextureData::AllocatePixels(byteCount, GetMemoryLabel()) : nullptr;
    if (hasPixels && byteCount > 0 && !data)
    {
        m_Depth = oldDepth;
        return false;
    }
    if (data && !(flags & kTextureCreateUninitialized))
        memset(data, filling, byteCount);

    SetImageData(data, hasPixels ? byteCount : 0);
    ReleaseDeviceTexture();
    m_Width = size.width;
    m_Height = size.height;
    m_Format = size.format;
    m_ColorSpace = IsSRGBFormat(size.format);
    m_MipCount = mipCount;
    m_CreationFlags = flags;
    m_IsFormatFinal |= isFormatFinal;
    m_ElementSize = elementSize;
    m_TexelSizeX = size.width > 0 ? 1.0F / size.width : 1.0F;
    m_TexelSizeY = size.height > 0 ? 1.0F / size.height : 1.0F;
    ReportObjectChanged(this);
    return true;
}

// --- On the device ---

void LayeredTexture::ReleaseDeviceTexture()
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (device && m_IsUploaded)
        device->DeleteTexture(GetTextureID());
    else if (device && IsNativeTexture())
        device->ReleaseTextureResource(GetTextureID());
    m_IsUploaded = false;
    m_DeviceSize = 0;
}

void LayeredTexture::UploadTexture(bool withoutPixels)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (!device || !IsSupported() || !m_ImageData || m_ElementSize == 0)
        return;
    uint32_t flags = m_IsAlphaChannelOptional ? uint32_t(kUploadAlphaIsOptional) : 0;
    if (withoutPixels)
        flags |= kUploadWithoutData;
    UploadPixels(*device, withoutPixels ? nullptr : m_ImageData, m_IsFormatFinal ? m_Format : GetGraphicsFormat(),
                 flags);
    RegisterTextureID();
    ApplySettings();
    device->SetTextureName(GetTextureID(), GetName());
    m_IsUploaded = true;
    m_DeviceSize = m_DataSize;
    if (!m_IsReadable)
        SetImageData(nullptr, 0);
}

void LayeredTexture::Apply(bool updateMipMaps, bool makeNoLongerReadable)
{
    if (makeNoLongerReadable)
    {
        m_IsReadable = false;
        m_IsUnreloadable = true;
    }
    if (updateMipMaps)
        RebuildMipMap();
    UploadTexture(false);
    ReportObjectChanged(this);
}

void LayeredTexture::UnloadFromGfxDevice(bool force)
{
    if (!m_IsUnreloadable || force)
        ReleaseDeviceTexture();
}

void LayeredTexture::UploadToGfxDevice()
{
    if (!m_IsUnreloadable && !ReloadFromPersistentStorage(m_ImageData != nullptr, m_IsReadable))
        UploadTexture(false);
}

void LayeredTexture::AwakeFromLoadThreaded()
{
    StartAsyncUpload(m_MipCount - 1);
}

void LayeredTexture::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    const bool isMadeByCode = (mode & ~kAwakeInstantiated) == 0;
    if ((!isMadeByCode || m_ImageData) && !CompleteAsyncUpload())
        UploadTexture(m_CreationFlags & kTextureCreateWithoutUpload);
}

void LayeredTexture::FillAsyncUploadDesc(AsyncTextureLoadData& load)
{
    load.format = GetGraphicsFormat();
    load.path = m_StreamData.path;
    load.fileOffset = m_StreamData.offset;
    load.mipsToDrop = 0; // these have all their levels
    load.sliceSize = uint32_t(m_ElementSize);
    load.depth = m_Depth;
    load.dataSize = m_ElementSize * uint32_t(GetElementCount());
    load.hasMipMaps = HasMipMap();
    m_IsUploaded = true; // by the load
}

// --- Pixels in memory ---

bool LayeredTexture::CheckCPUData() const
{
    if (m_ImageData && m_Width != 0 && m_Height != 0 && m_Depth != 0)
        return true;
    if (m_ImageData)
        LogErrorObject(GetInstanceID(), "Texture '%s' is degenerate (dimensions %dx%dx%d)", GetName(), m_Width,
                       m_Height, m_Depth);
    else if (m_IsReadable)
        LogErrorObject(GetInstanceID(), "Texture '%s' has no data", GetName());
    else
        LogErrorObject(GetInstanceID(),
                       "Texture '%s' is not readable. For this reason, scripts cannot access the memory allocated to "
                       "it. You can make this texture readable in the Texture Import Settings.",
                       GetName());
    return false;
}

TextureAccessResult LayeredTexture::CheckAccess(const void* colors, size_t count, Element element, int mip) const
{
    if (!colors || count == 0)
        return kTextureAccessInvalidArgument;
    if (!CheckCPUData())
        return kTextureAccessNoData;
    if (element.error != kTextureAccessOK)
        return element.error;
    return uint32_t(mip) < uint32_t(m_MipCount) ? kTextureAccessOK : kTextureAccessInvalidMip;
}

int LayeredTexture::GetLevelDepth(int mip) const
{
    return GetDimension() == kTexDim3D ? std::max(m_Depth >> mip, 1) : 1;
}

ImageReference LayeredTexture::GetLevelImage(int element, int mip) const
{
    const int width = std::max(m_Width >> mip, 1), height = std::max(m_Height >> mip, 1) * GetLevelDepth(mip);
    return ImageReference(width, height, ComputeTextureRowBytes(width, m_Format), m_Format,
                          m_ImageData + uint64_t(element) * m_ElementSize + GetPixelDataOffset(mip));
}

TextureAccessResult LayeredTexture::SetLevel(const ColorRGBAf* colors, size_t count, Element element, int mip)
{
    if (const TextureAccessResult result = CheckAccess(colors, count, element, mip); result != kTextureAccessOK)
        return result;
    const ImageReference level = GetLevelImage(element.index, mip);
    const TextureAccessResult result = SetImagePixels(level, 0, 0, level.GetWidth(), level.GetHeight(), colors, count);
    if (result == kTextureAccessOK)
        IncrementUpdateCount();
    return result;
}

TextureAccessResult LayeredTexture::SetLevel(const ColorRGBA32* colors, size_t count, Element element, int mip)
{
    if (const TextureAccessResult result = CheckAccess(colors, count, element, mip); result != kTextureAccessOK)
        return result;
    const ImageReference level = GetLevelImage(element.index, mip);
    const size_t pixelCount = size_t(level.GetWidth()) * level.GetHeight();
    if (count != pixelCount)
        return count < pixelCount ? kTextureAccessSourceTooSmall : kTextureAccessOutOfBounds;
    if (!CanConvertImage(kFormatRGBA8_UNorm, GetLinearFormat(m_Format)))
        return kTextureAccessUnsupportedFormat;
    level.SetImage({level.GetWidth(), level.GetHeight(), level.GetWidth() * int(sizeof(ColorRGBA32)),
                    kFormatRGBA8_UNorm, const_cast<ColorRGBA32*>(colors)});
    IncrementUpdateCount();
    return kTextureAccessOK;
}

template <class Color>
TextureAccessResult LayeredTexture::ReadLevel(Color* out, size_t count, Element element, int mip,
                                              TextureAccessResult (*read)(const ImageReference&, int, int, int, int,
                                                                          Color*)) const
{
    if (const TextureAccessResult result = CheckAccess(out, count, element, mip); result != kTextureAccessOK)
        return result;
    const ImageReference level = GetLevelImage(element.index, mip);
    if (count < size_t(level.GetWidth()) * level.GetHeight())
        return kTextureAccessOutOfBounds;
    return read(level, 0, 0, level.GetWidth(), level.GetHeight(), out);
}

TextureAccessResult LayeredTexture::GetLevel(ColorRGBAf* out, size_t count, Element element, int mip) const
{
    return ReadLevel(out, count, element, mip, &GetImagePixels);
}

TextureAccessResult LayeredTexture::GetLevel(ColorRGBA32* out, size_t count, Element element, int mip) const
{
    return ReadLevel(out, count, element, mip, &GetImagePixels32);
}

TextureAccessResult LayeredTexture::SetLevelData(const void* data, int element, int mip, int elementSize,
                                                 int64_t elementCount, int64_t firstElement)
{
    if (!CheckCPUData())
        return kTextureAccessNoData;
    if (uint32_t(mip) >= uint32_t(m_MipCount))
        return kTextureAccessInvalidMip;
    if (uint32_t(element) >= uint32_t(GetElementCount()) || firstElement < 0 || elementSize < 0)
        return kTextureAccessInvalidArgument;
    const size_t size = GetPixelDataSize(mip);
    if (uint64_t(std::max<int64_t>(elementCount - firstElement, 0)) * uint32_t(elementSize) < size)
        return kTextureAccessSourceTooSmall;
    memcpy(GetLevelImage(element, mip).GetPixels(), static_cast<const uint8_t*>(data) + firstElement * elementSize,
           size);
    IncrementUpdateCount();
    return kTextureAccessOK;
}

void LayeredTexture::RebuildMipMap()
{
    if (!HasMipMap() || !m_ImageData)
        return;
    if (IsCompressedFormat(m_Format))
    {
        LogErrorObject(GetInstanceID(), "Rebuilding mipmaps of compressed %stextures is not supported", GetKindName());
        return;
    }
    for (int element = 0; element < GetElementCount(); ++element)
        CreateMipMap(m_ImageData + uint64_t(element) * m_ElementSize, m_Width, m_Height, GetLevelDepth(0), m_MipCount,
                     m_Format);
}

TextureElementData LayeredTexture::GetElementData(int element, bool)
{
    if (!m_ImageData)
        return {};
    return {.data = m_ImageData + size_t(element) * m_ElementSize, .size = m_ElementSize};
}

bool LayeredTexture::ExtractImage(ImageReference& image, ImageBlitMode mode, bool, int) const
{
    if (m_ImageData)
        image.SetImage({m_Width, m_Height, ComputeTextureRowBytes(m_Width, m_Format), m_Format, m_ImageData}, mode);
    return m_ImageData;
}
