#include "Modules/ParticleSystem/Forces/ExternalForcesModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"

void ExternalForcesModule::Reset()
{
    enabled = false;
    multiplierCurve.Reset(MinMaxCurve::kConstant, 1);
    influenceFilter = Filter::kLayerMask;
    influenceMask.m_Bits = ~0u;
    influenceList.clear();
}

template <class TransferFunction>
void ExternalForcesModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, multiplierCurve, "multiplierCurve", kNotNegative);
    TransferInRange(transfer, influenceFilter, "influenceFilter", Filter::kLayerMaskAndList);
    transfer.Transfer(influenceMask, "influenceMask");
    transfer.Transfer(influenceList, "influenceList");
    if (transfer.IsVersionSmallerOrEqual(1))
        multiplierCurve.Reset(MinMaxCurve::kConstant, TransferOld<float>(transfer, "multiplier", 1));
}
IMPLEMENT_MODULE_TRANSFER(ExternalForcesModule)
