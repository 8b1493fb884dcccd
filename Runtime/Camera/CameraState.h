#pragma once

#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Player/SteadyVelocity.h"

class RenderTexture;
class Shader;

// The numbers of these are stored, and known to scripts.

/// How a camera clears its target before it draws.
enum CameraClearFlags : uint32_t
{
    kCameraClearSkybox = 1,
    kCameraClearSolidColor = 2,
    kCameraClearDepth = 3,
    kCameraClearNothing = 4
};

enum ProjectionMatrixMode : int32_t
{
    kProjectionExplicit = 0, ///< a script has set the matrix
    kProjectionImplicit = 1, ///< from the field of view, or the orthographic size
    kProjectionPhysical = 2  ///< from the lens and the sensor
};

/// Where the views of both eyes come from.
enum StereoViewMatrixMode : int32_t
{
    kStereoViewsFromDisplay,
    kStereoViewsFromScript,
    kStereoViewsForOneCull ///< from a script, and so alike that both eyes see the same things
};

/// How the sensor's image is fitted to a viewport with other proportions.
enum GateFitMode : int32_t
{
    kGateFitNone = 0, ///< stretched
    kGateFitVertical = 1,
    kGateFitHorizontal = 2,
    kGateFitFill = 3,
    kGateFitOverscan = 4
};

enum RenderingPath : int32_t
{
    kRenderPathUsePlayerSettings = -1, ///< that of the graphics tier
    kRenderPathVertexLit = 0,
    kRenderPathForward = 1,
    kRenderPathLegacyDeferred = 2, ///< counts as forward
    kRenderPathDeferred = 3
};

/// Bits of the eyes for which a camera renders on a head-mounted display.
enum StereoTargetEyeMask : int32_t
{
    kStereoTargetNone = 0,
    kStereoTargetLeft = 1,
    kStereoTargetRight = 2,
    kStereoTargetBoth = 3
};

/// Bits of the textures that a camera makes for shaders to read.
enum DepthTextureMode : uint32_t
{
    kDepthTextureDepth = 1,
    kDepthTextureDepthNormals = 2,
    kDepthTextureMotionVectors = 4
};

enum CameraType : int32_t
{
    kCameraGame = 1,
    kCameraSceneView = 2,
    kCameraPreview = 4,
    kCameraVR = 8,
    kCameraReflection = 16
};

/// All that Camera::CopyFrom copies: settings, and the matrices that follow from them. Everybody may read it; it is
/// changed through the setters of Camera, which keep the matrices up to date and tell others.
struct CameraState
{
    // The physical camera. Lengths are in millimetres.
    int32_t m_Iso = 200;
    float m_ShutterSpeed = 0.005F; ///< in seconds
    float m_Aperture = 16;         ///< the f-number
    float m_FocusDistance = 10;
    float m_FocalLength = 50;
    int32_t m_BladeCount = 5;
    Vector2f m_Curvature = Vector2f(2, 11); ///< the f-numbers between which the aperture grows round
    float m_BarrelClipping = 0.25F;
    float m_Anamorphism = 0;
    Vector2f m_SensorSize = Vector2f(36, 24);
    Vector2f m_LensShift = Vector2f(0, 0); ///< in parts of the sensor's size
    GateFitMode m_GateFitMode = kGateFitHorizontal;

    // Matrices. Those that are implicit are caches: read them through Camera.
    Matrix4x4f m_WorldToCameraMatrix = Matrix4x4f::identity;
    Matrix4x4f m_ProjectionMatrix = Matrix4x4f::identity;
    Matrix4x4f m_WorldToClipMatrix = Matrix4x4f::identity;
    Matrix4x4f m_NonObliqueProjectionMatrix = Matrix4x4f::identity; ///< whose near plane faces the camera
    Matrix4x4f m_CullingMatrix = Matrix4x4f::identity;

    float m_FieldOfView = 60; ///< vertical, in degrees
    float m_FieldOfViewBeforeXR = 0;

    // These have a value for each eye
    Matrix4x4f m_StereoViewMatrices[2] = {Matrix4x4f::identity, Matrix4x4f::identity};
    Matrix4x4f m_StereoProjectionMatrices[2] = {Matrix4x4f::identity, Matrix4x4f::identity};
    bool m_StereoProjectionMatrixValid[2] = {};
    Matrix4x4f m_StereoViewProjectionMatrices[2] = {Matrix4x4f::identity, Matrix4x4f::identity};

