/*
 * Gathers on the main thread what one update of a particle system will need, so that its job
 * doesn't have to fetch it from other objects. Create works out the time steps and binds
 * references to the system's data; Prepare then has the enabled modules collect what they need,
 * and the destructor gives the shape's source back.
 */
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"

#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>
#include <cmath>

ParticleSystemUpdateContext::Ref ParticleSystemUpdateContext::Create(ParticleSystem& system, uint32_t flags,
                                                                     float deltaTime)
{
    return Adopt(NewWithLabel<ParticleSystemUpdateContext>(kMemParticles, system, flags, deltaTime));
}

/// The length of a fixed step, in the time that the system goes by.
static float GetFixedTimeStep(const ParticleSystemMainSettings& settings)
{
    const TimeManager& time = GetTimeManager();
    const float unscaled = time.GetFixedTime().GetUnpausedDeltaTime();
    return settings.useUnscaledTime && unscaled > 0 ? unscaled : time.GetFixedDeltaTime();
}

static int CountStepsOfFrame()
{
    const TimeManager& time = GetTimeManager();
    // With steps of 0.02, a span of 0.05 gives ceil(2.5 - 0.001) = 3 steps. Taking off 0.001 keeps
    // rounding noise from adding a step: 2.0005 still gives 2. A negative span gives 0.
    const double span = time.GetFixedTime().m_CurFrameTime - time.GetDynamicTime().m_LastFrameTime;
    return int(std::max(0.0, std::ceil(span / time.GetFixedDeltaTime() - 0.001)));
}

// Members are set in the order of their declaration. fixedTimeStep, which reads settings, and
// timeOfSteps, which reads fixedTimeStep, rely on it.
ParticleSystemUpdateContext::ParticleSystemUpdateContext(ParticleSystem& owner, uint32_t updateFlags, float time)
    : SharedObject(kMemParticles)
    , m_Data(owner.ShareData())
    , system(owner)
    , settings(owner.GetMainSettings())
    , state(owner.GetState())
    , particles(owner.GetParticles())
    , modules(owner.GetModules())
    , flags(updateFlags)
    , deltaTime(time)
    , now(owner.GetClock())
    , fixedTimeStep(GetFixedTimeStep(settings))
    , timeOfSteps(fixedTimeStep * float(CountStepsOfFrame()))
    , longestTimeStep(GetTimeManager().GetMaximumParticleDeltaTime())
{
}

ParticleSystemUpdateContext::~ParticleSystemUpdateContext()
{
    // Matches the one AcquireSource in PrepareEmission, so a context that was never prepared gives
    // nothing back.
    if (m_IsPrepared)
        modules.shape.ReleaseSource(); // nobody emits from it any more
}

void ParticleSystemUpdateContext::PrepareEmission()
{
    system.EnsureParticleAttributes();
    system.RefreshRendererInfo();
    modules.shape.AcquireSource(state, system.GetInstanceID());
    if (modules.lights.enabled)
        modules.lights.AcquireTemplateLight();
    m_IsPrepared = true;
}

void ParticleSystemUpdateContext::Prepare()
{
    system.UpdateEmitterBodyVelocity();
    PrepareEmission();
    PrepareSubEmitters(*this);
    if (modules.externalForces.enabled)
        modules.externalForces.Prepare(*this);
    if (modules.collision.enabled)
        modules.collision.Prepare(*this);
    if (modules.trigger.enabled)
        modules.trigger.Prepare(*this);
}
