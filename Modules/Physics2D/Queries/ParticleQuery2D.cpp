/*
 * Sweeps circles along straight paths and reports where they meet 2D fixtures. CollideParticles2D
 * asks the world once for the fixtures around all the paths, then gives each particle a chain of
 * ever nearer impacts and turns the nearest one that really touches into a collision. A hit on a
 * dynamic body may also leave a force, which ApplyParticleForces2D hands to the body later.
 * FindParticleTriggers2D shares the sweep test but goes through a list of colliders instead of the
 * world.
 */
#include "Modules/Physics2D/Queries/ParticleQuery2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/TimeOfImpact2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <limits>

namespace
{
/// One of the four particles.
struct Particle
{
    Particle(const ParticleSweeps& sweeps, int lane)
        : start(sweeps.startX[lane], sweeps.startY[lane])
        , end(sweeps.endX[lane], sweeps.endY[lane])
        , z(sweeps.startZ[lane])
        , circle(sweeps.radius[lane])
        , proxy(circle, 0)
        , sweep{.localCenter = Vector2f::kZero, .c0 = start, .c = end, .a0 = 0, .a = 0, .alpha0 = 0}
    {
    }

    AABB2D GetBounds() const { return AABB2D{Min(start, end), Max(start, end)}.GetGrown(circle.radius); }

    /// Finds when the particle first touches a child, up to `latest`. Returns false when it doesn't.
    bool FindTime(const PhysicsFixture2D& fixture, int32_t child, float latest, float& t) const
    {
        // The copy keeps the body itself unwritten. Start is set to end in both position and
        // angle, so the collider stands still at the end of its body's sweep and only the particle
        // moves.
        Sweep2D still = fixture.body->sweep;
        still.c0 = still.c;
        still.a0 = still.a;
        still.alpha0 = 0;
        const DistanceProxy2D childProxy(*fixture.shape, child);
        const TOIOutput2D impact =
            TimeOfImpact({.proxyA = proxy, .proxyB = childProxy, .sweepA = sweep, .sweepB = still, .tMax = 1});
        // `t` is a fraction of the path and is written even when the result is false, so callers
        // read it only after a true. A tie with `latest` passes: 0.4 against 0.4 is still an
        // impact.
        t = impact.t;
        return (impact.state == TOIOutput2D::kOverlapped || impact.state == TOIOutput2D::kTouching) && t <= latest;
    }

