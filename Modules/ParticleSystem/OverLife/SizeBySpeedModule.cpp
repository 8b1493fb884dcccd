#include "Modules/ParticleSystem/OverLife/SizeBySpeedModule.h"

#include "Modules/ParticleSystem/OverLife/BySpeed.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSettings.h"

using M = SizeBySpeedModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "SizeBySpeedModule",
    Switch<M>(),
    Animated<&M::curve>{"curve", "size", "x"},
    Animated<&M::y>{"y"},
    Animated<&M::z>{"z"},
    Animated<&M::range, kNotNegative>{"range"},
    Setting<&M::separateAxes>{"separateAxes"},
    Align(),
};
IMPLEMENT_PARTICLE_MODULE(SizeBySpeedModule)

static constexpr uint32_t kRandomOffset = 0xF3857F6F;

void SizeBySpeedModule::UpdateSizes(ParticleBuffer& particles, size_t first, size_t end, bool isFirst) const
{
    const SpeedPosition position(range);
    const auto update = [&](const MinMaxCurve& axis, const dynamic_array<float>& start, dynamic_array<float>& current)
    {
        MinMaxCurveEvaluator factor(axis);
        for (size_t i = first; i < end; i += 4)
        {
            const Float4 random = GetParticleRandom(particles, i, kRandomOffset);
            const Float4 size = Load4(isFirst ? start : current, i);
            Store4(current, i, Max(factor(position(GetTotalVelocity(particles, i)), random), Splat(0)) * size);
        }
    };
    update(curve, particles.startSize.x, particles.currentSize.x);
    if (!particles.size3D)
        return;
    update(separateAxes ? y : curve, particles.startSize.y, particles.currentSize.y);
    update(separateAxes ? z : curve, particles.startSize.z, particles.currentSize.z);
}

Vector3f SizeBySpeedModule::EvaluateSize(const ParticleRecord& particle, const Vector3f& size) const
{
    const float speed = SpeedPosition(range)(particle), random = ParticleSeedRandom(particle.randomSeed, kRandomOffset);
    const auto factor = [&](const MinMaxCurve& axis) { return std::max(axis.Evaluate(speed, random), 0.0F); };
    return {size.x * factor(curve), size.y * factor(separateAxes ? y : curve),
            size.z * factor(separateAxes ? z : curve)};
}
