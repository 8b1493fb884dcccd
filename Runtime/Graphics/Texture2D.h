#pragma once

#include "Runtime/Graphics/SharedTextureData.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureAccessResult.h"
#include "Runtime/Math/RectInt.h"

/// How a texture is made, besides its size and its format.
struct TextureCreationOptions
{
    uint32_t flags = 0; ///< TextureCreationFlags
    int imageCount = 1;
    int mipCount = -1; ///< below 1: all levels with kTextureCreateMipChain, else one
    void* nativeTexture = nullptr;
    TextureDimension dimension = kTexDim2D;
};

/// A flat texture, and the base of cube textures, which have six images. It may have its pixels twice: in memory, and
/// on the graphics device. What is written into those in memory is seen once it is applied:
///
///     Texture2D* texture = Texture2D::Create();
///     if (texture->InitTexture(width, height, kTextureFormatRGBA32))
///         texture->SetAllPixels32(0, colors, count);
///     texture->Apply();
///
/// Textures that are not readable give up the pixels in memory as soon as the device has them, or never have any: then
/// the device gets them straight from a resource file.
class Texture2D : public Texture
{
    DECLARE_NATIVE_CLASS(Texture2D, Texture, 28)
    DECLARE_OBJECT_TRANSFER()

public:
    Texture2D(MemLabelId label, ObjectCreationMode mode);

    /// A registered object without pixels.
    static Texture2D* Create();

    // --- Making it. What is refused is logged, and leaves the texture as it was. ---

    bool InitTexture(int width, int height, TextureFormat format, const TextureCreationOptions& options = {});
    /// The format tells the colour space.
    bool InitTextureFromGraphicsFormat(int width, int height, GraphicsFormat format,
                                       const TextureCreationOptions& options = {});
    bool InitTexture(int width, int height, GraphicsFormat format, int32_t colorSpace, TextureCrunchKind crunchKind,
                     const TextureCreationOptions& options);
    /// Gives a readable texture another size and format. Its pixels are lost.
    bool Reinitialize(int width, int height, GraphicsFormat format, int32_t colorSpace, TextureCrunchKind crunchKind,
                      uint32_t flags);

    /// Call it before the texture gets pixels from elsewhere: nobody should load those of its file again.
    void ForgetStoredPixels();

    // --- Pixels in memory ---

    /// Returns null without pixels. The caller drops the reference.
    SharedTextureData* AcquireSharedTextureData() const;
    const SharedTextureData* GetSharedTextureData() const { return m_TexData; }
    /// Call it before writing: those who read the pixels now go on with the old ones.
    void UnshareTextureData();
    /// An image whose address scripts may keep: it stays while the texture has the same size and format. Null for
    /// images that are not there.
    void* LendImageData(int image);
    /// Gives a place to write. Returns false for block-encoded pixels, and without any.
    bool GetWritableImageReference(ImageReference& out, int image, int mip);
    /// Returns false, with the reason in the log, when nobody can get at the pixels.
    bool CheckPixelDataAccessible() const;

    // These are for single pixels. Mistakes are logged, and read as white.
    void SetPixel(int image, int mip, int x, int y, const ColorRGBAf& color);
    ColorRGBAf GetPixel(int image, int mip, int x, int y) const;
    ColorRGBAf GetPixelBilinear(int image, int mip, float u, float v) const;

    // These are for rectangles, from the lowest row on.
    TextureAccessResult SetPixels(const RectInt& rect, size_t colorCount, const ColorRGBAf* colors, int mip,
                                  int image = 0);
    TextureAccessResult GetPixels(const RectInt& rect, int mip, ColorRGBAf* out, int image = 0) const;
    TextureAccessResult GetPixelBlock32(const RectInt& rect, int mip, ColorRGBA32* out, int image = 0) const;
    TextureAccessResult SetBlockOfPixels32(const RectInt& rect, int mip, const ColorRGBA32* colors);

