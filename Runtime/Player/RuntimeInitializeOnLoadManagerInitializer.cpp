/*
 * Reads two JSON files of the build when the engine starts and passes on what they hold: the
 * methods to the RuntimeInitializeOnLoadManager, the assemblies to SetScriptingAssemblies.
 * ReadDataFile does the reading and the messages for both, while the lambdas only take out the
 * fields. The outcome for the assemblies is kept in a flag that can be asked for later.
 */
#include "Runtime/Player/RuntimeInitializeOnLoadManagerInitializer.h"

#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Player/RuntimeInitializeOnLoadManager.h"
#include "Runtime/Serialize/JSONRead.h"

// Starts as true, so until ReadDataFiles has run the answer is that they are known.
static bool s_AreScriptingAssembliesKnown = true;

void RegisterModule_RuntimeInitializeOnLoad()
{
    // Static, so that the module outlives this function.
    static Module module{.initialize = &RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles};
    ModuleCallbacks::Get().AddModule(module);
}

/// Hands a data file over to be read, and tells on the console what is wrong with it. False when it is damaged.
template <class Read>
static bool ReadDataFile(const char* name, Read read)
{
    core::string text;
    // A file that cannot be read is named on the console but counts as undamaged: the result is
    // true, and `read` is not called.
    if (!ReadTextFile(text, name))
    {
        PrintfConsole("RuntimeInitializeOnLoadManagerInitializer: Failed reading '%s'\n", name);
        return true;
    }
    JSONRead transfer(text);
    if (const char* error = transfer.GetErrorText())
        PrintfConsole("RuntimeInitializeOnLoadManagerInitializer: '%s' is damaged at byte %zu: %s\n", name,
                      transfer.GetErrorOffset(), error);
    read(transfer, name);
    // Asked again after the read, so an error that arises only while the fields are transferred
    // gives false too.
    return !transfer.GetErrorText();
}

void RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles()
{
    // The result is dropped: damage to this list does not affect AreScriptingAssembliesKnown.
    ReadDataFile("RuntimeInitializeOnLoads.json",
                 [](JSONRead& transfer, const char*)
                 {
                     dynamic_array<RuntimeInitializeOnLoadCall> calls;
                     transfer.Transfer(calls, "root");
                     RuntimeInitializeOnLoadManager::RegisterMethods(calls);
                 });
    s_AreScriptingAssembliesKnown = ReadDataFile(
        "ScriptingAssemblies.json",
        [](JSONRead& transfer, const char* name)
        {
            dynamic_array<core::string> names;
            dynamic_array<int32_t> types;
            transfer.Transfer(names, "names");
            transfer.Transfer(types, "types");
            if (names.empty())
                PrintfConsole("RuntimeInitializeOnLoadManagerInitializer: '%s' lists no assemblies\n", name);
            SetScriptingAssemblies(names, types);
        });
}

bool RuntimeInitializeOnLoadManagerInitializer::AreScriptingAssembliesKnown()
{
    return s_AreScriptingAssembliesKnown;
}
