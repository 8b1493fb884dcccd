/*
 * Chooses the mip levels of a texture that go to the device and trims sampler settings to what
 * GraphicsCaps allows. The first level is found from the sizes alone, then the device works out
 * the upload sizes from it.
 */
#include "Runtime/GfxDevice/TextureUpload.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>

int CalculateFirstUploadMip(int mipLimit, int mipCount, int width, int height)
{
    constexpr int kLeastSize = 8;
    int mip = std::clamp(mipLimit, 0, 31);
    // Takes back left-out levels while the shorter side would be under 8: 64x16 with a limit of 3
    // ends at mip 1, which is 32x8.
    while (mip > 0 && std::min(width >> mip, height >> mip) < kLeastSize)
        --mip;
    // Comes after the loop above because the device's limit outweighs the 8 pixels.
    const int largest = int(GetGraphicsCaps().m_MaxTextureSize);
    while (mip < mipCount - 1 && std::max(width >> mip, height >> mip) > largest)
        ++mip;
    return std::min(mip, mipCount - 1);
}

bool CalculateTextureUploadLevels(TextureDimension dimension, GraphicsFormat format, int mipLimit, int mipCount,
                                  int width, int height, TextureUploadSizes& sizes)
{
    const int firstMip = CalculateFirstUploadMip(mipLimit, mipCount, width, height);
    sizes = GetUncheckedGfxDevice()->GetTextureUploadSizes(dimension, width, height, format, mipCount, firstMip);
    return std::max(sizes.width, sizes.height) <= int(GetGraphicsCaps().m_MaxTextureSize);
}

void SanitizeSamplerFlags(uint16_t& flags)
{
    constexpr uint16_t kFilterMask = 3;
    constexpr int kAnisoShift = 9;
    constexpr uint16_t kAnisoMask = 7 << kAnisoShift;
    if ((flags & kFilterMask) == kFilterMask) // no such filter
        flags &= ~kFilterMask;

    const GraphicsCaps& caps = GetGraphicsCaps();
    uint32_t aniso = (flags & kAnisoMask) >> kAnisoShift;
    // Rounds down to a power of two within the device's maximum: 16 with a maximum of 10 becomes
    // 8, stored as 3.
    if (aniso != 0 && caps.m_HasAnisoFiltering && caps.m_MaxAnisoLevel > 0)
        aniso = 31 - __builtin_clz(std::min(1U << aniso, uint32_t(caps.m_MaxAnisoLevel)));
    else
        aniso = 0;
    flags = uint16_t((flags & ~kAnisoMask) | aniso << kAnisoShift);
}
