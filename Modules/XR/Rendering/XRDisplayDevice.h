#pragma once

#include "Runtime/Modules/VRDeviceInterface.h"

struct XRRenderParameterDesc;
struct XRRenderPassDesc;
class XRDisplaySubsystem;

/// Whether the engine can draw both eyes into the slices of an array, on this graphics device.
bool CanDrawBothEyesAtOnce();

/// An XR display, as the engine knows it: its cameras, effects and scripts ask the VR device, and this answers for what
/// a plug-in has described. The old VR device, if there is one, keeps the operations that aren't taken over.
///
/// Scripts may have the engine's own cameras leave the display alone. Then only the settings stay. Main thread only.
///
/// Eyes below 2 are those of the present render pass. Greater ones name a pass by themselves.
class XRDisplayDevice final : public VRDeviceInterface
{
public:
    explicit XRDisplayDevice(XRDisplaySubsystem& display) : m_Display(display) {}
    XRDisplayDevice(const XRDisplayDevice&) = delete;

    void Install();
    void Uninstall();
    void SetServesCameras(bool isServing);

    // --- XRSettingsInterface ---

    bool IsDeviceActive() override;
    bool GetEnabled() override { return true; }
    int32_t GetGameViewRenderMode() override;
    bool SetGameViewRenderMode(int32_t mode) override;
    bool GetShowDeviceView() override;
    void SetShowDeviceView(bool isShown) override;
    float GetEyeTextureResolutionScale() override;
    void SetEyeTextureResolutionScale(float scale) override;
    int32_t GetEyeTextureWidth() override;
    int32_t GetEyeTextureHeight() override;
    RenderTextureDesc GetEyeTextureDesc() override;
    int32_t GetDeviceEyeTextureDimension() override { return GetEyeTextureDimension(); }
    float GetRenderViewportScale() override;
    void SetRenderViewportScale(float scale) override;
    float GetOcclusionMaskScale() override;
    void SetOcclusionMaskScale(float scale) override;
    bool GetUseOcclusionMesh() override;
    void SetUseOcclusionMesh(bool isUsed) override;
    core::string GetLoadedDeviceName() override;
    int32_t GetStereoRenderingMode() override;
    void* GetNativePtr() override;
    void UpdateEyeTextureMSAASetting() override;
    void SetFovZoomFactor(float factor) override;
    float GetFovZoomFactor() override;
    bool TryGetGPUTimeLastFrame(float& seconds) override;
    bool TryGetDroppedFrameCount(int32_t& count) override;
    bool TryGetFramePresentCount(int32_t& count) override;
    float GetStereoSeparation() override;
    bool ShouldRunInBackground() override { return true; }

    // --- XRDeviceInfoInterface, XRStartupInterface, XRCaptureInterface ---

    bool HandlesPresent() override;
    bool ControlsVSync() override;
    float GetRefreshRate() override;

    bool HandlesSplashScreen() override;
    void BeginSplashScreen() override;
    void UpdateSplashScreen() override;

    bool IsActive() override { return IsDeviceActive(); }
    void SetCaptureParameters(int32_t width, int32_t height, int32_t stereoMode) override;
    std::unique_ptr<Image> Capture() override;

    // --- VRDeviceInterface ---

    Vector3f GetLocalPosition(uint32_t node) override;
    Quaternionf GetLocalRotation(uint32_t node) override;

    int32_t GetRenderPassCount() override;
    int32_t GetNextRenderPass(int32_t pass) override;
    int32_t GetRenderPassIndex() override { return m_Pass; }
    void SetRenderPassIndex(int32_t pass) override { m_Pass = pass; }
    int32_t GetFirstEye() override { return 0; }
    int32_t GetEndEye() override;

    bool RendersStereo() override { return GetRenderPassCount() > 0; }
    StereoRenderingPath GetStereoRenderingPath() override;
    bool CanRenderBothEyesInOnePass() override;
    bool ExcludesSingleCull() override;
    Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye eye) override;
    Matrix4x4f GetEyeProjectionMatrix(const Camera& camera, StereoEye eye) override;
    bool ProvidesFieldOfView() override { return true; }
    float GetFieldOfView() override;

    float GetEyeAspect(const Rectf& viewport, StereoEye eye, SinglePassStereo mode) override;
    void PrepareCulling(StereoEye eye) override { m_CullingPassOverride = eye; }
    void GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float& separation) override;
    void BeginEye(Camera& camera, StereoEye eye, SinglePassStereo mode) override;
    void EndEye(Camera& camera, StereoEye eye) override;
    bool IsRenderingEye() override { return m_Eye >= 0; }
    bool EyeViewportCoversTarget() override;
    void DrawOcclusionMesh(const Rectf& viewport) override;
    Rectf GetTextureViewport(bool startsAtOrigin) override;
    bool GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& viewport) override;
    void SetStackRendersForward(bool isForward) override;
    bool IsRenderViewportScaleEnabled() override;

    bool HasEyeTexture() override;
    RenderTexture* GetEyeTexture(StereoEye eye) override;
    RenderTexture* GetEyeRenderTarget(StereoEye eye) override { return GetEyeTexture(eye); }
    int32_t GetEyeTextureDimension() override;
    bool HasEyeTexturesOfItsOwnKind() override { return true; }
    RenderTextureDesc GetStereoTextureDesc() override;
    GraphicsFormat GetEyeTextureDepthStencilFormat() override;
    bool WantsDepthExposed() override;
    void SubmitStack(const StereoRenderTexture& pictures, bool needsResolve) override;
    void ApplyCameraMSAA(Camera* camera) override;
    void MirrorToGameView() override;

private:
    static void RefreshSettings(void* device);

    /// Finds a pass. Returns null when there is none.
    const XRRenderPassDesc* FindPass(int32_t pass) const;
    /// The description of a pass. Without such a pass, all is zero.
    const XRRenderPassDesc& GetPass(int32_t pass) const;
    const XRRenderParameterDesc& GetParameter(int32_t eye) const;
    Rectf GetViewport(int32_t eye) const;
    /// The place of the present camera's picture in the eye's texture.
    Rectf GetPlace(int32_t eye) const;
    RenderTexture* GetPassTexture(int32_t pass) const;
    RenderTexture* GetPresentTexture() const;
    void BlitDepth(RenderTexture& source, int32_t eye, bool isOnItsWay, bool isForBothEyes) const;

    XRDisplaySubsystem& m_Display;
    int32_t m_Eye = -1; // that is being drawn
    int32_t m_Pass = 0;
    Rectf m_CameraPart{0, 0, 1, 1}; // of what the eyes see: the present or the last camera's
    uint32_t m_CullingPassOverride = 0;
    int32_t m_CaptureWidth = 0;
    int32_t m_CaptureHeight = 0;
    int32_t m_CaptureMode = 0;
};
