#pragma once

#include "Runtime/Graphics/Volumes/LayeredTexture.h"

/// Cubes of one size and format, as one texture. Their faces lie one after the other, each with its levels: see Cubemap
/// for their order.
class CubemapArray : public LayeredTexture
{
    DECLARE_NATIVE_CLASS(CubemapArray, Texture, 188)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr int kFaceCount = 6;

    using LayeredTexture::LayeredTexture;

    /// Mistakes are logged, and leave the array as it was. `flags` are TextureCreationFlags; `mostMips` below 1 is no
    /// limit. `isFormatFinal`: the device gets the format as it is, whatever the project's colour space.
    bool InitTexture(int width, int height, int cubemapCount, GraphicsFormat format, uint32_t flags, int mostMips = -1,
                     bool isFormatFinal = false);
    int GetCubemapCount() const { return m_Depth; }

    // These take and give whole levels of a face. There must be room for a level, or exactly as many colours.
    template <class Color>
    TextureAccessResult SetPixels(const Color* colors, size_t count, int face, int cube, int mip)
    {
        return SetLevel(colors, count, FindFace(face, cube), mip);
    }
    template <class Color>
    TextureAccessResult GetPixels(Color* out, size_t count, int face, int cube, int mip) const
    {
        return GetLevel(out, count, FindFace(face, cube), mip);
    }
    /// Takes the bytes as they are stored.
    TextureAccessResult SetPixelData(const void* data, int mip, int face, int cube, int elementSize,
                                     int64_t elementCount, int64_t firstElement)
    {
        return SetLevelData(data, FindFace(face, cube).index, mip, elementSize, elementCount, firstElement);
    }

    // Overrides of Texture
    int GetSliceCount() const override { return kFaceCount * m_Depth; }
    TextureDimension GetDimension() const override { return kTexDimCubeArray; }

protected:
    int GetElementCount() const override { return kFaceCount * m_Depth; }
    bool IsSupported() const override;
    void UploadPixels(GfxDevice& device, const void* pixels, GraphicsFormat format, uint32_t flags) override;
    const char* GetKindName() const override { return "CubemapArray "; }

private:
    /// The index is -1 for a face or a cube that isn't there.
    Element FindFace(int face, int cube) const
    {
        if (uint32_t(face) >= kFaceCount)
            return {-1, kTextureAccessInvalidFace};
        if (uint32_t(cube) >= uint32_t(m_Depth))
            return {-1, kTextureAccessInvalidElement};
        return {face + kFaceCount * cube};
    }
};
