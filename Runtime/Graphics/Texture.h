#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Files/AsyncUploadHandle.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Graphics/TextureDimension.h"

#include <memory>

class GfxDevice;
class ImageReference;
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

/// What shaders sample. The static functions set what holds for all textures; the quality settings call them.
// Provisional: textures have no data yet, so that nothing is uploaded again when these settings change.
class Texture : public NamedObject
{
    DECLARE_NATIVE_CLASS(Texture, NamedObject, 27)

public:
    using NamedObject::NamedObject;

    void MainThreadCleanup() override;

    /// The one that the graphics device knows by this number, or null. Main thread only.
    static Texture* FindTextureByID(TextureID id);
    TextureID GetTextureID() const { return m_TexID; }
    virtual TextureDimension GetDimension() const { return kTexDim2D; }
    virtual int GetDataWidth() const { return 0; } ///< of the largest mipmap
    virtual int GetDataHeight() const { return 0; }
    /// Copies the pixels into an image, as far as it reaches. False when they are not in memory.
    virtual bool ExtractImage(ImageReference& image) const { return false; }

    /// Of the data that is on its way from the file to the graphics device.
    const AsyncUploadHandle& GetUploadHandle() const { return m_UploadHandle; }

    /// Uploads the textures anew. `onlySRGBCapable`: those that look different in another colour space.
    static void ReloadAll(bool unload, bool upload, bool force, bool onlySRGBCapable) {}

    /// How many of the largest mipmaps are left out, for textures without a group and for each group. `settings` has an
    /// entry for each name.
    static void SetMipmapLimitSettings(int32_t globalLimit, const dynamic_array<core::string>& groupNames,
                                       const dynamic_array<MipmapLimitSettings>& settings);
    static int32_t GetGlobalMipmapLimit();
    /// The global limit for a group that nobody has set.
    static int32_t GetMipmapLimitForGroup(core::string_ref name);
    static void RemoveMipmapLimitGroupsNotIn(const dynamic_array<core::string>& groupNames);

    static void SetAnisotropicFiltering(AnisotropicFiltering mode);
    static AnisotropicFiltering GetAnisotropicFiltering();

    // Data in a resource file, and its way to the device. See AsyncTextureLoad.h

    /// False when a load is under way.
    bool StartAsyncUpload(int mipsToDrop, bool notify);
    void FillAsyncUploadDescCommon(AsyncTextureLoadData& load, int mipsToDrop, bool notify);
    /// Where the data lies, and what it looks like.
    virtual void FillAsyncUploadDesc(AsyncTextureLoadData& load) const {}
    /// On any thread.
    static void SignalAsyncUploadDone(Texture& texture) {}

    /// False when the device can't take it.
    static bool UploadFromRequest(GfxDevice& device, const TextureCreateRequest& request);
    // For devices that make textures early: the device's own texture, or 0; where to write, if it lets others; a job
    // that writes; and the end of that.
    static uint64_t CreateFromRequest(const TextureCreateRequest& request, std::unique_ptr<TextureUploadDesc>& desc);
    static bool MapForWrite(GfxDevice& device, uint64_t earlyTexture, uint64_t& target);
    static void CopyData(uint64_t target, const TextureUploadDesc& desc) {}
    static void FinishWrite(GfxDevice& device, const TextureUploadDesc& desc, uint64_t target) {}

protected:
    /// Once the device has it.
    void RegisterTextureID(TextureID id);

    AsyncUploadHandle m_UploadHandle;

private:
    TextureID m_TexID = kNoTextureID;
};
