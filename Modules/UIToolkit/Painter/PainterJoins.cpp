// What fills the gaps between a stroke's segments, and rounds its ends.

#include "Modules/UIToolkit/Painter/ArcGeometry.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"

/// Whether the way turns so that the gap is on side A. An arc's ends may lie anywhere: only its tangents tell.
static bool IsGapOnSideA(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next)
{
    // Turning from (1, 0) to (0, 1) gives 1 and side A, turning to (0, -1) gives -1 and side B.
    // Going straight back gives 0, which counts as side A.
    return Cross(previous.tangent, next.tangent) >= 0.0F;
}

/// Finds the point where the line through a0 and a1 meets the one through b0 and b1.
static bool IntersectLines(Vector2f a0, Vector2f a1, Vector2f b0, Vector2f b1, Vector2f& point)
{
    const Vector2f a = a1 - a0, b = b1 - b0;
    const float determinant = Cross(a, b);
    // Parallel lines, or an edge with no length, have no such point, and the caller's point is
    // left untouched. NaN ends here, too.
    if (!(std::abs(determinant) > 1e-6F))
        return false;
    point = a0 + a * (Cross(b0 - a0, b) / determinant);
    return true;
}

// Closes the corner between two segments in the style of lineJoin. Both must be stroked, and
// directions less than about 0.08 degrees apart count as straight.
void UIPainter2D::Join(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next)
{
    // Rounding errors make no corner: the tip of its mitre could lie anywhere.
    constexpr float kStraight = 1e-6F;
    if (!previous.isStroked || !next.isStroked || Dot(previous.tangent, next.tangent) > 1.0F - kStraight)
        return;
    if (lineJoin == kMiterJoin)
        MiterJoin(previous, next);
    else if (lineJoin == kBevelJoin)
        BevelJoin(previous, next);
    else if (lineJoin == kRoundJoin)
        RoundJoin(previous, next);
}

/// The edges before and after the corner, on the side of the gap.
std::array<Vector2f, 4> UIPainter2D::GetOuterCornerEdges(const StrokeSegmentEnd& previous,
                                                         const StrokeSegmentEnd& next) const
{
    // The result is in drawing order: start and end of the edge before the corner, then start and
    // end of the one after it. The middle two lie at the corner.
    const bool isSideA = IsGapOnSideA(previous, next);
    if (previous.hasVertices && next.hasVertices)
    {
        const StrokeSegmentEnd::Side& before = isSideA ? previous.sideA : previous.sideB;
        const StrokeSegmentEnd::Side& after = isSideA ? next.sideA : next.sideB;
        return {GetPosition(before[0]), GetPosition(before[1]), GetPosition(after[0]), GetPosition(after[1])};
    }
    // Without vertices, the edges are worked out from the tangents. Side A lies against the
    // normal, hence the minus. Their length is arbitrary, as IntersectLines only needs the
    // direction.
    const float out = isSideA ? -lineWidth * 0.5F : lineWidth * 0.5F;
    const Vector2f before = previous.to + GetNormal(previous.tangent) * out;
    const Vector2f after = next.from + GetNormal(next.tangent) * out;
    return {before - previous.tangent, before, after, after + next.tangent};
}

/// Ends both strips where their edges meet. On the inner side of a corner, they would overlap.
void UIPainter2D::ClipInnerCorner(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next)
{
    if (!previous.hasVertices || !next.hasVertices)
        return;
    const bool isSideA = !IsGapOnSideA(previous, next);
    const StrokeSegmentEnd::Side& before = isSideA ? previous.sideA : previous.sideB;
    const StrokeSegmentEnd::Side& after = isSideA ? next.sideA : next.sideB;
    const Vector2f a0 = GetPosition(before[0]), a1 = GetPosition(before[1]);
    const Vector2f b0 = GetPosition(after[0]), b1 = GetPosition(after[1]);
    Vector2f corner;
    if (!IntersectLines(a0, a1, b0, b1, corner))
        return;
    const auto isWithin = [&](Vector2f from, Vector2f to)
    {
        const float place = Dot(corner - from, to - from);
        return place >= 0.0F && place <= SqrMagnitude(to - from);
    };
    // When a segment is too short for the corner to lie on its edge, moving the vertices would
    // turn the strip inside out, so the overlap stays.
    if (!isWithin(a0, a1) || !isWithin(b0, b1))
        return;

    // Moves one vertex of a side's triangle to the corner. Its arc coordinates are recomputed with
    // the weights of the corner in that triangle, so that the shader sees the same shape as
    // before. Halfway between the first two vertices, the weights are 0.5, 0.5 and 0, and the
    // result is their mean.
    const auto move = [&](const StrokeSegmentEnd::Side& side, int moved)
    {
        const UIRVertex& a = m_Mesh.vertices[side[0]];
        const UIRVertex& b = m_Mesh.vertices[side[1]];
        const UIRVertex& c = m_Mesh.vertices[side[2]];
        const Vector2f origin = GetPosition(side[0]);
        const Vector2f ab = GetPosition(side[1]) - origin, ac = GetPosition(side[2]) - origin;
        const float area = Cross(ab, ac);
        const float wb = Cross(corner - origin, ac) / area, wc = Cross(ab, corner - origin) / area;
        const auto interpolate = [&](Vector2f UIRVertex::*arc)
        { return a.*arc * (1.0F - wb - wc) + b.*arc * wb + c.*arc * wc; };
        const Vector2f outerArc = interpolate(&UIRVertex::outerArc), innerArc = interpolate(&UIRVertex::innerArc);
        UIRVertex& vertex = m_Mesh.vertices[side[moved]];
        vertex.outerArc = outerArc;
        vertex.innerArc = innerArc;
        vertex.position = Vector3f(corner.x, corner.y, 0.0F);
    };
    // The strip before the corner is shortened at its end, the one after it at its start.
    move(before, 1);
    move(after, 0);
}

