#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Files/AsyncTextureLoadHandle.h"
#include "Runtime/Files/StreamedResource.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Graphics/GLTextureSettings.h"
#include "Runtime/Graphics/Image.h"

#include <atomic>
#include <memory>

class GfxDevice;
struct AsyncTextureLoadData;
struct MipmapLimitSettings;
struct TextureCreateRequest;
struct TextureUploadDesc;

enum AnisotropicFiltering : int32_t
{
    kAnisotropicFilteringDisable = 0,
    kAnisotropicFilteringEnable = 1, ///< for the textures that ask for it
    kAnisotropicFilteringForceEnable = 2,
};

/// How a texture was made, and what is done with its data. Scripts use the numbers.
enum TextureCreationFlags : uint32_t
{
    kTextureCreateMipChain = 1 << 0,
    kTextureCreateUninitialized = 1 << 2,     ///< the pixels hold whatever the memory held
    kTextureCreateKeepDeviceTexture = 1 << 3, ///< while the pixels in memory are replaced
    kTextureCreateWithoutData = 1 << 4,       ///< no pixels in memory
    kTextureCreateNative = 1 << 8,            ///< stands for a texture that others made
    kTextureCreateUnlimited = 1 << 9,         ///< of any size, whatever the device can do
    kTextureCreateWithoutUpload = 1 << 10,    ///< the device makes it, but gets no pixels
    kTextureCreateIgnoreMipmapLimit = 1 << 11,
    kTextureCreateUnderOwnLabel = 1u << 31 ///< the pixels lie under the memory label of the texture
};

/// An image of a texture in memory, as it is stored, with all its levels. Without pixels, `data` is null.
struct TextureElementData
{
    uint8_t* data = nullptr;
    uint64_t size = 0;
    bool isCrunched = false; ///< `data` is the one stream of all images
};

