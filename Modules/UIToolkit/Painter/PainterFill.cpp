// An area is the polygon through the ends of its lines and arcs. The shader makes the arcs round: those that bulge out
// of a triangle get a quad of their own, and those that reach into one are cut out of it.

#include "Modules/UIToolkit/Painter/ArcGeometry.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"
#include "Runtime/Math/Tesselator.h"

// Turns the recorded path commands into filled triangles in the painter's mesh. The commands
// become a flat list of segments, with breaks between subpaths, and from it come the contours for
// the tesselator and a sorted table that leads from a pair of points back to the segments between
// them. Each triangle looks its edges up in that table to learn which lines and arcs shape it. The
// table holds indices into the segment list, so once arcs have been cut, contours and triangles
// must be built again before the mesh is written. The steps share m_FillSegments and m_FillOutline
// and only work in this order.
MeshWriteData UIPainter2D::Fill(int32_t fillRule)
{
    m_Mesh.Clear();
    BuildFillSegments();
    BuildFillContours();
    Tessellate(fillRule);
    if (CutArcsThatMayCross())
    {
        BuildFillContours();
        Tessellate(fillRule);
    }
    GenerateFillMesh();
    return GetMesh();
}

// --- Segments ---

/// Cuts an arc in two.
static std::array<FillSegment, 2> Halve(const FillSegment& arc)
{
    // Pushes the middle of the chord out to the circle. This finds the right side only if the half
    // sweeps less than 180 degrees; at exactly 180, the chord's middle is the centre and has no
    // direction.
    const auto getMiddle = [&](Vector2f from, Vector2f to)
    { return arc.centre + NormalizeSafe((from + to) * 0.5F - arc.centre) * arc.radius; };
    FillSegment first = arc, second = arc;
    first.p1 = second.p0 = arc.mid;
    first.mid = getMiddle(first.p0, first.p1);
    second.mid = getMiddle(second.p0, second.p1);
    return {first, second};
}

/// How far it bulges out.
static float GetHeight(const FillSegment& arc)
{
    return arc.radius - Magnitude((arc.p0 + arc.p1) * 0.5F - arc.centre);
}

/// High arcs would reach over the triangles behind them.
void UIPainter2D::AddFillSegment(const FillSegment& segment)
{
    // Height over chord is tan(sweep / 4) / 2: 45 degrees gives 0.099 and stays whole, 60 degrees
    // gives 0.134 and is halved. One halving is enough for pieces of up to 60 degrees, whose
    // halves come to 0.066.
    constexpr float kHighest = 0.1F;
    if (segment.isArc && GetHeight(segment) >= kHighest * Magnitude(segment.p1 - segment.p0))
        for (const FillSegment& half : Halve(segment))
            m_FillSegments.push_back(half);
    else
        m_FillSegments.push_back(segment);
}

// Splits an arc into equal pieces of at most 60 degrees. A tiny sweep adds nothing.
void UIPainter2D::AddArcFillSegments(const PathCommand& arc)
{
    constexpr float kLongest = 1.0471976F;
    const float sweep = ArcSweep(arc).sweep;
    if (sweep <= 0.001F)
        return;
    // Starting at two gives even a short arc a point between its ends, so that it encloses an area
    // by itself. A full circle goes from 2 to 4 to 8 pieces of 45 degrees.
    int count = 2;
    while (sweep / float(count) > kLongest)
        count *= 2;
    const ArcPoints points = ComputeArcEndPoints(arc);
    // Half a piece, negative when the arc runs the other way. Odd steps of it are the middles of
    // pieces, even ones their ends.
    const float half = (arc.p2.y == 1.0F ? -sweep : sweep) / float(2 * count);
    Vector2f from = points.start;
    for (int i = 1; i <= count; ++i)
    {
        // Each point is rotated from the start, not from the point before, so that rounding errors
        // don't add up. The last piece takes the computed end itself.
        const auto getPoint = [&](int step) { return arc.p0 + Rotate(points.start - arc.p0, half * float(step)); };
        const Vector2f to = i == count ? points.end : getPoint(2 * i);
        AddFillSegment(
            {.p0 = from, .mid = getPoint(2 * i - 1), .p1 = to, .centre = arc.p0, .radius = arc.p2.x, .isArc = true});
        from = to;
    }
}

