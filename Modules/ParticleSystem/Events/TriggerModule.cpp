#include "Modules/ParticleSystem/Events/TriggerModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void TriggerModule::Reset()
{
    enabled = false;
    inside = Action::kKill;
    outside = enter = exit = Action::kIgnore;
    colliderQueryMode = kMeetAnyCollider;
    radiusScale = 1;
    primitives.clear();
}

template <class TransferFunction>
void TriggerModule::ReadOldLayout(TransferFunction& transfer)
{
    primitives.clear();
    for (const char* name : {"collisionShape0", "collisionShape1", "collisionShape2", "collisionShape3",
                             "collisionShape4", "collisionShape5"})
        primitives.push_back(TransferOld<PPtr<Component>>(transfer, name));
}

template <class TransferFunction>
void TriggerModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, inside, "inside", Action::kCallback);
    TransferInRange(transfer, outside, "outside", Action::kCallback);
    TransferInRange(transfer, enter, "enter", Action::kCallback);
    TransferInRange(transfer, exit, "exit", Action::kCallback);
    TransferInRange(transfer, colliderQueryMode, "colliderQueryMode", kMeetAllColliders);
    TransferInRange(transfer, radiusScale, "radiusScale", kPositive);
    transfer.Transfer(primitives, "primitives");
    if (transfer.IsVersionSmallerOrEqual(1))
        ReadOldLayout(transfer);
}
IMPLEMENT_MODULE_TRANSFER(TriggerModule)
