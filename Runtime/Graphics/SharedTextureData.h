#pragma once

#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Image.h"

/// How the bytes of a texture are packed, beyond what their format says.
enum TextureCrunchKind : int32_t
{
    kTexturePlain = 0,
    kTextureCrunched = 1 ///< all images are one stream: see CrunchDecompression.h
};

/// How SharedTextureData lies in memory.
struct TextureDataLayout
{
    int32_t width = 0; ///< of the largest level
    int32_t height = 0;
    GraphicsFormat format = kFormatNone; ///< of crunched data, what they are unpacked to
    TextureCrunchKind crunchKind = kTexturePlain;
    uint64_t imageSize = 0; ///< with all levels
    int32_t imageCount = 0;
    int32_t mipCount = 0;
};

/// The pixels of a flat or a cube texture in memory. One image follows the other, each with all its levels, the largest
/// first. The texture holds a reference, and so do those who read while the texture may change, such as the render
/// thread. Nobody may write while there are several: see Texture2D::UnshareTextureData.
class SharedTextureData final : public SharedObject
{
public:
    enum Contents
    {
        kNoData,
        kUninitialized,
        kMarked ///< every byte is 0xCD: what nobody has written can be seen
    };

    /// The record itself is made under kMemTexture; `label` is for the pixels.
    static SharedTextureData* Create(const TextureDataLayout& layout, Contents contents, MemLabelId pixelLabel);
    /// Takes over pixels that lie in memory already, under that label.
    static SharedTextureData* Adopt(const TextureDataLayout& layout, void* data, uint64_t size, MemLabelId pixelLabel);
    SharedTextureData* Clone() const;
    static uint8_t* AllocatePixels(uint64_t size, MemLabelId pixelLabel);

    // Returns null without pixels.
    const uint8_t* GetImageData() const { return m_Data; }
    uint8_t* GetImageData() { return m_Data; }
    /// The size of all images, in bytes.
    uint64_t GetDataSize() const { return m_Size; }

    const TextureDataLayout& GetLayout() const { return m_Layout; }
    int32_t GetWidth() const { return m_Layout.width; }
    int32_t GetHeight() const { return m_Layout.height; }
    GraphicsFormat GetFormat() const { return m_Layout.format; }
    uint64_t GetImageSize() const { return m_Layout.imageSize; }
    int32_t GetImageCount() const { return m_Layout.imageCount; }
    int32_t GetMipCount() const { return m_Layout.mipCount; }
    bool IsCrunched() const { return m_Layout.crunchKind != kTexturePlain; }
    /// Whether there are no single pixels to point at.
    bool IsBlockEncoded() const { return IsCompressedFormat(m_Layout.format) || IsCrunched(); }

    /// Where a level begins, from the start of all data.
    uint64_t GetLevelOffset(int32_t image, int32_t mip) const
    {
        return image * m_Layout.imageSize +
               ComputeMipChainSize2D(m_Layout.width, m_Layout.height, m_Layout.format, mip);
    }
    /// Gives a view of one level. Returns false without pixels, and for block-encoded ones.
    bool GetImageReference(ImageReference& out, int32_t image, int32_t mip) const;

    /// Scripts have the address, and write there whenever they like: no other thread may read these pixels.
    bool isLentToScripts = false;

private:
    template <class T, class... Arguments>
    friend T* NewWithLabel(MemLabelId label, Arguments&&... arguments);

    SharedTextureData(const TextureDataLayout& layout, void* data, uint64_t size, MemLabelId pixelLabel);
    ~SharedTextureData() override;

    const TextureDataLayout m_Layout;
    uint8_t* const m_Data;
    const uint64_t m_Size;
    const MemLabelId m_PixelLabel;
};
