#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"

#include <array>

/// A piece of the edge of a filled area: a line, or a short arc.
struct FillSegment
{
    Vector2f p0{0.0F, 0.0F};
    Vector2f mid{0.0F, 0.0F}; ///< the middle of the line or arc
    Vector2f p1{0.0F, 0.0F};
    Vector2f centre{0.0F, 0.0F};
    float radius = 0.0F;
    bool isArc = false;
    bool isBreak = false; ///< this is no piece, but the end of a contour
};

/// The polygon through the ends of all pieces, and its triangles.
struct FillOutline
{
    struct Edge
    {
        int32_t from, to; ///< indices of points, the smaller one first
        int32_t segment;

        bool operator<(const Edge& other) const
        {
            return from != other.from ? from < other.from : to != other.to ? to < other.to : segment < other.segment;
        }
    };
    struct Contour
    {
        size_t first, count; ///< indices in `contourPoints`
    };

    dynamic_array<Vector2f> points; ///< each place once, sorted
    dynamic_array<Edge> edges;      ///< sorted
    dynamic_array<Vector2f> contourPoints;
    dynamic_array<Contour> contours;
    dynamic_array<Vector2f> vertices;    ///< vertices of the triangles
    dynamic_array<int32_t> vertexPoints; ///< the point at each vertex, or -1
    dynamic_array<std::array<int32_t, 3>> triangles;
};
