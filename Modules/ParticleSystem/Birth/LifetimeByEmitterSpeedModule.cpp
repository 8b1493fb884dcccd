#include "Modules/ParticleSystem/Birth/LifetimeByEmitterSpeedModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleLanes.h"

void LifetimeByEmitterSpeedModule::Reset()
{
    enabled = false;
    curve.Reset(MinMaxCurve::kCurve, 1, 1, 0.2f);
    range = {0, 1};
}

template <class TransferFunction>
void LifetimeByEmitterSpeedModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, curve, "m_Curve", kCurveRange);
    TransferInRange(transfer, range, "m_Range", kNotNegative);
}
IMPLEMENT_MODULE_TRANSFER(LifetimeByEmitterSpeedModule)

void LifetimeByEmitterSpeedModule::Apply(ParticleBuffer& particles, size_t first, size_t end,
                                         const Vector3f& emitterVelocity) const
{
    constexpr uint32_t kRandomOffset = 0x0033E628;
    const Float4 speed = Magnitude(Vector3x4(emitterVelocity));
    const Float4 position = Min(Max(RangeToScaleOffset(range)(speed), Splat(0)), Splat(1));
    MinMaxCurveEvaluator factor(curve);
    for (size_t i = first; i < end; i += 4)
    {
        const Float4 longer = Max(factor(position, GetParticleRandom(particles, i, kRandomOffset)), Splat(0.0001f));
        Store4(particles.invStartLifetime, i, Load4(particles.invStartLifetime, i) / longer);
    }
}
