/*
 * Holds what all kinds of texture share: the ID that the device knows them by, sampler settings,
 * mipmap limits, loading from resource files and the making of upload descriptions. A texture gets
 * its ID when it is constructed, enters a static registry when RegisterTextureID is called, and
 * gives both up in MainThreadCleanup. Changes to project-wide limits go through all live textures:
 * those affected are unloaded, the device is waited for once, and they are uploaded again with the
 * new limits. For uploads, a request is turned into a description of the levels that remain, after
 * any unpacking and dropping of levels.
 */
#include "Runtime/Graphics/Texture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Files/AsyncTextureLoad.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/TextureUpload.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/Packing/CrunchDecompression.h"
#include "Runtime/Graphics/ResizedTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Sprites/SpriteRenderData.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <bit>
#include <cmath>

template <class TransferFunction>
void Texture::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // Data that is read by position relies on this order and on the alignment after the two flags;
    // a field moved here would shift what follows.
    TransferEnum(transfer, m_ForcedFallbackFormat, "m_ForcedFallbackFormat");
    transfer.Transfer(m_DownscaleFallback, "m_DownscaleFallback");
    transfer.Transfer(m_IsAlphaChannelOptional, "m_IsAlphaChannelOptional");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(Texture)

namespace
{
// The pointer is not owned. MainThreadCleanup takes the entry out before the texture goes away.
struct RegisteredTexture
{
    Texture* texture = nullptr;
    Vector2f texelSize = Vector2f(0, 0); // when it was registered last
};
core::hash_map<uint32_t, RegisteredTexture> s_TextureIDRegistry(kMemTexture);

/// Textures that are read on a loading thread ask, too.
struct MipmapLimits
{
    Mutex mutex;
    // The number of largest levels to leave out; 0 keeps them all.
    int32_t global = 0;
    // The limits are final numbers, with offsets already worked in, so a later change of the
    // global limit alone does not move them.
    core::hash_map<core::string, int32_t> groups{kMemTexture};
};
MipmapLimits s_MipmapLimits;

bool IsPowerOfTwo(int size)
{
    // 64 & 63 is 0, while 48 & 47 is 32. A size of 0 passes as well.
    return (size & (size - 1)) == 0;
}

template <class Function>
void ForEachTexture(Function function)
{
    for (Texture* texture : FindAllObjects<Texture>())
        function(*texture);
}

/// So that no command still uses what the device has of a texture.
void WaitForGfxDevice()
{
    // The fence goes in behind all commands given so far, so the wait ends when they are done.
    // Without a device there is nothing to wait for.
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->WaitOnCPUFence(device->InsertCPUFence());
}
} // namespace

REGISTER_ABSTRACT_CLASS(Texture, "Core",
                        {.cleanup = []
                         {
                             ForgetTextureAssets();
                             ForgetDestroyedTextures();
                             // The maps are static, so their memory is given back here and not
                             // left to the end of the process.
                             s_TextureIDRegistry.clear_dealloc();
                             s_MipmapLimits.groups.clear_dealloc();
                         }})

// --- Life ---

Texture::Texture(MemLabelId label, ObjectCreationMode mode) : Super(label, mode), m_TexID(CreateTextureID()) {}

// MainThreadCleanup leaves kNoTextureID behind, so an ID is freed once, whichever of the two gets
// to it.
Texture::~Texture()
{
    if (m_TexID != kNoTextureID) // it was never registered as an object
        FreeTextureID(m_TexID);
}

void Texture::MainThreadCleanup()
{
    // The ID is taken out of the lookup first, so that nobody finds this texture by it while the
    // rest is torn down.
    UnregisterTextureID(m_TexID);
    if (!IsTextureAssetRemembered(m_TexID))
        GetGlobalShaderProperties().sheet.ClearTextureID(m_TexID);
    if (m_AsyncLoad.IsLoading() && !m_AsyncLoad.IsDone())
    {
        // The load still works on the device's texture. Deleting the texture and freeing its ID
        // are therefore left to the code that follows the load.
        DeleteTextureAfterAsyncLoad(m_TexID, m_AsyncLoad);
    }
    else if (m_TexID != kNoTextureID)
    {
        if (GfxDevice* device = GetUncheckedGfxDevice())
            device->DeleteTexture(m_TexID);
        FreeTextureID(m_TexID);
    }
    // This needs the ID and so comes before it is reset below.
    AddDestroyedTexture(m_TexID);
    m_AsyncLoad = AsyncTextureLoadHandle();
    m_TexID = kNoTextureID;
    Super::MainThreadCleanup();
}

