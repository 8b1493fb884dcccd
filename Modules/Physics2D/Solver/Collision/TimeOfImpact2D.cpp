#include "Modules/Physics2D/Solver/Collision/TimeOfImpact2D.h"

#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

namespace
{
/// Takes full turns out of the angles, for the sake of their precision.
void Normalize(Sweep2D& sweep)
{
    const float turns = kFullTurn * std::floor(sweep.a0 / kFullTurn);
    sweep.a0 -= turns;
    sweep.a -= turns;
}

/// How far two shapes are apart along an axis that stays fixed to one of them while they move.
class SeparationFunction
{
public:
    SeparationFunction(const SimplexCache2D& cache, const TOIInput2D& input, float t1);

    /// The deepest points at this time, and how far apart they are.
    float FindMinimumSeparation(int32_t& indexA, int32_t& indexB, float t) const;
    float Evaluate(int32_t indexA, int32_t indexB, float t) const;

private:
    enum Type
    {
        kPoints,
        kFaceA,
        kFaceB
    };

    const DistanceProxy2D& m_ProxyA;
    const DistanceProxy2D& m_ProxyB;
    const Sweep2D& m_SweepA;
    const Sweep2D& m_SweepB;
    Type m_Type;
    Vector2f m_LocalPoint = Vector2f::kZero;
    Vector2f m_Axis; ///< in the face's own frame; in the world for points
};

SeparationFunction::SeparationFunction(const SimplexCache2D& cache, const TOIInput2D& input, float t1)
    : m_ProxyA(input.proxyA), m_ProxyB(input.proxyB), m_SweepA(input.sweepA), m_SweepB(input.sweepB)
{
    const Transform2D transformA = m_SweepA.GetTransform(t1);
    const Transform2D transformB = m_SweepB.GetTransform(t1);
    if (cache.count == 1)
    {
        m_Type = kPoints;
        m_Axis = ToDirection(transformB.Apply(m_ProxyB.vertices[cache.indexB[0]]) -
                             transformA.Apply(m_ProxyA.vertices[cache.indexA[0]]));
        return;
    }

    const bool isFaceB = cache.indexA[0] == cache.indexA[1];
    const DistanceProxy2D& faceProxy = isFaceB ? m_ProxyB : m_ProxyA;
    const DistanceProxy2D& pointProxy = isFaceB ? m_ProxyA : m_ProxyB;
    const uint8_t* faceIndices = isFaceB ? cache.indexB : cache.indexA;
    const uint8_t pointIndex = isFaceB ? cache.indexA[0] : cache.indexB[0];
    const Transform2D& faceTransform = isFaceB ? transformB : transformA;
    const Transform2D& pointTransform = isFaceB ? transformA : transformB;

    const Vector2f& v1 = faceProxy.vertices[faceIndices[0]];
    const Vector2f& v2 = faceProxy.vertices[faceIndices[1]];
    m_Type = isFaceB ? kFaceB : kFaceA;
    m_LocalPoint = 0.5F * (v1 + v2);
    m_Axis = ToDirection(RightNormal(v2 - v1));
    const Vector2f toPoint = pointTransform.Apply(pointProxy.vertices[pointIndex]) - faceTransform.Apply(m_LocalPoint);
    if (Dot(toPoint, faceTransform.rotation.Apply(m_Axis)) < 0)
        m_Axis = -m_Axis;
}

float SeparationFunction::FindMinimumSeparation(int32_t& indexA, int32_t& indexB, float t) const
{
    const Rotation2D rotationA = m_SweepA.GetTransform(t).rotation;
    const Rotation2D rotationB = m_SweepB.GetTransform(t).rotation;
    const Vector2f axis = m_Type == kPoints  ? m_Axis
                          : m_Type == kFaceA ? rotationA.Apply(m_Axis)
                                             : -rotationB.Apply(m_Axis);
    indexA = m_Type == kFaceA ? -1 : m_ProxyA.GetSupport(rotationA.ApplyInverse(axis));
    indexB = m_Type == kFaceB ? -1 : m_ProxyB.GetSupport(rotationB.ApplyInverse(-axis));
    return Evaluate(indexA, indexB, t);
}

float SeparationFunction::Evaluate(int32_t indexA, int32_t indexB, float t) const
{
    const Transform2D transformA = m_SweepA.GetTransform(t);
    const Transform2D transformB = m_SweepB.GetTransform(t);
    const Vector2f pointA = transformA.Apply(m_Type == kFaceA ? m_LocalPoint : m_ProxyA.vertices[indexA]);
    const Vector2f pointB = transformB.Apply(m_Type == kFaceB ? m_LocalPoint : m_ProxyB.vertices[indexB]);
    switch (m_Type)
    {
    case kFaceA:
        return Dot(pointB - pointA, transformA.rotation.Apply(m_Axis));
    case kFaceB:
        return Dot(pointA - pointB, transformB.rotation.Apply(m_Axis));
    default:
        return Dot(pointB - pointA, m_Axis);
    }
}

/// Finds the moment at which the points are as far apart as the target. At one of the two times they are farther apart,
/// and at the other they are nearer.
float FindTimeOfSeparation(const SeparationFunction& function, int32_t indexA, int32_t indexB, float target,
                           float tolerance, float a1, float s1, float a2, float s2)
{
    constexpr int32_t kMaxIterations = 50;
    const float latest = a2;
    for (int32_t i = 0; i < kMaxIterations; ++i)
    {
        // The secant is quick, halving makes sure that it ends.
        const float t = i & 1 ? a1 + (target - s1) * (a2 - a1) / (s2 - s1) : 0.5F * (a1 + a2);
        const float s = function.Evaluate(indexA, indexB, t);
        if (std::abs(s - target) < tolerance)
            return t;
        if (s > target)
        {
            a1 = t;
            s1 = s;
        }
        else
        {
            a2 = t;
            s2 = s;
        }
    }
    return latest;
}
} // namespace

