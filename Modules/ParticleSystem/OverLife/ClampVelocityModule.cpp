#include "Modules/ParticleSystem/OverLife/ClampVelocityModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void ClampVelocityModule::Reset()
{
    enabled = inWorldSpace = separateAxes = false;
    multiplyDragByParticleSize = multiplyDragByParticleVelocity = true;
    dampen = 0;
    drag.Reset(MinMaxCurve::kConstant, 0);
}

template <class TransferFunction>
void ClampVelocityModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, x, "x", kNotNegative);
    TransferInRange(transfer, y, "y", kNotNegative);
    TransferInRange(transfer, z, "z", kNotNegative);
    TransferInRange(transfer, magnitude, "magnitude", kNotNegative);
    transfer.Transfer(separateAxes, "separateAxis");
    transfer.Transfer(inWorldSpace, "inWorldSpace");
    transfer.Transfer(multiplyDragByParticleSize, "multiplyDragByParticleSize");
    transfer.Transfer(multiplyDragByParticleVelocity, "multiplyDragByParticleVelocity");
    transfer.Align();
    TransferInRange(transfer, dampen, "dampen", kFactorRange);
    TransferInRange(transfer, drag, "drag", kDragRange);
}
IMPLEMENT_MODULE_TRANSFER(ClampVelocityModule)
