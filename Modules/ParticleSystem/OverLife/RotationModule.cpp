#include "Modules/ParticleSystem/OverLife/RotationModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void RotationModule::Reset()
{
    enabled = separateAxes = false;
    x.Reset(MinMaxCurve::kConstant, 0);
    y.Reset(MinMaxCurve::kConstant, 0);
    curve.Reset(MinMaxCurve::kConstant, 0.7853982f); // 45 degrees
}

template <class TransferFunction>
void RotationModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(x, "x");
    transfer.Transfer(y, "y");
    transfer.Transfer(curve, "curve");
    transfer.Transfer(separateAxes, "separateAxes");
    transfer.Align();
}
IMPLEMENT_MODULE_TRANSFER(RotationModule)
