#include "Runtime/Export/InternalCalls.h"
#include "Stavlex/DynamicLibrary.h"
#include "Stavlex/ErrorState.h"
#include "Stavlex/FileEventQueue.h"
#include "Stavlex/RegisteredNetwork.h"
#include "Stavlex/Thread.h"
#include "Stavlex/ThreadLocalStorage.h"
#include "Stavlex/Timer.h"

#include <type_traits>
#include <utility>

// The base library as it is, for scripts that build services of their own. Nothing is converted or checked.
//
// Where structs are among the values, scripts pass them by reference, and get one where the last argument points. To
// them the handles of the library are structs, too.

namespace
{
enum Handles
{
    kNoHandles = 0,
    kTakesHandle = 1, ///< as its first argument
    kGivesHandle = 2,
};

template <class T, bool kByReference>
struct PassedAs
{
    using Type = T;
    static T Get(T value) { return value; }
};
template <class T>
struct PassedAs<T, true>
{
    using Type = const T*;
    static const T& Get(const T* value) { return *value; }
};
template <class T, int kHandles, size_t kIndex>
using Passed = PassedAs<T, std::is_class_v<T> || (kIndex == 0 && kHandles & kTakesHandle)>;

template <auto kFunction, int kHandles, class Result, class... A, size_t... I>
void Bind(const char* name, Result (*)(A...), std::index_sequence<I...>)
{
    if constexpr (std::is_class_v<Result> || (kHandles & kGivesHandle))
        scripting_add_internal_call(
            name, +[](typename Passed<A, kHandles, I>::Type... arguments, Result* result)
                  { *result = kFunction(Passed<A, kHandles, I>::Get(arguments)...); });
    else
        scripting_add_internal_call(
            name, +[](typename Passed<A, kHandles, I>::Type... arguments)
                  { return kFunction(Passed<A, kHandles, I>::Get(arguments)...); });
}

template <auto kFunction, int kHandles, class Result, class... A>
void Bind(const char* name, Result (*function)(A...))
{
    Bind<kFunction, kHandles>(name, function, std::index_sequence_for<A...>());
}

#define BIND(function)                                                                                                 \
    Bind<&Stavlex_##function, kNoHandles>("Quarn.Stavlex.LowLevel.Binding::Stavlex_" #function, &Stavlex_##function)
#define BIND_INJECTED(function, handles)                                                                               \
    Bind<&Stavlex_##function, handles>("Quarn.Stavlex.LowLevel.Binding::Stavlex_" #function "_Injected",               \
                                       &Stavlex_##function)

void BindFiles()
{
    BIND_INJECTED(DynamicLibrary_OpenUtf8, kGivesHandle);
    BIND_INJECTED(DynamicLibrary_OpenUtf16, kGivesHandle);
    BIND_INJECTED(DynamicLibrary_OpenProgramHandle, kGivesHandle);
    BIND_INJECTED(DynamicLibrary_FromNativeHandle, kGivesHandle);
    BIND_INJECTED(DynamicLibrary_GetFunction, kTakesHandle);
    BIND_INJECTED(DynamicLibrary_Close, kTakesHandle);

    BIND_INJECTED(FileIO_EventQueue_Create, kGivesHandle);
    BIND_INJECTED(FileIO_EventQueue_Free, kTakesHandle);
    BIND_INJECTED(FileIO_EventQueue_Dequeue, kTakesHandle);
    BIND_INJECTED(FileIO_EventQueue_Shutdown, kTakesHandle);
    BIND_INJECTED(FileIO_AsyncOpen, kTakesHandle | kGivesHandle);
    BIND_INJECTED(FileIO_AsyncRead, kTakesHandle);
    BIND_INJECTED(FileIO_AsyncClose, kTakesHandle);
    BIND_INJECTED(FileIO_SyncOpen, kGivesHandle);
    BIND_INJECTED(FileIO_SyncFileFromNativeHandle, kGivesHandle);
    BIND_INJECTED(FileIO_SyncRead, kTakesHandle);
    BIND_INJECTED(FileIO_SyncWrite, kTakesHandle);
    BIND_INJECTED(FileIO_SyncFlush, kTakesHandle);
    BIND_INJECTED(FileIO_SyncSetFileSize, kTakesHandle);
    BIND_INJECTED(FileIO_SyncGetFileSize, kTakesHandle);
    BIND_INJECTED(FileIO_SyncClose, kTakesHandle);
}

void BindMemoryAndThreads()
{
    BIND(Memory_GetPageSizeInfo);
    BIND(Memory_Allocate);
    BIND(Memory_Reallocate);
    BIND(Memory_Free);
    BIND(Memory_AlignedAllocate);
    BIND(Memory_AlignedReallocate);
    BIND(Memory_AlignedFree);
    BIND_INJECTED(Memory_AllocatePages, kNoHandles);
    BIND_INJECTED(Memory_ReleasePages, kNoHandles);
    BIND(Memory_SetPageState);

    BIND(ErrorState_Explain);
    BIND(Thread_YieldExecution);
    BIND(Thread_GetCurrentThreadId);
    BIND(TLS_Alloc);
    BIND(TLS_Free);
    BIND(TLS_Set);
    BIND(TLS_Get);
    BIND_INJECTED(Timer_GetTicksToNanosecondsConversionRatio, kNoHandles);
    BIND(Timer_GetHighPrecisionTimerTicks);
    BIND(Timer_WaitForAtLeast);
    BIND(Timer_GetTimeSinceStartupInSeconds);
}

void BindNetwork()
{
    BIND(NetworkAddress_Encode);
    BIND(NetworkAddress_Decode);

    BIND_INJECTED(Socket_Create, kGivesHandle);
    BIND_INJECTED(Socket_Bind, kTakesHandle);
    BIND_INJECTED(Socket_TCP_Connect, kTakesHandle);
    BIND(Socket_Poll);
    BIND_INJECTED(Socket_GetAddress, kTakesHandle);
    BIND_INJECTED(Socket_TCP_Listen, kTakesHandle);
    BIND_INJECTED(Socket_TCP_Accept, kTakesHandle | kGivesHandle);
    BIND_INJECTED(Socket_UDP_Send, kTakesHandle);
    BIND_INJECTED(Socket_TCP_Send, kTakesHandle);
    BIND_INJECTED(Socket_UDP_Recv, kTakesHandle);
    BIND_INJECTED(Socket_TCP_Recv, kTakesHandle);
    BIND_INJECTED(Socket_Close, kTakesHandle);

    BIND_INJECTED(RegisteredNetwork_Buffer_Register, kNoHandles);
    BIND_INJECTED(RegisteredNetwork_Buffer_Deregister, kNoHandles);
    BIND_INJECTED(RegisteredNetwork_BufferSlice_Create, kNoHandles);
    BIND_INJECTED(RegisteredNetwork_BufferSlice_Empty, kNoHandles);
    BIND_INJECTED(RegisteredNetwork_Endpoint_Create, kNoHandles);
    BIND_INJECTED(RegisteredNetwork_Endpoint_Empty, kNoHandles);
    BIND_INJECTED(RegisteredNetwork_Endpoint_GetNetworkAddress, kNoHandles);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_Create, kGivesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_ScheduleRecv, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_ScheduleSend, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_ProcessRecv, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_ProcessSend, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_WaitForCompletedRecv, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_WaitForCompletedSend, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_DequeueRecv, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_DequeueSend, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_GetNetworkAddress, kTakesHandle);
    BIND_INJECTED(RegisteredNetwork_Socket_UDP_Close, kTakesHandle);
}
#undef BIND
#undef BIND_INJECTED

const CoreInternalCalls s_Calls(
    []
    {
        BindFiles();
        BindMemoryAndThreads();
        BindNetwork();
    });
} // namespace
