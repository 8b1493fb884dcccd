/*
 * Keeps the baked lightmaps of scenes and offers them to frames as a block of texture IDs and
 * settings that others can hold on to. The lightmap list is the source: methods that change it
 * call UpdateLightmapData, which fills the block anew. All changes to the block go through
 * GetWritableData, which first makes a copy if somebody else holds it, so a running frame keeps
 * what it got. Scene ranges tell which stretch of the list belongs to which scene, and must change
 * together with it. The Transfer methods at the end also read older files.
 */
#include "Runtime/Lighting/LightmapSettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureDecodeValues.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <utility>

REGISTER_NATIVE_CLASS(LightmapSettings, "Core")

LightmapSettings::LightmapSettings(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_Data(NewWithLabel<LightmapSettingsData>(kMemDefault, kMemDefault))
{
    // The same values that UpdateLightmapData takes when there is no first lightmap.
    m_Data->decodeValues = GetTextureDecodeValues(0, 0);
}

void LightmapSettings::Reset()
{
    Super::Reset();
    GetWritableData().gi = {};
}

void LightmapSettings::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // Files hold references to textures, not their IDs, so the block has to be filled once loading
    // is done.
    UpdateLightmapData();
}

// --- What frames see ---

LightmapSettingsData& LightmapSettings::GetWritableData()
{
    // The copy is made before the old block loses this reference. Don't keep the result: after the
    // next GetSharedData, writing to it would change what a frame sees.
    if (!m_Data->IsOnlyReference())
        std::exchange(m_Data, NewWithLabel<LightmapSettingsData>(kMemDefault, *m_Data, kMemDefault))->Release();
    return *m_Data;
}

TextureID GetTextureIDOrBlack(const Texture2D* texture)
{
    return texture ? texture->GetTextureID() : GetBuiltinBlackTextureID();
}

// Fills in whatever follows from the lightmap list. Mode, real-time lightmaps and global
// illumination settings stay as they are.
void LightmapSettings::UpdateLightmapData()
{
    LightmapSettingsData& data = GetWritableData();
    data.lightmaps.clear_dealloc();
    data.lightmaps.reserve(m_Lightmaps.size());
    data.hasShadowMask = false;
    for (const LightmapData& lightmap : m_Lightmaps)
    {
        const Texture2D* const shadowMask = lightmap.m_ShadowMask;
        data.hasShadowMask |= shadowMask != nullptr;
        // Adds an entry even if textures are missing, with black in their place, since renderers
        // find their lightmap by its position.
        data.lightmaps.push_back({GetTextureIDOrBlack(lightmap.m_Lightmap), GetTextureIDOrBlack(lightmap.m_DirLightmap),
                                  GetTextureIDOrBlack(shadowMask)});
    }
    // There is one set of decode values for all lightmaps, taken from the first, so the others
    // need the same usage mode and color space.
    const Texture2D* const first = m_Lightmaps.empty() ? nullptr : static_cast<Texture2D*>(m_Lightmaps[0].m_Lightmap);
    data.decodeValues = first ? GetTextureDecodeValues(first->GetUsageMode(), first->GetActiveTextureColorSpace())
                              : GetTextureDecodeValues(0, 0);
    GetTextureStreamingManager().LightmapsChanged();
}

static bool IsDestroyed(const LightmapTextureIDs& lightmap)
{
    return IsFreedTextureID(lightmap.color) || IsFreedTextureID(lightmap.directional) ||
           IsFreedTextureID(lightmap.shadowMask);
}

SharedObjectRef<const LightmapSettingsData> LightmapSettings::GetSharedData()
{
    const uint32_t count = GetDestroyedTextureCount();
    // Looks through the lightmaps only if the number of destroyed textures has changed since the
    // last call. The exchange must stand first, so that the new number is remembered even if no
    // lightmap was hit; otherwise each later frame would search again.
    if (std::exchange(m_DestroyedTextureCount, count) != count && std::ranges::any_of(m_Data->lightmaps, &IsDestroyed))
        UpdateLightmapData();
    return SharedObjectRef<const LightmapSettingsData>(m_Data);
}

void LightmapSettings::SetLightmapsMode(int32_t mode)
{
    GetWritableData().mode = mode;
}

void LightmapSettings::SetLightmapsModeChecked(int32_t mode, ScriptingExceptionPtr* exception)
{
    // A wrong value leaves the mode alone and sets the exception, which isn't touched otherwise.
    // SetLightmapsMode itself takes any number.
    if (mode == kLightmapsNonDirectional || mode == kLightmapsDirectional)
        SetLightmapsMode(mode);
    else
        *exception = CreateArgumentException("Invalid value for lightmaps mode");
}

