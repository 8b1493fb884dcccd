#pragma once

#include "Runtime/Camera/CameraState.h"
#include "Runtime/Camera/RenderLoop.h"
#include "Runtime/Camera/TemporaryTargetMap.h"
#include "Runtime/CommandBuffers/CommandBufferEvents.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Math/RectInt.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <optional>

class GfxDevice;
class Material;
class RenderNodeQueue;
class RenderTexture;
struct RenderTextureDesc;
class RuntimeScene;
class Texture;
struct CameraTargetBuffers;
struct CullResults;
struct GlobalShaderProperties;
struct LODParameters;
struct Plane;
struct SceneCullingParameters;
enum SinglePassStereo : uint32_t;
enum StereoEye : uint32_t;

/// Moments at which a camera's command buffers run, in the numbers that scripts know.
enum CameraEvent : int32_t
{
    kBeforeDepthTexture,
    kAfterDepthTexture,
    kBeforeDepthNormalsTexture,
    kAfterDepthNormalsTexture,
    kBeforeGBuffer,
    kAfterGBuffer,
    kBeforeLighting,
    kAfterLighting,
    kBeforeFinalPass,
    kAfterFinalPass,
    kBeforeForwardOpaque,
    kAfterForwardOpaque,
    kBeforeImageEffectsOpaque,
    kAfterImageEffectsOpaque,
    kBeforeSkybox,
    kAfterSkybox,
    kBeforeForwardAlpha,
    kAfterForwardAlpha,
    kBeforeImageEffects,
    kAfterImageEffects,
    kAfterEverything,
    kBeforeReflections,
    kAfterReflections,
    kBeforeHaloAndLensFlares,
    kAfterHaloAndLensFlares,
    kCameraEventCount
};

/// Bits that go with a camera through its rendering.
enum CameraRenderFlags : uint32_t
{
    kRenderFlagExplicit = 1,         ///< also while the camera is disabled
    kRenderFlagStereoSideBySide = 2, ///< both eyes in one pass
    kRenderFlagSetRenderTarget = 4,
    kRenderFlagDontRestore = 16, ///< the device's state stays as the camera leaves it
    kRenderFlagNoScriptCallbacks = 64,
    kRenderFlagAfterDeferred = 128, ///< the forward loop draws what the deferred one could not
    kRenderFlagStereoInstancing = 0x100,
    kRenderFlagStereoMultiview = 0x200
};

/// The camera's settings, as the shaders and loops of one render see them.
struct CameraRenderingParams
{
    Matrix4x4f worldToCameraMatrix;
    Matrix4x4f projectionMatrix;
    Vector3f position;
    float stereoSeparation;
};

/// Matrices that somebody changes for a while.
struct CameraMatrixState
{
    Matrix4x4f worldToCameraMatrix;
    Matrix4x4f projectionMatrix;
    Matrix4x4f nonObliqueProjectionMatrix;
    bool implicitWorldToCameraMatrix;
    ProjectionMatrixMode projectionMatrixMode;
    bool implicitNonObliqueProjectionMatrix;
};

/// Converts many points for one camera.
struct CameraProjectionCache
{
    Rectf pixelRect;
    RectInt viewport; ///< the same, rounded
    Matrix4x4f cameraToWorld;
    Matrix4x4f worldToClip;
    bool isOnScreen; ///< the camera has no target texture
};

enum CameraCullingOptions : uint32_t
{
    kCullExplicit = 1, ///< also when a script disables the camera meanwhile
    kCullOccluded = 2, ///< leaves out what lies hidden
    kCullShadows = 4,
    kCullReflectionProbes = 8,
    kCullForBothEyes = 16
};

/// A request to find out what a camera sees.
struct CameraCullingRequest
{
    Shader* replacementShader = nullptr; ///< instead of the camera's own
    int32_t replacementTag = 0;          ///< the tag's number
    uint32_t options = 0;                ///< CameraCullingOptions
};

