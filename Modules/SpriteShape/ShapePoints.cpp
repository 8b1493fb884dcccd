// Which sprites the parts of the line have, and where it gets corners.

#include "Modules/SpriteShape/SpriteShapeBuilder.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

// A unit vector with a component of at least this lies within 45 degrees of that axis.
constexpr float kCosineOfEighthTurn = 0.70710677F;

/// The angle between two lines that leave a point, in degrees. It is 180 where the line goes straight on.
static float GetTurn(const Vector2f& u, const Vector2f& v)
{
    // The lengths of u and v cancel out. For a line that goes up and then right, u is (0, -1) and
    // v is (1, 0), which gives 90: right turns are positive, left turns negative.
    return std::atan2(v.y * u.x - u.y * v.x, Dot(u, v)) * kRadiansToDegrees;
}

/// The heading of a direction in degrees: 0 is up, and 90 is to the right.
static float GetHeading(const Vector2f& direction)
{
    // Takes a unit vector. Rounding can push y a little beyond 1 or -1, where acos gives NaN, so
    // both ends are handled first. Straight down is -180, not 180.
    constexpr float kStraight = 1e-6F;
    if (std::abs(direction.y - 1) <= kStraight)
        return 0;
    if (std::abs(direction.y + 1) <= kStraight)
        return -180;
    const float angle = std::acos(direction.y) * kRadiansToDegrees;
    return direction.x >= 0 ? angle : -angle;
}

// The first range that holds the heading wins. The sprites of all ranges lie one after another in
// m_Edges, and the result is an index into it. A variant that the range doesn't have falls back to
// its first sprite.
int32_t SpriteShapeBuilder::FindAngleRangeSprite(uint32_t variant, const Vector2f& direction) const
{
    constexpr float kRounding = 0.01F; // slopes exactly between two ranges always get the same sprite
    const float heading = GetHeading(direction) + kRounding;
    uint32_t first = 0;
    for (const ShapeAngleRange& range : m_Ranges)
    {
        // Brought into 0 to 360 below, so ranges may cross 180: for a range from 135 to 225 and a
        // heading of -180, -314.99 becomes 45.01, which is within 90.02.
        const float behindStart = heading - range.start;
        if (range.spriteCount > 0 &&
            behindStart - std::floor(behindStart / 360) * 360 <= range.end - range.start + 2 * kRounding)
            return int32_t(first + (variant < range.spriteCount ? variant : 0));
        first += range.spriteCount;
    }
    return kNone;
}

// --- Bevels ---

void SpriteShapeBuilder::AddPoints(std::span<const ShapeBuildPoint> points)
{
    // Needs m_Ranges and m_TallestEdge, which the constructor sets before. Neighbours wrap around,
    // which only closed lines make use of, since the ends of an open one are copied first.
    const size_t count = points.size();
    const auto getSprite = [&](size_t i)
    {
        const Vector2f way = points[(i + 1) % count].position - points[i].position;
        return FindAngleRangeSprite(points[i].spriteVariant, NormalizeSafe(way));
    };
    for (size_t i = 0; i < count; ++i)
    {
        const size_t before = (i + count - 1) % count, after = (i + 1) % count;
        const ShapeBuildPoint &previous = points[before], &point = points[i], &next = points[after];
        if (!m_Settings.isClosed && (i == 0 || i == count - 1))
        {
            // Nothing follows the end of an open line, so it can't go on smoothly.
            Point& end = m_Points.emplace_back(point);
            end.mode = end.mode == ShapeBuildPoint::kContinuous ? ShapeBuildPoint::kBroken : end.mode;
            continue;
        }
        const float angle = GetTurn(previous.position - point.position, next.position - point.position);
        // A point's own limit of 0 means that the settings decide.
        const float limit = point.bevelAngleLimit != 0 ? point.bevelAngleLimit : m_Settings.bevelAngleLimit;
        const bool isBetweenLines = previous.mode == ShapeBuildPoint::kLinear &&
                                    point.mode == ShapeBuildPoint::kLinear && next.mode == ShapeBuildPoint::kLinear;
        const int32_t sprite = getSprite(i);
        // Sharp turns have small angles: a limit of 90 bevels a turn of 60 but not one of 90, and
        // a limit of 0 bevels none. Both lines need the same sprite, because one strip is to lead
        // around the point.
        if (std::clamp(limit, 0.0F, 180.0F) > std::abs(angle) && isBetweenLines && sprite != kNone &&
            getSprite(before) == sprite)
            AddBevel(previous, point, next, angle);
        else
            m_Points.emplace_back(point);
    }
}