void Texture::Release()
{
    // The old value is compared: the call that takes the count from 1 to 0 deletes the object.
    // Callers must not touch the texture after giving up their reference.
    if (m_RefCount-- == 1)
        DeleteObjectInternal(this);
}

void Texture::CheckConsistency()
{
    Super::CheckConsistency();
    m_TextureSettings.CheckConsistency();
}

void Texture::Reset()
{
    Super::Reset();
    m_UsageMode = 0;
    m_ColorSpace = 0;
}

void Texture::SetName(const char* name)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    // The names are compared before Super::SetName runs; afterwards they would be equal and the
    // device would never hear of the new one.
    if (device && m_TexID != kNoTextureID && strcmp(name, GetName()) != 0)
        device->SetTextureName(m_TexID, name);
    Super::SetName(name);
}

void Texture::RegisterTextureID(TextureID id)
{
    // An unknown ID gets an empty entry here. Its null texture keeps a first registration from
    // being taken for a change of size.
    RegisteredTexture& registered = s_TextureIDRegistry[id];
    // A texel size that goes from (0.5, 0.25) to (0.5, -0.25) counts as unchanged.
    const Vector2f texelSize(m_TexelSizeX, std::abs(m_TexelSizeY)); // render textures are turned over at times
    if (registered.texture && registered.texelSize != texelSize)
        AddResizedTexture(id);
    registered = {this, texelSize};
}

void Texture::UnregisterTextureID(TextureID id)
{
    // A note that the texture was resized goes too, or it would outlive the ID that it speaks of.
    s_TextureIDRegistry.erase(id);
    ForgetResizedTexture(id);
}

Texture* Texture::FindTextureByID(TextureID id)
{
    const auto texture = s_TextureIDRegistry.find(id);
    return texture == s_TextureIDRegistry.end() ? nullptr : texture->second.texture;
}

// --- Settings ---

void* Texture::GetNativeTexturePtr() const
{
    GfxDevice* device = GetUncheckedGfxDevice();
    return device ? device->GetNativeTexturePointer(m_TexID) : nullptr;
}

GraphicsFormat Texture::GetGraphicsFormat() const
{
    // The stored format says how the data is laid out; this one also says whether the device is to
    // convert from sRGB.
    return GetColorSpaceFormat(GetStoredGraphicsFormat());
}

GraphicsFormat Texture::GetColorSpaceFormat(GraphicsFormat format) const
{
    return GetTextureColorSpaceFormat(format, GetActiveTextureColorSpace() != 0, false);
}

int32_t Texture::GetActiveTextureColorSpace() const
{
    // In a gamma project the answer is 0 for every texture, whatever its own colour space is.
    return GetActiveColorSpace() == kLinearColorSpace ? m_ColorSpace : 0;
}

void Texture::SettingsChanged()
{
    // A running load took its settings when it began and would otherwise bring the old ones along.
    if (IsAsyncUploadPending())
        ChangeSettingsOfAsyncLoad(m_TexID, m_TextureSettings);
    ApplySettings();
    ReportObjectChanged(this);
}

void Texture::SetWrapMode(TextureWrapMode mode)
{
    GLTextureSettings& settings = m_TextureSettings;
    // All three axes are compared, because they can differ: if only U repeats, asking for repeat
    // must still reach V and W.
    if (settings.m_WrapU == mode && settings.m_WrapV == mode && settings.m_WrapW == mode)
        return;
    settings.SetWrapMode(mode);
    SettingsChanged();
}

