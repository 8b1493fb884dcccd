#pragma once

#include "Runtime/Modules/XRCaptureInterface.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Modules/XRSettingsInterface.h"
#include "Runtime/Modules/XRStartupInterface.h"

#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Rectf.h"

#include <cstdint>

class Camera;
class RenderTexture;
class StereoRenderTexture;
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

/// A head-mounted display, as the engine drives it. What it does not override it does not have.
class VRDeviceInterface : public XRSettingsInterface,
                          public XRDeviceInfoInterface,
                          public XRStartupInterface,
                          public XRCaptureInterface
{
public:
    /// It shows frames: each one has to be rendered.
    virtual bool HasEyeTexture() = 0;
    /// What it draws into has to be made anew.
    virtual void MarkEyeTexturesDirty() = 0;

    /// The graphics card that it is connected to, as the graphics interface knows it. Null: any will do.
    virtual void* GetPreferredGraphicsDevice(GfxDeviceType type) { return nullptr; }

    virtual bool AllowsPauseChange(PlayerPauseState current, PlayerPauseState requested) = 0;
    virtual void SetPaused(bool isPaused) = 0;

    // --- Cameras ---

    virtual bool RendersStereo() { return false; }
    virtual StereoRenderingPath GetStereoRenderingPath() { return kStereoMultiPass; }
    virtual bool CanRenderBothEyesInOnePass() { return false; }
    /// Something keeps one cull from serving both eyes.
    virtual bool ExcludesSingleCull() { return false; }
    virtual bool RendersCameraInSinglePass(const Camera& camera) { return false; }
    virtual void SetIsStereoCamera(Camera& camera, bool isStereo) {}

    // Where the eyes are, and what they see. The camera's transform is where the head began.
    virtual Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye eye) { return Matrix4x4f::identity; }
    virtual Matrix4x4f GetEyeProjectionMatrix(const Camera& camera, StereoEye eye) { return Matrix4x4f::identity; }
    virtual bool ProvidesFieldOfView() { return false; }
    virtual float GetFieldOfView() { return 60; }

    // --- A camera that is drawn for the eyes. See Camera::RenderStereo ---

    // The eyes that the display shows, from the first to the one before the end
    virtual uint32_t GetFirstEye() { return 0; }
    virtual uint32_t GetEndEye() { return 2; }
    /// Width by height of what the eye sees in that part of its picture.
    virtual float GetEyeAspect(const Rectf& viewport, StereoEye eye, SinglePassStereo mode) { return 1; }
    /// `isCulledOnce`: for both eyes together.
    virtual void BeginCamera(Camera& camera, bool isCulledOnce) {}
    virtual void PrepareCulling(StereoEye eye) {}
    /// What holds all that both eyes see.
    virtual void GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection) {}
    /// May have the camera draw in another part of its target, for this eye.
    virtual void BeginEye(Camera& camera, StereoEye eye, SinglePassStereo mode) {}
    virtual void EndEye(Camera& camera, StereoEye eye) {}

    // --- What the eyes' pictures are drawn into ---

    virtual RenderTexture* GetEyeTexture(StereoEye eye) { return nullptr; }
    /// Kinds that differ in how samples are brought together.
    virtual int32_t GetStereoLayout() { return 0; }
    /// Of a layout with a texture for each eye: the one that is in use.
    virtual uint32_t GetEyeTextureIndex() { return 0; }
    virtual void SetEyeTextureIndex(uint32_t eye) {}
    virtual bool SharesTexture(uint32_t vrUsage) { return true; } ///< both eyes draw into one
    virtual bool HasEyeTexturesOfItsOwnKind() { return false; }
    /// Covers what the lenses hide, so that nothing is drawn there. The viewport is a part of the camera's.
    virtual void DrawOcclusionMesh(const Rectf& viewport) {}
    virtual bool DrawsSkyAtInfinity() { return true; }
    virtual bool WantsDepthExposed() { return false; }
    virtual Vector2f GetEyeTextureScale() { return Vector2f(1, 1); }
    /// The eye's part of a target that both share. False: it has none of its own.
    virtual bool GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& viewport) { return false; }
    /// Where an eye's picture lies in a texture that both share: scale and offset of the coordinates.
    virtual void GetEyeScaleOffset(StereoEye eye, SinglePassStereo mode, Vector4f& scaleOffset) {}
    virtual float GetRenderViewportScale() { return 1; }
    virtual bool HasRenderViewport() { return false; }
    virtual bool ScalesRenderViewport() { return false; }
    /// For textures that are not the eyes' own.
    virtual Rectf GetTextureViewport() { return Rectf(0, 0, 1, 1); }

    // --- A frame ---

    virtual void SetStackRendersForward(bool isForward) {}
    /// The pictures of a stack of cameras are ready. `needsResolve`: their samples have yet to be brought together.
    virtual void SubmitStack(const StereoRenderTexture& pictures, bool needsResolve) {}
    /// Nothing more is drawn into the eyes' textures. The game's window may show them now.
    virtual void FinishStack(Camera* lastCamera) {}
    /// How often each camera renders for the display. 0: not in this frame.
    virtual int32_t GetRenderPassCount() { return 1; }
    virtual int32_t GetNextRenderPass(int32_t pass) { return pass + 1; }
    virtual void SetCurrentRenderPass(int32_t pass) {}

protected:
    ~VRDeviceInterface() = default;
};
