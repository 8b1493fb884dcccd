/*
 * Holds the list of quality levels and the number of the current one, and hands the current
 * level's values to textures, LOD groups, texture streaming, the window and the graphics device.
 * After loading, the user's saved preference takes precedence over the project's level. Setters
 * write into the current level and then go through Changed, which validates, reports and applies
 * as far as asked. Sample count and vertical sync have their own apply steps, which ApplySettings
 * runs only when it can compare with a previous level. A group's index in the list of names is
 * also its index in each level's mipmap limits.
 */
#include "Runtime/Player/Settings/QualitySettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(QualitySettings, "Core", {.initialize = &QualitySettings::InitializeClass})

static constexpr char kLevelPreference[] = "QuarnGraphicsQuality";

// Lets levels stored with the field name "textureQuality" load into globalTextureMipmapLimit.
void QualitySettings::InitializeClass()
{
    RegisterAllowNameConversion(QualitySetting::GetTypeString(), "textureQuality", "globalTextureMipmapLimit");
}

template <class TransferFunction>
void QualitySettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(5);
    transfer.Transfer(m_CurrentQuality, "m_CurrentQuality");
    transfer.Transfer(m_QualitySettings, "m_QualitySettings");
    transfer.Transfer(m_TextureMipmapLimitGroupNames, "m_TextureMipmapLimitGroupNames");

    constexpr int32_t kLevelCount = QualitySetting::kDefaultLevelCount;
    // The blocks below build on each other: data up to version 3 passes through this one and the
    // next, which then replaces the whole list.
    if (transfer.IsVersionSmallerOrEqual(4))
    {
        // The levels had no names, and each platform had a default of its own.
        m_CurrentQuality = 3;
        // The 3 assigned before stands if the data has no such field.
        transfer.Transfer(m_CurrentQuality, "m_DefaultStandaloneQuality");
        // Names are given by position, which makes sense only if the list still has the six
        // built-in levels.
        if (m_QualitySettings.size() == kLevelCount)
            for (int32_t i = 0; i < kLevelCount; ++i)
                m_QualitySettings[i].name = QualitySetting::MakeDefaultLevel(i).name;
    }
    if (transfer.IsVersionSmallerOrEqual(3))
    {
        // There were always six levels, each a field.
        constexpr const char* kFields[kLevelCount] = {"Fastest", "Fast", "Simple", "Good", "Beautiful", "Fantastic"};
        m_QualitySettings.clear();
        for (int32_t i = 0; i < kLevelCount; ++i)
        {
            // Each level starts from its own defaults, so fields that the old data lacks get
            // values that suit the level. The reference stays valid because nothing is appended
            // until the next round.
            QualitySetting& level = m_QualitySettings.emplace_back(QualitySetting::MakeDefaultLevel(i));
            transfer.Transfer(level, kFields[i]);
            if (transfer.IsVersionSmallerOrEqual(2))
                level.shadowProjection = 0;
        }
    }
    transfer.Transfer(m_StrippedMaximumLODLevel, "m_StrippedMaximumLODLevel");
}
IMPLEMENT_OBJECT_TRANSFER(QualitySettings)

void QualitySettings::AwakeFromLoad(AwakeFromLoadMode)
{
    Texture::RemoveMipmapLimitGroupsNotIn(m_TextureMipmapLimitGroupNames);
    // The preference is what SetQualityLevel saved in an earlier run; without one, the stored
    // level stays. The number may come from a different list of levels, so it has to be fitted to
    // the present one.
    m_CurrentQuality = GetNearestLevel(PlayerPrefs::GetInt(kLevelPreference, m_CurrentQuality));
    ApplySettings();
}

// Order matters: the list is filled first, since the current level must exist, and the current
// number is fitted last, against the final list. An empty list gets one "High" level.
void QualitySettings::CheckConsistency()
{
    constexpr int32_t kHigh = 3;
    if (m_QualitySettings.empty())
        m_QualitySettings.push_back(QualitySetting::MakeDefaultLevel(kHigh));
    for (QualitySetting& level : m_QualitySettings)
    {
        level.CheckConsistency();
        // Lookups find a group by its name and use that index here without a further check, so the
        // two lists must have equal length.
        level.textureMipmapLimitSettings.resize(m_TextureMipmapLimitGroupNames.size());
    }
    m_CurrentQuality = GetNearestLevel(m_CurrentQuality);
}