    // These are for whole levels of the first image. Compressed levels need room for whole blocks.
    TextureAccessResult GetPixels32(int mip, ColorRGBA32* out, size_t colorCount) const;
    /// There must be exactly as many colours as pixels.
    TextureAccessResult SetAllPixels32(int mip, const ColorRGBA32* colors, size_t colorCount);

    // These are for bytes as they are stored: the first image with all its levels. A crunched texture takes a new
    // stream.
    bool LoadRawTextureData(const void* data, uint64_t size);
    TextureAccessResult SetPixelData(const void* data, int mip, int elementSize, int64_t elementCount,
                                     int64_t firstElement);

    /// Gives a readable texture the BC format nearest to its own, also on the device.
    void Compress(bool highQuality);

    /// Copies a rectangle of what is being drawn into.
    void ReadPixels(int image, int sourceX, int sourceY, int width, int height, int destinationX, int destinationY,
                    bool flip, bool recalculateMipMaps);
    /// Makes the smaller levels from the first.
    virtual void RebuildMipMap();
    bool ExtractImage(ImageReference& image, ImageBlitMode mode = kBlitCopy, bool picksMip = false,
                      int imageIndex = 0) const override;
    TextureElementData GetElementData(int element, bool isWritten) override;

    // --- To the device ---

    /// `makeNoLongerReadable` gives up the pixels in memory, for ever.
    void Apply(bool updateMipMaps = true, bool makeNoLongerReadable = false);
    void UpdateImageData();
    void UpdateImageDataAndMips();
    /// Uploads pixels that lie elsewhere, such as a video's. Returns false when the texture has its own, or is another
    /// size or format. `flags` are TextureUploadFlags.
    bool UpdateFromImage(const ImageReference& image, uint32_t flags);

    // --- Mip levels ---

    /// Loads the file from this level on. Returns false when the texture has no file, or is being loaded.
    bool RequestStreamedMipLevel(int level);
    /// The level from which it was loaded last.
    int32_t GetFirstLoadedLevel() const { return m_FirstLoadedLevel; }
    /// Whether the texture always has all its levels.
    bool GetLoadsAllMips() const { return m_LoadsAllMips; }
    void SetLoadsAllMips(bool loadsAll) { m_LoadsAllMips = loadsAll; }
    int32_t GetStreamingIndex() const { return m_StreamingIndex; }
    void SetStreamingIndex(int32_t index) { m_StreamingIndex = index; }
    /// Whether the build has prepared the pixels for the device.
    bool IsPreProcessed() const { return m_IsPreProcessed; }
    bool GetStreamingMipmaps() const { return m_StreamingMipmaps; }
    int32_t GetStreamingMipmapsPriority() const { return m_StreamingMipmapsPriority; }
    const StreamingInfo& GetStreamData() const { return m_StreamData; }
    /// How many of the largest levels the build has left out.
    int32_t GetMipsStripped() const { return m_MipsStripped; }
    /// Called by scripts: the device gets the other levels at once.
    void ChangeIgnoreMipmapLimit(bool ignore);

    // Overrides of Object and Texture
    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AwakeFromLoadThreaded() override;
    void Reset() override;
    size_t GetRuntimeMemorySize() const override { return m_TexData ? m_TexData->GetDataSize() : 0; }
    void ApplySettings() override;
    bool SupportsNonPowerOfTwo() const override;
    bool CanReload() const override;
    int GetDataWidth() const override { return m_Width; }
    int GetDataHeight() const override { return m_Height; }
    GraphicsFormat GetStoredGraphicsFormat() const override;
    TextureDimension GetDimension() const override { return m_TextureDimension; }
    void FillAsyncUploadDesc(AsyncTextureLoadData& load) override;
    bool GetIsReadable() const override { return m_IsReadable; }
    int GetMipmapLimitSkipCount() const override;
    bool IgnoreMipmapLimit() const override { return m_IgnoreMipmapLimit; }
    void SetIgnoreMipmapLimit(bool ignore) override { m_IgnoreMipmapLimit = ignore; }
    core::string GetMipmapLimitGroupName() const override { return m_MipmapLimitGroupName; }
    void SetMipmapLimitGroupName(core::string_ref name) override { m_MipmapLimitGroupName = name; }
    void UnloadFromGfxDevice(bool force) override;
    void UploadToGfxDevice() override;

protected:
    ~Texture2D() override;

