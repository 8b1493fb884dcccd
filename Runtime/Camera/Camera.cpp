/*
 * Keeps a camera's settings and its place among the other cameras: how they are stored, animated,
 * reset and copied, and when the camera enters and leaves the render manager. A camera joins a
 * global list when it is constructed, counts as awake after loading, and is in the manager while
 * it is switched on; MainThreadCleanup undoes all of this and gives back its textures. The second
 * half follows the camera from frame to frame, to tell its velocity and its previous view. Changes
 * to what the manager sorts by need ReenterManager, and changes to the lens need the projections
 * marked dirty.
 */
#include "Runtime/Camera/Camera.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Modules/AnimationPropertyBindingTable.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <utility>

// The two functions named here run once for the class, not for each camera.
REGISTER_NATIVE_CLASS(Camera, "Core", {.initialize = &Camera::InitializeClass, .cleanup = &Camera::CleanupClass})

ReadWriteSpinLock Camera::s_AllCamerasLock;
// Holds cameras from their construction on, awake or not. This file changes and searches it under
// s_AllCamerasLock.
static LazyStaticObject<dynamic_array<Camera*>> s_AllCameras(kMemManager, "Managers", "AllCameras");

// Takes no lock itself, so the caller has to hold s_AllCamerasLock for as long as it uses the
// list.
dynamic_array<Camera*>& Camera::GetAllCamerasList()
{
    return *s_AllCameras;
}

namespace
{
// Stays null if there is no animation module.
AnimationPropertyBindingTable* s_AnimatedProperties = nullptr;

Camera& ToCamera(Object& object)
{
    return static_cast<Camera&>(object);
}

// Clips find these properties by name and binding index, and the accessors go through the camera's
// setters where a plain write wouldn't be enough.
void RegisterAnimatedProperties(AnimationModuleInterface& animation)
{
    constexpr uint32_t kBindingIndex = 37; // known to stored clips
    s_AnimatedProperties = NewWithLabel<AnimationPropertyBindingTable>(kMemAnimation);
    s_AnimatedProperties->Add(
        "field of view",
        [](Object& object)
        {
            // A physical camera has no angle of its own: it follows from the focal length and the
            // height of the sensor.
            Camera& camera = ToCamera(object);
            return camera.GetUsePhysicalProperties()
                       ? Camera::FocalLengthToFieldOfView(camera.m_FocalLength, camera.m_SensorSize.y)
                       : camera.GetEffectiveFieldOfView();
        },
        [](Object& object, float value)
        {
            // Ignored for a physical camera, whose focal length decides the angle; that one is
            // animated by the next property.
            if (!ToCamera(object).GetUsePhysicalProperties())
                ToCamera(object).SetFov(value);
        });
    s_AnimatedProperties->Add(
        "m_FocalLength", [](Object& object) { return ToCamera(object).m_FocalLength; },
        [](Object& object, float value) { ToCamera(object).SetFocalLength(value); });
    animation.RegisterCustomBinding(Camera::GetClassType(), kBindingIndex, *s_AnimatedProperties);
}
} // namespace