// Fills the gap with two triangles, one from each segment's end, that share a tip beyond the
// middle of the bevel.
void UIPainter2D::BevelJoin(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next)
{
    ClipInnerCorner(previous, next);
    const auto [a0, a1, b0, b1] = GetOuterCornerEdges(previous, next);
    const float halfWidth = lineWidth * 0.5F;
    const Vector2f joint = previous.to, nextJoint = next.from;
    // The middle of the bevel, relative to the joint. Both edges are first brought to exactly half
    // the line width, whatever their vertices reach. At a right angle with half width 10, it is
    // 7.07 away.
    const Vector2f bevel =
        (joint + NormalizeSafe(a1 - joint) * halfWidth + nextJoint + NormalizeSafe(b0 - nextJoint) * halfWidth) * 0.5F -
        joint;
    const float distance = Magnitude(bevel);
    if (!(distance > halfWidth * 1e-4F)) // straight back: the bevel is the line's own end
        return;
    const Vector2f tip = joint + bevel * ((distance + kEdgeMargin) / distance);
    const auto write = [&](Vector2f from, Vector2f edge)
    {
        const size_t first = m_Mesh.vertices.size();
        WriteVertex(from, previous.color, Vector2f::kZero);
        // The coordinate is 1 where the stroke ends: at half the width along the edge, and at the
        // bevel on the way to the tip. The tip lies kEdgeMargin further, so its value is a little
        // above 1.
        WriteVertex(edge, previous.color, Vector2f(0.0F, Magnitude(edge - from) / halfWidth));
        WriteVertex(tip, previous.color, Vector2f(0.0F, Magnitude(tip - from) / distance));
        AddTriangle(first, first + 1, first + 2);
    };
    write(joint, a1);
    write(nextJoint, b0);
}

void UIPainter2D::MiterJoin(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next)
{
    // A mitre is 1 / sin(angle / 2) times as long as the line is wide. With a limit of 10 this
    // gives 0.98, so corners of about 11.5 degrees or less get a bevel instead.
    const float sharpest = 1.0F - 2.0F / (m_MiterLimit * m_MiterLimit); // the cosine of the corner's angle
    if (Dot(-previous.tangent, next.tangent) >= sharpest)
    {
        BevelJoin(previous, next);
        return;
    }
    ClipInnerCorner(previous, next);
    const auto [a0, a1, b0, b1] = GetOuterCornerEdges(previous, next);
    Vector2f tip;
    if (!IntersectLines(a0, a1, b0, b1, tip))
        return;
    const auto write = [&](Vector2f from, Vector2f edge)
    {
        const size_t first = m_Mesh.vertices.size();
        // The tip gets the same value as the edge, so that the outline runs on straight from the
        // strip to the tip.
        const Vector2f arc = (edge - from) / (lineWidth * 0.5F);
        WriteVertex(from, previous.color, Vector2f::kZero);
        WriteVertex(edge, previous.color, arc);
        WriteVertex(tip, previous.color, arc);
        AddTriangle(first, first + 1, first + 2);
    };
    write(previous.to, a1);
    write(next.from, b0);
}

// Covers the gap with a five-cornered fan around the joint. Coordinates are in units of half the
// width, so that length 1 is the round outline.
void UIPainter2D::RoundJoin(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next)
{
    ClipInnerCorner(previous, next);
    const auto [a0, a1, b0, b1] = GetOuterCornerEdges(previous, next);
    // There is no gap, and no direction from one edge to the other to normalize.
    if (a1 == b0)
        return;
    const float halfWidth = lineWidth * 0.5F;
    Vector2f out = -GetNormal(Normalize(b0 - a1));
    // The normal of the line across the gap may point back into the stroke. The direction of the
    // turn tells which way is out.
    if (Dot(GetNormal(previous.tangent), next.tangent) < 0.0F)
        out = -out;
    out *= halfWidth + kEdgeMargin;
    const size_t first = m_Mesh.vertices.size();
    for (const Vector2f position : {previous.to, a1, a1 + out, b0 + out, b0})
        WriteVertex(position, previous.color, (position - previous.to) / halfWidth);
    AddFan(first, 5);
}

// Adds half a square beyond one end of a line, in which the coordinates describe the round cap. At
// the start it points against the tangent, at the end along it.
void UIPainter2D::RoundCap(const StrokeSegmentEnd& end, bool atStart)
{
    if (lineCap != kRoundCap || !end.isStroked)
        return;
    const float halfWidth = lineWidth * 0.5F;
    const float reach = halfWidth + kEdgeMargin;
    const Vector2f centre = atStart ? end.from : end.to;
    // A line without a direction gets a cap along the x axis.
    const Vector2f out = NormalizeSafe(end.tangent, Vector2f::kXAxis) * (atStart ? -reach : reach);
    Vector2f a = centre + GetNormal(out), b = centre - GetNormal(out);
    // Taking the strip's own corners lets cap and strip meet without a seam. Index 0 of a side is
    // its start, 1 its end.
    if (end.hasVertices)
    {
        a = GetPosition(end.sideA[atStart ? 0 : 1]);
        b = GetPosition(end.sideB[atStart ? 0 : 1]);
    }
    const size_t first = m_Mesh.vertices.size();
    UIRVertex* vertex = AddVertices(5);
    for (const Vector2f position : {centre, a, a + out, b + out, b})
        SetVertex(vertex++, position, end.color, (position - centre) / halfWidth);
    AddFan(first, 5);
}
