#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/FrustumGeometry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>
#include <cmath>

namespace
{
/// Where the far end of a screen point's ray is looked for.
constexpr float kFarDepth = 0.95F;

Rectf MakeTargetRect(float width, float height)
{
    return Rectf(0, 0, width, height);
}

bool IsDynamicallyScaled(RenderSurfaceHandle surface)
{
    return surface && (surface->flags & kSurfaceCreateDynamicallyScaled);
}

/// Places a part, given from 0 to 1, in the target's rectangle, and cuts it off at the edges. NaN counts as 0.
Rectf PlaceInTarget(const Rectf& normalized, const Rectf& target)
{
    const float x = target.x + normalized.x * target.width;
    const float y = target.y + normalized.y * target.height;
    const float left = std::max(target.x, x);
    const float bottom = std::max(target.y, y);
    const float right = std::min(target.GetRight(), x + normalized.width * target.width);
    const float top = std::min(target.GetBottom(), y + normalized.height * target.height);
    return Rectf(left, bottom, std::max(0.0F, right - left), std::max(0.0F, top - bottom));
}
} // namespace

// --- Rectangles ---

Rectf Camera::GetTargetRect(bool isStereo, bool isScaled)
{
    if (const RenderTexture* target = GetTargetTexture())
        return isScaled ? MakeTargetRect(target->GetScaledWidth(), target->GetScaledHeight())
                        : MakeTargetRect(target->GetDataWidth(), target->GetDataHeight());

    const RenderSurfaceBase* surface = m_TargetColorBuffers[0];
    if (surface && !surface->isBackBuffer)
    {
        if (!isScaled || !IsDynamicallyScaled(m_TargetColorBuffers[0]))
            return MakeTargetRect(surface->width, surface->height);
        const ScalableBufferManager& scale = GetScalableBufferManager();
        return MakeTargetRect(std::ceil(surface->width * scale.GetWidthScaleFactor()),
                              std::ceil(surface->height * scale.GetHeightScaleFactor()));
    }

    if (const StereoView view = isStereo ? GetStereoView() : StereoView(); view.isActive && view.eyeTextures[0])
        return MakeTargetRect(view.eyeTextures[0]->GetDataWidth(), view.eyeTextures[0]->GetDataHeight());

    if (surface && surface->textureID != kNoTextureID && GetGfxDeviceRendererType() == kGfxDeviceMetal)
        return MakeTargetRect(surface->width, surface->height);

    const ScreenManager* screen = GetScreenManagerPtr();
    int32_t width = screen ? screen->GetWidth() : 0;
    int32_t height = screen ? screen->GetHeight() : 0;
    if (m_TargetDisplay != GetMainDisplayIndex())
        GetDisplayRenderingSize(m_TargetDisplay, width, height);
    return MakeTargetRect(width, height);
}

Rectf Camera::GetPixelRect(bool isScaled)
{
    return PlaceInTarget(m_NormalizedViewPortRect, GetTargetRect(GetStereoEnabled(), isScaled));
}

RectInt Camera::GetPixelRectInt(bool isScaled)
{
    return RectfToRectInt(GetPixelRect(isScaled));
}

void Camera::SetPixelRect(const Rectf& rect)
{
    const Rectf target = GetTargetRect(GetStereoEnabled(), IsScaledByDynamicResolution());
    SetNormalizedViewportRect(target.width > 0 && target.height > 0
                                  ? Rectf((rect.x - target.x) / target.width, (rect.y - target.y) / target.height,
                                          rect.width / target.width, rect.height / target.height)
                                  : Rectf(0, 0, 0, 0));
}

void Camera::SetNormalizedViewportRect(const Rectf& rect)
{
    Set(m_NormalizedViewPortRect, rect);
    if (m_ImplicitAspect)
        ResetAspect();
    if (GetUsePhysicalProperties())
        ApplyPhysicalProperties();
}

