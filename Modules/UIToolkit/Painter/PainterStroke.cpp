// Each segment of a path gets a strip of its own. What lies between them is in PainterJoins.cpp.

#include "Modules/UIToolkit/Painter/ArcGeometry.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"

// Works in passes: the curves are prepared first, then the length is summed over their pieces, and
// only then is each segment's strip written. The order matters, since ComputePathLength reads
// m_StrokePieces, which has to belong to this path by then. Caps and joins are written as soon as
// the ends they need are known.
MeshWriteData UIPainter2D::Stroke()
{
    if (!m_InPath)
    {
        LogError("Calling Stroke() before BeginPath()");
        return {};
    }
    m_Mesh.Clear();
    // Puts the cap behind the last segment, as no MoveTo has done it. A second Stroke of the same
    // path finds the sub-path ended and adds no other cap.
    EndSubPath(true);
    // The comparison is negated so that a width that isn't a number is turned away too.
    if (!(lineWidth >= 1e-30F && std::isfinite(lineWidth)) || m_StrokeColor.a < 1e-30F)
        return {};

    m_StrokeTint = ColorRGBA32(m_StrokeColor);
    size_t curveCount = 0;
    for (const PathCommand& command : m_Commands)
        if (command.type == PathCommand::kBezierCurveTo)
            PrepareBezier(command, curveCount++);
    StrokeProgress progress{.total = m_HasStrokeGradient ? ComputePathLength() : 0.0F};

    const size_t count = m_Commands.size();
    // Entries hold nothing useful until their segment has been stroked. That is why the joins
    // below first check that the command they refer to is a segment.
    m_SegmentEnds.resize_uninitialized(count);
    size_t curve = 0;
    for (size_t i = 0; i < count && !IsFull(); ++i)
    {
        const PathCommand& command = m_Commands[i];
        StrokeSegmentEnds& ends = m_SegmentEnds[i];
        if (!command.IsSegment())
            continue;
        if (command.type == PathCommand::kLineTo)
            StrokeLine(command, progress, ends);
        else if (command.type == PathCommand::kArc)
            StrokeArc(command, progress, ends);
        else if (command.type == PathCommand::kArcTo)
            StrokeArcTo(command, progress, ends);
        else
            StrokeBezier(command, curve++, i, progress, ends);

        if (i > 0 && m_Commands[i - 1].type == PathCommand::kBeginCap)
            RoundCap(ends.startEnd, true);
        // A join between neighbours leads to the segment right behind it. One that closes a
        // sub-path leads backwards, so it fails this comparison and isn't taken for a link to
        // whatever comes next.
        if (i > 1 && m_Commands[i - 1].type == PathCommand::kJoin && m_Commands[i - 1].nextSegment == int32_t(i) &&
            m_Commands[i - 2].IsSegment())
            Join(m_SegmentEnds[i - 2].endEnd, ends.startEnd);
        if (i + 1 == count)
            break;
        const PathCommand& next = m_Commands[i + 1];
        if (next.type == PathCommand::kEndCap)
            RoundCap(ends.endEnd, false);
        if (next.type == PathCommand::kJoin && size_t(next.nextSegment) < i && m_Commands[next.nextSegment].IsSegment())
            Join(ends.endEnd, m_SegmentEnds[next.nextSegment].startEnd);
    }
    return GetMesh();
}

// --- Gradients ---

ColorRGBA32 UIPainter2D::EvaluateStrokeColor(float position) const
{
    if (!m_HasStrokeGradient)
        return m_StrokeTint;
    const ColorRGBA32 color(m_StrokeGradient.Evaluate(std::clamp(position, 0.0F, 1.0F)));
    // In this colour space the gradient yields linear values, while vertices get gamma ones. Alpha
    // is no colour and stays as it is.
    if (m_StrokeGradient.GetColorSpace() != 1)
        return color;
    const ColorRGBAf linear(color);
    return ColorRGBA32(
        ColorRGBAf(LinearToGammaSpace(linear.r), LinearToGammaSpace(linear.g), LinearToGammaSpace(linear.b), linear.a));
}

/// The first one after a position; 1 if there is none.
float UIPainter2D::GetNextGradientKey(float position) const
{
    // Keys within kSameTime of the position are passed over, or a caller that stands on a key
    // would never get past it. From 0.5, with keys at 0.5, 0.5005 and 0.8, the result is 0.8.
    float next = 1.0F;
    for (int i = 0; i < m_StrokeGradient.GetColorKeyCount(); ++i)
        if (const float time = m_StrokeGradient.GetColorKey(i).time; time > position + kSameTime)
            next = std::min(next, time);
    for (int i = 0; i < m_StrokeGradient.GetAlphaKeyCount(); ++i)
        if (const float time = m_StrokeGradient.GetAlphaKey(i).time; time > position + kSameTime)
            next = std::min(next, time);
    return next;
}