void Texture::ApplySettings()
{
    // Both sides count: 64 x 48 is reported as no power of two, which can change the wrap mode on
    // some devices.
    const bool isPowerOfTwo = IsPowerOfTwo(GetDataWidth()) && IsPowerOfTwo(GetDataHeight());
    m_TextureSettings.Apply(m_TexID, GetDimension(), HasMipMap(), GetActiveTextureColorSpace() != 0,
                            GetShadowSamplingMode(), !isPowerOfTwo);
}

// --- Pixels ---

size_t Texture::GetPixelDataSize(int mip, int) const
{
    // Slices count only for volumes, where they are part of each level. For other kinds this is
    // the size of a single image.
    return ComputeMipLevelSize3D(GetDataWidth(), GetDataHeight(), GetDimension() == kTexDim3D ? GetSliceCount() : 1,
                                 GetStoredGraphicsFormat(), mip);
}

size_t Texture::GetPixelDataOffset(int mip, int) const
{
    // The levels lie one behind another from the largest on, so a level starts where the chain of
    // those before it ends. With one byte per pixel, level 2 of 64 x 64 starts at 4096 + 1024 =
    // 5120. A negative level is treated as level 0.
    return ComputeMipChainSize(GetDataWidth(), GetDataHeight(), GetDimension() == kTexDim3D ? GetSliceCount() : 1,
                               GetStoredGraphicsFormat(), std::max(mip, 0));
}

// --- Reloading ---

void Texture::ReloadToGfxDevice()
{
    if (!CanReload())
        return;
    // The order matters: unload, let the device finish what it was told, then upload.
    UnloadFromGfxDevice(false);
    WaitForGfxDevice();
    // A load from the file that is still running brings the pixels itself.
    if (!m_AsyncLoad.IsLoading() || m_AsyncLoad.IsDone())
        UploadToGfxDevice();
}

// Unloading and uploading can be asked for separately, so that a caller can do something between
// the two. The force flag concerns unloading only.
void Texture::ReloadAll(bool unload, bool upload, bool force, bool onlySRGBCapable)
{
    ForEachTexture(
        [=](Texture& texture)
        {
            const GraphicsFormat format = texture.GetGraphicsFormat();
            // A format that is its own sRGB counterpart looks the same in either colour space and
            // need not be touched.
            if (onlySRGBCapable && GetLinearFormat(format) == GetSRGBFormat(format))
                return;
            if (unload)
                texture.UnloadFromGfxDevice(force);
            if (upload)
                texture.UploadToGfxDevice();
        });
}

bool Texture::IsPersistentReloadable() const
{
    return IsPersistent() && GetPersistentManager()->IsObjectAvailable(GetInstanceID());
}

bool Texture::ReloadFromPersistentStorage(bool hasData, bool isReadable)
{
    // Pixels that are still in memory can be uploaded again without the file.
    if (hasData || isReadable)
        return false;
    // Reading the object again overwrites the settings with the stored ones, so changes made since
    // loading are carried across.
    const GLTextureSettings settings = m_TextureSettings;
    if (IsPersistent())
        GetPersistentManager()->ReloadFromDisk(*this);
    m_TextureSettings = settings;
    ApplySettings();
    // The answer is true for a texture that is not persistent, too, although nothing was read for
    // it and only its settings were applied.
    return true;
}

// --- Mipmap limits ---

