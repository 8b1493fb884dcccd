/*
 * Checks a crunched texture against what the caller expects, allocates one buffer and lets a
 * CrunchDecoder fill it. The header is read first, since the format and the size of the buffer
 * rest on it; the palettes follow, then the levels that draw on them. The buffer holds image after
 * image, each with its levels together, while the decoder takes one level of all images at a time.
 * DecodeLevels therefore keeps a write position for each image.
 */
#include "Runtime/Graphics/Packing/CrunchDecompression.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Packing/CrunchDecoder.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <memory>

namespace
{
GraphicsFormat GetUnpackedFormat(CrunchFormat crunchFormat, GraphicsFormat expected)
{
    // Formats without a case, such as kCrunchBC4 and kCrunchBC5, keep what the caller passed in.
    switch (crunchFormat)
    {
    case kCrunchDXT1:
        return kFormatBC1_UNorm;
    case kCrunchDXT3:
        return kFormatBC2_UNorm;
    case kCrunchDXT5:
        return kFormatBC3_UNorm;
    case kCrunchETC1:
        return kFormatETC_UNorm;
    case kCrunchETC2A:
        return kFormatRGBA_ETC2_UNorm;
    default:
        return expected;
    }
}

bool DecodeLevels(CrunchDecoder& decoder, uint8_t* buffer, GraphicsFormat format, int width, int height, int imageCount,
                  int firstLevel, int levelCount)
{
    if (!decoder.ReadPalettes())
        return false;
    const size_t imageSize = ComputeMipChainSize2D(width, height, format, levelCount);
    dynamic_array<uint8_t*> images(imageCount, kMemTempAlloc);
    for (int i = 0; i < imageCount; ++i)
        images[i] = buffer + i * imageSize;
    // With two BC1 images of 16 x 16 and two levels, an image takes 128 + 32 bytes: the positions
    // start at 0 and 160 and go on to 128 and 288.
    for (int level = 0; level < levelCount; ++level)
    {
        const size_t size = ComputeTextureSize(std::max(width >> level, 1), std::max(height >> level, 1), format);
        if (!decoder.DecodeLevel(firstLevel + level, images.data(), size))
            return false;
        for (uint8_t*& image : images)
            image += size;
    }
    return true;
}
} // namespace

void* DecompressCrunch(const void* data, uint64_t& size, GraphicsFormat& format, int levelCount, int width, int height,
                       int imageCount, MemLabelId label, int firstLevel)
{
    constexpr uint32_t kCurrentVersion = 1;
    // The five models hold 8 KB of short codes each, which is much for a stack.
    const auto decoder = std::make_unique<CrunchDecoder>();
    if (!decoder->ReadHeader(static_cast<const uint8_t*>(data), size))
    {
        LogError("Failed getting crunch texture info.");
        return nullptr;
    }
    if (decoder->GetUserData() != kCurrentVersion)
    {
        LogError("The texture could not be loaded because it has been encoded with an older version of Crunch. This "
                 "can happen when loading AssetBundles containing Crunch-compressed textures built with Quarn version "
                 "prior to 2017.3");
        return nullptr;
    }
    format = GetUnpackedFormat(decoder->GetFormat(), format);
    // The outer max turns the -1 that a levelCount of 0 leads to into 0.
    firstLevel = std::max(std::min(firstLevel, levelCount - 1), 0);
    width = std::max(width >> firstLevel, 1);
    height = std::max(height >> firstLevel, 1);
    levelCount = std::min(CalculateMipMapCount3D(width, height, 1), levelCount - firstLevel);
    // A damaged texture may claim more than was packed: no room is made for that.
    const bool isPacked = decoder->GetFaceCount() == imageCount &&
                          uint32_t(width) <= std::max(decoder->GetWidth() >> firstLevel, 1U) &&
                          uint32_t(height) <= std::max(decoder->GetHeight() >> firstLevel, 1U);
    // By now format must be the unpacked one, as the size depends on it.
    size = isPacked ? imageCount * ComputeMipChainSize2D(width, height, format, levelCount) : 0;
    auto* buffer = isPacked ? static_cast<uint8_t*>(AllocateWithLabel(size, 16, label)) : nullptr;
    if (!buffer || !DecodeLevels(*decoder, buffer, format, width, height, imageCount, firstLevel, levelCount))
    {
        FreeWithLabel(buffer, label);
        LogError("Failed unpacking crunch mip level.");
        return nullptr;
    }
    return buffer;
}
