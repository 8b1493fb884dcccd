#pragma once

#include "Host/ScriptingRuntime/TrenoxApi.h"
#include "Runtime/Core/StringRef.h"

// The functions of the scripting runtime library, as pointers with the names of its exports. Null until the library is
// loaded; from then on any thread reads them.
#define ENGINE_DECLARE_TRENOX_FUNCTION(result, name, parameters) extern result(*name) parameters;
TRENOX_API(ENGINE_DECLARE_TRENOX_FUNCTION)
#undef ENGINE_DECLARE_TRENOX_FUNCTION

/// Opens the game's compiled scripts with the runtime they bring along, and finds every function. Nothing works if one
/// is missing: each of those gets a line on the console. The library is never closed.
bool LoadTrenoxAPI(core::string_ref path);
