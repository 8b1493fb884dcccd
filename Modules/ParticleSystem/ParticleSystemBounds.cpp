#include "Modules/ParticleSystem/ModuleSpace.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Runtime/Lighting/SharedLightData.h"

#include <algorithm>
#include <cmath>

void ParticleSystem::RefreshRendererInfo()
{
    const ParticleSystemRenderer* const renderer = FindRenderer();
    m_State.renderer = {};
    if (!renderer)
        return;
    const ParticleRendererSettings& settings = renderer->GetSettings();
    m_State.renderer = {.exists = true,
                        .stretches = settings.renderMode == ParticleRenderMode::kStretch,
                        .drawsMeshes = settings.renderMode == ParticleRenderMode::kMesh,
                        .isFreeform = settings.freeformStretching,
                        .velocityScale = settings.velocityScale,
                        .lengthScale = settings.lengthScale,
                        .pivot = settings.pivot,
                        .meshBounds = renderer->GetMeshBounds()};
}

void ParticleSystem::UpdateBounds()
{
    RefreshRendererInfo();
    UpdateBoundsInJob();
}

/// The box of all places through which trails lead, or of the emitter that ribbons are attached to. Empty without any.
static MinMaxAABB CalculateTrailBounds(const ParticleSystemMainSettings& settings,
                                       const ParticleSystemRuntimeState& state, const TrailModule& trail,
                                       const ParticleBuffer& particles)
{
    MinMaxAABB box;
    if (trail.HasTrailPerParticle() && particles.hasTrails)
    {
        box = particles.trails.CalculateBounds(particles.GetCount());
        if (trail.worldSpace && !settings.IsInWorldSpace() && !box.IsEmpty())
            box = MinMaxAABB(TransformAABB(box.ToAABB(), state.worldToLocal));
    }
    else if (trail.enabled && trail.attachRibbonsToTransform)
        box.Encapsulate(settings.simulationSpace == ParticleSystemSimulationSpace::kLocal
                            ? Vector3f::kZero
                            : state.emitterToSimulation.GetPosition());
    return box;
}

void ParticleSystem::UpdateBoundsInJob()
{
    ParticleBuffer& particles = m_Data->particles;
    particles.PadToFour();
    m_State.areBoundsDirty = false;
    if (m_State.proceduralSupported && !m_State.modifiedAtRuntime)
    {
        m_State.bounds = EstimateBounds();
        // Some may have gone where the next ones won't come: they turn with their emitter, but have fallen straight
        // down before, or a clip has slowed down those that come after them.
        m_State.bounds.Encapsulate(CalculateParticleBounds());
    }
    else if (particles.GetCount())
        m_State.bounds = CalculateParticleBounds();
    else
    {
        const Vector3f emitter = m_MainSettings.IsInWorldSpace() ? m_State.localToWorld.GetPosition() : Vector3f::kZero;
        const Vector3f extent = Vector3f::kOne * 0.00001F;
        m_State.bounds = {emitter - extent, emitter + extent};
        return;
    }
    m_State.bounds.Encapsulate(CalculateTrailBounds(m_MainSettings, m_State, m_Data->modules.trail, particles));
    const Vector3f margin = Vector3f::kOne * GetSizeMargin();
    m_State.bounds.m_Min = m_State.bounds.m_Min - margin;
    m_State.bounds.m_Max = m_State.bounds.m_Max + margin;
}

namespace
{
/// Takes in four points at a time.
struct Box4
{
    void Add(const Vector3x4& points)
    {
        min = {Min(points.x, min.x), Min(points.y, min.y), Min(points.z, min.z)};
        max = {Max(points.x, max.x), Max(points.y, max.y), Max(points.z, max.z)};
    }
    MinMaxAABB Get() const
    {
        MinMaxAABB box;
        for (int lane = 0; lane < 4; ++lane)
        {
            box.m_Min = Min(box.m_Min, Vector3f(min.x[lane], min.y[lane], min.z[lane]));
            box.m_Max = Max(box.m_Max, Vector3f(max.x[lane], max.y[lane], max.z[lane]));
        }
        return box;
    }

