#include "Modules/ParticleSystem/OverLife/ColorModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void ColorModule::Reset()
{
    enabled = false;
    gradient.Reset(MinMaxGradient::kGradient);
}

template <class TransferFunction>
void ColorModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(gradient, "gradient");
}
IMPLEMENT_MODULE_TRANSFER(ColorModule)