// The pieces are relative to the curve's origin, which is added to each position but not to the
// radius. Pieces that aren't arcs go in as lines.
void UIPainter2D::AddBezierFillSegments(const PathCommand& curve)
{
    m_FillBezierPieces.clear();
    ComputeBezierPieces(BezierCurve(curve), m_FillBezierPieces);
    for (const BezierPiece& piece : m_FillBezierPieces)
        AddFillSegment({.p0 = piece.p0 + curve.origin,
                        .mid = piece.mid + curve.origin,
                        .p1 = piece.p1 + curve.origin,
                        .centre = piece.centre + curve.origin,
                        .radius = piece.radius,
                        .isArc = piece.IsArc()});
}

// Flattens the commands into segments. An arc-to that can't be converted adds nothing.
void UIPainter2D::BuildFillSegments()
{
    m_FillSegments.clear();
    for (const PathCommand& command : m_Commands)
    {
        PathCommand arc;
        if (command.type == PathCommand::kMoveTo)
        {
            // No break at the front and no two in a row, however many moves follow each other. One
            // may be left at the end.
            if (!m_FillSegments.empty() && !m_FillSegments.back().isBreak)
                m_FillSegments.push_back({.isBreak = true});
        }
        else if (command.type == PathCommand::kLineTo)
            m_FillSegments.push_back({.p0 = command.p0, .mid = (command.p0 + command.p1) * 0.5F, .p1 = command.p1});
        else if (command.type == PathCommand::kArc)
            AddArcFillSegments(command);
        else if (command.type == PathCommand::kArcTo && ConvertArcToToArc(command, arc))
            AddArcFillSegments(arc);
        else if (command.type == PathCommand::kBezierCurveTo)
            AddBezierFillSegments(command);
    }

    // A single arc would give a contour of two points, which has no area. Its middle becomes the
    // third.
    if (m_FillSegments.size() == 1 && m_FillSegments[0].isArc)
    {
        const std::array<FillSegment, 2> halves = Halve(m_FillSegments[0]);
        m_FillSegments.assign(halves.begin(), halves.end());
    }
    // Ends that nearly meet are made equal here, because BuildFillContours compares them exactly
    // and would otherwise add a second point right beside the first.
    for (size_t i = 1; i < m_FillSegments.size(); ++i)
        if (!m_FillSegments[i - 1].isBreak && AreSamePoint(m_FillSegments[i].p0, m_FillSegments[i - 1].p1))
            m_FillSegments[i].p0 = m_FillSegments[i - 1].p1;
}

// --- Triangles ---

static bool IsBefore(const Vector2f& a, const Vector2f& b)
{
    return a.x != b.x ? a.x < b.x : a.y < b.y;
}

/// The index of a place in a sorted list, or -1.
static int32_t FindPoint(const dynamic_array<Vector2f>& points, Vector2f place)
{
    // Those to the left of it may be near enough, too.
    int32_t found = -1;
    // The list is sorted by x first, so the scan can stop once x is too far right. Points within
    // that strip may still be far off in y, which AreSamePoint rules out.
    for (const Vector2f* point = std::lower_bound(points.begin(), points.end(),
                                                  Vector2f(place.x - kSamePoint, place.y - kSamePoint), &IsBefore);
         point != points.end() && point->x <= place.x + kSamePoint; ++point)
    {
        // An exact match wins even if a merely near point came before it.
        if (*point == place)
            return int32_t(point - points.begin());
        if (found < 0 && AreSamePoint(*point, place))
            found = int32_t(point - points.begin());
    }
    return found;
}