void LightmapSettings::SetRealtimeLightmapTextures(const dynamic_array<LightmapTextureIDs>& lightmaps)
{
    GetWritableData().realtimeLightmaps = lightmaps;
}

// --- Lightmaps, and whose they are ---

void LightmapSettings::SetLightmaps(const dynamic_array<LightmapData>& lightmaps)
{
    m_Lightmaps = lightmaps;
    // The ranges describe the old list. Until AssignAllToScene is called, the new lightmaps belong
    // to no scene.
    m_SceneRanges.clear_dealloc();
    UpdateLightmapData();
    ReportObjectChanged(this);
}

void LightmapSettings::AssignAllToScene(int32_t sceneHandle)
{
    m_EnlightenSceneMapping.InitSceneRanges(sceneHandle);
    // One range replaces all earlier ones: three lightmaps and scene 7 give {7, 0, 3}. Without
    // lightmaps no range is made, as ranges are never empty.
    if (!m_Lightmaps.empty())
        m_SceneRanges = {{sceneHandle, 0, int32_t(m_Lightmaps.size())}};
}

bool LightmapSettings::AppendLightmaps(int32_t sceneHandle, const dynamic_array<LightmapData>& lightmaps)
{
    const int32_t count = int32_t(lightmaps.size());
    // Success, but without a range, so RemoveLightmapsOfScene won't find the scene on account of
    // this call.
    if (count == 0)
        return true;
    // Checked before anything changes, so a refusal leaves the list whole. With 65530 present, 3
    // more fit and 4 don't.
    if (m_Lightmaps.size() + lightmaps.size() > size_t(kMostLightmaps))
    {
        LogError("Can't append %i lightmaps, since that would exceed the %i lightmaps limit. ", count, kMostLightmaps);
        return false;
    }
    // Must come before the insertion, because the range starts at the old size. Adding at the end
    // keeps ranges in the order of the list, which removal relies on.
    m_SceneRanges.push_back({sceneHandle, int32_t(m_Lightmaps.size()), count});
    m_Lightmaps.insert(m_Lightmaps.end(), lightmaps.begin(), lightmaps.end());
    UpdateLightmapData();
    ReportObjectChanged(this);
    return true;
}

bool LightmapSettings::RemoveLightmapsOfScene(int32_t sceneHandle, LightmapIndexShift& shift)
{
    shift = {};
    const auto found = std::ranges::find(m_SceneRanges, sceneHandle, &SceneDataRange::sceneHandle);
    if (found == m_SceneRanges.end())
        return false;
    // A copy, since erasing below moves later ranges into this place.
    const SceneDataRange gone = *found;
    // With ranges at 0 (3 lightmaps), 3 (2) and 5 (4), removing the second gives {5, -2}: the last
    // range now starts at 3, and a renderer's number 6 has to become 4.
    shift = {uint32_t(gone.first + gone.count), -gone.count};
    for (SceneDataRange* later = m_SceneRanges.erase(found); later != m_SceneRanges.end(); ++later)
        later->first -= gone.count;
    m_Lightmaps.erase(m_Lightmaps.begin() + gone.first, m_Lightmaps.begin() + gone.first + gone.count);
    UpdateLightmapData();
    ReportObjectChanged(this);
    return true;
}

void LightmapSettings::GiveSceneTo(int32_t sceneHandle, int32_t newSceneHandle)
{
    // Takes in all ranges of the scene, unlike removal, which stops at the first. No lightmap
    // moves, so the block needs no update.
    for (SceneDataRange& range : m_SceneRanges)
        if (range.sceneHandle == sceneHandle)
            range.sceneHandle = newSceneHandle;
    m_EnlightenSceneMapping.GiveSceneTo(sceneHandle, newSceneHandle);
}

void LightmapSettings::CopyFrom(const LightmapSettings& other)
{
    // Has to be asked before the lists are overwritten below.
    if (m_Lightmaps.empty() && m_EnlightenSceneMapping.IsEmpty()) // else they have a mode of their own
        SetLightmapsMode(other.GetLightmapsMode());
    m_Lightmaps = other.m_Lightmaps;
    m_SceneRanges = other.m_SceneRanges;
    m_EnlightenSceneMapping = other.m_EnlightenSceneMapping;
    // Makes the texture IDs anew from the list; the real-time ones aren't in that list and are
    // copied separately.
    UpdateLightmapData();
    SetRealtimeLightmapTextures(other.m_Data->realtimeLightmaps);
}

// --- Probes and settings ---

