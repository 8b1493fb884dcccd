#pragma once

#include "Modules/TLS/quarntls.h"

/// Every function that gets an error state calls this first. Invalid arguments raise an error. Returns whether the
/// function may go on, which it mustn't after any earlier error.
inline bool CanBegin(quarntls_errorstate* error, bool areArgumentsValid = true)
{
    if (!areArgumentsValid)
        quarntls_errorstate_raise_error(error, QUARNTLS_INVALID_ARGUMENT);
    return error && error->magic == QUARNTLS_ERRORSTATE_MAGIC && error->code == QUARNTLS_SUCCESS;
}

/// Raises an error with the number that the TLS library gave.
inline void RaiseError(quarntls_errorstate* error, uint32_t code, int64_t reserved)
{
    if (!error || error->code != QUARNTLS_SUCCESS)
        return;
    error->code = code;
    error->reserved = uint64_t(reserved);
}

template <class Reference>
bool IsValid(Reference reference)
{
    return reference.handle != QUARNTLS_INVALID_HANDLE;
}