// Collects the points of each contour for the tesselator, then the sorted points and edges by
// which triangles find their segments. It may also move the last point of a contour, so it changes
// m_FillSegments.
void UIPainter2D::BuildFillContours()
{
    FillOutline& outline = m_FillOutline;
    outline.points.clear();
    outline.edges.clear();
    outline.contourPoints.clear();
    outline.contours.clear();
    for (size_t first = 0, end; first < m_FillSegments.size(); first = end + 1)
    {
        for (end = first; end < m_FillSegments.size() && !m_FillSegments[end].isBreak; ++end)
            ;
        // A break with no segments before it makes no contour.
        if (end == first)
            continue;
        // The last point may be one of the others, but for rounding errors.
        Vector2f& last = m_FillSegments[end - 1].p1;
        for (size_t i = first; i < end; ++i)
            if (AreSamePoint(m_FillSegments[i].p0, last))
            {
                last = m_FillSegments[i].p0;
                break;
            }
        const size_t firstPoint = outline.contourPoints.size();
        for (size_t i = first; i < end; ++i)
        {
            // A start is added only where it differs from the previous end. The lines A-B, B-C and
            // C-A thus give A, B, C: the final A is left out below, as the tesselator closes
            // contours itself.
            if (i == first || m_FillSegments[i].p0 != m_FillSegments[i - 1].p1)
                outline.contourPoints.push_back(m_FillSegments[i].p0);
            if (i + 1 < end || last != m_FillSegments[first].p0)
                outline.contourPoints.push_back(m_FillSegments[i].p1);
        }
        outline.contours.push_back({firstPoint, outline.contourPoints.size() - firstPoint});
    }

    // A sorted copy without duplicates, so that a place shared by several contours has one index.
    // contourPoints keeps the drawing order.
    outline.points = outline.contourPoints;
    std::sort(outline.points.begin(), outline.points.end(), &IsBefore);
    outline.points.erase(std::unique(outline.points.begin(), outline.points.end()), outline.points.end());
    for (size_t i = 0; i < m_FillSegments.size(); ++i)
    {
        const FillSegment& segment = m_FillSegments[i];
        if (segment.isBreak)
            continue;
        const int32_t from = FindPoint(outline.points, segment.p0), to = FindPoint(outline.points, segment.p1);
        // The smaller index goes first, so that a triangle finds the edge whichever way the
        // segment was drawn. Segments whose ends are the same point have no edge to shape.
        if (from != to)
            outline.edges.push_back({std::min(from, to), std::max(from, to), int32_t(i)});
    }
    // GenerateTriangle searches this with a binary search and expects the segments between the
    // same two points side by side.
    std::sort(outline.edges.begin(), outline.edges.end());
}

/// The least distance of a corner from the line through the others.
static float MinTriangleAltitude(const std::array<Vector2f, 3>& corners)
{
    // Twice the area, which is also a side times the altitude on it. The longest side has the
    // least altitude: sides of 3, 4 and 5 give 12 / 5 = 2.4.
    const float area = std::abs(Cross(corners[1] - corners[0], corners[2] - corners[0]));
    float longest = 0.0F;
    for (int i = 0; i < 3; ++i)
    {
        // Also keeps the division below from having a length of zero.
        if (AreSamePoint(corners[i], corners[(i + 1) % 3]))
            return 0.0F;
        longest = std::max(longest, Magnitude(corners[(i + 1) % 3] - corners[i]));
    }
    return area / longest;
}

// Fills vertices, vertexPoints and triangles from the contours. They are emptied first, so that
// any early return leaves nothing to draw.
void UIPainter2D::Tessellate(int32_t fillRule)
{
    FillOutline& outline = m_FillOutline;
    outline.vertices.clear();
    outline.vertexPoints.clear();
    outline.triangles.clear();
    constexpr float kFarthest = 1e15F; // products that overflow would crash the tesselator
    // Written so that NaN fails the test, too.
    if (!std::ranges::all_of(outline.points, [](const Vector2f& point)
                             { return std::abs(point.x) <= kFarthest && std::abs(point.y) <= kFarthest; }))
        return;

    constexpr int kDimensions = 2, kCorners = 3;
    const Tesselator tesselator = MakeTesselator<kMemDynamicArray>(outline.contourPoints.size());
    for (const FillOutline::Contour& contour : outline.contours)
        tessAddContour(tesselator.get(), kDimensions, &outline.contourPoints[contour.first], sizeof(Vector2f),
                       int(contour.count));
    if (!tessTesselate(tesselator.get(), fillRule == kOddEven ? TESS_WINDING_ODD : TESS_WINDING_NONZERO,
                       TESS_CONSTRAINED_DELAUNAY_TRIANGLES, kCorners, kDimensions, nullptr))
        return;
    const auto* const vertices = reinterpret_cast<const Vector2f*>(tessGetVertices(tesselator.get()));
    // Copied, because the tesselator and its buffers are gone when this returns.
    outline.vertices.assign(vertices, vertices + tessGetVertexCount(tesselator.get()));
    // Vertices that match none of the outline's points get -1. They arise where contours cross,
    // and CutArcsThatMayCross looks for them.
    for (const Vector2f& vertex : outline.vertices)
        outline.vertexPoints.push_back(FindPoint(outline.points, vertex));
    const TESSindex* corner = tessGetElements(tesselator.get());
    for (int left = tessGetElementCount(tesselator.get()); left > 0; --left, corner += kCorners)
        outline.triangles.push_back({corner[0], corner[1], corner[2]});
}

