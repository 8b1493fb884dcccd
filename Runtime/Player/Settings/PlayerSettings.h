#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Player/Settings/SplashScreenSettings.h"

enum ColorSpace : int32_t
{
    kUninitializedColorSpace = -1,
    kGammaColorSpace = 0,
    kLinearColorSpace = 1,
};

struct VRSettings
{
    bool enable360StereoCapture = false;

    static const char* GetTypeString() { return "VRSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(enable360StereoCapture, "enable360StereoCapture");
        transfer.Align();
    }
};

/// The stored player settings that a reset sets back, with their defaults. Those of other platforms are only kept.
struct ResettablePlayerSettings
{
    PPtr<Texture2D> defaultCursor;
    Vector2f cursorHotspot = {0, 0};
    PPtr<Texture2D> m_HolographicTrackingLossScreen;

    // The first window, when no preference tells otherwise.
    int32_t defaultScreenWidth = 1920;
    int32_t defaultScreenHeight = 1080;
    bool defaultIsNativeResolution = true;
    int32_t fullscreenMode = 1;
    bool resizableWindow = false;
    bool allowFullscreenSwitch = true;
    bool macRetinaSupport = true;
    bool runInBackground = false; ///< the game goes on while the application is inactive

    int32_t m_StereoRenderingPath = 0;
    int32_t m_ActiveColorSpace = kGammaColorSpace;
    int32_t m_SpriteBatchVertexThreshold = 300;
    bool m_MTRendering = true;
    bool mobileMTRenderingBaked = false;
    int32_t playerMinOpenGLESVersion = 0;
    bool use32BitDisplayBuffer = true;
    bool preserveFramebufferAlpha = false;
    bool disableDepthAndStencilBuffers = false;
    bool metalFramebufferOnly = false;
    int32_t framebufferDepthMemorylessMode = 0;
    bool gpuSkinning = false;
    bool legacyClampBlendShapeWeights = false;
    bool virtualTexturingSupportEnabled = false;
    bool enableFrameTimingStats = false;
    bool enableOpenGLProfilerGPURecorders = true;
    bool useHDRDisplay = false;
    int32_t hdrBitDepth = 0;
    dynamic_array<int32_t> m_ColorGamuts = {0};
    bool loadStoreDebugModeEnabled = false;

    // The build leaves out the largest mipmaps of every texture, or of a group of textures.
    bool mipStripping = false;
    int32_t numberOfMipsStripped = 0;
    core::hash_map<core::string, int32_t> numberOfMipsStrippedPerMipmapLimitGroup;

    int32_t targetPixelDensity = 0;
    int32_t resolutionScalingMode = 0;
    bool resetResolutionOnWindowResize = false;

    core::string bundleVersion = "1.0";
    core::string macAppStoreCategory = "public.app-category.games";
    int32_t activeInputHandler = 0; ///< 0 the input manager, 1 the input-system package, 2 both
    int32_t insecureHttpOption = 0; ///< requests without TLS: 0 and 1 refused, 2 allowed
    dynamic_array<core::string> qualitySettingsNames;
    dynamic_array<PPtr<Object>> preloadedAssets;
    bool submitAnalytics = true;
    bool usePlayerLog = true;
    bool dedicatedServerOptimizations = false;
    bool bakeCollisionMeshes = false;
    bool platformRequiresReadableAssets = false;
    bool cloudEnabled = false;
    bool captureSingleScreen = false;

    VRSettings vrSettings;
    PPtr<Texture2D> hmiLoadingImage;
    bool m_HolographicPauseOnTrackingLoss = true;
    bool isWsaHolographicRemotingEnabled = false;

    // Used by web and Windows players.
    int32_t defaultScreenWidthWeb = 960;
    int32_t defaultScreenHeightWeb = 600;
    bool visibleInBackground = true;
    bool forceSingleInstance = false;
    bool useFlipModelSwapchain = true;
    int32_t windowsGamepadBackendHint = 0;
    int32_t metroInputSource = 0;
    bool wsaTransparentSwapchain = false;

    // Used by mobile players.
    int32_t defaultScreenOrientation = 4;
    int32_t targetDevice = 2;
    int32_t accelerometerFrequency = 60;
    bool allowedAutorotateToPortrait = true;
    bool allowedAutorotateToPortraitUpsideDown = true;
    bool allowedAutorotateToLandscapeRight = true;
    bool allowedAutorotateToLandscapeLeft = true;
    bool useOSAutorotation = true;
    bool useOnDemandResources = false;
    int32_t iosShowActivityIndicatorOnLoading = -1;
    bool iosUseCustomAppBackgroundBehavior = false;
    bool muteOtherAudioSources = false;
    bool prepareIOSForRecording = false;
    bool forceIOSSpeakersWhenRecording = false;
    int32_t deferSystemGesturesMode = 0;
    bool hideHomeButton = false;
    int32_t androidShowActivityIndicatorOnLoading = -1;
    bool AndroidProfiler = false;
    bool AndroidFilterTouchesWhenObscured = false;
    bool AndroidEnableSustainedPerformanceMode = false;
    bool androidStartInFullscreen = true;
    bool androidRenderOutsideSafeArea = true;
    bool androidUseSwappy = true;
    int32_t androidBlitType = 0;
    bool androidResizableWindow = false;
    int32_t androidDefaultWindowWidth = 1920;
    int32_t androidDefaultWindowHeight = 1080;
    int32_t androidMinimumWindowWidth = 400;
    int32_t androidMinimumWindowHeight = 300;
    int32_t androidFullscreenMode = 1;
    int32_t androidSupportedAspectRatio = 1;
    float androidMaxAspectRatio = 2.1F;
    uint32_t vulkanNumSwapchainBuffers = 3;
    bool vulkanEnableSetSRGBWrite = false;
    bool vulkanEnablePreTransform = false;
    bool vulkanEnableLateAcquireNextImage = false;
    bool vulkanEnableCommandBufferRecycling = true;