// Restores the six built-in levels and selects the last, "Ultra". Nothing is applied here.
void QualitySettings::Reset()
{
    m_QualitySettings.clear();
    for (int32_t i = 0; i < QualitySetting::kDefaultLevelCount; ++i)
        m_QualitySettings.push_back(QualitySetting::MakeDefaultLevel(i));
    m_CurrentQuality = QualitySetting::kDefaultLevelCount - 1;
}

// A name's position in the result is the number of its level.
dynamic_array<core::string> QualitySettings::GetNames() const
{
    dynamic_array<core::string> names;
    for (const QualitySetting& level : m_QualitySettings)
        names.push_back(level.name);
    return names;
}

int32_t QualitySettings::GetRenderPipelineAssetAt(int32_t level) const
{
    // The cast turns a negative level into a huge number, so one comparison rejects both ends. An
    // invalid level gives 0.
    return size_t(level) < m_QualitySettings.size() ? m_QualitySettings[level].customRenderPipeline.GetInstanceID() : 0;
}

// Saves and applies the level even if it is already the current one; observers and scripts hear
// only of a real change. Scripts are called last, when the new level's values are already in
// place.
void QualitySettings::SetQualityLevel(int32_t level, bool applyExpensiveChanges)
{
    const int32_t previous = m_CurrentQuality;
    m_CurrentQuality = GetNearestLevel(level);
    if (m_CurrentQuality != previous && s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(this);
    PlayerPrefs::SetInt(kLevelPreference, m_CurrentQuality);
    ApplySettings(previous, applyExpensiveChanges);

    if (m_CurrentQuality == previous || !GetMonoManager())
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().QualitySettings_OnActiveQualityLevelChanged);
    invocation.AddInt(previous);
    invocation.AddInt(m_CurrentQuality);
    invocation.InvokeChecked();
}

void QualitySettings::ApplySettings(int32_t previousLevel, bool applyExpensiveChanges)
{
    const QualitySetting& level = GetCurrent();
    Texture::SetAnisotropicFiltering(AnisotropicFiltering(level.anisotropicTextures));
    Texture::SetMipmapLimitSettings(level.globalTextureMipmapLimit, m_TextureMipmapLimitGroupNames,
                                    level.textureMipmapLimitSettings);
    if (LODGroupManager* groups = GetLODGroupManagerPtr())
    {
        groups->lodBias = level.lodBias;
        // The higher limit wins: with a level's limit of 0 and a stripped limit of 2, LOD groups
        // use 2.
        groups->maximumLODLevel = std::max(level.maximumLODLevel, m_StrippedMaximumLODLevel);
        groups->SetEnableLODCrossFade(level.enableLODCrossFade);
    }
    TextureStreamingManager& streaming = GetTextureStreamingManager();
    streaming.SetActive(level.streamingMipmapsActive);
    streaming.SetMemoryBudget(level.streamingMipmapsMemoryBudget);
    streaming.SetRenderersPerFrame(level.streamingMipmapsRenderersPerFrame);

    // This also guards the index below, as kNoPreviousLevel is no position in the list. Only
    // values that differ cause work: between the built-in levels 4 and 5, both with 2 samples and
    // a sync count of 1, neither step runs.
    if (!applyExpensiveChanges || previousLevel == kNoPreviousLevel)
        return;
    const QualitySetting& previous = m_QualitySettings[previousLevel];
    if (previous.antiAliasing != level.antiAliasing)
        ApplyAntiAliasing();
    if (previous.vSyncCount != level.vSyncCount)
        ApplyVSyncCount();
}

void QualitySettings::ApplyVSyncCount()
{
    // The limit of the device is applied to the value passed on, not to the stored one. A stored
    // count of 4 on a device with a maximum of 2 sets an interval of 2 and stays 4 in the level.
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->SetSwapInterval(std::clamp(GetCurrent().vSyncCount, 0, GetGraphicsCaps().m_MaxVSyncCount));
}

/// The window and headsets have surfaces with as many samples.
void QualitySettings::ApplyAntiAliasing()
{
    if (ScreenManager* screen = GetScreenManagerPtr())
        screen->ReapplyResolution();
    if (VRDeviceInterface* vrDevice = GetVRDeviceInterface())
        vrDevice->MarkEyeTexturesDirty();
}

