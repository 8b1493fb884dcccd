#pragma once

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/DynamicArray.h"

struct Module;

/// The engine's modules, and what they want done at the moments of the engine's life. The owner of such a moment runs
/// the list:
///
///     ModuleCallbacks::Get().RegisterAllModulesOnce();
///     ModuleCallbacks::Get().initialize.Invoke();
///
/// Main thread only.
struct ModuleCallbacks
{
    static ModuleCallbacks& Get();

    /// Call this before running a list. Only the first call does something.
    void RegisterAllModulesOnce();

    /// Called by a module's registration function. The module must stay where it is.
    void AddModule(Module& module);

    CallbackArray<> initialize;            ///< when the engine starts
    CallbackArray<> registerInternalCalls; ///< when the scripting runtime starts
    CallbackArray<> cleanup;               ///< when the engine stops
    CallbackArray<ModuleCallbacks&> allModulesRegistered;
    dynamic_array<const Module*> modules; ///< in the order of registration

private:
    bool m_AreModulesRegistered;
};
