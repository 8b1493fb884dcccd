/*
 * Names the operations of a VR device once, as a macro that takes another macro and applies it to
 * entry after entry, so code needed per operation can be generated instead of written out 141
 * times. An entry carries its table place, result type, name, parameter list and the bare argument
 * names, both lists in parentheses so that their commas don't split the entry. The second list
 * must repeat the first one's names in the same order, or a generated call would pass the wrong
 * values. Here the list is expanded once, into a struct per operation with its number and callback
 * type.
 */
#pragma once

#include "Runtime/Modules/VRDeviceInterface.h"

/// All operations of a VR device: number, result, name, parameters, arguments. The numbers are the places in the table
/// of VRDeviceCallbacks.
// clang-format off
#define VR_DEVICE_OPERATIONS(OPERATION)                                                                                \
    OPERATION(0, void, Shutdown, (), ())                                                                               \
    OPERATION(1, bool, IsDeviceActive, (), ())                                                                         \
    OPERATION(2, void*, GetPreferredGraphicsDevice, (GfxDeviceType type), (type))                                      \
    OPERATION(3, bool, GetPluginCapability4, (), ())                                                                   \
    OPERATION(4, bool, GetPluginCapability5, (), ())                                                                   \
    OPERATION(5, bool, GetPluginCapability6, (), ())                                                                   \
    OPERATION(6, bool, GetPluginCapability1, (), ())                                                                   \
    OPERATION(7, bool, GetPluginCapability2, (), ())                                                                   \
    OPERATION(8, GraphicsFormat, GetEyeTextureDepthStencilFormat, (), ())                                              \
    OPERATION(9, bool, GetPluginCapability3, (), ())                                                                   \
    OPERATION(10, void, Deactivate, (), ())                                                                            \
    OPERATION(11, bool, CreateEyeTextureResources, (uint64_t present, const RenderSurfaceBase* surface, bool* flag, void** nativeTexture, uint32_t* textureSet, uint32_t* eye), (present, surface, flag, nativeTexture, textureSet, eye)) \
    OPERATION(12, bool, GetFoveationImage, (uint64_t argument, uint32_t width, uint32_t height, void** nativeImage), (argument, width, height, nativeImage)) \
    OPERATION(13, bool, DestroyEyeTextureResources, (void* reserved, const RenderSurfaceBase* surface), (reserved, surface)) \
    OPERATION(14, void, MarkEyeTexturesDirty, (), ())                                                                  \
    OPERATION(15, bool, GetPluginCapability7, (), ())                                                                  \
    OPERATION(16, uint64_t, CallPluginFunction1, (uint64_t first, uint64_t second), (first, second))                   \
    OPERATION(17, uint64_t, CallPluginFunction2, (uint64_t first, uint64_t second), (first, second))                   \
    OPERATION(18, void, BeginFrame, (), ())                                                                            \
    OPERATION(19, void, UpdateDevice, (), ())                                                                          \
    OPERATION(20, void, NotifyFrameStart, (), ())                                                                      \
    OPERATION(21, void, DrawOcclusionMesh, (const Rectf& viewport), (viewport))                                        \
    OPERATION(22, void, SubmitFrame, (), ())                                                                           \
    OPERATION(23, void, EndFrame, (), ())                                                                              \
    OPERATION(24, void, RecreateWindow, (bool isRecreated), (isRecreated))                                             \
    OPERATION(25, void, BeginCamera, (Camera& camera, bool isCulledOnce), (camera, isCulledOnce))                      \
    OPERATION(26, void, PrepareCulling, (StereoEye eye), (eye))                                                        \
    OPERATION(27, void, BeginEye, (Camera& camera, StereoEye eye, SinglePassStereo mode), (camera, eye, mode))         \
    OPERATION(28, void, EndEye, (Camera& camera, StereoEye eye), (camera, eye))                                        \
    OPERATION(29, void, ApplyCameraMSAA, (Camera* camera), (camera))                                                   \
    OPERATION(30, bool, HasEyeTexturesOfItsOwnKind, (), ())                                                            \
    OPERATION(31, bool, ExcludesSingleCull, (), ())                                                                    \
    OPERATION(32, bool, HasEyeTexture, (), ())                                                                         \
    OPERATION(33, Matrix4x4f, GetEyeViewMatrix, (const Camera& camera, StereoEye eye), (camera, eye))                  \
    OPERATION(34, Matrix4x4f, GetEyeProjectionMatrix, (const Camera& camera, StereoEye eye), (camera, eye))            \
    OPERATION(35, void, GetStereoCullingMatrices, (Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float& separation), (camera, view, projection, separation)) \
    OPERATION(36, bool, ControlsVSync, (), ())                                                                         \
    OPERATION(37, bool, HandlesPresent, (), ())                                                                        \
    OPERATION(38, bool, GetEyeViewport, (StereoEye eye, SinglePassStereo mode, Rectf& viewport), (eye, mode, viewport)) \
    OPERATION(39, bool, DrawsSkyAtInfinity, (), ())                                                                    \
    OPERATION(40, bool, ProvidesFieldOfView, (), ())                                                                   \
    OPERATION(41, float, GetFieldOfView, (), ())                                                                       \
    OPERATION(42, float, GetEyeAspect, (const Rectf& viewport, StereoEye eye, SinglePassStereo mode), (viewport, eye, mode)) \
    OPERATION(43, bool, HasDeviceFeatureFlag, (), ())                                                                  \
    OPERATION(44, float, GetStereoSeparation, (), ())                                                                  \
    OPERATION(45, float, GetRenderViewportScale, (), ())                                                               \
    OPERATION(46, void, SetRenderViewportScale, (float scale), (scale))                                                \
    OPERATION(47, Vector2f, GetEyeTextureScale, (), ())                                                                \
    OPERATION(48, float, GetOcclusionMaskScale, (), ())                                                                \
    OPERATION(49, void, SetOcclusionMaskScale, (float scale), (scale))                                                 \
    OPERATION(50, void, SetStackRendersForward, (bool isForward), (isForward))                                         \
    OPERATION(51, bool, IsRenderViewportScaleEnabled, (), ())                                                          \
    OPERATION(52, int32_t, GetEyeTextureWidth, (), ())                                                                 \
    OPERATION(53, int32_t, GetEyeTextureHeight, (), ())                                                                \
    OPERATION(54, bool, CanRenderBothEyesInOnePass, (), ())                                                            \
    OPERATION(55, void, AttachCameraToTracking, (Camera& camera), (camera))                                            \
    OPERATION(56, void, DetachCameraFromTracking, (Camera& camera), (camera))                                          \
    OPERATION(57, Rectf, GetTextureViewport, (bool startsAtOrigin), (startsAtOrigin))                                  \
    OPERATION(58, bool, GetUseOcclusionMesh, (), ())                                                                   \
    OPERATION(59, void, SetUseOcclusionMesh, (bool isUsed), (isUsed))                                                  \
    OPERATION(60, Vector3f, GetLocalPosition, (uint32_t node), (node))                                                 \
    OPERATION(61, Quaternionf, GetLocalRotation, (uint32_t node), (node))                                              \
    OPERATION(62, void, HandleGraphicsDeviceEvent, (int32_t event, uint64_t data), (event, data))                      \
    OPERATION(63, bool, HandlesSplashScreen, (), ())                                                                   \
    OPERATION(64, void, BeginSplashScreen, (), ())                                                                     \
    OPERATION(65, void, UpdateSplashScreen, (), ())                                                                    \
    OPERATION(66, bool, AllowsPauseChange, (PlayerPauseState current, PlayerPauseState requested), (current, requested)) \
    OPERATION(67, bool, ShouldRunInBackground, (), ())                                                                 \
    OPERATION(68, uint64_t, CallPluginFunction3, (), ())                                                               \
    OPERATION(69, uint64_t, CallPluginFunction4, (uint64_t first, uint64_t second, uint64_t third), (first, second, third)) \
    OPERATION(70, void, CallPluginFunction5, (), ())                                                                   \
    OPERATION(71, uint64_t, CallPluginFunction6, (), ())                                                               \
    OPERATION(72, core::string, GetLoadedDeviceName, (), ())                                                           \
    OPERATION(73, core::string, GetDeviceModel, (), ())                                                                \
    OPERATION(74, int32_t, GetStereoRenderingMode, (), ())                                                             \
    OPERATION(75, float, GetRefreshRate, (), ())                                                                       \
    OPERATION(76, float, GetAspectRatio, (), ())                                                                       \
    OPERATION(77, RenderTextureDesc, GetStereoTextureDesc, (), ())                                                     \
    OPERATION(78, RenderTextureDesc, GetEyeTextureDesc, (), ())                                                        \
    OPERATION(79, RenderTexture*, GetEyeTexture, (StereoEye eye), (eye))                                               \
    OPERATION(80, RenderTexture*, GetEyeRenderTarget, (StereoEye eye), (eye))                                          \
    OPERATION(81, void, MirrorToGameView, (), ())                                                                      \
    OPERATION(82, int32_t, GetDeviceEyeTextureDimension, (), ())                                                       \
    OPERATION(83, int32_t, GetEyeTextureDimension, (), ())                                                             \
    OPERATION(84, void, UpdateEyeTextureMSAASetting, (), ())                                                           \
    OPERATION(85, void, SetFovZoomFactor, (float factor), (factor))                                                    \
    OPERATION(86, float, GetFovZoomFactor, (), ())                                                                     \
    OPERATION(87, void, CallPluginFunction7, (uint64_t argument), (argument))                                          \
    OPERATION(88, Vector3f, GetPlayAreaDimension, (), ())                                                              \
    OPERATION(89, Vector3f, GetTrackedAreaDimension, (), ())                                                           \
    OPERATION(90, void, GetPlayAreaGeometry, (dynamic_array<Vector3f>& points), (points))                              \
    OPERATION(91, void, GetTrackedAreaGeometry, (dynamic_array<Vector3f>& points), (points))                           \
    OPERATION(92, float, GetEyeTextureResolutionScale, (), ())                                                         \
    OPERATION(93, void, SetEyeTextureResolutionScale, (float scale), (scale))                                          \
    OPERATION(94, bool, HasTracking, (), ())                                                                           \
    OPERATION(95, bool, IsRenderingEye, (), ())                                                                        \
    OPERATION(96, bool, EyeViewportCoversTarget, (), ())                                                               \
    OPERATION(97, float, GetUserDeviceIPD, (), ())                                                                     \
    OPERATION(98, bool, GetShowDeviceView, (), ())                                                                     \
    OPERATION(99, void, SetShowDeviceView, (bool isShown), (isShown))                                                  \
    OPERATION(100, void, SetDeviceOption, (uint64_t option), (option))                                                 \
    OPERATION(101, bool, WantsDepthExposed, (), ())                                                                    \
    OPERATION(102, void, SubmitStack, (const StereoRenderTexture& pictures, bool needsResolve), (pictures, needsResolve)) \
    OPERATION(103, void, Reserved1, (), ())                                                                            \
    OPERATION(104, uint64_t, Reserved2, (), ())                                                                        \
    OPERATION(105, uint64_t, Reserved3, (), ())                                                                        \
    OPERATION(106, void, Reserved4, (), ())                                                                            \
    OPERATION(107, uint64_t, Reserved5, (), ())                                                                        \
    OPERATION(108, bool, IsActive, (), ())                                                                             \
    OPERATION(109, void, SetCaptureParameters, (int32_t width, int32_t height, int32_t stereoMode), (width, height, stereoMode)) \
    OPERATION(110, std::unique_ptr<Image>, Capture, (), ())                                                            \
    OPERATION(111, void*, GetNativePtr, (), ())                                                                        \
    OPERATION(112, void*, GetNativeContext, (), ())                                                                    \
    OPERATION(113, bool, HasCapabilities, (uint32_t mask), (mask))                                                     \
    OPERATION(114, bool, GetEnabled, (), ())                                                                           \
    OPERATION(115, void, SetEnabled, (bool isEnabled), (isEnabled))                                                    \
    OPERATION(116, bool, IsUnloadPrevented, (), ())                                                                    \
    OPERATION(117, int32_t, GetGameViewRenderMode, (), ())                                                             \
    OPERATION(118, bool, SetGameViewRenderMode, (int32_t mode), (mode))                                                \
    OPERATION(119, bool, GetPluginStatus, (), ())                                                                      \
    OPERATION(120, int32_t, GetUserPresence, (), ())                                                                   \
    OPERATION(121, bool, SetTrackingSpaceType, (int32_t type), (type))                                                 \
    OPERATION(122, int32_t, GetTrackingSpaceType, (), ())                                                              \
    OPERATION(123, void, DisableAutoCameraTracking, (Camera* camera, bool isDisabled), (camera, isDisabled))           \
    OPERATION(124, bool, TryGetGPUTimeLastFrame, (float& seconds), (seconds))                                          \
    OPERATION(125, bool, TryGetDroppedFrameCount, (int32_t& count), (count))                                           \
    OPERATION(126, bool, TryGetFramePresentCount, (int32_t& count), (count))                                           \
    OPERATION(127, bool, TryGetBoundaryDimensions, (Vector3f& dimensions, uint32_t kind), (dimensions, kind))          \
    OPERATION(128, bool, TryGetBoundaryGeometry, (dynamic_array<Vector3f>& points, uint32_t kind), (points, kind))     \
    OPERATION(129, bool, IsBoundaryConfigured, (), ())                                                                 \
    OPERATION(130, void, SetBoundaryVisible, (bool isVisible), (isVisible))                                            \
    OPERATION(131, bool, IsBoundaryVisible, (), ())                                                                    \
    OPERATION(132, int32_t, CallPluginFunction8, (), ())                                                               \
    OPERATION(133, StereoRenderingPath, GetStereoRenderingPath, (), ())                                                \
    OPERATION(134, bool, RendersStereo, (), ())                                                                        \
    OPERATION(135, int32_t, GetRenderPassCount, (), ())                                                                \
    OPERATION(136, int32_t, GetNextRenderPass, (int32_t pass), (pass))                                                 \
    OPERATION(137, int32_t, GetRenderPassIndex, (), ())                                                                \
    OPERATION(138, void, SetRenderPassIndex, (int32_t pass), (pass))                                                   \
    OPERATION(139, int32_t, GetFirstEye, (), ())                                                                       \
    OPERATION(140, int32_t, GetEndEye, (), ())
