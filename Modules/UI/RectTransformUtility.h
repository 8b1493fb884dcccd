#pragma once

#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector4f.h"

class Camera;
class Canvas;
class RectTransform;
class Transform;

// Functions with which scripts measure rectangles. Main thread only.
namespace RectTransformUtility
{
/// Whether the rectangle lies under a point of the screen: as the camera sees it, or without one as an overlay.
/// `offset` makes the rectangle smaller at its left, bottom, right and top.
bool PointInRectangle(const Vector2f& screenPoint, RectTransform* rect, Camera* camera, const Vector4f& offset);

// These adjust to the nearest whole pixels, on a canvas that wants it so. On others, and for slanted elements, nothing
// changes.

/// The point is in the element's space.
Vector2f PixelAdjustPoint(const Vector2f& point, const Transform* element, const Canvas* canvas);
Rectf PixelAdjustRect(RectTransform* rectTransform, const Canvas* canvas);
} // namespace RectTransformUtility
