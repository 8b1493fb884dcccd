#pragma once

#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureAccessResult.h"

/// The base class of volumes and arrays of textures. Their pixels lie in one block of memory, element after element,
/// each with its levels. An element is a slice of an array, a face of its cubes, or a whole volume, whose levels get
/// thinner, too.
class LayeredTexture : public Texture
{
public:
    using Super = Texture;
    using Texture::Texture;

    /// Uploads the pixels. `makeNoLongerReadable` gives up those in memory, for ever.
    void Apply(bool updateMipMaps = true, bool makeNoLongerReadable = false);

    // Overrides of Object and Texture
    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AwakeFromLoadThreaded() override;
    void Reset() override;
    size_t GetRuntimeMemorySize() const override { return m_DataSize + m_DeviceSize; }
    bool CanReload() const override { return m_ImageData || IsPersistentReloadable(); }
    int GetDataWidth() const override { return m_Width; }
    int GetDataHeight() const override { return m_Height; }
    int GetSliceCount() const override { return m_Depth; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return GetLinearFormat(m_Format); }
    void FillAsyncUploadDesc(AsyncTextureLoadData& load) override;
    bool GetIsReadable() const override { return m_IsReadable; }
    void UnloadFromGfxDevice(bool force) override;
    void UploadToGfxDevice() override;
    bool ExtractImage(ImageReference& image, ImageBlitMode mode = kBlitCopy, bool picksMip = false,
                      int imageIndex = 0) const override;
    TextureElementData GetElementData(int element, bool isWritten) override;

protected:
    ~LayeredTexture() override;

    // --- What they differ in ---

    virtual int GetElementCount() const = 0;
    /// Whether the device has such textures.
    virtual bool IsSupported() const = 0;
    virtual void UploadPixels(GfxDevice& device, const void* pixels, GraphicsFormat format, uint32_t flags) = 0;
    /// How messages name it: "2DArray ".
    virtual const char* GetKindName() const = 0;
    /// Whether scripts get at the pixels; else says why not.
    virtual bool CheckCPUData() const;

    // --- Making them ---

    struct Size
    {
        int width;
        int height;
        int depth;
        GraphicsFormat format;
    };
    /// Checks the range, and says what is wrong: "Texture2DArray has out of range width".
    bool CheckRange(const char* className, const char* what, int value, int64_t most) const;
    bool CheckFormat(const char* className, GraphicsFormat format) const;
    /// Makes the pixels, each byte being `filling`. Returns false, and changes nothing, when there are too many.
    bool InitPixels(const char* className, const Size& size, uint32_t flags, int mostMips, uint8_t filling,
                    bool isFormatFinal);
    void ReleaseDeviceTexture();

    // --- Whole levels. There must be room for a level, or exactly as many colours. ---

    /// An element's index, or what is wrong with it.
    struct Element
    {
        int index = 0;
        TextureAccessResult error = kTextureAccessOK;
    };
    TextureAccessResult SetLevel(const ColorRGBAf* colors, size_t count, Element element, int mip);
    TextureAccessResult SetLevel(const ColorRGBA32* colors, size_t count, Element element, int mip);
    TextureAccessResult GetLevel(ColorRGBAf* out, size_t count, Element element, int mip) const;
    TextureAccessResult GetLevel(ColorRGBA32* out, size_t count, Element element, int mip) const;
    /// These take and give bytes as they are stored.
    TextureAccessResult SetLevelData(const void* data, int element, int mip, int elementSize, int64_t elementCount,
                                     int64_t firstElement);

    /// A volume's slices lie below each other.
    ImageReference GetLevelImage(int element, int mip) const;
    int GetLevelDepth(int mip) const;

    /// Transfers what all of them store behind the sizes and the sampler settings.
    template <class TransferFunction>
    void TransferPixels(TransferFunction& transfer);

    int32_t m_Width = 0;
    int32_t m_Height = 0;
    int32_t m_Depth = 0; ///< slices, or cubes
    GraphicsFormat m_Format = kFormatNone;
    uint8_t* m_ImageData = nullptr; ///< under the object's memory label
    uint64_t m_DataSize = 0;
    uint64_t m_ElementSize = 0; ///< with all levels

private:
    void SetImageData(uint8_t* data, uint64_t size);
    void UploadTexture(bool withoutPixels);
    void RebuildMipMap();
    uint64_t ComputeElementSize(const Size& size, int mipCount) const;
    TextureAccessResult CheckAccess(const void* colors, size_t count, Element element, int mip) const;
    template <class Color>
    TextureAccessResult ReadLevel(Color* out, size_t count, Element element, int mip,
                                  TextureAccessResult (*read)(const ImageReference&, int, int, int, int, Color*)) const;

    uint64_t m_DeviceSize = 0; // 0 while the device has none
    bool m_IsReadable = true;
    bool m_IsUnreloadable = false; // the pixels in memory were given up: the device's are the only ones
    bool m_IsFormatFinal = false;
};