namespace
{
/// Mip levels that the build has left out cannot come back.
int32_t RaiseToStrippedMips(int32_t limit, core::string_ref group)
{
    const PlayerSettings* player = GetPlayerSettingsPtr();
    // With two levels stripped for the group, a limit of 0 becomes 2 and a limit of 3 stays 3. An
    // empty group asks for the textures without one.
    return player && player->mipStripping ? std::max(limit, player->GetNumberOfMipsStrippedForGroup(group)) : limit;
}

bool IsAffected(const Texture& texture, const dynamic_array<core::string>& changedGroups, bool globalChanged)
{
    // Without further levels there is nothing to leave out, so a limit cannot change such a
    // texture.
    if (texture.IgnoreMipmapLimit() || !texture.HasMipMap())
        return false;
    const core::string group = texture.GetMipmapLimitGroupName();
    if (!group.empty() && contains(changedGroups, group))
        return true;
    const auto& groups = s_MipmapLimits.groups;
    // A group that is not in the map follows the global limit, just as in GetMipmapLimitForGroup.
    // A known group has its own number and stays as it is.
    return globalChanged && (group.empty() || groups.find(group) == groups.end());
}

void ApplyMipmapLimitChanges(const dynamic_array<core::string>& changedGroups, bool globalChanged)
{
    dynamic_array<Texture*> reloaded(kMemTempAlloc);
    ForEachTexture(
        [&](Texture& texture)
        {
            if (!IsAffected(texture, changedGroups, globalChanged) || !texture.CanReload())
                return;
            // All textures are unloaded before the wait, so that one wait serves them all.
            texture.UnloadFromGfxDevice(false);
            reloaded.push_back(&texture);
        });
    if (reloaded.empty())
        return;
    WaitForGfxDevice();
    for (Texture* texture : reloaded)
    {
        // Streaming keeps a level of its own for these textures and has to learn the new limit
        // before the upload.
        if (texture->GetDimension() == kTexDim2D && texture->Is<Texture2D>())
            GetTextureStreamingManager().UpdateMipmapLimitLevel(static_cast<Texture2D&>(*texture));
        // A texture whose pixels are on their way from a file is left to that load.
        if (!texture->IsAsyncUploadPending())
            texture->UploadToGfxDevice();
    }
}
} // namespace

void Texture::SetGlobalMipmapLimit(int32_t limit)
{
    // The limit is raised before the comparison, so asking for fewer levels than were stripped
    // changes nothing if the raised limit is already set.
    limit = RaiseToStrippedMips(limit, "");
    if (limit == GetGlobalMipmapLimit())
        return;
    {
        // The lock ends with this block. Reloading asks for the limits again, which takes the same
        // mutex.
        Mutex::AutoLock lock(s_MipmapLimits.mutex);
        s_MipmapLimits.global = limit;
    }
    ApplyMipmapLimitChanges({}, true);
    InvalidateAllSprites();
}

void Texture::SetMipmapLimitSettings(int32_t globalLimit, const dynamic_array<core::string>& groupNames,
                                     const dynamic_array<MipmapLimitSettings>& settings)
{
    // Computed limits are at least 0, so -1 equals none of them and a new group always counts as
    // changed.
    constexpr int32_t kNeverSet = -1;
    // This must be found out before the new global limit is stored below.
    const bool globalChanged = globalLimit != GetGlobalMipmapLimit();
    dynamic_array<core::string> changedGroups(kMemTempAlloc);
    {
        Mutex::AutoLock lock(s_MipmapLimits.mutex);
        s_MipmapLimits.global = globalLimit;
        for (size_t i = 0; i < groupNames.size(); ++i)
        {
            const core::string& name = groupNames[i];
            if (name.empty())
                continue;
            // The two arrays run in parallel. With a global limit of 2, an offset of -1 gives 1,
            // while an override of 1 gives 1 under any global limit. With a global limit of 0, the
            // offset of -1 is held at 0.
            const int32_t base = settings[i].limitBiasMode == kMipmapLimitOverride ? 0 : globalLimit;
            const int32_t limit = RaiseToStrippedMips(std::max(base + settings[i].limitBias, 0), name);
            // An existing entry keeps its value here, which makes the comparison with the old
            // limit possible.
            int32_t& stored = s_MipmapLimits.groups.try_emplace(name, kNeverSet).first->second;
            if (stored != limit)
                changedGroups.push_back(name);
            stored = limit;
        }
    }
    // A changed offset that comes to the same limit ends here and costs no reload.
    if (!globalChanged && changedGroups.empty())
        return;
    ApplyMipmapLimitChanges(changedGroups, globalChanged);
    InvalidateAllSprites();
}

