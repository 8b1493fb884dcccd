#include "Modules/Physics/Queries/ParticleQueries.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/QueryFilter.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <algorithm>
#include <limits>

namespace
{
/// A shape that a particle may meet.
struct Candidate
{
    const PxShape* shape;
    PxTransform pose;
    MinMaxAABB bounds;
    uint32_t index; // in the list of colliders
};

Candidate MakeCandidate(const PxShape& shape, const PxRigidActor& actor, uint32_t index)
{
    const PxBounds3 bounds = PxShapeExt::getWorldBounds(shape, actor, 1);
    return {&shape, PxShapeExt::getGlobalPose(shape, actor), MinMaxAABB(FromPx(bounds.minimum), FromPx(bounds.maximum)),
            index};
}

bool Overlaps(const MinMaxAABB& a, const MinMaxAABB& b)
{
    return a.m_Min.x <= b.m_Max.x && b.m_Min.x <= a.m_Max.x && a.m_Min.y <= b.m_Max.y && b.m_Min.y <= a.m_Max.y &&
           a.m_Min.z <= b.m_Max.z && b.m_Min.z <= a.m_Max.z;
}

struct Range
{
    float min, max;
};

/// Returns the range that all four lanes cover together. A script that divides by 0 may have put some nowhere, or
/// endlessly far away: these meet nothing.
Range GetRange(const float (&start)[4], const float (&end)[4], const float (&radius)[4])
{
    const Float4 a = LoadFloat4(start), b = LoadFloat4(end), r = LoadFloat4(radius);
    Float4 low = (a < b ? a : b) - r, high = (a < b ? b : a) + r;
    constexpr float kFarthest = std::numeric_limits<float>::max();
    const Int4 isSomewhere = high - low <= kFarthest;
    low = isSomewhere ? low : Float4{} + kFarthest;
    high = isSomewhere ? high : Float4{} - kFarthest;
    return {std::min({low[0], low[1], low[2], low[3]}), std::max({high[0], high[1], high[2], high[3]})};
}

MinMaxAABB GetBounds(const ParticleSweeps& sweeps)
{
    const Range x = GetRange(sweeps.startX, sweeps.endX, sweeps.radius);
    const Range y = GetRange(sweeps.startY, sweeps.endY, sweeps.radius);
    const Range z = GetRange(sweeps.startZ, sweeps.endZ, sweeps.radius);
    return MinMaxAABB(Vector3f(x.min, y.min, z.min), Vector3f(x.max, y.max, z.max));
}

template <class Sweeps>
MinMaxAABB GetBoundsOfAll(std::span<Sweeps> sweeps)
{
    constexpr float kMargin = 1e-5F;
    MinMaxAABB all = GetBounds(sweeps[0]);
    for (const ParticleSweeps& each : sweeps.subspan(1))
    {
        const MinMaxAABB bounds = GetBounds(each);
        all = MinMaxAABB(Min(all.m_Min, bounds.m_Min), Max(all.m_Max, bounds.m_Max));
    }
    const Vector3f margin(kMargin, kMargin, kMargin);
    return MinMaxAABB(all.m_Min - margin, all.m_Max + margin);
}

/// One of the four.
struct Particle
{
    Particle(const ParticleSweeps& sweeps, int lane)
        : start(sweeps.startX[lane], sweeps.startY[lane], sweeps.startZ[lane])
        , displacement(Vector3f(sweeps.endX[lane], sweeps.endY[lane], sweeps.endZ[lane]) - start)
        , radius(sweeps.radius[lane])
    {
    }
    MinMaxAABB GetBounds() const
    {
        const Vector3f end = start + displacement, size(radius, radius, radius);
        return MinMaxAABB(Min(start, end) - size, Max(start, end) + size);
    }

