#include "Runtime/Modules/ModuleCallbacks.h"

#include <gtest/gtest.h>

namespace
{
int s_Calls;

void RunLate(ModuleCallbacks&)
{
    ++s_Calls;
}

void RunFirst(ModuleCallbacks& modules)
{
    ++s_Calls;
    modules.allModulesRegistered.Register(&RunLate);
}
} // namespace

TEST(ModuleCallbacks, RegistersModulesOnce)
{
    ModuleCallbacks& modules = ModuleCallbacks::Get();
    modules.allModulesRegistered.Register(&RunFirst);
    modules.RegisterAllModulesOnce();
    EXPECT_EQ(s_Calls, 2);
    modules.RegisterAllModulesOnce();
    EXPECT_EQ(s_Calls, 2);
}
