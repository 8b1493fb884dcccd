#pragma once

#include "Modules/VR/VRDeviceRecord.h"
#include "Modules/VR/VRDeviceSDKTable.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Modules/VRDeviceInterface.h"

#include <cmath>
#include <memory>

class LegacyVRInputManager;
class Material;
class VREyeTextures;
class VRSplashScreen;

/// Whether two scales are the same, but for a difference that nobody sees.
inline bool IsSameVRScale(float a, float b)
{
    return std::abs(a - b) <= 0.000001F;
}

/// The engine's own head-mounted display, driven through a plug-in: VRDeviceSDKTable.h. VRDeviceManager makes it, and
/// there is one at most.
///
/// It is initialized, then enabled, and active as soon as the display is connected: from then on cameras draw for it.
/// When the display goes, so do the eyes' textures, and scripts see a device that is enabled but not active. In each
/// frame come BeginFrame, for each camera and eye BeginEye and EndEye, then MirrorToGameView, SubmitFrame and EndFrame.
///
/// Main thread only, but for what the interfaces allow other threads.
class VRDevice final : public VRDeviceInterface
{
public:
    explicit VRDevice(const VRDeviceRecord& record);
    VRDevice(const VRDevice&) = delete;
    ~VRDevice();

    /// Starts the plug-in. Call it once, before anything else. Returns false when the plug-in refuses; then only
    /// Shutdown may follow.
    bool Initialize(bool isEnabled);
    void Shutdown() override;
    /// Makes the eyes' textures and takes part in frames from now on, if the display is connected.
    void Activate();
    void ReleaseEyeTextures();

    /// Finds out whether the display is still there. Called every frame.
    void CheckForDevice();
    /// Follows the plug-in's wishes to pause the player. Called every frame, and now and then while the player is
    /// paused.
    void UpdateFocusAndPause();
    /// Whether the plug-in wants the application to end.
    bool WantsQuit() const;
    /// Makes the headset's own output and input for sound take the place of the system's.
    void ApplyAudioDevices();
    /// Puts the cameras back to where the scene had them.
    void ForgetTrackedCameras();

    /// The table through which all parts of the device talk to the plug-in.
    VRDeviceSDKTable& GetSDKTable() { return m_SDK; }
    LegacyVRInputManager* GetInputManager() const { return m_InputManager.get(); }
    void SendEvent(VRDeviceEvent event, uint32_t data = 0) const;
    bool IsPositionalTrackingDisabled() const { return !m_PositionalTracking; }
    void SetPositionalTrackingDisabled(bool isDisabled) { m_PositionalTracking = !isDisabled; }
    void Recenter();

    // --- XRSettingsInterface ---

    bool IsDeviceActive() override { return m_Running; }
    bool GetEnabled() override { return m_Active; }
    int32_t GetGameViewRenderMode() override;
    bool SetGameViewRenderMode(int32_t mode) override;
    bool GetShowDeviceView() override { return m_ShowDeviceView; }
    void SetShowDeviceView(bool isShown) override;
    float GetEyeTextureResolutionScale() override { return m_RenderScale; }
    void SetEyeTextureResolutionScale(float scale) override;
    int32_t GetEyeTextureWidth() override;
    int32_t GetEyeTextureHeight() override;
    RenderTextureDesc GetEyeTextureDesc() override;
    int32_t GetDeviceEyeTextureDimension() override;
    float GetRenderViewportScale() override { return m_RenderViewportScale; }
    void SetRenderViewportScale(float scale) override;
    float GetOcclusionMaskScale() override { return m_OcclusionMaskScale; }
    void SetOcclusionMaskScale(float scale) override;
    bool GetUseOcclusionMesh() override { return m_UseOcclusionMesh; }
    void SetUseOcclusionMesh(bool isUsed) override { m_UseOcclusionMesh = isUsed; }
    core::string GetLoadedDeviceName() override;
    int32_t GetStereoRenderingMode() override { return int32_t(m_StereoRenderingMode); }
    void* GetNativePtr() override { return m_SDK.nativeDevice; }
    void UpdateEyeTextureMSAASetting() override;
    void SetFovZoomFactor(float factor) override;
    float GetFovZoomFactor() override { return m_FovZoomFactor; }
    bool TryGetGPUTimeLastFrame(float& seconds) override;
    bool TryGetDroppedFrameCount(int32_t& count) override;
    bool TryGetFramePresentCount(int32_t& count) override;
    float GetStereoSeparation() override;
    bool ShouldRunInBackground() override { return m_Running && m_SDK.runsInBackground; }

    // --- XRDeviceInfoInterface ---

    bool HandlesPresent() override { return m_Running && m_SDK.handlesPresent; }
    bool ControlsVSync() override;
    float GetRefreshRate() override { return m_Running ? m_SDK.refreshRate : 0; }

    // --- XRStartupInterface. See VRSplashScreen.h ---

    bool HandlesSplashScreen() override;
    void BeginSplashScreen() override;
    void UpdateSplashScreen() override;

    // --- XRCaptureInterface ---

