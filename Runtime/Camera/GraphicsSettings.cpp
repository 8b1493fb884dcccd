/*
 * Keeps the project's rendering settings: transfers them to and from stored data, resets them,
 * changes them at runtime and answers queries about them. Most setters end in ReportChange, and
 * the settings that concern lights also go through Light::UpdateAll. Shaders to preload are worked
 * off by a cursor that outlives each call, so that the work can be spread over several runs of a
 * player loop step. HasShaderDefine answers from a copy that SelectPlatformShaderDefines takes
 * from the transferred list, so the selection has to run after loading and before the first query.
 */
#include "Runtime/Camera/GraphicsSettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderPlatform.h"
#include "Runtime/Shaders/Variants/ShaderVariantCollection.h"

// RenderManager's start and cleanup are hooked to the registration of this class, so removing them
// here would leave the render manager without these calls.
REGISTER_NATIVE_CLASS(GraphicsSettings, "Core",
                      {.initialize = &RenderManager::Initialize, .cleanup = &RenderManager::Cleanup})

namespace
{
/// Stored as 32-bit words.
struct StoredBitset
{
    // A reference, so that reading writes straight into the owner's field and this wrapper can be
    // a temporary.
    uint64_t& bits;

    static const char* GetTypeString() { return "fixed_bitset"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // The low word comes first: bit 33 of the set is bit 1 of the second word. When writing,
        // this is the data; when reading, it is replaced by what was stored.
        dynamic_array<uint32_t> words({uint32_t(bits), uint32_t(bits >> 32)}, kMemTempAlloc);
        transfer.TransferArray(words);
        transfer.Align();
        if constexpr (TransferFunction::kIsReading)
        {
            // Stored data may hold another number of words. Two are needed for the indices below;
            // further ones are dropped.
            words.resize(2);
            bits = words[0] | uint64_t(words[1]) << 32;
        }
    }
};
} // namespace

template <class TransferFunction>
void BuiltinShaderSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Mode, "m_Mode");
    transfer.Transfer(m_Shader, "m_Shader");
}

template <class TransferFunction>
void TierGraphicsSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(renderingPath, "renderingPath");
    transfer.Transfer(hdrMode, "hdrMode");
    transfer.Transfer(realtimeGICPUUsage, "realtimeGICPUUsage");
    transfer.Transfer(useCascadedShadowMaps, "useCascadedShadowMaps");
    transfer.Transfer(prefer32BitShadowMaps, "prefer32BitShadowMaps");
    transfer.Transfer(enableLPPV, "enableLPPV");
    transfer.Transfer(useHDR, "useHDR");
    transfer.Align();
}

template <class TransferFunction>
void PlatformShaderDefines::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(shaderPlatform, "shaderPlatform");
    // One name for each tier. With a higher kGraphicsTierCount and no new name, the last entries
    // would be null.
    constexpr const char* kNames[kGraphicsTierCount] = {"defines_Tier1", "defines_Tier2", "defines_Tier3"};
    for (int32_t tier = 0; tier < kGraphicsTierCount; ++tier)
    {
        // Only the wrapper ends with each round; what was read is already in defines[tier].
        StoredBitset bitset{defines[tier]};
        transfer.Transfer(bitset, kNames[tier]);
    }
    transfer.Align();
}

// The same calls serve reading and writing, so their order here is also the order in which fields
// are written.
template <class TransferFunction>
void GraphicsSettings::Transfer(TransferFunction& transfer)
{
// The stored name is the member's own name, so renaming a member also renames its field in the
// data.
#define TRANSFER(field) transfer.Transfer(field, #field)
    Super::Transfer(transfer);
    transfer.SetVersion(15);
    TRANSFER(m_Deferred);
    TRANSFER(m_DeferredReflections);
    TRANSFER(m_ScreenSpaceShadows);
    TRANSFER(m_DepthNormals);
    TRANSFER(m_MotionVectors);
    TRANSFER(m_LightHalo);
    TRANSFER(m_LensFlare);
    TRANSFER(m_VideoShadersIncludeMode);
    TRANSFER(m_AlwaysIncludedShaders);
    TRANSFER(m_PreloadedShaders);
    TRANSFER(m_PreloadShadersBatchTimeLimit);
    TRANSFER(m_SpritesDefaultMaterial);
    TRANSFER(m_CustomRenderPipeline);
    TRANSFER(m_TransparencySortMode);
    TRANSFER(m_TransparencySortAxis);
    // Names count tiers from 1, the array from 0, so these three can't use the macro.
    transfer.Transfer(m_TierSettings[0], "m_TierSettings_Tier1");
    transfer.Transfer(m_TierSettings[1], "m_TierSettings_Tier2");
    transfer.Transfer(m_TierSettings[2], "m_TierSettings_Tier3");
    TRANSFER(m_ShaderDefinesPerShaderCompiler);

    // The values before the transfer, kept to find out whether reading has changed them. Lights
    // are then updated only for a real change, and not when the settings are merely written.
    const bool usedLinearIntensity = m_LightsUseLinearIntensity;
    const bool usedColorTemperature = m_LightsUseColorTemperature;
    TRANSFER(m_LightsUseLinearIntensity);
    TRANSFER(m_LightsUseColorTemperature);
    transfer.Align();
    if (m_LightsUseLinearIntensity != usedLinearIntensity || m_LightsUseColorTemperature != usedColorTemperature)
        Light::UpdateAll();

    TRANSFER(m_DefaultRenderingLayerMask);
    // Data up to version 10 ends with both switches off, whatever was read. This must stay behind
    // the two transfers above, which would otherwise overwrite it.
    if (transfer.IsVersionSmallerOrEqual(10))
        m_LightsUseLinearIntensity = m_LightsUseColorTemperature = false;
    TRANSFER(m_LogWhenShaderIsCompiled);
    transfer.Align();
    TRANSFER(m_SRPDefaultSettings);
    TRANSFER(m_LightProbeOutsideHullStrategy);
    TRANSFER(m_CameraRelativeLightCulling);
    TRANSFER(m_CameraRelativeShadowCulling);
#undef TRANSFER
}
IMPLEMENT_OBJECT_TRANSFER(GraphicsSettings)

