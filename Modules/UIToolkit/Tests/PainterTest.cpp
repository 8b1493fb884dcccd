/*
 * Checks the painter's paths, strokes and fills against shapes that are worked out apart from it.
 * Several tests record a random path twice, in the painter and as fine polylines, then build a
 * mesh and ask Look at random points whether it paints what the polylines' distance or winding
 * demands. Points close to an outline are left out there, since a mesh only approximates a curve.
 * Other tests compare command lists, vertex counts or single points worked out by hand.
 */
#include "Modules/UIToolkit/Painter/ArcGeometry.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Tests/MeshSample.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
constexpr float kPi = 3.14159265F;
using Line = std::vector<Vector2f>;

// Holds the painter and the polyline copy of its path. Only the fixture's own MoveTo, LineTo,
// CurveTo and Arc keep the two in step; a test that uses them has to clear `lines` whenever it
// calls BeginPath, or the old path stays in the expected shape.
struct PainterTest : testing::Test
{
    PainterTest() { painter.BeginPath(); }

    float Draw(float from, float to) { return std::uniform_real_distribution(from, to)(random); }
    Vector2f DrawPoint() { return Vector2f(Draw(0, 100), Draw(0, 100)); }

    // Both into the path, and finely cut into `lines`.
    void MoveTo(Vector2f point)
    {
        painter.MoveTo(point);
        lines.push_back({point});
    }
    void LineTo(Vector2f point)
    {
        painter.LineTo(point);
        lines.back().push_back(point);
    }
    void CurveTo(Vector2f a, Vector2f b, Vector2f c)
    {
        // The pen is the last point recorded, so a line must have been begun before.
        const Vector2f from = lines.back().back();
        painter.BezierCurveTo(a, b, c);
        // Starts at 1 because the point for t = 0 is already in the line. At i = 200, s is 0 and
        // exactly c is left, so the next piece starts where this one ends.
        for (int i = 1; i <= 200; ++i)
        {
            const float t = float(i) / 200.0F, s = 1.0F - t;
            lines.back().push_back(s * s * s * from + 3 * s * s * t * a + 3 * s * t * t * b + t * t * t * c);
        }
    }
    void Arc(Vector2f centre, float radius, float from, float sweep)
    {
        // The sign of the sweep gives the direction: a sweep of -2 from 1 runs from 1 down to -1.
        painter.Arc(centre, radius, from, from + sweep, sweep < 0);
        if (lines.empty())
            lines.emplace_back();
        // Begins at 0, unlike CurveTo, since the straight way from the pen to the arc's first
        // point belongs to the path too.
        for (int i = 0; i <= 200; ++i)
            lines.back().push_back(centre + Rotate(Vector2f(radius, 0), from + sweep * float(i) / 200.0F));
    }

    // Measures only the segments that were recorded. The way back to the start counts only if a
    // test appends it, whereas GetWinding closes each line by itself.
    float GetDistance(Vector2f point) const
    {
        float distance = 1e9F;
        for (const Line& line : lines)
            for (size_t i = 0; i + 1 < line.size(); ++i)
            {
                const Vector2f way = line[i + 1] - line[i];
                // Two equal points have no direction; t = 0 then measures to the point itself and
                // avoids 0 / 0. The clamp below keeps the nearest place between the segment's
                // ends.
                const float t = SqrMagnitude(way) > 0 ? Dot(point - line[i], way) / SqrMagnitude(way) : 0.0F;
                distance = std::min(distance, Magnitude(line[i] + way * std::clamp(t, 0.0F, 1.0F) - point));
            }
        return distance;
    }
    int GetWinding(Vector2f point) const
    {
        int winding = 0;
        for (const Line& line : lines)
            for (size_t i = 0; i < line.size(); ++i)
            {
                const Vector2f a = line[i], b = line[(i + 1) % line.size()];
                // Counts the edges that cross the point's height on one side of it, +1 for rising
                // y and -1 for falling. A corner at exactly that height goes with the lower part
                // through `<=`, so two edges that pass through it count once together, not twice.
                if ((a.y <= point.y) != (b.y <= point.y) && (Cross(b - a, point - a) > 0) == (b.y > a.y))
                    winding += b.y > a.y ? 1 : -1;
            }
        return winding;
    }

