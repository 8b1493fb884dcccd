/*
 * Sets the device's matrices, viewport and stereo mode for flat drawing, and converts rectangles,
 * planes and points between screen, clip and world space. The load functions overwrite device
 * state without saving it, so callers that need the old state put a scope object around them. A
 * scope reads the state in its constructor and writes it back in its destructor, so nested scopes
 * must end in reverse order. For both eyes in one pass, matrices come in pairs, and the device's
 * mode has to agree with a shader keyword.
 */
#include "Runtime/Camera/SharedDrawing.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Billboards/BillboardCamera.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Math/FrustumGeometry.h"
#include "Runtime/Math/Vector3fMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

#include <algorithm>
#include <cmath>

// --- Matrices ---

static Matrix4x4f MakeFullScreenOrtho(float zNear, float zFar)
{
    Matrix4x4f projection;
    projection.SetOrtho(0, 1, 0, 1, zNear, zFar);
    return projection;
}

void LoadFullScreenOrthoMatrix(GfxDevice& device, float zNear, float zFar)
{
    device.SetProjectionMatrix(MakeFullScreenOrtho(zNear, zFar));
    device.SetViewMatrix(Matrix4x4f::identity);
}

void LoadFullScreenOrthoMatrixStereo(GfxDevice& device, float zNear, float zFar)
{
    // A new view resets the world matrix, but this path sets only the eyes' views, so the world
    // has to be cleared explicitly.
    device.SetWorldMatrix(Matrix4x4f::identity);
    const Matrix4x4f projection = MakeFullScreenOrtho(zNear, zFar);
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        device.SetStereoMatrix(eye, kStereoProjection, projection);
        device.SetStereoMatrix(eye, kStereoView, Matrix4x4f::identity);
    }
}

void LoadPixelOrthoMatrix(const Rectf& rect, GfxDevice& device, bool setViewIdentity)
{
    Matrix4x4f projection;
    // One unit is one pixel: for a rectangle at x = 100 that is 640 wide, 100 falls on the left
    // edge and 740 on the right.
    projection.SetOrtho(rect.x, rect.x + rect.width, rect.y, rect.y + rect.height, -1, 100);
    device.SetProjectionMatrix(projection);
    if (setViewIdentity)
        device.SetViewMatrix(Matrix4x4f::identity);
}

Rectf SetupDisplayPixelViewport(GfxDevice& device, int32_t display)
{
    const ScreenManager& screen = GetScreenManager();
    int32_t width = screen.GetWidth();
    int32_t height = screen.GetHeight();
    GetDisplayRenderingSize(display, width, height);
    device.SetViewport({0, 0, width, height});
    const Rectf rect(0, 0, float(width), float(height));
    LoadPixelOrthoMatrix(rect, device, true);
    return rect;
}

// --- Rectangles ---

/// Values from scripts may be NaN, or too large for an integer.
static int32_t ToPixels(float x)
{
    constexpr float kMostPixels = 1 << 30;
    // NaN is tested first because clamp would let it through, and converting it to an integer is
    // undefined. The limit is a power of two, so a float holds it exactly and it fits into 32
    // bits.
    return std::isnan(x) ? 0 : int32_t(std::clamp(x, -kMostPixels, kMostPixels));
}

static void DrawScreenQuad(GfxDevice& device, Camera& camera, StereoEye eye, const Rectf& rect, uint32_t channels)
{
    constexpr float kBehindNearPlane = 1.001F;
    // Each corner's ray reaches slightly beyond the near plane: to 0.3003 if that is at 0.3. The
    // rays are passed on without being normalized.
    const float distance = camera.GetProjectionNear() * kBehindNearPlane;
    const float left = rect.x, right = rect.x + rect.width, bottom = rect.y, top = rect.y + rect.height;
    const float corners[][2] = {{left, bottom}, {left, top}, {right, top}, {right, bottom}};
    device.ImmediateBegin(kPrimitiveQuads, channels);
    for (const auto& corner : corners)
    {
        const Vector3f ray = camera.ViewportToCameraPoint({corner[0], corner[1], distance}, eye);
        // Immediate mode gives a vertex the normal that was set before it, so the order of these
        // two calls matters.
        device.ImmediateNormal(ray.x, ray.y, ray.z);
        device.ImmediateVertex(corner[0], corner[1], 0);
    }
    device.ImmediateEnd();
}