void GraphicsSettings::ResetFromComponents()
{
    // Only the modes go back to 1; the shader references stay. The fields are written directly
    // here, so ReportChange isn't called.
    for (BuiltinShaderSettings* shader : {&m_Deferred, &m_DeferredReflections, &m_ScreenSpaceShadows, &m_MotionVectors,
                                          &m_DepthNormals, &m_LightHalo, &m_LensFlare})
        shader->m_Mode = 1;
    m_PreloadedShaders.clear();
    m_PreloadShadersBatchTimeLimit = -1;
    // The list is empty now. An old cursor of 3, say, would make the warmup skip the first three
    // entries of the next list.
    m_WarmupCursor = 0;
    for (TierGraphicsSettings& tier : m_TierSettings)
        tier = {};
    m_TransparencySortMode = 0;
    m_TransparencySortAxis = Vector3f::kZAxis;
    m_LightsUseLinearIntensity = false;
    m_LightsUseColorTemperature = false;
    m_RealtimeDirectRectangularAreaLights = false;
    m_LogWhenShaderIsCompiled = false;
    m_DisableBuiltinCustomRenderTextureUpdate = false;
    m_LightProbeOutsideHullStrategy = 1;
    m_CameraRelativeLightCulling = false;
    m_CameraRelativeShadowCulling = false;
}

void GraphicsSettings::ReportChange()
{
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(this);
}

// Getter and setters both come through here and work on the member itself. A number without a case
// falls to the default: 2, which the enum leaves out, reads and also changes the deferred shading
// entry.
BuiltinShaderSettings& GraphicsSettings::FindBuiltinShaderSettings(int32_t type)
{
    switch (type)
    {
    case kDeferredReflections:
        return m_DeferredReflections;
    case kScreenSpaceShadows:
        return m_ScreenSpaceShadows;
    case kDepthNormals:
        return m_DepthNormals;
    case kMotionVectors:
        return m_MotionVectors;
    case kLightHalo:
        return m_LightHalo;
    case kLensFlare:
        return m_LensFlare;
    default:
        return m_Deferred;
    }
}

MonoBehaviour* GraphicsSettings::GetCurrentRenderPipeline()
{
    // Either manager may still be absent, so both are tested. A quality level without a pipeline
    // falls through to the project's one.
    const QualitySettings* quality = GetQualitySettingsPtr();
    if (MonoBehaviour* ofQualityLevel = quality ? quality->GetCurrent().customRenderPipeline : nullptr)
        return ofQualityLevel;
    const GraphicsSettings* graphics = GetGraphicsSettingsPtr();
    return graphics ? graphics->m_CustomRenderPipeline : nullptr;
}

const TierGraphicsSettings& GraphicsSettings::GetCurrentTierSettings() const
{
    // The index isn't checked here: the active tier has to be from 0 to 2.
    return m_TierSettings[GetGraphicsCaps().m_ActiveTier];
}

void GraphicsSettings::SetShaderMode(int32_t type, int32_t mode)
{
    // Unlike Set, this doesn't compare first, so a change is reported even for the same mode.
    FindBuiltinShaderSettings(type).m_Mode = mode;
    ReportChange();
}

void GraphicsSettings::SetCustomShader(int32_t type, const Shader* shader)
{
    FindBuiltinShaderSettings(type).m_Shader = shader;
    ReportChange();
}