    bool IsActive() override { return m_Running && !m_Record.refusesCapture; }
    void SetCaptureParameters(int32_t width, int32_t height, int32_t stereoMode) override;
    std::unique_ptr<Image> Capture() override;

    // --- VRDeviceInterface: the device ---

    void Deactivate() override;
    void SetEnabled(bool isEnabled) override;
    bool IsUnloadPrevented() override { return m_SDK.cannotUnload; }
    void* GetPreferredGraphicsDevice(GfxDeviceType type) override;
    void* GetNativeContext() override { return m_SDK.nativeContext; }
    bool HasCapabilities(uint32_t mask) override { return (m_StartedSubsystemKinds & mask) == mask; }
    bool HasDeviceFeatureFlag() override { return m_Running && m_SDK.featureFlag; }
    bool AllowsPauseChange(PlayerPauseState current, PlayerPauseState requested) override;
    void RecreateWindow(bool isRecreated) override;
    void HandleGraphicsDeviceEvent(int32_t event, uint64_t data) override;
    void SetDeviceOption(uint64_t option) override { m_NativeContext = option; }
    core::string GetDeviceModel() override;
    float GetAspectRatio() override { return m_SDK.aspectRatio; }
    float GetUserDeviceIPD() override;
    int32_t GetUserPresence() override { return m_UserPresence; }

    bool GetPluginCapability1() override { return m_Record.capability1; }
    bool GetPluginCapability2() override { return m_Record.capability2; }
    bool GetPluginCapability3() override { return m_Record.usesSeparateEyeCameras; }
    bool GetPluginCapability4() override { return m_Record.capability4; }
    bool GetPluginCapability5() override { return m_Record.capability5; }
    bool GetPluginCapability6() override { return m_Record.capability6; }
    bool GetPluginCapability7() override { return m_Record.capability7; }
    bool GetPluginStatus() override { return m_Connected; }
    uint64_t CallPluginFunction1(uint64_t first, uint64_t second) override;
    uint64_t CallPluginFunction2(uint64_t first, uint64_t second) override;
    uint64_t CallPluginFunction3() override { return ShouldPause(); }
    uint64_t CallPluginFunction4(uint64_t image, uint64_t position, uint64_t size) override;
    void CallPluginFunction5() override;
    uint64_t CallPluginFunction6() override;
    void CallPluginFunction7(uint64_t argument) override;
    int32_t CallPluginFunction8() override;

    // --- Tracking ---

    bool HasTracking() override { return m_InputManager != nullptr; }
    Vector3f GetLocalPosition(uint32_t node) override;
    Quaternionf GetLocalRotation(uint32_t node) override;
    bool SetTrackingSpaceType(int32_t type) override;
    int32_t GetTrackingSpaceType() override;
    void AttachCameraToTracking(Camera& camera) override;
    void DetachCameraFromTracking(Camera& camera) override;
    void DisableAutoCameraTracking(Camera* camera, bool isDisabled) override;
    Vector3f GetPlayAreaDimension() override;
    Vector3f GetTrackedAreaDimension() override;
    void GetPlayAreaGeometry(dynamic_array<Vector3f>& points) override;
    void GetTrackedAreaGeometry(dynamic_array<Vector3f>& points) override;
    bool TryGetBoundaryDimensions(Vector3f& dimensions, uint32_t area) override;
    bool TryGetBoundaryGeometry(dynamic_array<Vector3f>& points, uint32_t area) override;
    bool IsBoundaryConfigured() override;
    void SetBoundaryVisible(bool isVisible) override;
    bool IsBoundaryVisible() override;

    // --- A frame ---

    void UpdateDevice() override;
    void NotifyFrameStart() override;
    void BeginFrame() override;
    void SubmitFrame() override;
    void EndFrame() override;
    int32_t GetRenderPassCount() override;
    int32_t GetNextRenderPass(int32_t pass) override { return GetRenderPassCount(); } // all eyes are drawn in the first
    int32_t GetRenderPassIndex() override { return 0; }

    // --- Cameras ---