void DrawScreenQuad(GfxDevice& device, Camera& camera, const ScreenParts& parts, uint32_t channels)
{
    if (device.GetSinglePassStereo() == kSinglePassStereoNone)
    {
        const SavedDeviceMatrices matrices(device);
        LoadFullScreenOrthoMatrix(device);
        // The comparison yields index 1 while the camera draws the right eye, and 0 for the left
        // eye or none.
        return DrawScreenQuad(device, camera, kStereoEyeMono, parts[camera.GetStereoActiveEye() == kStereoEyeRight],
                              channels);
    }
    const StereoStateScope constants(device);
    // A bit mask with bit 0 for the left eye and bit 1 for the right: 3 draws two quads, 2 only
    // the right one.
    const uint32_t activeEye = device.GetStereoActiveEye();
    LoadFullScreenOrthoMatrixStereo(device);
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
        if (activeEye & 1 << eye)
        {
            // Narrowed to one eye for each quad, since the eyes differ in their rays and may
            // differ in their parts. The full mask returns after the loop.
            device.SetStereoActiveEye(1 << eye);
            DrawScreenQuad(device, camera, eye, parts[eye], channels);
        }
    device.SetStereoActiveEye(activeEye);
}

RectInt RectfToRectInt(const Rectf& rect)
{
    const int32_t x = ToPixels(std::floor(rect.x + 0.5F));
    const int32_t y = ToPixels(std::floor(rect.y + 0.5F));
    // The size is the difference of the rounded edges, not a rounded size, so on a target that
    // starts at 0, neighbours sharing an edge meet without a gap. With x = 10.4 and a width of
    // 5.3, the edges become 10 and 16 and the width 6, where rounding the width alone would give
    // 5.
    return RectInt(x, y, ToPixels(rect.GetRight() + 0.5F) - x, ToPixels(rect.GetBottom() + 0.5F) - y);
}

RectInt GetPixelsOfPart(const Rectf& part, int width, int height)
{
    const float w = float(width), h = float(height);
    // Scaling comes before rounding, so parts still fit together on odd sizes: two halves of a
    // width of 5 become 3 and 2 pixels, and share the edge at 3.
    return RectfToRectInt({part.x * w, part.y * h, part.width * w, part.height * h});
}

void SetGLViewport(const Rectf& rect)
{
    GetGfxDevice()->SetViewport(RectfToRectInt(rect));
}

// --- Planes ---

void ExtractProjectionPlanesRobust(const Matrix4x4f& worldToProjection, Plane (&planes)[6])
{
    constexpr float kNoLength = 1e-16F;
    ExtractProjectionPlanes(worldToProjection, planes);
    // With the far plane at infinity, the first three elements of these rows are nearly equal. For
    // a near distance n and no view transform, (0, 0, -1, 0) minus (0, 0, -1, -2n) leaves (0, 0,
    // 0, 2n): a normal without length, which plain normalizing would divide by zero.
    const Vector4f farPlane = worldToProjection.GetRow(3) - worldToProjection.GetRow(2);
    float reciprocalLength;
    planes[5].normal = NormalizeIgnoringTiny(farPlane.GetXYZ(), kNoLength, reciprocalLength);
    // Scaled by the same factor as the normal, or the plane would move.
    planes[5].distance = farPlane.w * reciprocalLength;
}

