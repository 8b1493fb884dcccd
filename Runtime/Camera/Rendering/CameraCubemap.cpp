/*
 * Draws what surrounds a camera into the faces of a cubemap or a cube render texture.
 * RenderToCubemap checks the target, borrows a flat picture and sets the camera up for square
 * views of 90 degrees; then RenderCubeFace draws each requested face into the picture and
 * CopyIntoFace moves it to the target. Scope objects hold the changed camera and device state and
 * put it back before the picture is returned. A Cubemap needs a last step, which applies the
 * pixels that were read back.
 */
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/EachEye.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RenderNodes/KeptDraws.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Camera/Rendering/DeviceFrameScope.h"
#include "Runtime/Camera/Rendering/SavedCameraRenderState.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/UIRenderingInterface.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static ProfilerMarker s_RenderToCubemap("Camera.RenderToCubemap", kProfilerRender);

// --- Where to ---

/// Returns an empty text if it can be drawn into.
static core::string FindReasonAgainstTarget(Camera& camera, Texture* target)
{
    const char* name = camera.GetName();
    if (auto* texture = dynamic_object_cast<RenderTexture>(target))
        return texture->GetDimension() == kTexDimCube
                   ? ""
                   : core::Format("Render texture must be a cubemap for camera with name '%s'", name);
    auto* cubemap = dynamic_object_cast<Cubemap>(target);
    if (!cubemap)
        return core::Format("A valid cubemap texture or render texture must be provided for camera with name '%s'.",
                            name);
    // A Cubemap is filled by ReadPixels, unlike a render texture, so it must be readable and have
    // a format that supports this.
    if (!cubemap->GetIsReadable())
        return core::Format("Unable to render to cubemap for camera with name '%s'. Make sure it's marked as "
                            "'Readable'.",
                            name);
    const GraphicsFormat format = cubemap->GetGraphicsFormat();
    if (!GetGraphicsCaps().IsFormatSupported(format, kUsageReadPixels, true))
        return core::Format("Camera (%s): Unsupported texture format for ReadPixels (%s, %d). Use "
                            "SystemInfo.IsFormatSupported(format, FormatUsage.ReadPixels) to check supported formats",
                            name, GetFormatString(format).c_str(), GetTextureFormat(format, false));
    return "";
}

static void CopyIntoFace(RenderTexture& picture, Texture& target, int face)
{
    if (auto* texture = dynamic_object_cast<RenderTexture>(&target))
    {
        Graphics::BlitCopy(&picture, texture, Graphics::kAllSlices, {.cubeFace = face});
        return;
    }
    // ReadPixels takes its pixels from the active render texture. The picture is square and as
    // wide as the target, so this covers the whole face.
    RenderTexture::SetActive(&picture);
    const int size = picture.GetDataWidth();
    static_cast<Cubemap&>(target).ReadPixels(face, 0, 0, size, size, 0, 0, GetGfxDevice()->GetInvertProjectionMatrix(),
                                             false);
}

// --- From where ---

/// Has the camera see a quarter of its surroundings, and draw it into the texture. Afterwards it is what it was.
class Camera::CubeFaceSetup
{
public:
    // The initializers copy the camera's settings before the body changes any of them; the
    // destructor relies on these copies.
    CubeFaceSetup(Camera& camera, RenderTexture& picture)
        : m_Camera(camera)
        , m_Settings(camera)
        , m_IsSettingUpStereoEye(camera.m_IsSettingUpStereoEye)
        , m_TargetBuffersSetByScript(camera.m_TargetBuffersSetByScript)
    {
        camera.SaveMatrixState(m_Matrices);
        // Faces are drawn with forward or deferred rendering only; a camera with another path uses
        // forward meanwhile.
        if (const int32_t path = camera.CalculateRenderingPath();
            path != kRenderPathForward && path != kRenderPathDeferred)
            camera.m_RenderingPath = kRenderPathForward;
        if (camera.GetStereoEnabled())
        {
            camera.m_CameraType = kCameraGame;
            camera.m_IsSettingUpStereoEye = false;
        }
        // With 90 degrees and an aspect of 1, a view reaches as far sideways as it looks ahead,
        // since the tangent of 45 degrees is 1. Six such views meet at their edges and cover all
        // directions.
        camera.m_FieldOfView = 90;
        camera.m_FieldOfViewBeforeXR = 0;
        camera.m_NormalizedViewPortRect = Rectf(0, 0, 1, 1);
        camera.m_Aspect = 1;
        camera.m_ImplicitAspect = false;
        // A projection or culling matrix set by a script would override the field of view and
        // aspect chosen above.
        camera.ResetProjectionMatrix();
        camera.ResetCullingMatrix();
        camera.SetTargetTexture(&picture);
    }
    CubeFaceSetup(const CubeFaceSetup&) = delete;
    ~CubeFaceSetup()
    {
        m_Camera.m_RenderingPath = m_Settings.m_RenderingPath;
        m_Camera.m_CameraType = m_Settings.m_CameraType;
        m_Camera.m_IsSettingUpStereoEye = m_IsSettingUpStereoEye;
        m_Camera.m_FieldOfView = m_Settings.m_FieldOfView;
        m_Camera.m_FieldOfViewBeforeXR = m_Settings.m_FieldOfViewBeforeXR;
        m_Camera.m_NormalizedViewPortRect = m_Settings.m_NormalizedViewPortRect;
        m_Camera.m_Aspect = m_Settings.m_Aspect;
        m_Camera.m_ImplicitAspect = m_Settings.m_ImplicitAspect;
        m_Camera.RestoreMatrixState(m_Matrices);
        m_Camera.m_CullingMatrix = m_Settings.m_CullingMatrix;
        m_Camera.m_ImplicitCullingMatrix = m_Settings.m_ImplicitCullingMatrix;
        // A camera draws either into buffers given by a script or into a texture, so the target is
        // put back in the way it was set.
        if (m_TargetBuffersSetByScript)
            m_Camera.SetTargetBuffers(size_t(m_Settings.m_TargetColorBufferCount), m_Settings.m_TargetColorBuffers,
                                      m_Settings.m_TargetDepthBuffer);
        else
            m_Camera.SetTargetTexture(m_Settings.m_TargetTexture);
    }

private:
    Camera& m_Camera;
    const CameraState m_Settings;
    CameraMatrixState m_Matrices;
    const bool m_IsSettingUpStereoEye;
    const bool m_TargetBuffersSetByScript;
};