// The same function serves reading, writing and the search for used assets, so a field added here
// takes part in all of them. The names are those of the stored data and needn't match the members,
// as "near clip plane" shows; renaming one loses the values stored under it.
template <class TransferFunction>
void Camera::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_ClearFlags, "m_ClearFlags");
    transfer.Transfer(m_BackGroundColor, "m_BackGroundColor");
    TransferEnum(transfer, m_projectionMatrixMode, "m_projectionMatrixMode");
    TransferEnum(transfer, m_GateFitMode, "m_GateFitMode");
    transfer.Align();
    transfer.Transfer(m_Iso, "m_Iso");
    transfer.Transfer(m_ShutterSpeed, "m_ShutterSpeed");
    transfer.Transfer(m_Aperture, "m_Aperture");
    transfer.Transfer(m_FocusDistance, "m_FocusDistance");
    // Marked as not animatable, like the field of view below, since both are animated through the
    // table in RegisterAnimatedProperties.
    transfer.Transfer(m_FocalLength, "m_FocalLength", kMetaNotAnimatable);
    transfer.Transfer(m_BladeCount, "m_BladeCount");
    transfer.Transfer(m_Curvature, "m_Curvature");
    transfer.Transfer(m_BarrelClipping, "m_BarrelClipping");
    transfer.Transfer(m_Anamorphism, "m_Anamorphism");
    transfer.Transfer(m_SensorSize, "m_SensorSize");
    transfer.Transfer(m_LensShift, "m_LensShift");
    transfer.Transfer(m_NormalizedViewPortRect, "m_NormalizedViewPortRect");
    transfer.Transfer(m_NearClip, "near clip plane");
    transfer.Transfer(m_FarClip, "far clip plane");
    transfer.Transfer(m_FieldOfView, "field of view", kMetaNotAnimatable);
    transfer.Transfer(m_Orthographic, "orthographic");
    transfer.Align();
    transfer.Transfer(m_OrthographicSize, "orthographic size");
    transfer.Transfer(m_Depth, "m_Depth");
    transfer.Transfer(m_CullingMask, "m_CullingMask");
    transfer.Transfer(m_RenderingPath, "m_RenderingPath", kMetaNotAnimatable);
    transfer.Transfer(m_TargetTexture, "m_TargetTexture");
    // These aren't stored with the camera. They are named just for this search, so that what the
    // camera still uses isn't unloaded.
    if (transfer.HasFlag(kTransferForUnusedAssets)) // scripts may have forgotten them
    {
        for (PPtr<RenderTexture>& texture : m_TargetColorBufferTextures)
            transfer.Transfer(texture, "m_TargetColorBufferTextures");
        transfer.Transfer(m_ReplacementShader, "m_ReplacementShader");
    }
    transfer.Transfer(m_TargetDisplay, "m_TargetDisplay", kMetaNotAnimatable);
    TransferEnum(transfer, m_TargetEye, "m_TargetEye");
    transfer.Transfer(m_HDR, "m_HDR");
    transfer.Transfer(m_AllowMSAA, "m_AllowMSAA");
    transfer.Transfer(m_AllowDynamicResolution, "m_AllowDynamicResolution", kMetaNotAnimatable);
    transfer.Transfer(m_ForceIntoRT, "m_ForceIntoRT");
    transfer.Transfer(m_OcclusionCulling, "m_OcclusionCulling");
    transfer.Align();
    transfer.Transfer(m_StereoConvergence, "m_StereoConvergence");
    transfer.Transfer(m_StereoSeparation, "m_StereoSeparation");
}
IMPLEMENT_OBJECT_TRANSFER(Camera)

void Camera::InitializeClass()
{
    // Data stored under the older name is still read.
    RegisterAllowNameConversion(kClassName, "is ortho graphic", "orthographic");
    GlobalCallbacks::Get().timeReset.Register(&RearmFieldOfViewWarning);
    // The module may be absent, in which case nothing is registered.
    if (AnimationModuleInterface* animation = GetAnimationModuleInterface())
        RegisterAnimatedProperties(*animation);
}

void Camera::CleanupClass()
{
    GlobalCallbacks::Get().timeReset.Unregister(&RearmFieldOfViewWarning);
    // The pointer is null again afterwards, so nothing can reach the deleted table through it.
    DeleteWithLabel(std::exchange(s_AnimatedProperties, nullptr), kMemAnimation);
}

// --- Life ---

Camera::Camera(MemLabelId label, ObjectCreationMode mode)
    : Behaviour(label, mode, true), m_RenderEvents(label, CommandBufferEvents::kOfCamera)
{
    UseTransparencySortSettings();
    // Other cameras may search the list in their cleanup. They skip this one until AwakeFromLoad
    // sets m_IsAwake, as its target texture isn't settled before.
    ReadWriteSpinLock::AutoWriteLock lock(s_AllCamerasLock);
    GetAllCamerasList().push_back(this);
}

// The list isn't touched here: MainThreadCleanup has to have removed the camera by now, or its
// pointer would stay behind.
Camera::~Camera() = default;