int32_t Texture::GetGlobalMipmapLimit()
{
    Mutex::AutoLock lock(s_MipmapLimits.mutex);
    return s_MipmapLimits.global;
}

int32_t Texture::GetMipmapLimitForGroup(core::string_ref name)
{
    Mutex::AutoLock lock(s_MipmapLimits.mutex);
    const auto group = s_MipmapLimits.groups.find(name);
    // A name that nobody has set a limit for follows the global one.
    return group == s_MipmapLimits.groups.end() ? s_MipmapLimits.global : group->second;
}

void Texture::RemoveMipmapLimitGroup(core::string_ref name)
{
    const core::string removed(name); // which may lie in the map
    {
        Mutex::AutoLock lock(s_MipmapLimits.mutex);
        if (s_MipmapLimits.groups.erase(removed) == 0)
            return;
    }
    // The name is passed as changed because the map no longer knows it. The global limit did not
    // change, so other textures are left alone.
    ApplyMipmapLimitChanges({removed}, false);
    InvalidateAllSprites();
}

void Texture::RemoveMipmapLimitGroupsNotIn(const dynamic_array<core::string>& groupNames)
{
    // The names are gathered first, because RemoveMipmapLimitGroup erases from the very map that
    // is walked here.
    dynamic_array<core::string> removed(kMemTempAlloc);
    for (const auto& [name, limit] : s_MipmapLimits.groups)
        if (!contains(groupNames, name))
            removed.push_back(name);
    for (const core::string& name : removed)
        RemoveMipmapLimitGroup(name);
}

// --- Anisotropic filtering ---

namespace
{
constexpr int32_t kDefaultForcedAniso = 9;
constexpr int32_t kDefaultMaxAniso = 16;
AnisotropicFiltering s_AnisotropicFiltering = kAnisotropicFilteringEnable;
// The lower bound that applies only while anisotropy is forced.
int32_t s_ForcedAniso = kDefaultForcedAniso;
int32_t s_MaxAniso = kDefaultMaxAniso;
} // namespace

void Texture::SetAnisotropicFiltering(AnisotropicFiltering mode, bool force)
{
    // The force flag is for a change of the bounds under the same mode, which this test would
    // miss.
    if (mode == s_AnisotropicFiltering && !force)
        return;
    s_AnisotropicFiltering = mode;
    // By default forcing gives the range 9 to 16, enabling gives 1 to 16, and disabling gives 1 to
    // 1.
    GLTextureSettings::SetAnisoLimits(mode == kAnisotropicFilteringForceEnable ? s_ForcedAniso : 1,
                                      mode == kAnisotropicFilteringDisable ? 1 : s_MaxAniso);
    // The range is worked into the sampler when settings are applied, so existing textures have to
    // apply theirs again.
    ForEachTexture([](Texture& texture) { texture.ApplySettings(); });
}

AnisotropicFiltering Texture::GetAnisotropicFiltering()
{
    return s_AnisotropicFiltering;
}

void Texture::SetGlobalAnisotropicFilteringLimits(int32_t minimum, int32_t maximum)
{
    // Here -1 asks for the default. It is replaced before the comparison, so that asking for
    // defaults already in force does nothing.
    minimum = minimum == -1 ? kDefaultForcedAniso : minimum;
    maximum = maximum == -1 ? kDefaultMaxAniso : maximum;
    if (minimum == s_ForcedAniso && maximum == s_MaxAniso)
        return;
    s_ForcedAniso = minimum;
    s_MaxAniso = maximum;
    SetAnisotropicFiltering(s_AnisotropicFiltering, true);
}

// --- Data in a resource file ---

bool Texture::IsAsyncUploadPending() const
{
    // IsLoading stays true after the load has finished, so both questions are needed to tell a
    // running load from a finished one.
    return m_AsyncLoad.IsLoading() && !m_AsyncLoad.IsDone();
}

