#include "Modules/Physics2D/Queries/SceneQuery2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/TimeOfImpact2D.h"
#include "Runtime/BaseClasses/ObjectAge.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/HashSet.h"

#include <algorithm>
#include <cmath>

SceneQuery2D::SceneQuery2D(const PhysicsSceneWorld* scene, const ContactFilter2D& filter)
    : m_Scene(scene && !scene->IsEmpty() ? scene : nullptr), m_Filter(filter)
{
    m_Filter.CheckConsistency();
    if (m_Scene)
        GetPhysics2DManager()->AutoSyncTransforms();
}

SceneQuery2D& SceneQuery2D::Ignore(const Collider2D* collider, const PhysicsBody2D* body)
{
    m_IgnoredCollider = collider;
    m_IgnoredBody = body;
    return *this;
}

SceneQuery2D& SceneQuery2D::StartInColliders()
{
    m_StartsInColliders = true;
    return *this;
}

bool SceneQuery2D::StartsInColliders() const
{
    const Physics2DSettings* settings = GetPhysics2DSettings();
    return m_StartsInColliders || !settings || settings->GetQueriesStartInColliders();
}

bool SceneQuery2D::Accepts(const PhysicsFixture2D& fixture) const
{
    return !m_Filter.RejectsTrigger(fixture) && fixture.collider != m_IgnoredCollider &&
           !(m_IgnoredBody && fixture.body == m_IgnoredBody) && !m_Filter.Rejects(*fixture.collider);
}

/// Most colliders appear in the broad phase once. Only the others can be found again.
static bool HasSeveralPieces(const PhysicsFixture2D& fixture)
{
    return fixture.proxyCount > 1 || fixture.collider->GetShapes().size() > 1;
}

/// Of what lies at the same depth, the newest comes first, as it lies on top. Which one the solver finds first may
/// change whenever something moves elsewhere.
static bool IsBefore(float depthA, const Collider2D& a, float depthB, const Collider2D& b)
{
    return depthA != depthB ? depthA < depthB : GetObjectAge(a.GetInstanceID()) > GetObjectAge(b.GetInstanceID());
}

// --- Overlaps ---

static void SortByDepth(SceneQuery2D::Colliders& colliders)
{
    if (colliders.size() < 2)
        return;
    struct Entry
    {
        float depth;
        Collider2D* collider;
    };
    dynamic_array<Entry> entries(kMemTempAlloc);
    entries.reserve(colliders.size());
    for (Collider2D* collider : colliders)
    {
        const float depth = GetDepth2D(*collider);
        entries.push_back({std::isnan(depth) ? std::numeric_limits<float>::infinity() : depth, collider});
    }
    std::sort(entries.begin(), entries.end(),
              [](const Entry& a, const Entry& b) { return IsBefore(a.depth, *a.collider, b.depth, *b.collider); });
    std::transform(entries.begin(), entries.end(), colliders.begin(),
                   [](const Entry& entry) { return entry.collider; });
}

/// `test` looks at a child of a fixture.
template <class Test>
SceneQuery2D::Colliders SceneQuery2D::Overlap(const AABB2D& box, const Test& test) const
{
    Colliders colliders(kMemTempAlloc);
    core::hash_set<const Collider2D*> foundInPieces(kMemTempAlloc);
    m_Scene->GetWorld()->QueryAABB(box,
                                   [&](const FixtureProxy2D& proxy)
                                   {
                                       const PhysicsFixture2D& fixture = *proxy.fixture;
                                       if (!Accepts(fixture))
                                           return true;
                                       const bool hasSeveralPieces = HasSeveralPieces(fixture);
                                       if ((hasSeveralPieces && foundInPieces.contains(fixture.collider)) ||
                                           !test(fixture, proxy.childIndex))
                                           return true;
                                       colliders.push_back(fixture.collider);
                                       if (hasSeveralPieces)
                                           foundInPieces.insert(fixture.collider);
                                       return true;
                                   });
    SortByDepth(colliders);
    return colliders;
}

SceneQuery2D::Colliders SceneQuery2D::OverlapPoint(const Vector2f& point) const
{
    if (IsFutile() || !IsFinite(point))
        return Colliders(kMemTempAlloc);
    return Overlap({point, point}, [&](const PhysicsFixture2D& fixture, int32_t)
                   { return fixture.shape->TestPoint(fixture.body->transform, point); });
}

SceneQuery2D::Colliders SceneQuery2D::OverlapShape(const Shape2D& shape, const Transform2D& transform) const
{
    const AABB2D box = shape.ComputeAABB(transform, 0, true);
    if (IsFutile() || !IsFinite(box.upperBound - box.lowerBound))
        return Colliders(kMemTempAlloc);
    return Overlap(box, [&](const PhysicsFixture2D& fixture, int32_t child)
                   { return TestOverlap(shape, 0, *fixture.shape, child, transform, fixture.body->transform); });
}

