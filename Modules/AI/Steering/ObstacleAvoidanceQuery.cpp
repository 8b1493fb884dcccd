/*
 * Looks for the velocity with the lowest penalty, weighing how far it is from the wanted and the
 * current one against how soon it runs into something. Reset sets up the agent's own frame and
 * empties the lists, and the Add methods bring things into that frame. SampleVelocityAdaptive then
 * packs the circles in fours and tries velocities in ever smaller patterns, with GetFreeTime
 * measuring each that still has a chance. Everything must be added after Reset and before the
 * search, because the packed circles are a copy made at its start.
 */
#include "Modules/AI/Steering/ObstacleAvoidanceQuery.h"

#include "Modules/AI/NavMesh/NavMeshCarveShape.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cmath>

namespace
{
// This is finite and gets passed on unchanged, so that it can be compared with ==. Its negative
// marks a contact that began at no particular time.
constexpr float kNever = __FLT_MAX__;
constexpr float kTouchSqr = 0.0025F; // within 0.05 m

Vector2f Flat(const Vector3f& v)
{
    return Vector2f(v.x, v.z);
}

/// The squared distance from a segment to the agent, who stands in the origin.
float DistanceSqr(const Vector2f& start, const Vector2f& end)
{
    const Vector2f d = end - start;
    const float length = Dot(d, d);
    // `length` is squared, which makes the quotient the part of the way along the segment. From
    // (-1, 2) to (3, 2) it is 4 / 16 = 0.25, the nearest point is (0, 2), and the result is 4. A
    // segment without length is just its start.
    return SqrMagnitude(length > 0 ? start + d * std::clamp(-Dot(start, d) / length, 0.0F, 1.0F) : start);
}

/// The time span in which two things touch.
struct Contact
{
    // As it starts, the contact is empty, and GetTime gives kNever. When things overlap, an enter
    // of -1 gives 2/3 with an exit of 3, but 4 with an exit of 0.5. A contact wholly in the past
    // gives kNever.
    float enter = kNever, exit = -kNever;

    /// The time until they touch. Those that overlap already count as near: the longer they still will, the nearer.
    float GetTime() const { return enter < 0 && exit > 0 ? -2 * enter / exit : enter >= 0 ? enter : kNever; }
};

Contact SweepCircle(const Vector2f& position, const Vector2f& velocity, float radius)
{
    // Solves |position - velocity * t| = radius for t. A circle of radius 1 at (5, 0), approached
    // at (2, 0), has a = 4, b = 10 and d = 100 - 4 * 24 = 4, so the contact lasts from 2 to 3.
    const float a = Dot(velocity, velocity), b = Dot(velocity, position);
    const float d = b * b - a * (Dot(position, position) - radius * radius);
    // Below a relative speed of 0.01 nothing is ever met, not even what overlaps, and the division
    // stays away from 0. A negative d means that the path misses the circle.
    if (a < 0.0001F || d < 0)
        return {};
    const float root = std::sqrt(d);
    return {(b - root) / a, (b + root) / a};
}

/// Limits the contact to the time in which |position + velocity * t| <= reach.
void CutSlab(Contact& contact, float position, float velocity, float reach)
{
    if (std::abs(velocity) <= 1e-6F)
        return;
    // A negative velocity crosses the far side first, hence the minimum and maximum. From -5 at
    // velocity 2 with a reach of 1, the contact is cut to 2 to 3.
    const float t0 = (-reach - position) / velocity, t1 = (reach - position) / velocity;
    contact.enter = std::max(contact.enter, std::min(t0, t1));
    contact.exit = std::min(contact.exit, std::max(t0, t1));
}

/// Velocities to try: rings around the middle, turned to where the agent wants to go. The outer one has the radius 1.
struct VelocityPattern
{
    VelocityPattern(const ObstacleAvoidanceParams& params, const Vector2f& desired)
    {
        // The clamps keep the count within the array, 1 + 7 * 3 = 22, and the divisors above 0.
        const int divisions = std::clamp<int>(params.m_SampleDivisions, 1, kMaxDivisions);
        const int rings = std::clamp<int>(params.m_SampleRings, 1, kMaxRings);
        velocities[count++] = Vector2f::kZero;
        const float step = 2 * kPi / float(divisions), base = std::atan2(desired.y, desired.x);
        for (int ring = 0; ring < rings; ++ring)
        {
            // Three rings have the radii 1, 2/3 and 1/3. Every second ring is turned by half a
            // step, so that its directions fall between those of its neighbours.
            const float radius = float(rings - ring) / float(rings);
            float angle = base + (ring & 1 ? step * 0.5F : 0);
            for (int i = 0; i < divisions; ++i, angle += step)
                velocities[count++] = Vector2f(std::cos(angle), std::sin(angle)) * radius;
        }
    }

