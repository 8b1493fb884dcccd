#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"
#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

bool ParticleSystem::IsFull() const
{
    return m_MainSettings.ringBufferMode == ParticleSystemRingBufferMode::kDisabled &&
           m_Data->particles.GetCount() >= size_t(m_Data->modules.initial.maxNumParticles);
}

/// Sets the sizes of the particles from `first` on, whatever other modules do.
void ParticleSystem::UpdateSizesFromScript(size_t first)
{
    const auto context = ParticleSystemUpdateContext::Create(*this, 0, 0);
    UpdateCurrentSizes(*context, first & ~size_t(3), m_Data->particles.GetCount());
}

void ParticleSystem::Emit(int32_t count)
{
    if (count <= 0)
        return;
    EnsurePlayingForEmission();
    const Matrix4x4f localToWorld = m_State.localToWorld, worldToLocal = m_State.worldToLocal;
    const Matrix3x3f emitterLocalRotation = m_State.emitterLocalRotation, shapeScale = m_State.shapeScale;
    const Vector3f emitterScale = m_State.emitterScale;
    UpdateEmitterTransforms();
    const auto context = ParticleSystemUpdateContext::Create(*this, 0, 0);
    context->Prepare();
    const size_t oldCount = m_Data->particles.GetCount();
    EmitStep(*context, {.count = uint64_t(count), .endTime = m_State.time});
    if (!NeedsSizesInEachStep(m_Data->modules))
        UpdateCurrentSizes(*context, std::min(oldCount, m_Data->particles.GetCount()) & ~size_t(3),
                           m_Data->particles.GetCount());
    // The next update still finds the emitter where it was.
    m_State.localToWorld = localToWorld;
    m_State.worldToLocal = worldToLocal;
    m_State.emitterLocalRotation = emitterLocalRotation;
    m_State.shapeScale = shapeScale;
    m_State.emitterScale = emitterScale;
}

/// Enables the attributes that the records have values for.
void ParticleSystem::EnsureRecordAttributes(std::span<const ParticleRecord> particles)
{
    ParticleBuffer& buffer = m_Data->particles;
    for (const ParticleRecord& particle : particles)
    {
        if (particle.angularVelocity != Vector3f::kZero)
            buffer.EnableAngularVelocity();
        m_State.keepRotation3D |= (particle.flags & ParticleRecord::kRotation3D) != 0;
        m_State.keepSize3D |= (particle.flags & ParticleRecord::kSize3D) != 0;
        if (particle.flags & ParticleRecord::kMeshIndex)
            buffer.EnableMeshIndex();
        const Vector3f& size = particle.startSize;
        m_State.maxParticleSize = std::max({m_State.maxParticleSize, size.x, size.y, size.z});
    }
    EnsureParticleAttributes();
}

void ParticleSystem::EmitWithParameters(const ParticleEmissionParameters& parameters, int32_t count)
{
    if (count <= 0)
        return;
    EnsurePlayingForEmission();
    MarkScriptModified();
    UpdateEmitterTransforms();
    EnsureRecordAttributes({&parameters.particle, 1});
    ParticleBuffer& particles = m_Data->particles;
    ParticleSystemModules& modules = m_Data->modules;
    if (parameters.particle.axisOfRotation != Vector3f::kZero)
        particles.EnableAxisOfRotation();
    if (IsFull())
        return;
    const size_t oldCount = particles.GetCount(), first = RoundUp(oldCount, 4);
    auto emitted = size_t(count);
    if (m_MainSettings.ringBufferMode == ParticleSystemRingBufferMode::kDisabled)
        emitted = std::min(emitted, size_t(modules.initial.maxNumParticles) - oldCount);

    const bool isInWorld = m_MainSettings.IsInWorldSpace();
    const Matrix4x4f emitter = m_MainSettings.simulationSpace == ParticleSystemSimulationSpace::kLocal
                                   ? Matrix4x4f::identity
                                   : m_State.emitterToSimulation;
    const float time = m_State.time / m_MainSettings.lengthInSec;
    ParticleRecord record = parameters.particle;
    record.emitterVelocityAtBirth = isInWorld ? m_State.emitterVelocity : Vector3f::kZero;
    dynamic_array<ParticleRecord> records(RoundUp(emitted, 4), record, kMemTempAlloc);
    modules.initial.FillEmitRecords(particles, emitter, time, parameters, records);
    particles.SetCount(first + records.size());
    for (size_t i = 0; i < records.size(); ++i)
    {
        records[i].remainingLifetime = std::min(records[i].remainingLifetime, records[i].startLifetime);
        const Vector3f& size = records[i].startSize;
        m_State.maxParticleSize = std::max({m_State.maxParticleSize, size.x, size.y, size.z});
        particles.ResetHistory(first + i);
        WriteParticle(particles, first + i, records[i]);
    }

    const auto context = ParticleSystemUpdateContext::Create(*this, 0, 0);
    context->Prepare();
    if (modules.shape.enabled && (!parameters.hasPosition || parameters.appliesShape))
    {
        ParticleSystemEmissionState timing;
        timing.random.SetSeed(m_MainSettings.randomSeed);
        modules.shape.Emit(m_State, timing, particles, emitter, first, emitted, !parameters.hasAxisOfRotation);
        for (size_t i = 0; i < records.size() && parameters.hasVelocity; ++i)
            particles.velocity.Set(first + i, parameters.particle.velocity);
    }
    if (modules.lights.enabled)
        modules.lights.SelectParticles(particles, first, emitted);
    const size_t end = first + emitted;
    ApplyBirthModules(*context, first, end, Splat(time), m_State.emitterVelocity, !parameters.hasVelocity);
    UpdateCurrentSizes(*context, first, end);
    particles.SetCount(end);
    FinishEmission(*context, oldCount, first);
    if (IsFinished())
        UpdateBounds();
}

