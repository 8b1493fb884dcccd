#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/Texture2D.h"

/// The six faces of a cube, seen from its middle: reflections, skies. They are square, alike, and follow each other as
/// +X, -X, +Y, -Y, +Z, -Z; the image numbers of Texture2D name them. Shaders see them clamped at their edges.
class Cubemap : public Texture2D
{
    DECLARE_NATIVE_CLASS(Cubemap, Texture2D, 89)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr int kFaceCount = 6;

    Cubemap(MemLabelId label, ObjectCreationMode mode);

    /// The format tells the colour space. The options' images and dimension don't matter.
    bool InitTexture(int width, int height, GraphicsFormat format, const TextureCreationOptions& options = {});

    TextureAccessResult SetPixelData(const void* data, int mip, int face, int elementSize, int64_t elementCount,
                                     int64_t firstElement)
    {
        return SetImagePixelData(data, mip, face, elementSize, elementCount, firstElement);
    }
    /// Makes the faces agree at their edges, in a band of that many pixels, on all levels. Changes the pixels in memory
    /// only.
    void SmoothEdges(uint32_t width);

    /// Uploads faces that are not crunched. Returns false when the data is too short.
    static bool UploadCubeData(TextureID texture, const void* data, uint64_t size, uint64_t faceSize, int width,
                               int mipCount, GraphicsFormat format, uint32_t flags, GfxDevice& device);

    // Overrides of Texture
    int GetSliceCount() const override { return kFaceCount; }
    TextureDimension GetDimension() const override { return kTexDimCube; }
    void FillAsyncUploadDesc(AsyncTextureLoadData& load) override;
    void RebuildMipMap() override;

protected:
    void UploadTexture(bool withoutPixels) override;

private:
    dynamic_array<PPtr<Texture2D>> m_SourceTextures; ///< that the asset was made of; only stored
};