    static constexpr int kMaxDivisions = 7, kMaxRings = 3;
    Vector2f velocities[1 + kMaxDivisions * kMaxRings];
    int count = 0;
};
} // namespace

void ObstacleAvoidanceQuery::Reset(const Vector3f& position, const Quaternionf& surfaceRotation, float radius,
                                   float height)
{
    // Only the counts are reset. The packed circles keep old values until PrepareCircles writes
    // them again.
    m_Circles.count = m_Walls.count = m_MovingSegments.count = 0;
    m_WorldToLocal.SetTRInverse(position, surfaceRotation);
    m_AgentRadius = radius;
    m_AgentHeight = height;
}

Vector2f ObstacleAvoidanceQuery::ToLocalDirection(const Vector3f& direction) const
{
    // A direction is turned but not moved, and its part along the agent's up axis is dropped.
    return Flat(m_WorldToLocal.MultiplyVector3(direction));
}

void ObstacleAvoidanceQuery::AddCircle(const Vector3f& position, const Vector3f& velocity, float radius, float weight)
{
    // A full list ignores what is added to it, without telling the caller.
    m_Circles.Add({Flat(m_WorldToLocal.MultiplyPoint3(position)), ToLocalDirection(velocity), radius, weight});
}

void ObstacleAvoidanceQuery::AddWall(const Vector3f& start, const Vector3f& end)
{
    Vector2f p = Flat(m_WorldToLocal.MultiplyPoint3(start)), q = Flat(m_WorldToLocal.MultiplyPoint3(end));
    const Vector2f d = q - p;
    if (DistanceSqr(p, q) < kTouchSqr)
    {
        // The agent stands in the wall, or almost: the wall is moved out of its way.
        const Vector2f direction = NormalizeSafe(d);
        // The agent ends up at least 0.025 to the right of the wall. If it stands 0.02 to the
        // left, the wall moves by 0.045; if it is 0.03 to the right already, the wall stays.
        const float shift = std::max(0.0F, Cross(direction, -q) + 0.025F);
        const Vector2f offset = Vector2f(-direction.y, direction.x) * shift;
        p += offset;
        q += offset;
    }
    else if (Cross(-p, d) < 0)
    {
        return;
    }
    constexpr float kWallWeight = 0.5F; // walls count as twice as far
    m_Walls.Add({p, q, kWallWeight});
}

void ObstacleAvoidanceQuery::AddMovingSegment(const Vector2f& start, const Vector2f& end, const Vector2f& velocity,
                                              float radius)
{
    const float length = Magnitude(end - start);
    const bool hasLength = length >= 1e-6F;
    // A half length of 0 tells GetFreeTime to treat the segment as a circle, as it has no
    // direction then.
    m_MovingSegments.Add({start, end, velocity, radius, (start + end) * 0.5F,
                          hasLength ? (end - start) / length : Vector2f::kZero, hasLength ? length * 0.5F : 0});
}

