#include "Host/ScriptingRuntime/NullAccess.h"

#include "Host/ScriptingRuntime/Exception.h"

#include <csignal>
#include <ucontext.h>

// The linker's: where this library begins, and where its code ends.
extern "C" const char __ehdr_start[] __attribute__((visibility("hidden")));
extern "C" const char _etext[] __attribute__((visibility("hidden")));

namespace Scripting
{

static struct sigaction s_Previous;

[[noreturn]] static void ThrowNullReference()
{
    Throw<System::NullReferenceException>("Object reference not set to an instance of an object");
}

#ifdef __x86_64__
constexpr int kHandlerFlags = 0;

static uintptr_t GetInstruction(const mcontext_t& machine)
{
    return machine.gregs[REG_RIP];
}

/// The interrupted code may have left the stack at any address.
[[noreturn, gnu::force_align_arg_pointer]] static void ThrowFromAnywhere()
{
    ThrowNullReference();
}

/// Goes on as if the instruction had called the function. Scripts are compiled without a red zone, so that nothing of
/// theirs lies where the return address goes.
static void ThrowAt(mcontext_t& machine)
{
    greg_t& stack = machine.gregs[REG_RSP];
    stack -= sizeof(greg_t);
    *reinterpret_cast<greg_t*>(stack) = machine.gregs[REG_RIP] + 1; // unwinding looks at the byte before
    machine.gregs[REG_RIP] = reinterpret_cast<greg_t>(&ThrowFromAnywhere);
}
#else
constexpr int kHandlerFlags = SA_NODEFER; // the exception leaves the handler for good

static uintptr_t GetInstruction(const mcontext_t& machine)
{
    return machine.pc;
}

static void ThrowAt(mcontext_t&)
{
    ThrowNullReference();
}
#endif

static bool IsInThisLibrary(uintptr_t instruction)
{
    return instruction >= reinterpret_cast<uintptr_t>(__ehdr_start) &&
           instruction < reinterpret_cast<uintptr_t>(_etext);
}

static void OnBadAccess(int, siginfo_t* info, void* context)
{
    constexpr uintptr_t kLargestObject = 0x10000; // the system maps nothing below
    mcontext_t& machine = static_cast<ucontext_t*>(context)->uc_mcontext;
    // Other causes than an unmapped address leave none, or something else in its place.
    if (info->si_code == SEGV_MAPERR && reinterpret_cast<uintptr_t>(info->si_addr) < kLargestObject &&
        IsInThisLibrary(GetInstruction(machine)))
        return ThrowAt(machine);
    sigaction(SIGSEGV, &s_Previous, nullptr); // whose turn it is when the instruction runs again
    if (info->si_code <= 0)
        raise(SIGSEGV); // somebody sent it, and no instruction brings it again
}

void ThrowOnNullAccess()
{
    struct sigaction action = {};
    action.sa_sigaction = &OnBadAccess;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | kHandlerFlags;
    sigaction(SIGSEGV, &action, &s_Previous);
}

} // namespace Scripting