    StereoRenderingPath GetStereoRenderingPath() override;
    bool CanRenderBothEyesInOnePass() override;
    Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye eye) override;
    Matrix4x4f GetEyeProjectionMatrix(const Camera& camera, StereoEye eye) override;
    bool ProvidesFieldOfView() override { return m_Running && m_SDK.providesFieldOfView; }
    float GetFieldOfView() override { return m_SDK.fieldOfView; }
    float GetEyeAspect(const Rectf& viewport, StereoEye eye, SinglePassStereo mode) override;
    void BeginCamera(Camera& camera, bool isCulledOnce) override;
    void GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float& separation) override;
    void BeginEye(Camera& camera, StereoEye eye, SinglePassStereo mode) override;
    void EndEye(Camera& camera, StereoEye eye) override;
    bool IsRenderingEye() override { return m_CurrentEye >= 0; }
    bool EyeViewportCoversTarget() override;
    void DrawOcclusionMesh(const Rectf& viewport) override;
    bool DrawsSkyAtInfinity() override { return m_Running && !m_SDK.keepsSkyFinite; }
    Rectf GetTextureViewport(bool startsAtOrigin) override;
    Vector2f GetEyeTextureScale() override;
    bool GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& viewport) override;
    void SetStackRendersForward(bool isForward) override;
    bool IsRenderViewportScaleEnabled() override { return m_ViewportScaleSupported; }

    // --- The eyes' textures ---

    bool HasEyeTexture() override { return m_Running && m_EyeTexturesAllocated; }
    RenderTexture* GetEyeTexture(StereoEye eye) override;
    RenderTexture* GetEyeRenderTarget(StereoEye eye) override;
    int32_t GetEyeTextureDimension() override;
    RenderTextureDesc GetStereoTextureDesc() override;
    GraphicsFormat GetEyeTextureDepthStencilFormat() override;
    bool WantsDepthExposed() override;
    void MarkEyeTexturesDirty() override { m_RecreateEyeTextures = true; }
    void SubmitStack(const StereoRenderTexture& pictures, bool needsResolve) override;
    void ApplyCameraMSAA(Camera* camera) override;
    void MirrorToGameView() override;
    bool CreateEyeTextureResources(uint64_t present, const RenderSurfaceBase* surface, bool* isDevicesOwn,
                                   void** nativeTexture, uint32_t* textureSet, uint32_t* eye) override;
    bool DestroyEyeTextureResources(void* reserved, const RenderSurfaceBase* surface) override;
    bool GetFoveationImage(uint64_t argument, uint32_t width, uint32_t height, void** nativeImage) override;

private:
    /// A camera as it was before BeginEye changed it. What an eye sees follows from it.
    struct EyeCamera
    {
        int32_t instanceID = 0;
        Matrix4x4f view;
        Rectf viewport;
        bool isInHalf = false; ///< it is drawn alone, into a texture for both eyes
    };

    void RegisterFrameCallbacks(bool isRegistered);
    void SyncRenderThread() const;
    /// Waits for the render thread, and then tells the plug-in that it may use the graphics device.
    void ResetRenderState() const;
    void UpdateUserPresence();
    bool ShouldPause() const;
    void UpdateTrackedCameras();

    // The eyes' textures
    bool CreateEyeTextures();
    bool TryCreateEyeTextures();
    int32_t GetWantedAntiAliasing() const; ///< 1 where the game's setting can't be had
    void DestroyEyeTextureObjects();
    VREyeViewport GetDeviceEyeViewport() const;
    /// Whether both eyes' pictures are halves of what is drawn into.
    bool AreEyesSideBySide() const;
    void MirrorEyeTextures(uint32_t mode, RenderTexture* target);
    void ReleaseCaptureTexture();

    // What an eye sees
    Matrix4x4f GetCameraView(const Camera& camera) const;
    Matrix4x4f GetTrackedEyeView(const Camera& camera, StereoEye eye) const;
    Matrix4x4f ComputeEyeProjection(const Camera& camera, StereoEye eye, float offset);
    float GetTrackedEyeDistance() const;

    const VRDeviceRecord m_Record; // a copy: the registry's one may move, or be replaced
    VRDeviceSDKTable m_SDK = {};
    std::unique_ptr<LegacyVRInputManager> m_InputManager;
    std::unique_ptr<VRSplashScreen> m_SplashScreen;
    std::unique_ptr<VREyeTextures> m_EyeTextures; // null while the device has none
    int32_t m_SavedFullscreenMode = 0;
    bool m_Active = false; // enabled
    bool m_Connected = false;
    int32_t m_UserPresence = -1;
    bool m_ReloadOnReconnect = false;
    bool m_Running = false;
    bool m_EyeTexturesAllocated = true; // false while the plug-in pauses the player in the background
    bool m_ClearMirrorPending = false;  // the window still has the last picture
    bool m_ShowDeviceView = true;
    bool m_RecreateEyeTextures = false;
    uint64_t m_NativeContext = 0; // the RenderTexture that takes the window's place, or 0
    float m_RenderScale = 1;
    float m_RenderViewportScale = 1;
    float m_OcclusionMaskScale = 1;
    int32_t m_CurrentEye = -1;
    uint32_t m_SavedRenderState = 0; // a CPU fence, or 0
    bool m_PauseChangeInProgress = false;
    PlayerPauseState m_DevicePauseLevel{};
    PlayerPauseState m_PlayerPauseLevel{};
    bool m_AdapterQueryFailed = false;
    bool m_FirstEyeOfFrame = true; // still to come
    bool m_ViewportScaleSupported = true;
    bool m_UseOcclusionMesh = true;
    bool m_PositionalTracking = true;
    uint32_t m_EyeTextureLayout = 0;    // a VREyeTextureLayout
    uint32_t m_StereoRenderingMode = 0; // a SinglePassStereo
    GUID m_AudioOutputId;
    GUID m_AudioInputId;
    float m_FovZoomFactor = 1;
    core::hash_set<int32_t> m_UntrackedCameras;
    PPtr<RenderTexture> m_CaptureTexture;
    int32_t m_CaptureMode = 0;
    uint32_t m_StartedSubsystemKinds = 0;
    EyeCamera m_EyeCamera;
    PPtr<Material> m_OcclusionMaterial;
};
