/*
 * Describes an array of cubes to LayeredTexture, which treats every face as an element of its own:
 * face 2 of cube 3 is element 2 + 6 * 3 = 20. InitTexture checks the limits of the device before
 * the base class makes the pixels, and UploadPixels hands them over as whole cubes.
 */
#include "Runtime/Graphics/CubemapArray.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Volumes/LayeredTextureTransfer.h"

REGISTER_NATIVE_CLASS(CubemapArray, "Core")

template <class TransferFunction>
void CubemapArray::Transfer(TransferFunction& transfer)
{
    constexpr int16_t kVersion = 2;
    Super::Transfer(transfer);
    transfer.SetVersion(kVersion);
    TransferColorSpaceAndFormat(transfer, kVersion, m_ColorSpace, m_Format);
    auto dataSize = uint32_t(m_DataSize);
    transfer.Transfer(m_Width, "m_Width");
    transfer.Transfer(m_Depth, "m_CubemapCount");
    transfer.Transfer(m_MipCount, "m_MipCount");
    transfer.Transfer(dataSize, "m_DataSize");
    // The height isn't stored. It is set from the width before the pixels are transferred.
    m_Height = m_Width;
    TransferPixels(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(CubemapArray)

bool CubemapArray::InitTexture(int width, int height, int cubemapCount, GraphicsFormat format, uint32_t flags,
                               int mostMips, bool isFormatFinal)
{
    constexpr char kName[] = "TextureCubeArray";
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (!IsSupported())
    {
        LogErrorObject(GetInstanceID(), "TextureCubeArray is not supported on this platform/GPU");
        return false;
    }
    // The first failed check ends the chain, so InitPixels runs only on checked values. The
    // device's limit counts faces: 2048 slices allow 341 cubes.
    return CheckFormat(kName, format) && CheckRange(kName, "width", width, caps.m_MaxTextureSize) &&
           CheckRange(kName, "height", height, caps.m_MaxTextureSize) &&
           CheckRange(kName, "cubemap count", cubemapCount, caps.m_MaxTextureArraySlices / kFaceCount) &&
           InitPixels(kName, {width, width, cubemapCount, format}, flags, mostMips, 0xFF, isFormatFinal);
}

bool CubemapArray::IsSupported() const
{
    return GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCubeArray);
}

void CubemapArray::UploadPixels(GfxDevice& device, const void* pixels, GraphicsFormat format, uint32_t flags)
{
    // m_Depth counts cubes, while m_ElementSize belongs to a single face, as GetElementCount has
    // six elements for each cube.
    device.UploadTextureCubeArray(GetTextureID(), pixels, m_ElementSize, m_Width, m_Depth, format, m_MipCount, flags);
}
