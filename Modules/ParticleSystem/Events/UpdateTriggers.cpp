#include "Modules/ParticleSystem/Events/TriggerModule.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Modules/PhysicsScenes.h"

#include <algorithm>

void TriggerModule::Prepare(ParticleSystemUpdateContext& context)
{
    // Physics modules may be missing, and their classes with them.
    static const NativeTypeRecord* const s_Collider = TypeRegistry::FindTypeByName("Collider");
    static const NativeTypeRecord* const s_Collider2D = TypeRegistry::FindTypeByName("Collider2D");
    const auto isA = [](const Component& component, const NativeTypeRecord* type)
    { return type && component.GetType().IsDerivedFrom(*type); };
    const auto add = [](auto& found, auto* collider, uint32_t number)
    {
        found.colliders.push_back(collider);
        found.numbers.push_back(number);
    };
    uint32_t next = 0;
    for (const PPtr<Component>& reference : primitives)
    {
        const Component* const primitive = reference;
        if (!primitive)
            continue; // scripts don't get it either
        const uint32_t number = next++;
        if (!primitive->GetGameObjectPtr())
            continue;
        const GameObject& gameObject = primitive->GetGameObject();
        for (Component& component : gameObject.GetComponents())
        {
            if (isA(component, s_Collider))
                add(context.triggerColliders, reinterpret_cast<Collider*>(&component), number);
            else if (isA(component, s_Collider2D))
                add(context.triggerColliders2D, reinterpret_cast<Collider2D*>(&component), number);
            else
                continue;
            break; // the first one counts
        }
    }
}

static void Kill(ParticleSystemUpdateContext& context, size_t particle)
{
    context.particles.agePercent[particle] = ParticleBuffer::kDeadAge;
}

static void FireSubEmitters(ParticleSystemUpdateContext& context, size_t particle)
{
    const float age = std::clamp(context.particles.agePercent[particle] * 0.01F, 0.0F, 1.0F);
    EmitSubEmittersOfType(context, SubEmitterType::kTrigger, particle, age);
}

/// `number` counts from the first particle of the sweeps.
static bool IsHit(std::span<const ParticleTriggerSweeps> sweeps, size_t number)
{
    return sweeps[number / 4].isHit[number % 4] & 1;
}

/// Lets all particles leave, since there is no collider any more.
void TriggerModule::LeaveAll(ParticleSystemUpdateContext& context, size_t end) const
{
    ParticleBuffer& particles = context.particles;
    if (!particles.hasTriggerInside)
        return;
    for (size_t i = 0; i < end && exit != Action::kIgnore; ++i)
    {
        if (!particles.triggerInside[i])
            continue;
        if (exit == Action::kKill)
            Kill(context, i);
        else
            particles.triggerEvents[kParticleExit].push_back({uint32_t(i), particles.randomSeed[i], 0});
    }
    particles.triggerInside.SetAll(false);
}

/// Notes what has happened to each particle since the last step.
void TriggerModule::TellOfEvents(ParticleSystemUpdateContext& context, size_t first,
                                 std::span<const ParticleTriggerSweeps> sweeps, size_t end) const
{
    ParticleBuffer& particles = context.particles;
    // One condition after the other: scripts get their particles in this order.
    const auto tell = [&](Action action, int event, auto isMet)
    {
        for (size_t i = first; i < end && action == Action::kCallback; ++i)
        {
            if (particles.IsGone(i) ||
                !isMet(IsHit(sweeps, i - first), particles.hasTriggerInside && particles.triggerInside[i]))
                continue;
            particles.triggerEvents[event].push_back(
                {uint32_t(i), particles.randomSeed[i], sweeps[(i - first) / 4].colliders[i % 4]});
            FireSubEmitters(context, i);
        }
    };
    tell(inside, kParticleInside, [](bool is, bool) { return is; });
    tell(outside, kParticleOutside, [](bool is, bool) { return !is; });
    tell(enter, kParticleEnter, [](bool is, bool was) { return is && !was; });
    tell(exit, kParticleExit, [](bool is, bool was) { return !is && was; });
    for (size_t i = first; i < end && particles.hasTriggerInside; ++i)
    {
        const bool isInside = IsHit(sweeps, i - first) && !particles.IsGone(i);
        if (exit == Action::kKill && !isInside && particles.triggerInside[i] && !particles.IsGone(i))
        {
            Kill(context, i);
            FireSubEmitters(context, i);
        }
        particles.triggerInside.Set(i, isInside);
    }
}

