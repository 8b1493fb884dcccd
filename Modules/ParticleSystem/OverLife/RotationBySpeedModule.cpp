#include "Modules/ParticleSystem/OverLife/RotationBySpeedModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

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