/// Three points that lead around the given one.
void SpriteShapeBuilder::AddBevel(const ShapeBuildPoint& previous, const ShapeBuildPoint& point,
                                  const ShapeBuildPoint& next, float angle)
{
    // BuildStrip gives no strip caps once there is a bevel anywhere.
    m_HasBevels = true;
    const float given = point.bevelFraction != 0 ? point.bevelFraction : m_Settings.bevelFraction;
    const float fraction = std::clamp(given, 0.0F, 0.5F);
    const Vector2f back = previous.position - point.position, ahead = next.position - point.position;
    const Vector2f u = NormalizeSafe(back), v = NormalizeSafe(ahead);
    const float shorter = std::min(Magnitude(ahead), Magnitude(back)) * fraction;
    // With lines of 10 and 4, a fraction of 0.5 and a right angle, this is 2 * 0.707 = 1.41, if no
    // edge is taller. Beyond 135 degrees the sum is negative, and the tallest edge decides.
    const float distance =
        std::max(shorter * (std::cos(angle / kRadiansToDegrees) + kCosineOfEighthTurn), m_TallestEdge);
    const Vector2f first = point.position + u * distance, last = point.position + v * distance;
    constexpr float kRound = 0.2F; // of the way across: longer handles would bulge out of the corner
    const float length = Magnitude(last - first) * std::min(fraction, kRound);

    // Lies across the bisector of the corner. The sign makes it point the way the line goes, for
    // right and left turns alike.
    const Vector2f tangent = NormalizeSafe(TurnLeft(u + v)) * (angle > 0 ? length : -length);
    // This comes to point + 0.3125 * distance * (u + v), which is 5/8 of the way from the point to
    // the middle between `first` and `last`.
    const Vector2f middle = (2 * point.position - (u + v) * (distance / 2) + 3 * (first + last)) / 8;

    const auto add = [this](const ShapeBuildPoint& source, const Vector2f& position, const Vector2f& rightTangent,
                            ShapeBuildPoint::Mode mode, float height)
    {
        Point& added = m_Points.emplace_back(source);
        added.position = position;
        added.leftTangent = -rightTangent;
        added.rightTangent = rightTangent;
        added.mode = mode;
        added.height = height;
    };
    // On a closed line these points take over the sprite before them at the end of FindSegments().
    // On an open line the strip simply runs on through them.
    const ShapeBuildPoint::Mode endMode = m_Settings.isClosed ? ShapeBuildPoint::kBevel : ShapeBuildPoint::kContinuous;
    // u leads back along the line, so -u points ahead. The height is halfway between both points:
    // 1 and 2 give 1.5.
    add(point, first, -u * length, endMode, (previous.height + point.height) / 2);
    add(next, middle, tangent, ShapeBuildPoint::kContinuous, point.height);
    add(next, last, v * length, endMode, (next.height + point.height) / 2);
}

// --- Sprites ---