void UpdateDeviceFrustumPlanes(GfxDevice& device)
{
    Plane planes[6];
    // Including the view puts the planes into world space. Both matrices must be set before this
    // is called.
    ExtractProjectionPlanes(device.GetDeviceProjectionMatrix() * device.GetViewMatrix(), planes);
    // Relies on the six shader parameters following one another in the enum, in the order in which
    // the planes are extracted.
    for (uint32_t i = 0; i < std::size(planes); ++i)
        device.GetBuiltinParams().SetVector(
            BuiltinShaderVector(kShaderVecCameraWorldClipPlanes0 + i),
            {planes[i].normal.x, planes[i].normal.y, planes[i].normal.z, planes[i].distance});
}

void SetupBillboardParams(GfxDevice& device, GlobalShaderProperties& shaderContext)
{
    const Matrix4x4f& view = device.GetViewMatrix();
    Matrix4x4f cameraToWorld;
    // The camera's world position is the translation of the inverted view, so the view has to be
    // set by now.
    Matrix4x4f::Invert(view, cameraToWorld);
    SetBillboardCameraParams(shaderContext, device.GetBuiltinParams(),
                             GetQualitySettings().GetCurrent().billboardsFaceCameraPosition, view,
                             cameraToWorld.GetPosition());
}

// --- Points ---

/// How far the point lies in front of the camera.
static float GetViewDistance(const Vector3f& point, const Matrix4x4f& cameraToWorld)
{
    // The camera looks along its negative z axis. A point 5 units ahead gives a dot product of -5,
    // hence the minus sign; points behind the camera come out negative.
    return -Dot(point - cameraToWorld.GetPosition(), cameraToWorld.GetAxis(2));
}

bool ProjectWorldPointToScreen(const Vector3f& point, const Matrix4x4f& cameraToWorld, const Matrix4x4f& worldToClip,
                               const RectInt& viewport, Vector3f& out)
{
    Vector3f ndc;
    if (!worldToClip.PerspectiveMultiplyPoint3(point, ndc))
    {
        out = Vector3f::kZero;
        return false;
    }
    // Maps -1 to 1 onto the viewport: with x = 50 and a width of 200, an ndc.x of 0.5 gives 1.5 *
    // 200 * 0.5 + 50 = 200. Nothing is clipped, so a point outside the viewport also returns true.
    out = Vector3f((ndc.x + 1) * float(viewport.width) * 0.5F + float(viewport.x),
                   (ndc.y + 1) * float(viewport.height) * 0.5F + float(viewport.y),
                   GetViewDistance(point, cameraToWorld));
    return true;
}

bool UnprojectScreenPointToWorld(const Vector3f& screen, const Matrix4x4f& cameraToWorld,
                                 const Matrix4x4f& clipToCamera, const RectInt& viewport, Vector3f& out)
{
    constexpr float kFarDepth = 0.95F;
    constexpr float kSmallestDistance = 0.000001F;

    // Set before the early returns, so that a failure leaves zero.
    out = Vector3f::kZero;
    Vector3f point;
    if (!UnprojectPoint(clipToCamera,
                        Vector3f(2 * (screen.x - float(viewport.x)) / float(viewport.width) - 1,
                                 2 * (screen.y - float(viewport.y)) / float(viewport.height) - 1, kFarDepth),
                        point))
        return false;
    // Only the direction is transformed, without the camera's position, so large world coordinates
    // can't cost precision.
    const Vector3f way = cameraToWorld.MultiplyVector3(point), backward = cameraToWorld.GetAxis(2);
    const float distance = -Dot(way, backward);
    // The perspective case below divides by this distance.
    if (std::abs(distance) < kSmallestDistance)
        return false;

    // Such a last row means that no perspective divide takes place. Say the point lies at distance
    // 10 and screen.z is 4: in perspective, the ray is scaled by 0.4; orthographic rays are
    // parallel, so the point moves back by 6 along the view axis instead.
    const bool isOrthographic = clipToCamera.GetRow(3) == Vector4f(0, 0, 0, 1);
    out = isOrthographic ? way + backward * (distance - screen.z) : way * (screen.z / distance);
    return true;
}

// --- Scopes ---