    std::vector<int> GetTypes() const
    {
        std::vector<int> types;
        for (const PathCommand& command : painter.GetCommands())
            types.push_back(command.type);
        return types;
    }

    UIPainter2D painter;
    std::vector<Line> lines;
    // A fixed seed, and a new fixture for each test, so a failing round comes back whichever tests
    // run before it.
    std::mt19937 random{35};
};
} // namespace

TEST_F(PainterTest, PathsHaveMarksForCapsAndJoins)
{
    using Types = std::vector<int>;
    using P = PathCommand;
    painter.LineTo({0, 0}); // only the pen
    EXPECT_EQ(GetTypes(), Types());
    painter.MoveTo({5, 5});
    // A MoveTo straight after another replaces it: the list below has one, not two.
    painter.MoveTo({0, 0});
    painter.LineTo({10, 0});
    painter.LineTo({10, 10});
    EXPECT_EQ(GetTypes(), Types({P::kMoveTo, P::kBeginCap, P::kLineTo, P::kJoin, P::kLineTo}));
    // A join names the command after it that it leads into, here the second LineTo at index 4.
    EXPECT_EQ(painter.GetCommands()[3].nextSegment, 4);
    painter.ClosePath();
    painter.ClosePath();
    // Closing takes out the cap mark, for a closed path has no ends, and adds the line back and
    // two joins. The commands move up by one, so the join that was at 3 is now at 2 and leads to
    // 3. The last join leads round to the first line at 1. The second ClosePath adds nothing.
    const Types closed{P::kMoveTo, P::kLineTo, P::kJoin, P::kLineTo, P::kJoin, P::kLineTo, P::kJoin};
    EXPECT_EQ(GetTypes(), closed);
    EXPECT_EQ(painter.GetCommands()[2].nextSegment, 3);
    EXPECT_EQ(painter.GetCommands()[6].nextSegment, 1);
    // A point that is not finite is dropped and leaves the path as it was.
    painter.LineTo({NAN, 0});
    EXPECT_EQ(GetTypes(), closed);

    painter.BeginPath();
    painter.Arc({0, 0}, 10, 0, 2 * kPi, 0);
    painter.MoveTo({0, 0});
    // A full circle has no ends either, hence no cap mark before the arc.
    EXPECT_EQ(GetTypes(), Types({P::kArc, P::kMoveTo}));
    painter.BeginPath();
    painter.MoveTo({0, 0});
    painter.ArcTo({10, 0}, {10, 10}, 0); // a corner without a radius
    painter.LineTo({10, 10});
    EXPECT_EQ(GetTypes(), Types({P::kMoveTo, P::kBeginCap, P::kLineTo, P::kJoin, P::kLineTo}));
    painter.Reset();
    CapturedLog log;
    painter.MoveTo({0, 0});
    // A pen that has drawn nothing gives an empty mesh, without vertices for the stroke and with a
    // count of 0 for the fill.
    EXPECT_EQ(painter.Stroke().vertices, nullptr);
    EXPECT_EQ(painter.Fill(0).vertexCount, 0U);
}

