/*
 * Brings the angles of arcs into one turn, finds points on arcs, and turns rounded corners into
 * arcs. A full turn is recognised from the angles as given, since reducing them would make its
 * ends equal. A corner passes through ComputeArcToTangents, and ConvertArcToToArc then measures
 * the angles of the two tangent points about the centre.
 */
#include "Modules/UIToolkit/Painter/ArcGeometry.h"

#include "Runtime/Math/Angles.h"

// 450 degrees becomes 90 and -90 becomes 270, but 360 stays, as only larger angles are reduced.
static float ReduceAngle(float angle)
{
    float reduced = std::abs(angle);
    if (reduced > kFullTurn)
        reduced -= std::floor(reduced / kFullTurn) * kFullTurn;
    return angle >= 0.0F ? reduced : kFullTurn - reduced;
}

/// From 90 to 450 degrees is a full turn, whatever the angles have lost to rounding.
static bool IsFullTurn(float startAngle, float endAngle)
{
    constexpr float kRounding = 2.5e-7F; // of both angles, which scripts convert from degrees
    return std::abs(endAngle - startAngle) >= kFullTurn - kRounding * (std::abs(startAngle) + std::abs(endAngle));
}

ArcSweep::ArcSweep(float startAngle, float endAngle, bool isDescending)
{
    const bool isFull = IsFullTurn(startAngle, endAngle);
    start = isFull ? 0.0F : ReduceAngle(startAngle);
    end = isFull ? kFullTurn : ReduceAngle(endAngle);
    sweep = 0.0F;
    if (std::abs(start - end) <= 1e-6F)
        return;
    sweep = isDescending ? start - end : end - start;
    // Ascending from 270 to 90 degrees gives -180, and so a sweep of 180 through zero.
    if (sweep < 0.0F)
        sweep += kFullTurn;
    if (sweep < 1e-30F)
        sweep = kFullTurn;
}

ArcPoints ComputeArcEndPoints(const PathCommand& arc)
{
    const ArcSweep angles(arc);
    const float radius = arc.p2.x;
    // The end of a full turn is its start, to the last bit.
    const auto getDirection = [](float angle)
    { return angle == kFullTurn ? Vector2f::kXAxis : Vector2f(std::cos(angle), std::sin(angle)); };
    const Vector2f start = getDirection(angles.start);
    // The sweep has no sign, so a descending arc turns backwards: from 90 to 0 degrees its middle
    // is at 45.
    const float half = arc.p2.y == 1.0F ? -angles.sweep * 0.5F : angles.sweep * 0.5F;
    return {arc.p0 + start * radius, arc.p0 + getDirection(angles.end) * radius, arc.p0 + Rotate(start, half) * radius};
}

bool ComputeArcToTangents(const PathCommand& arcTo, ArcToTangents& tangents)
{
    const Vector2f toStart = Normalize(arcTo.p0 - arcTo.p1);
    const Vector2f toEnd = Normalize(arcTo.p2 - arcTo.p1);
    const Vector2f toCentre = NormalizeSafe((toStart + toEnd) * 0.5F);
    const float halfAngle = std::acos(std::clamp(Dot(toStart, toCentre), -1.0F, 1.0F));
    // Written this way round so that NaN fails too.
    if (!(halfAngle >= 0.001F))
        return false;
    const float radius = arcTo.p3.x;
    // In a right-angled corner with radius 10, the tangent points are 10 from the corner and the
    // centre 14.1.
    const float distance = radius / std::tan(halfAngle);
    tangents = {arcTo.p1 + toStart * distance, arcTo.p1 + toEnd * distance,
                arcTo.p1 + toCentre * (radius / std::sin(halfAngle))};
    return true;
}

bool ConvertArcToToArc(const PathCommand& arcTo, PathCommand& arc)
{
    ArcToTangents tangents;
    if (!ComputeArcToTangents(arcTo, tangents))
        return false;
    const Vector2f start = tangents.first - tangents.centre;
    const Vector2f end = tangents.second - tangents.centre;
    arc = {.type = PathCommand::kArc,
           .p0 = tangents.centre,
           .p1 = Vector2f(std::atan2(start.y, start.x), std::atan2(end.y, end.x)),
           .p2 = Vector2f(arcTo.p3.x, Cross(start, end) < 0.0F ? 1.0F : 0.0F)};
    return true;
}
