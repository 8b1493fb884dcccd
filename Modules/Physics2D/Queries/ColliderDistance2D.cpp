#include "Modules/Physics2D/Queries/ColliderDistance2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/Distance2D.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"

#include <limits>

namespace
{
/// While it exists, the ends of a chain have no neighbours that could hide a contact.
class FreeChain
{
public:
    explicit FreeChain(Shape2D& shape)
        : m_Chain(shape.type == Shape2D::kChain ? static_cast<ChainShape2D*>(&shape) : nullptr)
    {
        if (!m_Chain)
            return;
        m_HadPrevious = std::exchange(m_Chain->hasPrevVertex, false);
        m_HadNext = std::exchange(m_Chain->hasNextVertex, false);
    }
    ~FreeChain()
    {
        if (!m_Chain)
            return;
        m_Chain->hasPrevVertex = m_HadPrevious;
        m_Chain->hasNextVertex = m_HadNext;
    }

private:
    ChainShape2D* m_Chain;
    bool m_HadPrevious = false;
    bool m_HadNext = false;
};

struct Child
{
    PhysicsFixture2D& fixture;
    int32_t index;
    const Transform2D& transform;
};

/// Returns false when no contact tells how far they overlap.
bool MeasureOverlap(const Child& a, const Child& b, ColliderDistance2D& result)
{
    const FreeChain freeA(*a.fixture.shape), freeB(*b.fixture.shape);
    WorldManifold2D manifold;
    const int32_t count = FindContactPoints(a.fixture, a.index, a.transform, b.fixture, b.index, b.transform, manifold);
    if (count == 0)
        return false;
    const float separation =
        count == 1 ? manifold.separations[0] : 0.5F * (manifold.separations[0] + manifold.separations[1]);
    const Vector2f middle = count == 1 ? manifold.points[0] : 0.5F * (manifold.points[0] + manifold.points[1]);
    const Vector2f half = 0.5F * separation * manifold.normal;
    result = {middle - half, middle + half, manifold.normal, separation, 1};
    return true;
}

ColliderDistance2D MeasureChildren(const Child& a, const Child& b)
{
    const DistanceProxy2D proxyA(*a.fixture.shape, a.index), proxyB(*b.fixture.shape, b.index);
    SimplexCache2D cache;
    const DistanceOutput2D cores = ComputeDistance(
        cache,
        {.proxyA = proxyA, .proxyB = proxyB, .transformA = a.transform, .transformB = b.transform, .useRadii = false});
    const float gap = cores.distance - proxyA.radius - proxyB.radius;
    ColliderDistance2D result;
    if ((gap > 0 && cores.distance > kSolverEpsilon) || !MeasureOverlap(a, b, result))
    {
        const Vector2f way = ToDirection(cores.pointA - cores.pointB);
        result = {cores.pointA - proxyA.radius * way, cores.pointB + proxyB.radius * way, gap < 0 ? -way : way, gap, 1};
    }
    return result;
}
} // namespace

ColliderDistance2D MeasureDistance(const Collider2D& a, const Collider2D& b)
{
    GetPhysics2DManager()->AutoSyncTransforms();
    ColliderDistance2D nearest;
    for (PhysicsFixture2D* shapeA : a.GetShapes())
        for (int32_t i = 0; i < shapeA->shape->GetChildCount(); ++i)
            for (PhysicsFixture2D* shapeB : b.GetShapes())
                for (int32_t k = 0; k < shapeB->shape->GetChildCount(); ++k)
                {
                    const ColliderDistance2D distance =
                        MeasureChildren({*shapeA, i, shapeA->body->transform}, {*shapeB, k, shapeB->body->transform});
                    if (!nearest.isValid || distance.distance < nearest.distance)
                        nearest = distance;
                }
    return nearest;
}

namespace
{
/// The point among some shapes that is closest to a given one.
struct ClosestPoint
{
    explicit ClosestPoint(const Vector2f& givenPoint) : given(0, givenPoint), closest(givenPoint) {}

    void Add(const PhysicsFixture2D& fixture)
    {
        const DistanceProxy2D proxy(given, 0);
        for (int32_t child = 0; child < fixture.shape->GetChildCount() && distance > 0; ++child)
        {
            const DistanceProxy2D childProxy(*fixture.shape, child);
            SimplexCache2D cache;
            const DistanceOutput2D found = ComputeDistance(cache, {.proxyA = proxy,
                                                                   .proxyB = childProxy,
                                                                   .transformA = {},
                                                                   .transformB = fixture.body->transform,
                                                                   .useRadii = true});
            if (found.distance >= distance)
                continue;
            distance = found.distance;
            closest = distance > 0 ? found.pointB : given.center;
        }
    }

    const CircleShape2D given;
    Vector2f closest;
    float distance = std::numeric_limits<float>::max();
};
} // namespace

Vector2f FindClosestPoint(const Vector2f& point, const Collider2D& collider)
{
    GetPhysics2DManager()->AutoSyncTransforms();
    ClosestPoint search(point);
    if (IsFinite(point))
        for (const PhysicsFixture2D* fixture : collider.GetShapes())
            search.Add(*fixture);
    return search.closest;
}

Vector2f FindClosestPoint(const Vector2f& point, const Rigidbody2D& body)
{
    GetPhysics2DManager()->AutoSyncTransforms();
    ClosestPoint search(point);
    if (IsFinite(point) && body.GetBody())
        for (const PhysicsFixture2D* fixture = body.GetBody()->fixtures; fixture; fixture = fixture->next)
            search.Add(*fixture);
    return search.closest;
}