bool Texture::StartAsyncUpload(int mipsToDrop)
{
    if (m_StreamData.path.empty() || IsAsyncUploadPending())
        return false;
    // This comes before the load begins. Afterwards it could wipe out a signal that had already
    // been given, and CompleteAsyncUpload would wait for ever.
    m_IsFileRead.store(false, std::memory_order_relaxed);
    m_AsyncLoad = BeginAsyncTextureLoad(*this, mipsToDrop);
    return true;
}

void Texture::SignalAsyncUploadDone(Texture& texture)
{
    // The release pairs with the acquire in CompleteAsyncUpload: whatever was written before the
    // signal is visible to the thread that wakes up.
    texture.m_IsFileRead.store(true, std::memory_order_release);
    texture.m_IsFileRead.notify_all();
}

bool Texture::CompleteAsyncUpload()
{
    // False tells the caller that the pixels do not come from a file.
    if (m_StreamData.path.empty())
        return false;
    RegisterTextureID();
    // There is a path but no load was ever begun, so no pixels can be expected.
    if (!m_AsyncLoad.IsLoading())
    {
        LogErrorObject(GetInstanceID(),
                       "No texture data available. Please mark the texture readable or don't instantiate it.");
        return false;
    }
    GfxDevice* device = GetUncheckedGfxDevice();
    // A finished load needs no waiting, and without a device nobody would carry the load out.
    if (m_AsyncLoad.IsDone() || !device)
        return true;
    // The device's thread starts the reads: it must get to this one before the present thread waits.
    const QualitySettings* settings = GetQualitySettingsPtr();
    const QualitySetting quality = settings ? settings->GetCurrent() : QualitySetting();
    device->CompleteAsyncUpload(m_AsyncLoad.upload,
                                {uint32_t(quality.asyncUploadBufferSize), quality.asyncUploadPersistentBuffer});
    // This returns at once if the signal came earlier. It waits for SignalAsyncUploadDone, not for
    // the device to have finished with the texture.
    m_IsFileRead.wait(false, std::memory_order_acquire);
    return true;
}

void Texture::FillAsyncUploadDescCommon(AsyncTextureLoadData& load, int mipsToDrop)
{
    load.name = GetName();
    // Both IDs start out equal, so the load fills the texture that is there already.
    load.textureID = load.newTextureID = m_TexID;
    // The colons are needed, because the member function of the same name hides the free one.
    load.fallbackFormat = GetColorSpaceFormat(::GetGraphicsFormat(m_ForcedFallbackFormat, false));
    load.dimension = GetDimension();
    load.width = GetDataWidth();
    load.height = GetDataHeight();
    load.mipCount = m_MipCount;
    load.mipmapLimit = GetMipmapLimitSkipCount();
    load.settings = m_TextureSettings;
    load.mipsToDrop = mipsToDrop;
    load.textureToNotify = this;
    // The call comes last, so that a subclass can replace any of the common values.
    FillAsyncUploadDesc(load);
}

// --- The device's texture ---

