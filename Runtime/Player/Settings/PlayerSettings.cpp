/*
 * Loads the player settings, brings them into range and applies those that act outside the object:
 * the default cursor, the stack trace types and the URL passed to scripts. Transfer defines the
 * stored layout, and InitializeClass registers former field names so that older data still finds
 * its fields. AwakeFromLoad then pushes the loaded values out, while PostInitializeClass applies
 * the cursor for settings that exist by then. The remaining methods answer lookups of quality
 * levels and mipmap limits from the loaded fields.
 */
#include "Runtime/Player/Settings/PlayerSettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Screens/Cursor.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

// The two hooks belong to the class, not to an object, which is why PostInitializeClass has to
// fetch the current settings itself.
REGISTER_NATIVE_CLASS(PlayerSettings, "Core",
                      {.initialize = &PlayerSettings::InitializeClass,
                       .postInitialize = &PlayerSettings::PostInitializeClass})

PlayerSettings::PlayerSettings(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_StackTraceTypes(kLogTypeCount, kStackTraceScriptOnly)
{
}

// Has to run before older data is read, as the names must be registered by the time Transfer asks
// for a field. Each pair holds the stored name first and the present one second: a value stored as
// "iPhoneBundleVersion" is read into bundleVersion.
void PlayerSettings::InitializeClass()
{
    constexpr const char* kRenamedFields[][2] = {
        {"defaultWebScreenWidth", "defaultScreenWidthWeb"},
        {"defaultWebScreenHeight", "defaultScreenHeightWeb"},
        {"iPhoneBundleVersion", "bundleVersion"},
        {"enableHWStatistics", "submitAnalytics"},
        {"preloadShaders", "keepLoadedShadersAlive"},
        {"Override IPod Music", "muteOtherAudioSources"},
        {"singlePassStereoRendering", "m_StereoRenderingPath"},
    };
    for (const auto& [oldName, newName] : kRenamedFields)
        RegisterAllowNameConversion(kClassName, oldName, newName);
}

void PlayerSettings::PostInitializeClass()
{
    // There may be no settings yet, and then nothing is applied. AwakeFromLoad leaves the cursor
    // alone while there is no graphics device, so settings loaded that early get their cursor
    // here.
    if (PlayerSettings* settings = GetPlayerSettingsPtr())
        settings->ApplyDefaultCursor();
}

// The order of the fields and the places of the Align calls make up the stored layout, so a field
// can't be moved, added or dropped without changing the data that fits it.
template <class TransferFunction>
void PlayerSettings::Transfer(TransferFunction& transfer)
{
// The member's name is also the stored name. Renaming a member therefore changes the format, and
// older data needs a pair in InitializeClass to be found again.
#define TRANSFER(field) transfer.Transfer(field, #field)
    Super::Transfer(transfer);
    // Recorded with the data and asked for below, where androidUseSwappy is given a value that
    // depends on the version.
    transfer.SetVersion(26);
    TRANSFER(productGUID);
    TRANSFER(AndroidProfiler);
    TRANSFER(AndroidFilterTouchesWhenObscured);
    TRANSFER(AndroidEnableSustainedPerformanceMode);
    transfer.Align();
    TRANSFER(defaultScreenOrientation);
    TRANSFER(targetDevice);
    TRANSFER(useOnDemandResources);
    transfer.Align();
    TRANSFER(accelerometerFrequency);
    transfer.Align();
    TRANSFER(companyName);
    TRANSFER(productName);
    TRANSFER(defaultCursor);
    TRANSFER(cursorHotspot);
    // Calls the member's own Transfer instead of passing it as a named field, so the splash screen
    // writes its fields straight into this sequence.
    splashScreen.Transfer(transfer);
    transfer.Align();
    TRANSFER(m_HolographicTrackingLossScreen);
    TRANSFER(defaultScreenWidth);
    TRANSFER(defaultScreenHeight);
    TRANSFER(defaultScreenWidthWeb);
    TRANSFER(defaultScreenHeightWeb);
    TRANSFER(m_StereoRenderingPath);
    TRANSFER(m_ActiveColorSpace);
    TRANSFER(m_SpriteBatchVertexThreshold);
    TRANSFER(m_MTRendering);
    if constexpr (TransferFunction::kIsReading)
    {
        // The build writes these three. The player's own type tree lacks them, and so does what the player writes.
        TRANSFER(mobileMTRenderingBaked);
        TRANSFER(AID);
        transfer.Align();
        TRANSFER(playerMinOpenGLESVersion);
    }
    TRANSFER(mipStripping);
    transfer.Align();
    TRANSFER(numberOfMipsStripped);
    TRANSFER(numberOfMipsStrippedPerMipmapLimitGroup);
    TRANSFER(m_StackTraceTypes);
    TRANSFER(iosShowActivityIndicatorOnLoading);
    TRANSFER(androidShowActivityIndicatorOnLoading);
    TRANSFER(iosUseCustomAppBackgroundBehavior);
    TRANSFER(allowedAutorotateToPortrait);
    TRANSFER(allowedAutorotateToPortraitUpsideDown);
    TRANSFER(allowedAutorotateToLandscapeRight);
    TRANSFER(allowedAutorotateToLandscapeLeft);
    TRANSFER(useOSAutorotation);
    TRANSFER(use32BitDisplayBuffer);
    TRANSFER(preserveFramebufferAlpha);
    TRANSFER(disableDepthAndStencilBuffers);
    TRANSFER(androidStartInFullscreen);
    TRANSFER(androidRenderOutsideSafeArea);
    TRANSFER(androidUseSwappy);
    // Data of version 19 or older that lacks the field gets false. Newer data that lacks it keeps
    // the value the member already had.
    if (!transfer.DidReadLastField() && transfer.IsVersionSmallerOrEqual(19))
        androidUseSwappy = false;
    transfer.Align();
    TRANSFER(androidBlitType);
    transfer.Align();
    TRANSFER(androidResizableWindow);
    transfer.Align();
    TRANSFER(androidDefaultWindowWidth);
    TRANSFER(androidDefaultWindowHeight);
    TRANSFER(androidMinimumWindowWidth);
    TRANSFER(androidMinimumWindowHeight);
    TRANSFER(androidFullscreenMode);
    TRANSFER(defaultIsNativeResolution);
    TRANSFER(macRetinaSupport);
    TRANSFER(runInBackground);
    TRANSFER(captureSingleScreen);
    TRANSFER(muteOtherAudioSources);
    // This stored name and the next contain spaces, which a member name can't, so they are written
    // out instead of using the macro.
    transfer.Transfer(prepareIOSForRecording, "Prepare IOS For Recording");
    transfer.Transfer(forceIOSSpeakersWhenRecording, "Force IOS Speakers When Recording");
    transfer.Align();
    TRANSFER(deferSystemGesturesMode);
    TRANSFER(hideHomeButton);
    TRANSFER(submitAnalytics);
    TRANSFER(usePlayerLog);
    TRANSFER(dedicatedServerOptimizations);
    TRANSFER(bakeCollisionMeshes);
    TRANSFER(forceSingleInstance);
    TRANSFER(useFlipModelSwapchain);
    TRANSFER(resizableWindow);
    // Stored under a name that differs from the member's, and needed to keep the following fields
    // in place.
    transfer.Transfer(m_Reserved, "reserved");
    transfer.Align();
    TRANSFER(macAppStoreCategory);
    TRANSFER(gpuSkinning);
    TRANSFER(xboxPIXTextureCapture);
    TRANSFER(xboxEnableAvatar);
    TRANSFER(xboxEnableKinect);
    TRANSFER(xboxEnableKinectAutoTracking);
    TRANSFER(xboxEnableFitness);
    TRANSFER(visibleInBackground);
    TRANSFER(allowFullscreenSwitch);
    transfer.Align();
    TRANSFER(fullscreenMode);
    transfer.Align();
    TRANSFER(xboxSpeechDB);
    TRANSFER(xboxEnableHeadOrientation);
    transfer.Align();
    TRANSFER(xboxEnableGuest);
    transfer.Align();
    TRANSFER(xboxEnablePIXSampling);
    transfer.Align();
    TRANSFER(metalFramebufferOnly);
    transfer.Align();
    TRANSFER(xboxOneResolution);
    TRANSFER(xboxOneSResolution);
    TRANSFER(xboxOneXResolution);
    TRANSFER(xboxOneMonoLoggingLevel);
    TRANSFER(xboxOneLoggingLevel);
    TRANSFER(xboxOneDisableEsram);
    transfer.Align();
    TRANSFER(xboxOneEnableTypeOptimization);
    transfer.Align();
    TRANSFER(xboxOnePresentImmediateThreshold);
    TRANSFER(switchQueueCommandMemory);
    TRANSFER(switchQueueControlMemory);
    TRANSFER(switchQueueComputeMemory);
    TRANSFER(switchNVNShaderPoolsGranularity);
    TRANSFER(switchNVNDefaultPoolsGranularity);
    TRANSFER(switchNVNOtherPoolsGranularity);
    TRANSFER(switchGpuScratchPoolGranularity);
    TRANSFER(switchAllowGpuScratchShrinking);
    transfer.Align();
    TRANSFER(switchNVNMaxPublicTextureIDCount);
    TRANSFER(switchNVNMaxPublicSamplerIDCount);
    TRANSFER(switchNVNGraphicsFirmwareMemory);
    TRANSFER(switchMaxWorkerMultiple);
    TRANSFER(stadiaPresentMode);
    TRANSFER(stadiaTargetFramerate);
    transfer.Align();
    TRANSFER(vulkanNumSwapchainBuffers);
    TRANSFER(vulkanEnableSetSRGBWrite);
    TRANSFER(vulkanEnablePreTransform);
    TRANSFER(vulkanEnableLateAcquireNextImage);
    TRANSFER(vulkanEnableCommandBufferRecycling);
    transfer.Align();
    TRANSFER(loadStoreDebugModeEnabled);
    transfer.Align();
    TRANSFER(invalidatedPatternTexture);
    transfer.Align();
    TRANSFER(bundleVersion);
    TRANSFER(preloadedAssets);
    TRANSFER(metroInputSource);
    TRANSFER(wsaTransparentSwapchain);
    transfer.Align();
    TRANSFER(m_HolographicPauseOnTrackingLoss);
    TRANSFER(xboxOneDisableKinectGpuReservation);
    TRANSFER(xboxOneEnable7thCore);
    transfer.Align();
    TRANSFER(vrSettings);
    transfer.Align();
    TRANSFER(isWsaHolographicRemotingEnabled);
    transfer.Align();
    TRANSFER(enableFrameTimingStats);
    TRANSFER(enableOpenGLProfilerGPURecorders);
    transfer.Align();
    TRANSFER(useHDRDisplay);
    transfer.Align();
    TRANSFER(hdrBitDepth);
    // Data without the present name is tried again under the former one. The second call reads
    // into the same member, which keeps its value if neither name is there.
    if (!transfer.DidReadLastField())
        transfer.Transfer(hdrBitDepth, "D3DHDRBitDepth");
    TRANSFER(m_ColorGamuts);
    TRANSFER(targetPixelDensity);
    TRANSFER(resolutionScalingMode);
    TRANSFER(resetResolutionOnWindowResize);
    transfer.Align();
    TRANSFER(androidSupportedAspectRatio);
    TRANSFER(androidMaxAspectRatio);
    transfer.Align();
    TRANSFER(activeInputHandler);
    TRANSFER(windowsGamepadBackendHint);
    TRANSFER(cloudProjectId);
    TRANSFER(framebufferDepthMemorylessMode);
    TRANSFER(qualitySettingsNames);
    TRANSFER(projectName);
    TRANSFER(organizationId);
    TRANSFER(cloudEnabled);
    TRANSFER(legacyClampBlendShapeWeights);
    // Data without this field gets true, whatever the member held before, so an absent field and a
    // stored false give different results.
    if (!transfer.DidReadLastField())
        legacyClampBlendShapeWeights = true;
    transfer.Align();
    TRANSFER(hmiLoadingImage);
    TRANSFER(platformRequiresReadableAssets);
    TRANSFER(virtualTexturingSupportEnabled);
    transfer.Align();
    TRANSFER(insecureHttpOption);
#undef TRANSFER
}
IMPLEMENT_OBJECT_TRANSFER(PlayerSettings)

void PlayerSettings::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // The cursor is applied for two of the load modes and only with a graphics device;
    // PostInitializeClass is the other place that applies it.
    if ((mode == 1 || mode == 2) && IsGfxDevice())
        ApplyDefaultCursor();

    const PlayerSettings* current = GetPlayerSettingsPtr();
    // The stack trace types set below are global, so a second settings object must not overwrite
    // those of the current one. When there is no current object yet, this one goes on and sets its
    // own.
    if (current && current != this)
        return;
    // Reads one entry for each log type, so the array must have its full length by now. The
    // constructor creates it that way, and CheckConsistency restores the length if the stored
    // array differs.
    for (int32_t logType = 0; logType < kLogTypeCount; ++logType)
        SetStackTraceLogType(LogType(logType), StackTraceLogType(m_StackTraceTypes[logType]));
}