TEST_F(PainterTest, StrokesReachHalfTheirWidth)
{
    // With round joins and caps, a stroke is just the set of points within half the width of the
    // path, which is what GetDistance can tell. Other joins or caps would add or leave out
    // corners.
    painter.lineJoin = UIPainter2D::kRoundJoin;
    painter.lineCap = UIPainter2D::kRoundCap;
    for (int round = 0; round < 500; ++round)
    {
        painter.BeginPath();
        lines.clear();
        painter.lineWidth = Draw(1, 12);
        // Rounds go by their remainder: 0 starts with an arc into the empty path, 1 has two
        // curves, 2 and 3 have straight lines only.
        if (round % 4 == 0)
            Arc(DrawPoint(), Draw(1, 40), Draw(-7, 7), Draw(-6, 6));
        else
            MoveTo(DrawPoint());
        for (int i = 0; i < 2; ++i)
        {
            const Vector2f from = lines.back().back();
            Vector2f to = DrawPoint();
            while (Magnitude(to - from) < 20) // shorter ones don't cover their joins
                to = DrawPoint();
            if (round % 4 == 1)
            {
                const Vector2f side = GetNormal(to - from);
                // The handles lie at 0.3 and 0.7 of the way, so the curve keeps going forward.
                // Curves that turn back have a test of their own.
                CurveTo(Lerp(from, to, 0.3F) + side * Draw(-0.3F, 0.3F),
                        Lerp(from, to, 0.7F) + side * Draw(-0.3F, 0.3F), to);
            }
            else
                LineTo(to);
        }
        const MeshWriteData mesh = painter.Stroke();
        for (int i = 0; i < 300; ++i)
        {
            // Mostly around the last corner.
            const Vector2f corner = lines.back()[lines.back().size() - 3];
            const Vector2f point = i % 4 ? corner + Vector2f(Draw(-8, 8), Draw(-8, 8)) : DrawPoint();
            // Positive inside the stroke: at a width of 10, a point 3 away from the path has a
            // depth of 2.
            const float depth = painter.lineWidth / 2 - GetDistance(point);
            if (std::abs(depth) > 0.2F)
            {
                ASSERT_EQ(Look(mesh, point.x, point.y).count > 0, depth > 0)
                    << round << ": " << point.x << ", " << point.y << ", " << depth << ", width " << painter.lineWidth;
            }
        }
    }
}

TEST_F(PainterTest, FillsCoverWhatTheirPathGoesAround)
{
    for (int round = 0; round < 600; ++round)
    {
        painter.BeginPath();
        lines.clear();
        // Multiples of 20 from 0 to 100. With so few places, corners coincide and edges overlap or
        // cross in one point, which free random points would hardly ever do.
        const auto drawOnGrid = [&] { return Vector2f(float(random() % 6) * 20, float(random() % 6) * 20); };
        for (int part = 0; part < 1 + round % 2; ++part)
        {
            MoveTo(drawOnGrid());
            for (int i = 0; i < 5; ++i) // meets some points twice
                if (round % 3 == 1 && i == 2)
                    CurveTo(DrawPoint(), DrawPoint(), drawOnGrid());
                else if (round % 3 == 2 && i == 2)
                    Arc(DrawPoint(), Draw(5, 30), Draw(-7, 7), Draw(-6, 6));
                else
                    LineTo(drawOnGrid());
            painter.ClosePath();
        }
        for (const int rule : {0, 1})
        {
            const MeshWriteData mesh = painter.Fill(rule);
            for (int i = 0; i < 200; ++i)
            {
                const Vector2f point = DrawPoint();
                // Closes each line for GetDistance, because a fill's outline includes the way back
                // to the start, and opens it again afterwards.
                for (Line& line : lines)
                    line.push_back(line.front());
                const float distance = GetDistance(point);
                for (Line& line : lines)
                    line.pop_back();
                const int winding = GetWinding(point);
                constexpr float kNear[] = {0.01F, 3, 0.5F}; // with curves, the tesselator loses a splinter now and then
                if (distance > kNear[round % 3])
                {
                    // Rule 1 paints where the winding is odd, rule 0 where it is not zero. An area
                    // that is gone around twice has a winding of 2 and is painted by rule 0 only.
                    ASSERT_EQ(Look(mesh, point.x, point.y).count > 0, rule ? winding % 2 != 0 : winding != 0)
                        << round << ", " << rule << ": " << point.x << ", " << point.y << ", " << distance;
                }
            }
        }
    }
}

TEST_F(PainterTest, ImmenseCirclesThatCrossAreFilledInTime)
{
    // The centres lie 2 radii apart and each circle reaches 1.5, so they cross at any size.
    // Squares of such lengths still fit a float at 1e18, but overflow to infinity at 1e30. No mesh
    // is compared; the test is that Fill comes back.
    for (const float radius : {1e9F, 1e18F, 1e30F})
    {
        painter.BeginPath();
        painter.Arc({radius, 0}, radius * 1.5F, 0, 2 * kPi, 0);
        painter.ClosePath();
        painter.MoveTo({0, 0});
        painter.Arc({-radius, 0}, radius * 1.5F, 0, 2 * kPi, 0);
        painter.ClosePath();
        painter.Fill(0);
    }
}