/// Finds the colliders of one kind of physics that the particles have met. Hits that the other kind has found before
/// stay.
template <class Physics, class Colliders>
static void MeetColliders(Physics* physics, const Colliders& found, ParticleTriggerMode mode,
                          std::span<ParticleTriggerSweeps> sweeps)
{
    if (!physics || found.colliders.empty())
        return;
    dynamic_array<ParticleTriggerSweeps> answers(kMemTempAlloc);
    answers.assign(sweeps.begin(), sweeps.end());
    for (ParticleTriggerSweeps& each : answers)
        for (int lane = 0; lane < 4; ++lane)
            each.isHit[lane] = each.colliders[lane] = 0;
    physics->CollideParticlesWithColliders(answers, {found.colliders.data(), found.colliders.size()}, mode);
    for (size_t i = 0; i < sweeps.size() * 4; ++i)
    {
        ParticleTriggerSweeps& sweep = sweeps[i / 4];
        const uint32_t met = answers[i / 4].colliders[i % 4];
        if (!IsHit(answers, i))
            continue;
        if (mode == kMeetFirstCollider && !IsHit(sweeps, i))
            sweep.colliders[i % 4] = found.numbers[met];
        // A bit for each of the first 32 colliders
        for (size_t bit = 0; bit < std::min<size_t>(found.numbers.size(), 32) && mode == kMeetAllColliders; ++bit)
            if (met >> bit & 1 && found.numbers[bit] < 32)
                sweep.colliders[i % 4] |= 1U << found.numbers[bit];
        sweep.isHit[i % 4] = 1;
    }
}

/// Makes the ways that particles have gone in a step, four in each group. The last particle fills up the last group.
static dynamic_array<ParticleTriggerSweeps> MakeSweeps(const ParticleSystemUpdateContext& context, size_t first,
                                                       size_t end, Float4 steps, float radiusScale)
{
    dynamic_array<ParticleTriggerSweeps> sweeps(DivideUp(end - first, 4), kMemTempAlloc);
    const ParticleBuffer& particles = context.particles;
    const bool isInWorld = context.settings.IsInWorldSpace();
    const Matrix4x4f& toWorld = context.state.localToWorld;
    const ParticleVectors& sizes = particles.GetSizes();
    for (size_t i = first; i < first + sweeps.size() * 4; ++i)
    {
        const size_t particle = std::min(i, end - 1), lane = i % 4;
        Vector3f position = particles.position.Get(particle);
        const Vector3f velocity = particles.velocity.Get(particle) + particles.animatedVelocity.Get(particle);
        Vector3f start = position - velocity * steps[particle % 4];
        if (!isInWorld)
        {
            start = toWorld.MultiplyPoint3(start);
            position = toWorld.MultiplyPoint3(position);
        }
        const float size =
            particles.size3D ? std::max({sizes.x[particle], sizes.y[particle], sizes.z[particle]}) : sizes.x[particle];
        ParticleTriggerSweeps& sweep = sweeps[(i - first) / 4];
        sweep.particles[lane] = int32_t(i);
        sweep.startX[lane] = start.x, sweep.startY[lane] = start.y, sweep.startZ[lane] = start.z;
        sweep.endX[lane] = position.x, sweep.endY[lane] = position.y, sweep.endZ[lane] = position.z;
        sweep.radius[lane] = size * radiusScale * 0.5F;
        sweep.isHit[lane] = sweep.colliders[lane] = 0;
    }
    return sweeps;
}

void TriggerModule::Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps, bool isStep)
{
    ParticleBuffer& particles = context.particles;
    if (isStep)
    {
        particles.triggerEvents[kParticleInside].clear();
        particles.triggerEvents[kParticleOutside].clear();
        particles.SetHasTriggerInside(NeedsHistory());
    }
    const Action actions[] = {inside, outside, enter, exit};
    if (first >= end ||
        std::all_of(std::begin(actions), std::end(actions), [](Action action) { return action == Action::kIgnore; }))
        return;
    if (context.triggerColliders.colliders.empty() && context.triggerColliders2D.colliders.empty())
    {
        if (isStep)
            LeaveAll(context, end);
        return;
    }

    dynamic_array<ParticleTriggerSweeps> sweeps = MakeSweeps(context, first, end, steps, radiusScale);
    const std::span<ParticleTriggerSweeps> questions(sweeps.data(), sweeps.size());
    MeetColliders(GetPhysicsQueryInterface(), context.triggerColliders, colliderQueryMode, questions);
    MeetColliders(GetPhysics2DModuleInterface(), context.triggerColliders2D, colliderQueryMode, questions);

    if (isStep)
        TellOfEvents(context, first, questions, end);
    const bool killsInside = inside == Action::kKill || enter == Action::kKill;
    for (size_t i = first; i < end; ++i)
    {
        if (particles.IsGone(i) || !(IsHit(questions, i - first) ? killsInside : outside == Action::kKill))
            continue;
        Kill(context, i);
        FireSubEmitters(context, i);
    }
}