// Validation comes first, so that observers and ApplySettings see repaired values. With kStore the
// value is only reported, with kValidate it is checked as well, and kApply does all three.
void QualitySettings::Changed(Consequence consequence, bool report)
{
    if (consequence != kStore)
        CheckConsistency();
    if (report && s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(this);
    if (consequence == kApply)
        ApplySettings();
}

// Takes both values at once, so that changing the pair costs one validation, one report and one
// apply.
void QualitySettings::SetLODSettings(float lodBias, int32_t maximumLODLevel, bool reportChange)
{
    QualitySetting& level = GetCurrentForChange();
    if (level.lodBias == lodBias && level.maximumLODLevel == maximumLODLevel)
        return;
    level.lodBias = lodBias;
    level.maximumLODLevel = maximumLODLevel;
    Changed(kApply, reportChange);
}

void QualitySettings::SetAntiAliasing(int32_t sampleCount)
{
    const int32_t previous = GetCurrent().antiAliasing;
    Set(&QualitySetting::antiAliasing, sampleCount, kValidate);
    // Compares after validation: with 2 samples set, a request for 3 is rounded down to 2 and the
    // surfaces are left as they are.
    if (GetCurrent().antiAliasing != previous)
        ApplyAntiAliasing();
}

// With force, the interval goes to the device again even if the stored count is the same.
void QualitySettings::SetVSyncCount(int32_t count, bool force)
{
    if (!force && GetCurrent().vSyncCount == count)
        return;
    GetCurrentForChange().vSyncCount = count;
    Changed(kValidate);
    // Changed with kValidate does not reach the device, so that is done here, after the count was
    // brought into its range of 0 to 4.
    ApplyVSyncCount();
}

// Returns the first exact match, or -1. The index serves for the names and for every level's
// mipmap limits.
int32_t QualitySettings::FindMipmapLimitGroup(core::string_ref name) const
{
    for (size_t i = 0; i < m_TextureMipmapLimitGroupNames.size(); ++i)
        if (m_TextureMipmapLimitGroupNames[i] == name)
            return i;
    return -1;
}

// An empty name stands for textures without a group, so it never counts as one.
bool QualitySettings::HasMipmapLimitGroup(core::string_ref name) const
{
    return !name.empty() && FindMipmapLimitGroup(name) >= 0;
}

int32_t QualitySettings::GetEffectiveGlobalTextureMipmapLimit() const
{
    const int32_t limit = GetCurrent().globalTextureMipmapLimit;
    const PlayerSettings& player = GetPlayerSettings();
    // Mipmaps that the build left out cannot be used, so the limit is at least their number: a
    // limit of 1 with 2 stripped gives 2.
    return player.mipStripping ? std::max(limit, player.GetNumberOfMipsStrippedForGroup("")) : limit;
}

// Changes the group's entry in the current level only. Returns false for an unknown group, and
// true even if the settings were already the same.
bool QualitySettings::SetTextureMipmapLimitSettings(core::string_ref groupName, const MipmapLimitSettings& settings)
{
    const int32_t group = FindMipmapLimitGroup(groupName);
    if (group < 0)
        return false;
    MipmapLimitSettings& stored = GetCurrentForChange().textureMipmapLimitSettings[group];
    if (stored != settings)
    {
        stored = settings;
        Changed(kApply);
    }
    return true;
}

bool QualitySettings::GetTextureMipmapLimitSettings(core::string_ref groupName, MipmapLimitSettings& settings) const
{
    const int32_t group = FindMipmapLimitGroup(groupName);
    // An unknown group sets both fields to -1 besides returning false.
    settings = group < 0 ? MipmapLimitSettings{-1, -1} : GetCurrent().textureMipmapLimitSettings[group];
    if (group < 0)
        return false;

    const PlayerSettings& player = GetPlayerSettings();
    if (player.mipStripping)
    {
        const int32_t stripped = player.GetNumberOfMipsStrippedForGroup(groupName);
        const int32_t base =
            settings.limitBiasMode == kMipmapLimitOverride ? 0 : GetEffectiveGlobalTextureMipmapLimit();
        // Raises the copy's bias until the total covers the stripped mipmaps; the stored entry
        // does not change. An offset counts from the global limit: with 3 stripped, a global limit
        // of 1 and a bias of 0, the bias becomes 2. An override counts from 0, so it would become
        // 3.
        settings.limitBias = std::max(settings.limitBias, stripped - base);
    }
    return true;
}