TEST_F(PainterTest, FullTurnsBeginAtAnyAngle)
{
    for (int degrees = 0; degrees < 360; ++degrees)
        for (const int turn : {360, -360})
        {
            SCOPED_TRACE(degrees + turn);
            painter.BeginPath();
            // Both angles are rounded on their own, so their difference need not be exactly 2 pi.
            // It has to pass for a full turn all the same, or the arc would get caps.
            painter.Arc({50, 50}, 40, float(degrees) * kPi / 180, float(degrees + turn) * kPi / 180, turn < 0);
            EXPECT_EQ(GetTypes(), std::vector<int>{PathCommand::kArc}) << "has caps";
            EXPECT_EQ(Look(painter.Fill(0), 53, 57).count, 1);
        }
}

// No line crosses another here.
TEST_F(PainterTest, RoundShapesAreFilledOnce)
{
    for (int round = 0; round < 300; ++round)
    {
        painter.BeginPath();
        lines.clear();
        const int count = 5 + round % 4;
        // Takes corners as fractions of a turn: with 5 corners, 1.3 stands at 1.3 * 360 / 5 = 93.6
        // degrees.
        const auto getPoint = [&](float corner, float radius)
        { return Vector2f(50, 50) + Rotate(Vector2f(radius, 0), corner * 2 * kPi / float(count)); };
        MoveTo(getPoint(0, 40));
        for (int i = 0; i < count; ++i)
        {
            // The last piece ends on the recorded first point itself. One worked out from the
            // angle could miss it by a rounding error and leave a tiny extra edge.
            const Vector2f to = i + 1 == count ? lines[0][0] : getPoint(float(i + 1), Draw(30, 50));
            if (random() % 3)
                CurveTo(getPoint(float(i) + 0.3F, Draw(30, 50)), getPoint(float(i) + 0.7F, Draw(30, 50)), to);
            else
                LineTo(to);
        }
        painter.ClosePath();
        // Both rules must give the same here, since the path goes around once and no winding
        // beyond 1 arises.
        const MeshWriteData mesh = painter.Fill(round % 2);
        for (int i = 0; i < 300; ++i)
        {
            const Vector2f point = DrawPoint();
            if (GetDistance(point) > 0.15F)
            {
                // Compares the count itself and not whether it is above 0: overlapping triangles
                // would paint a translucent colour twice.
                ASSERT_EQ(Look(mesh, point.x, point.y).count, GetWinding(point) != 0)
                    << round << ": " << point.x << ", " << point.y << ", " << GetDistance(point);
            }
        }
    }

    painter.BeginPath();
    painter.Arc({50, 50}, 40, 0, 2 * kPi, 0);
    const MeshWriteData circle = painter.Fill(0);
    painter.BeginPath();
    painter.MoveTo({50, 10});
    // Each corner of the square from 10 to 90 is rounded by 40, half a side, so the four arcs
    // touch and make up the circle of radius 40 around (50, 50).
    for (const auto& [corner, target] : {std::pair(Vector2f(90, 10), Vector2f(90, 50)),
                                         {{90, 90}, {50, 90}},
                                         {{10, 90}, {10, 50}},
                                         {{10, 10}, {50, 10}}})
        painter.ArcTo(corner, target, 40);
    // The point is 28 * sqrt(2) = 39.6 from the centre, just inside the radius of 40.
    EXPECT_EQ(Look(circle, 78, 78).count, 1);
    const MeshWriteData corners = painter.Fill(0);
    for (int i = 0; i < 2000; ++i)
    {
        const Vector2f point = DrawPoint();
        const float distance = Magnitude(point - Vector2f(50, 50));
        if (std::abs(distance - 40) > 0.01F)
        {
            ASSERT_EQ(Look(corners, point.x, point.y).count, distance < 40) << point.x << ", " << point.y;
        }
    }
}

