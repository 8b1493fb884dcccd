#include "Modules/ParticleSystem/OverLife/SizeModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void SizeModule::Reset()
{
    enabled = separateAxes = false;
    for (MinMaxCurve* axis : {&curve, &y, &z})
        axis->Reset(MinMaxCurve::kCurve, 1);
}

template <class TransferFunction>
void SizeModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(curve, "curve");
    transfer.Transfer(y, "y");
    transfer.Transfer(z, "z");
    transfer.Transfer(separateAxes, "separateAxes");
    transfer.Align();
}
IMPLEMENT_MODULE_TRANSFER(SizeModule)