    Vector3f start;
    Vector3f displacement;
    float radius;
};

void SkipUntouched(const dynamic_array<Candidate>& candidates, const MinMaxAABB& bounds,
                   dynamic_array<const Candidate*>& touched)
{
    touched.clear();
    for (const Candidate& candidate : candidates)
        if (Overlaps(candidate.bounds, bounds))
            touched.push_back(&candidate);
}

// --- The world ---

/// Height fields come last: there are few, and each takes long.
dynamic_array<Candidate> FindCandidates(const PxScene& scene, const MinMaxAABB& bounds,
                                        const ParticleCollisionSettings& settings)
{
    dynamic_array<Candidate> candidates(kMemTempAlloc), heightFields(kMemTempAlloc);
    const auto maxCount = size_t(settings.maxColliders);
    const auto add = [&](const PxOverlapHit& hit)
    {
        const bool isHeightField = hit.shape->getGeometryType() == PxGeometryType::eHEIGHTFIELD;
        dynamic_array<Candidate>& list = isHeightField ? heightFields : candidates;
        if (list.size() < maxCount)
            list.push_back(MakeCandidate(*hit.shape, *hit.actor, 0));
        return candidates.size() < maxCount || heightFields.size() < maxCount;
    };
    HitVisitor<PxOverlapHit, decltype(add)> visitor(add);
    QueryFilter filter({.layers = settings.layerMask}, PxQueryHitType::eTOUCH);
    PxQueryFlags flags = PxQueryFlag::eSTATIC | PxQueryFlag::ePREFILTER;
    if (settings.collidesWithDynamic)
        flags |= PxQueryFlag::eDYNAMIC;
    scene.overlap(PxBoxGeometry(ToPx((bounds.m_Max - bounds.m_Min) * 0.5F)),
                  PxTransform(ToPx((bounds.m_Max + bounds.m_Min) * 0.5F)), visitor, PxQueryFilterData(flags), &filter);
    while (candidates.size() + heightFields.size() > maxCount)
        candidates.pop_back();
    candidates.insert(candidates.end(), heightFields.begin(), heightFields.end());
    return candidates;
}

Vector3f MendNormal(const PxSweepHit& hit, const Vector3f& start)
{
    const Vector3f normal = FromPx(hit.normal);
    return IsFinite(normal) ? normal : NormalizeSafe(FromPx(hit.position) - start, Vector3f::kZAxis);
}

/// The first collider on its way, or null. A thin skin keeps the particle from sinking in.
const Collider* FindCollision(const Particle& particle, const dynamic_array<const Candidate*>& candidates,
                              ParticleCollision& collision)
{
    const float length = Magnitude(particle.displacement);
    const Vector3f direction = length > 1e-6F ? particle.displacement / length : Vector3f::kZero;
    const float skin = 0.151F * particle.radius;
    const PxSphereGeometry sphere(std::max(particle.radius - skin, 1e-6F));
    const MinMaxAABB bounds = particle.GetBounds();
    const Collider* nearest = nullptr;
    float nearestDistance = std::numeric_limits<float>::infinity();
    for (const Candidate* candidate : candidates)
    {
        PxSweepHit hit;
        if (!Overlaps(candidate->bounds, bounds) ||
            !PxGeometryQuery::sweep(ToPx(direction), length + skin, sphere, PxTransform(ToPx(particle.start)),
                                    candidate->shape->getGeometry().any(), candidate->pose, hit,
                                    PxHitFlag::eNORMAL | PxHitFlag::eMTD))
            continue;
        const Collider* collider = GetCollider(*candidate->shape);
        const float distance = hit.distance - skin;
        if (nearestDistance <= distance || !collider || collider->GetIsTrigger())
            continue;
        if (hit.distance == 0)
            return nullptr;

        const Vector3f normal = MendNormal(hit, particle.start);
        const Component* body = collider->GetRigidbody();
        collision.start = particle.start;
        collision.direction = direction;
        collision.colliderID = collider->GetInstanceID();
        collision.bodyID = (body ? body : collider)->GetInstanceID();
        if (hit.distance < 0) // it began inside
        {
            collision.position = particle.start - normal * distance;
            collision.normal = normal;
            return collider;
        }
        collision.position = particle.start + direction * distance;
        collision.normal = normal;
        nearestDistance = distance;
        nearest = collider;
    }
    return nearest;
}

Vector3f CalculateForce(const Particle& particle, float timeStep, const Vector3f& normal,
                        const ParticleCollisionSettings& settings)
{
    const Vector3f velocity = particle.displacement / timeStep;
    const float speed = Magnitude(velocity);
    const Vector3f direction = speed > 0 ? velocity / speed : Vector3f::kZero;
    float force = settings.colliderForce;
    if (settings.multiplyForceByAngle)
        force *= std::max(0.0F, -Dot(direction, normal));
    if (settings.multiplyForceBySpeed)
        force *= speed;
    if (settings.multiplyForceBySize)
        force *= 4.1887903F * particle.radius * particle.radius * particle.radius; // the sphere's volume
    return direction * force;
}

// --- Listed colliders ---

bool IsMet(const Particle& particle, const Candidate& candidate)
{
    const float length = Magnitude(particle.displacement);
    const Vector3f direction = length > 1e-15F ? particle.displacement / length : Vector3f::kYAxis;
    PxSweepHit hit;
    return Overlaps(candidate.bounds, particle.GetBounds()) &&
           PxGeometryQuery::sweep(ToPx(direction), length, PxSphereGeometry(particle.radius),
                                  PxTransform(ToPx(particle.start)), candidate.shape->getGeometry().any(),
                                  candidate.pose, hit, PxHitFlags(0));
}

void MeetColliders(const Particle& particle, const dynamic_array<const Candidate*>& candidates,
                   ParticleTriggerMode mode, uint32_t& isHit, uint32_t& colliders)
{
    constexpr uint32_t kBitCount = 32;
    isHit = colliders = 0;
    for (const Candidate* candidate : candidates)
    {
        if (!IsMet(particle, *candidate))
            continue;
        isHit = 1;
        if (mode == kMeetFirstCollider)
            colliders = candidate->index;
        if (mode != kMeetAllColliders || candidate->index >= kBitCount)
            return;
        colliders |= 1u << candidate->index;
    }
}
} // namespace

