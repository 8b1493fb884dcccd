/*
 * Finds functions of plug-ins with dlopen() and dlsym(). Libraries stay open, because ExternalCall
 * keeps the addresses.
 */
#include "Host/ScriptingRuntime/ExternalCall.h"

#include "Host/ScriptingRuntime/Exception.h"

#include <dlfcn.h>
#include <string>

namespace Scripting
{

namespace
{
std::atomic<FindPlugin> s_FindPlugin = nullptr;
} // namespace

void SetFindPlugin(FindPlugin findPlugin)
{
    s_FindPlugin = findPlugin;
}

void* FindExternalFunction(const char* library, const char* function)
{
    // Read once, so that the test and the call use the same pointer even if another thread sets a
    // new one.
    const FindPlugin findPlugin = s_FindPlugin;
    void* handle = dlopen(findPlugin ? findPlugin(library) : library, RTLD_NOW);
    void* found = handle ? dlsym(handle, function) : nullptr;
    if (!found)
        Throw<System::MissingMethodException>(std::string("There is no ") + function + " in the library " + library);
    return found;
}

} // namespace Scripting
