/*
 * Records a path as a list of commands and holds the helpers that put vertices and triangles into
 * the painter's mesh. BeginPath has to come first; the drawing methods then append segments that
 * go on from m_CurrentPoint. BeginSegment and EndSubPath put marks for caps and joins between
 * them, steered by m_SubPathEnded, and ClosePath ties the last segment to the first. Joins refer
 * to segments by index, so whatever inserts or removes commands has to keep those indices right.
 */
#include "Modules/UIToolkit/Painter/UIPainter2D.h"

#include "Modules/UIToolkit/Painter/ArcGeometry.h"
#include "Runtime/Logging/LogEntry.h"

static constexpr float kSmallestRadius = 0.001F;

UIPainter2D::UIPainter2D()
{
    m_Commands.reserve(128);
    m_FillSegments.reserve(128);
}

void UIPainter2D::Reset()
{
    BeginPath();
    // Has to follow BeginPath, which sets it.
    m_InPath = false;
    lineWidth = 1.0F;
    m_StrokeColor = fillColor = ColorRGBAf(0.0F, 0.0F, 0.0F, 1.0F);
    lineJoin = kMiterJoin;
    lineCap = kButtCap;
    m_MiterLimit = 10.0F;
}

void UIPainter2D::SetStrokeColor(const ColorRGBAf& color)
{
    m_StrokeColor = color;
    m_HasStrokeGradient = false;
}

void UIPainter2D::SetStrokeGradient(const Gradient* gradient)
{
    if (gradient)
        m_StrokeGradient = *gradient;
    // Null only clears the flag: GetStrokeGradient still returns the last gradient.
    m_HasStrokeGradient = gradient != nullptr;
}

// --- Path ---

bool UIPainter2D::CanAdd(const char* command, std::initializer_list<float> numbers) const
{
    // Checked before the path, so numbers that aren't finite are dropped without a message.
    if (!std::ranges::all_of(numbers, [](float number) { return std::isfinite(number); }))
        return false;
    if (!m_InPath)
        LogError("Calling %s() before BeginPath()", command);
    return m_InPath;
}

/// Called before a segment is appended.
void UIPainter2D::BeginSegment(bool addBeginCap)
{
    // A new sub-path gets a cap, a running one a join. If the last command is still a mark,
    // because the line after it was too short to be added, that mark serves the next segment and
    // no second one is needed.
    if (m_SubPathEnded)
    {
        if (addBeginCap && (m_Commands.empty() || m_Commands.back().type != PathCommand::kBeginCap))
            m_Commands.emplace_back(PathCommand::kBeginCap);
        m_SubPathEnded = false;
    }
    else if (!m_Commands.empty() && m_Commands.back().IsSegment())
    {
        // The join itself takes the index size(), so its segment gets the one after it.
        const auto next = int32_t(m_Commands.size()) + 1;
        m_Commands.emplace_back(PathCommand::kJoin).nextSegment = next;
    }
}

/// Removes the joins and the cap that wait for a segment, if none follows.
void UIPainter2D::RemoveOpenEnd()
{
    while (!m_Commands.empty() && m_Commands.back().type == PathCommand::kJoin)
        m_Commands.pop_back();
    if (!m_Commands.empty() && m_Commands.back().type == PathCommand::kBeginCap)
        m_Commands.pop_back();
}

void UIPainter2D::EndSubPath(bool addEndCap)
{
    if (m_SubPathEnded)
        return;
    m_SubPathEnded = true;
    RemoveOpenEnd();
    if (!addEndCap || m_Commands.empty() || !m_Commands.back().IsSegment())
        return;
    // An arc whose ends meet has no open end, so it gets no cap here, just as Arc asks for none at
    // its start.
    if (m_Commands.back().type == PathCommand::kArc)
    {
        const ArcPoints points = ComputeArcEndPoints(m_Commands.back());
        if (points.start == points.end)
            return;
    }
    m_Commands.emplace_back(PathCommand::kEndCap);
}

void UIPainter2D::BeginPath()
{
    m_Commands.clear();
    m_SubPathEnded = true;
    m_SubPathClosed = false;
    m_InPath = true;
    m_HasCurrentPoint = false;
    m_CurrentPoint = Vector2f::kZero;
    m_SubPathFirstIndex = 0;
}

void UIPainter2D::MoveTo(Vector2f point)
{
    if (!CanAdd("MoveTo", {point.x, point.y}))
        return;
    // Comes before the new mark, as the cap has to lie right behind the segment it belongs to.
    EndSubPath(true);
    if (m_Commands.empty() || m_Commands.back().type != PathCommand::kMoveTo)
        m_Commands.emplace_back(PathCommand::kMoveTo);
    m_CurrentPoint = point;
    m_HasCurrentPoint = true;
    m_SubPathFirstIndex = m_Commands.size();
    m_SubPathClosed = false;
}

