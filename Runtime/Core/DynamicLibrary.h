#pragma once

#include "Runtime/Core/StringRef.h"

// Libraries that the engine loads by path while it runs, such as the scripting runtime. Main thread only.

/// Returns null when it cannot be opened: the console says why. A path that is loaded already gives the same handle;
/// there is no count. `global` lets libraries loaded later use its symbols.
void* LoadDynamicLibrary(core::string_ref path, bool global);
/// Ignores a handle that was not loaded here.
void UnloadDynamicLibrary(void* handle);

/// Returns null when the library has no such symbol, with an error in the log unless `quiet`.
void* LookupSymbol(void* handle, const char* name, bool quiet);