/// Whether the eyes' pictures lie at their places in the texture. They fill any other texture on the way to the eyes'.
static bool HoldsWholeEyes(const RenderTexture& texture)
{
    const StereoView view = GetStereoView();
    const bool isFlagged = texture.GetDescriptor().HasFlag(kRTFlagEyeTexture); // as those are that scripts make alike
    if (isFlagged && (!view.eyeTextures[0] || view.IsEyeTexture(&texture)))
        return true;
    const RenderManager* const manager = GetRenderManagerPtr();
    const CameraStackState* const state = manager ? manager->GetCurrentStackState() : nullptr;
    return state && state->targetMode == kTargetStereoIntermediateResolved &&
           &texture == state->intermediateTarget.GetTexture(state->eyeIndex);
}

Rectf Camera::GetNormalizedViewportRect(const RenderTexture* texture, bool adjustForXR) const
{
    const bool isAdjusted = texture && adjustForXR && GetVRDeviceInterface() && !HoldsWholeEyes(*texture);
    return isAdjusted ? Rectf(0, 0, 1, 1) : m_NormalizedViewPortRect;
}

bool Camera::IsScaledByDynamicResolution() const
{
    if (m_CurrentTargetTexture)
        return m_CurrentTargetTexture->GetUseDynamicScale();
    if (m_TargetColorBuffers[0])
        return IsDynamicallyScaled(m_TargetColorBuffers[0]);
    if (m_TargetDepthBuffer)
        return IsDynamicallyScaled(m_TargetDepthBuffer);
    return GetAllowDynamicResolution();
}

Rectf Camera::GetRenderRectangle()
{
    constexpr int32_t kPluginsWantCameraViewport = 8;

    const RenderTexture* target = m_CurrentTargetTexture;
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    if (!target || target == GetTargetTexture() || PPtr<RenderTexture>(target) == m_TargetColorBufferTextures[0])
        return GetPixelRect(kScaled);
    if (HoldsWholeEyes(*target) && ((vrDevice && vrDevice->IsRenderingEye() && !vrDevice->EyeViewportCoversTarget()) ||
                                    (m_IsSettingUpStereoEye && target->GetVRUsage() != 0 &&
                                     !QueryRenderingExtensions(kPluginsWantCameraViewport, kQueryAnyoneAgrees))))
        return GetPixelRect(kScaled);
    return MakeTargetRect(target->GetScaledWidth(), target->GetScaledHeight());
}

// --- From the world to the screen ---

CameraProjectionCache Camera::GetProjectionCache(StereoEye eye, bool isScaled)
{
    CameraProjectionCache cache;
    cache.pixelRect = GetPixelRect(isScaled);
    cache.viewport = RectfToRectInt(cache.pixelRect);
    GetConversionMatrices(eye, cache.cameraToWorld, cache.worldToClip);
    cache.isOnScreen = !GetTargetTexture();
    return cache;
}

static Vector3f ToScreen(const CameraProjectionCache& cache, const Vector3f& world, bool* isInFront)
{
    Vector3f screen;
    const bool succeeded =
        ProjectWorldPointToScreen(world, cache.cameraToWorld, cache.worldToClip, cache.viewport, screen);
    if (isInFront)
        *isInFront = succeeded;
    return screen;
}

static Vector3f ToViewport(const Rectf& pixelRect, const Vector3f& screen)
{
    return Vector3f((screen.x - pixelRect.x) / pixelRect.width, (screen.y - pixelRect.y) / pixelRect.height, screen.z);
}

Vector3f Camera::WorldToScreenPoint(const Vector3f& world, StereoEye eye, bool* isInFront)
{
    return ToScreen(GetProjectionCache(eye, false), world, isInFront);
}

Vector3f Camera::WorldToViewportPoint(const Vector3f& world, StereoEye eye)
{
    return WorldToViewportPoint(GetProjectionCache(eye, true), world);
}

Vector3f Camera::WorldToViewportPoint(const CameraProjectionCache& cache, const Vector3f& world)
{
    return ToViewport(cache.pixelRect, ToScreen(cache, world, nullptr));
}

Vector3f Camera::ViewportToScreenPoint(const Vector3f& viewport)
{
    const Rectf rect = GetPixelRect();
    return Vector3f(rect.x + viewport.x * rect.width, rect.y + viewport.y * rect.height, viewport.z);
}

Vector3f Camera::ScreenToViewportPoint(const Vector3f& screen)
{
    return ToViewport(GetPixelRect(), screen);
}

// --- From the screen into the world ---

