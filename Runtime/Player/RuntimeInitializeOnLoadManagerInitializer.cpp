#include "Runtime/Player/RuntimeInitializeOnLoadManagerInitializer.h"

#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Player/RuntimeInitializeOnLoadManager.h"
#include "Runtime/Serialize/JSONRead.h"

void RegisterModule_RuntimeInitializeOnLoad()
{
    static Module module{.initialize = &RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles};
    ModuleCallbacks::Get().AddModule(module);
}

static bool ReadDataFile(const char* name, core::string& text)
{
    if (ReadTextFile(text, name))
        return true;
    PrintfConsole("RuntimeInitializeOnLoadManagerInitializer: Failed reading '%s'\n", name);
    return false;
}

void RuntimeInitializeOnLoadManagerInitializer::ReadDataFiles()
{
    core::string text;
    if (ReadDataFile("RuntimeInitializeOnLoads.json", text))
    {
        dynamic_array<RuntimeInitializeOnLoadCall> calls;
        JSONRead(text).Transfer(calls, "root");
        RuntimeInitializeOnLoadManager::RegisterMethods(calls);
    }
    if (ReadDataFile("ScriptingAssemblies.json", text))
    {
        dynamic_array<core::string> names;
        dynamic_array<int32_t> types;
        JSONRead transfer(text);
        transfer.Transfer(names, "names");
        transfer.Transfer(types, "types");
        SetScriptingAssemblies(names, types);
    }
}
