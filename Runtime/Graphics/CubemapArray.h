#pragma once

#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureAccessResult.h"

/// Cubes of one size and format, as one texture. Their faces lie one after the other, each with its levels: see Cubemap
/// for their order.
class CubemapArray : public Texture
{
    DECLARE_NATIVE_CLASS(CubemapArray, Texture, 188)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr int kFaceCount = 6;

    using Texture::Texture;

    /// Mistakes are logged, and leave the array as it was. `flags` are TextureCreationFlags; `mostMips` below 1 is no
    /// limit. `isFormatFinal`: the device gets the format as it is, whatever the project's colour space.
    bool InitTexture(int width, int height, int cubemapCount, GraphicsFormat format, uint32_t flags, int mostMips = -1,
                     bool isFormatFinal = false);

    // Whole levels of a face. There must be room for a level, or exactly as many colours.
    TextureAccessResult SetPixels(const ColorRGBAf* colors, size_t count, int face, int cube, int mip);
    TextureAccessResult SetPixels32(const ColorRGBA32* colors, size_t count, int face, int cube, int mip);
    TextureAccessResult GetPixels(ColorRGBAf* out, size_t count, int face, int cube, int mip) const;
    TextureAccessResult GetPixels32(ColorRGBA32* out, size_t count, int face, int cube, int mip) const;
    /// Bytes as they are stored.
    TextureAccessResult SetPixelData(const void* data, int mip, int face, int cube, int elementSize,
                                     int64_t elementCount, int64_t firstElement);

    /// To the device.
    void Apply(bool updateMipMaps = true, bool makeNoLongerReadable = false);

    // Object and Texture
    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AwakeFromLoadThreaded() override;
    void Reset() override;
    size_t GetRuntimeMemorySize() const override { return m_DataSize + m_DeviceSize; }
    bool CanReload() const override { return m_ImageData || IsPersistentReloadable(); }
    int GetDataWidth() const override { return m_Width; }
    int GetDataHeight() const override { return m_Width; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return GetLinearFormat(m_Format); }
    int GetSliceCount() const override { return kFaceCount * m_CubemapCount; }
    TextureDimension GetDimension() const override { return kTexDimCubeArray; }
    void FillAsyncUploadDesc(AsyncTextureLoadData& load) override;
    bool GetIsReadable() const override { return m_IsReadable; }
    void UnloadFromGfxDevice(bool force) override;
    void UploadToGfxDevice() override;
    bool ExtractImage(ImageReference& image, ImageBlitMode mode = kBlitCopy, bool picksMip = false,
                      int imageIndex = 0) const override;
    TextureElementData GetElementData(int element, bool isWritten) override;

protected:
    ~CubemapArray() override;

private:
    void SetImageData(uint8_t* data, uint32_t size);
    void ReleaseDeviceTexture();
    void UploadTexture(bool withoutPixels);
    void RebuildMipMap();
    /// Else says why.
    bool CheckCPUData() const;
    TextureAccessResult CheckAccess(const void* colors, size_t count, int face, int cube, int mip) const;
    ImageReference GetLevel(int face, int cube, int mip) const;
    template <class Color>
    TextureAccessResult ReadLevel(Color* out, size_t count, int face, int cube, int mip,
                                  TextureAccessResult (*read)(const ImageReference&, int, int, int, int, Color*)) const;

    int32_t m_Width = 0;
    int32_t m_CubemapCount = 0;
    GraphicsFormat m_Format = kFormatNone;
    uint8_t* m_ImageData = nullptr; ///< under the object's memory label
    uint32_t m_DataSize = 0;
    uint32_t m_FaceSize = 0;   ///< with all levels
    uint64_t m_DeviceSize = 0; ///< 0 while the device has none
    bool m_IsReadable = true;
    bool m_IsUnreloadable = false; ///< the pixels in memory were given up: the device's are the only ones
    bool m_IsFormatFinal = false;
};