void ObstacleAvoidanceQuery::AddCapsuleObstacle(const Vector3f& center, const Vector3f& size, const Vector3f& axis,
                                                const Vector3f& velocity)
{
    Vector2f points[2];
    float radius;
    // Only the part between the agent's feet and its height counts. The sizes aren't transformed,
    // because a rotation leaves lengths alone.
    const int count = CalcCapsuleSlab(points, radius, m_WorldToLocal.MultiplyPoint3(center), size,
                                      m_WorldToLocal.MultiplyVector3(axis), 0, m_AgentHeight);
    const Vector2f localVelocity = ToLocalDirection(velocity);
    // The circles round off the ends, while the segment covers the sides between them. The weight
    // is 1 because an obstacle doesn't make way.
    for (int i = 0; i < count; ++i)
        m_Circles.Add({points[i], localVelocity, m_AgentRadius + radius, 1});
    if (count == 2)
        AddMovingSegment(points[0], points[1], localVelocity, m_AgentRadius + radius);
}

void ObstacleAvoidanceQuery::AddBoxObstacle(const Vector3f& center, const Vector3f& size, const Vector3f& xAxis,
                                            const Vector3f& yAxis, const Vector3f& zAxis, const Vector3f& velocity)
{
    Vector3f corners[8];
    CalcBoxCorners(corners, m_WorldToLocal.MultiplyPoint3(center), size, m_WorldToLocal.MultiplyVector3(xAxis),
                   m_WorldToLocal.MultiplyVector3(yAxis), m_WorldToLocal.MultiplyVector3(zAxis));
    dynamic_array<Segment2D> segments(kMemTempAlloc);
    dynamic_array<Vector2f> points(kMemTempAlloc);
    const int count = CalcBoxSlabSegments(segments, points, corners, 0, m_AgentHeight, m_AgentRadius);

    // Only what faces the agent can be run into.
    const auto faces = [&](int i)
    {
        // The points form a closed outline, and edge i runs from point i to the next. The side
        // test is the reverse of the one in AddWall, so the outside has to be on the left of an
        // edge.
        const Vector2f &start = points[i], &end = points[(i + 1) % count];
        return Cross(-start, end - start) <= 0 || DistanceSqr(start, end) < kTouchSqr;
    };
    const Vector2f localVelocity = ToLocalDirection(velocity);
    for (int i = 0; i < count; ++i)
    {
        // Each corner adds the edge that leads to it, so that no edge is added twice. Its circle
        // is needed if either of its two edges faces the agent.
        const int previous = (i + count - 1) % count;
        const bool isBehindFace = faces(previous);
        if (isBehindFace)
            AddMovingSegment(points[previous], points[i], localVelocity, m_AgentRadius);
        if (isBehindFace || faces(i))
            m_Circles.Add({points[i], localVelocity, m_AgentRadius, 1});
    }
}

