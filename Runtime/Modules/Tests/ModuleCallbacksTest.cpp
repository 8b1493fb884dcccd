/*
 * Checks that registration runs once, along with callbacks that are added meanwhile, and that a
 * module's starts and stops alternate however often they are invoked.
 */
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Modules/Module.h"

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
    // Added while the list is being invoked, this must still run in the same pass, which makes two
    // calls.
    modules.allModulesRegistered.Register(&RunLate);
}
} // namespace

TEST(ModuleCallbacks, RegistersModulesOnce)
{
    ModuleCallbacks& modules = ModuleCallbacks::Get();
    modules.allModulesRegistered.Register(&RunFirst);
    modules.RegisterAllModulesOnce();
    EXPECT_EQ(s_Calls, 2);
    const size_t count = modules.modules.size();
    ASSERT_GE(count, 1u);
    EXPECT_STREQ(modules.modules[0]->requirements[0].componentClass, "Camera");
    modules.RegisterAllModulesOnce();
    EXPECT_EQ(s_Calls, 2);
    EXPECT_EQ(modules.modules.size(), count);
}

TEST(ModuleCallbacks, AModuleStartsOnceUntilItIsStopped)
{
    static int starts, stops;
    static Module module{.initialize = [] { ++starts; }, .cleanup = [] { ++stops; }};
    ModuleCallbacks modules{};
    modules.AddModule(module);
    modules.cleanup.Invoke();
    // A module that hasn't started isn't stopped.
    EXPECT_EQ(stops, 0);
    modules.initialize.Invoke();
    modules.initialize.Invoke();
    EXPECT_EQ(starts, 1);
    modules.cleanup.Invoke();
    modules.cleanup.Invoke();
    EXPECT_EQ(stops, 1);
    // Once stopped, it can start again.
    modules.initialize.Invoke();
    EXPECT_EQ(starts, 2);
}
