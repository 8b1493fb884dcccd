/*
 * Keeps a table from names to functions of the player, guarded by one mutex. AddInternalCall()
 * fills it, and InternalCall objects ask GetInternalCall() at their first use and keep the answer.
 * A name that isn't found leads to an exception once the table has entries, but to an abort while
 * it is still empty.
 */
#include "Host/ScriptingRuntime/InternalCall.h"

#include "Host/ScriptingRuntime/Exception.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <unordered_map>

namespace Scripting
{

namespace
{

struct InternalCalls
{
    std::mutex mutex;
    std::unordered_map<std::string, TrenoxInternalCall> functions;
};

InternalCalls& GetInternalCalls()
{
    // Never destroyed, so lookups still work while static destructors run.
    static InternalCalls& s_Calls = *new InternalCalls;
    return s_Calls;
}

} // namespace

void AddInternalCall(std::string_view name, TrenoxInternalCall function)
{
    InternalCalls& calls = GetInternalCalls();
    std::lock_guard lock(calls.mutex);
    calls.functions[std::string(name)] = function;
}

TrenoxInternalCall FindInternalCall(std::string_view name)
{
    InternalCalls& calls = GetInternalCalls();
    std::lock_guard lock(calls.mutex);
    auto found = calls.functions.find(std::string(name));
    return found == calls.functions.end() ? nullptr : found->second;
}

/// A variable outside of functions is filled while the game's library loads: nobody could catch an exception.
static void CheckThatPlayerIsReady(const char* name)
{
    InternalCalls& calls = GetInternalCalls();
    std::lock_guard lock(calls.mutex);
    if (!calls.functions.empty())
        return;
    std::fprintf(stderr, "%s is called before the player is ready: fill the variable within a function\n", name);
    std::abort();
}

TrenoxInternalCall GetInternalCall(const char* name)
{
    if (TrenoxInternalCall function = FindInternalCall(name))
        return function;
    // FindInternalCall() has released the mutex by now: it isn't recursive, and this locks it
    // again.
    CheckThatPlayerIsReady(name);
    Throw<System::MissingMethodException>(std::string("The player has no ") + name);
}

} // namespace Scripting
