// Each segment of a path gets a strip of its own. What lies between them is in PainterJoins.cpp.

#include "Modules/UIToolkit/Painter/ArcGeometry.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/Float4.h"

static constexpr int kMaxGradientSteps = 16; // of a line or a curve's piece
static constexpr float kSameTime = 0.001F;

MeshWriteData UIPainter2D::Stroke()
{
    if (!m_InPath)
    {
        LogError("Calling Stroke() before BeginPath()");
        return {};
    }
    m_Mesh.Clear();
    EndSubPath(true);
    if (!(lineWidth >= 1e-30F && std::isfinite(lineWidth)) || m_StrokeColor.a < 1e-30F)
        return {};

    size_t curveCount = 0;
    for (const PathCommand& command : m_Commands)
        if (command.type == PathCommand::kBezierCurveTo)
            PrepareBezier(command, curveCount++);
    StrokeProgress progress{.total = m_HasStrokeGradient ? ComputePathLength() : 0.0F};

    const size_t count = m_Commands.size();
    size_t curve = 0;
    for (size_t i = 0; i < count && !IsFull(); ++i)
    {
        PathCommand& command = m_Commands[i];
        if (!command.IsSegment())
            continue;
        if (command.type == PathCommand::kLineTo)
            StrokeLine(command, progress);
        else if (command.type == PathCommand::kArc)
            StrokeArc(command, progress);
        else if (command.type == PathCommand::kArcTo)
            StrokeArcTo(command, progress);
        else
            StrokeBezier(command, curve++, i, progress);

        if (i > 0 && m_Commands[i - 1].type == PathCommand::kBeginCap)
            RoundCap(command.startEnd, true);
        if (i > 1 && m_Commands[i - 1].type == PathCommand::kJoin && m_Commands[i - 1].nextSegment == int32_t(i) &&
            m_Commands[i - 2].IsSegment())
            Join(m_Commands[i - 2].endEnd, command.startEnd);
        if (i + 1 == count)
            break;
        const PathCommand& next = m_Commands[i + 1];
        if (next.type == PathCommand::kEndCap)
            RoundCap(command.endEnd, false);
        if (next.type == PathCommand::kJoin && size_t(next.nextSegment) < i && m_Commands[next.nextSegment].IsSegment())
            Join(command.endEnd, m_Commands[next.nextSegment].startEnd);
    }
    return GetMesh();
}

// ---- Gradients

ColorRGBA32 UIPainter2D::EvaluateStrokeColor(float position) const
{
    if (!m_HasStrokeGradient)
        return ColorRGBA32(m_StrokeColor);
    const ColorRGBA32 color(m_StrokeGradient.Evaluate(std::clamp(position, 0.0F, 1.0F)));
    if (m_StrokeGradient.GetColorSpace() != 1)
        return color;
    const ColorRGBAf linear(color);
    return ColorRGBA32(
        ColorRGBAf(LinearToGammaSpace(linear.r), LinearToGammaSpace(linear.g), LinearToGammaSpace(linear.b), linear.a));
}

/// The first one after a position; 1 if there is none.
float UIPainter2D::GetNextGradientKey(float position) const
{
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
    return arc.p2.x * ArcSweep(arc).sweep;
}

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

// ---- Lines

void UIPainter2D::StrokeLine(PathCommand& line, StrokeProgress& progress)
{
    const auto first = int32_t(m_Mesh.vertices.size());
    const float length = Magnitude(line.p1 - line.p0);
    const float from = m_HasStrokeGradient ? progress.GetPosition() : 0.0F;
    const float to = m_HasStrokeGradient ? progress.GetPosition(progress.distance + length) : 1.0F;
    progress.distance += length;

    // A section at each of the gradient's keys, and some between them.
    int section = 0;
    float position = from;
    do
    {
        WriteLineSection(line, section++, EvaluateStrokeColor(position),
                         to > from ? (position - from) / (to - from) : 0);
        position = m_HasStrokeGradient ? std::min(position + (to - from) * 0.125F, GetNextGradientKey(position)) : to;
    } while (section < kMaxGradientSteps && position < to - kSameTime);
    WriteLineSection(line, section, EvaluateStrokeColor(to), 1.0F);

    const auto end = int32_t(m_Mesh.vertices.size());
    const Vector2f tangent = (line.p1 - line.p0) / length;
    line.startEnd = {.from = line.p0,
                     .to = line.p1,
                     .sideA = {first + 2, first + 5, first},
                     .sideB = {first + 1, first + 4, first},
                     .hasVertices = true,
                     .isStroked = true,
                     .tangent = tangent,
                     .color = EvaluateStrokeColor(from)};
    line.endEnd = {.from = line.p0,
                   .to = line.p1,
                   .sideA = {end - 4, end - 1, end - 6},
                   .sideB = {end - 5, end - 2, end - 3},
                   .hasVertices = true,
                   .isStroked = true,
                   .tangent = tangent,
                   .color = EvaluateStrokeColor(to)};
}

