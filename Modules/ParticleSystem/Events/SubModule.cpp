#include "Modules/ParticleSystem/Events/SubModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleSystem.h"

void SubModule::Reset()
{
    enabled = false;
    subEmitters.clear();
}

template <class TransferFunction>
void SubEmitterData::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(emitter, "emitter");
    TransferInRange(transfer, type, "type", SubEmitterType::kManual);
    auto bits = int32_t(properties);
    transfer.Transfer(bits, "properties");
    if constexpr (TransferFunction::kIsReading)
    {
        properties = uint32_t(bits);
        if (transfer.IsVersionSmallerOrEqual(1))
            properties &= ~kInheritLifetime;
        if (transfer.IsVersionSmallerOrEqual(2))
            properties &= ~kInheritDuration;
    }
    TransferInRange(transfer, emitProbability, "emitProbability", kFactorRange);
}

template <class TransferFunction>
void SubModule::ReadOldLayout(TransferFunction& transfer)
{
    subEmitters.clear();
    const auto read = [&](const char* name, SubEmitterType type)
    {
        const auto emitter = TransferOld<PPtr<ParticleSystem>>(transfer, name);
        if (!emitter.IsNull())
            subEmitters.push_back({emitter, type});
    };
    read("subEmitterBirth", SubEmitterType::kBirth);
    read("subEmitterBirth1", SubEmitterType::kBirth);
    read("subEmitterCollision", SubEmitterType::kCollision);
    read("subEmitterCollision1", SubEmitterType::kCollision);
    read("subEmitterDeath", SubEmitterType::kDeath);
    read("subEmitterDeath1", SubEmitterType::kDeath);
    if (subEmitters.empty())
        subEmitters.emplace_back();
}

template <class TransferFunction>
void SubModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(subEmitters, "subEmitters");
    if (transfer.IsVersionSmallerOrEqual(1))
        ReadOldLayout(transfer);
}
IMPLEMENT_MODULE_TRANSFER(SubModule)
