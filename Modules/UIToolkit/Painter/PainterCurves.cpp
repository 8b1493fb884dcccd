// A curve is a row of arcs and lines, each of which gets a strip of its own: a quad, a little wider than the line.

#include "Modules/UIToolkit/Painter/ArcGeometry.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"

// Has to run before StrokeBezier gets the same ordinal, which reads the pieces stored here.
// Ordinals must come without gaps, since a call adds at most one row.
void UIPainter2D::PrepareBezier(const PathCommand& curve, size_t ordinal)
{
    if (ordinal == m_StrokePieces.size())
        m_StrokePieces.emplace_back();
    // ComputeBezierPieces appends, so the pieces of an earlier curve would stay in front.
    m_StrokePieces[ordinal].clear();
    ComputeBezierPieces(BezierCurve(curve), m_StrokePieces[ordinal]);
}

// Cosines of the angle between a piece's ends.
static constexpr float kSharpestTurn = -0.5F; // of an arc
// 0.9 is the cosine of about 26 degrees, and the -0.5 for arcs that of 120.
static constexpr float kStraight = 0.9F;      // a line that turns more is what remains of a cusp

static Vector2f GetMiddle(const BezierPiece& piece)
{
    // For an arc, the middle of the chord is pushed out from the centre onto the circle. That is
    // the right side only for less than half a turn.
    const Vector2f middle = (piece.p0 + piece.p1) * 0.5F;
    return piece.IsArc() ? piece.centre + NormalizeSafe(middle - piece.centre) * piece.radius : middle;
}

// Divides pieces where a key of the gradient falls, because a quad only blends between the colours
// at its two ends. `progress` is a copy, so the lengths added here don't move the caller's.
void UIPainter2D::SplitPiecesAtGradientKeys(dynamic_array<BezierPiece>& pieces, StrokeProgress progress) const
{
    for (size_t i = 0; i < pieces.size(); ++i)
    {
        float from = progress.GetPosition();
        progress.distance += pieces[i].GetLength();
        const float to = progress.GetPosition();
        float key = GetNextGradientKey(from);
        for (int split = 0; split < kMaxGradientSteps && key < to - kSameTime; ++split)
        {
            // The share of the piece before the key: with a piece from 0.2 to 0.6 and a key at 0.3
            // it is 0.25.
            const float part = (key - from) / (to - from);
            BezierPiece rest = pieces[i];
            BezierPiece& piece = pieces[i];
            const Vector2f ray = piece.p0 - piece.centre, endRay = piece.p1 - piece.centre;
            // GetAngleBetween has no sign, so the cross product supplies the direction of the
            // turn.
            const float angle = std::copysign(GetAngleBetween(ray, endRay), Cross(ray, endRay));
            piece.p1 = piece.IsArc() ? piece.centre + Rotate(ray, angle * part) : Lerp(piece.p0, piece.p1, part);
            piece.t1 = piece.t0 + part * (piece.t1 - piece.t0);
            rest.p0 = piece.p1;
            rest.t0 = piece.t1;
            piece.mid = GetMiddle(piece);
            rest.mid = GetMiddle(rest);
            // The insertion may move the pieces, so `piece` isn't used after it. The index now
            // points to the rest, which the next key divides in turn; its length is already in
            // `progress`.
            pieces.insert(pieces.begin() + ++i, rest);
            from = key;
            key = GetNextGradientKey(key);
        }
    }
}

/// Four pieces and the corners of their strips.
struct UIPainter2D::PieceOffsets : FourBezierPieces
{
    using FourBezierPieces::FourBezierPieces;

    // In the order of the quad's vertices 0 to 3. The outer side is the one away from the turn.
    Vector2x4 outerStart, outerEnd, innerEnd, innerStart;
    Int4 turnsLeft;
    Int4 collapsed;    ///< turns too much, and is a dot
    Int4 offsetsCross; ///< the inner edge is a point
};

