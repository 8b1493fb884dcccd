#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cstddef>

class Matrix4x4f;
class Quaternionf;

/// A box along the axes, by its centre and half its size.
class AABB
{
public:
    static const char* GetTypeString() { return "AABB"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Center, "m_Center");
        transfer.Transfer(m_Extent, "m_Extent");
    }

    AABB() = default; // not initialised
    constexpr AABB(const Vector3f& center, const Vector3f& extent) : m_Center(center), m_Extent(extent) {}

    const Vector3f& GetCenter() const { return m_Center; }
    const Vector3f& GetExtent() const { return m_Extent; }
    constexpr Vector3f GetMin() const { return m_Center - m_Extent; }
    constexpr Vector3f GetMax() const { return m_Center + m_Extent; }

    /// Its faces belong to it.
    bool Contains(const Vector3f& point) const { return ClosestPoint(point) == point; }
    Vector3f ClosestPoint(const Vector3f& point) const
    {
        const Vector3f min = GetMin(), max = GetMax();
        Vector3f closest = point;
        for (int i = 0; i < 3; ++i)
            closest[i] = point[i] < min[i] ? min[i] : point[i] > max[i] ? max[i] : point[i];
        return closest;
    }
    /// Returns 0 for points inside.
    float SqrDistance(const Vector3f& point) const { return SqrMagnitude(point - ClosestPoint(point)); }
    /// Whether no part of it lies outside the other box.
    bool IsInside(const AABB& outer) const
    {
        const Vector3f min = GetMin(), max = GetMax(), outerMin = outer.GetMin(), outerMax = outer.GetMax();
        return outerMin.x <= min.x && outerMin.y <= min.y && outerMin.z <= min.z && max.x <= outerMax.x &&
               max.y <= outerMax.y && max.z <= outerMax.z;
    }
    /// Finds the corners: x changes from each to the next, y after two, z after four.
    void GetVertices(Vector3f (&vertices)[8]) const
    {
        for (int i = 0; i < 8; ++i)
            vertices[i] = m_Center + Vector3f(i & 1 ? m_Extent.x : -m_Extent.x, i & 2 ? m_Extent.y : -m_Extent.y,
                                              i & 4 ? m_Extent.z : -m_Extent.z);
    }

    constexpr bool operator==(const AABB& other) const = default;

    static const AABB kZero;

    Vector3f m_Center;
    Vector3f m_Extent;
};

inline constexpr AABB AABB::kZero(Vector3f::kZero, Vector3f::kZero);

/// Whether they share more than a face.
inline bool IntersectAABBAABB(const AABB& a, const AABB& b)
{
    const Vector3f distance = a.m_Center - b.m_Center, reach = a.m_Extent + b.m_Extent;
    return __builtin_fabsf(distance.x) < reach.x && __builtin_fabsf(distance.y) < reach.y &&
           __builtin_fabsf(distance.z) < reach.z;
}
/// Whether they share anything.
inline bool IntersectAABBAABBInclusive(const AABB& a, const AABB& b)
{
    const Vector3f distance = a.m_Center - b.m_Center, reach = a.m_Extent + b.m_Extent;
    return __builtin_fabsf(distance.x) <= reach.x && __builtin_fabsf(distance.y) <= reach.y &&
           __builtin_fabsf(distance.z) <= reach.z;
}

// The box around the moved box.

AABB TransformAABB(const AABB& box, const Matrix4x4f& matrix);
AABB TransformAABBByPose(const AABB& box, const Vector3f& position, const Quaternionf& rotation);
/// Moves the box into the space of the pose.
AABB InverseTransformAABBByPose(const AABB& box, const Vector3f& position, const Quaternionf& rotation);

/// The box around the points, each moved by the matrix. Empty without points.
AABB CalculateBoundsOfTransformedPoints(const Matrix4x4f& matrix, const Vector3f* points, size_t count);
