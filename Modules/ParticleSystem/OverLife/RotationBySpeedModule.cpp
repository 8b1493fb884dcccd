#include "Modules/ParticleSystem/OverLife/RotationBySpeedModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/OverLife/BySpeed.h"
#include "Modules/ParticleSystem/OverLife/RotationDirection.h"

void RotationBySpeedModule::Reset()
{
    enabled = separateAxes = false;
    x.Reset(MinMaxCurve::kConstant, 0);
    y.Reset(MinMaxCurve::kConstant, 0);
    curve.Reset(MinMaxCurve::kConstant, 0.7853982f); // 45 degrees
    range = {0, 1};
}

template <class TransferFunction>
void RotationBySpeedModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(x, "x");
    transfer.Transfer(y, "y");
    transfer.Transfer(curve, "curve");
    transfer.Transfer(separateAxes, "separateAxes");
    transfer.Align();
    TransferInRange(transfer, range, "range", kNotNegative);
}
IMPLEMENT_MODULE_TRANSFER(RotationBySpeedModule)

void RotationBySpeedModule::Update(ParticleBuffer& particles, float randomizeDirection, size_t first, size_t end) const
{
    constexpr uint32_t kRandomOffset = 0xDEC4AEA1;
    if (!particles.hasAngularVelocity)
        return;
    const SpeedPosition position(range);
    const auto update = [&](const MinMaxCurve& axis, dynamic_array<float>& velocities)
    {
        MinMaxCurveEvaluator speed(axis);
        for (size_t i = first; i < end; i += 4)
        {
            const Float4 random = GetParticleRandom(particles, i, kRandomOffset);
            const Float4 turn = speed(position(GetTotalVelocity(particles, i)), random);
            Store4(velocities, i,
                   Load4(velocities, i) + ApplyRotationDirection(particles, i, randomizeDirection, turn));
        }
    };
    if (separateAxes)
    {
        update(x, particles.angularVelocity.x);
        update(y, particles.angularVelocity.y);
    }
    update(curve, particles.angularVelocity.z);
}
