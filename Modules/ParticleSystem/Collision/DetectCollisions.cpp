#include "Modules/ParticleSystem/Collision/CollisionModule.h"
#include "Modules/ParticleSystem/ModuleSpace.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

namespace
{
Vector3f GetVelocity(const ParticleBuffer& particles, size_t i)
{
    const Vector3f velocity = particles.velocity.Get(i) + particles.animatedVelocity.Get(i);
    return particles.hasSpeedModifier ? velocity * particles.speedModifier[i] : velocity;
}

float GetSize(const ParticleBuffer& particles, size_t i)
{
    const ParticleVectors& sizes = particles.GetSizes();
    return particles.size3D ? std::max({sizes.x[i], sizes.y[i], sizes.z[i]}) : sizes.x[i];
}

/// The normal of the ground that lies in the transform's x and z. Parents may have skewed it, which no rotation tells.
Vector3f GetFloorNormal(const Transform& transform)
{
    const Vector3f up = RotateVectorByQuat(transform.GetRotation(), Vector3f::kYAxis);
    const Vector3f normal = NormalizeSafe(
        Cross(transform.TransformVector(Vector3f::kZAxis), transform.TransformVector(Vector3f::kXAxis)), up);
    return Dot(normal, up) < 0 ? -normal : normal;
}

/// The way of a particle during the step, in world space.
struct Way
{
    Vector3f start;
    Vector3f end;
};
Way GetWay(const ParticleSystemUpdateContext& context, size_t i, Float4 steps)
{
    const Vector3f end = context.particles.position.Get(i);
    const Vector3f start = end - GetVelocity(context.particles, i) * steps[i % 4];
    if (context.settings.IsInWorldSpace())
        return {start, end};
    return {context.state.localToWorld.MultiplyPoint3(start), context.state.localToWorld.MultiplyPoint3(end)};
}

/// Takes the place and the normal of a hit into the space of the particles.
void TakeToSimulation(const ParticleSystemUpdateContext& context, ParticleCollision& hit)
{
    if (context.settings.IsInWorldSpace())
        return;
    hit.position = context.state.worldToLocal.MultiplyPoint3(hit.position);
    hit.normal = TransformNormal(context.state.localToWorld, hit.normal);
}

/// The particles that ask the physics in this step. All others ask their memory.
struct Askers
{
    size_t GetCount() const { return end - first; }
    bool Contain(size_t particle) const { return particle >= first && particle < end; }