SceneQuery2D::Colliders SceneQuery2D::OverlapCollider(const Collider2D& collider) const
{
    const auto& shapes = collider.GetShapes();
    if (IsFutile() || shapes.empty())
        return Colliders(kMemTempAlloc);
    const Transform2D& transform = shapes[0]->body->transform;
    return Overlap(
        GetShapesAABB(shapes, true),
        [&](const PhysicsFixture2D& fixture, int32_t child)
        {
            for (const PhysicsFixture2D* own : shapes)
                for (int32_t ownChild = 0; ownChild < own->shape->GetChildCount(); ++ownChild)
                    if (TestOverlap(*own->shape, ownChild, *fixture.shape, child, transform, fixture.body->transform))
                        return true;
            return false;
        });
}

// --- Lines ---

/// The vector with length 1. Only 0 has no direction.
template <class Vector>
static Vector GetUnit(const Vector& v)
{
    const float squared = SqrMagnitude(v);
    return squared != 0 ? v * (1 / std::sqrt(squared)) : v;
}

static void SortByFraction(SceneQuery2D::Hits& hits, size_t capacity)
{
    std::sort(hits.begin(), hits.end(),
              [](const RaycastHit2D& a, const RaycastHit2D& b) { return a.fraction < b.fraction; });
    hits.resize(std::min(hits.size(), capacity));
}

void SceneQuery2D::AddStartHits(const Vector2f& start, const Vector2f& end, Hits& hits) const
{
    const Vector2f back = start - end;
    const Vector2f normal = Magnitude(back) > kSolverEpsilon ? Normalize(back) : Vector2f::kZero;
    for (const Collider2D* collider : OverlapPoint(start))
        hits.push_back({.centroid = start, .point = start, .normal = normal, .colliderID = collider->GetInstanceID()});
}

SceneQuery2D::Hits SceneQuery2D::Linecast(const Vector2f& start, const Vector2f& end, size_t capacity) const
{
    Hits hits(kMemTempAlloc);
    if (IsFutile() || capacity == 0 || !IsFinite(start) || !IsFinite(end))
        return hits;
    if (StartsInColliders())
        AddStartHits(start, end, hits);
    const size_t startCount = hits.size();
    if (!(Magnitude(end - start) > kSolverEpsilon) || startCount >= capacity)
    {
        hits.resize(std::min(startCount, capacity));
        return hits;
    }
    core::hash_map<int32_t, uint32_t> hitsOfPieces(kMemTempAlloc);
    m_Scene->GetWorld()->RayCast(
        start, end,
        [&](const PhysicsFixture2D& fixture, const Vector2f& point, const Vector2f& normal, float fraction) -> float
        {
            constexpr float kGoOn = -1;
            const int32_t id = fixture.collider->GetInstanceID();
            if (!Accepts(fixture) || m_Filter.RejectsNormal(normal) ||
                std::any_of(hits.begin(), hits.begin() + startCount,
                            [id](const RaycastHit2D& hit) { return hit.colliderID == id; }))
                return kGoOn;
            const RaycastHit2D hit = {.centroid = point,
                                      .point = point,
                                      .normal = normal,
                                      .distance = fraction > 0 ? Magnitude(point - start) : 0,
                                      .fraction = fraction,
                                      .colliderID = id};
            if (capacity == 1) // the ray ends here from now on
            {
                hits.resize(1);
                hits[0] = hit;
                return fraction;
            }
            if (!HasSeveralPieces(fixture))
            {
                hits.push_back(hit);
                return kGoOn;
            }
            const auto [found, isNew] = hitsOfPieces.insert(id, uint32_t(hits.size()));
            if (isNew)
                hits.push_back(hit);
            else if (fraction < hits[found->second].fraction)
                hits[found->second] = hit;
            return kGoOn;
        });
    SortByFraction(hits, capacity);
    return hits;
}

/// Turns the fractions of an endless way into distances.
static void ScaleFractions(SceneQuery2D::Hits& hits, float distance)
{
    if (distance == std::numeric_limits<float>::infinity())
        for (RaycastHit2D& hit : hits)
            hit.fraction *= kEndlessDistance2D;
}

static float LimitDistance(float distance)
{
    return distance == std::numeric_limits<float>::infinity() ? kEndlessDistance2D : distance;
}

SceneQuery2D::Hits SceneQuery2D::Raycast(const Vector2f& origin, const Vector2f& direction, float distance,
                                         size_t capacity) const
{
    const Vector2f unit = GetUnit(direction);
    Vector2f end = origin + unit * LimitDistance(distance);
    if (!std::isfinite(Magnitude(end - origin)))
        end = origin + unit * kEndlessDistance2D;
    Hits hits = Linecast(origin, end, capacity);
    ScaleFractions(hits, distance);
    return hits;
}