void GraphicsSettings::SetForLights(bool& field, bool value)
{
    // Set compares as well, but doesn't tell its caller the outcome. Without this test all lights
    // would be updated for nothing.
    if (field == value)
        return;
    // The field is written before the lights are updated, so that the update finds the new value.
    Set(field, value);
    Light::UpdateAll();
}

void GraphicsSettings::SetRealtimeDirectRectangularAreaLights(bool value)
{
    SetForLights(m_RealtimeDirectRectangularAreaLights, value);
}

void GraphicsSettings::SetLightsUseLinearIntensity(bool value)
{
    SetForLights(m_LightsUseLinearIntensity, value);
}

void GraphicsSettings::SetLightsUseColorTemperature(bool value)
{
    SetForLights(m_LightsUseColorTemperature, value);
}

void GraphicsSettings::SetDefaultRenderPipeline(const MonoBehaviour* asset)
{
    m_CustomRenderPipeline = asset;
    ReportChange();
}

void GraphicsSettings::RegisterRenderPipeline(core::string_ref name, const Object* settings)
{
    // A null object is ignored and leaves an earlier entry of that name in place; any other object
    // replaces it.
    if (!settings)
        return;
    m_SRPDefaultSettings.insert_or_assign(name, PPtr<Object>(settings));
    ReportChange();
}

void GraphicsSettings::UnregisterRenderPipeline(core::string_ref name)
{
    m_SRPDefaultSettings.erase(name);
    ReportChange();
}

Object* GraphicsSettings::GetSettingsForRenderPipeline(core::string_ref name) const
{
    const auto found = m_SRPDefaultSettings.find(name);
    return found == m_SRPDefaultSettings.end() ? nullptr : static_cast<Object*>(found->second);
}

void GraphicsSettings::InstallShaderWarmup()
{
    // Captures nothing and looks up the settings when it runs, so no pointer is kept that could go
    // stale. Being one constant, it can also be recognised by IsRegistered below.
    static constexpr auto kWarmUp = []
    {
        if (GraphicsSettings* settings = GetGraphicsSettingsPtr())
            settings->WarmupPreloadedShaders();
    };
    CallbackArray<>& firstSceneStarting = GlobalCallbacks::Get().firstSceneStarting;
    // A limit of 0 also selects the player loop, but then all collections are done in one run.
    // Negative limits, such as the default of -1, wait for the first scene. That callback is
    // registered once, however often this is called.
    if (m_PreloadShadersBatchTimeLimit >= 0)
        SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_GraphicsWarmupPreloadedShaders, kWarmUp);
    else if (!firstSceneStarting.IsRegistered(kWarmUp))
        firstSceneStarting.Register(kWarmUp);
}

/// Warms up one collection at least, however long it takes.
void GraphicsSettings::WarmupPreloadedShaders()
{
    const double start = GetTimeSinceStartup();
    const auto isOutOfTime = [&]
    {
        // Limits of 0 and below never run out. The clock gives seconds, so with a limit of 5,
        // 0.006 seconds count as 6 and end the run.
        return m_PreloadShadersBatchTimeLimit > 0 &&
               (GetTimeSinceStartup() - start) * 1000 >= m_PreloadShadersBatchTimeLimit;
    };
    // With three collections of 4 ms each and a limit of 5, the first run stops after two, at 8
    // ms, with the cursor at 2. The next run does the third and leaves the loop.
    while (m_WarmupCursor < m_PreloadedShaders.size())
    {
        // The cursor moves on before the warmup, so null entries are passed over and no entry is
        // done twice.
        if (ShaderVariantCollection* shaders = m_PreloadedShaders[m_WarmupCursor++])
            shaders->WarmUp();
        // After the last collection the time no longer matters: returning here would cost another
        // run just to clear the step.
        if (m_WarmupCursor < m_PreloadedShaders.size() && isOutOfTime())
            return;
    }
    // Everything is done, so the step gets null in place of the function.
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_GraphicsWarmupPreloadedShaders, nullptr);
}

void GraphicsSettings::SelectPlatformShaderDefines()
{
    // The first entry for the real device's platform is copied, so later changes to the list need
    // another call. Without a match the former selection stays, which at first has no bits set.
    const uint32_t platform = GetShaderPlatform(GetRealGfxDevice()->GetRenderer());
    for (const PlatformShaderDefines& defines : m_ShaderDefinesPerShaderCompiler)
        if (uint32_t(defines.shaderPlatform) == platform)
        {
            m_SelectedPlatformDefines = defines;
            return;
        }
}

bool GraphicsSettings::HasShaderDefine(int32_t tier, int32_t define) const
{
    // The casts turn negative numbers into huge ones, so one comparison checks both ends. The
    // range tests must come first, as a shift by 64 or more is undefined. Define 33 is tested by
    // moving bit 33 down to bit 0.
    return uint32_t(tier) < kGraphicsTierCount && uint32_t(define) < 64 &&
           (m_SelectedPlatformDefines.defines[tier] >> define & 1) != 0;
}