/// New cameras sort as the project says.
void Camera::UseTransparencySortSettings()
{
    // The settings may not exist yet; the camera then keeps the values it has.
    if (const GraphicsSettings* settings = GetGraphicsSettingsPtr())
    {
        m_TransparencySortMode = settings->m_TransparencySortMode;
        m_TransparencySortAxis = settings->m_TransparencySortAxis;
    }
    // Notes that the values are the project's and weren't chosen for this camera.
    m_ImplicitTransparencySortSettings = true;
}

void Camera::Reset()
{
    // A fresh State supplies the values, so defaults are changed there and not here.
    const State defaults;
    m_Iso = defaults.m_Iso;
    m_ShutterSpeed = defaults.m_ShutterSpeed;
    m_Aperture = defaults.m_Aperture;
    m_FocusDistance = defaults.m_FocusDistance;
    m_FocalLength = defaults.m_FocalLength;
    m_BladeCount = defaults.m_BladeCount;
    m_Curvature = defaults.m_Curvature;
    m_BarrelClipping = defaults.m_BarrelClipping;
    m_Anamorphism = defaults.m_Anamorphism;
    m_SensorSize = defaults.m_SensorSize;
    m_LensShift = defaults.m_LensShift;
    m_GateFitMode = defaults.m_GateFitMode;
    m_NormalizedViewPortRect = Rectf(0, 0, 1, 1);
    m_projectionMatrixMode = defaults.m_projectionMatrixMode;
    m_BackGroundColor = defaults.m_BackGroundColor;
    m_Depth = defaults.m_Depth;
    m_NearClip = defaults.m_NearClip;
    m_FarClip = defaults.m_FarClip;
    m_CullingMask = defaults.m_CullingMask;
    m_RenderingPath = defaults.m_RenderingPath;
    m_Aspect = defaults.m_Aspect;
    m_Orthographic = defaults.m_Orthographic;
    m_HDR = defaults.m_HDR;
    m_AllowMSAA = defaults.m_AllowMSAA;
    m_ForceIntoRT = defaults.m_ForceIntoRT;
    m_AllowDynamicResolution = defaults.m_AllowDynamicResolution;
    m_OpaqueSortMode = defaults.m_OpaqueSortMode;
    UseTransparencySortSettings();
    m_TargetTexture = defaults.m_TargetTexture;
    m_OrthographicSize = defaults.m_OrthographicSize;
    m_FieldOfView = defaults.m_FieldOfView;
    m_ClearFlags = defaults.m_ClearFlags;
    // The lens fields above were written directly, without their setters, so the matrices made
    // from them are out of date.
    MarkProjectionsDirty();
    m_TargetDisplay = defaults.m_TargetDisplay;
    m_TargetEye = defaults.m_TargetEye;
    m_Scene = defaults.m_Scene;
}

void Camera::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // From here on the camera counts as a user of its target texture when another one is cleaned
    // up.
    m_IsAwake = true;
    Super::AwakeFromLoad(mode);
    constexpr int32_t kIsLoaded = 1;
    // Without this bit the camera isn't being loaded, so it may be in the manager already while
    // its depth or target has changed. It has to be sorted in again.
    if (!(mode & kIsLoaded) && IsAddedToManager())
        ReenterManager();
    if (mode & kAwakeInstantiated)
    {
        // Scripts that awoke before there was a camera.
        for (MonoBehaviour& script : GetGameObject().GetComponents<MonoBehaviour>())
            if (script.GetEnabled() && script.IsAddedToManager())
                script.AddImageEffect();
    }
    // Only cameras drawn for a headset follow its tracking.
    if (VRDeviceInterface* vrDevice = GetVRDeviceInterface(); vrDevice && GetStereoEnabled())
        vrDevice->AttachCameraToTracking(*this);
    MarkProjectionsDirty();
    // An aspect that was set explicitly is kept; otherwise it is worked out anew from what the
    // camera draws into.
    if (m_ImplicitAspect)
        ResetAspect();
}

static constexpr int64_t kNotYetRendered = -1; // as the frame of the velocity

