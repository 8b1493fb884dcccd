/*
 * Binds the script calls that edit the list of fields acting on a system and the properties of a
 * force field. Calls on the list check their arguments first and report failure through the
 * exception pointer, and changes then go through EditInfluences. Field properties are read with
 * GetParameters and written with ChangeParameters, by accessors that BindFieldSetting makes from a
 * pointer to the member. A static object at the end hands over the function that does all the
 * binding.
 */
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/ReferenceListCalls.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"

namespace
{
// These must stay literals, because the names of the calls are put together by joining adjacent
// strings.
#define EXTERNAL_FORCES PARTICLE_SYSTEM "/ExternalForcesModule"
#define FORCE_FIELD "QuarnEngine.ParticleSystemForceField"

// --- Which fields act on a system ---

using Influences = dynamic_array<PPtr<ParticleSystemForceField>>;

// PrepareChange has to run before the list is touched, so changes should get the list from here
// and not from GetModules. The reference is to the module's own list, so check the arguments
// first.
Influences& EditInfluences(const LiveParticleModuleStruct& module)
{
    module->PrepareChange();
    return module->GetModules().externalForces.influenceList;
}

// Reads the system's list, so the system must be known to exist. SetInfluence therefore calls
// CheckField before this.
bool CheckInfluenceIndex(const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
{
    return CheckListIndex(index, module->GetModules().externalForces.influenceList.size(), exception);
}

/// A missing field comes before a missing system.
bool CheckField(const ParticleModuleStruct& module, ParticleSystemForceField* field, ScriptingExceptionPtr* exception)
{
    *exception = field ? LiveParticleModuleStruct(module).CheckForScript() : CreateArgumentNullException("field");
    // The exception was assigned either way, so after a success it is null and the caller can go
    // on.
    return !*exception;
}

void BindInfluences()
{
    BindInternalCall(EXTERNAL_FORCES "::get_influenceCount_Injected", [](const LiveParticleModuleStruct& module)
                     { return int32_t(module->GetModules().externalForces.influenceList.size()); });
    BindInternalCall(EXTERNAL_FORCES "::IsAffectedBy_Injected",
                     [](const ParticleModuleStruct& module, ParticleSystemForceField* field)
                     {
                         // A missing system gives false here and no exception, and IsAffectedBy
                         // itself copes with a null field.
                         ParticleSystem* const system = module.Find();
                         return system && system->GetModules().externalForces.IsAffectedBy(field);
                     });
    BindInternalCall(
        EXTERNAL_FORCES "::AddInfluence_Injected",
        [](const ParticleModuleStruct& module, ParticleSystemForceField* field, ScriptingExceptionPtr* exception)
        {
            // A field that is already listed is added again. It raises the count that scripts see,
            // but Prepare still applies it once.
            if (CheckField(module, field, exception))
                EditInfluences({module}).push_back(PPtr<ParticleSystemForceField>(field));
        });
    BindInternalCall(EXTERNAL_FORCES "::RemoveInfluenceAtIndex_Injected",
                     [](const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
                     {
                         // Checked before EditInfluences, so a bad index leaves the module
                         // untouched.
                         if (!CheckInfluenceIndex(module, index, exception))
                             return;
                         Influences& list = EditInfluences(module);
                         list.erase(list.begin() + index);
                     });
    BindInternalCall(
        EXTERNAL_FORCES "::RemoveInfluence_Injected",
        [](const ParticleModuleStruct& module, ParticleSystemForceField* field, ScriptingExceptionPtr* exception)
        {
            // These calls take a plain ParticleModuleStruct and make the live one only after the
            // field is tested, which is what lets the missing field be reported first.
            if (!CheckField(module, field, exception))
                return;
            const auto isIt = [field](const PPtr<ParticleSystemForceField>& entry)
            { return entry.GetInstanceID() == field->GetInstanceID(); };
            Influences& list = EditInfluences({module});
            // Drops all entries of the field and keeps the order of the rest. Removing A from A,
            // B, A, C moves B and C to the front, and the resize to 2 cuts off what is left behind
            // them.
            list.resize(size_t(std::remove_if(list.begin(), list.end(), isIt) - list.begin()));
        });
    BindInternalCall(EXTERNAL_FORCES "::RemoveAllInfluences_Injected",
                     [](const LiveParticleModuleStruct& module) { EditInfluences(module).clear(); });
    BindInternalCall(EXTERNAL_FORCES "::SetInfluence_Injected",
                     [](const ParticleModuleStruct& module, int32_t index, ParticleSystemForceField* field,
                        ScriptingExceptionPtr* exception)
                     {
                         // The entry is replaced in place, so the count and the other indices stay
                         // as they are.
                         if (CheckField(module, field, exception) && CheckInfluenceIndex({module}, index, exception))
                             EditInfluences({module})[size_t(index)] = PPtr<ParticleSystemForceField>(field);
                     });
    BindInternalCall(EXTERNAL_FORCES "::GetInfluence_Injected",
                     [](const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
                     {
                         // A bad index returns an empty PPtr along with the exception.
                         return CheckInfluenceIndex(module, index, exception) ? EditInfluences(module)[size_t(index)]
                                                                              : PPtr<ParticleSystemForceField>();
                     });
}

// --- Fields ---

template <auto kField>
void BindFieldSetting(const char* property)
{
    using Parameters = ParticleSystemForceFieldParameters;
    using Value = std::remove_cvref_t<decltype(std::declval<Parameters&>().*kField)>;
    // The type of the member picks the way: curves are converted to and from their script form,
    // other values are passed as they are.
    if constexpr (std::is_same_v<Value, MinMaxCurve>)
    {
        // For gravity this makes names that end in ::get_gravity_Injected and
        // ::set_gravity_Injected.
        const auto getName = [property](const char* verb)
        { return core::string(FORCE_FIELD "::") + verb + property + "_Injected"; };
        // The lambdas capture nothing, since the member is a template argument and so known when
        // they are compiled.
        BindInternalCall(getName("get_").c_str(), [](ParticleSystemForceField& self, ScriptingMinMaxCurve& value)
                         { (self.GetParameters().*kField).CopyToScript(value); });
        BindInternalCall(getName("set_").c_str(), [](ParticleSystemForceField& self, const ScriptingMinMaxCurve& value)
                         { (self.ChangeParameters().*kField).AssignFromScript(value); });
    }
    else
    {
        using Passed = std::conditional_t<InternalCallDetail::Struct<Value>, const Value&, Value>;
        // The getter returns a copy, so scripts can't change the parameters except through the
        // setter. The setter takes structs by reference and simple values by value, and stores
        // them without a range check of its own. That is why Update tests for an unknown shape and
        // an endRange of 0.
        BindProperty<[](ParticleSystemForceField& self) { return Value(self.GetParameters().*kField); },
                     [](ParticleSystemForceField& self, Passed value) { self.ChangeParameters().*kField = value; }>(
            FORCE_FIELD, property);
    }
}

void BindForceField()
{
    using P = ParticleSystemForceFieldParameters;
    // The string is the property's name in scripts and the pointer is where it lives. A new
    // setting needs just one more line here, as the template works out its type.
    BindFieldSetting<&P::shape>("shape");
    BindFieldSetting<&P::startRange>("startRange");
    BindFieldSetting<&P::endRange>("endRange");
    BindFieldSetting<&P::length>("length");
    BindFieldSetting<&P::gravityFocus>("gravityFocus");
    BindFieldSetting<&P::rotationRandomness>("rotationRandomness");
    BindFieldSetting<&P::multiplyDragByParticleSize>("multiplyDragByParticleSize");
    BindFieldSetting<&P::multiplyDragByParticleVelocity>("multiplyDragByParticleVelocity");
    BindFieldSetting<&P::vectorField>("vectorField");
    BindFieldSetting<&P::directionX>("directionX");
    BindFieldSetting<&P::directionY>("directionY");
    BindFieldSetting<&P::directionZ>("directionZ");
    BindFieldSetting<&P::gravity>("gravity");
    BindFieldSetting<&P::rotationSpeed>("rotationSpeed");
    BindFieldSetting<&P::rotationAttraction>("rotationAttraction");
    BindFieldSetting<&P::drag>("drag");
    BindFieldSetting<&P::vectorFieldSpeed>("vectorFieldSpeed");
    BindFieldSetting<&P::vectorFieldAttraction>("vectorFieldAttraction");
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        using M = ExternalForcesModule;
        constexpr ParticleModuleCalls<M> kCalls(EXTERNAL_FORCES);
        kCalls.Bind<&M::enabled>("enabled");
        // Both script names lead to the one curve. The limits given here, kNotNegative and below
        // it kLayerMaskAndList, are also in kSettings, so change them in both places.
        kCalls.BindCurveWithMultiplier<&M::multiplierCurve, kNotNegative>("multiplierCurve", "multiplier");
        kCalls.Bind<&M::influenceFilter, M::Filter::kLayerMaskAndList>("influenceFilter");
        kCalls.Bind<&M::influenceMask>("influenceMask");
        BindInfluences();
        BindForceField();
    });
