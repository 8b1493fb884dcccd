#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/ScriptingException.h"

class Coroutine;
class MonoBehaviour;

// Calls of script methods that are named at run time: messages between scripts, delayed calls, coroutines. Main thread
// only.

/// In the class or its base classes, with any parameters. Null when there is none.
ScriptingMethodPtr FindScriptMethodCached(ScriptingClassPtr scriptClass, core::string_ref name);
void ClearScriptMethodCache(); ///< when the script classes go

/// With at most one argument, which is converted as scripts expect of a message: numbers to numbers, objects to base
/// classes. What doesn't fit is logged, and not called. The caller reports the exception.
ScriptingObjectPtr InvokeMethodWithArgument(MonoBehaviour& behaviour, ScriptingMethodPtr method,
                                            ScriptingObjectPtr argument, ScriptingExceptionPtr& exception);

/// The same; an enumerator that the method returns becomes a coroutine. Null when there is none, or it is finished.
Coroutine* CallMethodOrStartCoroutine(MonoBehaviour& behaviour, ScriptingMethodPtr method, ScriptingObjectPtr argument);