/// The centre, and a vertex on either side. `position` goes from 0 to 1 on the line.
void UIPainter2D::WriteLineSection(const PathCommand& line, int section, ColorRGBA32 color, float position)
{
    const Vector2f centre = Lerp(line.p0, line.p1, position);
    const Vector2f side = GetNormal(Normalize(line.p1 - line.p0)) * (lineWidth * 0.5F + kEdgeMargin);
    // Both arcs count from one side: the outer one ends 2 before the other, the inner one 2 after the first.
    const float outer = (lineWidth + 2.0F * kEdgeMargin) / (lineWidth + kEdgeMargin);
    const float inner = (lineWidth + 2.0F * kEdgeMargin) / kEdgeMargin;
    WriteVertex(centre, color, Vector2f(0.0F, outer * 0.5F), Vector2f(0.0F, inner * 0.5F));
    WriteVertex(centre + side, color, Vector2f::kZero, Vector2f::kZero);
    WriteVertex(centre - side, color, Vector2f(0.0F, outer), Vector2f(0.0F, inner));
    if (section == 0)
        return;
    const size_t end = m_Mesh.vertices.size();
    WriteTriangle(end - 3, end - 6, end - 1);
    WriteTriangle(end - 1, end - 6, end - 4);
    WriteTriangle(end - 3, end - 5, end - 6);
    WriteTriangle(end - 3, end - 2, end - 5);
}

// ---- Arcs

void UIPainter2D::StrokeArc(PathCommand& arc, StrokeProgress& progress)
{
    constexpr float kLongestStep = 0.5235988F;
    const size_t first = m_Mesh.vertices.size();
    const ArcPoints points = ComputeArcEndPoints(arc);
    const Vector2f centre = arc.p0;
    const float radius = arc.p2.x;
    const float turn = arc.p2.y == 1.0F ? -1.0F : 1.0F;
    const float sweep = ArcSweep(arc).sweep;
    const float step = sweep > kLongestStep ? kLongestStep : sweep * 0.5F;
    const Vector2f start = Normalize(points.start - centre);
    const Vector2f end = Normalize(points.end - centre);
    const ColorRGBA32 startColor = EvaluateStrokeColor(progress.GetPosition());
    ColorRGBA32 color = startColor;

    if (step > 0.001F)
    {
        const int count = int(sweep / step + 0.99999994F);
        const float halfWidth = lineWidth * 0.5F;
        const float outerRadius = radius * 1.1F + halfWidth + kEdgeMargin; // the steps are straight
        // A line that reaches over the centre leaves no hole there.
        const bool hasHole = radius > halfWidth;
        const float innerRadius = hasHole ? std::max(radius - halfWidth - kEdgeMargin, 0.0F) : 0.0F;
        Vector2f previous = start;
        for (int i = 0; i <= count; ++i)
        {
            const Vector2f ray = i == count ? end : Rotate(start, turn * step * float(i));
            if (m_HasStrokeGradient && i > 0)
            {
                progress.distance += radius * GetAngleBetween(previous, ray);
                color = EvaluateStrokeColor(progress.GetPosition());
            }
            previous = ray;
            for (const float distance : {outerRadius, innerRadius})
                WriteVertex(centre + ray * distance, color, ray * (distance / (radius + halfWidth)),
                            hasHole ? ray * (distance / (radius - halfWidth)) : UIRVertex::kNoArc);
        }
        for (size_t i = first; i < first + 2 * count; i += 2)
        {
            AddTriangle(i, i + 1, i + 2);
            AddTriangle(i + 2, i + 1, i + 3);
        }
    }
    arc.startEnd = {.from = points.start,
                    .to = points.end,
                    .isStroked = true,
                    .tangent = GetNormal(start) * turn,
                    .color = startColor};
    arc.endEnd = {
        .from = points.start, .to = points.end, .isStroked = true, .tangent = GetNormal(end) * turn, .color = color};
}

void UIPainter2D::StrokeArcTo(PathCommand& arcTo, StrokeProgress& progress)
{
    PathCommand arc;
    if (!ConvertArcToToArc(arcTo, arc))
        return;
    StrokeArc(arc, progress);
    arcTo.startEnd = arc.startEnd;
    arcTo.endEnd = arc.endEnd;
}

