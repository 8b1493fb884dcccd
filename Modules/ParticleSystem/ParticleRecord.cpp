#include "Modules/ParticleSystem/ParticleRecord.h"

#include "Modules/ParticleSystem/ParticleBuffer.h"

#include <cmath>
#include <cstring>

ParticleRecord ReadParticle(const ParticleBuffer& p, size_t i)
{
    ParticleRecord record = {};
    record.position = p.position.Get(i);
    record.velocity = p.velocity.Get(i);
    record.animatedVelocity = p.animatedVelocity.Get(i);
    if (p.hasEmitterVelocityAtBirth)
        record.emitterVelocityAtBirth = p.emitterVelocityAtBirth.Get(i);
    record.axisOfRotation = p.hasAxisOfRotation ? p.axisOfRotation.Get(i) : Vector3f(0, 0, 1);
    record.rotation = p.rotation3D ? p.rotation.Get(i) : Vector3f(0, 0, p.rotation.z[i]);
    if (p.hasAngularVelocity)
        record.angularVelocity = p.rotation3D ? p.angularVelocity.Get(i) : Vector3f(0, 0, p.angularVelocity.z[i]);
    record.startSize = p.size3D ? p.startSize.Get(i) : Vector3f::kOne * p.startSize.x[i];
    memcpy(&record.color, &p.color[i], sizeof(record.color));
    record.randomSeed = p.randomSeed[i];
    record.trailSeed = p.hasTrailSeed ? p.trailSeed[i] : 0;
    record.startLifetime = 1 / p.invStartLifetime[i];
    record.remainingLifetime = (1 - p.agePercent[i] * 0.01F) * record.startLifetime;
    record.meshIndex = p.hasMeshIndex ? int32_t(p.meshIndex[i]) : -1;
    for (int k = 0; k < p.emitAccumulatorCount; ++k)
        record.emitAccumulators[k] = p.emitAccumulator[k][i];
    record.flags = (p.size3D ? +ParticleRecord::kSize3D : 0) | (p.rotation3D ? +ParticleRecord::kRotation3D : 0);
    return record;
}

static float GetAgePercent(const ParticleRecord& record)
{
    if (!(record.remainingLifetime > 0))
        return ParticleBuffer::kDeadAge;
    if (record.startLifetime == 0 || record.startLifetime == INFINITY)
        return 0;
    return (record.startLifetime - record.remainingLifetime) / record.startLifetime * 100;
}

void WriteParticle(ParticleBuffer& p, size_t i, const ParticleRecord& record)
{
    p.position.Set(i, record.position);
    p.velocity.Set(i, record.velocity);
    p.animatedVelocity.Set(i, record.animatedVelocity);
    if (p.hasEmitterVelocityAtBirth)
        p.emitterVelocityAtBirth.Set(i, record.emitterVelocityAtBirth);
    if (p.hasAxisOfRotation)
        p.axisOfRotation.Set(i, record.axisOfRotation);
    const auto writeRotation = [&](ParticleVectors& vectors, const Vector3f& value)
    {
        if (p.rotation3D)
            vectors.Set(i, value);
        else
            vectors.z[i] = value.z;
    };
    writeRotation(p.rotation, record.rotation);
    if (p.hasAngularVelocity)
        writeRotation(p.angularVelocity, record.angularVelocity);
    if (p.size3D)
        p.startSize.Set(i, record.startSize);
    else
        p.startSize.x[i] = record.startSize.x;
    memcpy(&p.color[i], &record.color, sizeof(record.color));
    p.randomSeed[i] = record.randomSeed;
    if (p.hasTrailSeed)
        p.trailSeed[i] = record.trailSeed;
    p.agePercent[i] = GetAgePercent(record);
    p.invStartLifetime[i] = 1 / record.startLifetime;
    if (p.hasMeshIndex)
        p.meshIndex[i] = uint32_t(record.meshIndex);
    for (int k = 0; k < p.emitAccumulatorCount; ++k)
        p.emitAccumulator[k][i] = record.emitAccumulators[k];
    if (p.hasTriggerInside)
        p.triggerInside.Set(i, false);
}
