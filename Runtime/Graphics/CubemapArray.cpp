#include "Runtime/Graphics/CubemapArray.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Files/AsyncTextureLoad.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Image/PixelAccess.h"
#include "Runtime/Graphics/MipChain.h"
#include "Runtime/Graphics/SharedTextureData.h"
#include "Runtime/Graphics/TransferColorSpaceAndFormat.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cstring>

REGISTER_NATIVE_CLASS(CubemapArray, "Core")

// --- Stored form ---

template <class TransferFunction>
void CubemapArray::Transfer(TransferFunction& transfer)
{
    constexpr int16_t kVersion = 2;
    Super::Transfer(transfer);
    transfer.SetVersion(kVersion);
    TransferColorSpaceAndFormat(transfer, kVersion, m_ColorSpace, m_Format);
    uint32_t dataSize = m_DataSize;
    transfer.Transfer(m_Width, "m_Width");
    transfer.Transfer(m_CubemapCount, "m_CubemapCount");
    transfer.Transfer(m_MipCount, "m_MipCount");
    transfer.Transfer(dataSize, "m_DataSize");
    transfer.Transfer(m_TextureSettings, "m_TextureSettings");
    transfer.Transfer(m_UsageMode, "m_UsageMode");
    transfer.Transfer(m_IsReadable, "m_IsReadable");
    transfer.Align();

    uint32_t byteCount = m_ImageData ? m_DataSize : 0;
    transfer.TransferTypelessData(byteCount, "image data");
    if constexpr (TransferFunction::kIsReading)
    {
        uint8_t* data = SharedTextureData::AllocatePixels(byteCount, GetMemoryLabel());
        transfer.TransferTypelessDataData(byteCount, data);
        m_MipCount = std::clamp(m_MipCount, 1, std::max(CalculateMipMapCount3D(m_Width, m_Width, 1), 1));
        // Files are not to be trusted: what does not hold all faces is no array.
        const uint64_t faceSize = ComputeMipChainSize2D(m_Width, m_Width, m_Format, m_MipCount);
        const bool isWhole =
            m_Width > 0 && m_CubemapCount > 0 && faceSize <= byteCount / kFaceCount / uint32_t(m_CubemapCount);
        if (data && !isWhole)
            LogErrorObject(GetInstanceID(), "Texture '%s' has less data than its size, format and mip levels ask for.",
                           GetName());
        ReleaseDeviceTexture(); // when the object is read again
        if (data && !isWhole)
            FreeWithLabel(data, GetMemoryLabel());
        SetImageData(isWhole ? data : nullptr, isWhole ? byteCount : 0);
        m_FaceSize = uint32_t(std::min<uint64_t>(faceSize, UINT32_MAX));
        m_TexelSizeX = m_TexelSizeY = m_Width > 0 ? 1.0F / m_Width : 1.0F;
    }
    else
    {
        transfer.TransferTypelessDataData(byteCount, m_ImageData);
    }
    transfer.Transfer(m_StreamData, "m_StreamData");
}
IMPLEMENT_OBJECT_TRANSFER(CubemapArray)

// --- Life ---

CubemapArray::~CubemapArray()
{
    SetImageData(nullptr, 0);
}

void CubemapArray::MainThreadCleanup()
{
    if (!IsAsyncUploadPending())
        ReleaseDeviceTexture();
    Super::MainThreadCleanup();
}

void CubemapArray::Reset()
{
    Super::Reset();
    m_TextureSettings.Reset();
}

void CubemapArray::SetImageData(uint8_t* data, uint32_t size)
{
    FreeWithLabel(m_ImageData, GetMemoryLabel());
    m_ImageData = data;
    m_DataSize = size;
}