Vector3f ObstacleAvoidanceQuery::SampleVelocityAdaptive(const Vector3f& velocity, const Vector3f& desiredVelocity,
                                                        const ObstacleAvoidanceParams& params, float maxSpeed,
                                                        float horizon, int32_t* sampleCount)
{
    int32_t ignored;
    int32_t& samples = sampleCount ? *sampleCount : ignored;
    samples = 0;
    // Moving segments needn't be checked, since whatever adds one adds circles as well. The wanted
    // velocity is returned as it is here, without a limit to the maximum speed.
    if (horizon < 1e-5F || (m_Circles.count == 0 && m_Walls.count == 0))
        return desiredVelocity;
    if (maxSpeed < 1e-5F)
        return Vector3f::kZero;
    m_Params = params;
    m_Horizon = horizon;
    m_InvHorizon = 1 / horizon;
    m_InvMaxSpeed = 1 / maxSpeed;
    const Vector2f current = ToLocalDirection(velocity), desired = ToLocalDirection(desiredVelocity);
    // This has to come before the first GetFreeTime, which reads the packed circles.
    PrepareCircles(current);
    const Matrix4x4f& m = m_WorldToLocal; // a pure rotation: its rows are the inverse's columns
    const auto toWorld = [&](const Vector2f& direction)
    {
        return Vector3f(m.Get(0, 0), m.Get(0, 1), m.Get(0, 2)) * direction.x +
               Vector3f(m.Get(2, 0), m.Get(2, 1), m.Get(2, 2)) * direction.y;
    };
    const float limitSqr = (maxSpeed + 0.001F) * (maxSpeed + 0.001F);
    // Leaving the wanted velocity costs more than coming closer to the current one can gain, as
    // long as its weight is the greater. GetFreeTime starts with the horizon and only lowers it,
    // so the exact comparison holds when nothing is hit.
    if (params.m_DesiredVelocityWeight > params.m_CurrentVelocityWeight && SqrMagnitude(desired) <= limitSqr &&
        GetFreeTime(desired) == horizon)
    {
        samples = 1;
        return toWorld(desired); // nothing is in the way, so that nothing is better
    }

    const VelocityPattern pattern(params, desired);

    // All lean to the same side: two who meet don't dance.
    Vector2f center = desired * params.m_SampleCenterScale + Vector2f(desired.y, -desired.x) * 0.04F;
    // At a scale of 0.7 and a maximum speed of 3.5, the outer ring starts at 1.05 and shrinks to
    // 0.525 and 0.2625.
    float radius = (1 - params.m_SampleCenterScale) * maxSpeed;
    for (int depth = 0; depth < params.m_SampleDepth; ++depth, radius *= 0.5F)
    {
        Vector2f best = Vector2f::kZero;
        float least = kNever;
        for (int i = 0; i < pattern.count; ++i)
        {
            // The wanted velocity takes the place of the middle in the first round and is exempt
            // from the limit. Later rounds try their middle, the best so far, again, so that it
            // isn't lost while it keeps to the limit.
            const bool isDesired = depth == 0 && i == 0;
            const Vector2f candidate = isDesired ? desired : center + pattern.velocities[i] * radius;
            if (!isDesired && SqrMagnitude(candidate) > limitSqr)
                continue;
            const float penalty = ProcessSample(candidate, current, desired, least);
            ++samples;
            if (penalty < least)
            {
                least = penalty;
                best = candidate;
            }
        }
        center = best;
    }
    return toWorld(center);
}

void ObstacleAvoidanceQuery::PrepareCircles(const Vector2f& velocity)
{
    for (int32_t i = 0; i < RoundUp(m_Circles.count, 4); ++i)
    {
        const Circle& circle = m_Circles.items[std::min(i, m_Circles.count - 1)]; // the last one may count again
        // At a weight of 0.5, an agent moving at 2 towards somebody coming at -2 meets a circle
        // that stands still, since each does half of the evading. At a weight of 1 the circle
        // keeps its full velocity.
        const Vector2f met = velocity * (1 - circle.weight) + circle.velocity * circle.weight;
        FourCircles& four = m_FourCircles[i / 4];
        four.x[i % 4] = circle.position.x;
        four.y[i % 4] = circle.position.y;
        four.velocityX[i % 4] = met.x;
        four.velocityY[i % 4] = met.y;
        four.gapSqr[i % 4] = SqrMagnitude(circle.position) - circle.radius * circle.radius;
    }
}

/// Does the same for four circles at once as Contact::GetTime does for one.
Float4 ObstacleAvoidanceQuery::FourCircles::GetContactTimes(const Vector2f& candidate) const
{
    const Float4 vx = candidate.x - velocityX, vy = candidate.y - velocityY;
    const Float4 a = vx * vx + vy * vy, b = vx * x + vy * y, d = b * b - a * gapSqr;
    // Lanes without a solution may hold NaN or infinity here. The last selection replaces them
    // with never.
    const Float4 root = SquareRoot(d), enter = (b - root) / a, exit = (b + root) / a;
    const Float4 never = Splat(kNever);
    const Float4 later = enter >= 0 ? enter : never;
    const Float4 times = (enter < 0) & (exit > 0) ? -2 * enter / exit : later;
    return (a < 0.0001F) | (d < 0) ? never : times;
}