    /// With `withoutPixels`, the device only makes the texture.
    virtual void UploadTexture(bool withoutPixels);
    /// The pixels, or a copy if somebody may write them before the device has read them.
    SharedTextureData* AcquireDataForDevice() const;
    /// Whether there is something to upload; else says why not.
    bool HasDataToUpload(const char* message) const;
    uint32_t GetUploadFlags(bool withoutPixels) const;
    /// Call it once the device has the pixels.
    void FinishUpload();
    TextureAccessResult SetImagePixelData(const void* data, int mip, int image, int elementSize, int64_t elementCount,
                                          int64_t firstElement);
    bool IsCrunched() const { return m_TexData ? m_TexData->IsCrunched() : m_CrunchKind == kTextureCrunched; }

    SharedTextureData* m_TexData = nullptr; ///< the pixels in memory
    uint64_t m_CompleteImageSize = 0;       ///< in bytes, of an image with all its levels

private:
    struct StoredData;

    bool CheckFormat(int width, int height, GraphicsFormat format, int32_t colorSpace,
                     TextureCrunchKind crunchKind) const;
    bool ChooseMipCount(int width, int height, GraphicsFormat format, const TextureCreationOptions& options,
                        int& mipCount) const;
    void SetLayout(const TextureDataLayout& layout);
    TextureDataLayout GetLayout() const;
    void SetTextureData(SharedTextureData* data);
    void ReleaseTextureData();
    void ReleaseDeviceTexture();
    TextureAccessResult CheckAccess(int mip, int image) const;
    TextureAccessResult CheckWrite32(int mip) const;
    bool CheckPixelAccess(const char* operation, int image, int mip) const;
    int ChooseFirstLevel() const;
    bool CompleteStreamedLoad();

    template <class TransferFunction>
    void TransferImageData(TransferFunction& transfer, StoredData& stored);
    void TakeStoredData(StoredData& stored);
    SharedTextureData* DecompressToFallbackFormat(const StoredData& stored);

    TextureDimension m_TextureDimension = kTexDim2D;
    int32_t m_Width = 0;
    int32_t m_Height = 0;
    GraphicsFormat m_Format = kFormatARGB8_UNorm;
    TextureCrunchKind m_CrunchKind = kTexturePlain;
    int32_t m_ImageCount = 0;
    bool m_IsReadable = true;
    bool m_IsPreProcessed = false;
    bool m_IsUnreloadable = false; ///< the pixels in memory were given up: the device's are the only ones
    bool m_StreamingMipmaps = false;
    bool m_IgnoreMipmapLimit = false;
    int32_t m_StreamingMipmapsPriority = 0;
    int32_t m_StreamingIndex = -1; ///< -1: the texture streaming manager does not know it
    int32_t m_FirstLoadedLevel = 0;
    bool m_LoadsAllMips = false;
    int32_t m_MipsStripped = 0;
    core::string m_MipmapLimitGroupName;
};

/// How many levels smaller than the first the one nearest to the target size is.
int ComputeMipLevelForSize(int width, int height, int targetWidth, int targetHeight);

/// Copies one image, unpacking it as needed. See Texture::ExtractImage.
bool ExtractSharedTextureImage(const SharedTextureData& data, ImageReference& image, ImageBlitMode mode, bool picksMip,
                               int imageIndex);
/// Unpacks crunched data. Returns null, with an error, when that is impossible.
SharedTextureData* DecrunchSharedTextureData(const SharedTextureData& data);