namespace
{
/// A cube's faces show the world mirrored, as other cameras don't.
class MirroredDrawing
{
public:
    explicit MirroredDrawing(GfxDevice& device) : m_Device(device), m_WasInverted(device.GetUserBackfaceMode())
    {
        // Which side of a triangle is its back follows from its winding, and mirroring turns that
        // round.
        m_Device.SetUserBackfaceMode(true);
    }
    MirroredDrawing(const MirroredDrawing&) = delete;
    // Puts back the mode that was found, which may have been true already, rather than false.
    ~MirroredDrawing() { m_Device.SetUserBackfaceMode(m_WasInverted); }

private:
    GfxDevice& m_Device;
    const bool m_WasInverted;
};
} // namespace

/// Looks along an axis of the world. Rows of the camera's matrix: what lies to the right, above and behind.
static Matrix4x4f GetFaceRotation(int face)
{
    // A camera looks along its negative z axis. For face 0, a point at x = 5 gets z = -5 from the
    // last row and so lies straight ahead: this face looks along positive x. Its first row puts
    // negative z on the right.
    static constexpr float kFaces[Cubemap::kFaceCount][3][3] = {
        {{0, 0, -1}, {0, -1, 0}, {-1, 0, 0}}, {{0, 0, 1}, {0, -1, 0}, {1, 0, 0}},  {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
        {{1, 0, 0}, {0, 0, -1}, {0, 1, 0}},   {{1, 0, 0}, {0, -1, 0}, {0, 0, -1}}, {{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}};
    // The fourth row and column stay those of the identity: this only turns, and the caller's
    // matrix brings in the position.
    Matrix4x4f rotation = Matrix4x4f::identity;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            rotation.Get(row, column) = kFaces[face][row][column];
    return rotation;
}

// --- Rendering ---

/// A picture for one face after the other, which is lent: as the render texture has them, if it is one. Null without
/// memory.
static RenderTexture* LendFacePicture(int size, const RenderTexture* cubeTexture)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    RenderTexture* picture = RenderBufferManager::Get()->GetTempBuffer(
        size, size, caps.GetDefaultGraphicsFormat(kDefaultFormatDepthStencil),
        cubeTexture ? cubeTexture->GetColorFormat() : caps.GetDefaultGraphicsFormat(kDefaultFormatLDR),
        cubeTexture ? cubeTexture->GetDescriptor().antiAliasing : 1);
    if (picture && picture->Create())
        return picture;
    // A picture that could not be created goes back here, since the caller sees only null and
    // could not return it.
    RenderBufferManager::Get()->ReleaseTempBuffer(picture);
    return nullptr;
}

bool Camera::RenderToCubemap(Texture* target, uint32_t faceMask, StereoEye eye)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_RenderToCubemap);
    core::string reason = GetExecutionRestrictions() & kNoRendering
                              ? "Camera rendering during OnValidate is not allowed."
                              : FindReasonAgainstTarget(*this, target);
    if (!reason.empty())
    {
        LogErrorObject(GetInstanceID(), "%s", reason.c_str());
        return false;
    }
    const DeviceFrameScope frame(device);
    // Unlike the failures above, this one leaves no message in the log.
    if (!frame.IsDeviceReady())
        return false;
    const ComponentInUse inUse(*this);
    const KeptForTurn keptForTurn(*this);
    UpdateAllRenderers();

    auto* const cubeTexture = dynamic_object_cast<RenderTexture>(target);
    RenderTexture* const picture = LendFacePicture(target->GetDataWidth(), cubeTexture);
    if (!picture)
    {
        LogErrorObject(GetInstanceID(),
                       "Error while rendering to cubemap for camera with name '%s'. Failed to get temporary render "
                       "texture.",
                       GetName());
        return false;
    }
    {
        // These scopes end in reverse order at the closing brace, before ReleaseTempBuffer. The
        // camera must have its old target back by then, or it would still point to a picture that
        // others may borrow.
        const SavedCameraRenderState saved(device);
        const CubeFaceSetup setup(*this, *picture);
        const StandaloneRenderScope stack(*this);
        const MirroredDrawing mirrored(device);
        constexpr uint32_t kAllFaces = (1 << Cubemap::kFaceCount) - 1;
        // The old contents may go only if all six faces are drawn anew, that is if the low six
        // bits, 63, are all set. Otherwise the faces left out would lose their pictures.
        if (cubeTexture && (faceMask & kAllFaces) == kAllFaces)
            cubeTexture->DiscardContents();
        UpdateVelocity();
        const Transform& transform = GetTransform();
        Matrix4x4f worldToCube;
        // Without an eye, only the position counts and the faces lie along the axes of the world,
        // however the camera is turned: at (1, 2, 3) it moves the world by (-1, -2, -3). For an
        // eye, the faces turn with the camera.
        if (eye == kStereoEyeMono)
            worldToCube.SetTranslate(-transform.GetPosition());
        else
            worldToCube = transform.GetWorldToLocalMatrixNoScale();
        {
            const KeptDraws kept(GetInstanceID());
            // Each bit of the mask stands for a face: a mask of 5 draws faces 0 and 2.
            for (int face = 0; face < Cubemap::kFaceCount; ++face)
                if (faceMask & 1U << face)
                {
                    // The right-hand matrix applies first: the world is moved to the camera, then
                    // turned towards the face.
                    RenderCubeFace(*picture, GetFaceRotation(face) * worldToCube, eye);
                    CopyIntoFace(*picture, *target, face);
                }
        }
        // The camera's intermediate draws are cleared once, after the last face, not between
        // faces. When the mask names no face, they are left as they are.
        if (faceMask & kAllFaces)
            CameraDataMap::ResizeIntermediateRenderers(GetInstanceID(), 0);
    }
    RenderBufferManager::Get()->ReleaseTempBuffer(picture);
    // ReadPixels changed only the copy in main memory; Apply uploads it, once for all faces.
    if (!cubeTexture)
        static_cast<Cubemap*>(target)->Apply();
    return true;
}

