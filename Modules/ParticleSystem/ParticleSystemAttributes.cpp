#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"

void ParticleSystem::EnsureParticleAttributes()
{
    ParticleBuffer& particles = m_Data->particles;
    const ParticleSystemModules& modules = m_Data->modules;
    const ParticleSystemRenderer* const renderer = FindRenderer();

    const bool needsRotation3D = m_State.keepRotation3D || modules.initial.rotation3D ||
                                 (modules.shape.enabled && modules.shape.alignToDirection) ||
                                 (modules.rotation.enabled && modules.rotation.separateAxes) ||
                                 (modules.rotationBySpeed.enabled && modules.rotationBySpeed.separateAxes);
    const bool needsSize3D = m_State.keepSize3D || modules.initial.size3D ||
                             (modules.size.enabled && modules.size.separateAxes) ||
                             (modules.sizeBySpeed.enabled && modules.sizeBySpeed.separateAxes);
    if (needsRotation3D)
        particles.EnableRotation3D();
    else
        particles.rotation3D = false;
    if (needsSize3D)
        particles.EnableSize3D();
    else
        particles.size3D = false;

    if (renderer && renderer->GetSettings().renderMode == ParticleRenderMode::kMesh)
        particles.EnableAxisOfRotation();
    const bool turns = modules.rotation.enabled || modules.rotationBySpeed.enabled;
    if (m_State.turnedByModules && !turns)
        particles.hasAngularVelocity = false; // otherwise, they would go on turning as before
    if (turns || m_State.turnedByModules)
        particles.EnableAngularVelocity();
    m_State.turnedByModules = turns;

    const bool noiseChangesSize = modules.noise.enabled && !modules.noise.sizeAmount.IsZero();
    if (modules.size.enabled || modules.sizeBySpeed.enabled || noiseChangesSize)
        particles.EnableCurrentSize();
    else
        particles.hasCurrentSize = false;
    if (modules.noise.enabled && renderer && renderer->WantsNoiseGroupA())
        particles.EnableNoiseGroupA();
    if (noiseChangesSize || (modules.noise.enabled && renderer && renderer->WantsNoiseGroupB()))
        particles.EnableNoiseGroupB();

    const InheritVelocityModule& inherit = modules.inheritVelocity;
    if (inherit.enabled && inherit.mode == InheritVelocityModule::Mode::kInitial && inherit.curve.HasCurves())
        particles.EnableEmitterVelocityAtBirth();
    if (modules.velocity.ModifiesSpeed())
        particles.EnableSpeedModifier();
    else
        particles.hasSpeedModifier = false;

    if (modules.trail.HasTrailPerParticle())
        particles.EnableTrails();
    else
        particles.hasTrails = false;
    if (modules.trail.enabled && modules.trail.splitSubEmitterRibbons)
        particles.EnableTrailSeed();
    if (modules.lights.enabled)
        particles.EnableLightFlags();
    for (int i = 0; i < CustomDataModule::kStreams; ++i)
        if (modules.customData.enabled && modules.customData.streams[i].mode != CustomDataModule::Mode::kDisabled)
            particles.EnableCustomData(i);
}