void UIPainter2D::LineTo(Vector2f point)
{
    if (!CanAdd("LineTo", {point.x, point.y}))
        return;
    if (m_HasCurrentPoint)
    {
        // Called even if the line turns out to be too short. The mark then waits for the next
        // segment, or RemoveOpenEnd takes it away.
        BeginSegment(true);
        if (!AreSamePoint(point, m_CurrentPoint))
        {
            PathCommand& line = m_Commands.emplace_back(PathCommand::kLineTo); // in its place: a copy would cost more
            line.p0 = line.start = m_CurrentPoint;
            line.p1 = point;
        }
    }
    m_CurrentPoint = point;
    m_HasCurrentPoint = true;
}

void UIPainter2D::Arc(Vector2f centre, float radius, float startAngle, float endAngle, int32_t direction)
{
    if (!CanAdd("Arc", {centre.x, centre.y, radius, startAngle, endAngle}))
        return;
    if (!(radius > kSmallestRadius && std::abs(startAngle - endAngle) > 1e-6F))
        return;
    PathCommand arc{.type = PathCommand::kArc,
                    .p0 = centre,
                    .p1 = Vector2f(startAngle, endAngle),
                    .p2 = Vector2f(radius, direction == 1 ? 1.0F : 0.0F),
                    .start = m_CurrentPoint};
    const ArcPoints points = ComputeArcEndPoints(arc);
    // Without a current point the sub-path begins on the arc, and ClosePath has to lead back
    // there. Otherwise a line connects the two.
    if (!m_HasCurrentPoint)
        arc.start = points.start;
    else if (m_CurrentPoint != points.start)
        LineTo(points.start);
    BeginSegment(points.start != points.end);
    m_Commands.push_back(arc);
    m_CurrentPoint = points.end;
    m_HasCurrentPoint = true;
}

void UIPainter2D::ArcTo(Vector2f corner, Vector2f target, float radius)
{
    if (!CanAdd("ArcTo", {corner.x, corner.y, target.x, target.y, radius}))
        return;
    if (!m_HasCurrentPoint)
        m_CurrentPoint = corner;
    m_HasCurrentPoint = true;
    const Vector2f start = m_CurrentPoint;
    if (start == corner && start == target)
        return;
    // The cross product is near zero if the three points lie on one line: (0, 0), (10, 0), (20, 0)
    // give 0, so there is no corner to round and a line to the target is enough.
    if (start == corner || corner == target || std::abs(Cross(corner - start, target - corner)) <= 0.001F)
    {
        LineTo(target);
        return;
    }
    if (radius <= kSmallestRadius) // a sharp corner
    {
        LineTo(corner);
        return;
    }
    const PathCommand arcTo{.type = PathCommand::kArcTo,
                            .p0 = start,
                            .p1 = corner,
                            .p2 = target,
                            .p3 = Vector2f(radius, 0.0F),
                            .start = start};
    // `second` begins as the target, for the case that no tangents are found. With a start of (0,
    // 0), a corner of (10, 0), a target of (10, 10) and a radius of 2, a line goes to (8, 0) and
    // the path continues from (10, 2). The current point is set after LineTo, which changes it as
    // well.
    ArcToTangents tangents{.second = target};
    if (ComputeArcToTangents(arcTo, tangents) && !AreSamePoint(start, tangents.first))
        LineTo(tangents.first);
    m_CurrentPoint = tangents.second;
    BeginSegment(true);
    m_Commands.push_back(arcTo);
}

void UIPainter2D::BezierCurveTo(Vector2f control1, Vector2f control2, Vector2f point)
{
    if (!CanAdd("BezierTo", {control1.x, control1.y, control2.x, control2.y, point.x, point.y}))
        return;
    if (!m_HasCurrentPoint)
        m_CurrentPoint = control1;
    m_HasCurrentPoint = true;
    if (m_CurrentPoint != control1 || control1 != control2 || control2 != point)
        AddCurve(control1, control2, point);
}

void UIPainter2D::QuadraticCurveTo(Vector2f control, Vector2f point)
{
    if (!CanAdd("QuadraticCurveTo", {control.x, control.y, point.x, point.y}))
        return;
    if (!m_HasCurrentPoint)
        m_CurrentPoint = control;
    m_HasCurrentPoint = true;
    // A cubic curve is the same as a quadratic one if its controls lie two thirds of the way from
    // either end to the control. From (0, 0) over (30, 60) to (60, 0) they are (20, 40) and (40,
    // 40).
    constexpr float kTwoThirds = 0.6666667F;
    if (m_CurrentPoint != control || control != point)
        AddCurve(Lerp(m_CurrentPoint, control, kTwoThirds), Lerp(point, control, kTwoThirds), point);
}