/// One or several images on the graphics device, for shaders to sample.
///
/// Every texture has a number, by which the device knows it: GetTextureID. It has it before the device has anything by
/// that number. Changes of how it is sampled take effect at once:
///
///     texture->SetFilterMode(kTexFilterTrilinear);
///
/// The static functions set what holds for all textures; the quality settings call them. Main thread only, except where
/// something else is said.
class Texture : public NamedObject
{
    DECLARE_NATIVE_CLASS(Texture, NamedObject, 27)
    DECLARE_OBJECT_TRANSFER()

public:
    Texture(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void CheckConsistency() override;
    void Reset() override;
    void SetName(const char* name) override;

    /// The texture that the graphics device knows by this number, or null.
    static Texture* FindTextureByID(TextureID id);
    TextureID GetTextureID() const { return m_TexID; }
    /// The graphics interface's own handle.
    void* GetNativeTexturePtr() const;

    // For owners that are no objects. The last reference destroys the texture.
    void AddRef() { ++m_RefCount; }
    void Release();

    // --- What it looks like ---

    virtual TextureDimension GetDimension() const { return kTexDim2D; }
    virtual int GetDataWidth() const { return 0; } ///< of the largest mip level
    virtual int GetDataHeight() const { return 0; }
    virtual int GetSliceCount() const { return 1; } ///< of a volume or an array. A cube has 6
    virtual bool HasMipMap() const { return m_MipCount != 1; }
    virtual int GetMipmapCount() const { return m_MipCount; }
    /// The format of the data as it is stored.
    virtual GraphicsFormat GetStoredGraphicsFormat() const { return kFormatNone; }
    /// The texture's format on the device: with the sRGB curve if the colours are stored so and the project is linear.
    virtual GraphicsFormat GetGraphicsFormat() const;
    float GetTexelSizeX() const { return m_TexelSizeX; } ///< 1 / width
    float GetTexelSizeY() const { return m_TexelSizeY; }
    /// The number changes whenever the contents do.
    uint32_t GetUpdateCount() const { return m_UpdateCount; }
    void IncrementUpdateCount() { ++m_UpdateCount; }

    virtual ShadowSamplingMode GetShadowSamplingMode() const { return kShadowSamplingNone; }
    virtual bool IsDepthOnly() const { return false; }
    virtual bool IsRenderTexture() const { return false; }
    virtual bool IsMemoryless() const { return false; }     ///< it can't be sampled
    virtual bool GetBindTextureMS() const { return false; } ///< shaders read the samples of each pixel
    virtual bool GetEnableRandomWrite() const { return false; }
    virtual uint32_t GetVRUsage() const { return 0; }
    /// Whether the device takes it as it is, though it wants sizes that are powers of two.
    virtual bool SupportsNonPowerOfTwo() const { return false; }
    uint32_t GetCreationFlags() const { return m_CreationFlags; } ///< TextureCreationFlags
    bool IsNativeTexture() const { return m_CreationFlags & kTextureCreateNative; }

    /// How shaders decode colours above 1: see TextureDecodeValues.h. Stored as "m_LightmapFormat".
    int32_t GetUsageMode() const { return m_UsageMode; }
    void SetUsageMode(int32_t mode) { ChangeSetting(m_UsageMode, mode); }
    /// Returns 1 for colours with the sRGB curve, 0 for all other data.
    int32_t GetStoredColorSpace() const { return m_ColorSpace; }
    void SetStoredColorSpace(int32_t colorSpace) { ChangeSetting(m_ColorSpace, colorSpace); }
    void SetStoredColorSpaceNoApply(int32_t colorSpace) { m_ColorSpace = colorSpace; }
    /// Returns 0 in gamma projects, which don't convert colours.
    int32_t GetActiveTextureColorSpace() const;

    // --- How it is sampled ---

    const GLTextureSettings& GetSettings() const { return m_TextureSettings; }
    void SetFilterMode(TextureFilterMode mode) { ChangeSetting(m_TextureSettings.m_FilterMode, mode); }
    void SetWrapMode(TextureWrapMode mode); ///< in all directions
    void SetWrapModeU(TextureWrapMode mode) { ChangeSetting(m_TextureSettings.m_WrapU, mode); }
    void SetWrapModeV(TextureWrapMode mode) { ChangeSetting(m_TextureSettings.m_WrapV, mode); }
    void SetWrapModeW(TextureWrapMode mode) { ChangeSetting(m_TextureSettings.m_WrapW, mode); }
    void SetAnisoLevel(int32_t level) { ChangeSetting(m_TextureSettings.m_Aniso, level); }
    void SetMipMapBias(float bias) { ChangeSetting(m_TextureSettings.m_MipBias, bias); }
    /// Tells the device.
    virtual void ApplySettings();

    // --- Pixels in memory ---

    /// Whether scripts may read and write them.
    virtual bool GetIsReadable() const { return true; }
    /// Copies an image, as far as the destination reaches, or scaled. With `picksMip` the level nearest to the
    /// destination's size is taken. Returns false when the pixels are not in memory.
    virtual bool ExtractImage(ImageReference& image, ImageBlitMode mode = kBlitCopy, bool picksMip = false,
                              int imageIndex = 0) const
    {
        return false;
    }
    /// The elements are a cube's faces, or an array's slices; a volume is a single one. With `isWritten` the caller may
    /// change the pixels, until somebody else gets at the texture.
    virtual TextureElementData GetElementData(int element, bool isWritten) { return {}; }
    static constexpr bool kToRead = false, kToWrite = true;
    /// The bytes of a level; of a volume's with all its slices.
    size_t GetPixelDataSize(int mip, int element = 0) const;
    size_t GetPixelDataOffset(int mip, int element = 0) const;

    // --- On the device ---

    virtual bool CanReload() const { return true; }
    virtual void UnloadFromGfxDevice(bool force) {}
    virtual void UploadToGfxDevice() {}
    /// Call it when its own choice of levels changes.
    void ReloadToGfxDevice();
    /// Uploads the textures again. With `onlySRGBCapable`, only those that look different in another colour space.
    static void ReloadAll(bool unload = true, bool upload = true, bool force = false, bool onlySRGBCapable = false);

    // --- Mipmap limits: how many of the largest levels are left out ---

    virtual int GetMipmapLimitSkipCount() const { return 0; }
    virtual bool IgnoreMipmapLimit() const { return true; }
    virtual void SetIgnoreMipmapLimit(bool ignore) {}
    virtual core::string GetMipmapLimitGroupName() const { return core::string(); }
    virtual void SetMipmapLimitGroupName(core::string_ref name) {}

    /// `globalLimit` is for textures without a group. `settings` has an entry for each group's name.
    static void SetMipmapLimitSettings(int32_t globalLimit, const dynamic_array<core::string>& groupNames,
                                       const dynamic_array<MipmapLimitSettings>& settings);
    static int32_t GetGlobalMipmapLimit();
    static void SetGlobalMipmapLimit(int32_t limit);
    /// The global limit for a group that nobody has set.
    static int32_t GetMipmapLimitForGroup(core::string_ref name);
    static void RemoveMipmapLimitGroup(core::string_ref name);
    static void RemoveMipmapLimitGroupsNotIn(const dynamic_array<core::string>& groupNames);

    // --- Anisotropic filtering ---

    /// `force` applies the mode again even if it stays the same.
    static void SetAnisotropicFiltering(AnisotropicFiltering mode, bool force = false);
    static AnisotropicFiltering GetAnisotropicFiltering();
    /// `minimum` is what kAnisotropicFilteringForceEnable demands at least, and `maximum` is never exceeded. -1 stands
    /// for 9 and 16.
    static void SetGlobalAnisotropicFilteringLimits(int32_t minimum, int32_t maximum);

    // --- Data in a resource file, and its way to the device: see AsyncTextureLoad.h ---

    const AsyncUploadHandle& GetUploadHandle() const { return m_AsyncLoad.upload; }
    /// Returns false without such data, and when a load is under way.
    bool StartAsyncUpload(int mipsToDrop);
    bool IsAsyncUploadPending() const;
    /// Waits for the upload. Returns false without such data.
    virtual bool CompleteAsyncUpload();
    void FillAsyncUploadDescCommon(AsyncTextureLoadData& load, int mipsToDrop);
    /// Tells where the data lies, and what it looks like.
    virtual void FillAsyncUploadDesc(AsyncTextureLoadData& load) {}
    /// Called on any thread when the file has been read, even if that failed.
    static void SignalAsyncUploadDone(Texture& texture);

    // --- From a request to the device's texture. On any thread that may use the device. ---

    /// Returns false when the device can't take it.
    static bool UploadFromRequest(GfxDevice& device, const TextureCreateRequest& request);
    // These are for devices that make textures early. They give the device's own texture, or 0; tell the place to write
    // to, if the device lets others write; copy the data there, on a job; and end the writing.
    static uint64_t CreateFromRequest(const TextureCreateRequest& request, std::unique_ptr<TextureUploadDesc>& desc);
    static bool MapForWrite(GfxDevice& device, uint64_t earlyTexture, uint64_t& target);
    static void CopyData(uint64_t target, const TextureUploadDesc& desc) {}
    static void FinishWrite(GfxDevice& device, const TextureUploadDesc& desc, uint64_t target) {}

protected:
    ~Texture() override;

    /// Call it once the device has the texture: FindTextureByID finds it from now on.
    void RegisterTextureID() { RegisterTextureID(m_TexID); }
    /// Does the same for textures that are known by further numbers.
    void RegisterTextureID(TextureID id);
    static void UnregisterTextureID(TextureID id);

    /// The format that a stored one has on the device.
    GraphicsFormat GetColorSpaceFormat(GraphicsFormat format) const;

    bool IsPersistentReloadable() const;
    /// Reads the object again, for the sake of its pixels. Returns false when they are in memory, or may be kept there.
    bool ReloadFromPersistentStorage(bool hasData, bool isReadable);

    GLTextureSettings m_TextureSettings;
    int32_t m_UsageMode = 0;
    int32_t m_ColorSpace = 0;
    TextureFormat m_ForcedFallbackFormat = kTextureFormatRGBA32;
    bool m_DownscaleFallback = false;
    bool m_IsAlphaChannelOptional = false;
    bool m_IsUploaded = false;
    float m_TexelSizeX = 1.0F;
    float m_TexelSizeY = 1.0F;
    int32_t m_MipCount = 1;
    uint32_t m_UpdateCount = 0;
    uint32_t m_CreationFlags = 0; ///< TextureCreationFlags
    StreamingInfo m_StreamData;   ///< without a path there is none
    dynamic_array<uint8_t> m_PlatformBlob{kMemTexture};
    AsyncTextureLoadHandle m_AsyncLoad;

private:
    template <class T>
    void ChangeSetting(T& setting, T value)
    {
        if (setting == value)
            return;
        setting = value;
        SettingsChanged();
    }
    void SettingsChanged();

    TextureID m_TexID;
    int32_t m_RefCount = 0;
    std::atomic<bool> m_IsFileRead{false};
};