bool CubemapArray::InitTexture(int width, int height, int cubemapCount, GraphicsFormat format, uint32_t flags,
                               int mostMips, bool isFormatFinal)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (!caps.HasShaderCapabilities(kShaderCapsCubeArray))
    {
        LogErrorObject(GetInstanceID(), "TextureCubeArray is not supported on this platform/GPU");
        return false;
    }
    if (!IsValidGraphicsFormat(format))
    {
        LogErrorObject(GetInstanceID(), "Invalid texture format (%i) for TextureCubeArray", format);
        return false;
    }
    if (format == kFormatYUV && GetGfxDeviceRendererType() == kGfxDeviceMetal)
    {
        LogErrorObject(GetInstanceID(), "Metal does not support YUV2 texture format for TextureCubeArray");
        return false;
    }
    const auto checkRange = [this](const char* what, int value, int most)
    {
        if (value < 1 || value > most)
            LogErrorObject(GetInstanceID(), "TextureCubeArray has out of range %s (got %i max supported %i)", what,
                           value, most);
        return value >= 1 && value <= most;
    };
    if (!checkRange("width", width, int(caps.m_MaxTextureSize)) ||
        !checkRange("height", height, int(caps.m_MaxTextureSize)) ||
        !checkRange("cubemap count", cubemapCount, int(caps.m_MaxTextureArraySlices) / kFaceCount))
        return false;

    int mipCount = flags & kTextureCreateMipChain ? CalculateMipMapCount3D(width, width, 1) : 1;
    if (mostMips > 0)
        mipCount = std::min(mipCount, mostMips);
    const uint64_t faceSize = ComputeMipChainSize2D(width, width, format, mipCount);
    const uint64_t size = faceSize * kFaceCount * cubemapCount;
    if (size > INT32_MAX)
    {
        LogErrorObject(GetInstanceID(), "TextureCubeArray is too large; only support up to 2GB sizes");
        return false;
    }
    uint8_t* data = SharedTextureData::AllocatePixels(size, GetMemoryLabel());
    if (!data)
        return false;
    if (!(flags & kTextureCreateUninitialized))
        memset(data, 0xFF, size);

    SetImageData(data, uint32_t(size));
    ReleaseDeviceTexture();
    m_Width = width;
    m_CubemapCount = cubemapCount;
    m_Format = format;
    m_ColorSpace = IsSRGBFormat(format);
    m_MipCount = mipCount;
    m_CreationFlags = flags;
    m_IsFormatFinal |= isFormatFinal;
    m_FaceSize = uint32_t(faceSize);
    m_TexelSizeX = m_TexelSizeY = 1.0F / width;
    ReportObjectChanged(this);
    return true;
}

// --- On the device ---

void CubemapArray::ReleaseDeviceTexture()
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (m_IsUploaded && device)
        device->DeleteTexture(GetTextureID());
    m_IsUploaded = false;
    m_DeviceSize = 0;
}

void CubemapArray::UploadTexture(bool withoutPixels)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (!device || !GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCubeArray) || !m_ImageData || m_FaceSize == 0)
        return;
    device->UploadTextureCubeArray(GetTextureID(), withoutPixels ? nullptr : m_ImageData, m_FaceSize, m_Width,
                                   m_CubemapCount, m_IsFormatFinal ? m_Format : GetGraphicsFormat(), m_MipCount,
                                   withoutPixels ? uint32_t(kUploadWithoutData) : 0);
    RegisterTextureID();
    ApplySettings();
    device->SetTextureName(GetTextureID(), GetName());
    m_IsUploaded = true;
    m_DeviceSize = m_DataSize;
    if (!m_IsReadable)
        SetImageData(nullptr, 0);
}

void CubemapArray::Apply(bool updateMipMaps, bool makeNoLongerReadable)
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

void CubemapArray::UnloadFromGfxDevice(bool force)
{
    if (!m_IsUnreloadable || force)
        ReleaseDeviceTexture();
}

void CubemapArray::UploadToGfxDevice()
{
    if (!m_IsUnreloadable && !ReloadFromPersistentStorage(m_ImageData != nullptr, m_IsReadable))
        UploadTexture(false);
}

void CubemapArray::AwakeFromLoadThreaded()
{
    StartAsyncUpload(m_MipCount - 1);
}

void CubemapArray::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    const bool isMadeByCode = (mode & ~kAwakeInstantiated) == 0;
    if ((!isMadeByCode || m_ImageData) && !CompleteAsyncUpload())
        UploadTexture(m_CreationFlags & kTextureCreateWithoutUpload);
}

void CubemapArray::FillAsyncUploadDesc(AsyncTextureLoadData& load)
{
    load.format = GetGraphicsFormat();
    load.path = m_StreamData.path;
    load.fileOffset = m_StreamData.offset;
    load.mipsToDrop = 0; // arrays have all their levels
    load.sliceSize = m_FaceSize;
    load.depth = m_CubemapCount;
    load.dataSize = uint64_t(m_FaceSize) * GetSliceCount();
    load.hasMipMaps = HasMipMap();
    m_IsUploaded = true; // by the load
}

// --- Pixels in memory ---

bool CubemapArray::CheckCPUData() const
{
    if (m_ImageData && m_Width != 0)
        return true;
    if (m_ImageData)
        LogErrorObject(GetInstanceID(), "Texture '%s' is degenerate (dimensions %d)", GetName(), m_Width);
    else if (m_IsReadable)
        LogErrorObject(GetInstanceID(), "Texture '%s' has no data", GetName());
    else
        LogErrorObject(GetInstanceID(),
                       "Texture '%s' is not readable. For this reason, scripts cannot access the memory allocated to "
                       "it. You can make this texture readable in the Texture Import Settings.",
                       GetName());
    return false;
}

TextureAccessResult CubemapArray::CheckAccess(const void* colors, size_t count, int face, int cube, int mip) const
{
    if (!colors || count == 0)
        return kTextureAccessInvalidArgument;
    if (!CheckCPUData())
        return kTextureAccessNoData;
    if (uint32_t(face) >= kFaceCount)
        return kTextureAccessInvalidFace;
    if (uint32_t(cube) >= uint32_t(m_CubemapCount))
        return kTextureAccessInvalidElement;
    return uint32_t(mip) < uint32_t(m_MipCount) ? kTextureAccessOK : kTextureAccessInvalidMip;
}

