#include "Runtime/Graphics/Texture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Files/AsyncTextureLoad.h"
#include "Runtime/GfxDevice/TextureUpload.h"
#include "Runtime/Graphics/TextureCreateRequest.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>

REGISTER_ABSTRACT_CLASS(Texture, "Core")

namespace
{
int32_t s_GlobalMipmapLimit = 0;
core::hash_map<core::string, int32_t> s_MipmapLimitGroups(kMemTexture);
AnisotropicFiltering s_AnisotropicFiltering = kAnisotropicFilteringEnable;
core::hash_map<uint32_t, Texture*> s_TextureIDRegistry(kMemTexture);
} // namespace

void Texture::RegisterTextureID(TextureID id)
{
    m_TexID = id;
    s_TextureIDRegistry[id] = this;
}

void Texture::MainThreadCleanup()
{
    if (const AsyncTextureLoadHandle load = {.upload = m_UploadHandle}; load.IsLoading() && !load.IsDone())
        DeleteTextureAfterAsyncLoad(m_TexID, load);
    m_UploadHandle = {};
    s_TextureIDRegistry.erase(m_TexID);
    m_TexID = kNoTextureID;
    NamedObject::MainThreadCleanup();
}

Texture* Texture::FindTextureByID(TextureID id)
{
    const auto texture = s_TextureIDRegistry.find(id);
    return texture == s_TextureIDRegistry.end() ? nullptr : texture->second;
}

bool Texture::StartAsyncUpload(int mipsToDrop, bool notify)
{
    if (const AsyncTextureLoadHandle load = {.upload = m_UploadHandle}; load.IsLoading() && !load.IsDone())
        return false;
    m_UploadHandle = BeginAsyncTextureLoad(*this, mipsToDrop, notify).upload;
    return true;
}

void Texture::FillAsyncUploadDescCommon(AsyncTextureLoadData& load, int mipsToDrop, bool notify)
{
    load.name = GetName();
    load.textureID = load.newTextureID = m_TexID;
    load.dimension = GetDimension();
    load.width = GetDataWidth();
    load.height = GetDataHeight();
    load.mipsToDrop = mipsToDrop;
    load.textureToNotify = notify ? this : nullptr;
    FillAsyncUploadDesc(load);
}

static bool BuildUploadDesc(const TextureCreateRequest& request, TextureUploadDesc& desc)
{
    TextureUploadSizes sizes;
    const int mipsToDrop = std::max(request.mipmapLimit - request.mipOffset, 0);
    if (!CalculateTextureUploadLevels(request.dimension, request.format, mipsToDrop, request.mipCount, request.width,
                                      request.height, sizes) ||
        request.dataSize < sizes.skippedSize + sizes.uploadSize)
        return false;
    desc = {static_cast<const char*>(request.data) + sizes.skippedSize,
            sizes.uploadSize,
            request.dimension,
            sizes.width,
            sizes.height,
            request.mipCount - sizes.firstMip,
            request.format,
            request.flags};
    return true;
}

bool Texture::UploadFromRequest(GfxDevice& device, const TextureCreateRequest& request)
{
    TextureUploadDesc desc;
    if (!BuildUploadDesc(request, desc))
        return false;
    device.UploadTexture2D(request.textureID, desc.dimension, desc.data, desc.dataSize, desc.width, desc.height,
                           desc.format, desc.mipCount, desc.flags);
    return true;
}

uint64_t Texture::CreateFromRequest(const TextureCreateRequest& request, std::unique_ptr<TextureUploadDesc>& desc)
{
    desc = std::make_unique<TextureUploadDesc>();
    return BuildUploadDesc(request, *desc) ? GetRealGfxDevice()->UploadTextureWithDesc(request.textureID, *desc, 0) : 0;
}

bool Texture::MapForWrite(GfxDevice& device, uint64_t earlyTexture, uint64_t& target)
{
    return device.GetNativeTextureData(earlyTexture, 0, &target) != 0;
}

void Texture::SetMipmapLimitSettings(int32_t globalLimit, const dynamic_array<core::string>& groupNames,
                                     const dynamic_array<MipmapLimitSettings>& settings)
{
    const PlayerSettings* player = GetPlayerSettingsPtr();
    s_GlobalMipmapLimit = globalLimit;
    for (size_t i = 0; i < groupNames.size(); ++i)
    {
        const core::string& name = groupNames[i];
        if (name.empty())
            continue;
        const int32_t base = settings[i].limitBiasMode == kMipmapLimitOverride ? 0 : globalLimit;
        const int32_t stripped = player && player->mipStripping ? player->GetNumberOfMipsStrippedForGroup(name) : 0;
        s_MipmapLimitGroups[name] = std::max({base + settings[i].limitBias, stripped, 0});
    }
}

int32_t Texture::GetGlobalMipmapLimit()
{
    return s_GlobalMipmapLimit;
}

int32_t Texture::GetMipmapLimitForGroup(core::string_ref name)
{
    const auto group = s_MipmapLimitGroups.find(name);
    return group == s_MipmapLimitGroups.end() ? s_GlobalMipmapLimit : group->second;
}

void Texture::RemoveMipmapLimitGroupsNotIn(const dynamic_array<core::string>& groupNames)
{
    for (auto group = s_MipmapLimitGroups.begin(); group != s_MipmapLimitGroups.end();)
        if (std::find(groupNames.begin(), groupNames.end(), group->first) == groupNames.end())
            group = s_MipmapLimitGroups.erase(group);
        else
            ++group;
}

void Texture::SetAnisotropicFiltering(AnisotropicFiltering mode)
{
    s_AnisotropicFiltering = mode;
}

AnisotropicFiltering Texture::GetAnisotropicFiltering()
{
    return s_AnisotropicFiltering;
}