// Besides entering the manager, this forgets the past: time spent switched off mustn't count as
// movement or show up in motion vectors.
void Camera::AddToManager()
{
    GetRenderManager().AddCamera(*this);
    if (m_ImplicitAspect)
        ResetAspect();
    m_TimeOfLastPosition = GetTimeManager().GetCurTime();
    m_FixedTimeOfLastPosition = GetTimeManager().GetFixedTime().m_CurFrameTime;
    // Makes the next UpdateVelocity take the camera's position at that moment as its start.
    m_FrameOfVelocity = kNotYetRendered;
    m_Velocity = {};
    m_UseCustomNonJitteredProjection = false;
    if (GetStereoEnabled())
        std::fill_n(m_UseCustomStereoNonJitteredProjection, 2, false);
    ResetMotionVectorMatrices();
}

void Camera::RemoveFromManager()
{
    // Renderers queued for this camera must not outlast its time in the manager.
    CameraDataMap::ResizeIntermediateRenderers(GetInstanceID(), 0);
    GetRenderManager().RemoveCamera(*this);
}

/// Call it after a change of what the manager sorts cameras by.
void Camera::ReenterManager()
{
    GetRenderManager().MoveCamera(*this);
}

void Camera::MainThreadCleanup()
{
    m_RenderEvents.RemoveAllCommandBuffers();
    bool isAloneOnTarget = true;
    {
        // The lock covers both removal and search, so no camera can come or go between them. It is
        // released before the texture is.
        ReadWriteSpinLock::AutoWriteLock lock(s_AllCamerasLock);
        dynamic_array<Camera*>& cameras = GetAllCamerasList();
        // Must come before the search: the camera is awake and shares its own target, so it would
        // find itself and the texture would never be released.
        erase_swap_back(cameras, this);
        isAloneOnTarget = std::none_of(cameras.begin(), cameras.end(),
                                       [this](const Camera* camera)
                                       { return camera->m_IsAwake && camera->m_TargetTexture == m_TargetTexture; });
    }
    // A target that another awake camera draws into keeps its memory.
    if (RenderTexture* target = m_TargetTexture; target && isAloneOnTarget)
        target->Release();
    ReleaseTemporaryRenderTextures();
    LODGroupManager::RemoveCameraLODData(GetInstanceID());
    // An ID of 0 means that the camera never got one, so there is no data under it.
    if (GetInstanceID() != 0)
        CameraDataMap::EraseCamera(GetInstanceID());
    Super::MainThreadCleanup();
}

// Can be called repeatedly: each pointer becomes null as its texture is given back, so none is
// returned twice.
void Camera::ReleaseTemporaryRenderTextures()
{
    m_RenderLoop.ReleaseContext();
    for (RenderTexture** texture : {&m_DepthTexture, &m_DepthNormalsTexture, &m_ODSWorldTexture})
        if (*texture)
            RenderBufferManager::Get()->ReleaseTempBuffer(std::exchange(*texture, nullptr));
    if (!GetStereoEnabled()) // else RenderStereo sees to the shadow maps
        m_TemporaryTargets.ClearAndRelease();
}

// Makes this camera look like the other one while keeping its own game object, parent and filters.
void Camera::CopyFrom(const Camera& other)
{
    Transform& transform = GetTransform();
    const Transform& source = other.GetTransform();
    // Scale is copied relative to the parent, place and rotation in the world, so the view is the
    // same even under a different parent.
    transform.SetLocalScale(source.GetLocalScale());
    transform.SetPosition(source.GetPosition());
    transform.SetRotation(source.GetRotation());
    GetGameObject().SetLayer(other.GetGameObject().GetLayer());
    // Assigns the State part alone, which holds the settings. What lies outside it, such as the
    // target buffers below, has to be copied separately.
    static_cast<State&>(*this) = other;
    m_TargetBuffersSetByScript = other.m_TargetBuffersSetByScript;
    // The fit of sensor to image depends on the values just copied.
    if (GetUsePhysicalProperties())
        RefitGate();
    // The manager sorts by some of the copied values, so its order may no longer hold.
    if (IsAddedToManager())
        ReenterManager();
    ReportChange();
}

void Camera::ReportChange()
{
    // Skips the call while nobody listens.
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(this);
}

