#include "Runtime/Modules/ModuleCallbacks.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Modules/RegisterAllModules.h"

namespace
{
LazyStaticObject<ModuleCallbacks> s_ModuleCallbacks(kMemManager, "Managers", "ModuleCallbacks");
}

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