    size_t first, end;
};

/// All take their turns, the last ones first. Emitters fill the places from the first on: whoever went along with them
/// might meet every particle at the same age, high above the ground, and never learn of it.
Askers ChooseAskers(ParticleSystemRuntimeState& state, size_t first, size_t end, bool haveMemory)
{
    Askers askers = {first, end};
    if (haveMemory)
    {
        const uint64_t cursor = state.collisionQueryCursor;
        askers.end = cursor > first && cursor <= end ? size_t(cursor) : end;
        askers.first = askers.end - std::min(askers.GetCount(), size_t(state.collisionQueryBudget));
    }
    if (first == 0) // new particles don't take the turns of others
        state.collisionQueryCursor = askers.first;
    const uint64_t asked = std::min<uint64_t>(state.collisionQueryBudget, askers.GetCount());
    state.collisionQueryBudget = RoundUp(state.collisionQueryBudget - asked, 4);
    return askers;
}

/// Makes the ways of the particles, in groups of four. The last group may have lanes that nobody looks at.
dynamic_array<ParticleSweeps> MakeSweeps(const ParticleSystemUpdateContext& context, const CollisionSettings& settings,
                                         const Askers& askers, Float4 steps, bool haveMemory)
{
    constexpr float kVoxelsAhead = 4;
    const float ahead = settings.voxelSize * kVoxelsAhead;
    dynamic_array<ParticleSweeps> sweeps(DivideUp(askers.GetCount(), 4), kMemTempAlloc);
    for (size_t i = 0; i < sweeps.size() * 4; ++i)
    {
        const size_t particle = std::min(askers.first + i, askers.end - 1);
        Way way = GetWay(context, particle, steps);
        if (haveMemory) // so that a remembered hit holds for all particles that come this way
            way.end = way.start + NormalizeSafe(way.end - way.start, Vector3f::kZero) * ahead;
        ParticleSweeps& sweep = sweeps[i / 4];
        const size_t lane = i % 4;
        sweep.particles[lane] = int32_t(askers.first + i);
        sweep.startX[lane] = way.start.x, sweep.startY[lane] = way.start.y, sweep.startZ[lane] = way.start.z;
        sweep.endX[lane] = way.end.x, sweep.endY[lane] = way.end.y, sweep.endZ[lane] = way.end.z;
        sweep.radius[lane] = GetSize(context.particles, particle) * settings.radiusScale * 0.5F;
    }
    return sweeps;
}

/// Ground that is dug away must not go on throwing particles back.
void ForgetWhatIsGone(ParticleCollisionMemory& memory, const dynamic_array<ParticleSweeps>& sweeps,
                      const Askers& askers, const dynamic_array<ParticleCollision>& hits, float voxelSize)
{
    dynamic_array<bool> haveHit(askers.GetCount(), false, kMemTempAlloc);
    for (const ParticleCollision& hit : hits)
        haveHit[size_t(hit.particle) - askers.first] = true;
    for (size_t i = 0; i < haveHit.size(); ++i)
    {
        if (haveHit[i])
            continue;
        const ParticleSweeps& sweep = sweeps[i / 4];
        const size_t lane = i % 4;
        const Vector3f start(sweep.startX[lane], sweep.startY[lane], sweep.startZ[lane]);
        const Vector3f end(sweep.endX[lane], sweep.endY[lane], sweep.endZ[lane]);
        memory.Forget(start, end - start, voxelSize);
    }
}
} // namespace

void CollisionModule::Prepare(ParticleSystemUpdateContext& context)
{
    if (type == Type::kWorld)
    {
        const GameObject& gameObject = context.system.GetGameObject();
        if (const Physics2DModuleInterface* const physics = GetPhysics2DModuleInterface();
            physics && collisionMode == Mode::k2D)
            context.physicsScene = physics->GetPhysicsSceneOfGameObject(gameObject);
        if (const PhysicsModuleInterface* const physics = GetPhysicsModuleInterface();
            physics && collisionMode == Mode::k3D)
            context.physicsScene = physics->GetPhysicsSceneOfGameObject(gameObject);
        return;
    }
    const bool isInWorld = context.settings.IsInWorldSpace();
    for (const PPtr<Transform>& reference : planes)
    {
        const Transform* const transform = reference;
        if (!transform)
            continue;
        Vector3f normal = GetFloorNormal(*transform);
        Vector3f point = transform->GetPosition();
        if (!isInWorld)
        {
            normal = TransformNormal(context.state.localToWorld, normal);
            point = context.state.worldToLocal.MultiplyPoint3(point);
        }
        context.collisionPlanes.push_back({{normal, -Dot(normal, point)}, transform->GetInstanceID()});
    }
}

void CollisionModule::CollideWithPlanes(const ParticleSystemUpdateContext& context, size_t first, size_t end,
                                        Float4 steps, dynamic_array<ParticleCollision>& hits) const
{
    constexpr float kShortestStep = 0.000001F, kLeastSpeed = 0.00001F, kFlattest = 0.0001F;
    const ParticleBuffer& particles = context.particles;
    for (size_t i = first; i < end; ++i)
    {
        const Vector3f velocity = GetVelocity(particles, i), position = particles.position.Get(i);
        const float speed = Magnitude(velocity);
        if (steps[i % 4] < kShortestStep || !(speed > kLeastSpeed))
            continue;
        const float radius = GetSize(particles, i) * radiusScale * 0.5F;
        for (const ParticleCollisionPlane& plane : context.collisionPlanes)
        {
            const Vector3f& normal = plane.plane.normal;
            const float distance = Dot(normal, position) + plane.plane.distance, approach = Dot(normal, velocity);
            if (distance > radius || !(std::abs(approach) >= kFlattest * speed))
                continue;
            hits.push_back({.particle = int32_t(i),
                            .start = position,
                            .direction = velocity,
                            .normal = normal,
                            .position = position - velocity * ((distance - radius) / approach),
                            .colliderID = plane.transformID,
                            .bodyID = plane.transformID});
            break;
        }
    }
}