/// Scripts may look from elsewhere than the game object. Both eyes of a headset share its place, and so what is chosen
/// and sorted by distance.
Vector3f Camera::GetPosition() const
{
    if (m_ImplicitWorldToCameraMatrix || GetStereoEnabled())
        return GetTransform().GetPosition();
    Matrix4x4f cameraToWorld;
    // The view matrix leads from the world to the camera, so the camera's place is found in the
    // inverse.
    Matrix4x4f::Invert(m_WorldToCameraMatrix, cameraToWorld);
    return cameraToWorld.GetPosition();
}

// Decides what the previous view is for motion vectors. UpdateVelocity calls it after it has
// stored the current frame in m_FrameOfVelocity, so `lastFrame` is the one rendered before that.
void Camera::KeepLastView(int64_t lastFrame)
{
    const bool isOn = IsAddedToManager(); // else only scripts render it, perhaps once a minute
    if (!IsScriptableRenderPipelineActive() && isOn)
        return; // the player loop does it
    // Has to be saved first, since the reset overwrites it.
    const Matrix4x4f last = m_LastViewProjectionMatrix;
    ResetMotionVectorMatrices();
    // A camera that only scripts render keeps its last view if that was one frame ago, say 9 and
    // now 10. After 9 and 70 it starts from the reset matrices, or everything would seem to have
    // moved by a minute's worth.
    if (isOn || lastFrame + 1 == m_FrameOfVelocity)
        m_PreviousViewProjectionMatrix = last;
}

// Called for each render, perhaps several times a frame. The values ending in Before, and the two
// times of the way, are fixed at the first render of a frame; later ones measure again from them.
void Camera::UpdateVelocity()
{
    const Vector3f position = GetTransform().GetPosition();
    const TimeManager& time = GetTimeManager();
    // With the last position set to the present one, the first way is zero, however far the camera
    // was moved before.
    if (m_FrameOfVelocity == kNotYetRendered) // a script may have moved it after it was switched on
    {
        m_LastPosition = position;
        ResetMotionVectorMatrices();
    }
    const int64_t lastFrame = std::exchange(m_FrameOfVelocity, time.GetFrameCount());
    // If a camera goes from 0 to 1 by the first render and to 3 by the second, the ways are 1 and
    // 3, both measured from 0 over the same time.
    if (lastFrame != m_FrameOfVelocity)
    {
        KeepLastView(lastFrame);
        m_VelocityBefore = m_Velocity;
        m_PositionBefore = m_LastPosition;
        // Frames may have passed in which it wasn't rendered.
        const auto getPassed = [](double& last, double now) { return float(now - std::exchange(last, now)); };
        m_TimeOfWay = getPassed(m_TimeOfLastPosition, time.GetCurTime());
        m_FixedTimeOfWay = getPassed(m_FixedTimeOfLastPosition, time.GetFixedTime().m_CurFrameTime);
    }
    m_LastPosition = position; // it may move between two renders
    const Vector3f way = position - m_PositionBefore;
    // What moves the camera may have had no turn since then.
    const bool mayRest = m_FixedTimeOfWay == 0 && m_TimeOfWay < time.GetFixedDeltaTime();
    m_Velocity = m_VelocityBefore;
    // If no time has passed, as when the game is paused, the velocity of before is kept.
    if (m_TimeOfWay > 0 && !(mayRest && way == Vector3f::kZero))
        m_Velocity.Measure(way, {m_TimeOfWay, m_FixedTimeOfWay});
}

RuntimeScene* Camera::GetScene() const
{
    // A handle of 0 means that the camera isn't tied to one scene, and gives null.
    return m_Scene != 0 ? GetSceneManager().GetSceneByHandle(m_Scene) : nullptr;
}

void Camera::AddImageFilter(const ImageFilter& filter)
{
    m_RenderLoop.imageFilters.Add(filter);
}

void Camera::RemoveImageFilter(const ImageFilter& filter)
{
    // A filter may call this while the camera's effects are running, to remove itself or one that
    // comes after it.
    m_RenderLoop.imageFilters.Remove(filter);
}
