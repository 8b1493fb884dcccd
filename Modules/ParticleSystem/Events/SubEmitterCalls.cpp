#include "Modules/ParticleSystem/ModuleCalls.h"

namespace
{
#define SUB_EMITTERS PARTICLE_SYSTEM "/SubEmittersModule"

using SubEmitters = dynamic_array<SubEmitterData>;

/// The list, ready to be changed.
SubEmitters& EditSubEmitters(const LiveParticleModuleStruct& module)
{
    module->PrepareChange();
    return module->GetModules().sub.subEmitters;
}

/// Finds a sub-emitter. Returns null without a system, or with an exception.
const SubEmitterData* FindSubEmitter(const LiveParticleModuleStruct& module, int32_t index,
                                     ScriptingExceptionPtr* exception)
{
    const SubModule& sub = module->GetModules().sub;
    return CheckListIndex(index, sub.GetSubEmittersCount(), exception) ? &sub.subEmitters[size_t(index)] : nullptr;
}

/// Checks a call's arguments. A null sub-emitter is told of first, and then a missing system.
bool CheckSubEmitter(const ParticleModuleStruct& module, ParticleSystem* subEmitter, ScriptingExceptionPtr* exception)
{
    *exception = subEmitter ? LiveParticleModuleStruct(module).CheckForScript()
                            : CreateNullReferenceExceptionFormat("subEmitter is null");
    return !*exception;
}

template <auto kField, auto kRange, class Value>
void BindSubEmitterField(const char* name)
{
    BindInternalCall((core::string(SUB_EMITTERS "::Get") + name + "_Injected").c_str(),
                     [](const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
                     {
                         const SubEmitterData* const found = FindSubEmitter(module, index, exception);
                         return found ? Value(found->*kField) : Value();
                     });
    BindInternalCall(
        (core::string(SUB_EMITTERS "::Set") + name + "_Injected").c_str(),
        [](const LiveParticleModuleStruct& module, int32_t index, Value value, ScriptingExceptionPtr* exception)
        {
            if (!FindSubEmitter(module, index, exception))
                return;
            LimitSetting<kRange>(value);
            auto& field = EditSubEmitters(module)[size_t(index)].*kField;
            field = std::remove_reference_t<decltype(field)>(value);
        });
}

int32_t GetSubEmittersCount(const ParticleModuleStruct& module)
{
    ParticleSystem* const system = module.Find();
    return system ? int32_t(system->GetModules().sub.GetSubEmittersCount()) : 0;
}

void AddSubEmitter(const ParticleModuleStruct& module, ParticleSystem* subEmitter, int32_t type, int32_t properties,
                   float probability, ScriptingExceptionPtr* exception)
{
    if (!CheckSubEmitter(module, subEmitter, exception))
        return;
    SubEmitters& list = EditSubEmitters({module});
    if (module.Find()->GetModules().sub.GetSubEmittersCount() == 0)
        list.clear();
    type = std::clamp(type, 0, int32_t(SubEmitterType::kManual));
    kFactorRange.Limit(probability);
    list.push_back({PPtr<ParticleSystem>(subEmitter), SubEmitterType(type), uint32_t(properties), probability});
}

void RemoveSubEmitter(const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
{
    if (!FindSubEmitter(module, index, exception))
        return;
    SubEmitters& list = EditSubEmitters(module);
    list.erase(list.begin() + index);
}

void RemoveSubEmitterObject(const ParticleModuleStruct& module, ParticleSystem* subEmitter,
                            ScriptingExceptionPtr* exception)
{
    if (!CheckSubEmitter(module, subEmitter, exception))
        return;
    const auto isIt = [subEmitter](const SubEmitterData& entry)
    { return entry.emitter.GetInstanceID() == subEmitter->GetInstanceID(); };
    erase_if(EditSubEmitters({module}), isIt);
}

void BindSubEmitters()
{
    constexpr SettingRange<int32_t> kTypes = {0, int32_t(SubEmitterType::kManual)};
    BindSubEmitterField<&SubEmitterData::emitter, AnyValue{}, PPtr<ParticleSystem>>("SubEmitterSystem");
    BindSubEmitterField<&SubEmitterData::type, kTypes, int32_t>("SubEmitterType");
    BindSubEmitterField<&SubEmitterData::properties, AnyValue{}, int32_t>("SubEmitterProperties");
    BindSubEmitterField<&SubEmitterData::emitProbability, kFactorRange, float>("SubEmitterEmitProbability");
    BindInternalCall<&GetSubEmittersCount>(SUB_EMITTERS "::get_subEmittersCount_Injected");
    BindInternalCall<&AddSubEmitter>(SUB_EMITTERS "::AddSubEmitter_Injected");
    BindInternalCall<&RemoveSubEmitter>(SUB_EMITTERS "::RemoveSubEmitter_Injected");
    BindInternalCall<&RemoveSubEmitterObject>(SUB_EMITTERS "::RemoveSubEmitterObject_Injected");
}
} // namespace

static const ParticleInternalCalls s_Calls(&BindSubEmitters);