// ---- Curves

void UIPainter2D::PrepareBezier(const PathCommand& curve, size_t ordinal)
{
    if (ordinal == m_StrokePieces.size())
        m_StrokePieces.emplace_back();
    m_StrokePieces[ordinal].clear();
    ComputeBezierPieces(BezierCurve(curve), m_StrokePieces[ordinal]);
}

static Vector2f GetMiddle(const BezierPiece& piece)
{
    const Vector2f middle = (piece.p0 + piece.p1) * 0.5F;
    return piece.isArc ? piece.centre + NormalizeSafe(middle - piece.centre) * piece.radius : middle;
}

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
            const float part = (key - from) / (to - from);
            BezierPiece rest = pieces[i];
            BezierPiece& piece = pieces[i];
            const Vector2f ray = piece.p0 - piece.centre, endRay = piece.p1 - piece.centre;
            const float angle = std::copysign(GetAngleBetween(ray, endRay), Cross(ray, endRay));
            piece.p1 = piece.isArc ? piece.centre + Rotate(ray, angle * part) : Lerp(piece.p0, piece.p1, part);
            piece.t1 = piece.t0 + part * (piece.t1 - piece.t0);
            rest.p0 = piece.p1;
            rest.t0 = piece.t1;
            piece.mid = GetMiddle(piece);
            rest.mid = GetMiddle(rest);
            pieces.insert(pieces.begin() + ++i, rest);
            from = key;
            key = GetNextGradientKey(key);
        }
    }
}

/// Where two lines cross, if both reach there.
static bool IntersectSections(Vector2f a0, Vector2f a1, Vector2f b0, Vector2f b1, Vector2f& point)
{
    const Vector2f a = a1 - a0, b = b1 - b0;
    const float determinant = Cross(a, b);
    if (!(std::abs(determinant) > 1e-6F))
        return false;
    const float onA = Cross(b0 - a0, b) / determinant, onB = Cross(b0 - a0, a) / determinant;
    point = a0 + a * onA;
    return onA >= 0.0F && onA <= 1.0F && onB >= 0.0F && onB <= 1.0F;
}

void UIPainter2D::ComputePieceOffsets(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces, size_t index) const
{
    const float reach = lineWidth * 0.5F + kEdgeMargin;
    const bool hasStartCap = index > 0 && m_Commands[index - 1].type == PathCommand::kBeginCap;
    const bool hasEndCap = index + 1 < m_Commands.size() && m_Commands[index + 1].type == PathCommand::kEndCap;
    Vector2f end = hasStartCap ? PieceEndTangent(pieces.front(), curve, true) : curve.GetTangent(0.0F);
    for (BezierPiece& piece : pieces)
    {
        const Vector2f start = end;
        end =
            hasEndCap && &piece == pieces.end() - 1 ? PieceEndTangent(piece, curve, false) : curve.GetTangent(piece.t1);
        piece.turnsLeft = Cross(start, end) >= 0.0F;
        const float outward = piece.turnsLeft ? -reach : reach;
        piece.outerStart = piece.p0 + GetNormal(start) * outward;
        piece.outerEnd = piece.p1 + GetNormal(end) * outward;
        piece.innerEnd = piece.p1 - GetNormal(end) * outward;
        piece.innerStart = piece.p0 - GetNormal(start) * outward;
        if (!piece.isArc)
            continue;
        Vector2f crossing;
        if (Dot(start, end) < 0.0F)
        {
            piece.p0 = piece.p1 = piece.centre = piece.mid;
            piece.radius = 0.0F;
            piece.collapsed = true;
        }
        else if (IntersectSections(piece.outerStart, piece.innerStart, piece.outerEnd, piece.innerEnd, crossing))
        {
            piece.offsetsCross = true;
            piece.innerEnd = piece.innerStart = crossing;
        }
    }
}

