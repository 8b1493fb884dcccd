#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Runtime/Export/InternalCalls.h"

// Scripts reach the modules of particle systems by these. They have a struct for each module, which holds the system
// alone. Most properties are settings: a row in the module's table gives their calls, see ParticleSettings.h. For all
// others, BindProperty and BindInternalCall take a ParticleModuleStruct.

#define PARTICLE_SYSTEM "QuarnEngine.ParticleSystem"

/// A source file's share of the module's internal calls.
class ParticleInternalCalls
{
public:
    explicit ParticleInternalCalls(void (*bind)());
    ParticleInternalCalls(const ParticleInternalCalls&) = delete;

    /// Binds the calls of all source files, when the scripting runtime starts.
    static void BindAll();

private:
    void (*m_Bind)();
    const ParticleInternalCalls* m_Next;
};

/// A module as scripts pass it. Reading gives default values when there is no system.
struct ParticleModuleStruct
{
    /// The system. Null when it is gone, or was never there: scripts can make such structs themselves. The struct
    /// forgets a system that is gone.
    ParticleSystem* Find() const
    {
        auto* const system = static_cast<ParticleSystem*>(GetCachedPtrFromScriptingWrapper(wrapper));
        if (!system && wrapper)
            wrapper = nullptr;
        return system;
    }

    mutable ScriptingObjectPtr wrapper;
};

/// The struct for calls that need the system.
struct LiveParticleModuleStruct : ParticleModuleStruct
{
    ScriptingExceptionPtr CheckForScript() const;
    ParticleSystem& operator*() const { return *Find(); }
    ParticleSystem* operator->() const { return Find(); }
};

/// A curve as scripts have it.
struct ScriptingMinMaxCurve
{
    int32_t mode;
    float curveMultiplier;
    ScriptingObjectPtr minCurve;
    ScriptingObjectPtr maxCurve;
    float minConstant;
    float maxConstant;
};
static_assert(sizeof(ScriptingMinMaxCurve) == 32);

struct ScriptingMinMaxGradient
{
    int32_t mode;
    ScriptingObjectPtr minGradient;
    ScriptingObjectPtr maxGradient;
    ColorRGBAf minColor;
    ColorRGBAf maxColor;
};
static_assert(sizeof(ScriptingMinMaxGradient) == 56);

/// Changes settings for a script. Waits for the system's job before, and has the system simulated step by step from
/// then on.
template <class Change>
void ChangeParticleSystem(ParticleSystem& system, Change change, bool waitForRendering = false)
{
    system.PrepareChange(waitForRendering);
    change();
    system.MarkScriptModified();
}

/// Checks an index of a list that scripts fill without holes.
inline bool CheckListIndex(int32_t index, size_t size, ScriptingExceptionPtr* exception)
{
    if (uint32_t(index) < size)
        return true;
    *exception = CreateIndexOutOfRangeException("index (%d) is out of bounds (0-%d)", index, int32_t(size) - 1);
    return false;
}

template <class Module>
Module& GetModule(ParticleSystem& system)
{
    if constexpr (std::is_same_v<Module, ParticleSystemMainSettings>)
        return system.GetMainSettings();
    else
        return system.GetModules().template Get<Module>();
}

/// The type in which scripts pass a value. Structs come by reference.
template <class Value>
using PassedValue = std::conditional_t<InternalCallDetail::Struct<Value>, const Value&, Value>;

/// Ranges for settings that scripts see in another way than the engine.
struct WithoutMultiplier : AnyValue ///< a curve
{
};
struct AsSpace : AnyValue ///< whether vectors are in the world: that is 1, and anything else the emitter's space
{
};

/// Binds the properties of a module, see ParticleSettings.h.
template <class Module>
class ParticleModuleCalls
{
public:
    explicit constexpr ParticleModuleCalls(const char* className) : m_ClassName(className) {}

    /// Binds a property. The field is a member, or a function that finds it in the module. `kMissing` is what a script
    /// reads without a system.
    template <auto kField, auto kRange = AnyValue{}, int kMissing = 0>
    void Bind(const char* property) const
    {
        using Value = std::remove_reference_t<decltype(std::invoke(kField, std::declval<Module&>()))>;
        using Range = std::remove_const_t<decltype(kRange)>;
        if constexpr (std::is_same_v<Value, MinMaxGradient>)
            BindGradient<kField>(property);
        else if constexpr (std::is_same_v<Range, AsSpace>)
            BindSpace<kField>(property);
        else if constexpr (!std::is_same_v<Value, MinMaxCurve>)
            BindValue<Value, kField, kRange, kMissing>(property);
        else
        {
            BindCurve<kField, kRange>(property);
            if constexpr (!std::is_same_v<Range, WithoutMultiplier>)
                BindMultiplier<kField, kRange>((core::string(property) + "Multiplier").c_str());
        }
    }