/// Whether the near plane does not face the camera.
inline bool IsObliqueProjection(const Matrix4x4f& projection)
{
    return projection.Get(2, 0) != 0 || projection.Get(2, 1) != 0;
}

/// Whether the projection neither shears nor looks past the middle.
bool IsCenteredProjection(const Matrix4x4f& projection);

/// A viewpoint from which the scenes are seen. While it is enabled, the render manager has it render in every frame.
///
///     Camera& camera = *gameObject.GetComponent<Camera>();
///     camera.SetFov(40);
///     const Vector3f onScreen = camera.WorldToScreenPoint(lamp.GetPosition(), kStereoEyeMono);
///
/// A camera looks along the negative z axis of its own space, with x to the right and y up. Its projection maps near to
/// far to -1 ... 1; devices that want something else convert it themselves. Pixels begin in the lower left corner.
///
/// Each matrix follows the transform and the settings until somebody sets it, and again after a reset. Setters clamp
/// what does not make sense, and tell others of changes. Main thread only.
class Camera : public Behaviour, public CameraState
{
    DECLARE_NATIVE_CLASS(Camera, Behaviour, 20)
    DECLARE_OBJECT_TRANSFER()

public:
    using State = CameraState;

    Camera(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();
    static void CleanupClass();

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override { Reset(); }
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- Settings ---

    void SetFov(float fieldOfView);
    /// While a head-mounted display is worn, the field of view is the display's.
    float GetEffectiveFieldOfView();
    void RestoreFieldOfViewAfterXR();
    void SetNear(float distance) { SetProjectionValue(m_NearClip, distance); }
    void SetFar(float distance) { SetProjectionValue(m_FarClip, distance); }
    void SetOrthographicSize(float size) { SetProjectionValue(m_OrthographicSize, size); }
    void SetOrthographic(bool isOrthographic);
    void SetBackgroundColor(const ColorRGBAf& color) { Set(m_BackGroundColor, color); }
    void SetClearFlags(uint32_t flags) { Set(m_ClearFlags, flags); }
    void SetCullingMask(uint32_t mask) { Set(m_CullingMask.m_Bits, mask); }
    void SetEventMask(uint32_t mask) { Set(m_EventMask, mask); }
    void SetDepth(float depth);
    int32_t GetTargetDisplay() const { return m_TargetDisplay; }
    void SetTargetDisplay(int32_t display);
    void SetTargetEye(StereoTargetEyeMask eyes);
    void SetRenderingPath(int32_t path) { Set(m_RenderingPath, path); }
    void SetHDR(bool allow) { Set(m_HDR, allow); }
    void SetAllowMSAA(bool allow) { Set(m_AllowMSAA, allow); }
    void SetForceIntoRT(bool force) { Set(m_ForceIntoRT, force); }
    bool GetAllowDynamicResolution() const; ///< whether it is allowed, and the device can do it
    void SetAllowDynamicResolution(bool allow) { Set(m_AllowDynamicResolution, allow); }
    void SetTransparencySortMode(int32_t mode);
    void SetTransparencySortAxis(const Vector3f& axis);
    /// Distances for fewer than 32 layers leave the other layers as they are.
    void SetLayerCullDistances(const float* distances, size_t count);
    void SetDepthTextureMode(uint32_t mode);
    void SetReplacementShader(const Shader* shader, core::string_ref tag);
    Shader* GetReplacementShader() const;
    /// The rendering path that this camera takes on this device.
    int32_t CalculateRenderingPath();
    /// Says in words what the camera asks for and cannot have.
    dynamic_array<core::string> GetCameraBufferWarnings();

    /// The only scene that the camera sees; null for all. Unloading the scene sets the camera free.
    RuntimeScene* GetScene() const;
    void SetScene(const RuntimeScene* scene);

    /// Takes over place, layer and settings of another.
    void CopyFrom(const Camera& other);

    // --- The physical camera ---

    bool GetUsePhysicalProperties() const { return m_projectionMatrixMode == kProjectionPhysical; }
    void SetUsePhysicalProperties(bool use);
    void SetFocalLength(float length);
    void SetSensorSize(const Vector2f& size);
    void SetLensShift(const Vector2f& shift);
    void SetGateFitMode(GateFitMode mode);
    void SetIso(int32_t iso);
    void SetShutterSpeed(float seconds);
    void SetAperture(float aperture);
    void SetFocusDistance(float distance);
    void SetBladeCount(int32_t count);
    void SetCurvature(const Vector2f& curvature);
    void SetBarrelClipping(float clipping);
    void SetAnamorphism(float anamorphism);
    float GetGateFittedFieldOfView() const;
    Vector2f GetGateFittedLensShift() const;
    Vector3f GetLocalSpaceAim() const;

    static float FieldOfViewToFocalLength(float fieldOfView, float sensorSize);
    static float FocalLengthToFieldOfView(float focalLength, float sensorSize);
    static float HorizontalToVerticalFieldOfView(float horizontal, float aspect);
    static float VerticalToHorizontalFieldOfView(float vertical, float aspect);
    static void CalculatePhysicalProjectionMatrix(Matrix4x4f& out, const Vector2f& sensorSize, Vector2f lensShift,
                                                  GateFitMode gateFit, float focalLength, float zNear, float zFar,
                                                  float aspect);

    // --- Matrices ---

    const Matrix4x4f& GetWorldToCameraMatrix();
    void SetWorldToCameraMatrix(const Matrix4x4f& matrix);
    void ResetWorldToCameraMatrix() { m_ImplicitWorldToCameraMatrix = true; }
    /// The view that follows from the transform, even while another one is set.
    Matrix4x4f ComputeImplicitWorldToCameraMatrix() const;
    Matrix4x4f GetCameraToWorldMatrix();

    const Matrix4x4f& GetProjectionMatrix();
    void SetProjectionMatrix(const Matrix4x4f& matrix);
    void ResetProjectionMatrix();
    /// For an orthographic camera, the last two arguments don't matter: it has its own.
    Matrix4x4f CalculateProjectionMatrix(float zNear, float zFar, float fieldOfView, float aspect) const;
    /// The near plane lies at this distance, and faces the camera.
    Matrix4x4f GetProjectionMatrixWithNearPlane(float zNear);
    /// The near plane lies in `clipPlane`, which is given in the camera's space.
    Matrix4x4f CalculateObliqueMatrix(const Vector4f& clipPlane);
    const Matrix4x4f& GetNonJitteredProjectionMatrix();
    void SetNonJitteredProjectionMatrix(const Matrix4x4f& matrix);
    float GetProjectionNear();
    float GetProjectionFar();

    const Matrix4x4f& GetWorldToClipMatrix();
    Matrix4x4f GetClipToWorldMatrix();
    const Matrix4x4f& GetCullingMatrix();
    void SetCullingMatrix(const Matrix4x4f& matrix);
    void ResetCullingMatrix() { m_ImplicitCullingMatrix = true; }

    void SetAspect(float aspect);
    void ResetAspect();

    void SaveMatrixState(CameraMatrixState& state) const;
    void RestoreMatrixState(const CameraMatrixState& state);

    // These are for motion vectors: what the camera saw a frame ago, and what it sees in this one
    const Matrix4x4f& GetPreviousViewProjectionMatrix() const { return m_PreviousViewProjectionMatrix; }
    void SetLastViewProjectionMatrix(const Matrix4x4f& matrix) { m_LastViewProjectionMatrix = matrix; }
    void SetStereoLastViewProjectionMatrix(StereoEye eye, const Matrix4x4f& matrix)
    {
        m_StereoLastViewProjectionMatrices[eye] = matrix;
    }
    const Matrix4x4f& GetStereoPreviousViewProjectionMatrix(StereoEye eye) const
    {
        return m_StereoPreviousViewProjectionMatrices[eye];
    }
    void StorePreviousViewProjectionMatrices();
    void ResetMotionVectorMatrices(); ///< as if the camera had not moved

    // --- Culling ---

    /// Whether the camera can see anything at all.
    bool IsValidToRender();
    void CalculateCullingParameters(SceneCullingParameters& parameters);
    /// How large the camera sees things, for the choice of their levels of detail.
    LODParameters GetLODParameters();
    /// `base` is added to the far distance.
    void CalculateFarPlaneCullingPlanes(Plane (&planes)[6], const Matrix4x4f& worldToClip, float& base, bool forceExact,
                                        float farDistance);
    uint64_t GetSceneCullingMask() const;
    Vector3f GetPosition() const;

    // --- Rectangles. "Scaled" ones are as large as dynamic resolution leaves them. ---

    static constexpr bool kScaled = true;
    Rectf GetTargetRect(bool isStereo = false, bool isScaled = false);
    Rectf GetPixelRect(bool isScaled = false);
    RectInt GetPixelRectInt(bool isScaled = false);
    void SetPixelRect(const Rectf& rect);
    void SetNormalizedViewportRect(const Rectf& rect);
    /// The part of a texture into which the camera draws. With `adjustForXR` and a head-mounted display, that is all of
    /// it, unless the texture holds whole eyes.
    Rectf GetNormalizedViewportRect(const RenderTexture* texture, bool adjustForXR) const;
    bool IsScaledByDynamicResolution() const;
    /// The rectangle into which it draws on its present target, in pixels.
    Rectf GetRenderRectangle();

    // --- Places. z is the distance in front of the camera; viewport points go from (0, 0) to (1, 1). ---

    Vector3f WorldToScreenPoint(const Vector3f& world, StereoEye eye, bool* isInFront = nullptr);
    Vector3f WorldToViewportPoint(const Vector3f& world, StereoEye eye);
    static Vector3f WorldToViewportPoint(const CameraProjectionCache& cache, const Vector3f& world);
    Vector3f ScreenToWorldPoint(const Vector3f& screen, StereoEye eye);
    Vector3f ViewportToWorldPoint(const Vector3f& viewport, StereoEye eye);
    Ray ScreenPointToRay(const Vector2f& screen, StereoEye eye);
    Ray ViewportPointToRay(const Vector2f& viewport, StereoEye eye);
    Vector3f ViewportToScreenPoint(const Vector3f& viewport);
    Vector3f ScreenToViewportPoint(const Vector3f& screen);
    Vector3f ViewportToCameraPoint(const Vector3f& viewport, StereoEye eye);
    CameraProjectionCache GetProjectionCache(StereoEye eye, bool isScaled);
    /// The width and height of what is seen at this distance.
    Vector2f GetFrustumPlaneSizeAt(float distance);
    float GetFarPlaneWorldWidth();
    /// The corners are in the camera's space: lower left, upper left, upper right, lower right.
    void CalculateFrustumCorners(const Rectf& viewport, float distance, StereoEye eye, Vector3f (&corners)[4]);

    // --- Both eyes, for head-mounted displays ---

    /// With `isRequested`, true even without a display that is worn.
    bool GetStereoEnabled(bool isRequested = false) const;
    bool GetStereoEnabledForScript() const;
    /// The eye that is being drawn; mono without stereo.
    StereoEye GetStereoActiveEye() const;
    const Matrix4x4f& GetStereoViewMatrix(StereoEye eye);
    void SetStereoViewMatrix(StereoEye eye, const Matrix4x4f& matrix);
    void ResetStereoViewMatrices() { m_StereoViewMatrixMode = kStereoViewsFromDisplay; }
    const Matrix4x4f& GetStereoProjectionMatrix(StereoEye eye);
    void SetStereoProjectionMatrix(StereoEye eye, const Matrix4x4f& matrix);
    void ResetStereoProjectionMatrices() { m_ImplicitStereoProjectionMatrices = true; }
    const Matrix4x4f& GetStereoViewProjectionMatrix(StereoEye eye);
    Matrix4x4f GetStereoProjectionMatrixWithNearPlane(StereoEye eye, float zNear);
    const Matrix4x4f& GetStereoNonJitteredProjectionMatrix(StereoEye eye);
    void CopyStereoDeviceProjectionMatrixToNonJittered(StereoEye eye);
    float GetStereoSeparation() const;
    SinglePassStereo GetSinglePassStereoMode() const;
    /// Whether one cull serves both eyes.
    bool IsSinglePassStereoCullable() const;
    bool AreStereoViewMatricesWithinSingleCullTolerance();
    void SetStereoDeviceMatrices(GfxDevice& device, SinglePassStereo mode, bool appliesViewportScale);
    // Scripts call these, and may ask for an eye that is not being drawn.
    Matrix4x4f GetStereoProjectionMatrixForScript(StereoEye eye);
    Matrix4x4f GetStereoViewMatrixForScript(StereoEye eye);

    // --- Targets ---

    RenderTexture* GetTargetTexture() const;
    /// Null stands for the display.
    void SetTargetTexture(RenderTexture* texture);
    /// Takes surfaces of render textures, or null for those of the screen. Logs an error, and changes nothing, when
    /// they don't go together.
    void SetTargetBuffers(size_t count, const RenderSurfaceHandle* colors, RenderSurfaceHandle depth);
    void FillTargetBuffers(CameraTargetBuffers& buffers) const;
    /// The texture that it draws into now; null for the back buffer, and for surfaces that a script has set.
    RenderTexture* GetCurrentTargetTexture() const { return m_CurrentTargetTexture; }
    void SetCurrentTargetTexture(RenderTexture* texture) { m_CurrentTargetTexture = texture; }
    /// A texture of the present render, by its BuiltinRenderTextureType in command buffers. May be null.
    RenderTexture* GetBuiltinRenderTexture(uint32_t type) const;

    // Render textures call these, so that no camera goes on drawing into what is gone.
    static void OnRenderTextureReleased(const RenderTexture* texture);
    static void OnRenderSurfaceReleased(RenderSurfaceHandle surface, const RenderTexture* texture);

    // --- Rendering. See Rendering/. ---

    bool IsRendering() const { return m_IsRendering; }
    RenderLoop& GetRenderLoop() { return m_RenderLoop; }
    TemporaryTargetMap& GetTemporaryTargets() { return m_TemporaryTargets; }
    CommandBufferEvents& GetRenderEvents() { return m_RenderEvents; }
    void AddImageFilter(const ImageFilter& filter);
    void RemoveImageFilter(const ImageFilter& filter);
    void ReleaseTemporaryRenderTextures();
    /// Measures how fast the camera has moved since the last time. The first call in a frame also keeps what the camera
    /// saw in the frame before.
    void UpdateVelocity();
    /// The velocity without cuts, which would smear whatever is drawn along it.
    const Vector3f& GetVelocityWithoutCuts() const { return m_Velocity.Get(); }

    /// Finds out what the camera sees. Scripts hear "OnPreCull" before, and may let the camera see something else, or
    /// nothing: then `cull.isCulled` stays false.
    void Cull(const CameraCullingRequest& request, CullResults& cull, bool sendsOnPreCull);
    /// Does the same without "OnPreCull". `cull.parameters` say what is looked for, except for the node lists. Shadows
    /// reach as far as the distance, or the camera. Returns false while it is culling already.
    bool CullView(CullResults& cull, float shadowDistance);
    /// Draws what Cull has found, into the target of the present CameraStackState.
    void Render(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags);
    /// Culls and draws for each eye of a head-mounted display, or for both at once.
    void RenderStereo(uint32_t flags);
    /// Describes a texture for what the camera sees: as large as the camera's part of the target, and for both eyes if
    /// they are drawn at once.
    RenderTextureDesc GetPictureDesc() const;
    /// Lets the device draw both eyes at once from here on, if the flags want it. Returns whether it does.
    bool EnableSinglePassStereo(GlobalShaderProperties& shaderContext, uint32_t flags);
    static void DisableSinglePassStereo(GlobalShaderProperties& shaderContext, uint32_t flags);
    /// Renders because a script asked for it. `flags` are CameraRenderFlags.
    void StandaloneRender(uint32_t flags, Shader* replacementShader, core::string_ref replacementTag,
                          ScriptingObjectPtr requests = nullptr);
    /// Draws what lies around the camera into a Cubemap, or a render texture that is a cube. `faceMask` has a bit for
    /// each face. Returns false, with an error in the log, when the texture cannot be drawn into. Without stereo, the
    /// faces look along the world's axes.
    bool RenderToCubemap(Texture* target, uint32_t faceMask, StereoEye eye);

    // The eyes, for render pipelines that draw them by themselves:
    //
    //     camera.SetupStereoEye(GetGlobalShaderProperties(), kRenderFlagSetRenderTarget, eye);
    //     camera.StartMultiEye(eye);
    //     ... draw, in one pass for both eyes if GetSinglePassStereoMode says so ...
    //     camera.StopMultiEye();
    //     camera.EndStereoEye(eye, isLastEye);
    void SetupStereoEye(GlobalShaderProperties& shaderContext, uint32_t flags, StereoEye eye);
    void StartMultiEye(StereoEye eye);
    void StopMultiEye();
    /// With `restores`, the camera becomes what it was before SetupStereoEye.
    void EndStereoEye(StereoEye eye, bool restores);

    // These are for code that draws what the camera sees. The shader context is the global one, or the caller's own
    // copy.

    void GetRenderingParams(CameraRenderingParams& params);
    /// Puts its matrices onto the graphics device, and what shaders know of it; with kRenderFlagSetRenderTarget, its
    /// target and viewport as well.
    void SetupRender(GlobalShaderProperties& shaderContext, uint32_t flags);
    /// Clears its part of the target, as its clear flags say.
    void Clear() { Clear(GetClearColor(), false); }
    void Clear(const ColorRGBAf& color, bool isColorOnly);
    ColorRGBAf GetClearColor() const;
    uint32_t GetGfxClearFlags(bool isColorOnly) const;
    /// The camera's own material, or the scene's. May be null.
    Material* GetSkyboxMaterial() const;
    void RenderSkybox();
    /// Runs the command buffers that are attached to the event. What they draw is added to the nodes.
    void ExecuteCommandBuffers(CameraEvent event, RenderNodeQueue& nodes);
    void ExecuteCommandBuffers(CameraEvent event);
    /// From now on, textures are lent for as many eyes as the camera draws at once.
    void SetTemporaryTextureStereoUsage() const;

private:
    ~Camera() override;

    /// Sets a value and tells others. Returns false when the camera has that value already.
    template <class T>
    bool Set(T& field, const T& value)
    {
        if (field == value)
            return false;
        field = value;
        ReportChange();
        return true;
    }
    void SetProjectionValue(float& field, float value)
    {
        Set(field, value);
        MarkProjectionsDirty();
    }
    template <class T>
    void SetLens(T& field, const T& value);
    void MarkProjectionsDirty() { m_ProjectionMatrixDirty = m_NonObliqueProjectionMatrixDirty = true; }
    void ReportChange();
    void UseTransparencySortSettings();
    void KeepLastView(int64_t lastFrame); ///< the last one in which it was rendered
    static void RearmFieldOfViewWarning();

    void ApplyPhysicalProperties();
    void RefitGate();
    Matrix4x4f ComputeProjectionMatrix();
    bool IsFieldOfViewControlledByXR() const;
    void GetConversionMatrices(StereoEye eye, Matrix4x4f& cameraToWorld, Matrix4x4f& worldToClip);
    const Matrix4x4f& GetProjectionMatrixOfEye(StereoEye eye);

    void SetTargetBuffersImpl(RenderTexture* texture, uint32_t count, const RenderSurfaceHandle* colors,
                              RenderSurfaceHandle depth, const PPtr<RenderTexture>* textures);
    void ReenterManager();

    bool FireOnPreCull(const CameraCullingRequest& request);
    void PrepareSceneCullingParameters(const CameraCullingRequest& request, CullResults& cull);
    void PrepareSceneNodeLists(CullResults& cull);
    bool IsCullingAlready() const;
    void FireOnPreRender();
    void RenderCulled(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags);
    void DoRender(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags);
    void RenderFlaresAndHalos(uint32_t flags);
    class CubeFaceSetup;
    void RenderCubeFace(RenderTexture& picture, const Matrix4x4f& worldToCamera, StereoEye eye);
    void RenderWithScriptablePipeline(ScriptingObjectPtr requests = nullptr);
    void RenderAlone(uint32_t flags, Shader* replacementShader, core::string_ref replacementTag);
    bool IsStillWanted(uint32_t flags) const { return (flags & kRenderFlagExplicit) || GetEnabled(); }

    /// Settings that the eyes change.
    struct MonoState
    {
        CameraMatrixState matrices;
        Rectf viewport;
    };
    void SaveMonoState(MonoState& state) const;
    void RestoreMonoState(const MonoState& state);
    bool IsOrthographicOnXRDisplay() const;
    void UseStereoEye(StereoEye eye);
    void RenderBothEyes(CullResults& cull, uint32_t flags, SinglePassStereo mode);
    void RenderEyes(CullResults* cullOfBoth, uint32_t flags, const MonoState& mono);
    void UpdateDepthTextures(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags);
    void UpdateODSWorldTexture(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags);
    void SetCameraShaderProps(GlobalShaderProperties& shaderContext, const CameraRenderingParams& params);
    void SetupViewport();
    bool SetRenderTargets(); ///< returns whether they are the back buffer's
    void ForgetTargetBuffers();

    /// Every camera that exists, also those that another thread is loading. Take the lock before.
    static dynamic_array<Camera*>& GetAllCamerasList();
    static ReadWriteSpinLock s_AllCamerasLock;
    template <class Function>
    static void ForEachAwakeCamera(Function function);

    bool m_IsAwake = false; ///< it belongs to the main thread

    // These are only used while it renders
    bool m_IsRendering = false;
    bool m_IsSettingUpStereoEye = false; ///< its target texture is the eye's
    bool m_IsStandaloneRendering = false;
    bool m_IsCulling = false;

    bool m_TargetBuffersSetByScript = false;
    bool m_UseCustomNonJitteredProjection = false;
    bool m_UseCustomStereoNonJitteredProjection[2] = {};

public:
    /// Transparent objects are drawn with the same jitter as others.
    bool m_UseJitteredProjectionMatrixForTransparentRendering = true;

private:
    std::optional<MonoState> m_MonoState; ///< from the first SetupStereoEye on, until the eyes are done
    uint32_t m_MultiEyeRenderFlags = 0;   ///< with which StartMultiEye has entered single-pass stereo

    RenderLoop m_RenderLoop;
    TemporaryTargetMap m_TemporaryTargets;
    CommandBufferEvents m_RenderEvents;
    RenderTexture* m_CurrentTargetTexture = nullptr;
    // These are lent for the present render
    RenderTexture* m_DepthTexture = nullptr;
    RenderTexture* m_DepthNormalsTexture = nullptr;
    RenderTexture* m_ODSWorldTexture = nullptr;

    Matrix4x4f m_PreviousViewProjectionMatrix = Matrix4x4f::identity;
    Matrix4x4f m_LastViewProjectionMatrix = Matrix4x4f::identity;
    Matrix4x4f m_StereoPreviousViewProjectionMatrices[2] = {Matrix4x4f::identity, Matrix4x4f::identity};
    Matrix4x4f m_StereoLastViewProjectionMatrices[2] = {Matrix4x4f::identity, Matrix4x4f::identity};
    Matrix4x4f m_NonJitteredProjectionMatrix = Matrix4x4f::identity;
    Matrix4x4f m_StereoNonJitteredProjectionMatrices[2] = {Matrix4x4f::identity, Matrix4x4f::identity};
    float m_GateFittedFieldOfView = 60;
    Vector2f m_GateFittedLensShift = Vector2f(0, 0);
};
