#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cstddef>

class Matrix4x4f;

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
    /// 0 inside.
    float SqrDistance(const Vector3f& point) const { return SqrMagnitude(point - ClosestPoint(point)); }

    constexpr bool operator==(const AABB& other) const = default;

    static const AABB kZero;

    Vector3f m_Center;
    Vector3f m_Extent;
};

inline constexpr AABB AABB::kZero(Vector3f::kZero, Vector3f::kZero);

/// The box around the moved box.
AABB TransformAABB(const AABB& box, const Matrix4x4f& matrix);

/// The box around the points, each moved by the matrix. Empty without points.
AABB CalculateBoundsOfTransformedPoints(const Matrix4x4f& matrix, const Vector3f* points, size_t count);
