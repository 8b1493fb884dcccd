#pragma once

#include "Runtime/Mono/ScriptingTypes.h"
#include "Tests/Support/GameObjectSystem.h"

/// The test scripts are loaded, their classes are known, and they can call the engine. For fixtures that have an
/// ObjectSystem: see ScriptingSystem.
struct TestScripts
{
    TestScripts();

    /// A class of the test scripts, by its name with the namespace.
    static ScriptingClassPtr FindGameClass(const char* name);

    /// Calls a static method without parameters. An exception fails the test.
    static ScriptingObjectPtr RunScript(const char* className, const char* method);
};

/// Everything that scripts need.
///
///     struct DoorTest : testing::Test, ScriptingSystem {};
///     ...
///     RunScript("Game.DoorChecks", "Opens"); // a static method; it throws when something is wrong
struct ScriptingSystem : GameObjectSystem, TestScripts
{
};
