/*
 * Tells whether a system is alive, emitting or finished, and brings it back to a fresh state. For
 * a culled system that plays, the stored state may be out of date, so its end is worked out from
 * the clock and the times at which it was culled or stopped. The same code decides whether the
 * settings allow the procedural way of simulating; the answer is kept in the runtime state and has
 * to be computed again when settings change. Clear and ForgetChanges do so once no particles are
 * left.
 */
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/Player/TimeManager.h"

#include <cmath>

/// Whether the curve has a closed form for its integrals.
static bool IsConvertible(const MinMaxCurve& curve)
{
    const auto isSuitable = [](const AnimationCurve& keys)
    { return PolynomialCurve::CheckSuitability(keys) == PolynomialCurve::kSuitable; };
    // In the mode kCurve only the maximum curve counts; other modes with curves need both to be
    // suitable.
    return !curve.HasCurves() || (isSuitable(curve.GetMaxCurve()) &&
                                  (curve.GetMode() == MinMaxCurve::kCurve || isSuitable(curve.GetMinCurve())));
}

/// Whether new particles start anywhere in the shape, and not at a place that moves on.
static bool IsShapeRandom(const ShapeModule& shape)
{
    switch (shape.type)
    {
    case ParticleShapeType::kConeBase:
    case ParticleShapeType::kConeVolume:
    case ParticleShapeType::kCircle:
    case ParticleShapeType::kDonut:
        return shape.arc.mode == MultiModeParameter::Mode::kRandom;
    case ParticleShapeType::kEdge:
        return shape.radius.mode == MultiModeParameter::Mode::kRandom;
    default:
        return true;
    }
}

// One unsuitable setting is enough for a no. Modules that are off are passed over, except for the
// rate over distance, the trails and the speed modifier, which are asked for regardless of the
// enabled flag here.
bool ParticleSystem::ComputeProceduralSupported() const
{
    const ParticleSystemModules& m = m_Data->modules;
    if (m_MainSettings.simulationSpace != ParticleSystemSimulationSpace::kLocal ||
        m_MainSettings.stopAction != ParticleSystemStopAction::kNone || m.emission.rateOverDistance.GetScalar() != 0)
        return false;
    if (m.externalForces.enabled || m.clampVelocity.enabled || m.rotationBySpeed.enabled || m.collision.enabled ||
        m.trigger.enabled || m.sub.enabled || m.noise.enabled || m.trail.HasTrailPerParticle() ||
        m.velocity.ModifiesSpeed())
        return false;
    // Written as a negation, so that NaN is turned down along with infinity.
    if (m.initial.enabled && (m.initial.gravityModifier.GetMode() != MinMaxCurve::kConstant ||
                              !(m.initial.startLifetime.GetScalar() < INFINITY)))
        return false;
    if (m.shape.enabled && !IsShapeRandom(m.shape))
        return false;
    const RotationModule& rotation = m.rotation;
    // The x and y curves matter only with separate axes; the main curve is checked either way.
    if (rotation.enabled && !(IsConvertible(rotation.curve) &&
                              (!rotation.separateAxes || (IsConvertible(rotation.x) && IsConvertible(rotation.y)))))
        return false;
    const VelocityModule& velocity = m.velocity;
    if (velocity.enabled && (!IsConvertible(velocity.x) || !IsConvertible(velocity.y) || !IsConvertible(velocity.z) ||
                             !velocity.orbitalX.IsZero() || !velocity.orbitalY.IsZero() ||
                             !velocity.orbitalZ.IsZero() || !velocity.radial.IsZero()))
        return false;
    const ForceModule& force = m.force;
    return !force.enabled ||
           (IsConvertible(force.x) && IsConvertible(force.y) && IsConvertible(force.z) && !force.randomizePerFrame);
}

// cullTime and stopTime are stamps of this clock, so they may only be compared with its values.
double ParticleSystem::GetClock() const
{
    const TimeHolder& time = GetTimeManager().GetDynamicTime();
    return m_MainSettings.useUnscaledTime ? time.GetUnpausedTime() : time.m_CurFrameTime;
}