/// `start` and `end` are the pieces' directions there.
void UIPainter2D::ComputePieceOffsets(PieceOffsets& pieces, const Vector2x4& start, const Vector2x4& end) const
{
    const float reach = lineWidth * 0.5F + kEdgeMargin;
    pieces.turnsLeft = Cross(start, end) >= 0.0F;
    // GetNormal points into a left turn, so the outer side needs the negative reach: a piece that
    // starts along (1, 0) and turns towards +y has its outer edge at -y.
    const Float4 outward = pieces.turnsLeft ? Splat(-reach) : Splat(reach);
    const Vector2x4 toStart = GetNormal(start) * outward, toEnd = GetNormal(end) * outward;
    pieces.outerStart = pieces.p0 + toStart;
    pieces.outerEnd = pieces.p1 + toEnd;
    pieces.innerEnd = pieces.p1 - toEnd;
    pieces.innerStart = pieces.p0 - toStart;

    const Int4 isArc = pieces.radius > 0.0F;
    pieces.collapsed = Dot(start, end) < (isArc ? Splat(kSharpestTurn) : Splat(kStraight));
    // Do a strip's two ends cross?
    const Vector2x4 way = pieces.p1 - pieces.p0;
    // The ends cross at p0 + toStart * (onStart / determinant). They do so within the strip if
    // both quotients are from -1 to 1, which is tested without dividing. With reach 5, a quarter
    // arc of radius 3 has a determinant of 25 and an onStart of -15: the crossing is 3 inwards, at
    // the centre.
    const Float4 determinant = Cross(toStart, toEnd), onStart = Cross(way, toEnd), onEnd = Cross(way, toStart);
    pieces.offsetsCross = isArc & ~pieces.collapsed & (Abs(determinant) > 0.25e-6F) &
                          (Abs(onStart) <= Abs(determinant)) & (Abs(onEnd) <= Abs(determinant));
    if (GetSetLanes(pieces.offsetsCross))
    {
        // Computed for all four lanes, even where the determinant is 0; Select then takes it only
        // where the ends do cross.
        const Vector2x4 crossing = pieces.p0 + toStart * (onStart / determinant);
        pieces.innerStart = Select(pieces.offsetsCross, crossing, pieces.innerStart);
        pieces.innerEnd = Select(pieces.offsetsCross, crossing, pieces.innerEnd);
    }
    // With all corners on one point the quad has no area, and the dot from WriteRoundEdge is what
    // shows.
    if (GetSetLanes(pieces.collapsed))
        for (Vector2x4* corner : {&pieces.outerStart, &pieces.outerEnd, &pieces.innerEnd, &pieces.innerStart})
            *corner = Select(pieces.collapsed, pieces.mid, *corner);
}

// Writes the strips of a curve that PrepareBezier has divided, four pieces at a time. `progress`
// moves along with the gradient, and `ends` receives the first and last piece with their
// directions and colours.
void UIPainter2D::StrokeBezier(const PathCommand& command, size_t ordinal, size_t index, StrokeProgress& progress,
                               StrokeSegmentEnds& ends)
{
    const BezierCurve curve(command);
    dynamic_array<BezierPiece>& pieces = m_StrokePieces[ordinal];
    // Has to come before `first` and `last` are taken, as it inserts into the same array.
    if (m_HasStrokeGradient)
        SplitPiecesAtGradientKeys(pieces, progress);
    const BezierPiece& first = pieces.front();
    const BezierPiece& last = pieces.back();
    const bool hasStartCap = index > 0 && m_Commands[index - 1].type == PathCommand::kBeginCap;
    const bool hasEndCap = index + 1 < m_Commands.size() && m_Commands[index + 1].type == PathCommand::kEndCap;
    const Vector2f startTangent = PieceEndTangent(first, curve, true), endTangent = PieceEndTangent(last, curve, false);
    ColorRGBA32 color = EvaluateStrokeColor(progress.GetPosition());
    ends.startEnd = {.from = first.p0 + command.origin,
                     .to = first.p1 + command.origin,
                     .isStroked = true,
                     .tangent = first.IsArc() ? startTangent : curve.GetTangent(0.0F),
                     .color = color};

    // Fills all four lanes, of which the first round uses the last one as the direction before
    // piece 0.
    Vector2x4 end(hasStartCap ? startTangent : curve.GetTangent(0.0F));
    for (size_t i = 0; i < pieces.size(); i += 4)
    {
        const size_t count = std::min(pieces.size() - i, size_t(4));
        // A group that isn't full repeats its last piece: of six pieces, the second round loads 4,
        // 5, 5, 5 and has a count of 2.
        const auto getPiece = [&](size_t k) -> const BezierPiece& { return pieces[i + std::min(k, count - 1)]; };
        PieceOffsets offsets(getPiece(0), getPiece(1), getPiece(2), getPiece(3));
        // Each begins in the direction in which the one before it ends.
        const Vector2x4 previous = end;
        // Taken from the curve and not from the pieces, so that neighbours share one direction and
        // their corners meet.
        end = curve.GetTangents(offsets.t1);
        if (hasEndCap && i + count == pieces.size())
            end.Set(int(count) - 1, endTangent);
        // Takes the last lane of the previous round and the first three of this one, so each start
        // is the end before it.
        const Vector2x4 start(Shuffle<3, 4, 5, 6>(previous.x, end.x), Shuffle<3, 4, 5, 6>(previous.y, end.y));
        ComputePieceOffsets(offsets, start, end);

        const size_t firstVertex = m_Mesh.vertices.size();
        // All corners get one colour here; with a gradient, the loop below replaces it.
        WriteBezierPieces(offsets, count, command.origin, color);
        for (size_t k = 0; k < count && m_HasStrokeGradient; ++k)
        {
            if (!offsets.collapsed[k])
                progress.distance += pieces[i + k].GetLength();
            UIRVertex* const quad = &m_Mesh.vertices[firstVertex + 4 * k];
            // Vertices 0 and 3 are at the start of the piece, 1 and 2 at its end. The end's colour
            // is kept for the start of the next piece.
            quad[0].tint = quad[3].tint = color;
            quad[1].tint = quad[2].tint = color = EvaluateStrokeColor(progress.GetPosition());
        }
        // Follows the colouring, because WriteRoundEdge takes its colours from the quad's
        // vertices.
        if (GetSetLanes(offsets.offsetsCross | offsets.collapsed))
            for (size_t k = 0; k < count; ++k)
                WriteRoundEdge(offsets, int(k), command.origin, firstVertex + 4 * k);
    }
    ends.endEnd = {.from = last.p0 + command.origin,
                   .to = last.p1 + command.origin,
                   .isStroked = true,
                   .tangent = last.IsArc() && pieces.size() > 1 ? endTangent : curve.GetTangent(1.0F),
                   .color = color};
}

