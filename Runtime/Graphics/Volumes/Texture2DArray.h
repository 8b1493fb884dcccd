#pragma once

#include "Runtime/Graphics/Volumes/LayeredTexture.h"

/// Flat textures of one size and format, as one texture: its slices.
class Texture2DArray : public LayeredTexture
{
    DECLARE_NATIVE_CLASS(Texture2DArray, Texture, 187)
    DECLARE_OBJECT_TRANSFER()

public:
    using LayeredTexture::LayeredTexture;

    /// See CubemapArray::InitTexture.
    bool InitTexture(int width, int height, int sliceCount, GraphicsFormat format, uint32_t flags, int mostMips = -1,
                     bool isFormatFinal = false);

    // These are for whole levels of a slice. There must be room for a level, or exactly as many colours.
    template <class Color>
    TextureAccessResult SetPixels(const Color* colors, size_t count, int slice, int mip)
    {
        return SetLevel(colors, count, FindSlice(slice), mip);
    }
    template <class Color>
    TextureAccessResult GetPixels(Color* out, size_t count, int slice, int mip) const
    {
        return GetLevel(out, count, FindSlice(slice), mip);
    }
    /// These are for bytes as they are stored.
    TextureAccessResult SetPixelData(const void* data, int mip, int slice, int elementSize, int64_t elementCount,
                                     int64_t firstElement)
    {
        return SetLevelData(data, slice, mip, elementSize, elementCount, firstElement);
    }

    // Overrides of Texture
    TextureDimension GetDimension() const override { return kTexDim2DArray; }

protected:
    int GetElementCount() const override { return m_Depth; }
    bool IsSupported() const override;
    void UploadPixels(GfxDevice& device, const void* pixels, GraphicsFormat format, uint32_t flags) override;
    const char* GetKindName() const override { return "2DArray "; }

private:
    Element FindSlice(int slice) const
    {
        return {slice, uint32_t(slice) < uint32_t(m_Depth) ? kTextureAccessOK : kTextureAccessInvalidElement};
    }
};