static bool IsOrthographicProjection(const Matrix4x4f& projection)
{
    return projection.GetRow(3) == Vector4f(0, 0, 0, 1);
}

/// Whether one sees along lines from the camera, or straight ahead. Scripts may set other projections: slanted ones, or
/// some between perspective and orthographic.
static bool HasUsualSight(const Matrix4x4f& projection)
{
    const bool isOrthographic = IsOrthographicProjection(projection);
    const Vector4f offCenter = projection.GetColumn(isOrthographic ? 2 : 3);
    return offCenter.x == 0 && offCenter.y == 0 && (isOrthographic || offCenter.w == 0);
}

/// Finds the point that a projection of any kind shows at a place of the picture, at a distance from the camera. It is
/// in the camera's space.
static bool FindInCameraSpace(const Matrix4x4f& clipToCamera, const Vector2f& ndc, float distance, Vector3f& point)
{
    constexpr float kNearDepth = -1;
    Vector3f start, end;
    if (!UnprojectPoint(clipToCamera, Vector3f(ndc.x, ndc.y, kNearDepth), start) ||
        !UnprojectPoint(clipToCamera, Vector3f(ndc.x, ndc.y, kFarDepth), end) || start.z == end.z)
        return false;
    point = start + (end - start) * ((distance + start.z) / (start.z - end.z));
    return true;
}

static bool Unproject(const Vector3f& screen, const Matrix4x4f& projection, const Matrix4x4f& cameraToWorld,
                      const RectInt& viewport, Vector3f& way)
{
    Matrix4x4f clipToCamera;
    Matrix4x4f::Invert(projection, clipToCamera);
    if (HasUsualSight(projection))
        return UnprojectScreenPointToWorld(screen, cameraToWorld, clipToCamera, viewport, way);
    const Vector2f ndc(2 * (screen.x - float(viewport.x)) / float(viewport.width) - 1,
                       2 * (screen.y - float(viewport.y)) / float(viewport.height) - 1);
    Vector3f point;
    const bool isFound = FindInCameraSpace(clipToCamera, ndc, screen.z, point);
    way = isFound ? cameraToWorld.MultiplyVector3(point) : Vector3f::kZero;
    return isFound;
}

Vector3f Camera::ScreenToWorldPoint(const Vector3f& screen, StereoEye eye)
{
    const RectInt viewport = GetPixelRectInt();
    Matrix4x4f cameraToWorld, worldToClip;
    GetConversionMatrices(eye, cameraToWorld, worldToClip);

    Vector3f way;
    if (Unproject(screen, GetProjectionMatrixOfEye(eye), cameraToWorld, viewport, way))
        return cameraToWorld.GetPosition() + way;
    LogError("Screen position out of view frustum (screen pos %f, %f, %f) (Camera rect %d %d %d %d)", screen.x,
             screen.y, screen.z, viewport.x, viewport.y, viewport.width, viewport.height);
    return Vector3f::kZero;
}

Vector3f Camera::ViewportToWorldPoint(const Vector3f& viewport, StereoEye eye)
{
    return ScreenToWorldPoint(ViewportToScreenPoint(viewport), eye);
}

Ray Camera::ScreenPointToRay(const Vector2f& screen, StereoEye eye)
{
    const RectInt viewport = GetPixelRectInt();
    Matrix4x4f cameraToWorld, worldToClip;
    GetConversionMatrices(eye, cameraToWorld, worldToClip);
    const Matrix4x4f& projection = GetProjectionMatrixOfEye(eye);
    const auto unproject = [&](float distance, Vector3f& way)
    { return Unproject(Vector3f(screen.x, screen.y, distance), projection, cameraToWorld, viewport, way); };

    Vector3f toStart, toEnd;
    const float length = std::max(1000.0F, m_NearClip);
    if (unproject(m_NearClip, toStart))
    {
        const Vector3f start = cameraToWorld.GetPosition() + toStart;
        if (IsOrthographicProjection(projection) && HasUsualSight(projection))
            return {start, NormalizeSafe(-cameraToWorld.GetAxis(2))};
        if (unproject(m_NearClip + length, toEnd))
            return {start, NormalizeSafe(toEnd - toStart)};
    }
    if (viewport.x > 0 || viewport.y > 0 || viewport.width > 0 || viewport.height > 0)
        LogError("Screen position out of view frustum (screen pos %f, %f) (Camera rect %d %d %d %d)", screen.x,
                 screen.y, viewport.x, viewport.y, viewport.width, viewport.height);
    return {GetPosition(), Vector3f::kZAxis};
}

