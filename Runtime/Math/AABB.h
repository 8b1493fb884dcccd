#pragma once

#include "Runtime/Math/Vector3f.h"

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

    constexpr bool operator==(const AABB& other) const = default;

    static const AABB kZero;

    Vector3f m_Center;
    Vector3f m_Extent;
};

inline constexpr AABB AABB::kZero(Vector3f::kZero, Vector3f::kZero);