/// Finds the corner sprite for a turn of about 90 degrees between two straight lines.
int32_t SpriteShapeBuilder::FindCorner(uint32_t index) const
{
    // The result is an index into m_Corners. Both neighbours must have exactly the same height as
    // the point, because BuildCorner uses that one height for both strips.
    const Point& point = m_Points[index];
    if (!point.isCorner || !m_Settings.hasCorners || m_Corners.empty() || point.mode != ShapeBuildPoint::kLinear)
        return kNone;
    // The last point of a closed line is the first one again.
    const auto count = uint32_t(m_Points.size());
    // In a closed line, the last point is a copy of point 0, so the one before point 0 is at count
    // - 2, and the one after the copy is point 1 (isClosed as a number).
    const Point& previous = m_Points[index > 0 ? index - 1 : count - 2];
    const Point& next = m_Points[index + 1 < count ? index + 1 : m_Settings.isClosed];
    for (const Point* neighbour : {&previous, &next})
        if ((neighbour->mode != ShapeBuildPoint::kLinear && neighbour->mode != ShapeBuildPoint::kBevel) ||
            neighbour->height != point.height)
            return kNone;
    const float angle = std::abs(GetTurn(previous.position - point.position, next.position - point.position));
    // A threshold of 30 allows angles from 60 to 120. Exactly 90 turns corners off, and a negative
    // one leaves no angle that fits.
    const float threshold = m_Settings.cornerAngleThreshold;
    if (std::abs(threshold) == 90 || !(90 - threshold <= angle && angle <= 90 + threshold))
        return kNone;

    const Vector2f in = NormalizeSafe(point.position - previous.position);
    const Vector2f out = NormalizeSafe(next.position - point.position);
    // The corners of right and left turns, for lines that come in upwards, to the right, downwards and to the left.
    constexpr int32_t kSlots[4][2] = {{0, 5}, {1, 7}, {3, 6}, {2, 4}};
    // Tested in this order, so a line that comes in at exactly 45 degrees between up and right
    // counts as upwards.
    const int side = in.y >= kCosineOfEighthTurn    ? 0
                     : in.x >= kCosineOfEighthTurn  ? 1
                     : -in.y >= kCosineOfEighthTurn ? 2
                                                    : 3;
    constexpr Vector2f kRightOf[4] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};
    // For a line that comes in upwards, a way out of (1, 0) gives 1 and so slot 0, and (-1, 0)
    // gives -1 and slot 5.
    const int32_t slot = kSlots[side][Dot(out, kRightOf[side]) > 0 ? 0 : 1];
    return m_Corners[slot].hasTexture ? slot : kNone;
}

void SpriteShapeBuilder::ChooseSprites()
{
    const auto count = uint32_t(m_Points.size());
    // The last sprite found. Points without one of their own keep it, so that FindSegments can
    // compare them with their neighbours.
    int32_t sprite = 0;
    for (uint32_t i = 0; i < count; ++i)
    {
        if (i == count - 1 && !m_Settings.isClosed)
            break;
        Point& point = m_Points[i];
        // The last point of a closed line is the first one again, so point 1 follows it.
        const Point& next = m_Points[i < count - 1 ? i + 1 : 1];
        const int32_t found = FindAngleRangeSprite(point.spriteVariant, NormalizeSafe(next.position - point.position));
        point.isDrawn = found != kNone;
        point.sprite = sprite = point.isDrawn ? found : sprite;
        point.corner = FindCorner(i);
    }
}

/// Divides the line into segments. Where it goes on smoothly, with the same sprite, so does the strip.
void SpriteShapeBuilder::FindSegments()
{
    // Needs the results of ChooseSprites(). Four points of an open line that go on smoothly with
    // one sprite make the single segment from 0 to 3.
    const auto count = uint32_t(m_Points.size());
    for (uint32_t i = 0; i < count; ++i)
    {
        Point& point = m_Points[i];
        const Point& previous = m_Points[i > 0 ? i - 1 : count - 1];
        if (!point.isDrawn)
            continue;
        const bool hasSameSprite = point.sprite == previous.sprite;
        // Strips of different sizes can't meet without a step, so the line breaks here. Sprites of
        // the same size get separate segments too, but the mode stays, and BuildStrip lets the end
        // of the strip lean towards what follows.
        if (point.mode == ShapeBuildPoint::kContinuous && !hasSameSprite &&
            m_Edges[point.sprite].size != m_Edges[previous.sprite].size)
            point.mode = ShapeBuildPoint::kBroken;
        if (i == count - 1)
            continue; // the first one again
        // Checking the end of the last segment keeps a strip from reaching across a part that
        // isn't drawn.
        if (point.mode == ShapeBuildPoint::kContinuous && hasSameSprite && !m_Segments.empty() &&
            m_Segments.back().last == i)
            m_Segments.back().last = i + 1;
        else
            m_Segments.push_back({i, i + 1, point.sprite});
    }
    // Comes last because the loop above compares the sprites as they were chosen. Segments keep
    // the sprite they were given; this changes what CutIntoTiles reads from the points.
    for (uint32_t i = 0; i < count; ++i)
        if (m_Points[i].mode == ShapeBuildPoint::kBevel)
            m_Points[i].sprite = m_Points[i > 0 ? i - 1 : count - 1].sprite;
}