ImageReference CubemapArray::GetLevel(int face, int cube, int mip) const
{
    const int size = std::max(m_Width >> mip, 1);
    return ImageReference(size, size, ComputeTextureRowBytes(size, m_Format), m_Format,
                          m_ImageData + uint64_t(face + kFaceCount * cube) * m_FaceSize + GetPixelDataOffset(mip));
}

TextureAccessResult CubemapArray::SetPixels(const ColorRGBAf* colors, size_t count, int face, int cube, int mip)
{
    if (const TextureAccessResult result = CheckAccess(colors, count, face, cube, mip); result != kTextureAccessOK)
        return result;
    const ImageReference level = GetLevel(face, cube, mip);
    const TextureAccessResult result = SetImagePixels(level, 0, 0, level.GetWidth(), level.GetHeight(), colors, count);
    if (result == kTextureAccessOK)
        IncrementUpdateCount();
    return result;
}

TextureAccessResult CubemapArray::SetPixels32(const ColorRGBA32* colors, size_t count, int face, int cube, int mip)
{
    if (const TextureAccessResult result = CheckAccess(colors, count, face, cube, mip); result != kTextureAccessOK)
        return result;
    const ImageReference level = GetLevel(face, cube, mip);
    const size_t pixelCount = size_t(level.GetWidth()) * level.GetHeight();
    if (count != pixelCount)
        return count < pixelCount ? kTextureAccessSourceTooSmall : kTextureAccessOutOfBounds;
    if (!IsBlittableFormat(m_Format))
        return kTextureAccessUnsupportedFormat;
    level.SetImage({level.GetWidth(), level.GetHeight(), level.GetWidth() * int(sizeof(ColorRGBA32)),
                    kFormatRGBA8_UNorm, const_cast<ColorRGBA32*>(colors)});
    IncrementUpdateCount();
    return kTextureAccessOK;
}

template <class Color>
TextureAccessResult CubemapArray::ReadLevel(Color* out, size_t count, int face, int cube, int mip,
                                            TextureAccessResult (*read)(const ImageReference&, int, int, int, int,
                                                                        Color*)) const
{
    if (const TextureAccessResult result = CheckAccess(out, count, face, cube, mip); result != kTextureAccessOK)
        return result;
    const ImageReference level = GetLevel(face, cube, mip);
    if (count < size_t(level.GetWidth()) * level.GetHeight())
        return kTextureAccessOutOfBounds;
    return read(level, 0, 0, level.GetWidth(), level.GetHeight(), out);
}

TextureAccessResult CubemapArray::GetPixels(ColorRGBAf* out, size_t count, int face, int cube, int mip) const
{
    return ReadLevel(out, count, face, cube, mip, &GetImagePixels);
}

TextureAccessResult CubemapArray::GetPixels32(ColorRGBA32* out, size_t count, int face, int cube, int mip) const
{
    return ReadLevel(out, count, face, cube, mip, &GetImagePixels32);
}

TextureAccessResult CubemapArray::SetPixelData(const void* data, int mip, int face, int cube, int elementSize,
                                               int64_t elementCount, int64_t firstElement)
{
    if (!CheckCPUData())
        return kTextureAccessNoData;
    if (uint32_t(mip) >= uint32_t(m_MipCount))
        return kTextureAccessInvalidMip;
    if (uint32_t(face) >= kFaceCount || uint32_t(cube) >= uint32_t(m_CubemapCount) || firstElement < 0 ||
        elementSize < 0)
        return kTextureAccessInvalidArgument;
    const size_t size = GetPixelDataSize(mip);
    if (uint64_t(std::max<int64_t>(elementCount - firstElement, 0)) * elementSize < size)
        return kTextureAccessSourceTooSmall;
    memcpy(GetLevel(face, cube, mip).GetPixels(), static_cast<const uint8_t*>(data) + firstElement * elementSize, size);
    IncrementUpdateCount();
    return kTextureAccessOK;
}

void CubemapArray::RebuildMipMap()
{
    if (!HasMipMap() || !m_ImageData)
        return;
    if (IsCompressedFormat(m_Format))
    {
        LogErrorObject(GetInstanceID(), "Rebuilding mipmaps of compressed CubemapArray textures is not supported");
        return;
    }
    for (int face = 0; face < GetSliceCount(); ++face)
        CreateMipMap(m_ImageData + uint64_t(face) * m_FaceSize, m_Width, m_Width, 1, m_MipCount, m_Format);
}

TextureElementData CubemapArray::GetElementData(int element, bool)
{
    if (!m_ImageData)
        return {};
    return {.data = m_ImageData + size_t(element) * m_FaceSize, .size = m_FaceSize};
}

bool CubemapArray::ExtractImage(ImageReference& image, ImageBlitMode mode, bool, int) const
{
    if (m_ImageData)
        image.SetImage(GetLevel(0, 0, 0), mode);
    return m_ImageData;
}