TEST_F(PainterTest, CornersAreJoinedAsAskedFor)
{
    painter.lineWidth = 10;
    // Strokes the path anew for each point, so a changed join or limit takes effect without
    // drawing the path again.
    const auto isPainted = [&](float x, float y) { return Look(painter.Stroke(), x, y).count > 0; };
    for (const bool isClosed : {false, true})
        for (const float radius : {0.0F, 10.0F}) // lines have vertices to go on from, arcs have none
        {
            painter.BeginPath();
            painter.MoveTo({0, 0});
            painter.LineTo({50, 0});
            // Both ways lead to the same right angle: the arc around (40, 0) starts at (50, 0) and
            // sets off towards (50, 50) like the line.
            if (radius > 0)
                painter.Arc({40, 0}, radius, 0, 2, 0);
            else
                painter.LineTo({50, 50});
            if (isClosed)
                painter.ClosePath();
            painter.lineJoin = UIPainter2D::kMiterJoin;
            // Half the width is 5, so the mitre's tip is at (55, -5): 54.5 lies within it, 55.2
            // beyond.
            EXPECT_TRUE(isPainted(54.5F, -4.5F)) << radius;
            EXPECT_FALSE(isPainted(55.2F, -4.5F));
            painter.lineJoin = UIPainter2D::kRoundJoin;
            // The distance from the corner (50, 0) is 4.5 * sqrt(2) = 6.4 here and 3.3 * sqrt(2) =
            // 4.7 below, on either side of the round join's 5.
            EXPECT_FALSE(isPainted(54.5F, -4.5F));
            EXPECT_TRUE(isPainted(53.3F, -3.3F));
            for (const float limit : {10.0F, 1.0F})
            {
                SCOPED_TRACE(limit);
                // A right angle needs a mitre limit of sqrt(2) = 1.41, so a limit of 1 turns the
                // mitre into a bevel. The bevel runs from (50, -5) to (55, 0), where x - y = 55:
                // the first point has 56.6 and is outside, the second has 54.6 and is inside.
                painter.lineJoin = limit > 1 ? UIPainter2D::kBevelJoin : UIPainter2D::kMiterJoin;
                painter.SetMiterLimit(limit);
                EXPECT_FALSE(isPainted(53.3F, -3.3F));
                EXPECT_TRUE(isPainted(52.3F, -2.3F));
            }
            // The next pass tests mitres again, which a limit of 1 would cut off.
            painter.SetMiterLimit(10);
        }

    // Nearly straight on: the mitre does not shoot away.
    painter.lineJoin = UIPainter2D::kMiterJoin;
    for (int i = 0; i < 1000; ++i)
    {
        const Vector2f way = Normalize(DrawPoint());
        painter.BeginPath();
        painter.MoveTo(way * 100);
        painter.LineTo(way * 200);
        painter.LineTo(way * 290);
        // The far corners of the stroke are sqrt(290^2 + 5^2) = 290.04 from the origin. The bend
        // at 200 exists only through rounding and must not put a vertex beyond 295.
        const MeshWriteData mesh = painter.Stroke();
        for (uint32_t k = 0; k < mesh.vertexCount; ++k)
            ASSERT_LT(Magnitude(Vector2f(mesh.vertices[k].position.x, mesh.vertices[k].position.y)), 295);
    }
}

TEST_F(PainterTest, GradientsHaveTheirKeysOnThePath)
{
    const GradientColorKey colors[] = {{ColorRGBAf(1, 0, 0), 0}, {ColorRGBAf(0, 1, 0), 0.3F}, {ColorRGBAf(0, 0, 1), 1}};
    const GradientAlphaKey alphas[] = {{1, 0}, {1, 1}};
    Gradient gradient;
    gradient.SetKeys(colors, 3, alphas, 2);
    painter.SetStrokeGradient(&gradient);
    painter.MoveTo({0, 0});
    painter.LineTo({100, 0});
    MeshWriteData mesh = painter.Stroke();
    // The stroke is cut every 12.5, and at the key at 0.3 of its length, from where the steps are
    // counted anew: 25, 30, 42.5. The last step is cut short at 100. Each cut has three vertices,
    // so vertex 9 is the first at 30, where the green is full.
    const float expected[] = {0, 12.5F, 25, 30, 42.5F, 55, 67.5F, 80, 92.5F, 100};
    ASSERT_EQ(mesh.vertexCount, std::size(expected) * 3);
    for (size_t i = 0; i < std::size(expected); ++i)
        EXPECT_NEAR(mesh.vertices[3 * i].position.x, expected[i], 0.01F);
    EXPECT_EQ(mesh.vertices[9].tint.g, 255);

    painter.BeginPath();
    painter.MoveTo({0, 0});
    painter.BezierCurveTo({0, 55.23F}, {44.77F, 100}, {100, 100});
    mesh = painter.Stroke();
    // Green fades to both sides of its key, so full green shows up only if the curve is cut
    // exactly there.
    int greenCount = 0;
    for (uint32_t i = 0; i < mesh.vertexCount; ++i)
        greenCount += mesh.vertices[i].tint.g >= 254;
    EXPECT_EQ(greenCount, 4); // the end of one piece, and the start of the next
}