static float ComputeArcLength(const PathCommand& arc)
{
    // Radius times the angle in radians: a radius of 10 and a sweep of 1.5 give 15.
    return arc.p2.x * ArcSweep(arc).sweep;
}

// Sums up all sub-paths, so a gradient runs on from one to the next, and gaps made by MoveTo count
// nothing. The lengths have to agree with those that the segments add to StrokeProgress::distance,
// or the gradient would end too early or too late.
float UIPainter2D::ComputePathLength() const
{
    float length = 0.0F;
    size_t curve = 0;
    for (const PathCommand& command : m_Commands)
    {
        PathCommand arc;
        if (command.type == PathCommand::kLineTo)
            length += Magnitude(command.p1 - command.p0);
        else if (command.type == PathCommand::kArc)
            length += ComputeArcLength(command);
        else if (command.type == PathCommand::kArcTo && ConvertArcToToArc(command, arc))
            length += ComputeArcLength(arc);
        else if (command.type == PathCommand::kBezierCurveTo)
            for (const BezierPiece& piece : m_StrokePieces[curve++])
                length += piece.GetLength();
    }
    return length;
}

// --- Lines ---

void UIPainter2D::StrokeLine(const PathCommand& line, StrokeProgress& progress, StrokeSegmentEnds& ends)
{
    // Without a gradient the positions run from 0 to 1, which makes the loop below write one
    // section at the start, and the last one follows behind it.
    const auto first = int32_t(m_Mesh.vertices.size());
    const float length = Magnitude(line.p1 - line.p0);
    const float from = m_HasStrokeGradient ? progress.GetPosition() : 0.0F;
    const float to = m_HasStrokeGradient ? progress.GetPosition(progress.distance + length) : 1.0F;
    progress.distance += length;

    // LineTo adds no line between points that are the same, so this doesn't divide by zero.
    const Vector2f tangent = (line.p1 - line.p0) / length;

    // A section at each of the gradient's keys, and some between them.
    int section = 0;
    float position = from;
    do
    {
        const float part = to > from ? (position - from) / (to - from) : 0.0F;
        WriteLineSection(Lerp(line.p0, line.p1, part), tangent, section++, EvaluateStrokeColor(position));
        // Goes on by an eighth of the line's range or to the next key, whichever is nearer. From
        // 0.2 to 0.6 with a key at 0.33, sections lie at 0.2, 0.25, 0.3, 0.33, 0.38 and so on up
        // to 0.58, and the last one at 0.6.
        position = m_HasStrokeGradient ? std::min(position + (to - from) * 0.125F, GetNextGradientKey(position)) : to;
    } while (section < kMaxGradientSteps && position < to - kSameTime);
    WriteLineSection(line.p1, tangent, section, EvaluateStrokeColor(to));

    const auto end = int32_t(m_Mesh.vertices.size());
    // Each section has three vertices: the centre, then centre + side, then centre - side. The
    // start therefore counts up from the first section and the end counts back from the last, and
    // both hold for any number of sections between them.
    ends.startEnd = {.from = line.p0,
                     .to = line.p1,
                     .sideA = {first + 2, first + 5, first},
                     .sideB = {first + 1, first + 4, first},
                     .hasVertices = true,
                     .isStroked = true,
                     .tangent = tangent,
                     .color = EvaluateStrokeColor(from)};
    ends.endEnd = {.from = line.p0,
                   .to = line.p1,
                   .sideA = {end - 4, end - 1, end - 6},
                   .sideB = {end - 5, end - 2, end - 3},
                   .hasVertices = true,
                   .isStroked = true,
                   .tangent = tangent,
                   .color = EvaluateStrokeColor(to)};
}

