/*
 * Collects what each module wants done and runs the one-time registration that fills those lists.
 * AddModule stores pointers to the record and calls no module function itself. Starting and
 * stopping go through two wrappers that share `isInitialized`, so a repeated start, or a stop
 * without a start, does nothing.
 */
#include "Runtime/Modules/ModuleCallbacks.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/RegisterAllModules.h"

namespace
{
LazyStaticObject<ModuleCallbacks> s_ModuleCallbacks(kMemManager, "Managers", "ModuleCallbacks");

void InitializeModule(void* userData)
{
    Module& module = *static_cast<Module*>(userData);
    if (!std::exchange(module.isInitialized, true))
        module.initialize();
}

void CleanupModule(void* userData)
{
    Module& module = *static_cast<Module*>(userData);
    if (std::exchange(module.isInitialized, false) && module.cleanup)
        module.cleanup();
}
} // namespace

ModuleCallbacks& ModuleCallbacks::Get()
{
    return s_ModuleCallbacks.Get();
}

void ModuleCallbacks::RegisterAllModulesOnce()
{
    if (m_AreModulesRegistered)
        return;
    RegisterAllModules();
    InitializeCleanupRecord::InitializeAll();
    allModulesRegistered.Invoke(*this);
    m_AreModulesRegistered = true;
}

void ModuleCallbacks::AddModule(Module& module)
{
    modules.push_back(&module);
    if (module.registerInternalCalls)
        registerInternalCalls.Register(module.registerInternalCalls);
    // A module with a `cleanup` but no `initialize` gets neither wrapper, so this list does not
    // run its `cleanup`.
    if (module.initialize)
    {
        initialize.Register(&InitializeModule, &module);
        cleanup.Register(&CleanupModule, &module);
    }
}
