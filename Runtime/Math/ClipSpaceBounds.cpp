/*
 * Finds the box around what is visible of a convex solid, and builds the pyramid for a spot light.
 * Each face is taken to clip space, cut twice by ClipFace, divided by w and added to one box,
 * which is limited to the view last. The pyramid's points can go through the same path with
 * kPyramidFaces.
 */
#include "Runtime/Math/ClipSpaceBounds.h"

#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>

namespace
{
/// A face in clip space. Cutting adds one vertex at most, unless broken numbers cross a plane at each edge.
struct ClipFace
{
    /// Cuts off what lies where the function is below zero.
    template <class Distance>
    void Clip(Distance distance)
    {
        // The loop reads the old vertices while it writes new ones over them, hence the copy.
        const ClipFace before = *this;
        count = 0;
        for (uint32_t i = 0; i < before.count; ++i)
        {
            const Vector4f &from = before.vertices[i], &to = before.vertices[i + 1 < before.count ? i + 1 : 0];
            const float fromDistance = distance(from), toDistance = distance(to);
            if (fromDistance >= 0)
                vertices[count++] = from;
            // Only strictly opposite signs count, so a corner on the plane is not added twice.
            // Distances of 3 and -1 put the new vertex at 3/4 of the edge.
            if (fromDistance * toDistance < 0)
                vertices[count++] = Lerp(from, to, fromDistance / (fromDistance - toDistance));
        }
    }

    // An edge yields two vertices at most, so two cuts turn 4 into no more than 8, then 16.
    Vector4f vertices[16];
    uint32_t count;
};
} // namespace

MinMaxAABB CalculateClipSpaceBounds(const Vector3f* corners, std::span<const SolidFace> faces,
                                    const Matrix4x4f& worldToClip)
{
    MinMaxAABB bounds;
    for (const SolidFace& solidFace : faces)
    {
        ClipFace face;
        for (face.count = 0; face.count < solidFace.size; ++face.count)
            face.vertices[face.count] =
                worldToClip.MultiplyVector4(Vector4f(corners[solidFace.corners[face.count]], 1));
        // Must come before the division, where a negative w would flip the signs of x and y.
        face.Clip([](const Vector4f& v) { return v.w; });
        face.Clip([](const Vector4f& v) { return v.z + v.w; });
        for (uint32_t i = 0; i < face.count; ++i)
            bounds.Encapsulate(face.vertices[i].GetXYZ() / face.vertices[i].w);
    }
    const MinMaxAABB all(-Vector3f::kOne, Vector3f::kOne);
    MinMaxAABB visible;
    return IntersectionOfMinMaxAABB(bounds, all, visible) ? visible : MinMaxAABB();
}

void CalculateSpotLightPyramid(const Matrix4x4f& lightToWorld, float range, float cotangent, Vector3f (&points)[5])
{
    // A range of 10 and a cotangent of 2 give 5.
    const float halfSize = range / cotangent;
    const Vector3f right = lightToWorld.GetAxis(0) * halfSize, up = lightToWorld.GetAxis(1) * halfSize;
    const Vector3f end = lightToWorld.GetPosition() + lightToWorld.GetAxis(2) * range;
    points[0] = lightToWorld.GetPosition();
    points[1] = end - right - up;
    points[2] = end + right - up;
    points[3] = end + right + up;
    points[4] = end - right + up;
}