BuiltinKeyword GetKeywordOfStereoMode(SinglePassStereo mode)
{
    // Whatever is neither instancing nor multiview gets the last keyword, even
    // kSinglePassStereoNone, so callers must rule that out first.
    return mode == kSinglePassStereoInstancing  ? kBuiltinKeywordStereoInstancingOn
           : mode == kSinglePassStereoMultiview ? kBuiltinKeywordStereoMultiviewOn
                                                : kBuiltinKeywordSinglePassStereo;
}

SavedViewProjectionMatrices::SavedViewProjectionMatrices(GfxDevice& device)
    : m_Device(device), m_View(device.GetViewMatrix()), m_Projection(device.GetProjectionMatrix())
{
}

SavedViewProjectionMatrices::~SavedViewProjectionMatrices()
{
    m_Device.SetProjectionMatrix(m_Projection);
    m_Device.SetViewMatrix(m_View);
    // Comes last because the planes are computed from both matrices; planes set for the temporary
    // ones would otherwise stay.
    UpdateDeviceFrustumPlanes(m_Device);
}

SavedDeviceMatrices::SavedWorldMatrix::SavedWorldMatrix(GfxDevice& device)
    : device(device), matrix(device.GetWorldMatrix())
{
}

SavedDeviceMatrices::SavedWorldMatrix::~SavedWorldMatrix()
{
    // Members are destroyed in reverse order of declaration, so this runs after the view is back.
    // Swapping the two members of SavedDeviceMatrices would lose the world matrix.
    device.SetWorldMatrix(matrix);
}

void SetActiveForAllEyes(RenderTexture& texture)
{
    RenderTexture::SetActive(&texture, 0, -1, texture.GetDimension() == kTexDim2DArray ? kAllDepthSlices : 0);
}

StereoStateScope::StereoStateScope(GfxDevice& device)
    : m_Device(device), m_IsSaved(device.GetSinglePassStereo() != kSinglePassStereoNone)
{
    // The decision is kept in a constant, so saving and restoring stay paired even if the mode
    // changes in between.
    if (m_IsSaved)
        m_Device.SaveStereoConstants();
}

StereoStateScope::~StereoStateScope()
{
    if (m_IsSaved)
        m_Device.RestoreStereoConstants();
}

SinglePassStereoScope::SinglePassStereoScope(GfxDevice& device, const GlobalShaderProperties& shaderContext)
    : m_Device(device)
{
    if (device.GetSinglePassStereo() != kSinglePassStereoNone || !IsScriptableRenderPipelineActive())
        return;
    // The first enabled keyword wins: if instancing and multiview are both on, the device uses
    // instancing.
    for (const SinglePassStereo mode :
         {kSinglePassStereoInstancing, kSinglePassStereoMultiview, kSinglePassStereoSideBySide})
        if (shaderContext.keywords.IsEnabled(GetKeywordOfStereoMode(mode)))
        {
            device.SetSinglePassStereo(mode);
            m_IsChanged = true;
            return;
        }
}

SinglePassStereoScope::~SinglePassStereoScope()
{
    // The mode was kSinglePassStereoNone if this scope changed it, so no old value is stored. The
    // keyword stays as the pipeline left it.
    if (m_IsChanged)
        m_Device.SetSinglePassStereo(kSinglePassStereoNone);
}

SinglePassStereoPause::SinglePassStereoPause(GfxDevice& device, GlobalShaderProperties& shaderContext)
    : m_Device(device), m_ShaderContext(shaderContext), m_Mode(device.GetSinglePassStereo())
{
    if (m_Mode == kSinglePassStereoNone)
        return;
    device.SetSinglePassStereo(kSinglePassStereoNone);
    // Switched along with the device, or shaders would still be chosen for two eyes.
    shaderContext.keywords.Disable(GetKeywordOfStereoMode(m_Mode));
}