/// Whether the last particle of a culled system that plays would be dead by now.
bool ParticleSystem::HasEndedWhileCulled() const
{
    // With a ring buffer, particles aren't taken to die of age, so a system that has some hasn't
    // ended.
    if (m_MainSettings.ringBufferMode != ParticleSystemRingBufferMode::kDisabled && m_Data->particles.GetCount())
        return false;
    const double now = GetClock(), speed = m_MainSettings.simulationSpeed;
    const double lifetime = m_Data->modules.initial.startLifetime.GetScalar();
    // Time since the start of emission, if updates had gone on. With time 1, a remaining delay of
    // 0.5 and 10 seconds culled at speed 2 it is 1 - 0.5 + 20 = 20.5. A system of length 5 and
    // lifetime 3 that doesn't loop was over at 8.
    const double time = m_State.time - m_State.startDelayRemaining + (now - m_State.cullTime) * speed;
    // The second case covers looping systems too, once they were told to stop. With an infinite
    // lifetime neither comparison can hold.
    return (!m_MainSettings.looping && time > m_MainSettings.lengthInSec + lifetime) ||
           (m_State.stopEmitting && (now - m_State.stopTime) * speed > lifetime);
}

bool ParticleSystem::IsFinished() const
{
    // A paused system isn't finished, even if it is culled.
    return m_State.playState == ParticleSystemPlayState::kStopped ||
           (m_State.playState == ParticleSystemPlayState::kPlaying && m_State.culled && HasEndedWhileCulled());
}

void ParticleSystem::MarkScriptModified()
{
    if (!IsFinished())
        m_State.modifiedAtRuntime = true;
}

void ParticleSystem::ForgetChanges()
{
    // Particles that are left may still bear the changes, so the flags must outlast them.
    if (m_Data->particles.GetCount())
        return;
    m_State.modifiedAtRuntime = m_State.keepRotation3D = m_State.keepSize3D = false;
    m_State.proceduralSupported = ComputeProceduralSupported();
}

bool ParticleSystem::IsAlive() const
{
    if (m_State.culled)
    {
        // Must come before the test of the clock, which runs on while the system is paused.
        if (m_State.playState == ParticleSystemPlayState::kPaused)
            return true;
        if (HasEndedWhileCulled())
            return false;
    }
    return m_State.playState != ParticleSystemPlayState::kStopped || m_Data->particles.GetCount();
}

bool ParticleSystem::IsEmitting() const
{
    return !m_State.stopEmitting && m_Data->modules.emission.enabled &&
           m_State.playState == ParticleSystemPlayState::kPlaying && !(m_State.culled && HasEndedWhileCulled());
}

AABB ParticleSystem::GetWorldBounds() const
{
    const AABB bounds = m_State.bounds.ToAABB();
    // The stored bounds are in the space of the simulation, so only those of other spaces need the
    // transform.
    return m_MainSettings.IsInWorldSpace() ? bounds : TransformAABB(bounds, m_State.localToWorld);
}

void ParticleSystem::ResetOwnSeeds()
{
    // Without this option the seed stays, and each run draws the same random numbers.
    if (m_MainSettings.autoRandomSeed)
        m_MainSettings.randomSeed = ParticleSystemManager::Get().DrawSeed();
    m_State.emission = {};
    m_State.emission.random.SetSeed(m_MainSettings.randomSeed);
    m_Data->modules.ResetSeeds(m_MainSettings.randomSeed);
}

void ParticleSystem::ResetSeeds()
{
    ResetOwnSeeds();
    // Goes one level deep: ResetOwnSeeds doesn't look at sub-emitters, so systems that lead back
    // to each other can't cause an endless recursion.
    for (const SubEmitterData& entry : m_Data->modules.sub.subEmitters)
    {
        ParticleSystem* const system = entry.emitter;
        if (!system || system == this)
            continue;
        system->AwaitJob(); // it may play by itself
        system->ResetOwnSeeds();
        // Does nothing while that system still has particles, though its time starts over all the
        // same.
        system->ForgetChanges();
        ParticleSystemRuntimeState& state = system->m_State;
        state.time = state.pendingTime = 0;
        state.loopCount = 0;
    }
}

void ParticleSystem::Clear()
{
    ParticleBuffer& particles = m_Data->particles;
    particles.SetCount(0);
    for (dynamic_array<ParticleTriggerEntry>& events : particles.triggerEvents)
        events.clear();
    particles.triggerInside.SetAll(false);
    m_Data->modules.lights.RetireLights(); // nobody else does while the system rests
    m_State.cullTime = m_State.stopTime = 0;
    m_State.ringIndex = 0;
    // Whether this ends the system depends on an earlier StopEmitting. Otherwise it stays playing
    // or paused, just without particles.
    if (m_State.stopEmitting)
        m_State.playState = ParticleSystemPlayState::kStopped;
    m_State.proceduralSupported = ComputeProceduralSupported();
    // Comes last, so that the bounds are those of the emptied system.
    UpdateBounds();
}
