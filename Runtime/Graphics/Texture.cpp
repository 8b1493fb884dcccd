#include "Runtime/Graphics/Texture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/HashMap.h"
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
    s_TextureIDRegistry.erase(m_TexID);
    m_TexID = kNoTextureID;
    NamedObject::MainThreadCleanup();
}

Texture* Texture::FindTextureByID(TextureID id)
{
    const auto texture = s_TextureIDRegistry.find(id);
    return texture == s_TextureIDRegistry.end() ? nullptr : texture->second;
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
