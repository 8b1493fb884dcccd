#include "Modules/ParticleSystem/OverLife/SizeModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSettings.h"

using M = SizeModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "SizeOverLifetimeModule",
    Switch<M>(),
    Animated<&M::curve>{"curve", "size", "x"},
    Animated<&M::y>{"y"},
    Animated<&M::z>{"z"},
    Setting<&M::separateAxes>{"separateAxes"},
    Align(),
};
IMPLEMENT_PARTICLE_MODULE(SizeModule)

static constexpr uint32_t kRandomOffset = 0x8D2C8431;

void SizeModule::UpdateSizes(ParticleBuffer& particles, size_t first, size_t end) const
{
    const auto update = [&](const MinMaxCurve& axis, const dynamic_array<float>& start, dynamic_array<float>& current)
    {
        MinMaxCurveEvaluator factor(axis);
        for (size_t i = first; i < end; i += 4)
        {
            const Float4 random = GetParticleRandom(particles, i, kRandomOffset);
            Store4(current, i, Max(factor(GetNormalizedAge(particles, i), random), Splat(0)) * Load4(start, i));
        }
    };
    update(curve, particles.startSize.x, particles.currentSize.x);
    if (!particles.size3D)
        return;
    update(separateAxes ? y : curve, particles.startSize.y, particles.currentSize.y);
    update(separateAxes ? z : curve, particles.startSize.z, particles.currentSize.z);
}

Vector3f SizeModule::EvaluateSize(const ParticleRecord& particle, const Vector3f& size) const
{
    const float age = particle.GetNormalizedAge(), random = ParticleSeedRandom(particle.randomSeed, kRandomOffset);
    const auto factor = [&](const MinMaxCurve& axis) { return std::max(axis.Evaluate(age, random), 0.0F); };
    return {size.x * factor(curve), size.y * factor(separateAxes ? y : curve),
            size.z * factor(separateAxes ? z : curve)};
}