SinglePassStereoPause::~SinglePassStereoPause()
{
    if (m_Mode == kSinglePassStereoNone)
        return;
    m_Device.SetSinglePassStereo(m_Mode);
    m_ShaderContext.keywords.Enable(GetKeywordOfStereoMode(m_Mode));
}

/// Whether the texture is drawn for both eyes at once.
static bool IsStereoTarget(const RenderTexture& texture)
{
    return texture.GetVRUsage() == kVRUsageTwoEyes ||
           (texture.GetVRUsage() == kVRUsageDeviceSpecific && GetStereoView().hasBothEyesInOneTexture);
}

StereoBlitScope::StereoBlitScope(GfxDevice& device, GlobalShaderProperties& shaderContext, const Texture* source,
                                 const RenderTexture* destination, int32_t destinationSlice)
    : m_Device(device)
    , m_ShaderContext(shaderContext)
    , m_Mode(kSinglePassStereoNone)
    , m_SavedMode(device.GetSinglePassStereo())
    , m_SavedEye(device.GetStereoActiveEye())
{
    constexpr int32_t kAllSlices = -1;
    // A copy into one given slice outside single-pass stereo skips all this and only gets the
    // plain matrices below.
    if (destinationSlice == kAllSlices || m_SavedMode != kSinglePassStereoNone)
    {
        const bool isForEyes = (source && source->GetVRUsage() != 0) || (destination && destination->GetVRUsage() != 0);
        const bool hasSlices = destination && destination->GetSliceCount() > 1;
        const bool isIntoOneSlice = hasSlices && destinationSlice != kAllSlices;
        // For an eye texture with two slices, slice -1 gives instancing and slice 1 a single
        // drawing. Without slices, the eyes lie side by side.
        if (isForEyes && destination && IsStereoTarget(*destination) && !isIntoOneSlice)
            m_Mode = hasSlices ? kSinglePassStereoInstancing : kSinglePassStereoSideBySide;
        // Only shaders that draw both eyes at once read slices.
        const bool readsSlices = isForEyes && source && source->GetDimension() == kTexDim2DArray;
        m_HasStereoMatrices = m_Mode != kSinglePassStereoNone || readsSlices;
        if (m_HasStereoMatrices)
            device.SaveStereoConstants();
        device.SetSinglePassStereo(m_Mode);
        // If an array is read but drawn only once, the old keyword stays on, so that the shader
        // still reads slices.
        if (!readsSlices || m_Mode != kSinglePassStereoNone)
            SetKeyword(m_SavedMode, false);
        // Follows the switching off, so the keyword ends up on even if the old and new modes are
        // the same.
        SetKeyword(m_Mode, true);
    }
    if (m_Mode == kSinglePassStereoNone)
        LoadFullScreenOrthoMatrix(device);
    else if (GetStereoView().IsEyeTexture(destination))
        m_IsFlipSuppressed = device.SetInvertProjectionMatrix(false);
    // May follow the plain matrices above: a single drawing that reads slices gets both sets.
    if (m_HasStereoMatrices)
        LoadFullScreenOrthoMatrixStereo(device);
}

StereoBlitScope::~StereoBlitScope()
{
    if (m_IsFlipSuppressed)
        m_Device.SetInvertProjectionMatrix(true);
    if (m_HasStereoMatrices)
        m_Device.RestoreStereoConstants();
    if (m_Mode != kSinglePassStereoNone)
        m_Device.SetStereoActiveEye(m_SavedEye);
    // Off before on: in the other order, equal modes would leave the keyword disabled.
    SetKeyword(m_Mode, false);
    SetKeyword(m_SavedMode, true);
    if (m_Mode != m_SavedMode)
        m_Device.SetSinglePassStereo(m_SavedMode);
}

void StereoBlitScope::SetKeyword(SinglePassStereo mode, bool enabled)
{
    // Without this test, kSinglePassStereoNone would switch the side-by-side keyword.
    if (mode != kSinglePassStereoNone)
        m_ShaderContext.keywords.Set(GetKeywordOfStereoMode(mode), enabled);
}