    template <auto kField, auto kRange>
    void BindCurve(const char* property) const;
    template <auto kField, auto kRange>
    void BindMultiplier(const char* property) const;

    const char* GetClassName() const { return m_ClassName; }

private:
    template <auto kField>
    static auto& GetField(ParticleSystem& system)
    {
        return std::invoke(kField, GetModule<Module>(system));
    }
    /// Calls the function with the field, and keeps that within the range.
    template <auto kField, auto kRange, class Change>
    static void ChangeField(const LiveParticleModuleStruct& module, Change change)
    {
        ChangeParticleSystem(
            *module,
            [&]
            {
                auto& field = GetField<kField>(*module);
                change(field);
                LimitSetting<kRange>(field);
            },
            Module::kIsDrawn);
    }

    template <class Value, auto kField, auto kRange, int kMissing>
    void BindValue(const char* property) const
    {
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         if constexpr (kMissing != 0)
                             return system ? Value(GetField<kField>(*system)) : Value(kMissing);
                         else
                             return system ? Value(GetField<kField>(*system)) : Value();
                     },
                     [](const LiveParticleModuleStruct& module, PassedValue<Value> value)
                     {
                         if (Module::kKeepsSameValues && GetField<kField>(*module) == value)
                             module->MarkScriptModified();
                         else
                             ChangeField<kField, kRange>(module, [&](Value& field) { field = value; });
                     }>(m_ClassName, property);
    }

    template <auto kInWorldSpace>
    void BindSpace(const char* property) const
    {
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         return system ? int32_t(GetField<kInWorldSpace>(*system)) : 0;
                     },
                     [](const LiveParticleModuleStruct& module, int32_t space) {
                         ChangeField<kInWorldSpace, AnyValue{}>(module, [=](bool& inWorld) { inWorld = space == 1; });
                     }>(m_ClassName, property);
    }

    template <auto kField>
    void BindGradient(const char* property) const;

    const char* m_ClassName;
};

void CopyDefaultCurveToScript(ScriptingMinMaxCurve& value);
void CopyDefaultGradientToScript(ScriptingMinMaxGradient& value);

template <class Module>
template <auto kField, auto kRange>
void ParticleModuleCalls<Module>::BindCurve(const char* property) const
{
    BindProperty<[](const ParticleModuleStruct& module, ScriptingMinMaxCurve& value)
                 {
                     ParticleSystem* const system = module.Find();
                     system ? GetField<kField>(*system).CopyToScript(value) : CopyDefaultCurveToScript(value);
                 },
                 [](const LiveParticleModuleStruct& module, const ScriptingMinMaxCurve& value) {
                     ChangeField<kField, kRange>(module, [&](MinMaxCurve& curve) { curve.AssignFromScript(value); });
                 }>(m_ClassName, property);
}

template <class Module>
template <auto kField, auto kRange>
void ParticleModuleCalls<Module>::BindMultiplier(const char* property) const
{
    BindProperty<[](const ParticleModuleStruct& module)
                 {
                     ParticleSystem* const system = module.Find();
                     return system ? GetField<kField>(*system).GetScalar() : 0.0F;
                 },
                 [](const LiveParticleModuleStruct& module, float value) {
                     ChangeField<kField, kRange>(module, [=](MinMaxCurve& curve) { curve.SetScalar(value); });
                 }>(m_ClassName, property);
}

template <class Module>
template <auto kField>
void ParticleModuleCalls<Module>::BindGradient(const char* property) const
{
    BindProperty<[](const ParticleModuleStruct& module, ScriptingMinMaxGradient& value)
                 {
                     ParticleSystem* const system = module.Find();
                     system ? GetField<kField>(*system).CopyToScript(value) : CopyDefaultGradientToScript(value);
                 },
                 [](const LiveParticleModuleStruct& module, const ScriptingMinMaxGradient& value) {
                     ChangeField<kField, AnyValue{}>(module,
                                                     [&](MinMaxGradient& color) { color.AssignFromScript(value); });
                 }>(m_ClassName, property);
}