// Pulls values into range instead of refusing them, so settings with a bad number still load. A
// targetPixelDensity of 5 becomes 30 and one of 5000 becomes 1000; a vulkanNumSwapchainBuffers of
// 0 becomes 2 and one of 5 becomes 3.
void PlayerSettings::CheckConsistency()
{
    m_ActiveColorSpace = std::clamp<int32_t>(m_ActiveColorSpace, kGammaColorSpace, kLinearColorSpace);
    m_SpriteBatchVertexThreshold = std::max(m_SpriteBatchVertexThreshold, 300);
    targetPixelDensity = std::clamp(targetPixelDensity, 30, 1000);
    // A short array is filled up with the script-only type and a long one is cut; entries that are
    // already there stay as they are.
    m_StackTraceTypes.resize(kLogTypeCount, kStackTraceScriptOnly);
    xboxOnePresentImmediateThreshold = std::min(xboxOnePresentImmediateThreshold, 100U);
    vulkanNumSwapchainBuffers = std::clamp(vulkanNumSwapchainBuffers, 2U, 3U);
}

void PlayerSettings::Reset()
{
    // Assigns the base class part alone, so members declared in PlayerSettings itself are not
    // touched by this line. A new field is reset here only if it is placed in
    // ResettablePlayerSettings.
    static_cast<ResettablePlayerSettings&>(*this) = ResettablePlayerSettings();
    splashScreen.Reset();
    m_StackTraceTypes.resize(kLogTypeCount, kStackTraceScriptOnly);
}

