#include "Modules/ParticleSystem/Birth/InheritVelocityModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void InheritVelocityModule::Reset()
{
    enabled = false;
    mode = Mode::kInitial;
    curve.Reset(MinMaxCurve::kConstant, 0);
}

template <class TransferFunction>
void InheritVelocityModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, mode, "m_Mode", Mode::kCurrent);
    TransferInRange(transfer, curve, "m_Curve", kCurveRange);
}
IMPLEMENT_MODULE_TRANSFER(InheritVelocityModule)