void Camera::RenderCubeFace(RenderTexture& picture, const Matrix4x4f& worldToCamera, StereoEye eye)
{
    GlobalShaderProperties& shaderContext = GetGlobalShaderProperties();
    const bool isStereo = eye != kStereoEyeMono;
    m_CurrentTargetTexture = &picture;
    if (isStereo)
    {
        // Keyword and eye are global shader state, so they have to be set before anything of this
        // face is drawn.
        shaderContext.keywords.Enable(kBuiltinKeywordStereoCubemapRenderOn);
        TellShadersWhichEye(*GetGfxDevice(), eye);
    }
    if (isStereo && m_CameraType != kCameraPreview)
    {
        if (UIRenderingInterface* canvases = GetUIRenderingInterface())
            canvases->UpdateCanvasesForRendering(false);
        GlobalCallbacks::Get().cameraWillRenderStandalone.Invoke(*this); // whose canvases go once it has drawn them
    }
    // Replaces the view for this face; the camera's own matrices come back when CubeFaceSetup
    // ends.
    SetWorldToCameraMatrix(worldToCamera);
    if (IsScriptableRenderPipelineActive())
        RenderWithScriptablePipeline();
    else
        RenderAlone(kRenderFlagExplicit | kRenderFlagSetRenderTarget, nullptr, "");
    // Discards depth but keeps color, which CopyIntoFace still has to read after this returns.
    picture.DiscardContents(false, true);
    if (isStereo)
    {
        // Undone after each face, or later cameras would draw with the cubemap keyword and this
        // eye.
        shaderContext.keywords.Disable(kBuiltinKeywordStereoCubemapRenderOn);
        TellShadersWhichEye(*GetGfxDevice(), kStereoEyeLeft);
    }
}