/// The centre, and a vertex on either side.
void UIPainter2D::WriteLineSection(Vector2f centre, Vector2f tangent, int section, ColorRGBA32 color)
{
    const Vector2f side = GetNormal(tangent) * (lineWidth * 0.5F + kEdgeMargin);
    // Both arcs count from one side: the outer one ends 2 before the other, the inner one 2 after the first.
    const float outer = (lineWidth + 2.0F * kEdgeMargin) / (lineWidth + kEdgeMargin);
    // Each value reaches 1 at one edge of the line. If the width were 4 and the margin 2, the
    // strip would be 8 wide: outer is 8 / 6 and comes to 1 after 6, inner is 8 / 2 and comes to 1
    // after 2.
    const float inner = (lineWidth + 2.0F * kEdgeMargin) / kEdgeMargin;
    UIRVertex* const vertices = AddVertices(3);
    SetVertex(vertices, centre, color, Vector2f(0.0F, outer * 0.5F), Vector2f(0.0F, inner * 0.5F));
    SetVertex(vertices + 1, centre + side, color, Vector2f::kZero, Vector2f::kZero);
    SetVertex(vertices + 2, centre - side, color, Vector2f(0.0F, outer), Vector2f(0.0F, inner));

    const size_t end = m_Mesh.vertices.size();
    // The first section has nothing to connect to, and beyond the limit the indices would no
    // longer fit.
    if (section == 0 || end > MeshBuildBuffer::kMaxVertexCount)
        return;
    uint16_t* index = m_Mesh.AddIndices(12);
    // Corners count back from the end: 1 to 3 are this section, 4 to 6 the one before. Two
    // triangles lie on either side of the centre line.
    for (const int corner : {3, 6, 1, 1, 6, 4, 3, 5, 6, 3, 2, 5})
        *index++ = uint16_t(end - corner);
}

// --- Arcs ---

void UIPainter2D::StrokeArc(const PathCommand& arc, StrokeProgress& progress, StrokeSegmentEnds& ends)
{
    constexpr float kLongestStep = 0.5235988F;
    const size_t first = m_Mesh.vertices.size();
    const ArcPoints points = ComputeArcEndPoints(arc);
    const Vector2f centre = arc.p0;
    const float radius = arc.p2.x;
    const float turn = arc.p2.y == 1.0F ? -1.0F : 1.0F;
    const float sweep = ArcSweep(arc).sweep;
    // A short arc is halved, so that it still bends.
    const float step = sweep > kLongestStep ? kLongestStep : sweep * 0.5F;
    const Vector2f start = Normalize(points.start - centre);
    const Vector2f end = Normalize(points.end - centre);
    const ColorRGBA32 startColor = EvaluateStrokeColor(progress.GetPosition());
    ColorRGBA32 color = startColor;

    if (step > 0.001F)
    {
        // Rounds up. A sweep of 2 gives 3.82 steps and so 4, with rays at 0, 0.52, 1.05, 1.57 and
        // 2: the last step is shorter.
        const int count = int(sweep / step + 0.99999994F);
        const float halfWidth = lineWidth * 0.5F;
        // The middle of a step of 30 degrees lies at cos(15°) = 0.966 of its ends' distance. The
        // tenth added to the radius makes up for that, as 1.1 * 0.966 is about 1.06.
        const float outerRadius = radius * 1.1F + halfWidth + kEdgeMargin; // the steps are straight
        // A line that reaches over the centre leaves no hole there.
        const bool hasHole = radius > halfWidth;
        const float innerRadius = hasHole ? std::max(radius - halfWidth - kEdgeMargin, 0.0F) : 0.0F;
        Vector2f previous = start;
        for (int i = 0; i <= count; ++i)
        {
            // The last ray is the exact end, whatever the steps have added up to.
            const Vector2f ray = i == count ? end : Rotate(start, turn * step * float(i));
            if (m_HasStrokeGradient && i > 0)
            {
                progress.distance += radius * GetAngleBetween(previous, ray);
                color = EvaluateStrokeColor(progress.GetPosition());
            }
            previous = ray;
            // The outer vertex comes first, so even offsets from `first` are outside and odd ones
            // inside. Without a hole there is no inner arc, as radius - halfWidth would be zero or
            // negative.
            for (const float distance : {outerRadius, innerRadius})
                WriteVertex(centre + ray * distance, color, ray * (distance / (radius + halfWidth)),
                            hasHole ? ray * (distance / (radius - halfWidth)) : UIRVertex::kNoArc);
        }
        for (size_t i = first; i < first + 2 * count; i += 2)
        {
            // An arc can turn either way, so AddTriangle has to find the order of the corners.
            AddTriangle(i, i + 1, i + 2);
            AddTriangle(i + 2, i + 1, i + 3);
        }
    }
    // hasVertices stays false, so joins mustn't use the sides of an arc.
    ends.startEnd = {.from = points.start,
                     .to = points.end,
                     .isStroked = true,
                     .tangent = GetNormal(start) * turn,
                     .color = startColor};
    ends.endEnd = {
        .from = points.start, .to = points.end, .isStroked = true, .tangent = GetNormal(end) * turn, .color = color};
}

void UIPainter2D::StrokeArcTo(const PathCommand& arcTo, StrokeProgress& progress, StrokeSegmentEnds& ends)
{
    PathCommand arc;
    // Without an arc the entry still has to be cleared, as m_SegmentEnds is uninitialized and a
    // join would read it.
    if (ConvertArcToToArc(arcTo, arc))
        StrokeArc(arc, progress, ends);
    else
        ends = {};
}
