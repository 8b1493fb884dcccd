/*
 * Creates, stores and uploads a texture made of equal slices, on top of LayeredTexture, which
 * holds the pixels. InitTexture checks support, format and ranges before it lets InitPixels set
 * anything up. Transfer carries the description first and the pixels last, and UploadPixels hands
 * all slices and levels to the device in one call.
 */
#include "Runtime/Graphics/Volumes/Texture2DArray.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Volumes/LayeredTextureTransfer.h"

REGISTER_NATIVE_CLASS(Texture2DArray, "Core")

template <class TransferFunction>
void Texture2DArray::Transfer(TransferFunction& transfer)
{
    constexpr int16_t kVersion = 2;
    Super::Transfer(transfer);
    transfer.SetVersion(kVersion);
    TransferColorSpaceAndFormat(transfer, kVersion, m_ColorSpace, m_Format);
    // The size travels as 32 bits through a local, so reading does not change m_DataSize at this
    // point.
    auto dataSize = uint32_t(m_DataSize);
    transfer.Transfer(m_Width, "m_Width");
    transfer.Transfer(m_Height, "m_Height");
    transfer.Transfer(m_Depth, "m_Depth");
    transfer.Transfer(m_MipCount, "m_MipCount");
    transfer.Transfer(dataSize, "m_DataSize");
    TransferPixels(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Texture2DArray)

bool Texture2DArray::InitTexture(int width, int height, int sliceCount, GraphicsFormat format, uint32_t flags,
                                 int mostMips, bool isFormatFinal)
{
    // This flag skips the support check and raises the limits for size and slice count to
    // INT32_MAX.
    const bool isUnlimited = flags & kTextureCreateUnlimited;
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (!isUnlimited && !IsSupported())
    {
        LogErrorObject(GetInstanceID(), "Texture2DArray is not supported on this platform/GPU");
        return false;
    }
    const int64_t mostPixels = isUnlimited ? INT32_MAX : int64_t(caps.m_MaxTextureSize);
    const int64_t mostSlices = isUnlimited ? INT32_MAX : int64_t(caps.m_MaxTextureArraySlices);
    // The chain stops at the first failed check, so InitPixels runs only with values in range.
    // With 0 slices, it ends at "depth".
    return CheckFormat(kClassName, format) && CheckRange(kClassName, "width", width, mostPixels) &&
           CheckRange(kClassName, "height", height, mostPixels) &&
           CheckRange(kClassName, "depth", sliceCount, mostSlices) &&
           InitPixels(kClassName, {width, height, sliceCount, format}, flags, mostMips, 0xFF, isFormatFinal);
}

bool Texture2DArray::IsSupported() const
{
    return GetGraphicsCaps().HasShaderCapabilities(kShaderCaps2DArray);
}

void Texture2DArray::UploadPixels(GfxDevice& device, const void* pixels, GraphicsFormat format, uint32_t flags)
{
    device.UploadTexture2DArray(GetTextureID(), pixels, m_ElementSize, m_Width, m_Height, m_Depth, format, m_MipCount,
                                flags);
}
