#include "Host/ScriptingRuntime/Faults.h"

#include "Host/ScriptingRuntime/Exception.h"

#include <csignal>
#include <ucontext.h>

// The linker's: where this library begins, and where its code ends.
extern "C" const char __ehdr_start[] __attribute__((visibility("hidden")));
extern "C" const char _etext[] __attribute__((visibility("hidden")));

namespace Scripting
{

static struct sigaction s_PreviousOnAccess, s_PreviousOnNumbers;

#ifdef __x86_64__
/// The interrupted code may have left the stack at any address.
#define FROM_ANYWHERE gnu::force_align_arg_pointer
#else
#define FROM_ANYWHERE
#endif

[[noreturn, FROM_ANYWHERE]] static void ThrowNullReference()
{
    Throw<System::NullReferenceException>("Object reference not set to an instance of an object");
}

[[noreturn, FROM_ANYWHERE]] static void ThrowDivideByZero()
{
    Throw<System::DivideByZeroException>("Attempted to divide by zero.");
}

#ifdef __x86_64__
constexpr int kHandlerFlags = 0;

static uintptr_t GetInstruction(const mcontext_t& machine)
{
    return machine.gregs[REG_RIP];
}

/// Goes on as if the instruction had called the function. Scripts are compiled without a red zone, so that nothing of
/// theirs lies where the return address goes.
static void ThrowAt(mcontext_t& machine, void (*function)())
{
    greg_t& stack = machine.gregs[REG_RSP];
    stack -= sizeof(greg_t);
    *reinterpret_cast<greg_t*>(stack) = machine.gregs[REG_RIP] + 1; // unwinding looks at the byte before
    machine.gregs[REG_RIP] = reinterpret_cast<greg_t>(function);
}
#else
constexpr int kHandlerFlags = SA_NODEFER; // the exception leaves the handler for good

static uintptr_t GetInstruction(const mcontext_t& machine)
{
    return machine.pc;
}

static void ThrowAt(mcontext_t&, void (*function)())
{
    function();
}
#endif

static bool IsInThisLibrary(uintptr_t instruction)
{
    return instruction >= reinterpret_cast<uintptr_t>(__ehdr_start) &&
           instruction < reinterpret_cast<uintptr_t>(_etext);
}

/// Leaves the fault to the handler before this one. That gets its turn when the instruction runs again.
static void LeaveTo(const struct sigaction& previous, const siginfo_t& info)
{
    sigaction(info.si_signo, &previous, nullptr);
    if (info.si_code <= 0)
        raise(info.si_signo); // somebody sent it, and no instruction brings it again
}

static void OnBadAccess(int, siginfo_t* info, void* context)
{
    constexpr uintptr_t kLargestObject = 0x10000; // the system maps nothing below
    mcontext_t& machine = static_cast<ucontext_t*>(context)->uc_mcontext;
    // Other causes than an unmapped address leave none, or something else in its place.
    if (info->si_code == SEGV_MAPERR && reinterpret_cast<uintptr_t>(info->si_addr) < kLargestObject &&
        IsInThisLibrary(GetInstruction(machine)))
        return ThrowAt(machine, &ThrowNullReference);
    LeaveTo(s_PreviousOnAccess, *info);
}

static void OnBadNumbers(int, siginfo_t* info, void* context)
{
    mcontext_t& machine = static_cast<ucontext_t*>(context)->uc_mcontext;
    if (info->si_code == FPE_INTDIV && IsInThisLibrary(GetInstruction(machine)))
        return ThrowAt(machine, &ThrowDivideByZero);
    LeaveTo(s_PreviousOnNumbers, *info);
}

void ThrowOnFaults()
{
    struct sigaction action = {};
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | kHandlerFlags;
    action.sa_sigaction = &OnBadAccess;
    sigaction(SIGSEGV, &action, &s_PreviousOnAccess);
    action.sa_sigaction = &OnBadNumbers;
    sigaction(SIGFPE, &action, &s_PreviousOnNumbers);
}

} // namespace Scripting