void ParticleSystem::EmitParticle(ParticleRecord& particle)
{
    particle.remainingLifetime = std::min(particle.remainingLifetime, particle.startLifetime);
    if (!(particle.remainingLifetime > 0))
        return;
    EnsurePlayingForEmission();
    MarkScriptModified();
    EnsureRecordAttributes({&particle, 1});
    ParticleBuffer& particles = m_Data->particles;
    if (particle.axisOfRotation != Vector3f::kZero)
        particles.EnableAxisOfRotation();
    if (IsFull())
        return;
    particle.emitterVelocityAtBirth = m_MainSettings.IsInWorldSpace() ? m_State.emitterVelocity : Vector3f::kZero;
    const size_t index = particles.GetCount();
    particles.SetCount(index + 1);
    particles.ResetHistory(index);
    WriteParticle(particles, index, particle);
    particles.PadToFour();
    UpdateSizesFromScript(index);
    if (IsFinished())
        UpdateBounds();
}

void ParticleSystem::TriggerSubEmitter(int32_t subEmitter, std::span<const ParticleRecord> particles)
{
    const SubModule& module = m_Data->modules.sub;
    if (!module.enabled)
    {
        LogWarningObject(GetInstanceID(), "Calling TriggerSubEmitter on a Particle System that does not have its "
                                          "SubEmitter module enabled");
        return;
    }
    if (uint32_t(subEmitter) >= module.GetSubEmittersCount())
    {
        LogWarningObject(GetInstanceID(), "Invalid subEmitterIndex %i passed to TriggerSubEmitter script method",
                         subEmitter);
        return;
    }
    const SubEmitterData& entry = module.subEmitters[size_t(subEmitter)];
    ParticleSystem* const system = entry.emitter;
    if (!system)
    {
        LogWarningObject(GetInstanceID(), "Calling TriggerSubEmitter on a null SubEmitter at index %i", subEmitter);
        return;
    }
    system->SyncJobs(ParticleSystem::kWaitForRendering);
    dynamic_array<ParticleRecord> own(kMemTempAlloc);
    if (!particles.data())
    {
        for (size_t i = 0; i < m_Data->particles.GetCount(); ++i)
            own.push_back(ReadParticle(m_Data->particles, i));
        particles = own;
    }
    if (particles.empty())
        return;
    system->EnsurePlayingForEmission();       // also when nothing else drives it any more
    system->m_State.modifiedAtRuntime = true; // its settings don't tell where these are

    constexpr float kTimeStep = 0.0001F;
    const auto context = ParticleSystemUpdateContext::Create(*this, 0, 0);
    ParticleSystemUpdateContext::SubEmitter target = {
        ParticleSystemUpdateContext::Create(*system, ParticleSystemUpdateContext::kNoLargeSteps, kTimeStep),
        entry.properties, entry.emitProbability};
    target.context->PrepareEmission();
    for (const ParticleRecord& particle : particles)
    {
        ParticleSystemEmissionState state = MakeSubEmitterState(*context, particle.randomSeed);
        EmitSubEmitterForRecord(*context, target, particle, state, std::min(particle.GetNormalizedAge(), 1.0F));
    }
}

// --- Whole arrays ---

void ParticleSystem::SetParticles(std::span<ParticleRecord> records, size_t first)
{
    m_State.modifiedAtRuntime = true;
    for (ParticleRecord& record : records)
        record.remainingLifetime = std::min(record.remainingLifetime, record.startLifetime);
    ParticleBuffer& particles = m_Data->particles;
    particles.EnableAxisOfRotation();
    particles.EnsureEmitAccumulators(ParticleBuffer::kEmitAccumulatorCount);
    EnsureRecordAttributes(records);
    const size_t oldCount = particles.GetCount();
    particles.SetCount(first + records.size());
    for (size_t i = 0; i < records.size(); ++i)
    {
        if (first + i >= oldCount)
            particles.ResetHistory(first + i);
        WriteParticle(particles, first + i, records[i]);
    }
    const auto context = ParticleSystemUpdateContext::Create(*this, 0, 0);
    context->Prepare();
    size_t count = particles.GetCount();
    for (size_t i = first; i < count;)
    {
        if (particles.agePercent[i] > 100)
            KillParticle(*context, i, count);
        else
            ++i;
    }
    particles.SetCount(count);
    particles.PadToFour();
    UpdateCurrentSizes(*context, std::min(first, count) & ~size_t(3), count);
    UpdateBounds();
    if (ParticleSystemRenderer* const renderer = FindRenderer())
    {
        UpdateEmitterTransforms();
        renderer->SetRenderable(true);
    }
}

void ParticleSystem::GetParticles(std::span<ParticleRecord> records, size_t first)
{
    ParticleBuffer& particles = m_Data->particles;
    particles.EnableAxisOfRotation();
    particles.EnsureEmitAccumulators(ParticleBuffer::kEmitAccumulatorCount);
    for (size_t i = 0; i < records.size() && first + i < particles.GetCount(); ++i)
        records[i] = ReadParticle(particles, first + i);
}
