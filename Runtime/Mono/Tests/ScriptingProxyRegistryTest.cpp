/*
 * Checks the registry that links proxy names to script classes: what it holds for classes of
 * several modules, and when it is filled and cleared in relation to the other class caches. For
 * the order, registered callbacks append to a shared text what they find present at their moment,
 * and the whole text is compared at the end.
 */
#include "Runtime/Mono/ScriptingProxyRegistry.h"

#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
struct ScriptingProxyRegistryTest : testing::Test, ScriptingSystem
{
    const ScriptingProxyRegistry& registry = GetScriptingProxyRegistry();
};

std::string s_Moments;

// Adds the moment's name, then a word for each cache that is filled just then.
void NoteWhatIsThere(const char* moment)
{
    s_Moments += moment;
    s_Moments += GetCommonScriptingClasses().object ? " common" : "";
    s_Moments += GetScriptingProxyRegistry().Get("::Scripting::QuarnEngine::ObjectProxy").scriptClass ? " proxies" : "";
}
} // namespace

TEST_F(ScriptingProxyRegistryTest, HasClassesOfAllModules)
{
    const struct
    {
        const ScriptingProxy& proxy;
        ScriptingClassPtr scriptClass;
    } cases[] = {
        {registry.Get("::Scripting::Quarn::Collections::AllocatorProxy"), GetCoreScriptingClasses().Allocator},
        {registry.Get("::Scripting::QuarnEngine::ExposedReference_1Proxy"),
         GetCoreScriptingClasses().ExposedReference_1},
        {registry.Get("::Scripting::QuarnEngine::AssetBundleRequestProxy"),
         FindScriptingClass("QuarnEngine.AssetBundleModule.dll", "QuarnEngine", "AssetBundleRequest")},
        {registry.Get("::Scripting::QuarnEngine::XR::Tango::PoseDataProxy"), nullptr}, // not in this game
    };
    for (const auto& [proxy, scriptClass] : cases)
    {
        // A proxy whose class is missing stays in the registry, with a null class and no empty
        // array.
        EXPECT_EQ(proxy.scriptClass, scriptClass);
        EXPECT_EQ(proxy.emptyArray.HasTarget(), scriptClass != nullptr);
    }
}

TEST_F(ScriptingProxyRegistryTest, IsFilledLastAndClearedFirst)
{
    // Registering alone runs neither callback, as the expected text starts with "clear". At that
    // point the proxies are already gone while the common classes are still there; at "fill"
    // neither is back yet.
    RegisterScriptingClassCacheCallbacks([] { NoteWhatIsThere(" | fill"); }, [] { NoteWhatIsThere("clear"); });
    const CapturedLog log;
    // Taken before the cleanup and read again after the setup, so the entry has to keep its
    // address throughout.
    const ScriptingProxy& proxy = registry.Get("::Scripting::QuarnEngine::ObjectProxy");
    CleanupScriptingClassCaches();
    EXPECT_FALSE(proxy.emptyArray.HasHandle());
    SetupScriptingClassCaches();
    EXPECT_EQ(s_Moments, "clear common | fill");
    EXPECT_EQ(proxy.scriptClass, GetCoreScriptingClasses().Object);
    EXPECT_EQ(log.GetText(), "");
}
