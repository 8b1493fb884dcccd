// Sprites that lie where two strips meet.

#include "Modules/SpriteShape/SpriteShapeBuilder.h"

#include <cmath>
#include <optional>

namespace
{
// Directions come from NormalizeSafe, so a distance measured along one is a length in the shape's
// units. In BuildCorner the rays lead away from the corner.
struct Ray2D
{
    Vector2f start, direction;
};

/// How far the first ray goes until it meets the second one.
std::optional<float> MeasureUntil(const Ray2D& ray, const Ray2D& other)
{
    // A distance may be negative, down to about -10.5 (0.00001 times 1048576), because the outer
    // edges of a turn meet behind the starts of their rays.
    constexpr float kReach = 1 << 20, kSlack = 0.00001F, kParallel = 1e-6F / (kReach * kReach);
    const float sine = Cross(ray.direction, other.direction);
    // Crossing both sides of start + distance * direction = a point on the other line with the
    // other direction leaves the distance alone. For parallel rays this divides by 0; the infinity
    // or NaN fails the comparisons below.
    const float distance = Cross(other.start - ray.start, other.direction) / sine;
    if (std::abs(sine) > kParallel && -kSlack * kReach <= distance && distance <= (1 + kSlack) * kReach)
        return distance;
    return std::nullopt;
}

/// Cuts `length` off the start of a strip: the samples that lay there are spread between the cut and the next sample.
template <class GetSample>
void Trim(const GetSample& getSample, uint32_t count, float length)
{
    // The samples keep their number, so indices into m_Samples stay valid. With samples at 0, 1, 2
    // and 3 and a length of 1.5, `end` becomes 2 and `passed` 2, and samples 0 and 1 move to 1.5
    // and 1.75.
    float passed = 0;
    uint32_t end = 0;
    // Stops while sample end + 1 still exists, as the direction of the cut is taken from it.
    while (passed < length && end + 2 < count)
    {
        passed += Magnitude(getSample(end + 1) - getSample(end));
        ++end;
    }
    // A length of 0 or less changes nothing, nor does one that the strip is too short for.
    if (end == 0 || passed <= length)
        return;
    const Vector2f back = NormalizeSafe(getSample(end) - getSample(end + 1)) * ((passed - length) / float(end));
    for (uint32_t i = 0; i < end; ++i)
        getSample(i) = getSample(end) + back * float(end - i);
}
} // namespace

// Moves samples of both strips, so it has to run before BuildStrip reads them. The inside is
// already written by then and follows the uncut line.
void SpriteShapeBuilder::BuildCorner(uint32_t index)
{
    const Point& point = m_Points[index];
    // Point 0 of a closed line is stored again at the end, and the segment that arrives there has
    // that last index.
    const uint32_t sameIndex = index > 0 ? index : uint32_t(m_Points.size()) - 1; // as the end of a closed line
    const Segment *in = nullptr, *out = nullptr;
    for (const Segment& segment : m_Segments)
    {
        out = segment.first == index ? &segment : out;
        in = segment.last == sameIndex ? &segment : in;
    }
    // A side that isn't drawn has no segment to join.
    if (!in || !out)
        return;
    const uint32_t outStart = GetFirstSample(*out), inEnd = GetEndSample(*in) - 1;
    const auto getOut = [&](uint32_t i) -> Vector2f& { return m_Samples[outStart + i]; };
    const auto getIn = [&](uint32_t i) -> Vector2f& { return m_Samples[inEnd - i]; }; // away from the corner

    // The edges of both strips, to the left and to the right of somebody who follows the line
    const auto getOffset = [&](const Segment& segment, const Vector2f& way, bool isLeft)
    {
        // The line runs at pivotY across the sprite: with a pivot of 0.5, a size of 2 and a height
        // of 1, the edges lie 1 to the left and 1 to the right.
        const ShapeSpriteInfo& sprite = m_Edges[segment.sprite];
        return TurnLeft(way) * (((isLeft ? 1 : 0) - sprite.pivotY) * sprite.size.y * point.height);
    };
    // backWay leads against the line, hence the minus where the incoming strip needs its own way.
    const Vector2f outWay = NormalizeSafe(getOut(1) - getOut(0)), backWay = NormalizeSafe(getIn(1) - getIn(0));
    const Ray2D outLeft = {getOut(0) + getOffset(*out, outWay, true), outWay};
    const Ray2D outRight = {getOut(0) + getOffset(*out, outWay, false), outWay};
    const Ray2D inLeft = {getIn(0) + getOffset(*in, -backWay, true), backWay};
    const Ray2D inRight = {getIn(0) + getOffset(*in, -backWay, false), backWay};
    const std::optional<float> left = MeasureUntil(outLeft, inLeft), right = MeasureUntil(outRight, inRight);
    if (!left || !right)
        return;
    const Vector2f leftMeeting = outLeft.start + outWay * *left, rightMeeting = outRight.start + outWay * *right;

    // The strips make room, as far as their inner edges meet.
    const bool turnsRight = point.corner < kFirstLeftCorner;
    const Vector2f& inner = turnsRight ? rightMeeting : leftMeeting;
    const Vector2f& outer = turnsRight ? leftMeeting : rightMeeting;
    // For a right angle and strips 1 wide with a pivot of 0.5, each strip gives up 0.5.
    const auto getRoom = [&](const Ray2D& edge) { return Dot(inner - edge.start, edge.direction); };
    Trim(getOut, GetEndSample(*out) - outStart, getRoom(turnsRight ? outRight : outLeft));
    Trim(getIn, inEnd + 1 - GetFirstSample(*in), getRoom(turnsRight ? inRight : inLeft));

    // Read after trimming: these are the outer edges at the places where the strips now begin and
    // end.
    const Vector2f outEnd = getOut(0) + getOffset(*out, NormalizeSafe(getOut(1) - getOut(0)), turnsRight);
    const Vector2f inEndPoint = getIn(0) + getOffset(*in, NormalizeSafe(getIn(0) - getIn(1)), turnsRight);
    // The two ends change places with the direction of the turn, which keeps the winding of kQuad
    // the same for both.
    const Vector2f places[] = {turnsRight ? outEnd : inEndPoint, outer, inner, turnsRight ? inEndPoint : outEnd};

    // One row for each corner slot modulo 4, in the order of `places`. A line that goes up and
    // turns right has slot 0: the outgoing end is at the top right and gets {1, 1}, so the sprite
    // stands upright.
    constexpr Vector2f kUVs[4][4] = {{{1, 1}, {0, 1}, {1, 0}, {0, 0}},
                                     {{1, 0}, {1, 1}, {0, 0}, {0, 1}},
                                     {{0, 1}, {0, 0}, {1, 1}, {1, 0}},
                                     {{0, 0}, {1, 0}, {0, 1}, {1, 1}}};
    constexpr uint16_t kQuad[] = {0, 3, 1, 0, 2, 3};
    ShapeVertex vertices[4];
    for (int i = 0; i < 4; ++i)
        vertices[i] = {Vector3f(places[i].x, places[i].y, 0), m_Corners[point.corner].MapUV(kUVs[point.corner % 4][i])};
    AddTriangles(GetCornerBucket(point.corner), vertices, kQuad);
}