SceneQuery2D::Hits SceneQuery2D::RayIntersection(const Vector3f& origin, const Vector3f& direction,
                                                 float distance) const
{
    constexpr float kFlattest = 1e-6F;
    const Vector3f unit = GetUnit(direction);
    const Vector3f end = origin + unit * LimitDistance(distance);
    Hits found(kMemTempAlloc);
    if (IsFutile() || !(std::abs(end.z - origin.z) > kFlattest) || !(std::abs(unit.z) > kFlattest))
        return found;
    SceneQuery2D flat = *this;
    flat.m_Filter.filterDepth = true;
    flat.m_Filter.outsideDepth = false;
    flat.m_Filter.minDepth = origin.z;
    flat.m_Filter.maxDepth = end.z;
    flat.m_Filter.CheckConsistency();
    flat.StartInColliders();

    struct Entry
    {
        RaycastHit2D hit;
        const Collider2D* collider;
        float way; ///< along the ray, to the collider's depth
    };
    dynamic_array<Entry> entries(kMemTempAlloc);
    for (const RaycastHit2D& hit : flat.Linecast(Vector2f(origin.x, origin.y), Vector2f(end.x, end.y)))
    {
        const auto* collider = static_cast<const Collider2D*>(Object::FindLoaded(hit.colliderID));
        const float way = (GetDepth2D(*collider) - origin.z) / unit.z;
        if (way > 0)
            entries.push_back({hit, collider, way});
    }
    std::sort(entries.begin(), entries.end(),
              [](const Entry& a, const Entry& b) { return IsBefore(a.way, *a.collider, b.way, *b.collider); });
    const float scale = distance < std::numeric_limits<float>::infinity() ? 1 / distance : 1;
    for (Entry& entry : entries)
    {
        entry.hit.point = Vector2f(origin.x + unit.x * entry.way, origin.y + unit.y * entry.way);
        entry.hit.distance = entry.way;
        entry.hit.fraction = entry.way * scale;
        if (entry.collider->OverlapPoint(entry.hit.point))
            found.push_back(entry.hit);
    }
    return found;
}

// --- Moving shapes ---

namespace
{
struct Candidate
{
    const FixtureProxy2D* proxy;
    float t;
};

/// A shape on its way.
struct MovingShape
{
    MovingShape(Shape2D& movingShape, const Transform2D& startTransform, const Vector2f& endPosition);

    /// Finds when the shape first meets a child. Returns false when it never does.
    bool FindTime(const FixtureProxy2D& child, bool startsInColliders, float& t) const;
    /// Returns false when they don't quite touch.
    bool BuildHit(const Candidate& candidate, const ContactFilter2D& filter, RaycastHit2D& hit);

    PhysicsFixture2D fixture;
    DistanceProxy2D proxy;
    Transform2D start;
    Vector2f end;
    Sweep2D sweep;
};

MovingShape::MovingShape(Shape2D& movingShape, const Transform2D& startTransform, const Vector2f& endPosition)
    : proxy(movingShape, 0), start(startTransform), end(endPosition)
{
    fixture.shape = &movingShape;
    const float angle = std::atan2(start.rotation.s, start.rotation.c);
    sweep = {.localCenter = Vector2f::kZero, .c0 = start.position, .c = end, .a0 = angle, .a = angle, .alpha0 = 0};
}

bool MovingShape::FindTime(const FixtureProxy2D& child, bool startsInColliders, float& t) const
{
    constexpr float kAtOnce = 1.1920929e-06F;
    const PhysicsFixture2D& other = *child.fixture;
    Sweep2D still = other.body->sweep;
    still.c0 = still.c;
    still.a0 = still.a;
    still.alpha0 = 0;
    const DistanceProxy2D otherProxy(*other.shape, child.childIndex);
    const TOIOutput2D impact =
        TimeOfImpact({.proxyA = proxy, .proxyB = otherProxy, .sweepA = sweep, .sweepB = still, .tMax = 1});
    t = impact.t;
    if (impact.state == TOIOutput2D::kOverlapped)
        return startsInColliders;
    if (impact.state != TOIOutput2D::kTouching)
        return false;
    return t > kAtOnce || startsInColliders ||
           !TestOverlap(*fixture.shape, 0, *other.shape, child.childIndex, start, other.body->transform);
}

bool MovingShape::BuildHit(const Candidate& candidate, const ContactFilter2D& filter, RaycastHit2D& hit)
{
    constexpr float kReach = 0.0025F, kAlmostEven = 2.5e-05F;
    PhysicsFixture2D& other = *candidate.proxy->fixture;
    const float t = candidate.t;
    const Transform2D there = {start.position * (1 - t) + end * t, start.rotation};
    WorldManifold2D manifold;
    const auto touch = [&] {
        return FindContactPoints(fixture, 0, there, other, candidate.proxy->childIndex, other.body->transform,
                                 manifold);
    };
    int32_t pointCount = touch();
    if (pointCount == 0)
    {
        const float radius = fixture.shape->radius;
        fixture.shape->radius += kReach;
        pointCount = touch();
        fixture.shape->radius = radius;
    }
    const Vector2f normal = -manifold.normal;
    if (pointCount == 0 || filter.RejectsNormal(normal))
        return false;

    Vector2f point = manifold.points[0];
    if (pointCount == 2)
    {
        const float difference = manifold.separations[0] - manifold.separations[1];
        if (std::abs(difference) <= kAlmostEven)
            point = 0.5F * (point + manifold.points[1]);
        else if (difference > 0)
            point = manifold.points[1];
    }
    hit = {.centroid = there.position,
           .point = point,
           .normal = normal,
           .distance = Magnitude(there.position - start.position),
           .fraction = t,
           .colliderID = other.collider->GetInstanceID()};
    return true;
}
} // namespace

