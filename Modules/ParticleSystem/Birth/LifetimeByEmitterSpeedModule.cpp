#include "Modules/ParticleSystem/Birth/LifetimeByEmitterSpeedModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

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
