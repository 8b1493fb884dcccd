#include "Runtime/Mono/CoreScriptingClasses.h"

#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

namespace
{
constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";

enum WhenMissing
{
    kSilent,
    kLogMissing
};

CoreScriptingClasses s_Classes;
std::atomic<bool> s_IsFilled{false}; // others see the table only when it is complete
Mutex s_FillLock;
bool s_IsFilling = false; // by the thread that has the lock

ScriptingClassPtr FindClass(WhenMissing whenMissing, const char* nameSpace, const char* name)
{
    return whenMissing == kSilent ? FindScriptingClass(kAssembly, nameSpace, name)
                                  : FindScriptingClassOrError(kAssembly, nameSpace, name);
}

ScriptingMethodPtr FindMethod(WhenMissing whenMissing, const char* nameSpace, const char* className, const char* name)
{
    return whenMissing == kSilent ? FindScriptingMethodInClass(kAssembly, nameSpace, className, name)
                                  : FindScriptingMethodOrError(kAssembly, nameSpace, className, name);
}

void Fill()
{
    Mutex::AutoLock lock(s_FillLock);
    if (s_IsFilled || s_IsFilling) // what is missing is logged, and the log asks scripts where it happened
        return;
    s_IsFilling = true;
#define ENGINE_FIND_CLASS(member, ...) s_Classes.member = FindClass(__VA_ARGS__);
#define ENGINE_FIND_METHOD(member, ...) s_Classes.member = FindMethod(__VA_ARGS__);
    CORE_SCRIPTING_CLASSES(ENGINE_FIND_CLASS, ENGINE_FIND_METHOD)
#undef ENGINE_FIND_CLASS
#undef ENGINE_FIND_METHOD
    s_IsFilling = false;
    s_IsFilled = true;
}

void Clear()
{
    s_IsFilled = false;
    s_Classes = {};
}
} // namespace

const CoreScriptingClasses& GetCoreScriptingClasses()
{
    if (!s_IsFilled.load(std::memory_order_acquire))
    {
        Fill();
        RegisterScriptingClassCacheCallbacks(&Fill, &Clear);
    }
    return s_Classes;
}