    // Where it draws
    PPtr<RenderTexture> m_TargetTexture;
    RenderSurfaceHandle m_TargetColorBuffers[kMaxSupportedRenderTargets] = {};
    int32_t m_TargetColorBufferCount = 1;
    RenderSurfaceHandle m_TargetDepthBuffer = nullptr;
    PPtr<RenderTexture> m_TargetColorBufferTextures[kMaxSupportedRenderTargets]; ///< the textures of these surfaces
    int32_t m_TargetDisplay = 0;                                                 ///< without a target texture
    StereoTargetEyeMask m_TargetEye = kStereoTargetBoth;

    PPtr<Shader> m_ReplacementShader; ///< draws everything, when set
    core::string m_ReplacementTag;

    uint32_t m_ClearFlags = kCameraClearSkybox; ///< a CameraClearFlags
    ColorRGBAf m_BackGroundColor = ColorRGBAf(49 / 255.0F, 77 / 255.0F, 121 / 255.0F, 0);
    Rectf m_NormalizedViewPortRect = Rectf(0, 0, 0, 0); ///< in parts of the target
    BitField m_CullingMask = {~0U};                     ///< the layers that it sees
    uint32_t m_EventMask = ~0U;                         ///< the layers that get mouse events through it
    float m_Depth = 0;                                  ///< cameras render from the lowest to the highest
    SteadyVelocity m_Velocity;
    SteadyVelocity m_VelocityBefore; ///< in the previous frame in which the camera was rendered
    Vector3f m_LastPosition = Vector3f::kZero;
    Vector3f m_PositionBefore = Vector3f::kZero; ///< in the same frame as m_VelocityBefore
    double m_TimeOfLastPosition = 0;             ///< the game's time at m_LastPosition
    double m_FixedTimeOfLastPosition = 0;        ///< the time of fixed steps at m_LastPosition
    int64_t m_FrameOfVelocity = -1;              ///< the frame in which UpdateVelocity was last called
    float m_TimeOfWay = 0;                       ///< the game's time from m_PositionBefore to m_LastPosition
    float m_FixedTimeOfWay = 0;                  ///< the time of fixed steps on the same way
    float m_OrthographicSize = 5;                ///< half the height of what it sees
    float m_NearClip = 0.3F;
    float m_FarClip = 1000;
    int32_t m_RenderingPath = kRenderPathUsePlayerSettings;
    float m_LayerCullDistances[32] = {}; ///< 0: as far as the far plane
    float m_Aspect = 1;                  ///< width / height

    int32_t m_OpaqueSortMode = 0;
    int32_t m_TransparencySortMode = 0;
    Vector3f m_TransparencySortAxis = Vector3f::kZAxis;
    bool m_ImplicitTransparencySortSettings = true; ///< both are those of the graphics settings

    uint32_t m_DepthTextureMode = 0; ///< DepthTextureMode bits

    bool m_ProjectionMatrixDirty = true;
    bool m_NonObliqueProjectionMatrixDirty = true;
    bool m_ImplicitWorldToCameraMatrix = true; ///< follows the transform
    ProjectionMatrixMode m_projectionMatrixMode = kProjectionImplicit;
    bool m_ImplicitNonObliqueProjectionMatrix = true;
    StereoViewMatrixMode m_StereoViewMatrixMode = kStereoViewsFromDisplay;
    bool m_ImplicitStereoProjectionMatrices = true; ///< from the display
    bool m_ImplicitCullingMatrix = true;
    bool m_ImplicitAspect = true; ///< follows the viewport

    bool m_Orthographic = false;
    bool m_OcclusionCulling = true;
    bool m_LayerCullSpherical = false;
    bool m_HDR = true;
    bool m_UsingHDR = false; ///< the present target has floating-point colours
    bool m_AllowMSAA = true;
    bool m_AllowDynamicResolution = false;
    bool m_ForceIntoRT = false; ///< always into a texture first
    bool m_ClearStencilAfterLightingPass = false;
    float m_StereoSeparation = 0.022F;
    float m_StereoConvergence = 10;
    int32_t m_CameraType = kCameraGame;
    uint64_t m_SceneCullingMaskOverride = 0; ///< 0: none
    int32_t m_Scene = 0;                     ///< the handle of the only scene that it sees; 0: all
};
