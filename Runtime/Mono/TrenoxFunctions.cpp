#include "Runtime/Mono/TrenoxFunctions.h"

#include "Runtime/Core/DynamicLibrary.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Logging/Console.h"

#define ENGINE_DEFINE_TRENOX_FUNCTION(result, name, parameters) result(*name) parameters = nullptr;
TRENOX_API(ENGINE_DEFINE_TRENOX_FUNCTION)
#undef ENGINE_DEFINE_TRENOX_FUNCTION

namespace
{
struct TrenoxFunction
{
    const char* name;
    void** pointer;
};

const TrenoxFunction kFunctions[] = {
#define ENGINE_LIST_TRENOX_FUNCTION(result, name, parameters) {#name, reinterpret_cast<void**>(&name)},
    TRENOX_API(ENGINE_LIST_TRENOX_FUNCTION)
#undef ENGINE_LIST_TRENOX_FUNCTION
};
static_assert(sizeof(kFunctions) / sizeof(kFunctions[0]) == 232);
} // namespace

bool LoadTrenoxAPI(core::string_ref path)
{
    void* library = LoadDynamicLibrary(path, false);
    if (!library)
        return false;

    bool isComplete = true;
    for (const TrenoxFunction& function : kFunctions)
    {
        *function.pointer = LookupSymbol(library, function.name, false);
        if (*function.pointer)
            continue;
        PrintfConsole("trenox: function %s not found\n", function.name);
        isComplete = false;
    }
    if (!isComplete)
    {
        UnloadDynamicLibrary(library);
        return false;
    }
    GlobalCallbacks::Get().scriptingRuntimeLoaded.Invoke();
    return true;
}
