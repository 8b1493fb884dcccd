/*
 * Creates, stores and uploads volume textures, and reads and writes their single pixels.
 * InitTexture validates its arguments, has InitPixels set up the texture and, when given a native
 * texture, binds that to the texture's ID. Access to single pixels goes through CheckPixelAccess
 * first and then through GetVolume, which describes one level in memory together with the wrap
 * modes. Native textures have no pixels in memory, so pixel access turns them away.
 */
#include "Runtime/Graphics/Volumes/Texture3D.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Image/PixelAccess.h"
#include "Runtime/Graphics/Volumes/LayeredTextureTransfer.h"

REGISTER_NATIVE_CLASS(Texture3D, "Core")

template <class TransferFunction>
void Texture3D::Transfer(TransferFunction& transfer)
{
    constexpr int16_t kVersion = 3;
    Super::Transfer(transfer);
    transfer.SetVersion(kVersion);
    TransferColorSpaceAndFormat(transfer, kVersion, m_ColorSpace, m_Format);
    auto dataSize = uint32_t(m_DataSize);
    transfer.Transfer(m_Width, "m_Width");
    transfer.Transfer(m_Height, "m_Height");
    transfer.Transfer(m_Depth, "m_Depth");
    // Version 1 stored only whether there were mipmaps, so the count is worked out from the sides,
    // which must have been read by now. A 4x2x3 volume with mipmaps gets 3 levels, one without
    // gets 1.
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        bool hasMipMaps = false;
        transfer.Transfer(hasMipMaps, "m_MipMap");
        m_MipCount = hasMipMaps ? CalculateMipMapCount3D(m_Width, m_Height, m_Depth) : 1;
    }
    else
        transfer.Transfer(m_MipCount, "m_MipCount");
    // The flag of version 1 is a single byte, so the stream has to get back to its boundary before
    // the size.
    transfer.Align();
    transfer.Transfer(dataSize, "m_DataSize");
    TransferPixels(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Texture3D)

static bool IsPowerOfTwo(int value)
{
    // Clearing the lowest set bit leaves nothing of a power of two: 4 & 3 is 0, but 6 & 5 is 4.
    // Zero passes as well.
    return (value & (value - 1)) == 0;
}

bool Texture3D::InitTexture(int width, int height, int depth, GraphicsFormat format, uint32_t flags, int mostMips,
                            bool isFormatFinal, void* nativeTexture)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isUnlimited = flags & kTextureCreateUnlimited;
    if (!isUnlimited && IsCompressedFormat(format) && !caps.m_HasCompressed3DTextures)
    {
        LogErrorObject(GetInstanceID(), "The current graphics API or GPU does not support compressed 3D textures.");
        return false;
    }
    // Only a mip chain needs full support for sides that are not powers of two. Without that
    // support, 4x2x3 passes with one level but is refused with a chain, because of the 3.
    const bool mayHaveAnySize = caps.m_NPOTSupport == kNPOTFull || !(flags & kTextureCreateMipChain);
    if (!mayHaveAnySize && !(IsPowerOfTwo(width) && IsPowerOfTwo(height) && IsPowerOfTwo(depth)))
    {
        LogErrorObject(GetInstanceID(), "NPOT Texture3D is not supported (%dx%dx%d)", width, height, depth);
        return false;
    }
    if (!CheckFormat(kClassName, format))
        return false;
    const int64_t most = isUnlimited ? INT32_MAX : int64_t(caps.m_MaxTexture3DSize);
    // Zero gets through here; only negative sides and those above the limit are refused.
    const auto isInRange = [most](int value) { return value >= 0 && value <= most; };
    if (!isInRange(width) || !isInRange(height) || !isInRange(depth))
    {
        LogErrorObject(GetInstanceID(), "Texture3D has out of range width / height / depth (%dx%dx%d, max allowed %d)",
                       width, height, depth, int(most));
        return false;
    }
    // These flags must be set before InitPixels, which decides by them whether the texture has
    // data of its own.
    if (nativeTexture)
        flags |= kTextureCreateNative | kTextureCreateWithoutData;
    if (!InitPixels(kClassName, {width, height, depth, format}, flags, mostMips, 0xCD, isFormatFinal))
        return false;
    // There may be no device. Then the texture is still set up and the call succeeds, but nothing
    // is bound.
    GfxDevice* device = GetUncheckedGfxDevice();
    if (nativeTexture && device)
    {
        // This comes after InitPixels because it passes on the format and level count that the
        // texture ended up with.
        device->UpdateNativeTexture(GetTextureID(), nativeTexture, kTexDim3D, GetGraphicsFormat(), m_MipCount, width,
                                    height, depth, 1, 0);
        RegisterTextureID();
        ApplySettings();
    }
    return true;
}