Ray Camera::ViewportPointToRay(const Vector2f& viewport, StereoEye eye)
{
    const Vector3f screen = ViewportToScreenPoint(Vector3f(viewport.x, viewport.y, 0));
    return ScreenPointToRay(Vector2f(screen.x, screen.y), eye);
}

// --- In the camera's space ---

const Matrix4x4f& Camera::GetProjectionMatrixOfEye(StereoEye eye)
{
    return eye == kStereoEyeMono ? GetProjectionMatrix() : GetStereoProjectionMatrix(eye);
}

Vector3f Camera::ViewportToCameraPoint(const Vector3f& viewport, StereoEye eye)
{
    Matrix4x4f clipToCamera;
    Matrix4x4f::Invert(GetProjectionMatrixOfEye(eye), clipToCamera);
    const Vector3f ndc(2 * viewport.x - 1, 2 * viewport.y - 1, 2 * (viewport.z - m_NearClip) / m_FarClip - 1);
    Vector3f point;
    UnprojectPoint(clipToCamera, ndc, point);
    return Vector3f(point.x, point.y, viewport.z);
}

void Camera::CalculateFrustumCorners(const Rectf& viewport, float distance, StereoEye eye, Vector3f (&corners)[4])
{
    Matrix4x4f clipToCamera;
    Matrix4x4f::Invert(GetProjectionMatrixOfEye(eye), clipToCamera);
    const float left = 2 * viewport.x - 1, right = left + 2 * viewport.width;
    const float bottom = 2 * viewport.y - 1, top = bottom + 2 * viewport.height;
    const Vector2f ndc[4] = {{left, bottom}, {left, top}, {right, top}, {right, bottom}};
    for (int i = 0; i < 4; ++i)
        if (!FindInCameraSpace(clipToCamera, ndc[i], distance, corners[i]))
            corners[i] = Vector3f::kZero;
}

Vector2f Camera::GetFrustumPlaneSizeAt(float distance)
{
    if (m_projectionMatrixMode == kProjectionExplicit)
    {
        const Matrix4x4f& projection = GetProjectionMatrix();
        if (IsCenteredProjection(projection))
        {
            const float height = 2 * (projection.Get(3, 3) - projection.Get(3, 2) * distance) / projection.Get(1, 1);
            return Vector2f(height * projection.Get(1, 1) / projection.Get(0, 0), height);
        }
        const Rectf rect = GetPixelRect(kScaled);
        const auto toWorld = [&](float x, float y)
        { return ScreenToWorldPoint(Vector3f(x, y, distance), kStereoEyeMono); };
        const Vector3f corner = toWorld(rect.x, rect.y);
        return Vector2f(Magnitude(toWorld(rect.GetRight(), rect.y) - corner),
                        Magnitude(toWorld(rect.x, rect.GetBottom()) - corner));
    }
    if (m_Orthographic)
        return Vector2f(2 * m_OrthographicSize * m_Aspect, 2 * m_OrthographicSize);
    const float height = 2 * distance * std::tan(GetGateFittedFieldOfView() * kDegreesToRadians * 0.5F);
    const bool isStretched = GetUsePhysicalProperties() && m_GateFitMode == kGateFitNone;
    return Vector2f(height * (isStretched ? m_SensorSize.x / m_SensorSize.y : m_Aspect), height);
}

float Camera::GetFarPlaneWorldWidth()
{
    if (m_projectionMatrixMode != kProjectionExplicit)
        return GetFrustumPlaneSizeAt(m_FarClip).x;
    const Rectf rect = GetPixelRect();
    return Magnitude(ScreenToWorldPoint(Vector3f(rect.GetRight(), rect.y, m_FarClip), kStereoEyeMono) -
                     ScreenToWorldPoint(Vector3f(rect.x, rect.y, m_FarClip), kStereoEyeMono));
}