LightProbes* LightmapSettings::GetLightProbes() const
{
    return m_LightProbes;
}

void LightmapSettings::SetLightProbes(LightProbes* probes)
{
    m_LightProbes = probes;
    ReportObjectChanged(this);
}

LightingSettings* LightmapSettings::GetLightingSettingsOrDefault() const
{
    LightingSettings* const own = m_LightingSettings;
    return own ? own : LightingSettings::GetDefault();
}

SharedObjectRef<const LightmapSettingsData> GetLightmapSettingsData()
{
    if (LightmapSettings* settings = GetLightmapSettingsIfExists())
        return settings->GetSharedData();
    // A new block already has one reference, which Adopt takes over. The constructor used in
    // GetSharedData adds one instead, as the settings keep their own.
    return Adopt<const LightmapSettingsData>(NewWithLabel<LightmapSettingsData>(kMemDefault, kMemDefault));
}

const LightingSettings* GetLightingSettings()
{
    const LightmapSettings* const settings = GetLightmapSettingsIfExists();
    return settings ? settings->GetLightingSettingsOrDefault() : LightingSettings::GetDefault();
}

Vector4f GetRealtimeLightmapDecodeValues()
{
    constexpr float kGammaExponent = 1 / 2.2F, kRange = 5;
    GlobalIlluminationInterface* const illumination = GetGlobalIlluminationInterface();
    // The first number scales and the second is an exponent. RGB9e5 can hold values above 1 by
    // itself, so its scale is 1; other formats, or no illumination module, get 5.
    return {illumination && illumination->IsIrradianceFormatRGB9e5() ? 1 : kRange,
            GetActiveColorSpace() == kGammaColorSpace ? kGammaExponent : 1, 0, 0};
}

// --- Files of all versions ---

template <class TransferFunction>
void LightmapData::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(m_Lightmap, "m_Lightmap");
    transfer.Transfer(m_DirLightmap, "m_DirLightmap");
    // Version 1 had this texture under another name, so it is read into the same member.
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
        transfer.Transfer(m_DirLightmap, "m_IndirectLightmap");
    transfer.Transfer(m_ShadowMask, "m_ShadowMask");
}

template <class TransferFunction>
void GISettings::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(m_BounceScale, "m_BounceScale");
    transfer.Transfer(m_IndirectOutputScale, "m_IndirectOutputScale");
    transfer.Transfer(m_AlbedoBoost, "m_AlbedoBoost");
    transfer.Transfer(m_EnvironmentLightingMode, "m_EnvironmentLightingMode");
    transfer.Transfer(m_EnableBakedLightmaps, "m_EnableBakedLightmaps");
    transfer.Transfer(m_EnableRealtimeLightmaps, "m_EnableRealtimeLightmaps");
    transfer.Align();
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
    {
        bool isRealtime = true;
        transfer.Transfer(isRealtime, "m_DynamicEnv");
        // The old flag turns round: true becomes mode 0, false becomes mode 1.
        m_EnvironmentLightingMode = isRealtime ? 0 : 1;
    }
}

template <class TransferFunction>
void LightmapSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(12);
    LightmapSettingsData& data =
        TransferFunction::kIsReading || TransferFunction::kIsRemapping ? GetWritableData() : *m_Data;
    // Scene ranges aren't stored; they come from AssignAllToScene or AppendLightmaps while
    // running.
    transfer.Transfer(m_EnlightenSceneMapping, "m_EnlightenSceneMapping");
    transfer.Transfer(m_LightProbes, "m_LightProbes");
    transfer.Transfer(m_Lightmaps, "m_Lightmaps");
    transfer.Transfer(data.mode, "m_LightmapsMode");
    transfer.Align();
    transfer.Transfer(data.gi, "m_GISettings");
    transfer.Align();
    transfer.Transfer(m_LightingSettings, "m_LightingSettings");

    const auto isOld = [&transfer](int32_t version)
    { return TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(version); };
    // Up to version 3 the mode becomes directional whatever the file says; from 4 to 8 only larger
    // numbers do. It must follow the reading of the mode, which would otherwise overwrite it.
    if (isOld(3) || (isOld(8) && data.mode > kLightmapsDirectional))
        data.mode = kLightmapsDirectional;
    // Version 1 files get baked lightmaps switched on and real-time ones off, after the settings
    // record has been read.
    if (isOld(1))
    {
        data.gi.m_EnableBakedLightmaps = true;
        data.gi.m_EnableRealtimeLightmaps = false;
    }
}
IMPLEMENT_OBJECT_TRANSFER(LightmapSettings)