    Vector3x4 min{Vector3f::kOne * INFINITY};
    Vector3x4 max{Vector3f::kOne * -INFINITY};
};

float GetHighest(const MinMaxCurve& curve)
{
    return curve.GetValueRange().y;
}

/// The largest of the first `count` values. It may also count what the last group of four is padded with.
float GetHighest(const dynamic_array<float>& values, size_t count)
{
    Float4 highest = Splat(0);
    for (size_t i = 0; i < count; i += 4)
        highest = Max(LoadFloat4(&values[i]), highest);
    return std::max({highest[0], highest[1], highest[2], highest[3]});
}

/// Of particles that the settings allow, and of those that are there.
float GetLargestSize(const ParticleSystemModules& modules, const ParticleSystemRuntimeState& state,
                     const ParticleBuffer& particles)
{
    const ParticleRendererInfo& renderer = state.renderer;
    const bool size3D = particles.size3D;

    Vector3f meshExtent = Vector3f::kOne;
    if (!renderer.meshBounds.IsEmpty())
        meshExtent = Max(-renderer.meshBounds.m_Min, renderer.meshBounds.m_Max) * 2;
    if (!size3D)
        meshExtent.x = std::max({meshExtent.x, meshExtent.y, meshExtent.z});

    const MinMaxCurve* const startSizes[] = {&modules.initial.startSize, &modules.initial.startSizeY,
                                             &modules.initial.startSizeZ};
    const MinMaxCurve* const overLife[] = {&modules.size.curve, &modules.size.y, &modules.size.z};
    const MinMaxCurve* const bySpeed[] = {&modules.sizeBySpeed.curve, &modules.sizeBySpeed.y, &modules.sizeBySpeed.z};
    // Some have come with other settings, or grow by noise.
    const ParticleVectors& present = particles.GetSizes();
    const dynamic_array<float>* const presentSizes[] = {&present.x, &present.y, &present.z};
    float size = state.maxParticleSize;
    for (int i = 0; i < (size3D ? 3 : 1); ++i)
    {
        float axis = GetHighest(*startSizes[i]);
        if (modules.size.enabled)
            axis *= GetHighest(*overLife[modules.size.separateAxes ? i : 0]);
        if (modules.sizeBySpeed.enabled)
            axis *= GetHighest(*bySpeed[modules.sizeBySpeed.separateAxes ? i : 0]);
        axis = std::max(axis, GetHighest(*presentSizes[i], particles.GetCount()));
        if (renderer.drawsMeshes)
            axis *= meshExtent[i];
        size = std::max(size, axis);
    }
    return size;
}
} // namespace

/// How much farther than others freeform streaks may reach: they draw out the whole quad, away from its particle.
static float GetStreakFactor(const ParticleSystemRuntimeState& state)
{
    const Vector3f& pivot = state.renderer.pivot;
    const Vector3f& scale = state.emitterScale;
    const Vector3f corner(0.5F + std::abs(pivot.x), 0.5F + std::abs(pivot.y), std::abs(pivot.z));
    const float largest = std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
    return state.renderer.isFreeform ? std::max(1.0F, Magnitude(corner) * largest) : 1;
}

MinMaxAABB ParticleSystem::CalculateParticleBounds() const
{
    const ParticleBuffer& particles = m_Data->particles;
    const ParticleRendererInfo& renderer = m_State.renderer;
    Box4 box;
    for (size_t i = 0; i < particles.GetCount(); i += 4)
        box.Add(Load4(particles.position, i));
    if (!renderer.stretches)
        return box.Get();

    const dynamic_array<float>& lengths = particles.size3D ? particles.GetSizes().y : particles.GetSizes().x;
    const float factor = GetStreakFactor(m_State);
    const float velocityScale = renderer.velocityScale * factor;
    const float lengthScale = renderer.lengthScale * GetScaleOfSizes() * factor;
    for (size_t i = 0; i < particles.GetCount(); i += 4)
    {
        const Vector3x4 position = Load4(particles.position, i);
        const Vector3x4 velocity = Load4(particles.velocity, i) + Load4(particles.animatedVelocity, i);
        const Float4 squared = Dot(velocity, velocity);
        const Float4 length = lengthScale * Load4(lengths, i) * ReciprocalSquareRoot(squared);
        const Float4 speed = particles.hasSpeedModifier ? Load4(particles.speedModifier, i) : Splat(1);
        const Vector3x4 tail = velocity * (velocityScale * speed + (squared > 1e-30F ? length : Splat(0)));
        box.Add(position - tail);
        if (renderer.isFreeform)
            box.Add(position + tail);
    }
    return box.Get();
}

