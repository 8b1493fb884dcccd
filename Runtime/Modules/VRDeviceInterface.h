#pragma once

#include "Runtime/Modules/XRCaptureInterface.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Modules/XRSettingsInterface.h"
#include "Runtime/Modules/XRStartupInterface.h"

#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"

#include <cstdint>

class Camera;
class RenderTexture;
class StereoRenderTexture;
struct RenderSurfaceBase;
template <class T>
class dynamic_array;
enum PlayerPauseState : uint32_t;
enum SinglePassStereo : uint32_t;
enum StereoEye : uint32_t;

/// How a display wants both eyes drawn.
enum StereoRenderingPath : int32_t
{
    kStereoMultiPass = 0, ///< one after the other
    kStereoSinglePass = 1,
    kStereoSinglePassInstanced = 2
};

/// A head-mounted display, as the engine drives it: this and the four interfaces that it derives from.
///
/// An XR display may take over any of these operations while the device behind it stays: VRDeviceCallbacks.h. If you
/// add, remove or change one here, do the same in VRDeviceOperations.h beside it, which numbers them all.
///
/// A frame of the display consists of render passes. In multi-pass rendering each eye has one of its own: see
/// RenderManager::RenderCameras and Camera::RenderStereo.
class VRDeviceInterface : public XRSettingsInterface,
                          public XRDeviceInfoInterface,
                          public XRStartupInterface,
                          public XRCaptureInterface
{
public:
    // --- The device ---

    virtual void Shutdown() {}
    virtual void Deactivate() {}
    virtual void SetEnabled(bool isEnabled) {}
    virtual bool IsUnloadPrevented() { return false; }
    /// The graphics card that the display is connected to, as the graphics interface knows it. Null when any will do.
    virtual void* GetPreferredGraphicsDevice(GfxDeviceType type) { return nullptr; }
    virtual void* GetNativeContext() { return nullptr; } ///< for plug-ins, before GetNativePtr
    virtual bool HasCapabilities(uint32_t mask) { return false; }
    virtual bool HasDeviceFeatureFlag() { return false; }
    virtual bool AllowsPauseChange(PlayerPauseState current, PlayerPauseState requested) { return true; }
    virtual void RecreateWindow(bool isRecreated) {}
    virtual void HandleGraphicsDeviceEvent(int32_t event, uint64_t data) {}
    virtual void SetDeviceOption(uint64_t option) {}

    // Values for scripts and measurements, besides the settings
    virtual core::string GetDeviceModel() { return {}; }
    virtual float GetAspectRatio() { return 0; }
    virtual float GetUserDeviceIPD() { return 0; } ///< between the wearer's pupils
    virtual int32_t GetUserPresence() { return -1; }

    // --- Its plug-in. Only the device's own layer knows what these mean ---

    virtual bool GetPluginCapability1() { return false; }
    virtual bool GetPluginCapability2() { return false; }
    virtual bool GetPluginCapability3() { return false; }
    virtual bool GetPluginCapability4() { return false; }
    virtual bool GetPluginCapability5() { return false; }
    virtual bool GetPluginCapability6() { return false; }
    virtual bool GetPluginCapability7() { return false; }
    virtual bool GetPluginStatus() { return false; }
    virtual uint64_t CallPluginFunction1(uint64_t first, uint64_t second) { return 0; }
    virtual uint64_t CallPluginFunction2(uint64_t first, uint64_t second) { return 0; }
    virtual uint64_t CallPluginFunction3() { return 0; }
    virtual uint64_t CallPluginFunction4(uint64_t first, uint64_t second, uint64_t third) { return 0; }
    virtual void CallPluginFunction5() {}
    virtual uint64_t CallPluginFunction6() { return 0; }
    virtual void CallPluginFunction7(uint64_t argument) {}
    virtual int32_t CallPluginFunction8() { return 2; }
    virtual void Reserved1() {}
    virtual uint64_t Reserved2() { return 0; }
    virtual uint64_t Reserved3() { return 0; }
    virtual void Reserved4() {}
    virtual uint64_t Reserved5() { return 0; }

    // --- Where the head is, and how far it may go ---

    virtual bool HasTracking() { return false; }
    virtual Vector3f GetLocalPosition(uint32_t node) { return Vector3f::kZero; }
    virtual Quaternionf GetLocalRotation(uint32_t node) { return Quaternionf::kIdentity; }
    virtual bool SetTrackingSpaceType(int32_t type) { return false; }
    virtual int32_t GetTrackingSpaceType() { return 0; }
    // The camera's transform follows the head
    virtual void AttachCameraToTracking(Camera& camera) {}
    virtual void DetachCameraFromTracking(Camera& camera) {}
    virtual void DisableAutoCameraTracking(Camera* camera, bool isDisabled) {}

    virtual Vector3f GetPlayAreaDimension() { return Vector3f::kZero; }
    virtual Vector3f GetTrackedAreaDimension() { return Vector3f::kZero; }
    virtual void GetPlayAreaGeometry(dynamic_array<Vector3f>& points) {}
    virtual void GetTrackedAreaGeometry(dynamic_array<Vector3f>& points) {}
    virtual bool TryGetBoundaryDimensions(Vector3f& dimensions, uint32_t kind) { return false; }
    virtual bool TryGetBoundaryGeometry(dynamic_array<Vector3f>& points, uint32_t kind) { return false; }
    virtual bool IsBoundaryConfigured() { return false; }
    virtual void SetBoundaryVisible(bool isVisible) {}
    virtual bool IsBoundaryVisible() { return false; }

    // --- A frame ---

    virtual void UpdateDevice() {}
    virtual void NotifyFrameStart() {}
    virtual void BeginFrame() {}
    virtual void SubmitFrame() {}
    virtual void EndFrame() {}

    /// How often all cameras render for the display. 0 when they don't in this frame.
    virtual int32_t GetRenderPassCount() { return -1; }
    /// The next pass that isn't drawn along with this one.
    virtual int32_t GetNextRenderPass(int32_t pass) { return pass + 1; }
    virtual int32_t GetRenderPassIndex() { return -1; }
    virtual void SetRenderPassIndex(int32_t pass) {}
    // The eyes that are drawn in the present pass, from the first to the one before the end
    virtual int32_t GetFirstEye() { return 0; }
    virtual int32_t GetEndEye() { return 2; }

    // --- Cameras ---

    virtual bool RendersStereo() { return true; }
    virtual StereoRenderingPath GetStereoRenderingPath() { return kStereoMultiPass; }
    virtual bool CanRenderBothEyesInOnePass() { return false; }
    /// Whether something keeps one cull from serving both eyes.
    virtual bool ExcludesSingleCull() { return false; }

    // Where the eyes are, and what they see. The camera's transform is where the head began.
    virtual Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye eye) { return Matrix4x4f::identity; }
    virtual Matrix4x4f GetEyeProjectionMatrix(const Camera& camera, StereoEye eye) { return Matrix4x4f::identity; }
    virtual bool ProvidesFieldOfView() { return false; }
    virtual float GetFieldOfView() { return 0; } ///< in degrees

    // --- A camera that is drawn for the eyes. See Camera::RenderStereo ---

    /// The width of what the eye sees in that part of its picture, divided by its height.
    virtual float GetEyeAspect(const Rectf& viewport, StereoEye eye, SinglePassStereo mode) { return 0; }
    /// `isCulledOnce` means for both eyes together.
    virtual void BeginCamera(Camera& camera, bool isCulledOnce) {}
    virtual void PrepareCulling(StereoEye eye) {}
    /// Gives the matrices of a view that holds all that both eyes see, and the distance between the eyes.
    virtual void GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float& separation)
    {
    }
    /// May let the camera draw in another part of its target, for this eye.
    virtual void BeginEye(Camera& camera, StereoEye eye, SinglePassStereo mode) {}
    virtual void EndEye(Camera& camera, StereoEye eye) {}
    virtual bool IsRenderingEye() { return false; } ///< between these two
    /// The present eye's picture fills its texture.
    virtual bool EyeViewportCoversTarget() { return false; }
    /// Covers what the lenses hide, so that nothing is drawn there. The viewport is a part of the camera's.
    virtual void DrawOcclusionMesh(const Rectf& viewport) {}
    virtual bool DrawsSkyAtInfinity() { return true; }

    /// The part of an eye's texture that is drawn into. `startsAtOrigin` is for textures that are not the eyes' own.
    virtual Rectf GetTextureViewport(bool startsAtOrigin) { return Rectf(0, 0, 1, 1); }
    /// The size of that part alone.
    virtual Vector2f GetEyeTextureScale() { return Vector2f(1, 1); }
    /// Turns a part of the picture into that part of a target which both eyes share. Returns false when it stays as it
    /// is.
    virtual bool GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& viewport) { return false; }
    /// Only stacks that render forward may leave a part of the eyes' textures out.
    virtual void SetStackRendersForward(bool isForward) {}
    virtual bool IsRenderViewportScaleEnabled() { return false; }

    // --- What the eyes' pictures are drawn into ---

    /// Whether it shows frames, so that each one has to be rendered.
    virtual bool HasEyeTexture() { return false; }
    /// Only for eyes below 2, and the present render pass. The display keeps the texture.
    virtual RenderTexture* GetEyeTexture(StereoEye eye) { return nullptr; }
    virtual RenderTexture* GetEyeRenderTarget(StereoEye eye) { return nullptr; }
    virtual int32_t GetEyeTextureDimension() { return -1; } ///< TextureDimension
    /// The passes decide what a texture is like; else both eyes' are alike.
    virtual bool HasEyeTexturesOfItsOwnKind() { return false; }
    virtual RenderTextureDesc GetStereoTextureDesc() { return {}; }
    virtual GraphicsFormat GetEyeTextureDepthStencilFormat() { return kFormatNone; }
    virtual bool WantsDepthExposed() { return false; } ///< whether the display reads the depth
    /// Notes that the eyes' textures have to be made again.
    virtual void MarkEyeTexturesDirty() {}

    /// Called when the pictures of a stack of cameras are ready. With `needsResolve`, their samples have yet to be
    /// brought together.
    virtual void SubmitStack(const StereoRenderTexture& pictures, bool needsResolve) {}
    /// The eyes' textures have as many samples from now on as the camera wants.
    virtual void ApplyCameraMSAA(Camera* camera) {}
    /// Called when nothing more is drawn into the eyes' textures. The game's window may show them now.
    virtual void MirrorToGameView() {}

    // --- Memory of textures with kSurfaceCreateStorageFromXR. Render thread ---

    /// Gives a surface the display's own texture. Returns false when there is none. `present` is the name of the OpenGL
    /// texture that the surface has up to now, or the Metal device. What may be null isn't filled in then.
    virtual bool CreateEyeTextureResources(uint64_t present, const RenderSurfaceBase* surface, bool* flag,
                                           void** nativeTexture, uint32_t* textureSet, uint32_t* eye)
    {
        return false;
    }
    /// Returns true when the display releases the texture itself.
    virtual bool DestroyEyeTextureResources(void* reserved, const RenderSurfaceBase* surface) { return false; }
    /// Tells how finely the parts of an eye's picture are drawn.
    virtual bool GetFoveationImage(uint64_t argument, uint32_t width, uint32_t height, void** nativeImage)
    {
        return false;
    }

protected:
    ~VRDeviceInterface() = default;
};
