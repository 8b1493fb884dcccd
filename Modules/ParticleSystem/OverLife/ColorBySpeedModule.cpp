#include "Modules/ParticleSystem/OverLife/ColorBySpeedModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void ColorBySpeedModule::Reset()
{
    enabled = false;
    gradient.Reset(MinMaxGradient::kGradient);
    range = {0, 1};
}

template <class TransferFunction>
void ColorBySpeedModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(gradient, "gradient");
    TransferInRange(transfer, range, "range", kNotNegative);
}
IMPLEMENT_MODULE_TRANSFER(ColorBySpeedModule)