float ObstacleAvoidanceQuery::ProcessSample(const Vector2f& candidate, const Vector2f& velocity,
                                            const Vector2f& desiredVelocity, float least) const
{
    const float change = m_Params.m_DesiredVelocityWeight * Magnitude(candidate - desiredVelocity) * m_InvMaxSpeed +
                         m_Params.m_CurrentVelocityWeight * Magnitude(candidate - velocity) * m_InvMaxSpeed;
    // The 0.1 keeps the penalty finite for a hit at once: at a weight of 2 that costs 20, and a
    // free way up to the horizon about 1.82.
    const auto getPenalty = [&](float time)
    { return change + m_Params.m_ImpactTimeWeight / (time * m_InvHorizon + 0.1F); };
    // No free time is longer than the horizon, so this is the least the candidate can cost. If
    // that doesn't beat `least`, the search for hits is skipped, and the caller rejects the value
    // anyway.
    const float lowest = getPenalty(m_Horizon);
    return lowest < least ? getPenalty(GetFreeTime(candidate)) : lowest;
}

float ObstacleAvoidanceQuery::GetFreeTime(const Vector2f& candidate) const
{
    float time = m_Horizon;
    Float4 times = Splat(time);
    for (int32_t i = 0; i < m_Circles.count; i += 4)
    {
        const Float4 contacts = m_FourCircles[i / 4].GetContactTimes(candidate);
        times = contacts < times ? contacts : times;
    }
    time = std::min({times[0], times[1], times[2], times[3]});

    for (const MovingSegment& segment : m_MovingSegments)
    {
        const Vector2f relative = candidate - segment.velocity;
        Contact contact;
        if (segment.halfLength == 0)
        {
            contact = SweepCircle(segment.center, relative, segment.radius);
        }
        else
        {
            // Seen from the segment, the agent has to be within the half length along it and
            // within the radius across it at the same time, so both cuts narrow one contact that
            // starts out as all time.
            contact = {-kNever, kNever};
            CutSlab(contact, -Dot(segment.center, segment.direction), Dot(relative, segment.direction),
                    segment.halfLength);
            CutSlab(contact, -Cross(segment.direction, segment.center), Cross(segment.direction, relative),
                    segment.radius);
            if (contact.enter > contact.exit || contact.enter == -kNever)
                continue;
        }
        // A hit in the middle counts as twice as close as one at an end: that is soon passed.
        const float hit = contact.GetTime();
        // This has to leave before the place of the hit is worked out, where so large a time could
        // overflow.
        if (hit == kNever)
            continue;
        const Vector2f along = segment.end - segment.start;
        const float length = Dot(along, along);
        // `s` tells where along the segment the hit is: 0.25 gives a factor of 0.25 * 0.5 + 0.5 =
        // 0.625.
        const float s = length > 0 ? std::clamp(Dot(relative * hit - segment.start, along) / length, 0.0F, 1.0F) : 0;
        time = std::min(time, hit * ((1 - 2 * s) * (1 - 2 * s) * 0.5F + 0.5F));
    }

    for (const Wall& wall : m_Walls)
    {
        const Vector2f along = wall.end - wall.start;
        const float cross = Cross(candidate, along);
        // A candidate that runs along the wall or stands still never crosses it, and would divide
        // by 0.
        if (std::abs(cross) < 1e-6F)
            continue;
        // Solves candidate * hit = start + along * s, with the agent as a point. For a wall from
        // (-1, 2) to (1, 2) and the candidate (0, 1), hit is 2 and s is 0.5; the weight of 0.5
        // makes it 4.
        const float hit = Cross(wall.start, along) / cross, s = Cross(wall.start, candidate) / cross;
        if (hit >= 0 && s >= 0 && s <= 1)
            time = std::min(time, hit / wall.weight);
    }
    return time;
}
