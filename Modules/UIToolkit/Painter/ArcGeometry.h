#pragma once

#include "Modules/UIToolkit/Painter/PathCommand.h"

#include <algorithm>
#include <cmath>

// These functions compute arcs for strokes and for filled areas.

/// Points that are closer to each other in x and in y count as one.
inline constexpr float kSamePoint = 0.001F;

inline bool AreSamePoint(Vector2f a, Vector2f b)
{
    return std::abs(a.x - b.x) <= kSamePoint && std::abs(a.y - b.y) <= kSamePoint;
}
/// Turns the vector by a quarter.
inline Vector2f GetNormal(Vector2f v)
{
    return Vector2f(-v.y, v.x);
}
inline Vector2f Rotate(Vector2f v, float angle)
{
    const float c = std::cos(angle), s = std::sin(angle);
    return Vector2f(v.x * c - v.y * s, v.x * s + v.y * c);
}
/// Returns the angle between two vectors, from 0 to pi. It is 0 if one of them has no length.
inline float GetAngleBetween(Vector2f a, Vector2f b)
{
    const float lengths = std::sqrt(SqrMagnitude(a)) * std::sqrt(SqrMagnitude(b));
    return lengths > 0.0F ? std::acos(std::clamp(Dot(a, b) / lengths, -1.0F, 1.0F)) : 0.0F;
}

/// The angles of an arc, brought between 0 and 2 pi.
struct ArcSweep
{
    ArcSweep(float startAngle, float endAngle, bool isDescending);
    explicit ArcSweep(const PathCommand& arc) : ArcSweep(arc.p1.x, arc.p1.y, arc.p2.y == 1.0F) {}

    float start;
    float end;
    float sweep; ///< at least 0
};

struct ArcPoints
{
    Vector2f start, end, middle;
};
ArcPoints ComputeArcEndPoints(const PathCommand& arc);

/// The points at which a corner's arc touches its two lines.
struct ArcToTangents
{
    Vector2f first, second, centre;
};
/// Returns false if the corner is too sharp for any arc.
bool ComputeArcToTangents(const PathCommand& arcTo, ArcToTangents& tangents);
bool ConvertArcToToArc(const PathCommand& arcTo, PathCommand& arc);
