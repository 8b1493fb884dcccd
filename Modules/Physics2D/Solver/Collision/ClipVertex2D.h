#pragma once

#include "Modules/Physics2D/Solver/Collision/Manifold2D.h"

/// An end of the part of one shape's edge that lies beside the face of another.
struct ClipVertex2D
{
    Vector2f v;
    ContactID2D id;
};

/// Cuts off what lies beyond the line whose points have `offset` along `normal`. Returns false when nothing is left.
///
/// `clipIndex` names the vertex of the face through which the line goes: it makes the contact when the edge reaches
/// over it.
inline bool ClipSegmentToLine(ClipVertex2D (&segment)[2], const Vector2f& normal, float offset, uint8_t clipIndex)
{
    const float distance0 = Dot(normal, segment[0].v) - offset;
    const float distance1 = Dot(normal, segment[1].v) - offset;
    if (distance0 <= 0 && distance1 <= 0)
        return true;
    if (!(distance0 * distance1 < 0))
        return false;
    const ClipVertex2D crossing = {segment[0].v + distance0 / (distance0 - distance1) * (segment[1].v - segment[0].v),
                                   {clipIndex, segment[0].id.indexB, ContactID2D::kVertex, ContactID2D::kFace}};
    if (distance0 > 0)
        segment[0] = segment[1];
    segment[1] = crossing;
    return true;
}

/// Finds the edge that looks most against a normal. The first one wins a tie.
inline int32_t FindOppositeEdge(const Vector2f* normals, int32_t count, const Vector2f& normal)
{
    int32_t edge = 0;
    float lowestDot = __FLT_MAX__;
    for (int32_t i = 0; i < count; ++i)
    {
        const float dot = Dot(normal, normals[i]);
        if (dot < lowestDot)
        {
            lowestDot = dot;
            edge = i;
        }
    }
    return edge;
}