/// A quad for each of the first `count`.
void UIPainter2D::WriteBezierPieces(const PieceOffsets& pieces, size_t count, Vector2f origin, ColorRGBA32 color)
{
    const float halfWidth = lineWidth * 0.5F;
    // Of an arc, from its centre; where the inner edge is a point, from there. Lines count across.
    const Int4 isArc = pieces.radius > 0.0F;
    Vector2x4 startCentre = Select(isArc, pieces.centre, pieces.innerStart);
    Vector2x4 endCentre = Select(isArc, pieces.centre, pieces.innerEnd);
    // Distances from the centre at which the line's edges lie. An arc of radius 10 and width 4 has
    // 12 and 8. A line counts from its strip's inner edge: the stroke begins after one margin and
    // ends a line width further on.
    Float4 outerRadius = isArc ? pieces.radius + halfWidth : Splat(lineWidth + kEdgeMargin);
    Float4 innerRadius = isArc ? pieces.radius - halfWidth : Splat(kEdgeMargin);
    if (GetSetLanes(pieces.offsetsCross))
    {
        // Where the crossing is no more than half a width from the middle, the stroke covers it.
        // The shape is then a sector around the crossing, without an inner edge.
        const Float4 tipRadius = Magnitude(pieces.mid - pieces.innerEnd);
        const Int4 isTip = pieces.offsetsCross & (tipRadius <= halfWidth);
        startCentre = Select(isTip, pieces.innerEnd, startCentre);
        endCentre = Select(isTip, pieces.innerEnd, endCentre);
        outerRadius = isTip ? tipRadius + halfWidth : outerRadius;
        innerRadius = isTip ? Splat(0.0F) : innerRadius;
    }
    const Int4 hasHole = innerRadius > 0.0F;
    // Lanes without a hole may divide by 0 here; their result is replaced by kNoArc below.
    const Float4 outerScale = 1.0F / outerRadius, innerScale = 1.0F / innerRadius;

    const size_t first = m_Mesh.vertices.size();
    // Room for four quads even if fewer count, so that the loops can write whole registers; the
    // resize below cuts the rest off.
    UIRVertex* const vertices = AddVertices(16); // the last ones may be too many
    // The colour's four bytes travel through a float register bit by bit and aren't converted.
    const Float4 tint = Splat(__builtin_bit_cast(float, color));
    // Writes the same corner of all four quads. Rays are divided by the radii, so their length is
    // 1 exactly on an edge of the stroke, and interpolation across the quad tells each pixel its
    // side.
    const auto writeCorners = [&](int corner, const Vector2x4& corners, const Vector2x4& centre)
    {
        const Vector2x4 ray = corners - centre, positions = corners + Vector2x4(origin);
        const Vector2x4 outerArcs = ray * outerScale;
        const Vector2x4 innerArcs = Select(hasHole, ray * innerScale, Vector2x4(UIRVertex::kNoArc));
        const auto places = Transpose(positions.x, positions.y, Float4{}, tint);
        const auto arcs = Transpose(outerArcs.x, outerArcs.y, innerArcs.x, innerArcs.y);
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i)
            SetVertex(vertices + 4 * i + corner, places[i], arcs[i]);
    };
    writeCorners(0, pieces.outerStart, startCentre);
    writeCorners(1, pieces.outerEnd, endCentre);
    writeCorners(2, pieces.innerEnd, endCentre);
    writeCorners(3, pieces.innerStart, startCentre);
    m_Mesh.vertices.resize_uninitialized(first + 4 * count);

    // All triangles are turned to the same side. Those that indices don't reach are left out.
    const Vector2x4 diagonal = pieces.innerEnd - pieces.outerStart;
    const Int4 isTurned0 = Cross(pieces.outerEnd - pieces.outerStart, diagonal) < 0.0F;
    const Int4 isTurned1 = Cross(diagonal, pieces.innerStart - pieces.outerStart) < 0.0F;
    constexpr size_t kLimit = MeshBuildBuffer::kMaxVertexCount;
    // The inner minimum gives 0 when the mesh is already past the limit, where the unsigned
    // subtraction would wrap round.
    const size_t reached = std::min(count, (kLimit - std::min(first, kLimit)) / 4);
    uint16_t* index = m_Mesh.AddIndices(6 * reached);
    for (size_t i = 0; i < reached; ++i, index += 6)
    {
        const auto corner = int32_t(first + 4 * i);
        index[0] = index[3] = uint16_t(corner);
        // A true lane is -1, so the two corners swap: 1 and 2 become 2 and 1, and below 2 and 3
        // become 3 and 2. A false lane is 0 and changes nothing.
        index[1] = uint16_t(corner + 1 - isTurned0[i]);
        index[2] = uint16_t(corner + 2 + isTurned0[i]);
        index[4] = uint16_t(corner + 2 - isTurned1[i]);
        index[5] = uint16_t(corner + 3 + isTurned1[i]);
    }
}