    Vector2f start;
    Vector2f end;
    float z;
    // Has to stay declared before `proxy`, which is built from it, because members are built in
    // the order of declaration.
    CircleShape2D circle;
    DistanceProxy2D proxy;
    Sweep2D sweep;
};

Vector3f ToVector3(const Vector2f& v, float z)
{
    return Vector3f(v.x, v.y, z);
}

// --- The world ---

AABB2D GetBoundsOfAll(std::span<const ParticleSweeps> sweeps)
{
    constexpr float kMargin = 1e-5F, kFarthest = std::numeric_limits<float>::max();
    AABB2D all = {Vector2f(kFarthest, kFarthest), Vector2f(-kFarthest, -kFarthest)};
    // Written as `<=`, the perimeter test fails for NaN as well as for infinity. Either would
    // otherwise spread into the box that all the particles share.
    for (const ParticleSweeps& each : sweeps)
        for (int lane = 0; lane < 4; ++lane)
            if (const AABB2D bounds = Particle(each, lane).GetBounds(); bounds.GetPerimeter() <= kFarthest)
                all = all.GetUnion(bounds); // others are nowhere, as a script that divides by 0 may put them
    return all.GetGrown(kMargin);
}

dynamic_array<const FixtureProxy2D*> FindCandidates(const PhysicsWorld2D& world, const AABB2D& bounds,
                                                    const ParticleCollisionSettings& settings)
{
    dynamic_array<const FixtureProxy2D*> candidates(kMemTempAlloc);
    world.QueryAABB(bounds,
                    [&](const FixtureProxy2D& proxy)
                    {
                        const PhysicsFixture2D& fixture = *proxy.fixture;
                        if (!fixture.isSensor && (settings.collidesWithDynamic || !fixture.body->IsDynamic()) &&
                            settings.layerMask & fixture.layerBit)
                            candidates.push_back(&proxy);
                        // False ends the query. With a limit of 2 the second candidate ends it,
                        // and which two are kept depends on the order of the visit, not on
                        // distance.
                        return int32_t(candidates.size()) < settings.maxColliders;
                    });
    return candidates;
}

struct Impact
{
    const FixtureProxy2D* proxy;
    float t;
};

/// Finds impacts, each earlier than the one before.
void FindImpacts(const Particle& particle, const dynamic_array<const FixtureProxy2D*>& candidates,
                 dynamic_array<Impact>& impacts)
{
    impacts.clear();
    const AABB2D bounds = particle.GetBounds();
    // Serves as the limit for the next test. Times of 0.7, 0.9 and 0.4 leave 0.7 and 0.4, so the
    // earliest impact is at the back of the list.
    float earliest = 1;
    for (const FixtureProxy2D* proxy : candidates)
    {
        float t;
        if (!proxy->aabb.Overlaps(bounds) || !particle.FindTime(*proxy->fixture, proxy->childIndex, earliest, t))
            continue;
        impacts.push_back({proxy, t});
        earliest = t;
    }
}

/// Returns false when the two don't quite touch.
bool MakeCollision(Particle& particle, const Impact& impact, ParticleCollision& collision)
{
    PhysicsFixture2D& fixture = *impact.proxy->fixture;
    PhysicsFixture2D own;
    own.shape = &particle.circle;
    const Vector2f center = particle.start + impact.t * (particle.end - particle.start);
    WorldManifold2D manifold;
    // Nothing has been written to `collision` yet, so a false leaves it as it was for the next
    // impact that the caller tries.
    if (FindContactPoints(own, 0, {.position = center}, fixture, impact.proxy->childIndex, fixture.body->transform,
                          manifold) == 0)
        return false;
    const SolverSettings2D& settings = g_SolverSettings2D;
    // Turned round to point from the collider to the particle, as MakeForce and the push below
    // expect.
    const Vector2f normal = -manifold.normal;
    float push = 0; // out of what it has sunk into
    // The push stays 0 until the circle has sunk deeper than the slop. Were the slop 0.01, the
    // scale 0.2 and the separation -0.11, it would be (-0.11 + 0.01) * 0.2 = -0.02, if the limit
    // allows that much.
    if (manifold.separations[0] < kSolverEpsilon * 10)
        push = std::clamp((manifold.separations[0] + kLinearSlop) * settings.baumgarteScale,
                          -settings.maxLinearCorrection, 0.0F);
    const Vector2f way = particle.end - particle.start;
    constexpr float kShortestWay = 1e-5F;
    const Rigidbody2D* body = fixture.body->rigidbody;
    collision.start = ToVector3(particle.start, particle.z);
    collision.direction = ToVector3(Magnitude(way) > kShortestWay ? ToDirection(way) : Vector2f::kZero, 0);
    collision.normal = ToVector3(normal, 0);
    // The push is 0 or negative, so subtracting it moves the centre out along the normal.
    collision.position = ToVector3(center - push * normal, particle.z);
    collision.colliderID = fixture.collider->GetInstanceID();
    collision.bodyID = body ? body->GetInstanceID() : collision.colliderID;
    return true;
}

ParticleForce2D MakeForce(const Particle& particle, float timeStep, const ParticleCollision& collision,
                          const ParticleCollisionSettings& settings, Rigidbody2D& body)
{
    const Vector2f velocity = (particle.end - particle.start) / timeStep;
    const Vector2f normal(collision.normal.x, collision.normal.y);
    const float speed = Magnitude(velocity), radius = particle.circle.radius;
    const Vector2f direction = speed > 0 ? velocity / speed : Vector2f::kZero;
    const Vector2f center(collision.position.x, collision.position.y);
    float force = settings.colliderForce;
    // Head-on gives 1, 60 degrees off the normal gives 0.5, and moving away gives 0.
    if (settings.multiplyForceByAngle)
        force *= std::max(0.0F, -Dot(direction, normal));
    if (settings.multiplyForceBySpeed)
        force *= speed;
    if (settings.multiplyForceBySize)
        force *= kPi * radius * radius;
    // The normal points at the particle, so going back by the radius lands on the side that faces
    // the collider.
    return {ToVector3(direction * force, 0), ToVector3(center - normal * radius, 0), &body};
}
} // namespace

