/*
 * Registers the camera's properties and functions for scripts under one class name. Each Bind
 * function covers one topic, and s_Calls at the end passes on a lambda that runs them all. Many
 * bindings go straight to a Camera field or method. Small wrappers stand in between where a
 * script's input needs care, such as an eye that is neither left nor right, an output array of any
 * length or a null camera. Nothing is kept here: what a script sets ends up in the camera, the
 * render manager or a command buffer.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/CommandBuffers/ScriptingCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/ScriptingRenderBuffer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

// A macro rather than a constant, so that the compiler can join it with the literal that follows:
// with "::Reset" it makes "QuarnEngine.Camera::Reset".
#define CAMERA "QuarnEngine.Camera"

namespace
{
// These are for properties that are nothing but a field.
template <auto kField>
constexpr auto kRead = [](Camera& self) { return self.*kField; };
// The value's type is taken from the field, without reference and const, so a binding can't
// disagree with its field. The store checks nothing and marks nothing dirty; a field that cached
// matrices depend on needs a setter of Camera instead.
template <auto kField>
constexpr auto kStore = [](Camera& self, std::remove_cvref_t<decltype(std::declval<Camera>().*kField)> value)
{ self.*kField = value; };

// Reads come straight from the field while writes go through kSet, so a script reads back what the
// setter stored, which need not be what it passed.
template <auto kField, auto kSet>
void BindField(const char* name)
{
    BindProperty<kRead<kField>, kSet>(CAMERA, name);
}
// Both directions bypass Camera's methods. This suits only fields whose change calls for no other
// work, such as refitting the gate or recomputing a projection.
template <auto kField>
void BindPlainField(const char* name)
{
    BindField<kField, kStore<kField>>(name);
}

// Scripts may name eyes that nobody has.
bool IsEye(StereoEye eye)
{
    return eye == kStereoEyeLeft || eye == kStereoEyeRight;
}
// Camera::GetConversionMatrices, for one, uses every eye but mono as an index into its view
// matrices, so a script's 7, say, must become mono before it gets there.
StereoEye GetEyeOrMono(StereoEye eye)
{
    return IsEye(eye) ? eye : kStereoEyeMono;
}

// The target texture is let go through its setter before the settings are reset. AwakeFromLoad
// runs last so that it starts out from the reset values.
void Reset(Camera& self)
{
    self.SetTargetTexture(nullptr);
    self.Reset();
    self.AwakeFromLoad(kAwakeDefault); // it may see something already
}

void BindView()
{
    BindField<&Camera::m_NearClip, &Camera::SetNear>("nearClipPlane");
    BindField<&Camera::m_FarClip, &Camera::SetFar>("farClipPlane");
    // Reads give the effective field of view, from which the projection is built when physical
    // properties are off. It may differ from the value last set.
    BindProperty<&Camera::GetEffectiveFieldOfView, &Camera::SetFov>(CAMERA, "fieldOfView");
    BindField<&Camera::m_OrthographicSize, &Camera::SetOrthographicSize>("orthographicSize");
    BindField<&Camera::m_Orthographic, &Camera::SetOrthographic>("orthographic");
    BindField<&Camera::m_Depth, &Camera::SetDepth>("depth");
    BindField<&Camera::m_Aspect, &Camera::SetAspect>("aspect");
    BindInternalCall<&Camera::ResetAspect>(CAMERA "::ResetAspect");
    BindProperty<[](Camera& self) { return self.m_Velocity.GetWithJumps(); }>(CAMERA, "velocity");
    BindInternalCall<&Reset>(CAMERA "::Reset");
}

void BindRenderingOptions()
{
    BindField<&Camera::m_RenderingPath, &Camera::SetRenderingPath>("renderingPath");
    BindProperty<&Camera::CalculateRenderingPath>(CAMERA, "actualRenderingPath");
    BindField<&Camera::m_HDR, &Camera::SetHDR>("allowHDR");
    BindField<&Camera::m_AllowMSAA, &Camera::SetAllowMSAA>("allowMSAA");
    BindProperty<&Camera::GetAllowDynamicResolution, &Camera::SetAllowDynamicResolution>(CAMERA,
                                                                                         "allowDynamicResolution");
    BindField<&Camera::m_ForceIntoRT, &Camera::SetForceIntoRT>("forceIntoRenderTexture");
    BindPlainField<&Camera::m_OpaqueSortMode>("opaqueSortMode");
    BindField<&Camera::m_TransparencySortMode, &Camera::SetTransparencySortMode>("transparencySortMode");
    BindField<&Camera::m_TransparencySortAxis, &Camera::SetTransparencySortAxis>("transparencySortAxis");
    // Only the flag changes. The mode and axis fields keep their last values, so this call by
    // itself doesn't alter what the two properties above return.
    BindInternalCall(CAMERA "::ResetTransparencySortSettings",
                     [](Camera& self) { self.m_ImplicitTransparencySortSettings = true; });
    BindPlainField<&Camera::m_CameraType>("cameraType");
    BindField<&Camera::m_DepthTextureMode, &Camera::SetDepthTextureMode>("depthTextureMode");
    BindPlainField<&Camera::m_ClearStencilAfterLightingPass>("clearStencilAfterLightingPass");
    BindPlainField<&Camera::m_UseJitteredProjectionMatrixForTransparentRendering>(
        "useJitteredProjectionMatrixForTransparentRendering");
    BindInternalCall(CAMERA "::SetReplacementShader", [](Camera& self, const Shader* shader, const core::string& tag)
                     { self.SetReplacementShader(shader, tag); });
    BindInternalCall(CAMERA "::ResetReplacementShader", [](Camera& self) { self.SetReplacementShader(nullptr, ""); });
    BindInternalCall<&Camera::GetCameraBufferWarnings>(CAMERA "::GetCameraBufferWarnings");
    BindField<&Camera::m_BackGroundColor, &Camera::SetBackgroundColor>("backgroundColor");
    BindField<&Camera::m_ClearFlags, &Camera::SetClearFlags>("clearFlags");
    BindProperty<&Camera::GetSkyboxMaterial>(CAMERA, "skyboxMaterial");
}

/// A scene as scripts have it.
struct SceneHandle
{
    int32_t handle; // 0: none
};

// Hands out the whole fixed array, zeros included. With planar culling an entry of 0 means no
// distance of its own: CalculateCullingParameters puts the camera's far plane in its place.
ScriptingArrayPtr GetLayerCullDistances(Camera& self)
{
    return StructArrayToScripting(self.m_LayerCullDistances, std::size(self.m_LayerCullDistances),
                                  GetScriptingClassOf<float>());
}

void BindCulling()
{
    BindProperty<[](Camera& self) { return self.m_CullingMask.m_Bits; }, &Camera::SetCullingMask>(CAMERA,
                                                                                                  "cullingMask");
    BindField<&Camera::m_EventMask, &Camera::SetEventMask>("eventMask");
    BindPlainField<&Camera::m_LayerCullSpherical>("layerCullSpherical");
    BindPlainField<&Camera::m_OcclusionCulling>("useOcclusionCulling");
    BindInternalCall<&GetLayerCullDistances>(CAMERA "::GetLayerCullDistances");
    BindInternalCall(CAMERA "::SetLayerCullDistances", [](Camera& self, Required<std::span<const float>, "d"> distances)
                     { self.SetLayerCullDistances(distances.data(), distances.size()); });
    BindProperty<&Camera::GetCullingMatrix, &Camera::SetCullingMatrix>(CAMERA, "cullingMatrix");
    BindInternalCall<&Camera::ResetCullingMatrix>(CAMERA "::ResetCullingMatrix");
    // Only editors have cameras that see some of several scenes. The answer is 0, even without a camera.
    BindProperty<[](Camera*) { return uint64_t(0); }, [](Camera*, uint64_t) {}>(CAMERA, "overrideSceneCullingMask");
    BindProperty<[](Camera*) { return uint64_t(0); }>(CAMERA, "sceneCullingMask");
    // The stored handle is given out only while GetScene finds a scene, otherwise a script gets 0.
    // In the other direction the handle is looked up in the scene manager, and SetScene receives
    // whatever the lookup returns.
    BindProperty<[](Camera& self) { return SceneHandle{self.GetScene() ? self.m_Scene : 0}; },
                 [](Camera& self, const SceneHandle& scene)
                 { self.SetScene(GetSceneManager().GetSceneByHandle(scene.handle)); }>(CAMERA, "scene");
}

/// The surface of a display is passed on as it is: the camera recognises it.
RenderSurfaceHandle FindTarget(const ScriptingRenderBuffer& color)
{
    // A renderTexture of 0 marks a display's surface, which has no texture to resolve. For
    // anything else GetColorTarget finds the surface.
    return color.renderTexture == 0 ? color.surface : GetColorTarget(color);
}

void SetTargetBuffers(Camera& self, const ScriptingRenderBuffer& color, const ScriptingRenderBuffer& depth)
{
    const RenderSurfaceHandle surface = FindTarget(color);
    self.SetTargetBuffers(1, &surface, GetDepthTarget(depth));
}

void SetTargetBuffersMRT(Camera& self, std::span<const ScriptingRenderBuffer> colors,
                         const ScriptingRenderBuffer& depth)
{
    RenderSurfaceHandle surfaces[kMaxSupportedRenderTargets];
    for (size_t i = 0; i < std::min(colors.size(), std::size(surfaces)); ++i)
        surfaces[i] = FindTarget(colors[i]);
    self.SetTargetBuffers(colors.size(), surfaces, GetDepthTarget(depth));
}

void BindTargets()
{
    BindProperty<[](Camera& self) { return self.GetNormalizedViewportRect(nullptr, false); },
                 &Camera::SetNormalizedViewportRect>(CAMERA, "rect");
    // This rectangle is the scaled one, so its size goes with scaledPixelWidth and
    // scaledPixelHeight. pixelWidth and pixelHeight ask without kScaled and may differ from it.
    BindProperty<[](Camera& self) { return self.GetPixelRect(Camera::kScaled); }, &Camera::SetPixelRect>(CAMERA,
                                                                                                         "pixelRect");
    BindProperty<[](Camera& self) { return self.GetPixelRectInt().width; }>(CAMERA, "pixelWidth");
    BindProperty<[](Camera& self) { return self.GetPixelRectInt().height; }>(CAMERA, "pixelHeight");
    BindProperty<[](Camera& self) { return self.GetPixelRectInt(Camera::kScaled).width; }>(CAMERA, "scaledPixelWidth");
    BindProperty<[](Camera& self) { return self.GetPixelRectInt(Camera::kScaled).height; }>(CAMERA,
                                                                                            "scaledPixelHeight");
    BindProperty<&Camera::GetTargetTexture, &Camera::SetTargetTexture>(CAMERA, "targetTexture");
    BindProperty<&Camera::GetCurrentTargetTexture>(CAMERA, "activeTexture");
    BindProperty<&Camera::GetTargetDisplay, &Camera::SetTargetDisplay>(CAMERA, "targetDisplay");
    BindInternalCall<&SetTargetBuffers>(CAMERA "::SetTargetBuffersImpl_Injected");
    BindInternalCall<&SetTargetBuffersMRT>(CAMERA "::SetTargetBuffersMRTImpl_Injected");
}

// Scripts send the focal length first and the gate fit last, while Camera takes both after the
// lens shift, gate fit first. Four floats then stand side by side in the call, so the compiler
// won't notice if two of them are swapped. No camera is needed, and the result goes out through
// projection.
void CalculateProjectionMatrixFromPhysicalProperties(Matrix4x4f& projection, float focalLength,
                                                     const Vector2f& sensorSize, const Vector2f& lensShift, float zNear,
                                                     float zFar, float aspect, GateFitMode gateFit)
{
    Camera::CalculatePhysicalProjectionMatrix(projection, sensorSize, lensShift, gateFit, focalLength, zNear, zFar,
                                              aspect);
}

void BindPhysicalCamera()
{
    // Read only, because the mode follows from other calls: assigning projectionMatrix makes it
    // explicit, and ResetProjectionMatrix makes it implicit again.
    BindProperty<kRead<&Camera::m_projectionMatrixMode>>(CAMERA, "projectionMatrixMode");
    BindProperty<&Camera::GetUsePhysicalProperties, &Camera::SetUsePhysicalProperties>(CAMERA, "usePhysicalProperties");
    BindField<&Camera::m_Iso, &Camera::SetIso>("iso");
    BindField<&Camera::m_ShutterSpeed, &Camera::SetShutterSpeed>("shutterSpeed");
    BindField<&Camera::m_Aperture, &Camera::SetAperture>("aperture");
    BindField<&Camera::m_FocusDistance, &Camera::SetFocusDistance>("focusDistance");
    BindField<&Camera::m_FocalLength, &Camera::SetFocalLength>("focalLength");
    BindField<&Camera::m_BladeCount, &Camera::SetBladeCount>("bladeCount");
    BindField<&Camera::m_Curvature, &Camera::SetCurvature>("curvature");
    BindField<&Camera::m_BarrelClipping, &Camera::SetBarrelClipping>("barrelClipping");
    BindField<&Camera::m_Anamorphism, &Camera::SetAnamorphism>("anamorphism");
    BindField<&Camera::m_SensorSize, &Camera::SetSensorSize>("sensorSize");
    BindField<&Camera::m_LensShift, &Camera::SetLensShift>("lensShift");
    BindField<&Camera::m_GateFitMode, &Camera::SetGateFitMode>("gateFit");
    BindInternalCall<&Camera::GetGateFittedFieldOfView>(CAMERA "::GetGateFittedFieldOfView");
    BindInternalCall<&Camera::GetGateFittedLensShift>(CAMERA "::GetGateFittedLensShift_Injected");
    BindInternalCall<&Camera::GetLocalSpaceAim>(CAMERA "::GetLocalSpaceAim_Injected");
    BindInternalCall<&Camera::FocalLengthToFieldOfView>(CAMERA "::FocalLengthToFieldOfView");
    BindInternalCall<&Camera::FieldOfViewToFocalLength>(CAMERA "::FieldOfViewToFocalLength");
    BindInternalCall<&Camera::HorizontalToVerticalFieldOfView>(CAMERA "::HorizontalToVerticalFieldOfView");
    BindInternalCall<&Camera::VerticalToHorizontalFieldOfView>(CAMERA "::VerticalToHorizontalFieldOfView");
    BindInternalCall<&CalculateProjectionMatrixFromPhysicalProperties>(
        CAMERA "::CalculateProjectionMatrixFromPhysicalPropertiesInternal_Injected");
}

void BindMatrices()
{
    // There is no setter because this is the inverse of worldToCameraMatrix, worked out at each
    // read. A script that wants to place the view sets that matrix instead.
    BindProperty<&Camera::GetCameraToWorldMatrix>(CAMERA, "cameraToWorldMatrix");
    BindProperty<&Camera::GetWorldToCameraMatrix, &Camera::SetWorldToCameraMatrix>(CAMERA, "worldToCameraMatrix");
    BindInternalCall<&Camera::ResetWorldToCameraMatrix>(CAMERA "::ResetWorldToCameraMatrix");
    // An assigned matrix is kept as it is: GetProjectionMatrix doesn't rebuild it from the
    // settings while the mode is explicit.
    BindProperty<&Camera::GetProjectionMatrix, &Camera::SetProjectionMatrix>(CAMERA, "projectionMatrix");
    BindInternalCall<&Camera::ResetProjectionMatrix>(CAMERA "::ResetProjectionMatrix");
    BindProperty<&Camera::GetNonJitteredProjectionMatrix, &Camera::SetNonJitteredProjectionMatrix>(
        CAMERA, "nonJitteredProjectionMatrix");
    BindProperty<&Camera::GetPreviousViewProjectionMatrix>(CAMERA, "previousViewProjectionMatrix");
    // This only computes a matrix. A script has to assign the result to projectionMatrix for it to
    // take effect.
    BindInternalCall<&Camera::CalculateObliqueMatrix>(CAMERA "::CalculateObliqueMatrix_Injected");
}

// An eye other than left or right, mono included, gets the identity matrix without the camera
// being asked. The explicit Matrix4x4f gives both branches one type, whether kGet returns a value
// or a reference. As kGet is a template argument, the lambda needs no capture.
template <auto kGet>
void BindEyeGetter(const char* name)
{
    BindInternalCall(name, [](Camera& self, StereoEye eye)
                     { return IsEye(eye) ? Matrix4x4f((self.*kGet)(eye)) : Matrix4x4f::identity; });
}
// A bad eye is not reported: the call is dropped, and the camera keeps the matrices it has.
template <auto kSet>
void BindEyeSetter(const char* name)
{
    BindInternalCall(name,
                     [](Camera& self, StereoEye eye, const Matrix4x4f& matrix)
                     {
                         if (IsEye(eye))
                             (self.*kSet)(eye, matrix);
                     });
}

void CopyStereoDeviceProjectionMatrixToNonJittered(Camera& self, StereoEye eye)
{
    if (IsEye(eye))
        self.CopyStereoDeviceProjectionMatrixToNonJittered(eye);
}

void BindStereo()
{
    BindProperty<&Camera::GetStereoEnabledForScript>(CAMERA, "stereoEnabled");
    // Reads go through a method and writes straight into the field, the reverse of BindField, so
    // the value read may differ from the one stored.
    BindProperty<&Camera::GetStereoSeparation, kStore<&Camera::m_StereoSeparation>>(CAMERA, "stereoSeparation");
    BindPlainField<&Camera::m_StereoConvergence>("stereoConvergence");
    BindProperty<&Camera::AreStereoViewMatricesWithinSingleCullTolerance>(
        CAMERA, "areVRStereoViewMatricesWithinSingleCullTolerance");
    BindField<&Camera::m_TargetEye, &Camera::SetTargetEye>("stereoTargetEye");
    BindProperty<&Camera::GetStereoActiveEye>(CAMERA, "stereoActiveEye");

    BindEyeGetter<&Camera::GetStereoViewMatrixForScript>(CAMERA "::GetStereoViewMatrix_Injected");
    BindEyeSetter<&Camera::SetStereoViewMatrix>(CAMERA "::SetStereoViewMatrix_Injected");
    BindInternalCall<&Camera::ResetStereoViewMatrices>(CAMERA "::ResetStereoViewMatrices");
    BindEyeGetter<&Camera::GetStereoProjectionMatrixForScript>(CAMERA "::GetStereoProjectionMatrix_Injected");
    BindEyeSetter<&Camera::SetStereoProjectionMatrix>(CAMERA "::SetStereoProjectionMatrix_Injected");
    BindInternalCall<&Camera::ResetStereoProjectionMatrices>(CAMERA "::ResetStereoProjectionMatrices");
    BindEyeGetter<&Camera::GetStereoNonJitteredProjectionMatrix>(CAMERA
                                                                 "::GetStereoNonJitteredProjectionMatrix_Injected");
    BindInternalCall<&CopyStereoDeviceProjectionMatrixToNonJittered>(CAMERA
                                                                     "::CopyStereoDeviceProjectionMatrixToNonJittered");
}

// Place is named at each use, as it can't be deduced from the name alone: Vector3f for points,
// Vector2f for rays. A bad eye falls back to mono here, whereas the matrix getters answer with
// identity, since a place can still be converted through the camera's own matrices.
template <auto kConvert, class Place>
void BindConversion(const char* name)
{
    BindInternalCall(name, [](Camera& self, const Place& place, StereoEye eye)
                     { return (self.*kConvert)(place, GetEyeOrMono(eye)); });
}

void CalculateFrustumCorners(Camera& self, const Rectf& viewport, float distance, StereoEye eye,
                             std::span<Vector3f> out)
{
    // The camera gets room for all four corners whatever the length of the script's array, and the
    // copy stops at the shorter of the two. An array of two receives the first two corners, in an
    // array of six the last two entries stay as they were, and an empty one receives nothing.
    Vector3f corners[4];
    self.CalculateFrustumCorners(viewport, distance, GetEyeOrMono(eye), corners);
    std::copy_n(corners, std::min(std::size(corners), out.size()), out.data());
}

void BindConversions()
{
    BindInternalCall(CAMERA "::WorldToScreenPoint_Injected", [](Camera& self, const Vector3f& world, StereoEye eye)
                     { return self.WorldToScreenPoint(world, GetEyeOrMono(eye)); });
    BindInternalCall(CAMERA "::WorldToViewportPoint_Injected", [](Camera& self, const Vector3f& world, StereoEye eye)
                     { return self.WorldToViewportPoint(world, GetEyeOrMono(eye)); });
    BindConversion<&Camera::ViewportToWorldPoint, Vector3f>(CAMERA "::ViewportToWorldPoint_Injected");
    BindConversion<&Camera::ScreenToWorldPoint, Vector3f>(CAMERA "::ScreenToWorldPoint_Injected");
    BindInternalCall<&Camera::ScreenToViewportPoint>(CAMERA "::ScreenToViewportPoint_Injected");
    BindInternalCall<&Camera::ViewportToScreenPoint>(CAMERA "::ViewportToScreenPoint_Injected");
    BindInternalCall<&Camera::GetFrustumPlaneSizeAt>(CAMERA "::GetFrustumPlaneSizeAt_Injected");
    BindConversion<&Camera::ViewportPointToRay, Vector2f>(CAMERA "::ViewportPointToRay_Injected");
    BindConversion<&Camera::ScreenPointToRay, Vector2f>(CAMERA "::ScreenPointToRay_Injected");
    BindInternalCall<&CalculateFrustumCorners>(CAMERA "::CalculateFrustumCornersInternal_Injected");
}

// --- Cameras as such, and rendering on demand ---

int32_t GetAllCameras(Results<Camera, "cam"> results)
{
    // Cameras on screen come first, then those off screen, each in the order of the render
    // manager's list. Three on screen and two off screen make five entries. GetAllCamerasCount
    // adds up the same two lists, so a script can size its array by it as long as no camera comes
    // or goes in between.
    dynamic_array<PPtr<Camera>> cameras(kMemTempAlloc);
    for (const dynamic_array<int32_t>* list :
         {&GetRenderManager().GetOnscreenCameras(), &GetRenderManager().GetOffscreenCameras()})
        for (const int32_t cameraID : *list)
            cameras.push_back(PPtr<Camera>(cameraID));
    return results.Fill(cameras);
}

void SetupCurrent(Camera* camera)
{
    // Cameras may be rendering, and go on with their own state when the script returns.
    RenderManager& manager = GetRenderManager();
    // Only the current camera is exchanged; the stack state is handed back as it was. This happens
    // before SetupRender, so the new camera is already the current one while it sets itself up.
    manager.SetCurrentCameraAndStackState(Object::PointerToID(camera), manager.GetCurrentStackState());
    // Null is a valid argument: no camera sets anything up then, and no render texture is left
    // active.
    if (camera)
        camera->SetupRender(GetGlobalShaderProperties(), kRenderFlagExplicit | kRenderFlagSetRenderTarget);
    else
        RenderTexture::SetActive(nullptr);
}

int32_t GetAllCamerasCount()
{
    return int32_t(GetRenderManager().GetOnscreenCameras().size() + GetRenderManager().GetOffscreenCameras().size());
}

bool RenderToCubemap(Camera& self, Texture* texture, int32_t faceMask)
{
    if (!texture)
        LogError("Cubemap must not be null");
    // Null yields false without reaching the camera. The mask arrives signed and keeps its bits in
    // the cast: -1 becomes 0xFFFFFFFF, with every bit set.
    return texture && self.RenderToCubemap(texture, uint32_t(faceMask), kStereoEyeMono);
}

void CopyFrom(Camera& self, const Camera* other)
{
    if (other)
        self.CopyFrom(*other);
    else
        LogError("Camera to copy from must not be null");
}

void BindRendering()
{
    BindInternalCall<&FindMainCamera>(CAMERA "::get_main");
    BindInternalCall(CAMERA "::get_current", [] { return GetRenderManager().GetCurrentCamera(); });
    BindInternalCall<&GetAllCamerasCount>(CAMERA "::GetAllCamerasCount");
    BindInternalCall<&GetAllCameras>(CAMERA "::GetAllCamerasImpl");
    BindInternalCall(CAMERA "::GetFilterMode", [] { return 0; });
    BindInternalCall<&SetupCurrent>(CAMERA "::SetupCurrent");

    // This and the next three calls all end in StandaloneRender. They differ only in what they
    // add: a shader with its tag, a further flag, or the script's requests.
    BindInternalCall(CAMERA "::Render",
                     [](Camera& self) { self.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, ""); });
    BindInternalCall(CAMERA "::RenderWithShader", [](Camera& self, Shader* shader, const core::string& tag)
                     { self.StandaloneRender(kRenderFlagSetRenderTarget, shader, tag); });
    BindInternalCall(CAMERA "::RenderDontRestore", [](Camera& self)
                     { self.StandaloneRender(kRenderFlagSetRenderTarget | kRenderFlagDontRestore, nullptr, ""); });
    BindInternalCall(CAMERA "::SubmitRenderRequestsInternal", [](Camera& self, ScriptingObjectPtr requests)
                     { self.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "", requests); });
    BindInternalCall<&RenderToCubemap>(CAMERA "::RenderToCubemapImpl");
    BindInternalCall(CAMERA "::RenderToCubemapEyeImpl",
                     [](Camera& self, RenderTexture* texture, int32_t faceMask, StereoEye eye)
                     { return self.RenderToCubemap(texture, uint32_t(faceMask), GetEyeOrMono(eye)); });
    BindInternalCall<&CopyFrom>(CAMERA "::CopyFrom");
}

using Buffer = Required<RenderingCommandBuffer, "buffer">;

// The queue type is set on the buffer itself, ahead of adding it. A buffer that was given another
// queue by AddCommandBufferAsync is thereby put back to graphics.
void AddCommandBuffer(Camera& self, int32_t event, Buffer buffer)
{
    buffer->SetQueueType(kGraphicsQueue);
    self.GetRenderEvents().AddCommandBuffer(event, *buffer);
}

void AddCommandBufferAsync(Camera& self, int32_t event, Buffer buffer, uint32_t queue)
{
    buffer->SetQueueType(queue);
    self.GetRenderEvents().AddCommandBuffer(event, *buffer);
}

void BindCommandBuffers()
{
    BindProperty<[](Camera& self) { return int32_t(self.GetRenderEvents().GetCommandBufferCount()); }>(
        CAMERA, "commandBufferCount");
    BindInternalCall(CAMERA "::RemoveCommandBuffers",
                     [](Camera& self, int32_t event) { self.GetRenderEvents().RemoveCommandBuffers(event); });
    BindInternalCall(CAMERA "::RemoveAllCommandBuffers",
                     [](Camera& self) { self.GetRenderEvents().RemoveAllCommandBuffers(); });
    BindInternalCall<&AddCommandBuffer>(CAMERA "::AddCommandBufferImpl");
    BindInternalCall<&AddCommandBufferAsync>(CAMERA "::AddCommandBufferAsyncImpl");
    BindInternalCall(CAMERA "::RemoveCommandBufferImpl", [](Camera& self, int32_t event, Buffer buffer)
                     { self.GetRenderEvents().RemoveCommandBuffer(event, buffer.native); });
    BindInternalCall(CAMERA "::GetCommandBuffers", [](Camera& self, int32_t event)
                     { return CreateScriptingCommandBuffers(self.GetRenderEvents(), event); });
}

// Nothing refers to this object; it exists for its constructor, which receives the function that
// registers everything. The Bind functions are local to this file, so a new one has no effect
// until it is called here.
const CoreInternalCalls s_Calls(
    []
    {
        BindView();
        BindRenderingOptions();
        BindCulling();
        BindTargets();
        BindPhysicalCamera();
        BindMatrices();
        BindStereo();
        BindConversions();
        BindRendering();
        BindCommandBuffers();
    });
} // namespace
