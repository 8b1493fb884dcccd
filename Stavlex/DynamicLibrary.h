#pragma once

#include "Stavlex/ErrorState.h"

// Libraries that scripts load by path. The engine's own loading is in Runtime/Core/DynamicLibrary.h.

using Stavlex_DynamicLibrary_Handle = uint64_t;
constexpr Stavlex_DynamicLibrary_Handle kStavlex_DynamicLibrary_Invalid = uint64_t(-100);

/// The only kind of native handle: what the system's loader returns.
constexpr uint32_t kStavlex_DynamicLibrary_SystemHandle = 1;

Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_OpenUtf8(const char* path, Stavlex_ErrorState* error);
Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_OpenUtf16(const uint16_t* path, Stavlex_ErrorState* error);

/// The program itself, with all that it and its libraries show to others.
Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_OpenProgramHandle(Stavlex_ErrorState* error);
Stavlex_DynamicLibrary_Handle Stavlex_DynamicLibrary_FromNativeHandle(uint64_t nativeHandle, uint32_t nativeHandleType,
                                                                      Stavlex_ErrorState* error);

/// A function's address may be null without an error.
void* Stavlex_DynamicLibrary_GetFunction(Stavlex_DynamicLibrary_Handle library, const char* name,
                                         Stavlex_ErrorState* error);
void Stavlex_DynamicLibrary_Close(Stavlex_DynamicLibrary_Handle library);