bool Texture3D::IsSupported() const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // This judges the format that the texture has now, whereas InitTexture tests the one it is
    // asked for.
    return caps.m_Has3DTextures && (!IsCompressedFormat(m_Format) || caps.m_HasCompressed3DTextures);
}

void Texture3D::UploadPixels(GfxDevice& device, const void* pixels, GraphicsFormat format, uint32_t flags)
{
    device.UploadTexture3D(GetTextureID(), pixels, m_ElementSize, m_Width, m_Height, m_Depth, format, m_MipCount,
                           flags);
}

// --- Single pixels ---

bool Texture3D::CheckCPUData() const
{
    if (!IsNativeTexture())
        return LayeredTexture::CheckCPUData();
    LogWarningObject(GetInstanceID(),
                     "Texture '%s' is a native texture. For this reason, scripts cannot access the memory allocated to "
                     "it.",
                     GetName());
    return false;
}

bool Texture3D::CheckPixelAccess(const char* operation, int mip) const
{
    // Native textures are caught before CheckCPUData, so that the caller gets one error that names
    // the operation and not the general warning as well.
    if (IsNativeTexture())
    {
        LogErrorObject(GetInstanceID(), "%s not allowed on native textures.", operation);
        return false;
    }
    if (!CheckCPUData())
        return false;
    // As unsigned numbers, negative levels become huge, so one comparison covers both ends. With 3
    // levels, 0 to 2 pass and -1 fails.
    if (uint32_t(mip) >= uint32_t(m_MipCount))
        LogErrorObject(GetInstanceID(), "%s called on an undefined mip (valid values are 0 - %d", operation,
                       m_MipCount - 1);
    return uint32_t(mip) < uint32_t(m_MipCount);
}

VolumeReference Texture3D::GetVolume(int mip) const
{
    // The image of a level has its slices stacked in height, so the height of one slice is the
    // total divided by the depth. For level 0 of a 4x2x3 volume, that is 6 / 3 = 2. The result
    // refers to the texture's own pixels, and SetPixel writes through it.
    const ImageReference level = GetLevelImage(0, mip);
    const int depth = GetLevelDepth(mip);
    return {{level.GetWidth(), level.GetHeight() / depth, level.GetRowBytes(), level.GetFormat(), level.GetPixels()},
            depth,
            m_TextureSettings.m_WrapU,
            m_TextureSettings.m_WrapV,
            m_TextureSettings.m_WrapW};
}

ColorRGBAf Texture3D::GetPixel(int mip, int x, int y, int z) const
{
    // This is what the caller gets when the check fails.
    ColorRGBAf color = ColorRGBAf::kWhite;
    if (CheckPixelAccess("GetPixel", mip))
        GetImagePixel3D(GetVolume(mip), x, y, z, color);
    return color;
}

void Texture3D::SetPixel(int mip, int x, int y, int z, const ColorRGBAf& color)
{
    if (!CheckPixelAccess("SetPixel", mip))
        return;
    // The update count goes up only when a pixel was written; a format that cannot be written is
    // logged.
    if (SetImagePixel3D(GetVolume(mip), x, y, z, color))
        IncrementUpdateCount();
    else
        LogErrorObject(GetInstanceID(), "Unsupported GraphicsFormat(%d) for SetPixel operations.", m_Format);
}

ColorRGBAf Texture3D::GetPixelBilinear(int mip, float u, float v, float w) const
{
    return CheckPixelAccess("GetPixelBilinear", mip) ? GetImagePixelBilinear3D(GetVolume(mip), u, v, w)
                                                     : ColorRGBAf::kWhite;
}
