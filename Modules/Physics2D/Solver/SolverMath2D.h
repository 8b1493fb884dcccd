#pragma once

#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Vector2f.h"

#include <cmath>
#include <limits>

// The values that the 2D solver works with. Angles are in radians and grow counter-clockwise.

/// The length below which vectors have no direction. They stay as they are where others get length 1.
constexpr float kSolverEpsilon = std::numeric_limits<float>::epsilon();

/// How far shapes may overlap, and joints be off, before they are corrected. Without it, they would tremble.
constexpr float kLinearSlop = 0.005F;
constexpr float kAngularSlop = 0.0349065885F;

/// The velocity of a point at `r` from the centre when the body turns by `w`.
constexpr Vector2f Cross(float w, const Vector2f& r)
{
    return Vector2f(-w * r.y, w * r.x);
}

/// The vector, turned a quarter clockwise: it points out of a polygon from an edge that is passed counter-clockwise.
constexpr Vector2f RightNormal(const Vector2f& v)
{
    return Vector2f(v.y, -v.x);
}

inline bool IsFinite(const Vector2f& v)
{
    return std::isfinite(v.x) && std::isfinite(v.y);
}

inline Vector2f ToDirection(const Vector2f& v)
{
    const float length = Magnitude(v);
    return length < kSolverEpsilon ? v : v * (1 / length);
}

struct Rotation2D
{
    constexpr Rotation2D() = default;
    explicit Rotation2D(float angle) { __builtin_sincosf(angle, &s, &c); }

    constexpr Vector2f Apply(const Vector2f& v) const { return Vector2f(c * v.x - s * v.y, s * v.x + c * v.y); }
    constexpr Vector2f ApplyInverse(const Vector2f& v) const { return Vector2f(c * v.x + s * v.y, c * v.y - s * v.x); }

    float s = 0;
    float c = 1;
};

struct Transform2D
{
    constexpr Vector2f Apply(const Vector2f& point) const { return rotation.Apply(point) + position; }
    constexpr Vector2f ApplyInverse(const Vector2f& point) const { return rotation.ApplyInverse(point - position); }

    Vector2f position = Vector2f::kZero;
    Rotation2D rotation;
};

/// The transform that leads from the frame of `from` into that of `to`.
constexpr Transform2D GetRelativeTransform(const Transform2D& to, const Transform2D& from)
{
    Transform2D relative;
    relative.position = to.ApplyInverse(from.position);
    relative.rotation.s = to.rotation.c * from.rotation.s - to.rotation.s * from.rotation.c;
    relative.rotation.c = to.rotation.c * from.rotation.c + to.rotation.s * from.rotation.s;
    return relative;
}

struct AABB2D
{
    constexpr bool Contains(const AABB2D& other) const
    {
        return lowerBound.x <= other.lowerBound.x && lowerBound.y <= other.lowerBound.y &&
               other.upperBound.x <= upperBound.x && other.upperBound.y <= upperBound.y;
    }
    bool Overlaps(const AABB2D& other) const
    {
        // Compares all four at once: nobody can predict which one would end the test.
        const Float4 own = LoadFloat4(&lowerBound.x);
        const Float4 others = LoadFloat4(&other.lowerBound.x);
        return !IsAnyNegative(Shuffle<2, 3, 6, 7>(own, others) - Shuffle<4, 5, 0, 1>(own, others));
    }
    constexpr AABB2D GetUnion(const AABB2D& other) const
    {
        return {Min(lowerBound, other.lowerBound), Max(upperBound, other.upperBound)};
    }
    constexpr AABB2D GetGrown(float margin) const
    {
        return {lowerBound - Vector2f(margin, margin), upperBound + Vector2f(margin, margin)};
    }
    constexpr Vector2f GetCenter() const { return 0.5F * (lowerBound + upperBound); }
    constexpr float GetPerimeter() const { return 2 * (upperBound.x - lowerBound.x + upperBound.y - lowerBound.y); }

    Vector2f lowerBound;
    Vector2f upperBound;
};

/// The way of a body during a step: its centre of mass moves from c0 to c while it turns from a0 to a.
struct Sweep2D
{
    /// The transform at a fraction of the way from alpha0 to the end of the step.
    Transform2D GetTransform(float beta) const
    {
        Transform2D transform;
        transform.rotation = Rotation2D((1 - beta) * a0 + beta * a);
        transform.position = (1 - beta) * c0 + beta * c - transform.rotation.Apply(localCenter);
        return transform;
    }

    /// Lets the sweep begin later. It describes the same motion.
    void Advance(float alpha)
    {
        const float beta = (alpha - alpha0) / (1 - alpha0);
        c0 += beta * (c - c0);
        a0 += beta * (a - a0);
        alpha0 = alpha;
    }

    Vector2f localCenter = Vector2f::kZero; ///< of mass, seen from the body
    Vector2f c0 = Vector2f::kZero;
    Vector2f c = Vector2f::kZero;
    float a0 = 0;
    float a = 0;
    float alpha0 = 0; ///< the fraction of the step that has passed at c0 and a0
};
