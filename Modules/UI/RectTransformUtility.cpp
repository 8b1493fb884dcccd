/*
 * Tests whether a rectangle lies under a point of the screen, and rounds points and rectangles to
 * whole pixels of a canvas. The test shrinks the rectangle by the offset, transforms its four
 * corners, and then either compares them with the point in two dimensions or, given a camera,
 * meets their plane with a ray. The rounding goes through a PixelGrid, built anew for each call,
 * which carries a point to the root canvas, rounds it there and brings it back. Where the grid is
 * not active, the input is returned unrounded.
 */
#include "Modules/UI/RectTransformUtility.h"

#include "Modules/UI/Canvas.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Math/SlantedMatrix.h"
#include "Runtime/Transform/RectTransform.h"

#include <cmath>

// --- Under a point ---

/// Whether a point lies in the quad. The edges belong to it.
static bool IsInQuad(const Vector3f (&corners)[4], const Vector2f& point)
{
    // Counts the edges that a line from the point towards greater x crosses; an odd number means
    // inside. In a square from (0, 0) to (10, 10), the point (4, 5) has only the edge at x = 10 on
    // that side, so the flag flips once.
    bool isInside = false;
    for (int i = 0; i < 4; ++i)
    {
        const Vector2f a(corners[i].x, corners[i].y), b(corners[(i + 1) % 4].x, corners[(i + 1) % 4].y);
        const Vector2f edge = b - a, toPoint = point - a;
        const float along = Dot(edge, toPoint), length = SqrMagnitude(edge);
        // The cross product of edge and toPoint is zero on the line through the edge. An edge
        // without length has no direction, so there the point must equal the corner.
        const bool isOnLine = length > 0 ? edge.x * toPoint.y == edge.y * toPoint.x : point == a;
        // Both numbers are scaled by the edge's length: for an edge of length 10 and a point 4
        // along it, along is 40 and length is 100. Returning at once matters, as the strict
        // comparison below would miss points on the right edge.
        if (isOnLine && along >= 0 && along <= length)
            return true;
        // One end must be above the point and the other not. A corner at the point's own height is
        // thus not counted twice when the outline passes through it, and the division cannot be by
        // zero, as a.y and b.y differ.
        if ((a.y > point.y) != (b.y > point.y) && (point.y - b.y) * (a.x - b.x) / (a.y - b.y) + b.x > point.x)
            isInside = !isInside;
    }
    return isInside;
}

/// Judged as a whole: between two triangles there would be a gap, as rounding may count its points to neither.
static bool IsInParallelogram(const Vector3f (&corners)[4], const Ray& ray)
{
    // Corners 1 and 3 must be the neighbours of corner 0. Corner 2 is not read, since it follows
    // from the others in a parallelogram.
    const Vector3f edge1 = corners[1] - corners[0], edge2 = corners[3] - corners[0];
    const Vector3f normal = Cross(edge1, edge2);
    // For a ray parallel to the plane this divides by zero. The infinity or NaN that results fails
    // the comparisons at the end, so the answer is false.
    const float distance = Dot(normal, corners[0] - ray.origin) / Dot(normal, ray.direction);
    const Vector3f place = ray.GetPoint(distance) - corners[0];
    // If place is s * edge1 + t * edge2, these are s * whole and t * whole, so comparing with
    // whole saves a division. With edges (2, 0, 0) and (0, 4, 0), whole is 64, and the place (1,
    // 1, 0) gives 32 and 16: half of one edge and a quarter of the other.
    const float along1 = Dot(Cross(place, edge2), normal), along2 = Dot(Cross(edge1, place), normal);
    const float whole = SqrMagnitude(normal);
    return distance >= 0 && whole > 0 && along1 >= 0 && along1 <= whole && along2 >= 0 && along2 <= whole;
}

bool RectTransformUtility::PointInRectangle(const Vector2f& screenPoint, RectTransform* rect, Camera* camera,
                                            const Vector4f& offset)
{
    if (!rect)
        return false;
    const Rectf r = rect->GetRect();
    const float left = r.x + offset.x, lower = r.y + offset.y;
    const float right = r.GetRight() - offset.z, upper = r.GetBottom() - offset.w;
    // The corners go round the outline. Both tests rely on that: one joins successive corners, the
    // other takes the first and the last as neighbours.
    Vector3f corners[4] = {{left, lower, 0}, {left, upper, 0}, {right, upper, 0}, {right, lower, 0}};
    rect->TransformPoints(corners, 4, corners);
    // Without a camera, the transformed x and y are compared directly with the screen point, and
    // depth is ignored.
    if (!camera)
        return IsInQuad(corners, screenPoint);
    return IsInParallelogram(corners, camera->ScreenPointToRay(screenPoint, kStereoEyeMono));
}