size_t CollisionModule::CollideWithWorld(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps,
                                         dynamic_array<ParticleCollision>& hits)
{
    PhysicsQueryInterface* const physics = collisionMode == Mode::k3D ? GetPhysicsQueryInterface() : nullptr;
    Physics2DModuleInterface* const physics2D = collisionMode == Mode::k2D ? GetPhysics2DModuleInterface() : nullptr;
    if (!physics && !physics2D)
        return 0;
    ParticleSystemRuntimeState& state = context.state;
    const Askers askers = ChooseAskers(state, first, end, HasMemory());
    const dynamic_array<ParticleSweeps> sweeps = MakeSweeps(context, *this, askers, steps, HasMemory());
    const ParticleCollisionSettings settings = {.layerMask = collidesWith.m_Bits,
                                                .maxColliders = maxCollisionShapes,
                                                .colliderForce = colliderForce,
                                                .collidesWithDynamic = quality == Quality::kHigh && collidesWithDynamic,
                                                .multiplyForceBySize = multiplyColliderForceByParticleSize,
                                                .multiplyForceBySpeed = multiplyColliderForceByParticleSpeed,
                                                .multiplyForceByAngle = multiplyColliderForceByCollisionAngle};
    const float timeSteps[4] = {steps[0], steps[1], steps[2], steps[3]};
    const std::span<const ParticleSweeps> questions(sweeps.data(), sweeps.size());
    if (physics && !sweeps.empty())
        physics->CollideParticlesWithWorld(context.physicsScene, timeSteps, questions, int32_t(askers.end), settings,
                                           hits, state.colliderForces);
    else if (!sweeps.empty())
        physics2D->CollideParticlesWithWorld(context.physicsScene, timeSteps, questions, int32_t(askers.end), settings,
                                             hits, state.colliderForces2D);
    if (HasMemory())
        ForgetWhatIsGone(memory, sweeps, askers, hits, voxelSize);
    for (ParticleCollision& hit : hits)
    {
        if (HasMemory()) // in the world's space, since the emitter may move on
            memory.Add(hit, hit.start, hit.direction, voxelSize);
        TakeToSimulation(context, hit);
    }
    const size_t foundCount = hits.size();
    for (size_t i = first; i < end && HasMemory(); ++i)
    {
        if (askers.Contain(i))
            continue;
        const Way way = GetWay(context, i, steps);
        const ParticleCollision* const known = memory.Find(way.start, way.end - way.start, voxelSize);
        if (!known)
            continue;
        hits.push_back(*known);
        hits.back().particle = int32_t(i);
        hits.back().start = way.start;
        hits.back().direction = way.end - way.start;
        TakeToSimulation(context, hits.back());
    }
    return foundCount;
}

void CollisionModule::Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps)
{
    ParticleBuffer& particles = context.particles;
    if (first >= end)
        return;
    particles.hasPendingCollisionEvents = collisionMessages;
    if (!collisionMessages)
        particles.collisionEvents.clear();
    dynamic_array<ParticleCollision> hits(kMemTempAlloc);
    size_t foundCount = 0;
    if (type == Type::kWorld)
        foundCount = CollideWithWorld(context, first, end, steps, hits);
    else
        CollideWithPlanes(context, first, end, steps, hits);
    if (!hits.empty())
        Respond(context, steps, hits, foundCount);
}