// Names are compared without case and without spaces or tabs at the ends, so " High" finds "high".
// They go before numbers: when the first level is called "2", the text "2" gives 0.
int32_t PlayerSettings::GetQualitySettingsIndex(core::string_ref nameOrNumber) const
{
    const auto normalize = [](core::string_ref name) { return core::ToLower(core::Trim(name, " \t")); };
    const core::string wanted = normalize(nameOrNumber);
    for (size_t i = 0; i < qualitySettingsNames.size(); ++i)
        if (normalize(qualitySettingsNames[i]) == wanted)
            return i;
    // Reached when no name fits. A number is returned as given, without comparing it with the
    // count of levels, and other text gives -1.
    return core::IsInteger(nameOrNumber) ? core::StringToInt(nameOrNumber) : -1;
}

int32_t PlayerSettings::GetNumberOfMipsStrippedForGroup(core::string_ref groupName) const
{
    const auto group = numberOfMipsStrippedPerMipmapLimitGroup.find(groupName);
    // A group's own number wins even when it is 0, which is why the entry is looked for instead of
    // testing its value. An empty or unknown group name falls back to the number for all textures.
    const bool hasOwnNumber = !groupName.empty() && group != numberOfMipsStrippedPerMipmapLimitGroup.end();
    return hasOwnNumber ? group->second : numberOfMipsStripped;
}

void PlayerSettings::SetAbsoluteURL(core::string_ref url)
{
    // Stored before scripts are told, so a handler that reads the URL during the call below finds
    // the new one.
    absoluteURL = url;
    // Without the script runtime there is nobody to tell; the URL stays stored for a later reader.
    if (!GetMonoManager())
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().Application_InvokeDeepLinkActivated);
    invocation.AddString(url);
    invocation.InvokeChecked();
}

// Hands over the cursor and its hotspot together, for both AwakeFromLoad and PostInitializeClass.
void PlayerSettings::ApplyDefaultCursor()
{
    SetDefaultCursor(defaultCursor, cursorHotspot);
}

// Takes a colour given in gamma space. It is converted when the project renders in linear space
// and returned unchanged otherwise, so a colour that is already linear must not be passed in.
ColorRGBAf GammaToActiveColorSpace(const ColorRGBAf& color)
{
    return GetActiveColorSpace() == kLinearColorSpace ? GammaToLinearSpace(color) : color;
}
