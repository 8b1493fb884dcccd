#include "Host/ScriptingRuntime/NullAccess.h"

#include "Host/ScriptingRuntime/Exception.h"

#include <csignal>
#include <dlfcn.h>
#include <ucontext.h>

namespace Scripting
{

static struct sigaction s_Previous;

static uintptr_t GetFaultingInstruction(const void* context)
{
    const mcontext_t& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
#ifdef __x86_64__
    return machine.gregs[REG_RIP];
#else
    return machine.pc;
#endif
}

static bool IsInThisLibrary(uintptr_t instruction)
{
    Dl_info here, there;
    return dladdr(reinterpret_cast<void*>(instruction), &there) && dladdr(&s_Previous, &here) &&
           here.dli_fbase == there.dli_fbase;
}

static void OnBadAccess(int, siginfo_t* info, void* context)
{
    constexpr uintptr_t kLargestObject = 0x10000; // the system maps nothing below
    if (reinterpret_cast<uintptr_t>(info->si_addr) < kLargestObject && IsInThisLibrary(GetFaultingInstruction(context)))
        Throw<System::NullReferenceException>("Object reference not set to an instance of an object");
    sigaction(SIGSEGV, &s_Previous, nullptr); // whose turn it is when the instruction runs again
}

void ThrowOnNullAccess()
{
    struct sigaction action = {};
    action.sa_sigaction = &OnBadAccess;
    action.sa_flags = SA_SIGINFO | SA_NODEFER | SA_ONSTACK; // the exception leaves the handler for good
    sigaction(SIGSEGV, &action, &s_Previous);
}

} // namespace Scripting
