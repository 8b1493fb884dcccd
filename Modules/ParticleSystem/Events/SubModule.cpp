#include "Modules/ParticleSystem/Events/SubModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Runtime/GameCode/GameObject.h"

#include <algorithm>

template <class TransferFunction>
void SubEmitterData::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(emitter, "emitter");
    TransferSetting<SubEmitterType::kManual>(transfer, type, "type");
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
    TransferSetting<kFactorRange>(transfer, emitProbability, "emitProbability");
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

using M = SubModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "SubEmittersModule",
    Setting<&M::enabled>{"enabled"},
    Align(),
    Stored<&M::subEmitters>{"subEmitters"},
};
IMPLEMENT_PARTICLE_MODULE(SubModule)

size_t SubModule::GetSubEmittersCount() const
{
    const bool isPlaceholder = subEmitters.size() == 1 && !static_cast<ParticleSystem*>(subEmitters[0].emitter);
    return isPlaceholder ? 0 : subEmitters.size();
}

dynamic_array<SubEmitterData> SubModule::CollectSubEmitters() const
{
    dynamic_array<SubEmitterData> collected(kMemTempAlloc);
    for (const SubEmitterData& entry : subEmitters)
    {
        const ParticleSystem* const system = enabled ? static_cast<ParticleSystem*>(entry.emitter) : nullptr;
        if (system && system->GetGameObjectPtr() && system->GetGameObject().IsSelfActive())
            collected.push_back(entry);
    }
    const auto getOrder = [](const SubEmitterData& entry)
    { return std::pair(entry.type, entry.emitter.GetInstanceID()); };
    std::stable_sort(collected.begin(), collected.end(),
                     [&](const SubEmitterData& a, const SubEmitterData& b) { return getOrder(a) < getOrder(b); });
    const auto* const end =
        std::unique(collected.begin(), collected.end(),
                    [&](const SubEmitterData& a, const SubEmitterData& b) { return getOrder(a) == getOrder(b); });
    collected.resize(size_t(end - collected.begin()));
    return collected;
}