/// Writes the triangles that a tight piece needs beside its quad.
void UIPainter2D::WriteRoundEdge(const PieceOffsets& pieces, int piece, Vector2f origin, size_t quad)
{
    const float halfWidth = lineWidth * 0.5F;
    const ColorRGBA32 from = m_Mesh.vertices[quad].tint, to = m_Mesh.vertices[quad + 1].tint;
    const size_t first = m_Mesh.vertices.size();
    if (pieces.offsetsCross[piece])
    {
        const Vector2f tip = pieces.innerEnd.Get(piece);
        const Vector2f start = pieces.outerStart.Get(piece), end = pieces.outerEnd.Get(piece);
        // The ends may be at different distances from the tip, so each has a radius of its own.
        const float startRadius = Magnitude(pieces.p0.Get(piece) - tip) + halfWidth;
        const float endRadius = Magnitude(pieces.p1.Get(piece) - tip) + halfWidth;
        // How far the round edge rises above the quad's straight outer edge. For a quarter turn
        // with radius 5 at both ends, leaving out the margin, that is 5 - 3.54 = 1.46.
        float height = std::max(startRadius, endRadius) - Magnitude((start + end) * 0.5F - tip);
        // Only a real rise gets the margin, and a negative one counts as 0.
        height = height > 0.001F ? height + kEdgeMargin : std::max(height, 0.0F);
        const Vector2f out = GetNormal(NormalizeSafe(end - start)) * (pieces.turnsLeft[piece] ? -height : height);
        // The vector from the tip has the length 1 on the round edge, as in the quad's own
        // vertices.
        const auto write = [&](Vector2f position, float radius, ColorRGBA32 color)
        { WriteVertex(position + origin, color, (position - tip) / radius); };
        // A second quad on top of the outer edge: its first two corners lie on that edge, the
        // others are moved outwards by the height.
        write(start, startRadius, from);
        write(end, endRadius, to);
        write(end + out, endRadius, to);
        write(start + out, startRadius, from);
        AddFan(first, 4);
    }
    else if (pieces.collapsed[piece]) // a dot is all there is
    {
        // The dot is a square around the middle of the piece. Divided by half the width, a
        // corner's vector gives the length 1 on the circle, and the margin leaves room outside it.
        const float reach = halfWidth + kEdgeMargin;
        for (const Vector2f corner :
             {Vector2f(-reach, -reach), Vector2f(reach, -reach), Vector2f(reach, reach), Vector2f(-reach, reach)})
            WriteVertex(pieces.mid.Get(piece) + origin + corner, to, corner / halfWidth);
        AddFan(first, 4);
    }
}