void CollideParticles2D(const PhysicsSceneWorld& scene, const float (&timeSteps)[4],
                        std::span<const ParticleSweeps> sweeps, int32_t particleCount,
                        const ParticleCollisionSettings& settings, dynamic_array<ParticleCollision>& collisions,
                        dynamic_array<ParticleForce2D>& forces)
{
    constexpr float kShortestStep = 1e-6F, kSmallestRadius = 0.0001F;
    // The limit is checked here because FindCandidates adds a candidate before it counts, so a
    // limit of 0 would still let one through.
    if (scene.IsEmpty() || sweeps.empty() || settings.maxColliders < 1)
        return;
    const auto candidates = FindCandidates(*scene.GetWorld(), GetBoundsOfAll(sweeps), settings);
    if (candidates.empty())
        return;
    dynamic_array<Impact> impacts(kMemTempAlloc);
    for (const ParticleSweeps& each : sweeps)
        for (int lane = 0; lane < 4; ++lane)
        {
            // The shortest step keeps MakeForce from dividing by 0, and the negated radius test
            // skips NaN too.
            if (timeSteps[lane] < kShortestStep || each.particles[lane] >= particleCount ||
                !(each.radius[lane] > kSmallestRadius))
                continue;
            Particle particle(each, lane);
            FindImpacts(particle, candidates, impacts);
            ParticleCollision collision = {.particle = each.particles[lane]};
            // If the earliest impact doesn't quite touch, the next later one gets its turn. What
            // remains at the back is the impact that `collision` describes.
            while (!impacts.empty() && !MakeCollision(particle, impacts.back(), collision))
                impacts.pop_back();
            if (impacts.empty())
                continue;
            collisions.push_back(collision);
            Rigidbody2D* body = impacts.back().proxy->fixture->body->rigidbody;
            if (body && body->GetBodyType() == kDynamicRigidbody && settings.colliderForce > 0)
                forces.push_back(MakeForce(particle, timeSteps[lane], collision, settings, *body));
        }
}

void ApplyParticleForces2D(std::span<const ParticleForce2D> forces)
{
    for (const ParticleForce2D& force : forces)
        force.body->AddForceAtPosition(Vector2f(force.force.x, force.force.y),
                                       Vector2f(force.position.x, force.position.y), kForce2D);
}

// --- Listed colliders ---

static bool IsMet(const Particle& particle, const Collider2D& collider)
{
    float t;
    for (const PhysicsFixture2D* fixture : collider.GetShapes())
    {
        if (fixture->shape->TestPoint(fixture->body->transform, particle.start))
            return true;
        for (int32_t child = 0; child < fixture->shape->GetChildCount(); ++child)
            if (particle.FindTime(*fixture, child, 1, t))
                return true;
    }
    return false;
}

void FindParticleTriggers2D(std::span<ParticleTriggerSweeps> sweeps, std::span<Collider2D* const> colliders,
                            ParticleTriggerMode mode)
{
    constexpr uint32_t kBitCount = 32;
    for (ParticleTriggerSweeps& each : sweeps)
        for (int lane = 0; lane < 4; ++lane)
        {
            const Particle particle(each, lane);
            uint32_t& met = each.colliders[lane];
            // Cleared for each lane, while `isHit` is only set here, so the caller has to reset
            // that. A first collider with index 0 leaves the same 0 as no hit, and `isHit` tells
            // the two apart.
            met = 0;
            for (uint32_t i = 0; i < colliders.size(); ++i)
            {
                if (!IsMet(particle, *colliders[i]))
                    continue;
                each.isHit[lane] = 1;
                if (mode == kMeetFirstCollider)
                    met = i;
                // Only kMeetAllColliders goes on after a hit, to collect bits: colliders 1 and 3
                // give 2 + 8 = 10. From index 32 on there is no bit left to set, and `isHit` is
                // known by then, so the search ends.
                if (mode != kMeetAllColliders || i >= kBitCount)
                    break;
                met |= 1U << i;
            }
        }
}
