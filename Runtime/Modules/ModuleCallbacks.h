#pragma once

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/DynamicArray.h"

struct ModuleTypePairs;

/// Where the engine's modules announce themselves. Each module's registration function adds to the lists what it needs
/// done; the engine runs each list at its moment:
///
///     ModuleCallbacks::Get().registerInternalCalls.Register(&RegisterTilemapInternalCalls);
///     ...
///     ModuleCallbacks::Get().RegisterAllModulesOnce();
///     ModuleCallbacks::Get().initialize.Invoke();
///
/// Main thread only.
struct ModuleCallbacks
{
    static ModuleCallbacks& Get();

    /// Whoever runs a list calls this first. Only the first call does something.
    void RegisterAllModulesOnce();

    CallbackArray<> initialize;            ///< when the engine starts
    CallbackArray<> registerInternalCalls; ///< when the scripting runtime starts
    CallbackArray<> cleanup;               ///< when the engine stops
    CallbackArray<ModuleCallbacks&> allModulesRegistered;
    dynamic_array<const ModuleTypePairs*> moduleTypePairs; ///< one for each module, in the order of registration

private:
    bool m_AreModulesRegistered;
};