namespace
{
bool Decrunch(const TextureCreateRequest& request, TextureUploadDesc& desc)
{
    // A copy, since the request is constant and unpacking may turn the format into that of the
    // unpacked data.
    GraphicsFormat format = request.format;
    if (!request.data)
        return false;
    desc.unpacked.reset(DecompressCrunch(request.data, desc.dataSize, format, request.mipCount, request.width,
                                         request.height, 1, kMemTexture, 0));
    if (!desc.unpacked)
    {
        LogError("Failed to decompress Crunch texture data (size %dx%d format %d mips %d)", request.width,
                 request.height, request.format, request.mipCount);
        return false;
    }
    // The pixels belong to desc.unpacked and live as long as the description does.
    desc.data = desc.unpacked.get();
    // Whether the texture is sRGB is still decided by the request, not by the unpacked format.
    desc.format = GetLinearOrSRGBFormat(format, IsSRGBFormat(request.format));
    // The flag was meant for the data of the request. The unpacked pixels have an owner already
    // and would be freed twice.
    desc.flags &= ~kUploadTakeOverData;
    return true;
}

/// A pixel of a colour that nobody overlooks.
void UseDummy(const TextureCreateRequest& request, TextureUploadDesc& desc)
{
    // It is static because the description points to it after this function has returned.
    static constexpr uint8_t kTexel[] = {255, 128, 128, 255};
    const core::string name = request.name && *request.name ? core::Format("'%s'", request.name)
                                                            : core::Format("with ID %d and", request.textureID);
    const uint32_t largest = GetGraphicsCaps().m_MaxTextureSize;
    LogWarning("Texture %s with size %dx%d was too large for graphics device maximum supported texture size (%dx%d). "
               "Falling back to a dummy texture. Generate mip maps to provide lower size fallback.",
               name.c_str(), request.width, request.height, largest, largest);
    desc.data = kTexel;
    desc.dataSize = sizeof(kTexel);
    // The size, level count and format must all match the single texel, whatever the request said.
    desc.width = desc.height = desc.mipCount = 1;
    desc.format = kFormatARGB8_UNorm;
}

bool BuildUploadDesc(const TextureCreateRequest& request, TextureUploadDesc& desc)
{
    desc.data = request.data;
    desc.dataSize = request.dataSize;
    desc.dimension = request.dimension;
    desc.format = request.format;
    desc.flags = request.flags;
    // Unpacking comes first, as the format and data size used below are those of the unpacked
    // pixels.
    if (request.crunchKind == kTextureCrunched && !Decrunch(request, desc))
        return false;

    TextureUploadSizes sizes;
    // A limit of 2 with an offset of 1 drops one more level. The upper bound keeps the last level:
    // a texture with a single level drops none.
    const int mipsToDrop = std::clamp(request.mipmapLimit - request.mipOffset, 0, std::max(request.mipCount - 1, 0));
    // This fails when no level fits the device. The dummy then counts as success, so the texture
    // is still created.
    if (!CalculateTextureUploadLevels(request.dimension, desc.format, mipsToDrop, request.mipCount, request.width,
                                      request.height, sizes))
    {
        UseDummy(request, desc);
        return true;
    }
    // The data starts with the levels that are skipped, so they must be there too: 64 x 64 with
    // one byte per pixel and one level dropped needs 4096 + 1365 bytes.
    if (desc.data && desc.dataSize < sizes.skippedSize + sizes.uploadSize)
    {
        LogError("Texture '%s' has less data than its size, format and mip levels ask for.", request.name);
        return false;
    }
    desc.width = sizes.width;
    desc.height = sizes.height;
    // The first level can lie beyond the dropped ones if those after them are still too large for
    // the device.
    desc.mipCount = request.mipCount - sizes.firstMip;
    // A request without data keeps its null pointer and creates a texture of the same size with no
    // pixels given.
    if (desc.data)
    {
        desc.data = static_cast<const char*>(desc.data) + sizes.skippedSize;
        desc.dataSize = sizes.uploadSize;
    }
    return true;
}
} // namespace

bool Texture::UploadFromRequest(GfxDevice& device, const TextureCreateRequest& request)
{
    // Unpacked pixels are freed with this description when the function returns.
    TextureUploadDesc desc;
    if (!BuildUploadDesc(request, desc))
        return false;
    device.UploadTexture2D(request.textureID, desc.dimension, desc.data, desc.dataSize, desc.width, desc.height,
                           desc.format, desc.mipCount, desc.flags);
    return true;
}

uint64_t Texture::CreateFromRequest(const TextureCreateRequest& request, std::unique_ptr<TextureUploadDesc>& desc)
{
    // The caller receives the description and has to keep it while the device reads from it, as it
    // may own the unpacked pixels. It is set even when the result is 0 for failure.
    desc = std::make_unique<TextureUploadDesc>();
    return BuildUploadDesc(request, *desc) ? GetRealGfxDevice()->UploadTextureWithDesc(request.textureID, *desc, 0) : 0;
}

bool Texture::MapForWrite(GfxDevice& device, uint64_t earlyTexture, uint64_t& target)
{
    // The target is filled in by the device; a result of 0 becomes false.
    return device.GetNativeTextureData(earlyTexture, 0, &target) != 0;
}
