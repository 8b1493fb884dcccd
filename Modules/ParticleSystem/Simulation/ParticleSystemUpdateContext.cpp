#include "Modules/ParticleSystem/ParticleSystemUpdateContext.h"

ParticleSystemUpdateContext::Ref ParticleSystemUpdateContext::Create(ParticleSystem& system, uint32_t flags,
                                                                     float deltaTime)
{
    auto* const context = NewWithLabel<ParticleSystemUpdateContext>(kMemParticles, system, flags, deltaTime);
    Ref reference(context);
    context->Release(); // the one that it began with
    return reference;
}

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
{
}

ParticleSystemUpdateContext::~ParticleSystemUpdateContext()
{
    if (m_IsPrepared)
        modules.shape.ReleaseSource(); // nobody emits from it any more
}

void ParticleSystemUpdateContext::Prepare()
{
    m_IsPrepared = true;
    system.UpdateEmitterBodyVelocity();
    system.EnsureParticleAttributes();
    system.RefreshRendererInfo();
    if (modules.externalForces.enabled)
        modules.externalForces.Prepare(*this);
    if (modules.collision.enabled)
        modules.collision.Prepare(*this);
    if (modules.trigger.enabled)
        modules.trigger.Prepare(*this);
    if (modules.shape.enabled)
        modules.shape.AcquireSource(state);
    if (modules.lights.enabled)
        modules.lights.AcquireTemplateLight();
}
