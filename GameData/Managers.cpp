#include "GameData/Managers.h"

#include <map>

namespace GameData
{

StoredObject DefaultPlayerSettings()
{
    Field mipsPerGroup = Map(
        "numberOfMipsStrippedPerMipmapLimitGroup", std::map<std::string, int32_t>(),
        [](const std::string& group) { return String("first", group); },
        [](int32_t mips) { return Int("second", mips); });

    return {.classID = 129,
            .className = "PlayerSettings",
            .fields = {Guid("productGUID", {}),
                       Bool("AndroidProfiler", false),
                       Bool("AndroidFilterTouchesWhenObscured", false),
                       Bool("AndroidEnableSustainedPerformanceMode", false).Align(),
                       Int("defaultScreenOrientation", 4),
                       Int("targetDevice", 2),
                       Bool("useOnDemandResources", false).Align(),
                       Int("accelerometerFrequency", 60).Align(),
                       String("companyName", ""),
                       String("productName", ""),
                       Reference("defaultCursor", "Texture2D", {}),
                       Vector2("cursorHotspot", {0, 0}),
                       Color("m_SplashScreenBackgroundColor", {31 / 255.0F, 31 / 255.0F, 32 / 255.0F, 1}),
                       Bool("m_ShowQuarnSplashScreen", true),
                       Bool("m_ShowQuarnSplashLogo", true).Align(),
                       Float("m_SplashScreenOverlayOpacity", 1),
                       Int("m_SplashScreenAnimation", 1),
                       Int("m_SplashScreenLogoStyle", 1),
                       Int("m_SplashScreenDrawMode", 0).Align(),
                       Float("m_SplashScreenBackgroundAnimationZoom", 1),
                       Float("m_SplashScreenLogoAnimationZoom", 1),
                       Float("m_SplashScreenBackgroundLandscapeAspect", 1),
                       Float("m_SplashScreenBackgroundPortraitAspect", 1),
                       Rect("m_SplashScreenBackgroundLandscapeUvs", {0, 0, 1, 1}),
                       Rect("m_SplashScreenBackgroundPortraitUvs", {0, 0, 1, 1}),
                       Sequence("m_SplashScreenLogos", "vector",
                                Struct("data", "SplashScreenLogo",
                                       {Reference("logo", "Sprite", {}), Float("duration", 2).Align()}),
                                {}),
                       Reference("m_SplashScreenBackgroundLandscape", "Texture2D", {}),
                       Reference("m_SplashScreenBackgroundPortrait", "Texture2D", {}),
                       Reference("m_QuarnSplashLogo", "Sprite", {}),
                       Reference("m_VirtualRealitySplashScreen", "Texture2D", {}).Align(),
                       Reference("m_HolographicTrackingLossScreen", "Texture2D", {}),
                       Int("defaultScreenWidth", 1920),
                       Int("defaultScreenHeight", 1080),
                       Int("defaultScreenWidthWeb", 960),
                       Int("defaultScreenHeightWeb", 600),
                       Int("m_StereoRenderingPath", 0),
                       Int("m_ActiveColorSpace", 0),
                       Int("m_SpriteBatchVertexThreshold", 300),
                       Bool("m_MTRendering", true),
                       Bool("mobileMTRenderingBaked", false),
                       Hash("AID", {}).Align(),
                       Int("playerMinOpenGLESVersion", 0),
                       Bool("mipStripping", false).Align(),
                       Int("numberOfMipsStripped", 0),
                       std::move(mipsPerGroup),
                       Ints("m_StackTraceTypes", {1, 1, 1, 1, 1, 1}),
                       Int("iosShowActivityIndicatorOnLoading", -1),
                       Int("androidShowActivityIndicatorOnLoading", -1),
                       Bool("iosUseCustomAppBackgroundBehavior", false),
                       Bool("allowedAutorotateToPortrait", true),
                       Bool("allowedAutorotateToPortraitUpsideDown", true),
                       Bool("allowedAutorotateToLandscapeRight", true),
                       Bool("allowedAutorotateToLandscapeLeft", true),
                       Bool("useOSAutorotation", true),
                       Bool("use32BitDisplayBuffer", true),
                       Bool("preserveFramebufferAlpha", false),
                       Bool("disableDepthAndStencilBuffers", false),
                       Bool("androidStartInFullscreen", true),
                       Bool("androidRenderOutsideSafeArea", true),
                       Bool("androidUseSwappy", true).Align(),
                       Int("androidBlitType", 0).Align(),
                       Bool("androidResizableWindow", false).Align(),
                       Int("androidDefaultWindowWidth", 1920),
                       Int("androidDefaultWindowHeight", 1080),
                       Int("androidMinimumWindowWidth", 400),
                       Int("androidMinimumWindowHeight", 300),
                       Int("androidFullscreenMode", 1),
                       Bool("defaultIsNativeResolution", true),
                       Bool("macRetinaSupport", true),
                       Bool("runInBackground", false),
                       Bool("captureSingleScreen", false),
                       Bool("muteOtherAudioSources", false),
                       Bool("Prepare IOS For Recording", false),
                       Bool("Force IOS Speakers When Recording", false).Align(),
                       Int("deferSystemGesturesMode", 0),
                       Bool("hideHomeButton", false),
                       Bool("submitAnalytics", true),
                       Bool("usePlayerLog", true),
                       Bool("dedicatedServerOptimizations", false),
                       Bool("bakeCollisionMeshes", false),
                       Bool("forceSingleInstance", false),
                       Bool("useFlipModelSwapchain", true),
                       Bool("resizableWindow", false),
                       Bool("reserved", false).Align(),
                       String("macAppStoreCategory", "public.app-category.games"),
                       Bool("gpuSkinning", false),
                       Bool("xboxPIXTextureCapture", false),
                       Bool("xboxEnableAvatar", false),
                       Bool("xboxEnableKinect", false),
                       Bool("xboxEnableKinectAutoTracking", false),
                       Bool("xboxEnableFitness", false),
                       Bool("visibleInBackground", true),
                       Bool("allowFullscreenSwitch", true).Align(),
                       Int("fullscreenMode", 1).Align(),
                       UInt("xboxSpeechDB", 0),
                       Bool("xboxEnableHeadOrientation", false).Align(),
                       Bool("xboxEnableGuest", false).Align(),
                       Bool("xboxEnablePIXSampling", false).Align(),
                       Bool("metalFramebufferOnly", false).Align(),
                       Int("xboxOneResolution", 0),
                       Int("xboxOneSResolution", 0),
                       Int("xboxOneXResolution", 3),
                       Int("xboxOneMonoLoggingLevel", 0),
                       Int("xboxOneLoggingLevel", 1),
                       Bool("xboxOneDisableEsram", false).Align(),
                       Bool("xboxOneEnableTypeOptimization", false).Align(),
                       UInt("xboxOnePresentImmediateThreshold", 0),
                       Int("switchQueueCommandMemory", 1048576),
                       Int("switchQueueControlMemory", 16384),
                       Int("switchQueueComputeMemory", 262144),
                       Int("switchNVNShaderPoolsGranularity", 33554432),
                       Int("switchNVNDefaultPoolsGranularity", 16777216),
                       Int("switchNVNOtherPoolsGranularity", 16777216),
                       Int("switchGpuScratchPoolGranularity", 2097152),
                       Bool("switchAllowGpuScratchShrinking", false).Align(),
                       Int("switchNVNMaxPublicTextureIDCount", 0),
                       Int("switchNVNMaxPublicSamplerIDCount", 0),
                       Int("switchNVNGraphicsFirmwareMemory", 32),
                       Int("switchMaxWorkerMultiple", 8),
                       Int("stadiaPresentMode", 0),
                       Int("stadiaTargetFramerate", 0).Align(),
                       UInt("vulkanNumSwapchainBuffers", 3),
                       Bool("vulkanEnableSetSRGBWrite", false),
                       Bool("vulkanEnablePreTransform", false),
                       Bool("vulkanEnableLateAcquireNextImage", false),
                       Bool("vulkanEnableCommandBufferRecycling", true).Align(),
                       Bool("loadStoreDebugModeEnabled", false).Align(),
                       Reference("invalidatedPatternTexture", "Texture2D", {}).Align(),
                       String("bundleVersion", "1.0"),
                       References("preloadedAssets", "Object", {}),
                       Int("metroInputSource", 0),
                       Bool("wsaTransparentSwapchain", false).Align(),
                       Bool("m_HolographicPauseOnTrackingLoss", true),
                       Bool("xboxOneDisableKinectGpuReservation", true),
                       Bool("xboxOneEnable7thCore", true).Align(),
                       Struct("vrSettings", "VRSettings", {Bool("enable360StereoCapture", false).Align()}).Align(),
                       Bool("isWsaHolographicRemotingEnabled", false).Align(),
                       Bool("enableFrameTimingStats", false),
                       Bool("enableOpenGLProfilerGPURecorders", true).Align(),
                       Bool("useHDRDisplay", false).Align(),
                       Int("hdrBitDepth", 0),
                       Ints("m_ColorGamuts", {0}),
                       Int("targetPixelDensity", 0),
                       Int("resolutionScalingMode", 0),
                       Bool("resetResolutionOnWindowResize", false).Align(),
                       Int("androidSupportedAspectRatio", 1),
                       Float("androidMaxAspectRatio", 2.1).Align(),
                       Int("activeInputHandler", 0),
                       Int("windowsGamepadBackendHint", 0),
                       String("cloudProjectId", ""),
                       Int("framebufferDepthMemorylessMode", 0),
                       Strings("qualitySettingsNames", {}),
                       String("projectName", ""),
                       String("organizationId", ""),
                       Bool("cloudEnabled", false),
                       Bool("legacyClampBlendShapeWeights", false).Align(),
                       Reference("hmiLoadingImage", "Texture2D", {}),
                       Bool("platformRequiresReadableAssets", false),
                       Bool("virtualTexturingSupportEnabled", false).Align(),
                       Int("insecureHttpOption", 0)},
            .version = 26,
            .pathID = 1};
}

StoredObject DefaultInputManager()
{
    struct Axis
    {
        const char* name = "";
        int type; // 0 keys and buttons, 1 mouse movement, 2 joystick axis
        const char* positive = "";
        const char* negative = "";
        const char* altPositive = "";
        const char* altNegative = "";
        // An axis that is appended moves as fast as the first ones.
        float gravity = 3;
        float dead = 0.001F;
        float sensitivity = 3;
        bool snap;
        bool invert;
        int axis;
    };
    const std::vector<Axis> axes = {
        {"Horizontal", 0, "right", "left", "d", "a", 3, 0.001F, 3, true, false, 0},
        {"Vertical", 0, "up", "down", "w", "s", 3, 0.001F, 3, true, false, 0},
        {"Fire1", 0, "left ctrl", "", "mouse 0", "", 1000, 0.001F, 1000, false, false, 0},
        {"Fire2", 0, "left alt", "", "mouse 1", "", 1000, 0.001F, 1000, false, false, 0},
        {"Fire3", 0, "left shift", "", "mouse 2", "", 1000, 0.001F, 1000, false, false, 0},
        {"Jump", 0, "space", "", "", "", 1000, 0.001F, 1000, false, false, 0},
        {"Mouse X", 1, "", "", "", "", 0, 0, 0.1F, false, false, 0},
        {"Mouse Y", 1, "", "", "", "", 0, 0, 0.1F, false, false, 1},
        {"Mouse ScrollWheel", 1, "", "", "", "", 0, 0, 0.1F, false, false, 2},
        {"Horizontal", 2, "", "", "", "", 0, 0.19F, 1, false, false, 0},
        {"Vertical", 2, "", "", "", "", 0, 0.19F, 1, false, true, 1},
        {"Fire1", 0, "joystick button 0", "", "", "", 1000, 0.001F, 1000, false, false, 0},
        {"Fire2", 0, "joystick button 1", "", "", "", 1000, 0.001F, 1000, false, false, 0},
        {"Fire3", 0, "joystick button 2", "", "", "", 1000, 0.001F, 1000, false, false, 0},
        {"Jump", 0, "joystick button 3", "", "", "", 1000, 0.001F, 1000, false, false, 0},
        {"Submit", 0, "return", "", "joystick button 0", "", 1000, 0.001F, 1000, false, false, 0},
        {"Submit", 0, "enter", "", "space", "", 1000, 0.001F, 1000, false, false, 0},
        {"Cancel", 0, "escape", "", "joystick button 1", "", 1000, 0.001F, 1000, false, false, 0}};

    const auto describe = [](const Axis& axis)
    {
        return Struct("data", "InputAxis",
                      {String("m_Name", axis.name), String("descriptiveName", ""),
                       String("descriptiveNegativeName", ""), String("negativeButton", axis.negative),
                       String("positiveButton", axis.positive), String("altNegativeButton", axis.altNegative),
                       String("altPositiveButton", axis.altPositive), Float("gravity", axis.gravity),
                       Float("dead", axis.dead), Float("sensitivity", axis.sensitivity), Bool("snap", axis.snap),
                       Bool("invert", axis.invert).Align(), Int("type", axis.type), Int("axis", axis.axis),
                       Int("joyNum", 0)})
            .Version(3);
    };
    return {.classID = 13,
            .className = "InputManager",
            .fields = {Vector("m_Axes", axes, describe), Bool("m_UsePhysicalKeys", false).Align()},
            .version = 2,
            .pathID = 2};
}

StoredObject DefaultBuildSettings()
{
    return {.classID = 141,
            .className = "BuildSettings",
            .fields = {Strings("scenes", {}),
                       Strings("preloadedPlugins", {}),
                       Strings("enabledVRDevices", {}),
                       Strings("buildTags", {}),
                       Bool("reserved0", false),
                       Bool("reserved1", false),
                       Bool("reserved2", false),
                       Bool("reserved3", false),
                       Bool("reserved4", false),
                       Bool("reserved5", false),
                       Bool("reserved6", false),
                       Bool("hasShadows", true),
                       Bool("hasSoftShadows", true),
                       Bool("hasLocalLightShadows", true),
                       Bool("reserved7", false),
                       Bool("enableDynamicBatching", true),
                       Bool("usesOnMouseEvents", false),
                       Bool("hasClusterRendering", false).Align(),
                       String("m_Version", kEngineVersion),
                       Ints("m_GraphicsAPIs", {17, 16})},
            .version = 2,
            .pathID = 11};
}

StoredObject DefaultGraphicsSettings()
{
    // Without "useCascadedShadowMaps", shaders get the sun's shadow map itself, and not what is collected from it for
    // the image. Those in Resources/Shaders can't read it: everything would lie in shadow.
    const auto shader = [](std::string name) {
        return Struct(std::move(name), "BuiltinShaderSettings",
                      {Int("m_Mode", 1), Reference("m_Shader", "Shader", {})});
    };
    const auto tier = [](std::string name)
    {
        return Struct(std::move(name), "TierGraphicsSettings",
                      {Int("renderingPath", 1), Int("hdrMode", 1), Int("realtimeGICPUUsage", 25),
                       Bool("useCascadedShadowMaps", true), Bool("prefer32BitShadowMaps", false),
                       Bool("enableLPPV", true), Bool("useHDR", true).Align()});
    };
    const auto defines = [](std::string name) {
        return Sequence(std::move(name), "fixed_bitset", UInt("data", 0), {UInt("data", 0), UInt("data", 0)});
    };
    Field platformDefines = Struct("data", "PlatformShaderDefines",
                                   {Int("shaderPlatform", 0), defines("defines_Tier1"), defines("defines_Tier2"),
                                    defines("defines_Tier3").Align()});
    Field pipelineSettings = Map(
        "m_SRPDefaultSettings", std::map<std::string, ObjectRef>(),
        [](const std::string& pipeline) { return String("first", pipeline); },
        [](ObjectRef settings) { return Reference("second", "Object", settings); });

    return {.classID = 30,
            .className = "GraphicsSettings",
            .fields = {shader("m_Deferred"),
                       shader("m_DeferredReflections"),
                       shader("m_ScreenSpaceShadows"),
                       shader("m_DepthNormals"),
                       shader("m_MotionVectors"),
                       shader("m_LightHalo"),
                       shader("m_LensFlare"),
                       Int("m_VideoShadersIncludeMode", 2),
                       References("m_AlwaysIncludedShaders", "Shader", {}),
                       References("m_PreloadedShaders", "ShaderVariantCollection", {}),
                       Int("m_PreloadShadersBatchTimeLimit", -1),
                       Reference("m_SpritesDefaultMaterial", "Material", {}),
                       Reference("m_CustomRenderPipeline", "MonoBehaviour", {}),
                       Int("m_TransparencySortMode", 0),
                       Vector3("m_TransparencySortAxis", {0, 0, 1}),
                       tier("m_TierSettings_Tier1"),
                       tier("m_TierSettings_Tier2"),
                       tier("m_TierSettings_Tier3"),
                       Sequence("m_ShaderDefinesPerShaderCompiler", "vector", std::move(platformDefines), {}),
                       Bool("m_LightsUseLinearIntensity", false),
                       Bool("m_LightsUseColorTemperature", false).Align(),
                       UInt("m_DefaultRenderingLayerMask", 1),
                       Bool("m_LogWhenShaderIsCompiled", false).Align(),
                       std::move(pipelineSettings),
                       Int("m_LightProbeOutsideHullStrategy", 1),
                       Bool("m_CameraRelativeLightCulling", false),
                       Bool("m_CameraRelativeShadowCulling", false)},
            .version = 15,
            .pathID = 7};
}

StoredObject DefaultQualitySettings(const std::vector<std::string>& levels)
{
    const auto level = [](const std::string& name)
    {
        return Struct("data", "QualitySetting",
                      {String("name", name),
                       Int("pixelLightCount", 1),
                       Int("shadows", 1),
                       Int("shadowResolution", 0),
                       Int("shadowProjection", 1),
                       Int("shadowCascades", 1),
                       Float("shadowDistance", 20),
                       Float("shadowNearPlaneOffset", 3),
                       Float("shadowCascade2Split", 0.33333334F),
                       Vector3("shadowCascade4Split", {0.06666667F, 0.2F, 0.46666667F}),
                       Int("shadowmaskMode", 0),
                       Int("skinWeights", 2),
                       Int("globalTextureMipmapLimit", 0),
                       Sequence("textureMipmapLimitSettings", "vector",
                                Struct("data", "MipmapLimitSettings", {Int("limitBiasMode", 0), Int("limitBias", 0)})
                                    .Version(0),
                                {}),
                       Int("anisotropicTextures", 1),
                       Int("antiAliasing", 0),
                       Bool("softParticles", false),
                       Bool("softVegetation", false, 1),
                       Bool("realtimeReflectionProbes", false),
                       Bool("billboardsFaceCameraPosition", false),
                       Bool("useLegacyDetailDistribution", false).Align(),
                       Int("vSyncCount", 1),
                       Int("realtimeGICPUUsage", 25),
                       Float("lodBias", 0.7F),
                       Int("maximumLODLevel", 0),
                       Bool("enableLODCrossFade", true),
                       Bool("streamingMipmapsActive", false),
                       Bool("streamingMipmapsAddAllCameras", true).Align(),
                       Float("streamingMipmapsMemoryBudget", 512),
                       Int("streamingMipmapsRenderersPerFrame", 512),
                       Int("streamingMipmapsMaxLevelReduction", 2),
                       Int("streamingMipmapsMaxFileIORequests", 1024),
                       Int("particleRaycastBudget", 64),
                       Int("asyncUploadTimeSlice", 2),
                       Int("asyncUploadBufferSize", 16),
                       Bool("asyncUploadPersistentBuffer", true).Align(),
                       Float("resolutionScalingFixedDPIFactor", 1),
                       Reference("customRenderPipeline", "MonoBehaviour", {}).Align(),
                       Int("terrainQualityOverrides", 0),
                       Float("terrainPixelError", 1),
                       Float("terrainDetailDensityScale", 1),
                       Float("terrainBasemapDistance", 1000),
                       Float("terrainDetailDistance", 80),
                       Float("terrainTreeDistance", 5000),
                       Float("terrainBillboardStart", 50),
                       Float("terrainFadeLength", 5),
                       Int("terrainMaxTrees", 50).Align()})
            .Version(3);
    };
    return {.classID = 47,
            .className = "QualitySettings",
            .fields = {Int("m_CurrentQuality", int32_t(levels.size()) - 1), Vector("m_QualitySettings", levels, level),
                       Strings("m_TextureMipmapLimitGroupNames", {}), Int("m_StrippedMaximumLODLevel", 0)},
            .version = 5,
            .pathID = 12};
}

StoredObject DefaultRuntimeInitializeOnLoadManager()
{
    return {.classID = 300, .className = "RuntimeInitializeOnLoadManager", .pathID = 17};
}

StoredObject DefaultTagManager()
{
    std::vector<std::string> layers(32);
    layers[0] = "Default";
    layers[1] = "TransparentFX";
    layers[2] = "Ignore Raycast";
    layers[4] = "Water";
    layers[5] = "UI";
    const auto sortingLayer = [](const std::string& name) {
        return Struct("data", "SortingLayerEntry", {String("name", name), UInt("uniqueID", 0).Align()});
    };
    return {.classID = 78,
            .className = "TagManager",
            .fields = {Strings("tags", {}), Strings("layers", layers),
                       Vector("m_SortingLayers", std::vector<std::string>{"Default"}, sortingLayer)},
            .version = 2,
            .pathID = 3};
}

StoredObject DefaultAudioManager()
{
    return {.classID = 11,
            .className = "AudioManager",
            .fields = {Float("m_Volume", 1), Float("Rolloff Scale", 1), Float("Doppler Factor", 1),
                       Int("Default Speaker Mode", 2), Int("m_SampleRate", 0), Int("m_DSPBufferSize", 0),
                       Int("m_VirtualVoiceCount", 512), Int("m_RealVoiceCount", 32), String("m_SpatializerPlugin", ""),
                       String("m_AmbisonicDecoderPlugin", ""), Bool("m_DisableAudio", false),
                       Bool("m_VirtualizeEffects", true).Align(), Int("m_RequestedDSPBufferSize", 0)},
            .version = 2,
            .pathID = 4};
}

StoredObject DefaultTimeManager()
{
    return {.classID = 5,
            .className = "TimeManager",
            .fields = {Float("Fixed Timestep", 0.02F), Float("Maximum Allowed Timestep", 1 / 3.0F),
                       Float("m_TimeScale", 1), Float("Maximum Particle Timestep", 0.03F)},
            .pathID = 8};
}

StoredObject DefaultMonoManager()
{
    const auto hash = [](std::string name) { return [name](const Hash128& value) { return Hash(name, value); }; };
    return {
        .classID = 116,
        .className = "MonoManager",
        .fields = {Map("m_ScriptHashes", std::map<Hash128, Hash128>(), hash("first"), hash("second")),
                   Map(
                       "m_RuntimeClassHashes", std::map<int32_t, Hash128>(),
                       [](int32_t classID) { return Number("Type*", "first", uint64_t(classID), 4); }, hash("second")),
                   Sequence("m_Scripts", "set", Reference("data", "MonoScript", {}), {})},
        .version = 3,
        .pathID = 6};
}

StoredObject DefaultDelayedCallManager()
{
    return {.classID = 98, .className = "DelayedCallManager", .pathID = 9};
}

StoredObject DefaultShaderNameRegistry()
{
    Field names = Map(
        "m_ObjectToName", std::vector<std::pair<ObjectRef, std::string>>(),
        [](ObjectRef shader) { return Reference("first", "Shader", shader); },
        [](const std::string& name) { return String("second", name); });
    return {.classID = 94,
            .className = "ShaderNameRegistry",
            .fields = {Struct("m_Shaders", "NameToObjectMap", {std::move(names)}), Bool("m_PreloadShaders", false)},
            .pathID = 5};
}

StoredObject DefaultQuarnConnectSettings()
{
    const auto record = [](const std::string& name, std::vector<Field> fields)
    { return Struct(name, name, std::move(fields)); };
    return {.classID = 310,
            .className = "QuarnConnectSettings",
            .fields = {Bool("m_Enabled", false), Bool("m_TestMode", false).Align(), String("m_EventOldUrl", ""),
                       String("m_EventUrl", ""), String("m_ConfigUrl", ""), String("m_DashboardUrl", ""),
                       Int("m_TestInitMode", 0).Align(),
                       record("CrashReportingSettings", {String("m_EventUrl", ""), Bool("m_Enabled", false).Align(),
                                                         UInt("m_LogBufferSize", 10).Align()}),
                       record("QuarnPurchasingSettings", {Bool("m_Enabled", false), Bool("m_TestMode", false).Align()}),
                       record("QuarnAnalyticsSettings",
                              {Bool("m_Enabled", false), Bool("m_TestMode", false), Bool("m_InitializeOnStartup", true),
                               Bool("m_PackageRequiringCoreStatsPresent", false).Align()}),
                       record("QuarnAdsSettings", {Bool("m_Enabled", false), Bool("m_InitializeOnStartup", true),
                                                   Bool("m_TestMode", false).Align(), String("m_GameId", "")}),
                       record("PerformanceReportingSettings", {Bool("m_Enabled", false).Align()})},
            .pathID = 18};
}

StoredObject DefaultResourceManager(const std::multimap<std::string, ObjectRef>& resources)
{
    Field container = Map(
        "m_Container", resources, [](const std::string& path) { return String("first", path); },
        [](ObjectRef asset) { return Reference("second", "Object", asset); });
    Field dependency = Struct("data", "ResourceManager_Dependency",
                              {Reference("m_Object", "Object", {}), References("m_Dependencies", "Object", {})});
    return {.classID = 147,
            .className = "ResourceManager",
            .fields = {std::move(container), Sequence("m_DependentAssets", "vector", std::move(dependency), {})},
            .pathID = 13};
}

StoredObject PreloadData(const std::vector<ObjectRef>& assets)
{
    return {.classID = 150,
            .className = "PreloadData",
            .fields = {String("m_Name", "", 0x80001), References("m_Assets", "Object", assets),
                       Strings("m_Dependencies", {}), Bool("m_ExplicitDataLayout", false)}};
}

std::string BytesWithPreloadData(SerializedFile assets)
{
    std::vector<ObjectRef> preloaded;
    for (const StoredObject& asset : assets.objects)
        preloaded.push_back({0, asset.pathID});
    StoredObject preloadData = PreloadData(preloaded);
    preloadData.pathID = 1;
    assets.Add(std::move(preloadData));
    return assets.Bytes();
}

} // namespace GameData