SceneQuery2D::Hits SceneQuery2D::ShapeCast(Shape2D& shape, const Transform2D& start, const Vector2f& direction,
                                           float distance, size_t capacity) const
{
    Hits hits(kMemTempAlloc);
    const Vector2f way = GetUnit(direction) * LimitDistance(distance);
    const AABB2D box = shape.ComputeAABB(start, 0, true);
    if (IsFutile() || capacity == 0 || !IsFinite(way) || !IsFinite(box.upperBound - box.lowerBound))
        return hits;
    MovingShape moving(shape, start, start.position + way);
    const bool startsInColliders = StartsInColliders();
    dynamic_array<Candidate> candidates(kMemTempAlloc);
    m_Scene->GetWorld()->SweepAABB(
        box, way,
        [&](const FixtureProxy2D& proxy) -> float
        {
            constexpr float kGoOn = -1;
            Candidate candidate = {&proxy, 0};
            if (!Accepts(*proxy.fixture) || !moving.FindTime(proxy, startsInColliders, candidate.t))
                return kGoOn;
            if (capacity > 1)
            {
                candidates.push_back(candidate);
                return kGoOn;
            }
            RaycastHit2D hit;
            if ((!hits.empty() && hits[0].fraction <= candidate.t) || !moving.BuildHit(candidate, m_Filter, hit))
                return kGoOn;
            hits.resize(1);
            hits[0] = hit;
            return candidate.t; // the way ends here from now on
        });

    std::sort(candidates.begin(), candidates.end(), [](const Candidate& a, const Candidate& b) { return a.t < b.t; });
    core::hash_set<const Collider2D*> hitInPieces(kMemTempAlloc);
    for (const Candidate& candidate : candidates)
    {
        const PhysicsFixture2D& fixture = *candidate.proxy->fixture;
        const bool hasSeveralPieces = HasSeveralPieces(fixture);
        RaycastHit2D hit;
        if ((hasSeveralPieces && hitInPieces.contains(fixture.collider)) || !moving.BuildHit(candidate, m_Filter, hit))
            continue;
        hits.push_back(hit);
        if (hits.size() == capacity)
            break;
        if (hasSeveralPieces)
            hitInPieces.insert(fixture.collider);
    }
    ScaleFractions(hits, distance);
    return hits;
}

SceneQuery2D::Hits SceneQuery2D::ColliderCast(const Collider2D& collider, const Vector2f& direction, float distance,
                                              size_t capacity) const
{
    Hits merged(kMemTempAlloc);
    if (IsFutile() || collider.GetShapes().empty())
        return merged;
    core::hash_map<int32_t, uint32_t> indices(kMemTempAlloc);
    const auto cast = [&](Shape2D& shape)
    {
        for (const RaycastHit2D& hit : ShapeCast(shape, collider.GetShapeBody()->transform, direction, distance))
        {
            const auto [found, isNew] = indices.insert(hit.colliderID, uint32_t(merged.size()));
            if (isNew)
                merged.push_back(hit);
            else if (hit.distance < merged[found->second].distance)
                merged[found->second] = hit;
        }
    };
    for (const PhysicsFixture2D* fixture : collider.GetShapes())
    {
        if (fixture->shape->type != Shape2D::kChain)
        {
            cast(*fixture->shape);
            continue;
        }
        for (int32_t child = 0; child < fixture->shape->GetChildCount(); ++child)
        {
            EdgeShape2D edge = static_cast<const ChainShape2D*>(fixture->shape)->GetChildEdge(child);
            cast(edge);
        }
    }
    SortByFraction(merged, capacity);
    return merged;
}