/// Divides an arc until nobody sees the gap between a piece and its arc.
static void AddFlatPieces(const FillSegment& arc, dynamic_array<FillSegment>& pieces, int depth = 0)
{
    constexpr float kFlat = 0.1F;
    constexpr int kMaxDepth = 8; // enough for any screen
    // Each halving makes the height about four times smaller. An arc of 45 degrees with radius 100
    // goes 7.6, 1.9, 0.48, 0.12, 0.03 and ends as 16 pieces. The negated test also stops at once
    // on NaN.
    if (!(GetHeight(arc) > kFlat) || depth == kMaxDepth)
        return pieces.push_back(arc);
    for (const FillSegment& half : Halve(arc))
        AddFlatPieces(half, pieces, depth + 1);
}

/// Cuts arcs where something crosses them. The triangles don't know the arc there any more, so that it would look
/// straight. Returns false when nothing crosses anything.
bool UIPainter2D::CutArcsThatMayCross()
{
    if (!std::ranges::count(m_FillOutline.vertexPoints, -1)) // else the tesselator has added points
        return false;
    dynamic_array<FillSegment> segments(kMemTempAlloc);
    for (const FillSegment& segment : m_FillSegments)
        if (segment.isArc)
            AddFlatPieces(segment, segments);
        else
            segments.push_back(segment);
    // Cutting only ever adds segments, so an equal count means that none was divided. The list is
    // then the same as before, and the edges' indices into it still hold.
    const bool hasCut = segments.size() != m_FillSegments.size();
    m_FillSegments.assign(segments.begin(), segments.end());
    return hasCut;
}

// --- Mesh ---

void UIPainter2D::GenerateFillMesh()
{
    const FillOutline& outline = m_FillOutline;
    for (const std::array<int32_t, 3>& triangle : outline.triangles)
    {
        std::array<Vector2f, 3> corners;
        std::array<int32_t, 3> points;
        for (int i = 0; i < 3; ++i)
        {
            corners[i] = outline.vertices[triangle[i]];
            points[i] = outline.vertexPoints[triangle[i]];
        }
        // Slivers are left out: they cover next to nothing, and their edges give no reliable
        // direction.
        if (MinTriangleAltitude(corners) >= 0.001F)
            GenerateTriangle(points, corners);
        if (IsFull())
            break;
    }
}

// Draws one triangle of the tessellation, split so that each part has a single line or arc to
// follow. Corners are places, points their indices in the outline or -1.
void UIPainter2D::GenerateTriangle(const std::array<int32_t, 3>& points, const std::array<Vector2f, 3>& corners)
{
    // One segment at most shapes the triangle along each edge: a line, or an arc that reaches into it.
    std::array<const FillSegment*, 3> shaping{};
    int shapingCount = 0;
    for (int i = 0; i < 3; ++i)
    {
        const int32_t from = std::min(points[i], points[(i + 1) % 3]), to = std::max(points[i], points[(i + 1) % 3]);
        const Vector2f opposite = corners[(i + 2) % 3];
        // A corner that isn't one of the outline's points ends no segment.
        if (from < 0)
            continue;
        // Segment 0 sorts before the others, so this starts at the first segment between the two
        // points and visits each of them.
        for (const FillOutline::Edge* edge = std::lower_bound(m_FillOutline.edges.begin(), m_FillOutline.edges.end(),
                                                              FillOutline::Edge{from, to, 0});
             edge != m_FillOutline.edges.end() && edge->from == from && edge->to == to; ++edge)
        {
            const FillSegment& segment = m_FillSegments[edge->segment];
            const Vector2f middle = (segment.p0 + segment.p1) * 0.5F;
            // With the centre on the same side of the chord as the opposite corner, the arc bulges
            // away from the triangle, as on the rim of a circle. It gets its quad and leaves the
            // triangle's edge unshaped.
            if (segment.isArc && Dot(opposite - middle, segment.centre - middle) > 0.0F)
                WriteArcBulge(segment);
            else if (!shaping[i])
            {
                shaping[i] = &segment;
                ++shapingCount;
            }
        }
    }

    if (shapingCount == 0)
    {
        const size_t first = m_Mesh.vertices.size();
        for (const Vector2f corner : corners)
            WriteShapeVertex(m_Mesh, MakeShapeVertex(fillColor, {}, 0.0F), corner);
        AddTriangle(first, first + 1, first + 2);
        return;
    }
    // Each shaped edge gets its own part of the triangle.
    Vector2f apex = (corners[0] + corners[1] + corners[2]) / 3.0F;
    // The parts must cover the triangle exactly. With one shaped edge, the apex is the opposite
    // corner and the part is the whole triangle. With two, it is the middle of the third edge,
    // which gives two parts. With three, the centroid gives three.
    for (int i = 0; i < 3; ++i)
        if (shapingCount == 1 && shaping[i])
            apex = corners[(i + 2) % 3];
        else if (shapingCount == 2 && !shaping[i])
            apex = (corners[i] + corners[(i + 1) % 3]) * 0.5F;
    for (const FillSegment* segment : shaping)
        if (segment && segment->isArc)
            WriteArcCutTriangle(*segment, apex);
        else if (segment)
            WriteEdgeTriangle(*segment, apex);
}

