#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"

namespace
{
#define EXTERNAL_FORCES PARTICLE_SYSTEM "/ExternalForcesModule"

using Influences = dynamic_array<PPtr<ParticleSystemForceField>>;

Influences& EditInfluences(const LiveParticleModuleStruct& module)
{
    module->PrepareChange();
    return module->GetModules().externalForces.influenceList;
}

bool CheckInfluenceIndex(const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
{
    return CheckListIndex(index, module->GetModules().externalForces.influenceList.size(), exception);
}

/// Checks a call's arguments. A missing field is told of first, and then a missing system.
bool CheckField(const ParticleModuleStruct& module, ParticleSystemForceField* field, ScriptingExceptionPtr* exception)
{
    *exception = field ? LiveParticleModuleStruct(module).CheckForScript() : CreateArgumentNullException("field");
    return !*exception;
}

bool IsAffectedBy(const ParticleModuleStruct& module, ParticleSystemForceField* field)
{
    ParticleSystem* const system = module.Find();
    return system && system->GetModules().externalForces.IsAffectedBy(field);
}

void AddInfluence(const ParticleModuleStruct& module, ParticleSystemForceField* field, ScriptingExceptionPtr* exception)
{
    if (CheckField(module, field, exception))
        EditInfluences({module}).push_back(PPtr<ParticleSystemForceField>(field));
}

void RemoveInfluenceAtIndex(const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
{
    if (!CheckInfluenceIndex(module, index, exception))
        return;
    Influences& list = EditInfluences(module);
    list.erase(list.begin() + index);
}

void RemoveInfluence(const ParticleModuleStruct& module, ParticleSystemForceField* field,
                     ScriptingExceptionPtr* exception)
{
    if (!CheckField(module, field, exception))
        return;
    const auto isIt = [field](const PPtr<ParticleSystemForceField>& entry)
    { return entry.GetInstanceID() == field->GetInstanceID(); };
    erase_if(EditInfluences({module}), isIt);
}

void SetInfluence(const ParticleModuleStruct& module, int32_t index, ParticleSystemForceField* field,
                  ScriptingExceptionPtr* exception)
{
    if (CheckField(module, field, exception) && CheckInfluenceIndex({module}, index, exception))
        EditInfluences({module})[size_t(index)] = PPtr<ParticleSystemForceField>(field);
}

PPtr<ParticleSystemForceField> GetInfluence(const LiveParticleModuleStruct& module, int32_t index,
                                            ScriptingExceptionPtr* exception)
{
    return CheckInfluenceIndex(module, index, exception) ? EditInfluences(module)[size_t(index)]
                                                         : PPtr<ParticleSystemForceField>();
}

void BindInfluences()
{
    using M = ExternalForcesModule;
    constexpr ParticleModuleCalls<M> kCalls(EXTERNAL_FORCES);
    kCalls.BindCurve<&M::multiplierCurve, kNotNegative>("multiplierCurve");
    kCalls.BindMultiplier<&M::multiplierCurve, kNotNegative>("multiplier");
    BindInternalCall(EXTERNAL_FORCES "::get_influenceCount_Injected", [](const LiveParticleModuleStruct& module)
                     { return int32_t(module->GetModules().externalForces.influenceList.size()); });
    BindInternalCall<&IsAffectedBy>(EXTERNAL_FORCES "::IsAffectedBy_Injected");
    BindInternalCall<&AddInfluence>(EXTERNAL_FORCES "::AddInfluence_Injected");
    BindInternalCall<&RemoveInfluenceAtIndex>(EXTERNAL_FORCES "::RemoveInfluenceAtIndex_Injected");
    BindInternalCall<&RemoveInfluence>(EXTERNAL_FORCES "::RemoveInfluence_Injected");
    BindInternalCall(EXTERNAL_FORCES "::RemoveAllInfluences_Injected",
                     [](const LiveParticleModuleStruct& module) { EditInfluences(module).clear(); });
    BindInternalCall<&SetInfluence>(EXTERNAL_FORCES "::SetInfluence_Injected");
    BindInternalCall<&GetInfluence>(EXTERNAL_FORCES "::GetInfluence_Injected");
}
} // namespace

static const ParticleInternalCalls s_Calls(&BindInfluences);
