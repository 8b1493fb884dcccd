/*
 * Thins out a line by splitting it: the point farthest from the chord between two ends is kept if
 * it is beyond the tolerance, and the parts on both sides are then treated alike.
 * GeneratePointsToKeep goes from front to back with a stack of chord ends, and FindFarthest picks
 * each split. The chord classes measure in different units, so compare a measure only with
 * GetLimit of the same class.
 */
#include "Runtime/Math/LineUtility.h"

#include "Runtime/Math/Float4.h"

#include <algorithm>

namespace
{
/// Tells how far points are from the line through two others, four at a time: in multiples of their distance.
class Chord2D
{
public:
    using Point = Vector2f;

    Chord2D(const Vector2f& from, const Vector2f& to)
        : m_X(Splat(from.x)), m_Y(Splat(from.y)), m_Along(Splat(to.x - from.x)), m_Up(Splat(to.y - from.y))
    {
    }
    Float4 Measure(const Vector2f* points) const
    {
        const Float4 first = LoadFloat4(&points[0].x), second = LoadFloat4(&points[2].x);
        const Float4 x = Shuffle<0, 2, 4, 6>(first, second), y = Shuffle<1, 3, 5, 7>(first, second);
        // This cross product is the distance times the chord's length, which saves a division.
        // From (0, 0) to (10, 0), the point (3, 2) gives 20; for a tolerance of 0.1 the limit is
        // 1, so it is too far.
        return Abs((m_Y - y) * m_Along - (m_X - x) * m_Up);
    }
    float GetLimit(float tolerance) const { return tolerance * Magnitude(Vector2f(m_Along[0], m_Up[0])); }

private:
    Float4 m_X, m_Y, m_Along, m_Up;
};

/// The same with squares of distances.
class Chord3D
{
public:
    using Point = Vector3f;

    Chord3D(const Vector3f& from, const Vector3f& to)
    {
        // The two points must differ, or this divides by zero. The first chord leaves out ends
        // that lie on the start, and a split point is off the line through both ends.
        const Vector3f direction = (to - from) / Magnitude(to - from);
        for (int i = 0; i < 3; ++i)
        {
            m_From[i] = Splat(from[i]);
            m_Direction[i] = Splat(direction[i]);
        }
    }
    Float4 Measure(const Vector3f* points) const
    {
        const float* const words = &points[0].x;
        const Float4 a = LoadFloat4(words), b = LoadFloat4(words + 4), c = LoadFloat4(words + 8);
        // The loads hold x0 y0 z0 x1, y1 z1 x2 y2 and z2 x3 y3 z3. This makes y0 z0 y1 z1 and x2
        // y2 x3 y3, from which each axis then gets its four lanes.
        const Float4 yz01 = Shuffle<1, 2, 4, 5>(a, b), xy23 = Shuffle<2, 3, 5, 6>(b, c);
        const Float4 x = m_From[0] - Shuffle<0, 3, 4, 6>(a, xy23);
        const Float4 y = m_From[1] - Shuffle<0, 2, 5, 7>(yz01, xy23);
        const Float4 z = m_From[2] - Shuffle<1, 3, 4, 7>(yz01, c);
        const Float4 crossX = y * m_Direction[2] - z * m_Direction[1];
        const Float4 crossY = z * m_Direction[0] - x * m_Direction[2];
        const Float4 crossZ = x * m_Direction[1] - y * m_Direction[0];
        return crossX * crossX + crossY * crossY + crossZ * crossZ;
    }
    float GetLimit(float tolerance) const { return tolerance * tolerance; }

private:
    Float4 m_From[3], m_Direction[3];
};

float GetGreatest(Float4 v)
{
    return std::max(std::max(v[0], v[1]), std::max(v[2], v[3]));
}

/// The farthest of the points between two; the first one itself if all are near.
template <class Chord>
size_t FindFarthest(const typename Chord::Point* points, size_t first, size_t last, float tolerance)
{
    constexpr size_t kBlockSize = 64; // in which the point is looked for once it is known to be there
    const Chord chord(points[first], points[last]);
    const auto measureLast = [&](size_t i)
    {
        typename Chord::Point few[4];
        // Repeats the last inner point instead of reading past it: between 0 and 7, the second
        // group is 5, 6, 6, 6.
        for (size_t j = 0; j < 4; ++j)
            few[j] = points[std::min(i + j, last - 1)];
        return chord.Measure(few);
    };
    float greatest = -1;
    size_t farthest = first;
    for (size_t block = first + 1; block < last; block += kBlockSize)
    {
        const size_t end = std::min(block + kBlockSize, last);
        Float4 greatestHere = {};
        size_t i = block;
        for (; i + 4 <= end; i += 4)
        {
            const Float4 measure = chord.Measure(points + i);
            greatestHere = measure > greatestHere ? measure : greatestHere;
        }
        if (i < end)
        {
            const Float4 measure = measureLast(i);
            greatestHere = measure > greatestHere ? measure : greatestHere;
        }
        if (const float here = GetGreatest(greatestHere); here > greatest)
        {
            greatest = here;
            farthest = block;
        }
    }
    if (!(greatest > chord.GetLimit(tolerance)))
        return first;
    // Measures the same groups of four as the first pass, so that the floats come out equal and
    // `==` finds the greatest. For this, the block size must stay a multiple of 4.
    for (; farthest < last; farthest += 4)
    {
        const Float4 measure = farthest + 4 <= last ? chord.Measure(points + farthest) : measureLast(farthest);
        for (size_t lane = 0; lane < 4; ++lane)
            if (measure[lane] == greatest)
                return farthest + lane;
    }
    return first; // some points are NaN
}

/// This is the method of Ramer, Douglas and Peucker.
template <class Chord>
void GeneratePointsToKeep(const typename Chord::Point* points, size_t count, float tolerance,
                          dynamic_array<int32_t>& kept)
{
    constexpr float kSamePlace = 1e-12F; // squared
    kept.clear();
    if (count < 2)
        return;
    // A closed line has no direction from its start to its end.
    size_t chordEnd = count - 1;
    while (chordEnd > 0 && SqrMagnitude(points[chordEnd] - points[0]) <= kSamePlace)
        --chordEnd;
    kept.push_back(0);
    size_t first = 0;
    dynamic_array<size_t> ends(kMemTempAlloc);
    ends.push_back(chordEnd);
    while (!ends.empty())
    {
        // The nearest end is on top. If 0 to 10 is split at 4, the stack is 10, 4: the part up to
        // 4 is finished before 10 comes up again, which keeps the indices in order.
        const size_t last = ends.back();
        const size_t farthest = first + 1 < last ? FindFarthest<Chord>(points, first, last, tolerance) : first;
        if (farthest != first)
        {
            ends.push_back(farthest);
            continue;
        }
        kept.push_back(int32_t(last));
        first = last;
        ends.pop_back();
    }
    // Replaces `chordEnd`, which is an earlier point if the line is closed. A square whose point 4
    // lies on point 0 has 0, 1, 2, 3 here and ends with 0, 1, 2, 4.
    kept.back() = int32_t(count - 1);
}
} // namespace

void LineUtility::GeneratePointsToKeep2D(const Vector2f* points, size_t count, float tolerance,
                                         dynamic_array<int32_t>& kept)
{
    GeneratePointsToKeep<Chord2D>(points, count, tolerance, kept);
}

void LineUtility::GeneratePointsToKeep3D(const Vector3f* points, size_t count, float tolerance,
                                         dynamic_array<int32_t>& kept)
{
    GeneratePointsToKeep<Chord3D>(points, count, tolerance, kept);
}