// Positions are given relative to the centre in units of the radius: length 1 lies on the arc, and
// what is shorter lies inside the circle, on the side to be cut away.
void UIPainter2D::WriteArcCutTriangle(const FillSegment& segment, Vector2f apex)
{
    const ColorRGBA32 tint(fillColor);
    const size_t first = m_Mesh.vertices.size();
    for (const Vector2f position : {segment.p0, segment.p1, apex})
        WriteVertex(position, tint, UIRVertex::kNoArc, (position - segment.centre) / segment.radius);
    AddTriangle(first, first + 1, first + 2);
}

// The second coordinate runs from 0 at the apex to 1 on the line, and on to 2 one unit beyond it.
void UIPainter2D::WriteEdgeTriangle(const FillSegment& segment, Vector2f apex)
{
    const ColorRGBA32 tint(fillColor);
    const Vector2f a = segment.p0, b = segment.p1;
    size_t first = m_Mesh.vertices.size();
    WriteVertex(a, tint, Vector2f::kYAxis);
    WriteVertex(b, tint, Vector2f::kYAxis);
    WriteVertex(apex, tint, Vector2f::kZero);
    AddTriangle(first, first + 1, first + 2);

    // Room to fade out.
    Vector2f out = GetNormal(Normalize(b - a));
    // The segment may run either way around the triangle, so the normal is turned away from the
    // apex.
    if (Dot(out, apex - a) > 0.0F)
        out = -out;
    first = m_Mesh.vertices.size();
    WriteVertex(a, tint, Vector2f::kYAxis);
    WriteVertex(b, tint, Vector2f::kYAxis);
    WriteVertex(b + out, tint, Vector2f(1.0F, 2.0F));
    WriteVertex(a + out, tint, Vector2f(1.0F, 2.0F));
    AddFan(first, 4);
}

// A quad on the chord, high enough for the arc's top and the margin. With radius 10 and 45
// degrees, the chord is 9.24 from the centre, so the height is 0.76 plus kEdgeMargin.
void UIPainter2D::WriteArcBulge(const FillSegment& segment)
{
    // The positions are divided by the radius below.
    if (std::abs(segment.radius) <= 0.001F)
        return;
    const ColorRGBA32 tint(fillColor);
    const Vector2f middle = (segment.p0 + segment.p1) * 0.5F - segment.centre;
    const float height = segment.radius - Magnitude(middle) + kEdgeMargin;
    Vector2f out = GetNormal(NormalizeSafe(segment.p1 - segment.p0)) * height;
    if (Dot(out, middle) < 0.0F)
        out = -out;
    const size_t first = m_Mesh.vertices.size();
    for (const Vector2f position : {segment.p0, segment.p1, segment.p1 + out, segment.p0 + out})
        WriteVertex(position, tint, (position - segment.centre) / segment.radius);
    AddFan(first, 4);
}