// clang-format on

/// Puts parameters or arguments behind a first one: `f(userData VR_DEVICE_FOLLOWED_BY arguments)`.
#define VR_DEVICE_FOLLOWED_BY(...) __VA_OPT__(, ) __VA_ARGS__

/// The kind of function that may stand for an operation: VRDeviceOperation::GetFieldOfView::Callback.
namespace VRDeviceOperation
{
// The parenthesised parameter list becomes the argument list of VR_DEVICE_FOLLOWED_BY, which
// strips the parentheses and puts a comma in front only if something is inside. So entry 41,
// GetFieldOfView with (), gets kIndex 41 and the type float(void* userData), while entry 85,
// SetFovZoomFactor with (float factor), gets void(void* userData, float factor). Callback is a
// function type and not a pointer, so a table slot or variable has to be declared as Callback*.
// The last macro parameter is not used here, but has to be accepted because the list passes five.
#define DEFINE_OPERATION(index, Result, Name, parameters, arguments)                                                   \
    struct Name                                                                                                        \
    {                                                                                                                  \
        static constexpr uint32_t kIndex = index;                                                                      \
        using Callback = Result(void* userData VR_DEVICE_FOLLOWED_BY parameters);                                      \
    };
// Makes the structs for places 0 to 140. The number is taken from the entry and not counted, so an
// operation put in the middle means renumbering all that follow. The compiler rejects a repeated
// name here as a second definition of the same struct, but a repeated or skipped number compiles
// without complaint and would shift or double a place in the callback table. The helper macro is
// undefined right after, which leaves its name free for other expansions of the list.
VR_DEVICE_OPERATIONS(DEFINE_OPERATION)
#undef DEFINE_OPERATION
} // namespace VRDeviceOperation
