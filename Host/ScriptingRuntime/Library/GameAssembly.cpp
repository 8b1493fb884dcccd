/*
 * Sets the script library's assembly name from the macro SCRIPT_ASSEMBLY.
 */
#include "Host/ScriptingRuntime/GameAssembly.h"

const char* const Scripting::kScriptAssembly = SCRIPT_ASSEMBLY;
