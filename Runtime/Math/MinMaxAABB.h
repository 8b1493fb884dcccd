#pragma once

#include "Runtime/Core/StrideIterator.h"
#include "Runtime/Math/AABB.h"

/// A box along the axes, by its corners: made of points. It begins empty, with its corners beyond all others.
///
///     MinMaxAABB box;
///     for (const Vector3f& point : points)
///         box.Encapsulate(point);
///     const AABB bounds = box.ToAABB();
class MinMaxAABB
{
public:
    static const char* GetTypeString() { return "MinMaxAABB"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Min, "m_Min");
        transfer.Transfer(m_Max, "m_Max");
    }

    MinMaxAABB() = default;
    MinMaxAABB(const Vector3f& min, const Vector3f& max) : m_Min(min), m_Max(max) {}
    explicit MinMaxAABB(const AABB& box) : m_Min(box.GetMin()), m_Max(box.GetMax()) {}

    /// An empty one holds no point.
    bool IsEmpty() const { return !(m_Min.x <= m_Max.x && m_Min.y <= m_Max.y && m_Min.z <= m_Max.z); }
    void Encapsulate(const Vector3f& point)
    {
        m_Min = Min(m_Min, point);
        m_Max = Max(m_Max, point);
    }
    /// Its faces belong to it.
    bool Contains(const Vector3f& point) const
    {
        return m_Min.x <= point.x && m_Min.y <= point.y && m_Min.z <= point.z && point.x <= m_Max.x &&
               point.y <= m_Max.y && point.z <= m_Max.z;
    }
    void Encapsulate(const MinMaxAABB& box)
    {
        m_Min = Min(m_Min, box.m_Min);
        m_Max = Max(m_Max, box.m_Max);
    }
    /// Returns a box of size 0 when this one is empty.
    AABB ToAABB() const { return IsEmpty() ? AABB::kZero : AABB((m_Min + m_Max) * 0.5F, (m_Max - m_Min) * 0.5F); }

    bool operator==(const MinMaxAABB&) const = default;

    Vector3f m_Min = Vector3f::kInfinity;
    Vector3f m_Max = -Vector3f::kInfinity;
};

/// Whether they share anything, if only a face; then also what.
inline bool IntersectMinMaxAABB(const MinMaxAABB& a, const MinMaxAABB& b)
{
    return !(a.m_Min.x > b.m_Max.x || b.m_Min.x > a.m_Max.x || a.m_Min.y > b.m_Max.y || b.m_Min.y > a.m_Max.y ||
             a.m_Min.z > b.m_Max.z || b.m_Min.z > a.m_Max.z);
}
inline bool IntersectionOfMinMaxAABB(const MinMaxAABB& a, const MinMaxAABB& b, MinMaxAABB& shared)
{
    if (!IntersectMinMaxAABB(a, b))
        return false;
    shared = {Max(a.m_Min, b.m_Min), Min(a.m_Max, b.m_Max)};
    return true;
}

/// The box around its moved corners, for affine matrices.
MinMaxAABB TransformMinMaxAABBCorners(const MinMaxAABB& box, const Matrix4x4f& matrix);

/// Reads 16 bytes for each point: so many must be there behind the last one, too.
MinMaxAABB CalculateBounds(StrideIterator<const Vector3f> points, size_t count);
