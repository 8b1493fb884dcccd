#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/ScriptingException.h"

class Coroutine;
class MonoBehaviour;

// Calls of script methods that are named at run time: messages between scripts, delayed calls, coroutines. Main thread
// only.

/// Searches the class and its base classes for a method with any parameters. Returns null when there is none.
ScriptingMethodPtr FindScriptMethodCached(ScriptingClassPtr scriptClass, core::string_ref name);
void ClearScriptMethodCache(); ///< call it when the script classes go

/// Calls a method with at most one argument, which is converted as scripts expect of a message: numbers to numbers,
/// objects to base classes. If it doesn't fit, that is logged, and the method is not called. The caller reports the
/// exception.
ScriptingObjectPtr InvokeMethodWithArgument(MonoBehaviour& behaviour, ScriptingMethodPtr method,
                                            ScriptingObjectPtr argument, ScriptingExceptionPtr& exception);

/// Does the same, and makes a coroutine of an enumerator that the method returns. Returns null when there is none, or
/// it is finished.
Coroutine* CallMethodOrStartCoroutine(MonoBehaviour& behaviour, ScriptingMethodPtr method, ScriptingObjectPtr argument);