void UIPainter2D::AddCurve(Vector2f control1, Vector2f control2, Vector2f point)
{
    BeginSegment(true);
    const Vector2f origin = Min(Min(m_CurrentPoint, control1), Min(control2, point));
    // Only p0 to p3 count from the origin. `start` stays a point of the path, as ClosePath draws
    // its line to it.
    m_Commands.emplace_back(PathCommand::kBezierCurveTo, m_CurrentPoint - origin, control1 - origin, control2 - origin,
                            point - origin, m_CurrentPoint, origin);
    m_CurrentPoint = point;
}

void UIPainter2D::ClosePath()
{
    if (m_SubPathClosed)
        return;
    m_SubPathClosed = true;
    size_t first = m_SubPathFirstIndex;
    while (first < m_Commands.size() && !m_Commands[first].IsSegment())
        ++first;
    const bool hasSegment = first < m_Commands.size();
    if (hasSegment)
        LineTo(m_Commands[first].start);
    // Adds no end cap, and removes the join that LineTo leaves behind if the path was already back
    // at its start.
    EndSubPath(false);
    if (!hasSegment)
        return;
    if (first > 0 && m_Commands[first - 1].type == PathCommand::kBeginCap)
    {
        --first;
        // A closed outline has no beginning to cap. All commands behind the cap move down by one,
        // so their joins have to follow: with the cap at 1, a join that led to 4 now leads to 3.
        // Joins before it lead to earlier segments and stay.
        m_Commands.erase(m_Commands.begin() + first);
        for (size_t i = first; i < m_Commands.size(); ++i)
            if (m_Commands[i].type == PathCommand::kJoin)
                --m_Commands[i].nextSegment;
    }
    // Leads backwards, by which Stroke tells it from a join between neighbours.
    m_Commands.emplace_back(PathCommand::kJoin).nextSegment = int32_t(first);
}

// --- Meshes ---

Vector2f UIPainter2D::GetPosition(int32_t vertex) const
{
    const Vector3f& position = m_Mesh.vertices[vertex].position;
    return Vector2f(position.x, position.y);
}

void UIPainter2D::WriteVertex(Vector2f position, ColorRGBA32 tint, Vector2f outerArc, Vector2f innerArc)
{
    SetVertex(AddVertices(1), position, tint, outerArc, innerArc);
}

/// Triangles that indices don't reach are left out.
void UIPainter2D::WriteTriangle(size_t a, size_t b, size_t c)
{
    if (std::max({a, b, c}) < MeshBuildBuffer::kMaxVertexCount)
        m_Mesh.WriteTriangle(a, b, c);
}

void UIPainter2D::AddTriangle(size_t a, size_t b, size_t c)
{
    const Vector2f origin = GetPosition(int32_t(a));
    // A negative cross product means that the corners go round the other way, and swapping two of
    // them turns the triangle. (0, 0), (1, 0), (0, 1) gives 1 and is kept.
    if (Cross(GetPosition(int32_t(b)) - origin, GetPosition(int32_t(c)) - origin) >= 0.0F)
        WriteTriangle(a, b, c);
    else
        WriteTriangle(a, c, b);
}

void UIPainter2D::AddFan(size_t first, int cornerCount)
{
    // Corners past the limit are left out. A fan of 5 from vertex 10 gives the triangles 10 11 12,
    // 10 12 13 and 10 13 14, each turned if needed.
    const size_t end = std::min(first + cornerCount, MeshBuildBuffer::kMaxVertexCount);
    const Vector2f origin = GetPosition(int32_t(first));
    Vector2f side = GetPosition(int32_t(first + 1)) - origin;
    for (size_t i = first + 2; i < end; ++i)
    {
        const Vector2f nextSide = GetPosition(int32_t(i)) - origin;
        const bool isTurned = !(Cross(side, nextSide) >= 0.0F);
        m_Mesh.WriteTriangle(first, isTurned ? i : i - 1, isTurned ? i - 1 : i);
        side = nextSide;
    }
}

MeshWriteData UIPainter2D::GetMesh()
{
    // Vertices may have been added past the limit. They can be cut off because the triangles that
    // would need them were never written.
    if (IsFull())
        m_Mesh.vertices.resize(MeshBuildBuffer::kMaxVertexCount);
    return m_Mesh.GetResult();
}
