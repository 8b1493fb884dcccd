#include "Modules/ParticleSystem/OverLife/SizeBySpeedModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void SizeBySpeedModule::Reset()
{
    enabled = separateAxes = false;
    for (MinMaxCurve* axis : {&curve, &y, &z})
        axis->Reset(MinMaxCurve::kCurve, 1);
    range = {0, 1};
}

template <class TransferFunction>
void SizeBySpeedModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(curve, "curve");
    transfer.Transfer(y, "y");
    transfer.Transfer(z, "z");
    TransferInRange(transfer, range, "range", kNotNegative);
    transfer.Transfer(separateAxes, "separateAxes");
    transfer.Align();
}
IMPLEMENT_MODULE_TRANSFER(SizeBySpeedModule)