/// Estimates from the settings alone where particles can come at any time.
MinMaxAABB ParticleSystem::EstimateBounds() const
{
    const ParticleSystemModules& modules = m_Data->modules;
    const InitialModule& initial = modules.initial;
    const LifetimeByEmitterSpeedModule& bySpeed = modules.lifetimeByEmitterSpeed;
    const float lifetime =
        GetHighest(initial.startLifetime) * (bySpeed.enabled ? std::max(1.0F, GetHighest(bySpeed.curve)) : 1);
    const Vector2f speeds = initial.startSpeed.GetValueRange();
    const Vector2f distances = {lifetime * speeds.x, lifetime * speeds.y};
    MinMaxAABB box({0, 0, std::min({0.0F, distances.x, distances.y})},
                   {0, 0, std::max({0.0F, distances.x, distances.y})});
    if (modules.shape.enabled)
        box = modules.shape.CalculateBounds(m_State.shapeScale, distances);

    const auto widen = [&box](const MinMaxAABB& ways)
    {
        box.m_Min = Min(box.m_Min, box.m_Min + ways.m_Min);
        box.m_Max = Max(box.m_Max, box.m_Max + ways.m_Max);
    };
    Vector3f fall = initial.GetGravity() * (lifetime * lifetime * 0.5F * initial.gravityModifier.GetScalar());
    if (!m_MainSettings.IsInWorldSpace())
        fall = m_State.worldToLocal.MultiplyVector3(fall);
    widen({fall, fall});
    const Matrix4x4f fromWorld(GetForceSpaceMatrix(m_MainSettings, m_State, true));
    if (modules.velocity.enabled)
        widen(modules.velocity.CalculateDisplacementBounds(lifetime, fromWorld));
    if (modules.force.enabled)
        widen(modules.force.CalculateBounds(lifetime, fromWorld));

    if (m_State.renderer.stretches)
    {
        float speed = std::max(std::abs(speeds.x), std::abs(speeds.y));
        if (modules.velocity.enabled)
        {
            const MinMaxAABB withinSecond = modules.velocity.CalculateDisplacementBounds(1, fromWorld);
            speed += Magnitude(Max(-withinSecond.m_Min, withinSecond.m_Max));
        }
        const float largestSize = GetLargestSize(modules, m_State, m_Data->particles) * GetScaleOfSizes();
        const ParticleRendererInfo& look = m_State.renderer;
        const float tail = GetStreakFactor(m_State) *
                           (std::abs(look.velocityScale) * speed + largestSize * std::abs(look.lengthScale));
        box.m_Min = box.m_Min - Vector3f::kOne * tail;
        box.m_Max = box.m_Max + Vector3f::kOne * tail;
    }
    return box;
}

/// Particles are as large as their emitter has them, whatever space they move in.
float ParticleSystem::GetScaleOfSizes() const
{
    if (m_MainSettings.simulationSpace == ParticleSystemSimulationSpace::kLocal)
        return 1;
    const Vector3f scale = m_State.emitterScale;
    const float inWorld = std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
    if (m_MainSettings.IsInWorldSpace())
        return inWorld;
    constexpr float kFlat = 0.0001F;
    const Matrix4x4f& space = m_State.localToWorld;
    return inWorld / std::max(kFlat, std::min({Magnitude(space.GetAxis(0)), Magnitude(space.GetAxis(1)),
                                               Magnitude(space.GetAxis(2))}));
}

/// The space that a particle may need around its centre.
float ParticleSystem::GetSizeMargin() const
{
    const ParticleSystemModules& modules = m_Data->modules;
    const ParticleRendererInfo& renderer = m_State.renderer;
    float size = GetLargestSize(modules, m_State, m_Data->particles);
    const TrailModule& trail = modules.trail;
    const float trailWidth = trail.enabled ? GetHighest(trail.widthOverTrail) * (trail.sizeAffectsWidth ? size : 1) : 0;
    size *= GetScaleOfSizes();
    const Vector3f pivot = renderer.pivot;
    const float pivotMargin = Magnitude(pivot) * size * (renderer.stretches ? 2 : 1);

    if (modules.lights.enabled)
    {
        const SharedLightData* const light = modules.lights.templateLight.Get();
        size *= std::max(1.0F, (light ? light->GetRange() : 1) * modules.lights.rangeCurve.GetScalar());
    }
    float reach = renderer.drawsMeshes ? 0.87F : 0.71F; // half the diagonal of a cube, or of a square
    if (modules.uv.enabled && modules.uv.mode == UVModule::Mode::kSprites)
        for (const ParticleSpriteInfo& sprite : modules.uv.spriteRenderInfo)
            reach = std::max(reach, std::hypot((0.5F + std::abs(sprite.pivotOffset.x)) * sprite.sizeScale.x,
                                               (0.5F + std::abs(sprite.pivotOffset.y)) * sprite.sizeScale.y));
    size *= reach;
    return std::max(pivotMargin + size, trailWidth * GetScaleOfSizes() * 1.5F); // so far do the spikes of bends reach
}
