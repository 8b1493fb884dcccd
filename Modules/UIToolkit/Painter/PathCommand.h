#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"

#include <array>
#include <cstdint>

/// The beginning or the end of a stroked segment: joins and caps go on from there.
struct StrokeSegmentEnd
{
    /// Vertices of the segment's strip: the edge's earlier and later one, and one on the centre line beside them.
    using Side = std::array<int32_t, 3>;

    // These two are the ends of the centre line of the segment's first or last step.
    Vector2f from{0.0F, 0.0F};
    Vector2f to{0.0F, 0.0F};
    Side sideA{}; ///< lies to the right of the way from `from` to `to`, with y up
    Side sideB{};
    bool hasVertices = false; ///< false: the sides name no vertices. Only lines have them.
    bool isStroked = false;   ///< false: nothing can be joined here
    Vector2f tangent{0.0F, 0.0F};
    ColorRGBA32 color{0, 0, 0, 0};
};

struct StrokeSegmentEnds
{
    StrokeSegmentEnd startEnd, endEnd;
};

/// A piece of a painter's path, or a mark between two of them.
struct PathCommand
{
    enum Type : uint32_t
    {
        kMoveTo, ///< separates segments that aren't connected
        kLineTo, ///< goes from p0 to p1
        kArc,    ///< p0 is the centre, p1 the angles, p2 the radius and 1 if it goes down from angle to angle
        kArcTo,  ///< rounds the corner p0, p1, p2; p3.x is the radius
        kBezierCurveTo,
        kBeginCap,
        kEndCap,
        kJoin
    };

    bool IsSegment() const { return type >= kLineTo && type <= kBezierCurveTo; }

    Type type = kMoveTo;
    Vector2f p0{0.0F, 0.0F};
    Vector2f p1{0.0F, 0.0F};
    Vector2f p2{0.0F, 0.0F};
    Vector2f p3{0.0F, 0.0F};
    Vector2f start{0.0F, 0.0F};
    Vector2f origin{0.0F, 0.0F}; ///< curves count their points from here: small numbers are more exact
    int32_t nextSegment = 0;     ///< the one that a join leads to
};
