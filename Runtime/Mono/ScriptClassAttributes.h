#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

template <class T>
class dynamic_array;

// These read the attributes of a script class that ask something of the engine. Main thread, unless a comment says
// otherwise.
//
// What the first two answer is found once for a class and then kept, until the scripts are set up again.

/// Finds the classes that RequireComponent names on the class and on its base classes. Replaces what the array holds.
void GetRequiredComponents(ScriptingClassPtr scriptClass, dynamic_array<ScriptingClassPtr>& required);

/// The most distant base class, or the class itself, that carries DisallowMultipleComponent: a game object takes no two
/// components that derive from it. Null when there is none.
ScriptingClassPtr GetParentTypeDisallowingMultipleInclusion(ScriptingClassPtr scriptClass);

/// The order that DefaultExecutionOrder names; 0 without it. Any attached thread may ask. The class's MonoScriptCache
/// keeps it.
int32_t GetDefaultExecutionOrder(ScriptingClassPtr scriptClass);

void ClearScriptAttributeCaches();
