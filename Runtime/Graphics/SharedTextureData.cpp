/*
 * Makes, copies and frees the record that owns a texture's pixels together with their layout.
 * Create and Clone get memory from AllocatePixels and hand it to Adopt, where the record is built.
 * The destructor frees the pixels under the label kept in the record, so adopted memory must come
 * from an allocation with that same label.
 */
#include "Runtime/Graphics/SharedTextureData.h"

#include <algorithm>
#include <cstring>

uint8_t* SharedTextureData::AllocatePixels(uint64_t size, MemLabelId pixelLabel)
{
    constexpr uint64_t kAlignment = 32;
    return size ? static_cast<uint8_t*>(AllocateWithLabel(size, kAlignment, pixelLabel)) : nullptr;
}

SharedTextureData::SharedTextureData(const TextureDataLayout& layout, void* data, uint64_t size, MemLabelId pixelLabel)
    : SharedObject(kMemTexture)
    , m_Layout(layout)
    , m_Data(static_cast<uint8_t*>(data))
    , m_Size(data ? size : 0)
    , m_PixelLabel(pixelLabel)
{
}

SharedTextureData::~SharedTextureData()
{
    FreeWithLabel(m_Data, m_PixelLabel);
}

SharedTextureData* SharedTextureData::Create(const TextureDataLayout& layout, Contents contents, MemLabelId pixelLabel)
{
    constexpr int kMarker = 0xCD;
    // A negative count becomes 0 here, or the unsigned product would be huge. An imageSize of 1024
    // gives 6144 bytes for 6 images and none for -1.
    const uint64_t size = contents == kNoData ? 0 : layout.imageSize * std::max(layout.imageCount, 0);
    void* data = AllocatePixels(size, pixelLabel);
    if (data && contents == kMarked)
        memset(data, kMarker, size);
    return Adopt(layout, data, size, pixelLabel);
}

SharedTextureData* SharedTextureData::Adopt(const TextureDataLayout& layout, void* data, uint64_t size,
                                            MemLabelId pixelLabel)
{
    return NewWithLabel<SharedTextureData>(kMemTexture, layout, data, size, pixelLabel);
}

SharedTextureData* SharedTextureData::Clone() const
{
    void* data = AllocatePixels(m_Size, m_PixelLabel);
    if (data)
        memcpy(data, m_Data, m_Size);
    return Adopt(m_Layout, data, m_Size, m_PixelLabel);
}

bool SharedTextureData::GetImageReference(ImageReference& out, int32_t image, int32_t mip) const
{
    if (!m_Data || IsBlockEncoded())
        return false;
    // The shorter side reaches 0 first: 256 x 64 at mip 7 would be 2 x 0, and becomes 2 x 1.
    const int width = std::max(m_Layout.width >> mip, 1);
    const int height = std::max(m_Layout.height >> mip, 1);
    out = ImageReference(width, height, ComputeTextureRowBytes(width, m_Layout.format), m_Layout.format,
                         m_Data + GetLevelOffset(image, mip));
    return true;
}