TEST_F(PainterTest, OddPathsDoNoHarm)
{
    // An ASSERT in a lambda leaves only the lambda, so the meshes after a bad one are checked as
    // well. 65536 is the number of vertices that 16-bit indices can reach.
    const auto expectSound = [&](const MeshWriteData& mesh)
    {
        ASSERT_LE(mesh.vertexCount, 65536U);
        ASSERT_EQ(mesh.indexCount % 3, 0U);
        for (uint32_t i = 0; i < mesh.indexCount; ++i)
            ASSERT_LT(mesh.indices[i], mesh.vertexCount);
    };
    painter.BezierCurveTo({0, 50}, {50, 50}, {50, 0}); // the first command
    painter.ClosePath();
    expectSound(painter.Stroke());

    // Holds equal points, points closer than any visible distance and some very far away, so that
    // segments without length or direction and overflowing ones come up often.
    const Vector2f places[] = {{0, 0},   {0, 0},          {100, 0},   {0.0005F, 0},
                               {50, 80}, {1e30F, -1e30F}, {20000, 3}, {3, 20000}};
    for (int round = 0; round < 3000; ++round)
    {
        const auto pick = [&] { return places[random() % std::size(places)]; };
        painter.BeginPath();
        // 300 is much wider than the distance between the near places, so there the stroke's sides
        // fold over each other.
        painter.lineWidth = round % 3 ? 5.0F : 300.0F;
        painter.lineJoin = int32_t(random() % 4);
        painter.lineCap = int32_t(random() % 2);
        for (int i = 0; i < 5; ++i)
            switch (random() % 7)
            {
            case 0:
                painter.MoveTo(pick());
                break;
            case 1:
                painter.LineTo(pick());
                break;
            case 2:
                painter.Arc(pick(), Draw(0, 9), Draw(-9, 9), Draw(-9, 9), int32_t(random() % 2));
                break;
            case 3:
                // The radius may come out negative.
                painter.ArcTo(pick(), pick(), Draw(-1, 50));
                break;
            case 4:
                painter.BezierCurveTo(pick(), pick(), pick());
                break;
            case 5:
                painter.QuadraticCurveTo(pick(), pick());
                break;
            case 6:
                painter.ClosePath();
                break;
            }
        expectSound(painter.Stroke());
        expectSound(painter.Fill(round % 2));
    }

    painter.BeginPath();
    // A zigzag with far more corners than the indices have room for. The mesh has to stop at
    // exactly 65536 vertices and still hold only whole triangles with valid indices.
    for (int i = 0; i < 15000; ++i)
        painter.LineTo({float(i % 2) * 50, float(i)});
    const MeshWriteData mesh = painter.Stroke();
    expectSound(mesh);
    EXPECT_EQ(mesh.vertexCount, 65536U);
}

// As tools write curves without handles.
TEST_F(PainterTest, CurvesWithoutHandlesAreLines)
{
    painter.lineWidth = 10;
    painter.MoveTo({0, 0});
    painter.BezierCurveTo({0, 0}, {100, 0}, {100, 0});
    const MeshWriteData mesh = painter.Stroke();
    // Four vertices are a single rectangle, so the curve was not cut into pieces.
    EXPECT_EQ(mesh.vertexCount, 4U);
    EXPECT_EQ(Look(mesh, 1, 4.5F).count, 1);
    EXPECT_EQ(Look(mesh, 99, -4.5F).count, 1);
}