void UIPainter2D::StrokeBezier(PathCommand& command, size_t ordinal, size_t index, StrokeProgress& progress)
{
    const BezierCurve curve(command);
    dynamic_array<BezierPiece>& pieces = m_StrokePieces[ordinal];
    if (m_HasStrokeGradient)
        SplitPiecesAtGradientKeys(pieces, progress);
    ComputePieceOffsets(curve, pieces, index);

    const auto getEnd = [&](const BezierPiece& piece, Vector2f tangent, ColorRGBA32 color)
    {
        return StrokeSegmentEnd{.from = piece.p0 + command.origin,
                                .to = piece.p1 + command.origin,
                                .isStroked = true,
                                .tangent = tangent,
                                .color = color};
    };
    ColorRGBA32 color = EvaluateStrokeColor(progress.GetPosition());
    const BezierPiece& first = pieces.front();
    command.startEnd =
        getEnd(first, first.isArc ? PieceEndTangent(first, curve, true) : curve.GetTangent(first.t0), color);
    for (const BezierPiece& piece : pieces)
    {
        ColorRGBA32 nextColor = color;
        if (m_HasStrokeGradient)
        {
            progress.distance += piece.GetLength();
            nextColor = EvaluateStrokeColor(progress.GetPosition());
        }
        WriteBezierPiece(piece, command.origin, color, nextColor);
        color = nextColor;
    }
    const BezierPiece& last = pieces.back();
    command.endEnd = getEnd(
        last, last.isArc && pieces.size() > 1 ? PieceEndTangent(last, curve, false) : curve.GetTangent(1.0F), color);
}

void UIPainter2D::WriteBezierPiece(const BezierPiece& piece, Vector2f origin, ColorRGBA32 from, ColorRGBA32 to)
{
    const float halfWidth = lineWidth * 0.5F;
    // Of an arc, from its centre; where the inner edge is a point, from there. Lines count across.
    Vector2f startCentre = piece.centre, endCentre = piece.centre;
    float outerRadius = piece.radius + halfWidth, innerRadius = piece.radius - halfWidth;
    if (!piece.isArc)
    {
        startCentre = piece.innerStart;
        endCentre = piece.innerEnd;
        outerRadius = lineWidth + kEdgeMargin;
        innerRadius = kEdgeMargin;
    }
    else if (const float tipRadius = Magnitude(piece.mid - piece.innerEnd);
             piece.offsetsCross && tipRadius <= halfWidth)
    {
        startCentre = endCentre = piece.innerEnd;
        outerRadius = tipRadius + halfWidth;
        innerRadius = 0.0F;
    }
    size_t first = m_Mesh.vertices.size();
    UIRVertex* vertex = AddVertices(4);
    const Float4 radii{outerRadius, outerRadius, innerRadius, innerRadius};
    const auto writeCorner = [&](Vector2f corner, Vector2f centre, ColorRGBA32 color)
    {
        const Vector2f ray = corner - centre;
        const Float4 arcs = Float4{ray.x, ray.y, ray.x, ray.y} / radii; // one division for both
        SetVertex(vertex++, corner + origin, color, Vector2f(arcs[0], arcs[1]),
                  innerRadius > 0.0F ? Vector2f(arcs[2], arcs[3]) : UIRVertex::kNoArc);
    };
    writeCorner(piece.outerStart, startCentre, from);
    writeCorner(piece.outerEnd, endCentre, to);
    writeCorner(piece.innerEnd, endCentre, to);
    writeCorner(piece.innerStart, startCentre, from);
    AddFan(first, 4);

    if (piece.offsetsCross) // the outer edge is round
    {
        const Vector2f tip = piece.innerEnd;
        const float startRadius = Magnitude(piece.p0 - tip) + halfWidth;
        const float endRadius = Magnitude(piece.p1 - tip) + halfWidth;
        float height = std::max(startRadius, endRadius) - Magnitude((piece.outerStart + piece.outerEnd) * 0.5F - tip);
        height = height > 0.001F ? height + kEdgeMargin : std::max(height, 0.0F);
        const Vector2f normal = GetNormal(NormalizeSafe(piece.outerEnd - piece.outerStart));
        const Vector2f out = normal * (piece.turnsLeft ? -height : height);
        first = m_Mesh.vertices.size();
        const auto write = [&](Vector2f position, float radius, ColorRGBA32 color)
        { WriteVertex(position + origin, color, (position - tip) / radius); };
        write(piece.outerStart, startRadius, from);
        write(piece.outerEnd, endRadius, to);
        write(piece.outerEnd + out, endRadius, to);
        write(piece.outerStart + out, startRadius, from);
        AddFan(first, 4);
    }
    if (piece.collapsed) // a dot is all there is
    {
        for (size_t i = 0; i < 4; ++i)
            m_Mesh.vertices[first + i].outerArc = Vector2f(2.0F, 0.0F);
        const float reach = halfWidth + kEdgeMargin;
        first = m_Mesh.vertices.size();
        WriteVertex(piece.mid + origin, to, Vector2f::kZero);
        for (const Vector2f corner :
             {Vector2f(-reach, -reach), Vector2f(reach, -reach), Vector2f(reach, reach), Vector2f(-reach, reach)})
            WriteVertex(piece.mid + origin + corner, to, corner / halfWidth);
        AddFan(first, 5);
        AddTriangle(first, first + 4, first + 1);
    }
}
