#include "Runtime/Core/DynamicLibrary.h"

#include "Host/LibraryFile.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/String.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <dlfcn.h>

namespace
{
LazyStaticObject<core::hash_map<core::string, void*>> s_Handles(kMemManager, "System", "DynamicLibraries");
}

void* LoadDynamicLibrary(core::string_ref path, bool global)
{
    const auto loaded = s_Handles->find(path);
    if (loaded != s_Handles->end())
        return loaded->second;
    const core::string file(path, kMemTempAlloc);
    const char* reason = "";
    void* handle = Host::OpenLibrary(file.c_str(), RTLD_NOW | (global ? RTLD_GLOBAL : 0), &reason);
    if (handle)
        s_Handles->insert(path, handle);
    else
        PrintfConsole("Cannot load '%s': %s\n", file.c_str(), reason);
    return handle;
}

void UnloadDynamicLibrary(void* handle)
{
    for (auto entry = s_Handles->begin(); entry != s_Handles->end(); ++entry)
        if (entry->second == handle)
        {
            dlclose(handle);
            s_Handles->erase(entry);
            return;
        }
}

void* LookupSymbol(void* handle, const char* name, bool quiet)
{
    dlerror();
    void* symbol = dlsym(handle, name);
    if (quiet)
        return symbol;
    const char* error = dlerror();
    if (!symbol || error)
        LogError("Could not load symbol %s : %s\n", name, error ? error : "");
    return symbol;
}
