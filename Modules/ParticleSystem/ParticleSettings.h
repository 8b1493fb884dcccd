#pragma once

#include "Modules/ParticleSystem/Animation/AnimatedSettings.h"
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ModuleTransfer.h"

#include <tuple>

// For the source files of modules. One table tells what the settings are called outside: in files, which keep the order
// of the rows, and then by scripts, where that differs.
//
//     using M = WindModule;
//     template <>
//     constexpr auto kSettings<M> = ParticleSettings{
//         "WindModule", // for scripts
//         Switch<M>(),
//         Animated<&M::strength, M::kStrengthRange>{"strength"},
//         Setting<&M::mode, M::Mode::kGusty>{"m_Mode", "mode"},
//         Stored<&M::flags>{"flags"},
//     };
//     IMPLEMENT_PARTICLE_MODULE(WindModule)
//
// Animation clips drive what is Animated, by the name that it has in files. Ranges hold for all of them, see
// LimitSetting. What scripts do beyond reading and writing a value stands in ParticleInternalCalls.

/// A row that fills up the word in files, behind truth values.
struct Align
{
    template <class Module, class TransferFunction>
    void Transfer(Module&, TransferFunction& transfer) const
    {
        transfer.Align();
    }
};

template <class... Rows>
struct ParticleSettings
{
    constexpr ParticleSettings(const char* scriptClass, Rows... rows) : scriptClass(scriptClass), rows(rows...) {}

    template <class Module, class TransferFunction>
    void Transfer(Module& module, TransferFunction& transfer) const
    {
        ForEach([&](const auto& row) { row.Transfer(module, transfer); });
    }
    template <class Calls>
    void BindCalls(const Calls& calls) const
    {
        ForEach(
            [&](const auto& row)
            {
                if constexpr (requires { row.BindCalls(calls); })
                    row.BindCalls(calls);
            });
    }
    template <class Clips>
    void AddAnimated(const Clips& clips) const
    {
        ForEach(
            [&](const auto& row)
            {
                if constexpr (requires { row.AddAnimated(clips); })
                    row.AddAnimated(clips);
            });
    }

    template <class Function>
    void ForEach(Function function) const
    {
        std::apply([&](const auto&... row) { (function(row), ...); }, rows);
    }

    static constexpr size_t kFieldCount = (0 + ... + size_t(!std::is_same_v<Rows, Align>));

    const char* scriptClass;
    std::tuple<Rows...> rows;
};

template <class Module>
constexpr int kSettings = 0;

// --- Rows. A module may have some of its own: anything with these functions ---

template <auto kField, auto kRange = AnyValue{}>
struct Stored
{
    template <class Module, class TransferFunction>
    void Transfer(Module& module, TransferFunction& transfer) const
    {
        TransferSetting<kRange>(transfer, std::invoke(kField, module), name);
    }

    const char* name;
};

/// A setting that scripts have, too. `kMissing` is what they read without a system.
template <auto kField, auto kRange = AnyValue{}, auto kMissing = 0>
struct Setting : Stored<kField, kRange>
{
    template <class Calls>
    void BindCalls(const Calls& calls) const
    {
        calls.template Bind<kField, kRange, int(kMissing)>(scriptName ? scriptName : this->name);
        if (otherScriptName)
            calls.template Bind<kField, kRange, int(kMissing)>(otherScriptName);
    }

    const char* scriptName = nullptr;
    const char* otherScriptName = nullptr;
};

/// A setting that animation clips drive, too.
template <auto kField, auto kRange = AnyValue{}>
struct Animated : Setting<kField, kRange>
{
    template <class Clips>
    void AddAnimated(const Clips& clips) const
    {
        clips.template Add<kField, kRange>(clipName ? clipName : this->name);
    }

    const char* clipName = nullptr; ///< where that differs from files
};

/// A setting that animation clips drive, but that scripts don't have.
template <auto kField, auto kRange = AnyValue{}>
struct Unscripted : Stored<kField, kRange>
{
    template <class Clips>
    void AddAnimated(const Clips& clips) const
    {
        clips.template Add<kField, kRange>(this->name);
    }
};

/// A row for whether the module is on.
template <class Module>
struct Switch : Animated<&Module::enabled>
{
    constexpr Switch() : Animated<&Module::enabled>{"enabled"} {}

    template <class TransferFunction>
    void Transfer(Module& module, TransferFunction& transfer) const
    {
        transfer.Transfer(module.enabled, "enabled");
        transfer.Align();
    }
};

// --- What is made of a table ---

template <class Module>
struct ParticleModuleOwner
{
    static Module& Get(Object& object) { return GetModule<Module>(static_cast<ParticleSystem&>(object)); }
    template <class Function>
    static void Change(Object& object, Function function)
    {
        auto& system = static_cast<ParticleSystem&>(object);
        system.PrepareChange(Module::kIsDrawn);
        function(Get(object));
    }
};

template <class Module, class Settings>
template <class TransferFunction>
void ParticleSystemModule<Module, Settings>::Transfer(TransferFunction& transfer)
{
    auto& module = static_cast<Module&>(*this);
    transfer.SetVersion(Module::kVersion);
    kSettings<Module>.Transfer(module, transfer);
    if constexpr (Module::kVersion > 1)
        if (transfer.IsVersionSmallerOrEqual(Module::kVersion - 1))
            module.ReadOldLayout(transfer);
}

template <class Module, class Settings>
void ParticleSystemModule<Module, Settings>::BindCalls()
{
    const core::string className = core::string(PARTICLE_SYSTEM "/") + kSettings<Module>.scriptClass;
    kSettings<Module>.BindCalls(ParticleModuleCalls<Module>(className.c_str()));
}

template <class Module, class Settings>
void ParticleSystemModule<Module, Settings>::AddAnimatedSettings(AnimationPropertyBindingTable& table)
{
    core::string prefix;
    if constexpr (requires { Module::GetTypeString(); }) // settings without one are the component's own
        prefix = core::string(Module::GetTypeString()) + ".";
    kSettings<Module>.AddAnimated(AnimatedSettings<ParticleModuleOwner<Module>>(table, prefix));
}

// --- How many fields an aggregate has ---

struct AnyField
{
    template <class T>
    operator T() const;
};

template <class T, class... Found>
consteval size_t CountFields()
{
    if constexpr (requires { T{Found()..., AnyField()}; })
        return CountFields<T, Found..., AnyField>();
    else
        return sizeof...(Found);
}

#define IMPLEMENT_PARTICLE_MODULE(Module)                                                                              \
    static_assert(kSettings<Module>.kFieldCount >= CountFields<Module::SettingsType>(), "a field has no row");         \
    template class ParticleSystemModule<Module, Module::SettingsType>;                                                 \
    IMPLEMENT_MODULE_TRANSFER(Module::ParticleSystemModule)
