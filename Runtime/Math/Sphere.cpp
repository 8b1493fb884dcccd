#include "Runtime/Math/Sphere.h"

#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>

static bool IntersectShearedBox(const AABB& localBox, const Matrix4x4f& boxToWorld, const Sphere& sphere)
{
    constexpr float kRightAngle = 1e-4F;
    const Vector3f toSphere = sphere.center - boxToWorld.MultiplyPoint3(localBox.GetCenter());
    if (SqrMagnitude(toSphere) < sphere.radius * sphere.radius)
        return true;
    Vector3f axes[3];
    float halfSizes[3];
    for (int i = 0; i < 3; ++i)
    {
        axes[i] = NormalizeSafe(boxToWorld.GetAxis(i));
        halfSizes[i] = localBox.GetExtent()[i] * Magnitude(boxToWorld.GetAxis(i));
    }
    const float skew =
        std::max({std::abs(Dot(axes[0], axes[1])), std::abs(Dot(axes[1], axes[2])), std::abs(Dot(axes[2], axes[0]))});
    Vector3f gaps;
    for (int i = 0; i < 3; ++i)
    {
        // Of a sheared box, the distance to a pair of its faces is along their normal.
        const Vector3f normal =
            skew <= kRightAngle ? axes[i] : NormalizeSafe(Cross(axes[(i + 1) % 3], axes[(i + 2) % 3]));
        gaps[i] = std::max(std::abs(Dot(normal, toSphere)) - halfSizes[i] * std::abs(Dot(normal, axes[i])), 0.0F);
    }
    if (skew <= kRightAngle)
        return sphere.radius * sphere.radius > SqrMagnitude(gaps);
    return sphere.radius > std::max({gaps.x, gaps.y, gaps.z});
}

bool IntersectSphereTransformedBox(const AABB& localBox, const Matrix4x4f& boxToWorld, uint32_t transformType,
                                   const Sphere& sphere)
{
    if (transformType & kNonUniformScaleTransform)
        return IntersectShearedBox(localBox, boxToWorld, sphere);
    const float scale = transformType & kUniformScaleTransform ? 1 / Magnitude(boxToWorld.GetAxis(0)) : 1;
    const Vector3f toSphere = sphere.center - boxToWorld.GetPosition();
    const Vector3f local(Dot(boxToWorld.GetAxis(0), toSphere), Dot(boxToWorld.GetAxis(1), toSphere),
                         Dot(boxToWorld.GetAxis(2), toSphere));
    return IntersectAABBSphere(localBox, {local * scale * scale, sphere.radius * scale});
}
