// How canvases of the screen fit their rectangle to it.

#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/RectTransform.h"

#include <cmath>

namespace
{
/// The size in pixels of what a camera sees at a distance, and the size of a pixel there.
struct CameraPlane
{
    CameraPlane(Camera& camera, float distance)
    {
        const Rectf pixels = camera.GetPixelRect(Camera::kScaled);
        size = Vector2f(pixels.width, 0);
        if (pixels.height == 0)
            return;
        const Vector2f seen = camera.GetFrustumPlaneSizeAt(distance);
        pixelSize = std::abs(seen.y) / pixels.height;
        size = pixelSize != 0 ? seen * (1 / pixelSize) : Vector2f(0, 0);
    }

    Vector2f size;
    float pixelSize = 1;
};

/// If a canvas lay exactly in a clip plane, rounding would cut off parts of it whenever its camera moves.
float KeepOffClipPlanes(Camera& camera, float distance)
{
    constexpr float kHair = 0.0001F; // of the distance
    const float near = camera.GetProjectionNear(), far = camera.GetProjectionFar();
    if (std::abs(distance - near) < kHair * near)
        return near * (1 + kHair);
    if (std::abs(distance - far) < kHair * far)
        return far * (1 - kHair);
    return distance;
}
} // namespace

void Canvas::UpdateCanvasRectTransform(bool align)
{
    RectTransform* const transform = GetRectTransform();
    if (m_RenderMode == kWorldSpace || !transform || m_ParentCanvas || !IsAddedToManager())
        return;
    const ComponentInUse inUse(*this); // scripts hear of the new size
    transform->SetAnchorMin(Vector2f(0, 0));
    transform->SetAnchorMax(Vector2f(0, 0));
    transform->SetPivot(Vector2f(0.5F, 0.5F));

    Camera* const camera = m_RenderMode == kScreenSpaceCamera ? FindCamera() : nullptr;
    Vector2f size = GetCanvasManager()->GetDisplaySize(m_TargetDisplay);
    float scale = m_ScaleFactor;
    if (camera)
    {
        const CameraPlane plane(*camera, KeepOffClipPlanes(*camera, m_PlaneDistance));
        size = plane.size;
        scale *= plane.pixelSize;
    }
    transform->SetSizeDelta(size * (1 / m_ScaleFactor));
    if (!camera)
        return PlaceOnScreen(*transform, size, scale);
    if (transform->GetLocalScale() != Vector3f(scale, scale, scale))
        transform->SetLocalScale(Vector3f(scale, scale, scale));
    if (align)
        AlignWithCamera();
}

/// Places the canvas so that one unit in the world is one pixel of the screen.
void Canvas::PlaceOnScreen(RectTransform& transform, const Vector2f& size, float scale)
{
    constexpr float kSmallestMove = 1e-8F; // squared
    const Vector3f center(size.x / 2, size.y / 2, 0);
    const Transform* const parent = transform.GetParent();
    const Vector3f inParent = parent ? parent->InverseTransformPoint(center) : center;
    const Vector2f anchored(inParent.x, inParent.y);
    if (SqrMagnitude(transform.GetAnchoredPosition() - anchored) > kSmallestMove)
        transform.SetAnchoredPosition(anchored);
    if (SetWorldPoseOfTransformAccess(transform.GetTransformAccess(), center, Quaternionf::kIdentity,
                                      Matrix3x3f(scale, 0, 0, 0, scale, 0, 0, 0, scale)))
        transform.PrepareHierarchyForChanges();
}

Camera* Canvas::FindCamera() const
{
    Camera* const camera = m_Camera;
    return camera && camera->GetGameObjectPtr() ? camera : nullptr;
}

void Canvas::AlignWithCamera()
{
    Camera* const camera = m_RenderMode == kScreenSpaceCamera && !m_ParentCanvas ? FindCamera() : nullptr;
    if (!camera)
        return;
    constexpr float kSmallestMove = 1e-10F; // squared
    Transform& transform = GetTransform();
    const Transform& cameraTransform = camera->GetTransform();
    if (cameraTransform.IsChildOf(transform))
        return;
    const Quaternionf rotation = cameraTransform.GetRotation();
    const Vector3f toCanvas = camera->GetLocalSpaceAim() * KeepOffClipPlanes(*camera, m_PlaneDistance);
    const Vector3f position = cameraTransform.GetPosition() + RotateVectorByQuat(rotation, toCanvas);
    const bool moves = SqrMagnitude(position - transform.GetPosition()) > kSmallestMove;
    const bool turns = transform.GetRotation() != rotation;
    if (moves)
        transform.SetPosition(position);
    if (turns)
        transform.SetRotation(rotation);
    if (RectTransform* rectTransform = moves || turns ? GetRectTransform() : nullptr)
        rectTransform->SyncAnchoredPositions(false);
}

Rectf Canvas::GetPixelRect() const
{
    if (GetRenderMode() == kScreenSpaceCamera)
        return static_cast<Camera*>(GetWorldCamera())->GetPixelRect(Camera::kScaled);
    const Vector2f size = GetCanvasManager()->GetDisplaySize(m_TargetDisplay);
    return Rectf(0, 0, size.x, size.y);
}

Vector2f Canvas::GetRenderingDisplaySize() const
{
    switch (GetRenderMode())
    {
    case kScreenSpaceCamera:
        return CameraPlane(*static_cast<Camera*>(GetWorldCamera()), m_PlaneDistance).size;
    case kWorldSpace:
    {
        RectTransform* const transform = GetRectTransform();
        return transform ? transform->GetRect().GetSize() : Vector2f(0, 0);
    }
    default:
        return GetCanvasManager()->GetDisplaySize(m_TargetDisplay);
    }
}
