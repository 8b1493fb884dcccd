/*
 * Opens libraries for scripts and looks up their functions through the system's loader. A handle
 * is the loader's own pointer held as a number, so lookup and closing just cast it back. Failures
 * go into the caller's error state, and a state that already holds an error keeps a call from
 * reaching the loader. Closing has no state to report to and ends the process instead.
 */
#include "Stavlex/DynamicLibrary.h"

#include "Host/LibraryFile.h"
#include "Stavlex/Unicode.h"

#include <cstdlib>
#include <dlfcn.h>

static Stavlex_DynamicLibrary_Handle Open(const char* path, Stavlex_ErrorState& error)
{
    const char* reason;
    if (void* library = Host::OpenLibrary(path, RTLD_LAZY | RTLD_LOCAL, &reason))
        return reinterpret_cast<uint64_t>(library);
    error.RaiseFormatted(Stavlex_ErrorCode::FailedToOpenDynamicLibrary, "dlerror() = %s", reason);
    return kStavlex_DynamicLibrary_Invalid;
}

Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_OpenUtf8(const char* path, Stavlex_ErrorState* error)
{
    // Refused here, since Open takes a null path for the program itself.
    if (!path)
        error->RaiseInvalidArgument();
    return *error ? kStavlex_DynamicLibrary_Invalid : Open(path, *error);
}

Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_OpenUtf16(const uint16_t* path, Stavlex_ErrorState* error)
{
    if (!path)
        error->RaiseInvalidArgument();
    // The converted string is a temporary that lives until Open has returned.
    return *error ? kStavlex_DynamicLibrary_Invalid : Open(Stavlex_Utf16ToUtf8(path).c_str(), *error);
}

Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_OpenProgramHandle(Stavlex_ErrorState* error)
{
    return *error ? kStavlex_DynamicLibrary_Invalid : Open(nullptr, *error);
}

Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_FromNativeHandle(uint64_t nativeHandle, uint32_t nativeHandleType,
                                                                      Stavlex_ErrorState* error)
{
    if (nativeHandleType != kStavlex_DynamicLibrary_SystemHandle)
        error->RaiseInvalidArgument();
    return *error ? kStavlex_DynamicLibrary_Invalid : nativeHandle;
}

void* Stavlex_DynamicLibrary_GetFunction(Stavlex_DynamicLibrary_Handle library, const char* name,
                                         Stavlex_ErrorState* error)
{
    if (library == kStavlex_DynamicLibrary_Invalid || !name)
        error->RaiseInvalidArgument();
    if (*error)
        return nullptr;

    dlerror(); // forgets an earlier error: a function at null is none
    void* function = dlsym(reinterpret_cast<void*>(library), name);
    // Null alone is no failure: without a reason from the loader, it is returned as the symbol's
    // address.
    if (const char* reason = function ? nullptr : dlerror())
        error->RaiseFormatted(Stavlex_ErrorCode::FunctionNotFound, "dlerror() = %s", reason);
    return function;
}

void Stavlex_DynamicLibrary_Close(Stavlex_DynamicLibrary_Handle library)
{
    // The value that a failed open returns is ignored.
    if (library != kStavlex_DynamicLibrary_Invalid && dlclose(reinterpret_cast<void*>(library)) != 0)
        abort();
}
