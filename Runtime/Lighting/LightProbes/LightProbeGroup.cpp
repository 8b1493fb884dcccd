/*
 * Registers the component's class, and stores and loads nothing beyond what its base class does.
 */
#include "Runtime/Lighting/LightProbes/LightProbeGroup.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(LightProbeGroup, "Core")

template <class TransferFunction>
void LightProbeGroup::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(LightProbeGroup)
