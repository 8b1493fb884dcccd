#include "Modules/ParticleSystem/Collision/CollisionModule.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ModuleSpace.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace
{
/// Whether the particle has crossed the surface in this step, or begins it no deeper than `reach` below. Moves the hit
/// to where.
bool HasCrossed(ParticleCollision& hit, const Vector3f& position, const Vector3f& way, float reach)
{
    constexpr float kFlattest = std::numeric_limits<float>::epsilon();
    const Vector3f start = position - way;
    const float approach = Dot(hit.normal, way);
    if (!(approach < 0) || -approach < kFlattest)
        return false;
    const float depth = Dot(hit.normal, hit.position - start);
    hit.position = start + (depth > 0 ? hit.normal * depth : way * (depth / approach));
    return depth <= reach && depth >= approach;
}

struct Surface
{
    Vector3f normal;
    Vector3f away; ///< as far as the normal, but straight away from the surface in the world
};

/// Reflects a velocity from a surface. `bounce` of the part that goes through it comes back, and the part along it
/// stays, except for the damping.
Vector3f Reflect(const Vector3f& v, const Surface& surface, float bounce, float damping)
{
    const Vector3f reflected = (v - surface.away * (2 * Dot(v, surface.normal))) * damping;
    return reflected - surface.away * (Dot(surface.normal, reflected) * (1 - bounce));
}

/// What four hits take from their particles.
struct Losses
{
    Float4 bounce, lifetime, damping;
};

/// Each hit draws its own losses.
dynamic_array<Losses> DrawLosses(CollisionModule& module, size_t hitCount)
{
    dynamic_array<Losses> all(DivideUp(hitCount, 4), kMemTempAlloc);
    MinMaxCurveEvaluator bounce(module.bounce), lifetime(module.energyLossOnCollision), dampen(module.dampen);
    for (Losses& losses : all)
    {
        losses.bounce = bounce(Splat(0), module.random.GetFloats());
        losses.lifetime = lifetime(Splat(0), module.random.GetFloats());
        losses.damping = 1 - dampen(Splat(0), module.random.GetFloats());
    }
    return all;
}
} // namespace

void CollisionModule::Respond(ParticleSystemUpdateContext& context, Float4 steps,
                              const dynamic_array<ParticleCollision>& hits, size_t foundCount)
{
    const dynamic_array<Losses> losses = DrawLosses(*this, hits.size());
    ParticleBuffer& particles = context.particles;
    const Matrix4x4f &toWorld = context.state.localToWorld, &fromWorld = context.state.worldToLocal;
    const bool isInWorld = context.settings.IsInWorldSpace();
    for (size_t j = hits.size(); j-- > 0;)
    {
        ParticleCollision hit = hits[j];
        const auto i = size_t(hit.particle);
        const Losses& loss = losses[j / 4];
        const size_t lane = j % 4;
        const float speedFactor = particles.hasSpeedModifier ? particles.speedModifier[i] : 1;
        const Vector3f position = particles.position.Get(i), animated = particles.animatedVelocity.Get(i);
        const Vector3f velocity = (particles.velocity.Get(i) + animated) * speedFactor;
        // Who lies on a surface begins a hair below it. What is only remembered may have ended before.
        const float reach = j < foundCount ? std::numeric_limits<float>::infinity() : 0.1F * voxelSize;
        if (HasMemory() && !HasCrossed(hit, position, velocity * steps[i % 4], reach))
            continue;

        float& age = particles.agePercent[i];
        const bool wasAlive = age <= 100;
        age += 100 * loss.lifetime[lane];
        const float speed = Magnitude(velocity);
        if (age > 100 || speed < minKillSpeed || speed > maxKillSpeed)
            age = ParticleBuffer::kDeadAge;
        const Vector3f normalInWorld = isInWorld ? hit.normal : TransformNormal(fromWorld, hit.normal);
        Surface surface = {hit.normal, hit.normal};
        if (!isInWorld)
        {
            const Vector3f away = fromWorld.MultiplyVector3(normalInWorld);
            surface.away = away / Dot(away, hit.normal);
        }
        particles.position.Set(i, hit.position +
                                      Reflect(position - hit.position, surface, loss.bounce[lane], loss.damping[lane]));
        const Vector3f left = Reflect(velocity, surface, loss.bounce[lane], loss.damping[lane]);
        particles.velocity.Set(i, (speedFactor != 0 ? left / speedFactor : Vector3f::kZero) - animated);
        if (!wasAlive)
            continue;
        EmitSubEmittersOfType(context, SubEmitterType::kCollision, i, std::clamp(age * 0.01F, 0.0F, 1.0F));
        if (particles.hasPendingCollisionEvents && hit.colliderID != 0)
            particles.collisionEvents.push_back(
                {isInWorld ? hit.position : toWorld.MultiplyPoint3(hit.position), normalInWorld,
                 isInWorld ? velocity : toWorld.MultiplyVector3(velocity), hit.colliderID, hit.bodyID});
    }
    std::stable_sort(particles.collisionEvents.begin(), particles.collisionEvents.end(),
                     [](const ParticleCollisionEvent& a, const ParticleCollisionEvent& b)
                     { return a.componentInstanceID < b.componentInstanceID; });
}
