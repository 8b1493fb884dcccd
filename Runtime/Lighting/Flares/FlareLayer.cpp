/*
 * Enters the component in the flare manager's list and takes it out again, with its own address as
 * the key; it stores nothing beyond the data of Behaviour.
 */
#include "Runtime/Lighting/Flares/FlareLayer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Lighting/Flares/FlareManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(FlareLayer, "Core")

template <class TransferFunction>
void FlareLayer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(FlareLayer)

void FlareLayer::AddToManager()
{
    GetFlareManager().AddLayer(*this);
}

void FlareLayer::RemoveFromManager()
{
    GetFlareManager().RemoveLayer(*this);
}
