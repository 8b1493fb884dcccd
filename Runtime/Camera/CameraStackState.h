#pragma once

#include "Runtime/Camera/CameraStack.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Graphics/RenderTextures/StereoRenderTexture.h"

/// Where the cameras of a stack draw. The numbers are compared.
enum CameraStackTargetMode : uint32_t
{
    kTargetIntermediate = 0,
    kTargetExplicit = 1, ///< the target texture, or the surfaces that a script has set
    kTargetBackBuffer = 2,
    kTargetStereoIntermediate = 3,
    kTargetEyeTexture = 4,                ///< the XR display's own
    kTargetStereoIntermediateResolved = 5 ///< whose samples go into the eye texture
};

/// Textures of a camera's render, by the numbers that command buffers know. The last ones are for the render loops
/// alone.
enum BuiltinRenderTextureType : uint32_t
{
    kBuiltinRTCurrentActive = 1,
    kBuiltinRTCameraTarget = 2,
    kBuiltinRTDepth = 3,
    kBuiltinRTDepthNormals = 4,
    kBuiltinRTDepthCopy = 5,
    kBuiltinRTGBuffer0 = 10,
    kBuiltinRTGBuffer1 = 11,
    kBuiltinRTGBuffer2 = 12,
    kBuiltinRTGBuffer3 = 13,
    kBuiltinRTReflections = 14,
    kBuiltinRTMotionVectors = 15,
    kBuiltinRTGBuffer4 = 16,
    kBuiltinRTCount = 20
};

/// The state that the cameras of a stack share while they render: the target, which may be an intermediate texture that
/// is copied to its place at the end, and the textures that the render loops borrow.
///
///     CameraStackState state;
///     state.InitForStack(stack, isFirst);
///     GetRenderManager().SetCurrentCameraAndStackState(0, &state);
///     ... each camera renders into state.GetTargetTexture() ...
///     state.Release();
///
/// Main thread only.
class CameraStackState
{
public:
    CameraStackState() = default;
    CameraStackState(const CameraStackState&) = delete;

    void InitForStack(const CameraStack& stack, bool isFirstStack);
    void InitForCamera(Camera& camera); ///< for a camera that renders alone
    /// Gives everything back.
    void Release();

    /// Null stands for the back buffer, or the surfaces that a script has set.
    RenderTexture* GetTargetTexture();
    /// Called when a script changes the camera's target while the camera renders.
    void SetTargetTexture(RenderTexture* texture);
    /// The texture for the present eye. `wantsIntermediate` asks for the one that is used until the last camera has
    /// drawn.
    RenderTexture* GetStereoTargetTexture(bool wantsIntermediate);
    RenderTexture* GetEyeTexture() const { return stereoView.eyeTextures[eyeIndex & 1]; } ///< the display's own
    bool IsLastCamera() const { return currentCamera == lastCamera; }
    void SetEyeIndex(uint32_t eye) { eyeIndex = eye; }
    /// Called when the display goes on to another eye or render pass.
    void UpdateStereoView() { stereoView = StereoView::Ask(); }

    /// Lends a texture until the end of the stack. The first call decides what it is like; a width or height of -1 is
    /// the target's. Returns null, with a warning in the log, when it cannot be had.
    RenderTexture* GetBuiltinTemporaryRT(uint32_t type, RenderTextureDesc desc);
    /// Returns the texture if somebody has asked for it already, or null.
    RenderTexture* FindBuiltinTemporaryRT(uint32_t type) const
    {
        return type < kBuiltinRTCount ? m_TemporaryTextures[type] : nullptr;
    }

    CameraStackTargetMode targetMode = kTargetIntermediate;
    StereoRenderTexture intermediateTarget;
    Camera* currentCamera = nullptr;
    Camera* firstCamera = nullptr;
    Camera* lastCamera = nullptr;
    // The cameras that draw for one eye at the end of the stack; may be null
    Camera* leftEyeCamera = nullptr;
    Camera* rightEyeCamera = nullptr;
    CameraTargetBuffers targetBuffers;
    uint32_t eyeIndex = 0; ///< the display sets it when an eye begins
    StereoView stereoView;
    // See CameraStack
    bool forceIntermediate = false;
    bool usesCommandBufferEffects = false;
    bool hdr = false;
    bool deferred = false;
    bool msaa = false;
    bool dynamicResolution = false;
    bool isFirstOrStandalone = false;
    bool hasCommandBufferThatReadsTarget = false;

private:
    void Init(const CameraStack& stack, bool isFirst);
    void UpdateEyeCameras(const CameraStack& stack);
    CameraStackTargetMode ComputeTargetMode() const;
    CameraStackTargetMode ComputeStereoTargetMode() const;
    bool IsDynamicallyScalable() const;
    RenderTextureDesc MakeTargetDesc() const;
    bool HasTextureForEachEye() const;
    void FitToPicture(RenderTextureDesc& desc, const RenderTextureDesc& eye) const;
    RenderTextureDesc MakeStereoTargetDesc() const;

    RenderTexture* m_TemporaryTextures[kBuiltinRTCount] = {};
    uint32_t m_FailedTypes = 0; // a bit for each that could not be had
};

/// Makes a camera the one that renders, with a stack of its own.
///
///     StandaloneRenderScope scope(camera);
class StandaloneRenderScope
{
public:
    explicit StandaloneRenderScope(Camera& camera);
    StandaloneRenderScope(const StandaloneRenderScope&) = delete;
    ~StandaloneRenderScope();

    CameraStackState& GetState() { return m_State; }

private:
    const int32_t m_SavedCameraID;
    CameraStackState* const m_SavedState;
    CameraStackState m_State;
};
