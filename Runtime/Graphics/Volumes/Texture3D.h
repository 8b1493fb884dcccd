#pragma once

#include "Runtime/Graphics/Volumes/LayeredTexture.h"

/// A volume: slices that shaders sample in all three directions.
class Texture3D : public LayeredTexture
{
    DECLARE_NATIVE_CLASS(Texture3D, Texture, 117)
    DECLARE_OBJECT_TRANSFER()

public:
    using LayeredTexture::LayeredTexture;

    /// See CubemapArray::InitTexture. With a texture that others have made, there are no pixels in memory.
    bool InitTexture(int width, int height, int depth, GraphicsFormat format, uint32_t flags, int mostMips = -1,
                     bool isFormatFinal = false, void* nativeTexture = nullptr);

    // These are for single pixels. Mistakes are logged, and read as white.
    ColorRGBAf GetPixel(int mip, int x, int y, int z) const;
    void SetPixel(int mip, int x, int y, int z, const ColorRGBAf& color);
    ColorRGBAf GetPixelBilinear(int mip, float u, float v, float w) const;

    // These are for whole levels. There must be room for a level, or exactly as many colours.
    template <class Color>
    TextureAccessResult SetPixels(const Color* colors, size_t count, int mip)
    {
        return IsNativeTexture() ? kTextureAccessNativeTexture : SetLevel(colors, count, Element(), mip);
    }
    template <class Color>
    TextureAccessResult GetPixels(Color* out, size_t count, int mip) const
    {
        return IsNativeTexture() ? kTextureAccessNativeTexture : GetLevel(out, count, Element(), mip);
    }
    /// These are for bytes as they are stored.
    TextureAccessResult SetPixelData(const void* data, int mip, int elementSize, int64_t elementCount,
                                     int64_t firstElement)
    {
        return IsNativeTexture() ? kTextureAccessNativeTexture
                                 : SetLevelData(data, 0, mip, elementSize, elementCount, firstElement);
    }

    // Overrides of Texture
    TextureDimension GetDimension() const override { return kTexDim3D; }

protected:
    int GetElementCount() const override { return 1; }
    bool IsSupported() const override;
    void UploadPixels(GfxDevice& device, const void* pixels, GraphicsFormat format, uint32_t flags) override;
    const char* GetKindName() const override { return ""; }
    bool CheckCPUData() const override;

private:
    bool CheckPixelAccess(const char* operation, int mip) const;
    struct VolumeReference GetVolume(int mip) const;
};
