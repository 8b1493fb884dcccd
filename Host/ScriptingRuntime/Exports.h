#pragma once

#include "Host/ScriptingRuntime/TrenoxApi.h"

// Exports are protected: the player's pointers have the same names, and the library must not take them for its own
// functions.
#define TRENOX_DECLARE_EXPORT(result, name, parameters)                                                                \
    extern "C" __attribute__((visibility("protected"))) result name parameters;
TRENOX_API(TRENOX_DECLARE_EXPORT)
#undef TRENOX_DECLARE_EXPORT
