/*
 * Turns a readable, uncompressed texture into a block-compressed one in place. Compress first
 * rules out textures it can't handle, picks a BC format by the channels present, then initializes
 * the texture anew and fills each level from the old data. That data has to be held from before
 * the new initialization until the last level is done.
 */
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Packing/BlockCompression.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <memory>

// BC3 and BC1 are returned without a question to the device, as Compress goes on only where BC3
// can be sampled. One and two channels fall back to BC1 where BC4 or BC5 is unknown.
static GraphicsFormat ChooseCompressedFormat(GraphicsFormat format)
{
    const auto isSupported = [](GraphicsFormat f) { return GetGraphicsCaps().IsFormatSupported(f, kUsageSample); };
    if (HasAlphaChannel(format))
        return kFormatBC3_UNorm;
    if (format == kFormatRG8_UNorm && isSupported(kFormatBC5_UNorm))
        return kFormatBC5_UNorm;
    if (format == kFormatR8_UNorm && isSupported(kFormatBC4_UNorm))
        return kFormatBC4_UNorm;
    return kFormatBC1_UNorm;
}

void Texture2D::Compress(bool highQuality)
{
    if (!GetIsReadable())
    {
        LogErrorObject(GetInstanceID(),
                       "Texture '%s' is not readable, so Compress connot work. You can make the texture readable in "
                       "the Texture Import Settings.",
                       GetName());
        return;
    }
    if (IsNativeTexture())
    {
        LogErrorObject(GetInstanceID(), "Compress not allowed on native textures.");
        return;
    }
    if (!m_TexData || !m_TexData->GetImageData())
    {
        LogErrorObject(GetInstanceID(), "There is no texture data available to compress.");
        return;
    }
    // Nothing to do or no way to do it: both leave the texture as it is, without a message.
    if (m_TexData->IsBlockEncoded() || !GetGraphicsCaps().IsFormatSupported(kFormatBC3_UNorm, kUsageSample))
        return;
    const GraphicsFormat format = ChooseCompressedFormat(GetGraphicsFormat());
    const int width = GetDataWidth(), height = GetDataHeight(), multiple = GetDecompressionBlockDimension(format);
    if (width % multiple != 0 || height % multiple != 0)
    {
        LogErrorObject(GetInstanceID(),
                       "Texture '%s' has dimensions (%d x %d) which are not multiples of %d. Compress will not work.",
                       GetName(), width, height, multiple);
        return;
    }

    const auto release = [](const SharedTextureData* data) { data->Release(); };
    // InitTexture replaces m_TexData, so this reference keeps the old pixels alive. It is released
    // on every way out, the failure below included.
    const std::unique_ptr<SharedTextureData, decltype(release)> source(AcquireSharedTextureData(), release);
    if (!InitTexture(width, height, format, GetStoredColorSpace(), kTexturePlain,
                     {.flags = HasMipMap() ? kTextureCreateMipChain : 0U}))
    {
        LogErrorObject(GetInstanceID(), "Unable to create destination texture");
        return;
    }
    UnshareTextureData();
    for (int mip = 0; mip < m_TexData->GetMipCount(); ++mip)
    {
        // Levels that the texture did not have are made from its last one.
        Image level(std::max(width >> mip, 1), std::max(height >> mip, 1), kFormatRGBA8_UNorm, kMemTempAlloc);
        ExtractSharedTextureImage(*source, level, kBlitScaleBilinear, true, 0);
        CompressImageToBlocks(format, level.GetWidth(), level.GetHeight(), level.GetPixels(),
                              m_TexData->GetImageData() + m_TexData->GetLevelOffset(0, mip), highQuality);
    }
    UpdateImageData();
}