    // Used by consoles.
    bool xboxPIXTextureCapture = false;
    bool xboxEnableAvatar = false;
    bool xboxEnableKinect = false;
    bool xboxEnableKinectAutoTracking = false;
    bool xboxEnableFitness = false;
    uint32_t xboxSpeechDB = 0;
    bool xboxEnableHeadOrientation = false;
    bool xboxEnableGuest = false;
    bool xboxEnablePIXSampling = false;
    int32_t xboxOneResolution = 0;
    int32_t xboxOneSResolution = 0;
    int32_t xboxOneXResolution = 3;
    int32_t xboxOneMonoLoggingLevel = 0;
    int32_t xboxOneLoggingLevel = 1;
    bool xboxOneDisableEsram = false;
    bool xboxOneEnableTypeOptimization = false;
    uint32_t xboxOnePresentImmediateThreshold = 0;
    bool xboxOneDisableKinectGpuReservation = true;
    bool xboxOneEnable7thCore = true;
    int32_t switchQueueCommandMemory = 1 << 20;
    int32_t switchQueueControlMemory = 16 << 10;
    int32_t switchQueueComputeMemory = 256 << 10;
    int32_t switchNVNShaderPoolsGranularity = 32 << 20;
    int32_t switchNVNDefaultPoolsGranularity = 16 << 20;
    int32_t switchNVNOtherPoolsGranularity = 16 << 20;
    int32_t switchGpuScratchPoolGranularity = 2 << 20;
    bool switchAllowGpuScratchShrinking = false;
    int32_t switchNVNMaxPublicTextureIDCount = 0;
    int32_t switchNVNMaxPublicSamplerIDCount = 0;
    int32_t switchNVNGraphicsFirmwareMemory = 32;
    int32_t switchMaxWorkerMultiple = 8;
    int32_t stadiaPresentMode = 0;
    int32_t stadiaTargetFramerate = 0;
};

/// The project's settings for the player: the product, its first window, rendering and logging, the splash screen. Main
/// thread only; once loaded, nearly nothing changes.
///
///     if (GetPlayerSettings().runInBackground) ...
class PlayerSettings : public GlobalGameManager, public ResettablePlayerSettings
{
    DECLARE_NATIVE_CLASS(PlayerSettings, GlobalGameManager, 129)
    DECLARE_OBJECT_TRANSFER()

public:
    PlayerSettings(MemLabelId label, ObjectCreationMode mode);

    static void InitializeClass();
    static void PostInitializeClass(); ///< called once there are graphics

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    /// Takes a level's name, in any case of letters, or a number, which is not checked. Returns -1 for anything else.
    int32_t GetQualitySettingsIndex(core::string_ref nameOrNumber) const;

    /// How many of the largest levels the group's textures leave out. An empty name stands for textures without a
    /// group.
    int32_t GetNumberOfMipsStrippedForGroup(core::string_ref groupName) const;

    /// Sets the URL that the application was opened with, and tells scripts.
    void SetAbsoluteURL(core::string_ref url);

    ColorSpace GetDesiredColorSpace() const { return ColorSpace(m_ActiveColorSpace); }
    int32_t GetPlayerMinOpenGLESVersion() const { return playerMinOpenGLESVersion; }

    // Scripts get their input from the input manager, from the input-system package, or from both.
    bool UsesInputManager() const { return activeInputHandler == 0 || activeInputHandler == 2; }
    bool UsesInputSystemPackage() const { return activeInputHandler == 1 || activeInputHandler == 2; }

    void ApplyDefaultCursor();

    GUID productGUID;
    core::string companyName;
    core::string productName;
    core::string cloudProjectId;
    core::string projectName;
    core::string organizationId;
    core::string absoluteURL; ///< not stored
    Hash128 AID;
    SplashScreenSettings splashScreen;
    dynamic_array<int32_t> m_StackTraceTypes; ///< a StackTraceLogType for each LogType
    PPtr<Texture2D> invalidatedPatternTexture;

private:
    bool m_Reserved = false; // stored for players on other platforms
};

/// Returns null until the global managers are loaded.
inline PlayerSettings* GetPlayerSettingsPtr()
{
    return static_cast<PlayerSettings*>(GetManagerFromContext(kPlayerSettings));
}
inline PlayerSettings& GetPlayerSettings()
{
    return *GetPlayerSettingsPtr();
}

/// The space in which the project renders.
inline ColorSpace GetActiveColorSpace()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    return settings ? settings->GetDesiredColorSpace() : kUninitializedColorSpace;
}
/// Takes a colour as people choose it.
ColorRGBAf GammaToActiveColorSpace(const ColorRGBAf& color);