void SweepParticlesThroughScene(uint32_t handle, const float (&timeSteps)[4], std::span<const ParticleSweeps> sweeps,
                                int32_t particleCount, const ParticleCollisionSettings& settings,
                                dynamic_array<ParticleCollision>& collisions, dynamic_array<ParticleForce>& forces)
{
    const PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    if (!scene || sweeps.empty() || settings.maxColliders < 1)
        return;
    const dynamic_array<Candidate> candidates = FindCandidates(*scene->GetPxScene(), GetBoundsOfAll(sweeps), settings);
    dynamic_array<const Candidate*> touched(kMemTempAlloc);
    for (const ParticleSweeps& four : sweeps)
    {
        SkipUntouched(candidates, GetBounds(four), touched);
        for (int lane = 0; lane < 4 && !touched.empty(); ++lane)
        {
            if (!(timeSteps[lane] >= 1e-6F) || four.particles[lane] >= particleCount)
                continue;
            const Particle particle(four, lane);
            ParticleCollision collision = {.particle = four.particles[lane]};
            const Collider* collider = FindCollision(particle, touched, collision);
            if (!collider)
                continue;
            collisions.push_back(collision);
            Rigidbody* body = collider->GetRigidbody();
            if (IsPlaying() && body && !body->GetIsKinematic() && settings.colliderForce > 0)
                forces.push_back(
                    {CalculateForce(particle, timeSteps[lane], collision.normal, settings), collision.position, body});
        }
    }
}

void SweepParticlesAtColliders(std::span<ParticleTriggerSweeps> sweeps, std::span<Collider* const> colliders,
                               ParticleTriggerMode mode)
{
    if (sweeps.empty())
        return;
    const MinMaxAABB bounds = GetBoundsOfAll(sweeps);
    dynamic_array<Candidate> candidates(kMemTempAlloc);
    for (size_t i = 0; i < colliders.size(); ++i)
    {
        const Collider* collider = colliders[i];
        if (!collider || !collider->GetShape() || !collider->GetGameObject().IsActive())
            continue;
        const Candidate candidate = MakeCandidate(*collider->GetShape(), *collider->GetActor(), uint32_t(i));
        if (Overlaps(candidate.bounds, bounds))
            candidates.push_back(candidate);
    }
    dynamic_array<const Candidate*> touched(kMemTempAlloc);
    for (ParticleTriggerSweeps& four : sweeps)
    {
        SkipUntouched(candidates, GetBounds(four), touched);
        for (int lane = 0; lane < 4; ++lane)
            MeetColliders(Particle(four, lane), touched, mode, four.isHit[lane], four.colliders[lane]);
    }
}