// Without a handle at its end, a curve arrives in the direction of the other one.
TEST_F(PainterTest, CurvesKeepTheirWidthUpToTheirEnds)
{
    painter.lineWidth = 6;
    for (int round = 0; round < 200; ++round)
    {
        const Vector2f from = DrawPoint() * 2.0F, to = DrawPoint() * 2.0F, way = Normalize(to - from);
        const Vector2f handle = Lerp(from, to, 0.4F) + GetNormal(way) * Draw(-20, 20);
        // On a short way, the handle could lie so far to the side that the curve still bends
        // within the last 4 units, which are checked below.
        if (Magnitude(to - from) < 60)
            continue;
        painter.BeginPath();
        painter.MoveTo(from);
        painter.BezierCurveTo(handle, to, to);
        // Leaves sideways, so the curve ends in a join rather than in a cap.
        painter.LineTo(to + GetNormal(way) * 50);
        const MeshWriteData mesh = painter.Stroke();
        // With the second handle on the end point, the curve's derivative there is zero, and the
        // direction has to come from the first handle.
        const Vector2f end = Normalize(to - handle);
        for (const float side : {-2.5F, 2.5F})
        {
            // 4 before the end and 2.5 to the side, within the half width of 3. A wrong direction
            // at the end would narrow the stroke here.
            const Vector2f point = to - end * 4 + GetNormal(end) * side;
            ASSERT_GT(Look(mesh, point.x, point.y).count, 0) << round << ", " << side;
        }
    }
}

TEST_F(PainterTest, SmallCornersAreRound)
{
    // With handles of this length, a cubic curve follows a quarter of the unit circle closely.
    constexpr float kHandle = 0.5522847F;
    for (int degrees = 0; degrees < 360; degrees += 7)
        for (const float radius : {2.5F, 3.0F, 3.3F, 5.0F})
        {
            const auto getPoint = [&](float x, float y)
            { return Vector2f(50, 50) + Rotate(Vector2f(x, y) * radius, float(degrees) * kPi / 180); };
            painter.BeginPath();
            painter.MoveTo(getPoint(1, 0));
            painter.BezierCurveTo(getPoint(1, kHandle), getPoint(kHandle, 1), getPoint(0, 1));
            const MeshWriteData mesh = painter.Stroke();
            for (const float angle : {0.1F, 0.8F, 1.5F})
            {
                // Lies on the true arc. A single straight piece across a radius of 5 would pass 5
                // - 5 / sqrt(2) = 1.46 inside it at the middle.
                const Vector2f point = getPoint(std::cos(angle), std::sin(angle));
                ASSERT_GT(Look(mesh, point.x, point.y).count, 0) << degrees << ", " << radius << ", " << angle;
            }
        }
}

TEST_F(PainterTest, CurvesThatTurnBackAreRoundThere)
{
    painter.lineWidth = 4.8F;
    painter.lineCap = UIPainter2D::kRoundCap;
    // Each is start, two handles and end. The first two have their first handle on the start and
    // the second one on the side away from the end, so they set off one way and come back past the
    // start.
    const Vector2f curves[][4] = {{{11.4F, 14.6F}, {11.4F, 14.6F}, {0.1F, 20.5F}, {19.3F, 10.6F}},
                                  {{13.9F, 17.2F}, {13.9F, 17.2F}, {14.2F, 19.7F}, {13.3F, 11.2F}},
                                  {{13.1F, 3.9F}, {6.7F, 3.8F}, {7.5F, 3.1F}, {8, 3.8F}},
                                  {{4.6F, 4.6F}, {2.4F, 7.3F}, {0.3F, 4.6F}, {6.2F, 7.3F}}};
    for (const auto& [start, a, b, end] : curves)
    {
        painter.BeginPath();
        lines.clear();
        MoveTo(start);
        CurveTo(a, b, end);
        const MeshWriteData mesh = painter.Stroke();
        for (int i = 0; i < 3000; ++i)
        {
            // The board is larger than the curves, so the outside of each turn is sampled too.
            const Vector2f point(Draw(-5, 25), Draw(-5, 25));
            const float depth = painter.lineWidth / 2 - GetDistance(point);
            if (std::abs(depth) > 0.25F)
            {
                ASSERT_EQ(Look(mesh, point.x, point.y).count > 0, depth > 0)
                    << start.x << ": " << point.x << ", " << point.y << ", " << depth;
            }
        }
    }
}