/// Advances step by step, and never past the time until which the nearest points still keep their distance.
TOIOutput2D TimeOfImpact(TOIInput2D input)
{
    constexpr int32_t kMaxIterations = 20, kMaxPushBacks = 8;
    Normalize(input.sweepA);
    Normalize(input.sweepB);
    // Near enough to touch, however thin their skins are.
    const float radius = input.proxyA.radius + input.proxyB.radius;
    const float target = std::max(radius - 3 * kLinearSlop, 0.25F * radius);
    const float tolerance = 0.25F * std::min(target, kLinearSlop);

    float t1 = 0;
    SimplexCache2D cache;
    for (int32_t iteration = 0; iteration < kMaxIterations; ++iteration)
    {
        const float distance = ComputeDistance(cache, {input.proxyA, input.proxyB, input.sweepA.GetTransform(t1),
                                                       input.sweepB.GetTransform(t1), false})
                                   .distance;
        if (distance <= 0)
            return {TOIOutput2D::kOverlapped, 0};
        if (distance < target + tolerance)
            return {TOIOutput2D::kTouching, t1};

        // Pull the end of the free way back until no other pair of points is too near there.
        const SeparationFunction function(cache, input, t1);
        float t2 = input.tMax;
        for (int32_t pushBack = 0; pushBack < kMaxPushBacks; ++pushBack)
        {
            int32_t indexA, indexB;
            const float s2 = function.FindMinimumSeparation(indexA, indexB, t2);
            if (s2 > target + tolerance)
                return {TOIOutput2D::kSeparated, input.tMax};
            if (s2 > target - tolerance)
            {
                t1 = t2;
                break;
            }
            const float s1 = function.Evaluate(indexA, indexB, t1);
            if (s1 < target - tolerance)
                return {TOIOutput2D::kFailed, t1};
            if (s1 <= target + tolerance)
                return {TOIOutput2D::kTouching, t1};
            t2 = FindTimeOfSeparation(function, indexA, indexB, target, tolerance, t1, s1, t2, s2);
        }
    }
    return {TOIOutput2D::kFailed, t1};
}