// --- To whole pixels ---

namespace
{
/// Converts places between an element's space and that of its root canvas, whose pixels count.
class PixelGrid
{
public:
    // An early return leaves the grid inactive with its matrices not set up, so callers must ask
    // IsActive before they call Snap. The canvas may be null.
    PixelGrid(const Transform& element, const Canvas* canvas)
    {
        if (!canvas || canvas->GetRenderMode() == Canvas::kWorldSpace || !canvas->GetPixelPerfect())
            return;
        m_Scale = canvas->GetScaleFactor();
        RectTransform* const reference = canvas->GetRootCanvas().GetRectTransform(); // which fits the screen
        if (!reference)
            return;
        // Pixels are counted from the corner of the root's rectangle, not from its pivot. With the
        // pivot in the middle of 1001 pixels at scale 1, the origin is -500.5, and the pixel
        // borders lie at halves.
        m_Origin = reference->GetRect().GetPosition();
        m_ToCanvas = reference->GetWorldToLocalMatrix() * element.GetLocalToWorldMatrix();
        m_IsActive = !IsSlanted(m_ToCanvas);
        m_ToElement = GetWorldToObject(m_ToCanvas); // also of buttons that a script enlarges by two numbers
    }

    bool IsActive() const { return m_IsActive; }
    Vector2f Snap(const Vector2f& point) const
    {
        // With scale 2 and origin 0, the value 3.3 becomes floor(6.6 + 0.502) / 2 = 3.5. The 0.002
        // above a half also sends 10.499 up at scale 1, so small rounding errors do not part two
        // edges that should meet.
        constexpr float kHalf = 0.502F; // where two edges meet between pixels, both go up
        const auto snap = [&](float value, float origin)
        { return std::floor((value - origin) * m_Scale + kHalf) / m_Scale + origin; };
        const Vector3f onCanvas = m_ToCanvas.MultiplyPoint3(Vector3f(point.x, point.y, 0));
        // Depth goes back unrounded, so that only the movement within the canvas plane is
        // adjusted.
        const Vector3f snapped = m_ToElement.MultiplyPoint3(
            Vector3f(snap(onCanvas.x, m_Origin.x), snap(onCanvas.y, m_Origin.y), onCanvas.z));
        return Vector2f(snapped.x, snapped.y);
    }

private:
    bool m_IsActive = false;
    float m_Scale = 1;
    Vector2f m_Origin = Vector2f(0, 0);
    Matrix4x4f m_ToCanvas;
    Matrix4x4f m_ToElement;
};
} // namespace

Vector2f RectTransformUtility::PixelAdjustPoint(const Vector2f& point, const Transform* element, const Canvas* canvas)
{
    if (!element)
        return point;
    const PixelGrid grid(*element, canvas);
    return grid.IsActive() ? grid.Snap(point) : point;
}

Rectf RectTransformUtility::PixelAdjustRect(RectTransform* rectTransform, const Canvas* canvas)
{
    if (!rectTransform)
        return Rectf(0, 0, 0, 0);
    const Rectf rect = rectTransform->GetRect();
    const PixelGrid grid(*rectTransform, canvas);
    if (!grid.IsActive())
        return rect;
    // The middles of the edges
    const float x = rect.x + rect.width / 2, y = rect.y + rect.height / 2;
    // Snaps the edges and derives the size from them, so neighbours that share an edge land on the
    // same border. At scale 1, origin 0 and with no transform between, x = 0.4 and width = 10.2
    // give the edges 0 and 11, hence a width of 11.
    const float left = grid.Snap(Vector2f(rect.x, y)).x, right = grid.Snap(Vector2f(rect.GetRight(), y)).x;
    const float lower = grid.Snap(Vector2f(x, rect.y)).y, upper = grid.Snap(Vector2f(x, rect.GetBottom())).y;
    return Rectf(left, lower, right - left, upper - lower);
}
