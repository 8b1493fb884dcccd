/*
 * Binds the script API's quality calls to the native settings. Property getters read a field of
 * the present level anew on each call. Property setters go through QualitySettings methods, so a
 * value from a script gets the same clamping and consequences as one from native code. The calls
 * for color space and queued frames go to the player settings or the graphics device instead.
 * Nothing is cached here, and apart from the call that returns the pointer itself, calls that use
 * the quality manager dereference it, so the global managers must be loaded before a script makes
 * one.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>

// The compiler joins adjacent string literals, so the name given to BIND_PROPERTY must be a
// literal, too: "shadows" gives "QuarnEngine.QualitySettings::get_shadows" and the matching
// "set_shadows".
#define QUALITY "QuarnEngine.QualitySettings::"

/// A property of the present level.
#define BIND_PROPERTY(name, field, setter)                                                                             \
    BindInternalCall(QUALITY "get_" name, [] { return GetQualitySettings().GetCurrent().field; });                     \
    BindInternalCall(QUALITY "set_" name,                                                                              \
                     [](decltype(QualitySetting::field) value) { GetQualitySettings().setter(value); })

namespace
{
// The macro takes the setter's parameter type from the field of QualitySetting. Changing a field's
// type therefore changes the signature of the bound call, and the script side has to change with
// it.
void BindShadows()
{
    // A script may read back something other than what it wrote, because the setter clamps: 5 is
    // stored as 2, and -1 as 0.
    BIND_PROPERTY("shadows", shadows, SetShadows);
    BIND_PROPERTY("shadowResolution", shadowResolution, SetShadowResolution);
    BIND_PROPERTY("shadowProjection", shadowProjection, SetShadowProjection);
    BIND_PROPERTY("shadowCascades", shadowCascades, SetShadowCascades);
    BIND_PROPERTY("shadowDistance", shadowDistance, SetShadowDistance);
    BIND_PROPERTY("shadowNearPlaneOffset", shadowNearPlaneOffset, SetShadowNearPlaneOffset);
    BIND_PROPERTY("shadowmaskMode", shadowmaskMode, SetShadowmaskMode);
    BIND_PROPERTY("shadowCascade2Split", shadowCascade2Split, SetShadowCascade2Split);
    // Bound by hand, since the setter takes the vector by reference, where the macro would declare
    // it by value.
    BindInternalCall(QUALITY "get_shadowCascade4Split_Injected",
                     [] { return GetQualitySettings().GetCurrent().shadowCascade4Split; });
    BindInternalCall(QUALITY "set_shadowCascade4Split_Injected",
                     [](const Vector3f& split) { GetQualitySettings().SetShadowCascade4Split(split); });
}

void BindRendering()
{
    BIND_PROPERTY("pixelLightCount", pixelLightCount, SetPixelLightCount);
    // The script name and the field differ here. The first argument is what scripts see, the
    // second is the member that is read.
    BIND_PROPERTY("anisotropicFiltering", anisotropicTextures, SetAnisotropicTextures);
    BIND_PROPERTY("antiAliasing", antiAliasing, SetAntiAliasing);
    // SetVSyncCount has a second parameter, `force`, which the macro leaves at false. Scripts
    // therefore can't make it tell the graphics device about an unchanged count.
    BIND_PROPERTY("vSyncCount", vSyncCount, SetVSyncCount);
    BIND_PROPERTY("realtimeGICPUUsage", realtimeGICPUUsage, SetRealtimeGICPUUsage);
    BIND_PROPERTY("softParticles", softParticles, SetSoftParticles);
    BIND_PROPERTY("softVegetation", softVegetation, SetSoftVegetation);
    BIND_PROPERTY("realtimeReflectionProbes", realtimeReflectionProbes, SetRealtimeReflectionProbes);
    BIND_PROPERTY("billboardsFaceCameraPosition", billboardsFaceCameraPosition, SetBillboardsFaceCameraPosition);
    BIND_PROPERTY("resolutionScalingFixedDPIFactor", resolutionScalingFixedDPIFactor,
                  SetResolutionScalingFixedDPIFactor);
    BIND_PROPERTY("particleRaycastBudget", particleRaycastBudget, SetParticleRaycastBudget);
    // Both names read the one stored field, so what is set under either name is seen under the
    // other.
    for (const char* name : {QUALITY "get_skinWeights", QUALITY "get_blendWeights"})
        BindInternalCall(name, [] { return GetQualitySettings().GetCurrent().skinWeights; });
    for (const char* name : {QUALITY "set_skinWeights", QUALITY "set_blendWeights"})
        BindInternalCall(name, [](int32_t count) { GetQualitySettings().SetSkinWeights(count); });
    // Both names return the desired color space of the player settings. It is no field of the
    // quality level, and there is no setter for it here.
    for (const char* name : {QUALITY "get_desiredColorSpace", QUALITY "get_activeColorSpace"})
        BindInternalCall(name, [] { return GetPlayerSettings().GetDesiredColorSpace(); });

    BindInternalCall(QUALITY "get_maxQueuedFrames", [] { return GetGfxDevice()->GetMaxPendingFrames(); });
    // The count is clamped while it is still signed, then cast. 20 becomes 10; -5 becomes -1,
    // which reaches the device as 4294967295. Casting first would turn negative counts into huge
    // ones before the bounds apply.
    BindInternalCall(QUALITY "set_maxQueuedFrames",
                     [](int32_t count) { GetGfxDevice()->SetMaxPendingFrames(uint32_t(std::clamp(count, -1, 10))); });

    // These three setters apply the level's settings as soon as a value differs from the stored
    // one. Setting an equal value does nothing.
    BIND_PROPERTY("lodBias", lodBias, SetLODBias);
    BIND_PROPERTY("maximumLODLevel", maximumLODLevel, SetMaximumLODLevel);
    BIND_PROPERTY("enableLODCrossFade", enableLODCrossFade, SetEnableLODCrossFade);
    // Takes both values in one call, and lets the caller say whether the change is reported. The
    // separate property setters report theirs.
    BindInternalCall(QUALITY "SetLODSettings", [](float lodBias, int32_t maximumLODLevel, bool reportChange)
                     { GetQualitySettings().SetLODSettings(lodBias, maximumLODLevel, reportChange); });
}

// Takes the name by pointer so that null can be told from an unknown group: null raises an
// exception, an unknown name just returns false.
bool HasGroup(const core::string* group, ScriptingExceptionPtr* exception)
{
    if (!group)
        *exception = CreateArgumentNullException("groupName");
    // Storing the exception doesn't leave the function, so null still gets here and must be tested
    // again before it is dereferenced.
    return group && GetQualitySettings().HasMipmapLimitGroup(*group);
}

void BindTextures()
{
    // The getter returns the effective limit, which also counts what the build left out, while the
    // setter changes the level's own value. The two need not agree.
    for (const char* name : {QUALITY "get_globalTextureMipmapLimit", QUALITY "get_masterTextureLimit"})
        BindInternalCall(name, [] { return GetQualitySettings().GetEffectiveGlobalTextureMipmapLimit(); });
    for (const char* name : {QUALITY "set_globalTextureMipmapLimit", QUALITY "set_masterTextureLimit"})
        BindInternalCall(name, [](int32_t limit) { GetQualitySettings().SetGlobalTextureMipmapLimit(limit); });

    // Static, so that the lambdas below can use it without capturing it.
    static constexpr auto kRaiseUnlessFound =
        [](bool isFound, const core::string& group, ScriptingExceptionPtr* exception)
    {
        if (!isFound)
            *exception = CreateArgumentException("Mipmap limit for group '%s' does not exist.", group.c_str());
    };
    // The lookup runs first, as an argument, and fills the caller's `settings` in place. Its
    // result then decides whether the exception is raised.
    BindInternalCall(
        QUALITY "GetTextureMipmapLimitSettings_Injected",
        [](const core::string& group, MipmapLimitSettings& settings, ScriptingExceptionPtr* exception)
        { kRaiseUnlessFound(GetQualitySettings().GetTextureMipmapLimitSettings(group, settings), group, exception); });
    BindInternalCall(
        QUALITY "SetTextureMipmapLimitSettings_Injected",
        [](const core::string& group, const MipmapLimitSettings& settings, ScriptingExceptionPtr* exception)
        { kRaiseUnlessFound(GetQualitySettings().SetTextureMipmapLimitSettings(group, settings), group, exception); });
    // This belongs to another script class, so the full name is written out instead of using
    // QUALITY.
    BindInternalCall("QuarnEngine.TextureMipmapLimitGroups::GetGroups",
                     [] { return StringArrayToScripting(GetQualitySettings().GetTextureMipmapLimitGroupNames()); });
    BindInternalCall<&HasGroup>("QuarnEngine.TextureMipmapLimitGroups::HasGroup");

    // Setters in this block differ in what follows a change: the active flag, the memory budget
    // and the renderers per frame are applied, while the camera flag, the level reduction and the
    // file request limit are only validated.
    BIND_PROPERTY("streamingMipmapsActive", streamingMipmapsActive, SetStreamingMipmapsActive);
    BIND_PROPERTY("streamingMipmapsAddAllCameras", streamingMipmapsAddAllCameras, SetStreamingMipmapsAddAllCameras);
    BIND_PROPERTY("streamingMipmapsMemoryBudget", streamingMipmapsMemoryBudget, SetStreamingMipmapsMemoryBudget);
    BIND_PROPERTY("streamingMipmapsRenderersPerFrame", streamingMipmapsRenderersPerFrame,
                  SetStreamingMipmapsRenderersPerFrame);
    BIND_PROPERTY("streamingMipmapsMaxLevelReduction", streamingMipmapsMaxLevelReduction,
                  SetStreamingMipmapsMaxLevelReduction);
    BIND_PROPERTY("streamingMipmapsMaxFileIORequests", streamingMipmapsMaxFileIORequests,
                  SetStreamingMipmapsMaxFileIORequests);
    // The time slice is held within 1 to 33 and the buffer size within 2 to 2047, so 0 is stored
    // as 1 and 4096 as 2047.
    BIND_PROPERTY("asyncUploadTimeSlice", asyncUploadTimeSlice, SetAsyncUploadTimeSlice);
    BIND_PROPERTY("asyncUploadBufferSize", asyncUploadBufferSize, SetAsyncUploadBufferSize);
    BIND_PROPERTY("asyncUploadPersistentBuffer", asyncUploadPersistentBuffer, SetAsyncUploadPersistentBuffer);
}

void BindTerrain()
{
    // The terrain setters store numbers as given, without a clamp.
    BIND_PROPERTY("terrainQualityOverrides", terrainQualityOverrides, SetTerrainQualityOverrides);
    BIND_PROPERTY("terrainDetailDensityScale", terrainDetailDensityScale, SetTerrainDetailDensityScale);
    BIND_PROPERTY("terrainPixelError", terrainPixelError, SetTerrainPixelError);
    BIND_PROPERTY("terrainDetailDistance", terrainDetailDistance, SetTerrainDetailDistance);
    BIND_PROPERTY("terrainTreeDistance", terrainTreeDistance, SetTerrainTreeDistance);
    BIND_PROPERTY("terrainBasemapDistance", terrainBasemapDistance, SetTerrainBasemapDistance);
    BIND_PROPERTY("terrainBillboardStart", terrainBillboardStart, SetTerrainBillboardStart);
    BIND_PROPERTY("terrainFadeLength", terrainFadeLength, SetTerrainFadeLength);
    BIND_PROPERTY("useLegacyDetailDistribution", useLegacyDetailDistribution, SetUseLegacyDetailDistribution);
    // Scripts count trees in fractions.
    BindInternalCall(QUALITY "get_terrainMaxTrees",
                     [] { return float(GetQualitySettings().GetCurrent().terrainMaxTrees); });
    // The cast drops the fraction: 50.9 is stored as 50 and read back as 50.0. The macro would
    // have bound an integer parameter.
    BindInternalCall(QUALITY "set_terrainMaxTrees",
                     [](float count) { GetQualitySettings().SetTerrainMaxTrees(int32_t(count)); });
}

ScriptingObjectPtr GetCustomRenderPipeline()
{
    return ScriptingWrapperForInstanceID(GetQualitySettings().GetCurrent().customRenderPipeline.GetInstanceID());
}

void BindLevels()
{
    BindInternalCall(QUALITY "GetQualityLevel", [] { return GetQualitySettings().GetCurrentIndex(); });
    // An index out of range ends at the nearest level: of six levels, 9 selects 5 and -1 selects
    // 0.
    BindInternalCall(QUALITY "SetQualityLevel", [](int32_t level, bool applyExpensiveChanges)
                     { GetQualitySettings().SetQualityLevel(level, applyExpensiveChanges); });
    // Returns the pointer untouched, so before the managers are loaded the result is null.
    BindInternalCall(QUALITY "GetQualitySettings", [] { return GetQualitySettingsPtr(); });
    BindInternalCall(QUALITY "get_count", [] { return int32_t(GetQualitySettings().GetLevels().size()); });
    BindInternalCall(QUALITY "get_names", [] { return StringArrayToScripting(GetQualitySettings().GetNames()); });

    BindInternalCall<&GetCustomRenderPipeline>(QUALITY "get_INTERNAL_renderPipeline");
    // Changes the present level only. The asset is reduced to its instance ID, and back to a
    // script object when read.
    BindInternalCall(QUALITY "set_INTERNAL_renderPipeline", [](ScriptingObjectPtr asset)
                     { GetQualitySettings().SetCustomRenderPipeline(GetInstanceIDFromScriptingWrapper(asset)); });
    // Reads the given level's asset without switching to that level.
    BindInternalCall(QUALITY "InternalGetRenderPipelineAssetAt", [](int32_t level)
                     { return ScriptingWrapperForInstanceID(GetQualitySettings().GetRenderPipelineAssetAt(level)); });
}

// Constructing this constant hands over the bindings. A new Bind function must be added to the
// list, or its calls are never bound.
const CoreInternalCalls s_Calls(
    []
    {
        BindShadows();
        BindRendering();
        BindTextures();
        BindTerrain();
        BindLevels();
    });
} // namespace
