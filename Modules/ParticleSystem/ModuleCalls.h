#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Runtime/Export/InternalCalls.h"

// How scripts reach the modules of particle systems. A script has a struct for each, which holds the system alone. Most
// properties are fields: a row in a table gives their calls.
//
//     static const ParticleInternalCalls s_Calls(
//         []
//         {
//             constexpr ParticleModuleCalls<NoiseModule> kCalls(PARTICLE_SYSTEM "/NoiseModule");
//             kCalls.Bind<&NoiseModule::strength, NoiseModule::kCurveRange>("strength"); // and "strengthMultiplier"
//             kCalls.Bind<&NoiseModule::frequency, NoiseModule::kFrequencyRange>("frequency");
//         });
//
// For all others, BindProperty and BindInternalCall take a ParticleModuleStruct.

#define PARTICLE_SYSTEM "QuarnEngine.ParticleSystem"

/// A source file's share of the module's internal calls.
class ParticleInternalCalls
{
public:
    explicit ParticleInternalCalls(void (*bind)());
    ParticleInternalCalls(const ParticleInternalCalls&) = delete;

    /// When the scripting runtime starts.
    static void BindAll();

private:
    void (*m_Bind)();
    const ParticleInternalCalls* m_Next;
};

/// What a script passes for a module. Reading gives default values when there is no system.
struct ParticleModuleStruct
{
    /// Null when the system is gone, or was never there: scripts can make such structs themselves. The struct forgets a
    /// system that is gone.
    ParticleSystem* Find() const
    {
        auto* const system = static_cast<ParticleSystem*>(GetCachedPtrFromScriptingWrapper(wrapper));
        if (!system && wrapper)
            wrapper = nullptr;
        return system;
    }

    mutable ScriptingObjectPtr wrapper;
};

/// The same for calls that need the system.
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

/// A script changes settings: waits for the system's job before, and has the system simulated step by step from then
/// on.
template <class Change>
void ChangeParticleSystem(ParticleSystem& system, Change change, bool waitForRendering = false)
{
    system.PrepareChange(waitForRendering);
    change();
    system.MarkScriptModified();
}

struct AnyValue
{
    template <class T>
    void Limit(T&) const
    {
    }
};

/// `kWaitsForRendering`: geometry jobs read the module, too.
template <class Module, bool kWaitsForRendering = false>
class ParticleModuleCalls
{
public:
    explicit constexpr ParticleModuleCalls(const char* className) : m_ClassName(className) {}

    /// The field is a member, or a function that finds it in the module. The range is a SettingRange, or the last value
    /// of an enumeration. `kMissing`: what a script reads without a system.
    template <auto kField, auto kRange = AnyValue{}, int kMissing = 0>
    void Bind(const char* property) const
    {
        using Value = std::remove_reference_t<decltype(std::invoke(kField, std::declval<Module&>()))>;
        if constexpr (std::is_same_v<Value, MinMaxCurve>)
            BindCurveWithMultiplier<kField, kRange>(property, (core::string(property) + "Multiplier").c_str());
        else if constexpr (std::is_same_v<Value, MinMaxGradient>)
            BindGradient<kField>(property);
        else
            BindValue<Value, kField, kRange, kMissing>(property);
    }

    /// For curves whose multiplier has a name of its own, or none: null.
    template <auto kField, auto kRange>
    void BindCurveWithMultiplier(const char* property, const char* multiplier) const;

    /// Whether vectors are in the world: for scripts that is 1, and anything else the emitter's space.
    template <auto kInWorldSpace>
    void BindSpace(const char* property) const
    {
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         return system ? int32_t(GetField<kInWorldSpace>(*system)) : 0;
                     },
                     [](const LiveParticleModuleStruct& module, int32_t space)
                     {
                         ChangeParticleSystem(
                             *module, [&] { GetField<kInWorldSpace>(*module) = space == 1; }, kWaitsForRendering);
                     }>(m_ClassName, property);
    }

private:
    template <auto kField>
    static auto& GetField(ParticleSystem& system)
    {
        return std::invoke(kField, system.GetModules().template Get<Module>());
    }

    template <class Value, auto kRange>
    static Value Limit(Value value)
    {
        if constexpr (std::is_enum_v<Value> && !std::is_same_v<decltype(kRange), const AnyValue>)
            return Value(std::clamp(int32_t(value), 0, int32_t(kRange)));
        else
        {
            if constexpr (std::is_same_v<Value, Vector2f> || std::is_same_v<Value, Vector3f>)
                for (size_t i = 0; i < sizeof(Value) / sizeof(float); ++i)
                    kRange.Limit(value[i]);
            else
                kRange.Limit(value);
            return value;
        }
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
                         ChangeParticleSystem(
                             *module, [&] { GetField<kField>(*module) = Limit<Value, kRange>(value); },
                             kWaitsForRendering);
                     }>(m_ClassName, property);
    }

    template <auto kField>
    void BindGradient(const char* property) const;

    /// Structs come by reference.
    template <class Value>
    using PassedValue = std::conditional_t<InternalCallDetail::Struct<Value>, const Value&, Value>;

    const char* m_ClassName;
};

void CopyDefaultCurveToScript(ScriptingMinMaxCurve& value);
void CopyDefaultGradientToScript(ScriptingMinMaxGradient& value);

template <class Module, bool kWaitsForRendering>
template <auto kField, auto kRange>
void ParticleModuleCalls<Module, kWaitsForRendering>::BindCurveWithMultiplier(const char* property,
                                                                              const char* multiplier) const
{
    static constexpr auto kChange = [](const LiveParticleModuleStruct& module, auto change)
    {
        ChangeParticleSystem(
            *module,
            [&]
            {
                MinMaxCurve& curve = GetField<kField>(*module);
                change(curve);
                if constexpr (!std::is_same_v<decltype(kRange), const AnyValue>)
                    curve.Limit(kRange);
            },
            kWaitsForRendering);
    };
    BindProperty<[](const ParticleModuleStruct& module, ScriptingMinMaxCurve& value)
                 {
                     ParticleSystem* const system = module.Find();
                     system ? GetField<kField>(*system).CopyToScript(value) : CopyDefaultCurveToScript(value);
                 },
                 [](const LiveParticleModuleStruct& module, const ScriptingMinMaxCurve& value) {
                     kChange(module, [&](MinMaxCurve& curve) { curve.AssignFromScript(value); });
                 }>(m_ClassName, property);
    if (!multiplier)
        return;
    BindProperty<[](const ParticleModuleStruct& module)
                 {
                     ParticleSystem* const system = module.Find();
                     return system ? GetField<kField>(*system).GetScalar() : 0.0f;
                 },
                 [](const LiveParticleModuleStruct& module, float value)
                 { kChange(module, [&](MinMaxCurve& curve) { curve.SetScalar(value); }); }>(m_ClassName, multiplier);
}

template <class Module, bool kWaitsForRendering>
template <auto kField>
void ParticleModuleCalls<Module, kWaitsForRendering>::BindGradient(const char* property) const
{
    BindProperty<[](const ParticleModuleStruct& module, ScriptingMinMaxGradient& value)
                 {
                     ParticleSystem* const system = module.Find();
                     system ? GetField<kField>(*system).CopyToScript(value) : CopyDefaultGradientToScript(value);
                 },
                 [](const LiveParticleModuleStruct& module, const ScriptingMinMaxGradient& value)
                 {
                     ChangeParticleSystem(
                         *module, [&] { GetField<kField>(*module).AssignFromScript(value); }, kWaitsForRendering);
                 }>(m_ClassName, property);
}
